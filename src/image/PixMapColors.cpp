#include "image/PixMapColors.h"

#include "color/space/Colors.h"
#include "image/PixMap.h"
#include "math/linear/Numeric.h"

namespace {

struct Ranges {
  BVVector lowest, highest;

  Ranges(u32 colorType, u32 dataType)
      : lowest(BVColors::GetMinimumColor(colorType)),
        highest(BVColors::GetMaximumColor(
            colorType, dataType == BVPixMap::k16Bits ? BVColors::kICC16 : BVColors::kICC8)) {}
};

}  // namespace

BVMatrix PixelsToColors(const u8* samples, i32 count, u32 colorType, u32 dataType) {
  const Ranges ranges(colorType, dataType);
  const i32 channels = ranges.lowest.GetDim();
  const bool isWide = GetBytesPerSample(dataType) == 2;
  BVMatrix colors(channels, count, colorType);
  double* value = colors.GetBuffer();
  for (i32 channel = 0; channel < channels; ++channel) {
    const double lowest = ranges.lowest.Get(channel), highest = ranges.highest.Get(channel);
    const u16* wide = reinterpret_cast<const u16*>(samples) + channel;
    const u8* narrow = samples + channel;
    for (i32 i = 0; i < count; ++i, wide += channels, narrow += channels) {
      *value++ =
          isWide ? UInt16ToDouble(*wide, lowest, highest) : UInt8ToDouble(*narrow, lowest, highest);
    }
  }
  return colors;
}

void ColorsToPixels(const BVMatrix& colors, u32 colorType, u32 dataType, u8* samples) {
  const Ranges ranges(colorType, dataType);
  const i32 channels = ranges.lowest.GetDim(), count = colors.GetCols();
  if (colors.GetRows() != channels) BVRaise(BVError::DimMismatch, "BVPixMap", __LINE__);
  const bool isWide = GetBytesPerSample(dataType) == 2;
  const double* value = colors.GetData();
  for (i32 channel = 0; channel < channels; ++channel) {
    const double lowest = ranges.lowest.Get(channel), highest = ranges.highest.Get(channel);
    u16* wide = reinterpret_cast<u16*>(samples) + channel;
    u8* narrow = samples + channel;
    for (i32 i = 0; i < count; ++i, wide += channels, narrow += channels) {
      if (isWide) {
        *wide = DoubleToUInt16(*value++, lowest, highest);
      } else {
        *narrow = DoubleToUInt8(*value++, lowest, highest);
      }
    }
  }
}
