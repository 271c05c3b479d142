// The images of a document. Each is converted once for all places that paint it in the same way;
// the samples themselves are converted while the document is saved.
#pragma once

#include "convert/pdf/ColorSpaces.h"

class PDFImages {
 public:
  explicit PDFImages(PDFColorProcessor& processor) : processor_(processor) {}

  // Answers the image to paint in its place. The resources are the colour spaces of the content,
  // and may be null.
  PDFObj Convert(const PDFObj& image, const PDFGraphicState& state,
                 const PDFObj& colorSpaceResources);
  // An image that stands in the content. `isDecoded` says that its data are not packed any more.
  PDFObj ConvertInline(const PDFObj& image, const PDFGraphicState& state,
                       const PDFObj& colorSpaceResources, bool isDecoded);
  void ConvertPending();  // those that waited for the end of the pages
  void Clear();           // at the end of the document; adds up the ink that the images take

 private:
  PDFColorProcessor& processor_;
};
