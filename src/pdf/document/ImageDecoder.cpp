/*
 * Turns the "Decode" array of an image into lookup tables and applies them to samples.
 * NewPDFImageDecoder settles the ranges and the colour type, the constructor adds a table for each
 * channel, and AddTable notes whether any entry changes its sample. Samples of fewer than 8 bits
 * go through UnpackPDFSamples first, since the tables are indexed by whole bytes or words.
 */
#include "pdf/document/ImageDecoder.h"

#include <algorithm>
#include <limits>

#include "color/space/Colors.h"
#include "pdf/document/ColorSpace.h"

namespace {

template <class Sample>
void Decode(const BVArray<Sample>& tables, i32 channels, i64 count, const Sample* src,
            Sample* dst) {
  constexpr i64 kEntries = i64{std::numeric_limits<Sample>::max()} + 1;
  const Sample* const table = tables.GetData();
  if (channels == 1) {
    for (i64 i = 0; i < count; ++i) dst[i] = table[src[i]];
    return;
  }
  for (i64 p = 0; p < count; ++p, src += channels, dst += channels) {
    // Tables lie one behind the other: in 8 bits, sample 5 of channel 2 is entry 2 * 256 + 5 =
    // 517. Each sample is read before its place is written, so both pointers may be equal.
    for (i32 c = 0; c < channels; ++c) dst[c] = table[c * kEntries + src[c]];
  }
}

// Samples of Lab fill the range of their colour space, -100 to 100 when it names none. Null for the
// range that pictures of this library have.
PDFObj GetDecodeOfLab(const PDFObj& space) {
  constexpr double kOwnRange[] = {-128, 127, -128, 127}, kDefault[] = {-100, 100, -100, 100};
  const PDFObj& range = space.ArrayAt(1).DictGet("Range"_pdf);
  const PDFObj decode = PDFObj::NewArray(6);
  decode.ArrayAppend(0);
  decode.ArrayAppend(100);
  bool isOwn = true;
  for (i32 i = 0; i < 4; ++i) {
    const double limit = range.IsNull() ? kDefault[i] : range.ArrayAt(i).GetReal();
    // All four limits must match; one that differs calls for tables.
    isOwn &= limit == kOwnRange[i];
    decode.ArrayAppend(limit);
  }
  return isOwn ? PDFObj() : decode;
}

}  // namespace

ImageDecoder::ImageDecoder(const PDFObj& decode, u32 colorType, i32 bitsPerComponent,
                           bool isIndexed) {
  const i32 channels = BVColors::GetChannelCount(colorType);
  // Leaving here keeps the decoder an identity without tables: Decode8 then writes nothing, and
  // Decode16 raises its error.
  if (decode.ArraySize() != 2 * channels || channels < 1) return;
  constexpr double kHighestOfLab = 127;  // the native maximum would be one step behind it
  const bool isDevice = BVColors::IsInkType(colorType) || colorType == kColorRGB;
  const bool isLab = colorType == kColorLab;
  for (i32 c = 0; c < channels; ++c) {
    Channel channel{decode.ArrayAt(2 * c).GetReal(), decode.ArrayAt(2 * c + 1).GetReal(), 0, 1};
    if (!isDevice) {
      channel.lowest = BVColors::GetChannelMin(colorType, c);
      channel.highest = isLab && c > 0 ? kHighestOfLab : BVColors::GetChannelMax(colorType, c);
      // Cut off, neutral colours would get a tint.
      if (isLab) channel.rounding = 0.5;
    } else if (isIndexed) {
      // Positions run up to 15 with 4 bits and up to 255 with 8. The clamp keeps the shift valid
      // for any depth that a document claims.
      channel.highest = (1 << std::clamp(bitsPerComponent, 1, 16)) - 1;
    }
    AddTable(tables8_, channel);
    // These come in addition to the tables for 8 bits, and both kinds decide about the identity.
    if (bitsPerComponent == 16) AddTable(tables16_, channel);
  }
  channels_ = channels;
}

template <class Sample>
void ImageDecoder::AddTable(BVArray<Sample>& tables, const Channel& channel) {
  constexpr i32 kMax = std::numeric_limits<Sample>::max();
  const double span = channel.last - channel.first, range = channel.highest - channel.lowest;
  const i32 start = tables.GetCount();
  tables.SetSizeUninitialized(CheckedIntCast(i64{start} + kMax + 1));
  // Asked for after the resize, which may move the buffer.
  Sample* const table = tables.GetBuffer() + start;
  for (i32 i = 0; i <= kMax; ++i) {
    // First to the value that the array means, then to its place from 0 to 1 in the range of the
    // colour type. For RGB with 0 to 0.5, sample 200 gives 0.392 and so entry 100. Values outside
    // are cut off below.
    const double value = (i * span / kMax + channel.first - channel.lowest) / range;
    // Written so that a value that is no number becomes 0.
    table[i] =
        static_cast<Sample>((value > 0 ? std::min(value, 1.0) : 0) * kMax + channel.rounding);
    isIdentity_ &= table[i] == i;
  }
}

void ImageDecoder::Decode8(i32 count, const u8* src, u8* dst) const {
  if (channels_) Decode(tables8_, channels_, count, src, dst);
}

void ImageDecoder::Decode16(i32 count, const u16* src, u16* dst) const {
  // Also the case after an array of the wrong length, so callers ask for IsIdentity first.
  if (tables16_.IsEmpty()) {
    BVRaise(BVError::GeneralErr, "PDFTools", 4269, "ImageDecoder not initialized for 16 bit.");
  }
  Decode(tables16_, channels_, count, src, dst);
}

BVPtr<ImageDecoder> NewPDFImageDecoder(const PDFObj& decode, const PDFObj& space,
                                       i32 bitsPerComponent) {
  const PDFAtom family = GetPDFColorSpaceFamily(space);
  const bool isIndexed = family == "Indexed"_pdf;
  const PDFObj ranges = decode.IsNull() && family == "Lab"_pdf ? GetDecodeOfLab(space) : decode;
  if (ranges.IsNull()) return nullptr;
  // Positions in a palette are a single channel, hence gray.
  const BVPtr<ImageDecoder> decoder = BVNew<ImageDecoder>(
      ranges, isIndexed ? kColorGray : GetPDFColorSpaceType(space), bitsPerComponent, isIndexed);
  return decoder->IsIdentity() ? nullptr : decoder;
}

void UnpackPDFSamples(const u8* packed, i64 count, i32 bitsPerComponent, bool isIndexed,
                      u8* samples) {
  const i32 highest = (1 << bitsPerComponent) - 1;
  u8 values[16];
  for (i32 i = 0; i <= highest; ++i) {
    // With 2 bits the values are 0, 85, 170 and 255. Four bits fill the whole array, so a greater
    // depth must not come here.
    values[i] = static_cast<u8>(isIndexed ? i : i * 255 / highest);
  }
  const i32 perByte = 8 / bitsPerComponent;
  for (i64 i = 0; i < count; ++packed) {
    i32 shift = 8;
    // The last byte may be used in part: 10 samples of 1 bit take two bytes. Samples run on across
    // bytes, so rows that are padded need a call each.
    for (const i64 end = std::min(i + perByte, count); i < end; ++i) {
      shift -= bitsPerComponent;
      // The shift binds before the mask: with 2 bits, 0x1B gives 0, 1, 2 and 3.
      samples[i] = values[*packed >> shift & highest];
    }
  }
}
