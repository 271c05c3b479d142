// In which colours a page paints, so that a picture of it can be drawn in them. What soft masks
// paint, and in which space transparent objects are mixed, does not count.
#pragma once

#include <map>
#include <vector>

#include "pdf/object/Doc.h"

struct PDFPageColors {
  bool HasAny() const { return hasRGB || hasCMYK || hasLab || hasNamedInks; }  // but gray

  bool hasRGB = false, hasCMYK = false, hasLab = false;
  bool hasNamedInks = false;  // some of these have plates of their own
  bool hasText = false;
  bool hasTones = false;       // in images, gradients and soft masks
  std::vector<PDFObj> spaces;  // each once, but for those that paint nothing but white
};

PDFPageColors FindPDFPageColors(const PDFObj& page);

// The same for many pages of a document, which may share a list of annotations, or what stamps
// show: each is looked at once.
class PDFPageColorFinder {
 public:
  PDFPageColors Find(const PDFObj& page);

 private:
  struct Notes {
    PDFObj list;  // held, as another one could get its address
    PDFPageColors colors;
  };
  std::map<const PDFArray*, Notes> notes_;
  std::map<u64, PDFPageColors> looks_;  // by their streams
};
