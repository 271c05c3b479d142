// Images with far more pixels than anybody sees, in copies of documents that are only drawn.
#pragma once

#include <map>
#include <utility>

#include "pdf/object/Obj.h"

struct PDFImageSize {
  i32 width, height;
  friend bool operator<(const PDFImageSize& a, const PDFImageSize& b) {
    return a.width != b.width ? a.width < b.width : a.height < b.height;
  }
};

// Replaces the pixels of an image, and of its soft mask, by so many that each show the mean colour
// of those that they stand for. Colours that a mask hides do not count. False where the image stays
// as it is: of one bit, with colours that are not painted, with its opacity in its data, or
// damaged.
//
// Images may share a soft mask; it is replaced by a new one, which `masks` remembers for them.
class PDFSmallerImages {
 public:
  // Whoever reads the images again and again unpacks them each time.
  explicit PDFSmallerImages(bool packs = true) : packs_(packs) {}

  bool Replace(const PDFObj& image, PDFImageSize size);

 private:
  PDFObj GetMask(const PDFObj& mask, PDFImageSize size);

  struct Mask {
    PDFObj old, smaller;  // the latter is null for one that stays
  };
  const bool packs_;
  std::map<std::pair<u64, PDFImageSize>, Mask> masks_;
};
