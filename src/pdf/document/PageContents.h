// What a page draws: a stream, or several that are read one after the other.
#pragma once

#include "pdf/object/Obj.h"

class BVReport;

// The plain data of the streams, with a line end between them. "Contents" that are neither a stream
// nor an array are PDF error 10.
BVPtr<BVStream> OpenPDFPageContents(const PDFObj& contents);

// A new object that holds the text as it is.
PDFObj NewPDFContentStream(PDFDoc* doc, const BVString& text);
// Adds a stream with the text, before or after what the page draws already. The text is complete
// lines.
void AddPDFPageContent(PDFDoc* doc, const PDFObj& page, const BVString& text, bool atStart);
// Takes back, at its end, the matrix and the colours that the page sets, so that they don't hold
// for what is added behind it.
void EnclosePDFPageContents(PDFDoc* doc, const PDFObj& page);
// Makes one stream of the parts of an array; anything else stays as it is.
void JoinPDFPageContents(PDFDoc* doc, const PDFObj& page);
// Gives pages copies of the streams that they share with earlier ones, since changing one page must
// not change another. The report may be null.
void ResolveDuplicatePageStreams(PDFDoc* doc, const BVArray<PDFObj>& pages, BVReport* report);
