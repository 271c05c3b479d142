// Puts images of pages into a document, in place of what the pages draw. Inks look in them as the
// document says.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "icc/profile/ProfileSpec.h"
#include "math/trafo/Trafo.h"
#include "pdf/document/Info.h"
#include "pdf/object/Geometry.h"

// An image of a page shows the annotations that print and have a look of their own. Takes these
// out, or all others, which viewers draw by themselves: links, notes without a look, fields to fill
// in, and what lies on hidden layers. Answers whether there were any.
bool RemovePDFAnnotations(PDFDoc* document, const PDFObj& page, bool isShown);

class RasterPDF {
 public:
  // A document without encryption. It may lack the output intent that tells of its press.
  explicit RasterPDF(const BVFileSpec& source, const BVProfileSpec& press = BVProfileSpec());

  // Of the RGB images that follow; without one, or a name, nobody tells what they look like.
  void SetRGBProfile(const BVFileSpec& file);
  // From then on their samples are Lab of 8 bits, whatever their format says.
  void TakeRGBForLab();
  const BVArray<PDFObj>& GetPages() const { return info_.GetPages(); }
  // The image covers the media box of the page, which is turned as before. `page` counts from 0.
  void ReplacePage(i32 page, const BVFileSpec& image);
  // Lays an image in RGB or gray over that one, without the pixels that have a bit in the stencil.
  // `place` is that within the image of the page, whose width and height are 1.
  void CoverPage(i32 page, const BVFileSpec& image, const BVBuffer& stencil, const PDFRect& place);
  void SaveTo(const BVFileSpec& file);

 private:
  PDFObj NewImage(const BVFileSpec& file);
  // `place` may be a matrix that makes the image smaller.
  BVString PaintImage(const PDFObj& page, const char* name, const char* place = "") const;
  PDFObj GetColorSpace(const BVInkColorSpace& inks);
  PDFObj MakeSpaceInCMYK(const BVInkColorSpace& inks);
  BVTrafo* FindPress();  // from Lab to the inks of the document's press; null where nothing tells
  BVVector FindCMYK(const BVString& ink, double tint);

  BVPtr<PDFDoc> document_;
  PDFInfo info_;
  const BVProfileSpec pressProfile_;
  std::optional<BVPtr<BVTrafo>> press_;  // once somebody asked for it
  PDFObj rgbSpace_;
  std::map<std::string, PDFObj> rgbSpaces_;  // by the paths of their profiles
  BVArray<BVInkColorSpace> inkSpaces_;
  BVArray<PDFObj> colorSpaces_;
  BVArray<PDFObj> fields_;    // of the pages that are replaced
  BVArray<PDFObj> pictures_;  // these pages
};
