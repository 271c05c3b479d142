// What hangs on the samples of an image: the colours that are not painted, and the colour of its
// soft mask that the samples were mixed with.
#include <algorithm>
#include <limits>
#include <vector>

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

template <class Sample>
Sample* LockRow(BVPixMap& image, i32 y) {
  return reinterpret_cast<Sample*>(image.LockWrite(image.GetRowOffset(y), image.GetRowSize()));
}

// What the samples were before they were mixed with the matte. Where the mask hides them nobody can
// tell.
template <class Sample>
void Unmix(BVPixMap& image, const BVPixMap& mask, const BVVector& color) {
  constexpr i64 kMax = std::numeric_limits<Sample>::max();
  const BVArray<Sample> matte = GetPixel<Sample>(color);
  const i32 channels = image.GetChannelCount();
  for (i32 y = 0; y < image.GetHeight(); ++y) {
    const Sample* alpha = reinterpret_cast<const Sample*>(mask.GetRow(y));
    Sample* samples = LockRow<Sample>(image, y);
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

// Whoever shows an image smaller than it is mixes its samples before he looks at the mask. Those
// that it hides would be an outline around what is shown, so they take the colour of the nearest
// one that is well seen. The mask is used up: it becomes the distances to these.
template <class Sample>
class ColorSpreader {
 public:
  ColorSpreader(BVPixMap& image, BVPixMap& mask)
      : image_(image),
        mask_(mask),
        channels_(image.GetChannelCount()),
        width_(image.GetWidth()),
        height_(image.GetHeight()) {}

  void Run() {
    if (!FindSeen()) return;
    SpreadFrom(1);   // above and the left
    SpreadFrom(-1);  // below and the right
  }

 private:
  static constexpr i32 kStays = std::numeric_limits<Sample>::max(), kFar = kStays - 1;

  // Faint samples stay as well, but their colour is too rough for others. False when nothing is to
  // be spread.
  bool FindSeen() {
    i32 lowest = kStays, highest = 0;  // shadows are faint everywhere
    for (i32 y = 0; y < height_; ++y) {
      const Sample* const alpha = reinterpret_cast<const Sample*>(mask_.GetRow(y));
      const auto [least, most] = std::minmax_element(alpha, alpha + width_);
      lowest = std::min<i32>(lowest, *least);
      highest = std::max<i32>(highest, *most);
      mask_.UnlockData();
    }
    if (lowest > 0 || highest == 0) return false;
    for (i32 y = 0; y < height_; ++y) {
      Sample* const distances = LockRow<Sample>(mask_, y);
      std::transform(distances, distances + width_, distances, [highest](i32 alpha) {
        return static_cast<Sample>(alpha == 0 ? kFar : 4 * alpha < highest ? kStays : 0);
      });
      mask_.UnlockData();
    }
    return true;
  }

  void SpreadFrom(i32 step) {
    std::vector<Sample> colors(static_cast<size_t>(width_) * channels_);  // the nearest so far
    std::vector<i32> above(width_, kFar);                                 // how far these are
    for (i32 row = 0; row < height_; ++row) {
      const i32 y = step > 0 ? row : height_ - 1 - row;
      Sample* const samples = LockRow<Sample>(image_, y);
      Sample* const distances = LockRow<Sample>(mask_, y);
      i32 beside = kFar;
      for (i32 i = 0, x = step > 0 ? 0 : width_ - 1; i < width_; ++i, x += step) {
        Sample *const color = colors.data() + x * channels_, *const own = samples + x * channels_;
        if (beside < above[x]) std::copy_n(color - step * channels_, channels_, color);
        i32 distance = std::min({beside + 1, above[x] + 1, kFar});
        if (distances[x] <= distance) {
          distance = distances[x];
          std::copy_n(own, channels_, color);
        } else if (distances[x] != kStays) {
          distances[x] = static_cast<Sample>(distance);
          std::copy_n(color, channels_, own);
        }
        beside = above[x] = distance;
      }
      image_.UnlockData();
      mask_.UnlockData();
    }
  }

  BVPixMap &image_, &mask_;
  const i32 channels_, width_, height_;
};

template <class Sample>
void TakeOutMatte(BVPixMap& image, BVPixMap& mask, const BVVector& color) {
  Unmix<Sample>(image, mask, color);
  ColorSpreader<Sample>(image, mask).Run();
}

}  // namespace

bool PDFImages::RemoveMatte(const PDFObj& image) {
  const PDFObj softMask = image.DictGet("SMask"_pdf);
  const PDFObj space = image.DictGet("ColorSpace"_pdf);
  const PDFObj matte = softMask.DictGet("Matte"_pdf);
  if (matte.GetType() != PDFObj::kArray) return false;
  if (GetPDFColorSpaceFamily(space) == "Indexed"_pdf) BVRaise(BVError::UndefProc, kSource, 5186);
  if (matte.ArraySize() != GetPDFColorSpaceComponentCount(space)) {
    BVRaise(BVError::DimMismatch, kSource, 5204);
  }

  const BVVector color = PDFColorToVector(GetItems(matte), space);
  BVArray<u16> colorKey, none;
  const BVPtr<BVPixMap> pixMap = ReadPDFImage(image, colorKey), mask = ReadPDFImage(softMask, none);
  if (pixMap->GetChannelCount() != color.GetDim() || mask->GetChannelCount() != 1 ||
      pixMap->GetWidth() != mask->GetWidth() || pixMap->GetHeight() != mask->GetHeight()) {
    BVRaise(BVError::DimMismatch, kSource, 5204);
  }
  mask->ConvertDataType(pixMap->GetDataType());
  const bool isWide = pixMap->GetDataType() == BVPixMap::k16Bits;
  (isWide ? TakeOutMatte<u16> : TakeOutMatte<u8>)(*pixMap, *mask, color);

  PDFImageOptions options;
  options.filter =
      processor_.GetCompressionFilter("FlateDecode"_pdf, false, space, false, isWide ? 16 : 8);
  WritePDFImage(*pixMap, {}, processor_.GetDoc(), image, options);
  TakeOwnMask(image, PDFObj::NewArray());
  return true;
}

void PDFImages::TakeOwnMask(const PDFObj& image, const PDFObj& matte) {
  const PDFObj original = image.DictGet("SMask"_pdf);
  std::vector<double> values;
  for (const PDFObj& value : GetItems(matte)) values.push_back(value.GetReal());
  PDFObj& own = ownMasks_[{original.GetObjNum(), values}];
  if (own.IsNull()) {
    own = processor_.GetDoc()->Duplicate(original);
    own.DictRemove("Matte"_pdf);
    if (!values.empty()) own.DictSet("Matte"_pdf, matte);
  }
  image.DictSet("SMask"_pdf, own);
}

void PDFImages::ConvertMatte(const PDFObj& image, const PDFObj& space,
                             const PDFConvertedSpace& converted) {
  const PDFObj matte = image.DictGet("SMask"_pdf).DictGet("Matte"_pdf);
  if (matte.GetType() != PDFObj::kArray ||
      matte.ArraySize() != GetPDFColorSpaceComponentCount(space)) {
    return;
  }
  const BVVector color = converted.trafo->Apply(PDFColorToVector(GetItems(matte), space));
  const PDFObj result = PDFObj::NewArray();
  SetPDFColorArray(result, color, converted.space);
  TakeOwnMask(image, result);
}

// The samples that are left are plain ones.
void PDFImages::Conversion::ConvertSoftMask() {
  if (kind_ != kObject || image_.DictGet("SMask"_pdf).GetType() != PDFObj::kStream) return;
  const BVErrorProbe probe;
  try {
    if (!owner_.RemoveMatte(image_)) return;
    samples_.bits = image_.DictGet("BitsPerComponent"_pdf).GetInt();
    samples_.decoder = nullptr;
  } catch (const BVError& error) {
    if (IsFatalForPDFImages(error)) throw;
    owner_.ConvertMatte(image_, space_, converted_);
  }
}

PDFObj PDFImages::MakeStencil(const PDFObj& image, const PDFObj& key, i32 bits) const {
  const i32 width = image.DictGet("Width"_pdf).GetInt();
  const i32 height = image.DictGet("Height"_pdf).GetInt();
  BVArray<i64> limits;
  for (const PDFObj& limit : GetItems(key)) limits.Add(limit.GetInt());
  const i32 channels = limits.GetCount() / 2;
  BVBuffer stencil;
  BVBitStream samples, hidden;
  samples.SetStream(image.OpenStream(PDFStream::kDecoded, PDFStream::kPixMap).Get());
  hidden.SetStream(&stencil);
  bool isComplete = true;  // what is missing is not hidden
  for (i32 y = 0; y < height; ++y) {
    for (i32 x = 0; x < width; ++x) {
      bool isHidden = isComplete;
      for (i32 c = 0; c < channels && isComplete; ++c) {
        const i64 sample = samples.ReadBits(bits, &isComplete);
        isHidden &= isComplete && sample >= limits.GetData()[2 * c] &&
                    sample <= limits.GetData()[2 * c + 1];
      }
      hidden.WriteBits(1, isHidden);
    }
    samples.SkipToByte();
    hidden.Flush();
  }
  return NewPDFStencil(image, stencil, processor_.GetDoc());
}

// Many colours may become one, so that no limits fit the converted samples.
void PDFImages::Conversion::ReplaceColorKey() const {
  const PDFObj key = Get("Mask"_pdf);
  if (key.GetType() != PDFObj::kArray) return;
  const bool hasSoftMask =
      image_.DictGet("SMask"_pdf).GetType() == PDFObj::kStream;  // counts alone
  const i32 channels = PDFSampleConverter(samples_).GetSrcChannels();
  if (kind_ != kObject || hasSoftMask || !channels || key.ArraySize() != 2 * channels) {
    return Remove("Mask"_pdf);
  }
  Set("Mask"_pdf, owner_.MakeStencil(image_, key, samples_.bits));
}
