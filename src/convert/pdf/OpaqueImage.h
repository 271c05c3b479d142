// Images that lose their soft masks. What these show fully is most of a screenshot with a shadow,
// or all of a photograph that some program gave an alpha channel.
#pragma once

#include "pdf/object/Obj.h"

struct PDFOpaqueImage {
  PDFObj image;  // a new one that shares the data; null where next to nothing is shown fully
  bool isWhole = false;  // else it has a stencil for the rest
};

PDFOpaqueImage MakePDFOpaqueImage(PDFDoc& document, const PDFObj& image);
