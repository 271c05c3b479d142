// What hangs on the samples of an image: the colours that are not painted, and the colour of its
// soft mask that the samples were mixed with.
#include <algorithm>
#include <limits>

#include "color/space/Colors.h"
#include "convert/pdf/ColorValues.h"
#include "convert/pdf/ImageConversion.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/ImageXObject.h"
#include "pdf/document/Resources.h"
#include "pdf/filter/BitStream.h"
#include "pdf/object/Doc.h"
#include "pdf/object/PDFError.h"
#include "pdf/object/StreamFilters.h"

namespace {

constexpr char kSource[] = "PDFColorProcessor";

BVArray<PDFObj> GetItems(const PDFObj& array) {
  BVArray<PDFObj> items;
  for (i32 i = 0; i < array.ArraySize(); ++i) items.Add(array.ArrayAt(i));
  return items;
}

// The colour as a pixel of a document has it.
template <class Sample>
BVArray<Sample> GetPixel(const BVVector& color) {
  constexpr i32 kMax = std::numeric_limits<Sample>::max();
  const u32 type = color.GetType();
  BVArray<Sample> pixel;
  for (i32 c = 0; c < color.GetDim(); ++c) {
    const double lowest = BVColors::GetChannelMin(type, c),
                 highest = BVColors::GetChannelMax(type, c);
    double value = (color.Get(c) - lowest) / (highest - lowest);
    if (type == kColorGray) value = 1 - value;
    pixel.Add(static_cast<Sample>(std::clamp(value, 0., 1.) * kMax + 0.5));
  }
  return pixel;
}

// What the samples were before they were mixed with the matte. Where the mask hides them nobody can
// tell; they become as different from it as they may.
template <class Sample>
void Unmix(BVPixMap& image, const BVPixMap& mask, const BVVector& color) {
  constexpr i64 kMax = std::numeric_limits<Sample>::max();
  const BVArray<Sample> matte = GetPixel<Sample>(color);
  const i32 channels = image.GetChannelCount();
  for (i32 y = 0; y < image.GetHeight(); ++y) {
    const Sample* alpha = reinterpret_cast<const Sample*>(mask.GetRow(y));
    Sample* samples =
        reinterpret_cast<Sample*>(image.LockWrite(image.GetRowOffset(y), image.GetRowSize()));
    for (i32 x = 0; x < image.GetWidth(); ++x, ++alpha, samples += channels) {
      if (*alpha == kMax) continue;
      for (i32 c = 0; c < channels; ++c) {
        const i64 m = matte.GetData()[c], difference = samples[c] - m;
        const i64 value = *alpha ? m + difference * kMax / *alpha : difference > 0 ? kMax : 0;
        samples[c] = static_cast<Sample>(std::clamp<i64>(value, 0, kMax));
      }
    }
    image.UnlockData();
    mask.UnlockData();
  }
}

}  // namespace

bool PDFImages::RemoveMatte(const PDFObj& image) {
  const PDFObj softMask = image.DictGet("SMask"_pdf);
  const PDFObj space = image.DictGet("ColorSpace"_pdf);
  PDFObj matte = softMask.DictGet("Matte"_pdf);
  // Another image may have had the same soft mask.
  if (matte.IsNull()) matte = GetPrivateValues(softMask, "Matte"_pdf);
  if (matte.GetType() != PDFObj::kArray) return false;
  if (GetPDFColorSpaceFamily(space) == "Indexed"_pdf) BVRaise(BVError::UndefProc, kSource, 5186);

  const BVVector color = PDFColorToVector(GetItems(matte), space);
  BVArray<u16> colorKey, none;
  const BVPtr<BVPixMap> pixMap = ReadPDFImage(image, colorKey), mask = ReadPDFImage(softMask, none);
  if (pixMap->GetChannelCount() != color.GetDim() || mask->GetChannelCount() != 1 ||
      pixMap->GetWidth() != mask->GetWidth() || pixMap->GetHeight() != mask->GetHeight()) {
    BVRaise(BVError::DimMismatch, kSource, 5204);
  }
  mask->ConvertDataType(pixMap->GetDataType());
  const bool isWide = pixMap->GetDataType() == BVPixMap::k16Bits;
  (isWide ? Unmix<u16> : Unmix<u8>)(*pixMap, *mask, color);

  PDFImageOptions options;
  options.filter =
      processor_.GetCompressionFilter("FlateDecode"_pdf, false, space, false, isWide ? 16 : 8);
  WritePDFImage(*pixMap, {}, processor_.GetDoc(), image, options);
  softMask.DictRemove("Matte"_pdf);
  SetPrivateValue(softMask, "Matte"_pdf, matte);
  return true;
}

void PDFImages::ConvertMatte(const PDFObj& softMask, const PDFObj& space,
                             const PDFConvertedSpace& converted) {
  if (softMask.IsRef() && !convertedMattes_.insert(softMask.GetObjNum()).second) return;
  const PDFObj matte = softMask.DictGet("Matte"_pdf);
  if (matte.GetType() != PDFObj::kArray) return;
  if (matte.ArraySize() != GetPDFColorSpaceComponentCount(space)) return;
  const BVVector color = converted.trafo->Apply(PDFColorToVector(GetItems(matte), space));
  SetPDFColorArray(matte, color, converted.space);
}

// The samples that are left are plain ones.
void PDFImages::Conversion::ConvertSoftMask() {
  const PDFObj softMask = image_.DictGet("SMask"_pdf);
  if (kind_ != kObject || softMask.GetType() != PDFObj::kStream) return;
  const BVErrorProbe probe;
  try {
    if (!owner_.RemoveMatte(image_)) return;
    samples_.bits = image_.DictGet("BitsPerComponent"_pdf).GetInt();
    samples_.decoder = nullptr;
  } catch (const BVError&) {
    owner_.ConvertMatte(softMask, space_, converted_);
  }
}

// A mask that hides the pixels which the key does.
PDFObj PDFImages::Conversion::MakeStencil(const PDFObj& key) const {
  const i32 width = samples_.width, height = samples_.height;
  BVArray<i64> limits;
  for (const PDFObj& limit : GetItems(key)) limits.Add(limit.GetInt());
  const i32 channels = limits.GetCount() / 2;
  BVBuffer stencil;
  BVBitStream samples, hidden;
  samples.SetStream(image_.OpenStream(PDFStream::kDecoded, PDFStream::kPixMap).Get());
  hidden.SetStream(&stencil);
  for (i32 y = 0; y < height; ++y) {
    for (i32 x = 0; x < width; ++x) {
      bool isComplete = true, isHidden = true;
      for (i32 c = 0; c < channels && isComplete; ++c) {
        const i64 sample = samples.ReadBits(samples_.bits, &isComplete);
        isHidden &= sample >= limits.GetData()[2 * c] && sample <= limits.GetData()[2 * c + 1];
      }
      if (!isComplete) {
        ThrowPDFError(pdfErrBadData, "Image stream deliveres incomplete data", kSource, __LINE__);
      }
      hidden.WriteBits(1, isHidden);
    }
    samples.SkipToByte();
    hidden.Flush();
  }
  const PDFObj mask =
      NewPDFStreamObject(processor_.GetDoc(), stencil.GetData(), stencil.GetSize(), true);
  mask.DictSet("Type"_pdf, "XObject"_pdf);
  mask.DictSet("Subtype"_pdf, "Image"_pdf);
  mask.DictSet("ImageMask"_pdf, true);
  mask.DictSet("Width"_pdf, width);
  mask.DictSet("Height"_pdf, height);
  mask.DictSet("BitsPerComponent"_pdf, 1);
  return mask;
}

// The limits of each channel go the way of the samples, so that a single colour is still met. What
// lies between two colours does so no more after most conversions.
void PDFImages::Conversion::ConvertColorKey() const {
  const PDFObj key = Get("Mask"_pdf);
  PDFSampleConverter converter(samples_);
  const i32 channels = converter.GetSrcChannels(), dstChannels = converter.GetDstChannels();
  if (key.GetType() != PDFObj::kArray || key.ArraySize() != 2 * channels || !channels) return;
  bool isRange = false;
  for (i32 c = 0; c < channels; ++c) {
    isRange |= key.ArrayAt(2 * c).GetInt() != key.ArrayAt(2 * c + 1).GetInt();
  }
  const bool isNeeded = image_.DictGet("SMask"_pdf).GetType() != PDFObj::kStream;
  if (isRange && isNeeded && kind_ == kObject) return Set("Mask"_pdf, MakeStencil(key));
  const i32 bytes = samples_.resultBits / 8, highest = (1 << samples_.bits) - 1;
  BVArray<u8> source(2 * channels * bytes), result(2 * dstChannels * bytes);
  for (i32 i = 0; i < 2 * channels; ++i) {
    const i32 value = std::clamp(key.ArrayAt(i).GetInt(), 0, highest);
    u8* const sample = source.GetBuffer() + (i % 2 * channels + i / 2) * bytes;
    if (bytes == 2) {
      sample[0] = static_cast<u8>(value >> 8);
      sample[1] = static_cast<u8>(value);
    } else {
      sample[0] = static_cast<u8>(samples_.bits == 16 ? value >> 8 : value * 255 / highest);
    }
  }
  converter.Convert(2, source.GetBuffer(), result.GetBuffer());
  const auto getSample = [&](i32 index) {
    const u8* const sample = result.GetData() + index * bytes;
    return bytes == 2 ? sample[0] << 8 | sample[1] : i32{sample[0]};
  };
  const PDFObj converted = processor_.GetDoc()->NewArray(false, 2 * dstChannels);
  for (i32 c = 0; c < dstChannels; ++c) {
    const i32 a = getSample(c), b = getSample(dstChannels + c);
    converted.ArrayAppend(std::min(a, b));
    converted.ArrayAppend(std::max(a, b));
  }
  Set("Mask"_pdf, converted);
}
