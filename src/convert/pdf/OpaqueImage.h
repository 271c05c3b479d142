// Images that lose their soft masks. What these show fully is most of a screenshot with a shadow,
// or all of a photograph that some program gave an alpha channel.
#pragma once

#include <map>

#include "pdf/object/Obj.h"

struct PDFOpaqueImage {
  PDFObj image;  // a new one that shares the data; null where next to nothing is shown fully
  bool isWhole = false;  // else it has a stencil for the rest
};

// Looks at each soft mask once, however many images share it.
class PDFOpaqueImages {
 public:
  PDFOpaqueImage Make(PDFDoc& document, const PDFObj& image);

 private:
  struct Mask {
    PDFObj mask;
    PDFObj stencil;  // null for a mask that shows everything or next to nothing
    bool isWhole = false;
  };
  void LookAt(PDFDoc& document, Mask& known);

  std::map<u64, Mask> masks_;
};
