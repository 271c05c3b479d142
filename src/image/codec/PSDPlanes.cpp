/*
 * Moves rows of one channel between their form in files, high byte first, and the interleaved
 * pixels of a BVPixMap, and blends such rows with white or undoes that. The functions for paper
 * work in the form of files, so they belong before StorePSDRow when reading and after LoadPSDRow
 * when writing. They expect the white that GetPSDWhite gives for the same channel and depth.
 */
#include "image/codec/PSDPlanes.h"

#include <algorithm>
#include <bit>

#include "color/space/ColorTypes.h"

namespace {

// The first row that fits wins in PSDColorModeOf, so gray has to stand before duotone, which
// shares its colour type.
constexpr struct {
  i32 mode;
  u32 colorType;
} kModes[] = {{kPSDGray, kColorGray}, {kPSDRGB, kColorRGB},          {kPSDCMYK, kColorCMYK},
              {kPSDLab, kColorLab},   {kPSDMultichannel, kColorCMY}, {kPSDDuotone, kColorGray}};

// Changes how far the samples of a row are from white.
template <class Change>
void ChangeDistances(u8* row, const u8* opacity, i32 width, i32 depth, u32 white,
                     const Change& change) {
  // Distances count on either side of white, as two channels of Lab have it in the middle. The
  // limits keep unsigned results from wrapping: with white at 128, a sample of 28 that is to be
  // 255 away ends at 0.
  const auto move = [&](u32 sample, u32 opaque, u32 full) {
    if (sample > white) return std::min(white + change(sample - white, opaque, full), full);
    return white - std::min(change(white - sample, opaque, full), white);
  };
  for (i32 x = 0; x < width; ++x, row += depth / 8, opacity += depth / 8) {
    if (depth == 8) {
      *row = static_cast<u8>(move(*row, *opacity, 255));
    } else {
      WriteU16(row, static_cast<u16>(move(ReadU16(row), ReadU16(opacity), 65535)));
    }
  }
}

// NaN and negative numbers fail the comparison and give 0, those above 1 give 65535, and 0.5 gives
// 32768.
u16 RealToSample(const u8* bytes) {
  const float value = std::bit_cast<float>(ReadU32(bytes));
  return value > 0 ? static_cast<u16>(std::min(value, 1.0f) * 65535 + 0.5f) : u16{0};
}

}  // namespace

i32 PSDColorModeOf(u32 colorType) {
  for (const auto& row : kModes) {
    if (row.colorType == colorType) return row.mode;
  }
  return kPSDMultichannel;
}

u32 GetColorTypeOfPSDMode(i32 mode) {
  for (const auto& row : kModes) {
    if (row.mode == mode && mode != kPSDMultichannel) return row.colorType;
  }
  return 0;
}

bool IsPSDChannelInverted(i32 mode, i32 channel) {
  return (mode != kPSDRGB && mode != kPSDLab) || channel >= 3;
}

void StorePSDRow(const u8* row, i32 depth, bool isInverted, const BVPixMap& image, i32 channel,
                 u8* pixels) {
  const i32 width = image.GetWidth(), step = image.GetChannelCount();
  const u8 mask = isInverted ? 0xFF : 0;
  if (depth == 8) {
    pixels += channel;
    for (i32 x = 0; x < width; ++x) pixels[i64{x} * step] = row[x] ^ mask;
  } else if (depth == 1) {  // a set bit is black, as full ink is
    // The highest bit comes first: pixel 10 is the third highest bit of the second byte.
    for (i32 x = 0; x < width; ++x) pixels[x] = row[x / 8] << x % 8 & 0x80 ? 255 : 0;
  } else {
    const u16 wideMask = isInverted ? 0xFFFF : 0;
    u16* wide = reinterpret_cast<u16*>(pixels) + channel;
    for (i32 x = 0; x < width; ++x) {
      const u16 value = depth == 16 ? ReadU16(row + 2 * i64{x}) : RealToSample(row + 4 * i64{x});
      wide[i64{x} * step] = value ^ wideMask;
    }
  }
}

void LoadPSDRow(const BVPixMap& image, i32 y, i32 channel, bool isInverted, u8* row) {
  const i32 width = image.GetWidth(), step = image.GetChannelCount();
  const u8 mask = isInverted ? 0xFF : 0;
  const u8* from = image.GetRow(y);
  if (image.GetDataType() == BVPixMap::k8Bits) {
    from += channel;
    for (i32 x = 0; x < width; ++x) row[x] = from[i64{x} * step] ^ mask;
    return;
  }
  const u16* wide = reinterpret_cast<const u16*>(from) + channel;
  for (i32 x = 0; x < width; ++x, row += 2) {
    const u16 value = wide[i64{x} * step];
    row[0] = static_cast<u8>(value >> 8) ^ mask;
    row[1] = static_cast<u8>(value) ^ mask;
  }
}

// Inks have their white at the highest sample too, because files hold them inverted. With 8 bits
// this is 255, or 128 for the neutral channels of Lab.
u32 GetPSDWhite(i32 mode, i32 channel, i32 depth) {
  const bool isNeutral = mode == kPSDLab && (channel == 1 || channel == 2);
  return isNeutral ? 1u << (depth - 1) : (1u << depth) - 1;
}

// With white at 255 and an opacity of 128, a sample of 55 is 200 away, which shrinks to 100 and
// gives 155. Even 16 bits fit the product into 32.
void PutPSDRowOnPaper(u8* row, const u8* opacity, i32 width, i32 depth, u32 white) {
  ChangeDistances(row, opacity, width, depth, white, [](u32 distance, u32 opaque, u32 full) {
    return (distance * opaque + full / 2) / full;
  });
}

// Rounding may cost a step: the 155 from the example above comes back as 56. Where the opacity is
// 0 the colour is lost, so the sample stays.
void TakePSDRowFromPaper(u8* row, const u8* opacity, i32 width, i32 depth, u32 white) {
  ChangeDistances(row, opacity, width, depth, white, [](u32 distance, u32 opaque, u32 full) {
    return opaque == 0 ? distance : std::min((distance * full + opaque / 2) / opaque, full);
  });
}

PSDPaper JudgePSDRow(const u8* row, const u8* opacity, i32 width, i32 depth, u32 white) {
  PSDPaper result = kPSDSameOnPaper;
  const u32 full = (1u << depth) - 1;
  const u32 rounding = full / 85;  // some programs calculate with 8 bits, whatever they store
  for (i32 x = 0; x < width; ++x, row += depth / 8, opacity += depth / 8) {
    const u32 sample = depth == 8 ? *row : ReadU16(row);
    const u32 opaque = depth == 8 ? *opacity : ReadU16(opacity);
    if (sample == white || opaque == full || opaque == 0) continue;
    const u32 distance = sample > white ? sample - white : white - sample;
    // Paper leaves a distance no greater than the opacity. With 8 bits and an opacity of 40, the
    // rounding of 3 lets 43 pass, and 44 settles the whole row.
    if (distance > opaque + rounding) return kPSDNotOnPaper;
    result = kPSDMaybeOnPaper;
  }
  return result;
}
