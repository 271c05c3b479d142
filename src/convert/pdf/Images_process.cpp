// Images with more pixels than anybody sees, and those that are to look sharper.
#include <algorithm>
#include <cmath>

#include "convert/pdf/Images.h"
#include "convert/setup/OptionValues.h"
#include "pdf/document/ColorSpace.h"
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

}  // namespace

void PDFImages::Process(const PDFObj& image, const PDFGraphicState& state, u32 srcType) {
  constexpr double kPointsPerInch = 72;
  BVPixMapProcessor* const pixMapProcessor = processor_.GetPixMapProcessor();
  if (!pixMapProcessor) return;
  const PDFObj filter = image.DictGet("Filter"_pdf), space = image.DictGet("ColorSpace"_pdf);
  const PDFAtom family = GetPDFColorSpaceFamily(space);
  const bool isIndexed = family == "Indexed"_pdf;
  const i32 bits = image.DictGetInt("BitsPerComponent"_pdf, 8);
  if (PDFFilterListContains(filter, "CCITTFaxDecode"_pdf) ||
      PDFFilterListContains(filter, "JBIG2Decode"_pdf) ||
      (isIndexed && (bits > 8 || PDFFilterListContains(filter, "JPXDecode"_pdf)))) {
    return;
  }
  const i32 width = image.DictGet("Width"_pdf).GetInt();
  const i32 height = image.DictGet("Height"_pdf).GetInt();
  const PDFMatrix& m = state.GetCTM();
  const double resolutionX = width * kPointsPerInch / std::max(std::hypot(m.a, m.b), 1.);
  const double resolutionY = height * kPointsPerInch / std::max(std::hypot(m.c, m.d), 1.);
  const PDFObj base = isIndexed ? space.ArrayAt(1) : space;
  const i32 number = image.IsRef() ? static_cast<i32>(image.GetObjNum()) : 0;
  if (!pixMapProcessor->Check(
          {width, height, resolutionX, resolutionY, srcType, GetPDFColorSpaceType(base), number})) {
    return;
  }
  BVArray<u16> colorKey;
  const BVPtr<BVPixMap> pixMap = ReadPDFImage(image, colorKey);
  if (!pixMap) return;
  pixMap->SetResolutionX(resolutionX);
  pixMap->SetResolutionY(resolutionY);
  pixMapProcessor->Process(pixMap.Get(), number);

  PDFImageOptions options;
  if (isIndexed) options.colorSpace = base;
  if (GetPDFColorSpaceFamily(base) == "Lab"_pdf) options.colorSpace = GetOwnLabSpace(base);
  options.filter = processor_.GetCompressionFilter("FlateDecode"_pdf, false, space, false, bits);
  if (!colorKey.IsEmpty()) options.filter = "FlateDecode"_pdf;  // these colours stay as they are
  options.quality = processor_.settings.ImageQuality;
  WritePDFImage(*pixMap, colorKey, processor_.GetDoc(), image, options);
  if (pixMap->GetWidth() != width || pixMap->GetHeight() != height) ResizeMatteMask(image);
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
