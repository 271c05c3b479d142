#include "convert/pdf/SmallerImage.h"

#include <algorithm>
#include <vector>

#include "base/core/AskHost.h"
#include "base/core/Error.h"
#include "base/io/Flate.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/ColorTrafos.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/ImageDecoder.h"
#include "pdf/document/ImageXObject.h"
#include "pdf/filter/JPX.h"
#include "pdf/object/Doc.h"

namespace {

constexpr i64 kMostSamplesOfRow = 1 << 24;

PDFImageSize GetSize(const PDFObj& image) {
  return {image.DictGetInt("Width"_pdf, 0), image.DictGetInt("Height"_pdf, 0)};
}

[[noreturn]] void Refuse() {
  BVRaise(BVError::FormatErr, "SmallerImage", __LINE__, "An image that stays as it is");
}

// The samples row by row, as bytes: what "Decode" makes of them is true of their mean as well.
class Samples {
 public:
  explicit Samples(const PDFObj& image)
      : size_(GetSize(image)),
        bits_(image.DictGet("ImageMask"_pdf).IsBoolValue(true)
                  ? 1
                  : image.DictGetInt("BitsPerComponent"_pdf, 0)),
        data_(image.OpenStream(PDFStream::kDecoded)),
        space_(image.DictGet("ColorSpace"_pdf)) {
    if (!data_) Refuse();
    JPXDecode* const jpx = BVCast<JPXDecode>(data_.Get());
    if (jpx && !MatchJPXData(*jpx, image, space_, bits_)) Refuse();
    hasPalette_ = GetPDFColorSpaceFamily(space_) == "Indexed"_pdf;
    if (hasPalette_) {
      palette_ = GetPDFIndexedLookup(space_);
      space_ = GetPDFBaseColorSpace(space_);
      if (bits_ > 8 || !image.DictGet("Decode"_pdf).IsNull()) Refuse();
    }
    channels_ = space_.IsNull() ? 1 : GetPDFColorSpaceComponentCount(space_);
    const i64 count = i64{size_.width} * (hasPalette_ ? 1 : channels_);
    const bool isKnown = bits_ == 1 || bits_ == 2 || bits_ == 4 || bits_ == 8 || bits_ == 16;
    if (!isKnown || size_.width < 1 || size_.height < 1 || channels_ < 1 ||
        i64{size_.width} * channels_ > kMostSamplesOfRow) {
      Refuse();
    }
    if (hasPalette_ && palette_.GetCount() < channels_) Refuse();
    packed_.resize(static_cast<size_t>((count * bits_ + 7) / 8));
    samples_.resize(static_cast<size_t>(count));
    colors_.resize(static_cast<size_t>(i64{size_.width} * channels_));
  }

  PDFImageSize GetImageSize() const { return size_; }
  i32 GetChannels() const { return channels_; }
  const PDFObj& GetSpace() const { return space_; }  // of the colours, also those of a palette

  const u8* ReadRow() {
    if (data_->Read(packed_.data(), packed_.size()) < packed_.size()) Refuse();
    const i64 count = static_cast<i64>(samples_.size());
    if (bits_ == 8) {
      samples_.swap(packed_);
    } else if (bits_ == 16) {
      for (size_t i = 0; i < samples_.size(); ++i) samples_[i] = packed_[2 * i];
    } else {
      UnpackPDFSamples(packed_.data(), count, bits_, hasPalette_, samples_.data());
    }
    if (!hasPalette_) return samples_.data();
    const i32 last = palette_.GetCount() / channels_ - 1;
    u8* color = colors_.data();
    for (const u8 index : samples_) {
      color = std::copy_n(palette_.GetData() + std::min<i32>(index, last) * channels_, channels_,
                          color);
    }
    return colors_.data();
  }

 private:
  const PDFImageSize size_;
  i32 bits_;
  const BVPtr<BVStream> data_;
  PDFObj space_;
  bool hasPalette_ = false;
  BVArray<u8> palette_;
  i32 channels_ = 0;
  std::vector<u8> packed_, samples_, colors_;
};

// The first pixel that the one at `index` of a smaller image stands for.
i32 FindFirst(i32 index, i32 count, i32 all) {
  return static_cast<i32>(i64{index} * all / count);
}

// How much is seen of each pixel, in the size of the mask.
struct Coverage {
  // For a row of the image. Where nothing is seen at all, any colour will do.
  void FindWeights(i32 y, PDFImageSize image, std::vector<u64>& weights) const {
    const u8* const row = alpha.data() + i64{FindFirst(y, image.height, size.height)} * size.width;
    for (i32 x = 0; x < image.width; ++x) {
      weights[static_cast<size_t>(x)] = 256 * row[FindFirst(x, image.width, size.width)] + 1;
    }
  }

  PDFImageSize size{0, 0};
  std::vector<u8> alpha;  // empty where all is seen
};

Coverage ReadCoverage(const PDFObj& mask) {
  constexpr i64 kMostPixels = 1 << 27;
  Samples samples(mask);
  Coverage seen{samples.GetImageSize(), {}};
  const i64 count = i64{seen.size.width} * seen.size.height;
  if (count > kMostPixels || samples.GetChannels() != 1) Refuse();
  // A stencil paints where its samples are 0.
  const PDFObj& decode = mask.DictGet("Decode"_pdf);
  const bool isInverse = decode.GetType() == PDFObj::kArray && decode.ArrayAt(0).IsNumber() &&
                         decode.ArrayAt(0).GetReal() > .5;
  const bool isStencil = mask.DictGet("ImageMask"_pdf).IsBoolValue(true);
  const u8 flip = isInverse != isStencil ? 255 : 0;
  seen.alpha.reserve(static_cast<size_t>(count));
  for (i32 y = 0; y < seen.size.height; ++y) {
    const u8* const row = samples.ReadRow();
    for (i32 x = 0; x < seen.size.width; ++x) seen.alpha.push_back(row[x] ^ flip);
  }
  return seen;
}

BVPtr<BVBuffer> CalcMeans(Samples& samples, const Coverage& seen, PDFImageSize size, bool packs) {
  const PDFImageSize old = samples.GetImageSize();
  const i32 channels = samples.GetChannels();
  const BVPtr<BVBuffer> data = BVNew<BVBuffer>();
  FlateEncode encoder;
  encoder.SetStream(data.Get());
  BVStream* const output = packs ? static_cast<BVStream*>(&encoder) : data.Get();
  std::vector<u64> sums(static_cast<size_t>(i64{size.width} * channels)),
      weights(static_cast<size_t>(size.width)), ownWeights(static_cast<size_t>(old.width), 1);
  std::vector<u8> means(sums.size());
  for (i32 y = 0, row = 1; row <= size.height; ++row) {
    AskHost();
    std::fill(sums.begin(), sums.end(), 0);
    std::fill(weights.begin(), weights.end(), 0);
    for (const i32 end = FindFirst(row, size.height, old.height); y < end; ++y) {
      const u8* sample = samples.ReadRow();
      if (!seen.alpha.empty()) seen.FindWeights(y, old, ownWeights);
      u64* sum = sums.data();
      for (i32 x = 0, column = 0; column < size.width; ++column, sum += channels) {
        for (const i32 last = FindFirst(column + 1, size.width, old.width); x < last; ++x) {
          const u64 weight = ownWeights[static_cast<size_t>(x)];
          weights[static_cast<size_t>(column)] += weight;
          for (i32 i = 0; i < channels; ++i) sum[i] += weight * *sample++;
        }
      }
    }
    for (size_t i = 0; i < means.size(); ++i) {
      const u64 weight = weights[i / static_cast<size_t>(channels)];
      means[i] = static_cast<u8>((sums[i] + weight / 2) / weight);
    }
    BVStream::WriteBytes(output, means.data(), means.size());
  }
  if (packs) encoder.Finish();
  return data;
}

void SetPixels(const PDFObj& image, const BVPtr<BVBuffer>& data, PDFImageSize size,
               const PDFObj& space, bool isPacked) {
  image.SetStreamData(data, isPacked);
  image.DictSet("ColorSpace"_pdf, space);
  image.DictRemove("Filter"_pdf);
  if (isPacked) image.DictSet("Filter"_pdf, "FlateDecode"_pdf);
  image.DictRemove("DecodeParms"_pdf);
  image.DictSet("Width"_pdf, size.width);
  image.DictSet("Height"_pdf, size.height);
  image.DictSet("BitsPerComponent"_pdf, 8);
}

// No larger than before.
PDFImageSize Limit(PDFImageSize size, PDFImageSize old) {
  return {std::clamp(size.width, 1, std::max(old.width, 1)),
          std::clamp(size.height, 1, std::max(old.height, 1))};
}

}  // namespace

PDFObj PDFSmallerImages::GetMask(const PDFObj& mask, PDFImageSize size) {
  const auto [place, isNew] = masks_.try_emplace({mask.GetSameHash(), size}, Mask{mask, {}});
  if (isNew) {
    TryPDFEntry([&, &smaller = place->second.smaller] {
      Samples samples(mask);
      const BVPtr<BVBuffer> data = CalcMeans(samples, {}, size, packs_);
      const PDFObj copy = mask.GetOwner()->Duplicate(mask);
      SetPixels(copy, data, size, samples.GetSpace(), packs_);
      smaller = copy;
    });
  }
  return place->second.smaller;
}

bool PDFSmallerImages::Replace(const PDFObj& image, PDFImageSize wanted) {
  return TryPDFEntry([&] {
    const PDFObj softMask = image.DictGet("SMask"_pdf), hardMask = image.DictGet("Mask"_pdf);
    const PDFImageSize size = Limit(wanted, GetSize(image));
    const bool hasSoftMask = softMask.GetType() == PDFObj::kStream;
    const PDFAtom opacityInData = image.GetOwner()->InternName("SMaskInData");
    if (image.DictGet("BitsPerComponent"_pdf).IsIntValue(1) ||
        image.DictGetInt(opacityInData, 0) != 0 ||
        (!hasSoftMask && hardMask.GetType() == PDFObj::kArray)) {
      Refuse();
    }
    const PDFObj mask = hasSoftMask ? softMask : hardMask;
    // Colours that are mixed with another one have their weight already.
    const bool isMixed = hasSoftMask && !softMask.DictGet("Matte"_pdf).IsNull();
    Coverage seen;
    if (mask.GetType() == PDFObj::kStream && !isMixed) seen = ReadCoverage(mask);
    Samples samples(image);
    const BVPtr<BVBuffer> data = CalcMeans(samples, seen, size, packs_);
    if (hasSoftMask) {
      const PDFObj smaller = GetMask(softMask, Limit(wanted, GetSize(softMask)));
      if (smaller.IsNull()) Refuse();
      image.DictSet("SMask"_pdf, smaller);
    }
    SetPixels(image, data, size, samples.GetSpace(), packs_);
  });
}
