// Renders pages of PDF documents into images. The module manager makes rasterizers by name, so that
// a plug-in can bring another one; the built-in "PDFRasterizerQRun" runs an outside program.
#pragma once

#include <memory>

#include "image/PixMap.h"

class BVPDFRasterizer {
 public:
  virtual ~BVPDFRasterizer() = default;

  // "qrun" is the path of the program, "PDFPasswords" what opens protected documents; other names
  // are ignored.
  virtual void SetParameter(const BVString& name, const BVString& value) {}
  virtual void Open(const BVFileSpec& file) = 0;
  virtual i32 GetPageCount() const = 0;
  // Pages count from 1; error 7 for one that there is not.
  virtual BVPtr<BVPixMap> RasterizePage(i32 page, double resolution, u32 colorType, bool isSmooth,
                                        BVProgress* progress) = 0;
};

void RegisterPDFRasterizerModule();
std::unique_ptr<BVPDFRasterizer> NewPDFRasterizer();

// What the program calls the images of several pages: with their numbers behind the name.
BVArray<BVFileSpec> NumberPageImages(const BVFileSpec& image, i32 count);

// Whether two documents look the same on every page. An empty program is the usual one.
bool ComparePDFRenderings(const BVFileSpec& a, const BVFileSpec& b, const BVString& passwords = "",
                          const BVString& program = "");
