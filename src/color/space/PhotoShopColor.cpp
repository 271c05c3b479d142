/*
 * Translates between colours and records of a space number with four 16-bit values, driven in both
 * directions by one table of zero points and step sizes. Reading looks a space up by its number,
 * writing by its colour type.
 */
#include "color/space/PhotoShopColor.h"

#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/linear/Numeric.h"

namespace {

// A number stands for `zero` and so many steps.
struct ColorSpace {
  u16 id;
  u32 type;
  double zero;
  double firstSteps, steps;  // in a unit of the first channel, and of the others
};
// CMYK counts downwards: 0 is full ink and 65535 none, hence the zero of 100 and the negative
// steps. A value of 32767 reads as 100 - 49.9992 = 50.0008.
constexpr ColorSpace kSpaces[] = {{0, kColorRGB, 0, 257, 257},
                                  {1, kColorHSV, 0, 65535 / 360.0, 655.35},
                                  {2, kColorCMYK, 100, -655.35, -655.35},
                                  {7, kColorLab, 0, 100, 100},
                                  {8, kColorGray, 0, 100, 100}};

bool IsSigned(const ColorSpace& space, i32 channel) {
  return space.type == kColorLab && channel > 0;
}

const ColorSpace* FindSpaceOfType(u32 type) {
  for (const ColorSpace& space : kSpaces) {
    if (space.type == type) return &space;
  }
  return nullptr;
}

}  // namespace

BVVector ColorFromPhotoShopColor(const PhotoShopColor& color) {
  for (const ColorSpace& space : kSpaces) {
    if (space.id != color.space) continue;
    BVVector result(BVColors::GetChannelCount(space.type), space.type);
    for (i32 i = 0; i < result.GetDim(); ++i) {
      // The last two channels of Lab are stored in two's complement: 62536 is -3000, which reads
      // as -30.
      const i32 value = IsSigned(space, i) ? static_cast<i16>(color.values[i]) : color.values[i];
      result[i] = space.zero + value / (i == 0 ? space.firstSteps : space.steps);
    }
    return result;
  }
  return BVVector();
}

PhotoShopColor PhotoShopColorFromColor(const BVVector& color) {
  const ColorSpace* space = FindSpaceOfType(color.GetType());
  // Must come before the next line, which makes the pointer valid in either case and so hides that
  // a conversion was needed.
  const BVVector known = space ? color : ConvertColor(kColorLab, color);
  if (!space) space = FindSpaceOfType(kColorLab);
  PhotoShopColor result = {space->id, {}};
  for (i32 i = 0; i < BVColors::GetChannelCount(space->type); ++i) {
    const double value = (known.Get(i) - space->zero) * (i == 0 ? space->firstSteps : space->steps);
    // Moves signed values into the unsigned range for clamping and back afterwards: -3000 becomes
    // 29768, and then 62536 as 16 bits. Without it negative values would end at 0.
    const i32 shift = IsSigned(*space, i) ? 32768 : 0;
    result.values[i] = static_cast<u16>(DoubleToUInt16(value + shift, 0, 65535) - shift);
  }
  return result;
}
