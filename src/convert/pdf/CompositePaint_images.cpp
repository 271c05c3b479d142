#include <algorithm>

#include "base/core/Error.h"
#include "convert/pdf/Combinations.h"
#include "convert/pdf/CompositePaint.h"
#include "convert/pdf/ConvertPageFilter.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/ImageXObject.h"
#include "pdf/object/Limits.h"

namespace {

// For each place of a longer row or column the nearest lower one of the source.
BVArray<i32> GetPlaces(i32 count, i32 sourceCount) {
  BVArray<i32> places(count);
  i32* const place = places.GetBuffer();
  for (i32 i = 0; i < count; ++i) place[i] = static_cast<i32>(i64{i} * sourceCount / count);
  return places;
}

template <class Sample>
void CopyChannels(const BVPixMap& source, const BVInkColorSpace& sourceInks, BVPixMap& target,
                  const BVInkColorSpace& inks) {
  const i32 width = target.GetWidth(), height = target.GetHeight();
  const i32 channels = target.GetChannelCount(), sourceChannels = source.GetChannelCount();
  const BVArray<i32> columns = GetPlaces(width, source.GetWidth()),
                     rows = GetPlaces(height, source.GetHeight());
  BVArray<i32> map;
  for (const BVString& ink : sourceInks.GetChannelNames()) map.Add(inks.FindChannel(ink));
  const i32* const column = columns.GetData();
  for (i32 y = 0; y < height; ++y) {
    const auto* const from = reinterpret_cast<const Sample*>(source.GetRow(rows.GetAt(y)));
    auto* const to =
        reinterpret_cast<Sample*>(target.LockWrite(target.GetRowOffset(y), target.GetRowSize()));
    for (i32 channel = 0; channel < sourceChannels; ++channel) {
      const Sample* const sample = from + channel;
      Sample* result = to + map.GetAt(channel);
      for (i32 x = 0; x < width; ++x, result += channels) {
        *result = sample[i64{column[x]} * sourceChannels];
      }
    }
  }
}

bool HasEntry(const PDFObj& below, const PDFObj& above, PDFAtom key) {
  return !below.DictGet(key).IsNull() || !above.DictGet(key).IsNull();
}

// `opacity` is the entry that tells of a mask among the samples of JPEG 2000 data.
PDFCompositePaint::Reason CheckMasks(const PDFObj& below, const PDFObj& above, PDFAtom opacity) {
  using Result = PDFCompositePaint;
  if (HasEntry(below, above, "Mask"_pdf)) return Result::kImageMask;
  if (HasEntry(below, above, "SMask"_pdf)) return Result::kSoftMask;
  for (const PDFObj* image : {&below, &above}) {
    if (image->DictGetInt(opacity, 0)) return Result::kSoftMask;
    if (image->DictGet("ImageMask"_pdf).IsBoolValue(true)) return Result::kStencil;
  }
  return Result::kNoReason;
}

}  // namespace

BVPtr<BVPixMap> MergePixMaps(BVPixMap& below, BVPixMap& above, const BVInkColorSpace& inksBelow,
                             const BVInkColorSpace& inksAbove, const BVInkColorSpace& inks) {
  constexpr i32 kMaxFineChannels = 4;
  const i32 width = std::max(below.GetWidth(), above.GetWidth());
  const i32 height = std::max(below.GetHeight(), above.GetHeight());
  const i32 channels = inks.GetChannelCount();
  const u32 type = channels > kMaxFineChannels ? u32{BVPixMap::k8Bits}
                                               : std::max(below.GetDataType(), above.GetDataType());
  // A wide image and a high one may be small files.
  if (i64{width} * height > kPDFMaxDecodedBytes.Get() / (i64{channels} * type)) {
    BVRaise(BVError::OutOfRange, "PDFColorProcessor", __LINE__, "combined image too large");
  }
  below.ConvertDataType(type);
  above.ConvertDataType(type);
  const BVPtr<BVPixMap> result = BVNew<BVPixMap>();
  result->Create(width, height, inks.GetColorType(), type);
  const auto copy = type == BVPixMap::k16Bits ? CopyChannels<u16> : CopyChannels<u8>;
  copy(below, inksBelow, *result, inks);
  copy(above, inksAbove, *result, inks);
  return result;
}

PDFCompositePaint PDFPaintPair::CombineImages() {
  const PDFObj below = below_.GetObject(), above = above_.GetObject();
  Reason reason = CheckPlace();
  if (!reason) {
    reason = CheckMasks(below, above, filter_.GetProcessor().GetDoc()->InternName("SMaskInData"));
  }
  if (!reason) reason = CheckTransparency(true, false);
  if (reason) return {Result::kFailed, reason, nullptr};
  PDFObj spaceBelow = below.DictGet("ColorSpace"_pdf), spaceAbove = above.DictGet("ColorSpace"_pdf);
  if (IsPDFNoneColorSpace(GetPDFBaseColorSpace(spaceBelow)) ||
      IsPDFNoneColorSpace(GetPDFBaseColorSpace(spaceAbove))) {
    return {Result::kNotNeeded, Result::kNoInk, nullptr};
  }
  if (!stateAbove_.GetOverprint(PDFGraphicState::kFill)) {
    return {Result::kRemoved, Result::kNoOverprint, nullptr};
  }
  if (spaceBelow.IsNull() || spaceAbove.IsNull()) {
    return {Result::kFailed, Result::kColorSpace, nullptr};
  }
  spaceBelow = combinations_.GetPlainSpace(spaceBelow);
  spaceAbove = combinations_.GetPlainSpace(spaceAbove);
  const Result compared = CompareInks(spaceBelow, spaceAbove);
  if (compared.outcome != Result::kCombined) return compared;

  PDFObj merged = combinations_.Find(below, above);
  if (merged.IsNull()) {
    const BVInkColorSpace inksBelow = GetPDFInkColorSpace(spaceBelow),
                          inksAbove = GetPDFInkColorSpace(spaceAbove);
    BVArray<u16> mask;
    const BVPtr<BVPixMap> pixelsBelow = ReadPDFImage(below, mask),
                          pixelsAbove = ReadPDFImage(above, mask);
    if (!pixelsBelow || pixelsBelow->GetChannelCount() != inksBelow.GetChannelCount() ||
        !pixelsAbove || pixelsAbove->GetChannelCount() != inksAbove.GetChannelCount()) {
      return {Result::kFailed, Result::kColorSpace, nullptr};
    }
    PDFImageOptions options;
    options.colorSpace = combinations_.MergeColorSpaces(spaceBelow, spaceAbove);
    options.filter = "FlateDecode"_pdf;
    const BVPtr<BVPixMap> pixels = MergePixMaps(*pixelsBelow, *pixelsAbove, inksBelow, inksAbove,
                                                GetPDFInkColorSpace(options.colorSpace));
    merged = WritePDFImage(*pixels, {}, filter_.GetProcessor().GetDoc(), PDFObj(), options);
    combinations_.Record(below, above, merged);
  }
  return ReplaceObject(merged);
}
