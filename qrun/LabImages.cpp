#include "qrun/LabImages.h"

#include <algorithm>
#include <cmath>

#include "color/cie/CIEFormulas.h"
#include "color/space/Colors.h"
#include "icc/profile/ICCProfile.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/ImageDecoder.h"
#include "pdf/document/ImageXObject.h"
#include "pdf/object/Doc.h"

namespace {

// Those of ROMM RGB, in XYZ; together they are the white of D50. Samples are squares of light.
constexpr double kPrimaries[3][3] = {
    {79.767, 28.804, 0}, {13.519, 71.187, 0}, {3.134, 0.009, 82.521}};

u8 ToByte(double value) {
  return static_cast<u8>(std::clamp(std::lround(value), 0L, 255L));
}

}  // namespace

void WriteWideRGBProfile(const BVFileSpec& file) {
  constexpr double kGamma = 2;
  constexpr u32 kColors[] = {FourCC("rXYZ"), FourCC("gXYZ"), FourCC("bXYZ")},
                kCurves[] = {FourCC("rTRC"), FourCC("gTRC"), FourCC("bTRC")};
  BVICCProfile profile;
  profile.SetDescription("Wide RGB");
  profile.SetCopyright("None");
  profile.SetXYZTag(FourCC("wtpt"), BVColors::GetD50White());
  for (i32 i = 0; i < 3; ++i) {
    const double* const xyz = kPrimaries[i];
    profile.SetXYZTag(kColors[i], BVVector(3, kColorXYZ, xyz[0], xyz[1], xyz[2]));
    profile.SetCurveTag(kCurves[i], BVVector::Of(kGamma));
  }
  profile.WriteFile(file);
}

void ConvertWideRGBToLab(u8* pixels, i32 count) {
  constexpr double kWhite[] = {96.42, 100, 82.521};
  u8 last[3] = {255, 255, 255}, result[3] = {255, 128, 128};  // pages repeat their colours
  for (u8* pixel = pixels; pixel < pixels + 3 * count; pixel += 3) {
    if (!std::equal(last, last + 3, pixel)) {
      double xyz[3] = {}, lab[3];
      for (i32 i = 0; i < 3; ++i) {
        last[i] = pixel[i];
        const double light = pixel[i] / 255. * pixel[i] / 255.;
        for (i32 j = 0; j < 3; ++j) xyz[j] += light * kPrimaries[i][j];
      }
      XYZ2Lab(xyz, kWhite, lab);
      result[0] = ToByte(lab[0] * 2.55);
      result[1] = ToByte(lab[1] + 128);
      result[2] = ToByte(lab[2] + 128);
    }
    std::copy_n(result, 3, pixel);
  }
}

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
