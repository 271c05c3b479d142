#include "qrun/LabImages.h"

#include "color/space/ColorTypes.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/ImageDecoder.h"
#include "pdf/document/ImageXObject.h"
#include "pdf/object/Doc.h"

bool WidenLabRange(PDFDoc& document, const BVArray<PDFObj>& images) {
  PDFImageOptions options;
  options.filter = "FlateDecode"_pdf;
  bool isChanged = false;
  ForEachGoodEntry(images, [&](const PDFObj& image) {
    const PDFObj space = image.DictGet("ColorSpace"_pdf), base = GetPDFBaseColorSpace(space);
    if (GetPDFColorSpaceType(base) != kColorLab) return;
    const bool hasPalette = GetPDFColorSpaceFamily(space) == "Indexed"_pdf;
    const BVPtr<ImageDecoder> decoder =
        NewPDFImageDecoder(hasPalette ? PDFObj() : image.DictGet("Decode"_pdf), base, 8);
    if (!decoder) return;
    BVArray<u16> mask;
    const BVPtr<BVPixMap> pixels = ReadPDFImage(image, mask);
    for (i32 y = 0; hasPalette && y < pixels->GetHeight(); ++y) {
      u8* const row = pixels->LockWrite(pixels->GetRowOffset(y), pixels->GetRowSize());
      decoder->Decode8(pixels->GetWidth(), row, row);
    }
    if (options.colorSpace.IsNull()) options.colorSpace = MakePDFLabColorSpace(document);
    WritePDFImage(*pixels, mask, &document, image, options);
    isChanged = true;
  });
  return isChanged;
}
