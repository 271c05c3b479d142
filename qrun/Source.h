// A document as Ghostscript is to draw it: with all its pages, and each of them upright, since its
// image is put into the page, which is then turned. What the page keeps beside the image is not
// drawn.
#pragma once

#include <map>
#include <memory>

#include "base/io/File.h"
#include "pdf/document/Info.h"
#include "pdf/object/Geometry.h"
#include "qrun/Ghostscript.h"
#include "qrun/Request.h"

class SpecialObjects;

class Source {
 public:
  Source(const Request& request, bool keepsAnnotations);
  ~Source();

  const BVArray<PDFObj>& GetPages() const { return info_.GetPages(); }
  // Colours are drawn as on the press or screen that the document is for, which the caller may know
  // better than the document.
  void UseOutputIntent(const Request& request);
  // The same document where pages show nothing but their box.
  BVFileSpec SaveParts(const std::map<i32, PDFRect>& boxes);

  PageDrawing drawing;

 private:
  BVFileSpec NewFile(u32 kind);  // which lasts as long as this object
  void FindSpecialObjects();
  bool FitPixels(const PDFObj& page);
  BVFileSpec Save();
  bool HideLayers();
  void ShortenInkNames();

  BVPtr<PDFDoc> document_;
  PDFInfo info_;
  std::unique_ptr<SpecialObjects> special_;
  BVFileRemover files_;
};
