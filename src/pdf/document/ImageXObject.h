// Images of a PDF document as pictures of this library, and back. Samples stand as the document has
// them: in gray, 0 is black.
#pragma once

#include "image/PixMap.h"
#include "pdf/object/Obj.h"

class JPXDecode;

// JPEG 2000 data know their own depth and colours, and a document need not repeat them. Where it
// has a colour space, the decoder delivers the samples of that one; null becomes the space of the
// data, and so does a palette that was applied before they were packed. False for data of another
// image.
bool MatchJPXData(JPXDecode& jpx, const PDFObj& image, PDFObj& colorSpace, i32& bits);

// The image in the colour type of its space, or of the base of an Indexed one, with 8 or 16 bits.
// Null for stencil masks and for spaces without a colour type. `mask` gets the colours that are not
// painted, as the lowest and the highest sample of each channel, or nothing.
//
// Data that stop early are error 19, but for images of fewer than 8 bits, which end in zeros. A
// position outside the palette is error 7. With `missingRows` rows without all their data are
// white, and counted there.
BVPtr<BVPixMap> ReadPDFImage(const PDFObj& image, BVArray<u16>& mask, i32* missingRows = nullptr);

struct PDFImageOptions {
  PDFObj colorSpace;       // null keeps one of the right type, or takes the device space
  PDFObj filter;           // what packs the samples when the document is saved: names, or null
  BVPtr<BVStream> packed;  // the samples as the filter packs them, where that was done already
  i32 quality = 90;        // of JPEG data
  // Samples beyond that many bytes wait in a temporary file; -1 keeps all in memory.
  i32 memoryLimit = 10000;
};

// Replaces the samples of an image, or makes a new one for null, and answers its reference. A mask
// that does not fit the number of channels changes nothing.
PDFObj WritePDFImage(const BVPixMap& pixMap, const BVArray<u16>& mask, PDFDoc* doc,
                     const PDFObj& image, const PDFImageOptions& options);

// A stencil mask as large as the image, which shows where no bit is set. Each row begins a byte.
PDFObj NewPDFStencil(const PDFObj& image, const BVBuffer& bits, PDFDoc* doc);
