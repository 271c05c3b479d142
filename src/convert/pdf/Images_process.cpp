// Images with more pixels than anybody sees, and those that are to look sharper.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "color/space/Colors.h"
#include "convert/pdf/Images.h"
#include "convert/setup/OptionValues.h"
#include "image/ChannelResources.h"
#include "image/codec/PixMapCodec.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/ImageXObject.h"
#include "pdf/object/Doc.h"
#include "pdf/object/StreamFilters.h"

namespace {

// Samples are written in the range that pictures of the library have.
PDFObj GetOwnLabSpace(const PDFObj& space) {
  const PDFObj own = space.Resolve().Clone();
  const PDFObj range = PDFObj::NewArray(4);
  for (const i32 limit : {-128, 127, -128, 127}) range.ArrayAppend(limit);
  const PDFObj parameters = own.ArrayAt(1).Resolve().Clone();
  parameters.DictSet("Range"_pdf, range);
  own.ArraySet(1, parameters);
  return own;
}

i32 GetNumber(const PDFObj& image) {
  return image.IsRef() ? static_cast<i32>(image.GetObjNum()) : 0;
}

// In pixels per inch, where a side is at least a point long.
struct Resolution {
  Resolution(const PDFObj& image, const PDFMatrix& sides)
      : x(72 * image.DictGet("Width"_pdf).GetInt() / std::max(std::hypot(sides.a, sides.b), 1.)),
        y(72 * image.DictGet("Height"_pdf).GetInt() / std::max(std::hypot(sides.c, sides.d), 1.)) {}

  double x, y;
};

// The other samples of each pixel are left as they are.
void CopyChannels(const BVPixMap& from, i32 first, i32 count, BVPixMap& to, i32 place) {
  const u64 sample = from.GetDataType(), size = sample * static_cast<u64>(count);
  const u64 fromStep = sample * static_cast<u64>(from.GetChannelCount()),
            toStep = sample * static_cast<u64>(to.GetChannelCount());
  for (i32 y = 0; y < from.GetHeight(); ++y) {
    const u8* source = from.GetRow(y) + sample * static_cast<u64>(first);
    u8* target =
        to.LockWrite(to.GetRowOffset(y), to.GetRowSize()) + sample * static_cast<u64>(place);
    for (i32 x = 0; x < from.GetWidth(); ++x, source += fromStep, target += toStep) {
      std::memcpy(target, source, size);
    }
  }
}

// How much of each pixel the mask of an image hides; null without a mask, or where a matte has
// mixed the colours already.
BVPtr<BVPixMap> ReadMask(const PDFObj& image, PDFDoc& doc) {
  const PDFObj softMask = image.DictGet("SMask"_pdf), stencil = image.DictGet("Mask"_pdf);
  BVArray<u16> none;
  if (softMask.GetType() == PDFObj::kStream) {
    if (!softMask.DictGet("Matte"_pdf).IsNull()) return nullptr;
    const BVPtr<BVPixMap> mask = ReadPDFImage(softMask, none);
    if (mask) InvertSamples(mask->LockWrite(), mask->GetRowOffset(mask->GetHeight()));
    return mask;
  }
  if (stencil.GetType() != PDFObj::kStream) return nullptr;
  // A set bit hides its pixel, and is white in a picture.
  const PDFObj gray = doc.CopyObject(stencil.Resolve(), false, false, false, false);
  gray.DictRemove("ImageMask"_pdf);
  gray.DictSet("BitsPerComponent"_pdf, 1);
  gray.DictSet("ColorSpace"_pdf, PDFObj("DeviceGray"_pdf));
  return ReadPDFImage(gray, none);
}

// With what its mask hides as the last channel, so that colours which nobody sees become no edge
// around the others. Null without a mask.
BVPtr<BVPixMap> AddMask(const PDFObj& image, const BVPixMap& colors, PDFDoc& doc) {
  const i32 channels = colors.GetChannelCount();
  BVInkColorSpace names;
  if (colors.GetColorType() == kColorLab) names = MakeLabChannels();
  while (names.GetChannelCount() < channels) names.AddChannel("Color");
  BVPtr<BVPixMap> mask;
  // JBIG2 data, for one, nobody here decodes. The colours can do without.
  TryPDFEntry([&] { mask = ReadMask(image, doc); });
  if (!mask || mask->GetColorType() != kColorGray) return nullptr;
  mask->Resample(colors.GetWidth(), colors.GetHeight(), BVPixMap::kAverage);
  mask->ConvertDataType(colors.GetDataType());
  const BVPtr<BVPixMap> result = BVNew<BVPixMap>();
  result->Create(colors.GetWidth(), colors.GetHeight(), BVColors::GetNCLRColorType(channels + 1),
                 colors.GetDataType());
  names.AddChannel(kTransparencyName);
  result->SetChannelNames(names);
  result->SetResolutionX(colors.GetResolutionX());
  result->SetResolutionY(colors.GetResolutionY());
  CopyChannels(colors, 0, channels, *result, 0);
  CopyChannels(*mask, 0, 1, *result, channels);
  return result;
}

}  // namespace

// Whether the processor wants an image whose sides are so long.
bool PDFImages::Check(const ToProcess& item, const PDFMatrix& sides, bool isPlanned) const {
  BVPixMapProcessor* const pixMapProcessor = processor_.GetPixMapProcessor();
  if (!pixMapProcessor) return false;
  const PDFObj& image = item.image;
  const PDFObj filter = image.DictGet("Filter"_pdf), space = image.DictGet("ColorSpace"_pdf);
  const bool isIndexed = GetPDFColorSpaceFamily(space) == "Indexed"_pdf;
  const i32 bits = image.DictGetInt("BitsPerComponent"_pdf, 8);
  if (isIndexed && (bits > 8 || PDFFilterListContains(filter, "JPXDecode"_pdf))) return false;
  const bool isLineArt = bits == 1 || PDFFilterListContains(filter, "CCITTFaxDecode"_pdf) ||
                         PDFFilterListContains(filter, "JBIG2Decode"_pdf);
  const PDFObj base = isIndexed ? PDFObj(space.ArrayAt(1)) : space;
  const Resolution resolution(image, sides);
  return pixMapProcessor->Check(
      {image.DictGet("Width"_pdf).GetInt(), image.DictGet("Height"_pdf).GetInt(), resolution.x,
       resolution.y, item.srcType, GetPDFColorSpaceType(base), GetNumber(image), item.isMask,
       isLineArt},
      isPlanned);
}

void PDFImages::AddPlaces(const PDFPlacedImage& places) {
  const auto [known, isNew] = places_.try_emplace(places.image.GetSameHash(), places);
  if (!isNew) known->second.Add(places);
}

void PDFImages::ProcessAll() {
  for (const ToProcess& item : std::as_const(toProcess_)) {
    const auto places = places_.find(item.image.GetSameHash());
    if (places == places_.end()) continue;
    if (BVProgress* const progress = processor_.GetProgress()) progress->SetProgress(-1);
    try {
      const BVErrorProbe probe;
      if (Check(item, places->second.sides, false)) Process(item, places->second.sides);
    } catch (const BVError& error) {
      if (!IsPDFDamage(error)) throw;
      *damage_ = true;
    }
  }
  toProcess_.RemoveAll();
}

void PDFImages::Process(const ToProcess& item, const PDFMatrix& sides) {
  const PDFObj& image = item.image;
  const PDFObj space = image.DictGet("ColorSpace"_pdf);
  const bool isIndexed = GetPDFColorSpaceFamily(space) == "Indexed"_pdf;
  const PDFObj base = isIndexed ? PDFObj(space.ArrayAt(1)) : space;
  const i32 width = image.DictGet("Width"_pdf).GetInt();
  const i32 height = image.DictGet("Height"_pdf).GetInt();
  BVArray<u16> colorKey;
  const BVPtr<BVPixMap> pixMap = ReadPDFImage(image, colorKey);
  if (!pixMap) return;
  ReplaceColorKey(image, colorKey);
  const Resolution resolution(image, sides);
  pixMap->SetResolutionX(resolution.x);
  pixMap->SetResolutionY(resolution.y);
  const BVPtr<BVPixMap> masked = AddMask(image, *pixMap, *processor_.GetDoc());
  processor_.GetPixMapProcessor()->Process(masked ? masked.Get() : pixMap.Get(), GetNumber(image));
  if (masked) {
    pixMap->Create(masked->GetWidth(), masked->GetHeight(), pixMap->GetColorType(),
                   pixMap->GetDataType());
    CopyChannels(*masked, 0, pixMap->GetChannelCount(), *pixMap, 0);
  }

  PDFImageOptions options;
  if (isIndexed) options.colorSpace = base;
  if (GetPDFColorSpaceFamily(base) == "Lab"_pdf) options.colorSpace = GetOwnLabSpace(base);
  options.filter = processor_.GetCompressionFilter("FlateDecode"_pdf, false, space, false,
                                                   image.DictGetInt("BitsPerComponent"_pdf, 8));
  // These colours stay as they are, and steps in a mask are seen at each soft edge.
  if (!colorKey.IsEmpty() || item.isMask) options.filter = "FlateDecode"_pdf;
  options.quality = processor_.settings.ImageQuality;
  WritePDFImage(*pixMap, colorKey, processor_.GetDoc(), image, options);
  if (pixMap->GetWidth() != width || pixMap->GetHeight() != height) ResizeMatteMask(image);
}

// Mixed with others, the colours that are not painted become an edge.
void PDFImages::ReplaceColorKey(const PDFObj& image, BVArray<u16>& key) const {
  if (key.IsEmpty() || image.DictGet("SMask"_pdf).GetType() == PDFObj::kStream ||
      PDFFilterListContains(image.DictGet("Filter"_pdf), "JPXDecode"_pdf)) {
    return;
  }
  image.DictSet("Mask"_pdf, MakeStencil(image, image.DictGet("Mask"_pdf),
                                        image.DictGetInt("BitsPerComponent"_pdf, 8)));
  key.RemoveAll();
}

// A soft mask with a matte must be as large as its image. Others may share it, and have other
// sizes.
void PDFImages::ResizeMatteMask(const PDFObj& image) {
  const PDFObj shared = image.DictGet("SMask"_pdf);
  if (shared.GetType() != PDFObj::kStream || shared.DictGet("Matte"_pdf).IsNull()) return;
  BVArray<u16> none;
  const BVPtr<BVPixMap> pixMap = ReadPDFImage(shared, none);
  if (!pixMap) return;
  const i32 width = image.DictGet("Width"_pdf).GetInt();
  const i32 height = image.DictGet("Height"_pdf).GetInt();
  if (pixMap->GetWidth() == width && pixMap->GetHeight() == height) return;
  pixMap->Resample(width, height, BVPixMap::kLinear);  // edges as soft as those of the image
  PDFImageOptions options;
  options.colorSpace = shared.DictGet("ColorSpace"_pdf);
  options.filter = "FlateDecode"_pdf;
  const PDFObj own = processor_.GetDoc()->Duplicate(shared);
  WritePDFImage(*pixMap, none, processor_.GetDoc(), own, options);
  image.DictSet("SMask"_pdf, own);
}
