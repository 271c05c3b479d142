// What a page draws: a stream, or several that are read one after the other.
#pragma once

#include <functional>
#include <unordered_map>

#include "pdf/object/Obj.h"

class BVReport;

// The streams of "Contents". What is none is left out: files refer to objects that they lack.
BVArray<PDFObj> GetPDFPageStreams(const PDFObj& contents);
// The plain data of the streams, with a line end between them. A stream that is damaged ends there
// when somebody wants to know of it; else it is an error.
using PDFDamageHandler = std::function<void(const BVString& what, const PDFObj& object)>;
BVPtr<BVStream> OpenPDFPageContents(const PDFObj& contents,
                                    const PDFDamageHandler& onDamage = nullptr);
BVPtr<BVStream> OpenPDFContentStream(const PDFObj& stream, const PDFDamageHandler& onDamage);
// All that is drawn on a page: its own content, and the looks of stamps and other notes. One that
// cannot be read costs no more than itself.
void VisitPDFPageContents(const PDFObj& page,
                          const std::function<void(const PDFObj& holder, BVStream* data)>& visit);
// Of these the looks alone.
void VisitPDFNoteContents(const PDFObj& page,
                          const std::function<void(const PDFObj& look, BVStream* data)>& visit);

// A new object that holds the text as it is.
PDFObj NewPDFContentStream(PDFDoc* doc, const BVString& text);
// Adds a stream with the text, before or after what the page draws already. The text is complete
// lines.
void AddPDFPageContent(PDFDoc* doc, const PDFObj& page, const BVString& text, bool atStart);
// Takes back, at its end, the matrix and the colours that the page sets, so that they don't hold
// for what is added behind it, whatever "q" and "Q" the page itself forgot.
void EnclosePDFPageContents(PDFDoc* doc, const PDFObj& page);
// Makes one stream of the parts of an array; anything else stays as it is. A damaged part ends
// where it is damaged.
void JoinPDFPageContents(PDFDoc* doc, const PDFObj& page,
                         const PDFDamageHandler& onDamage = nullptr);
// Gives pages copies of the streams that they share with earlier ones, since changing one page must
// not change another. Answers the numbers of the copies, each with that of its original. The report
// may be null.
std::unordered_map<u32, u32> ResolveDuplicatePageStreams(PDFDoc* doc, const BVArray<PDFObj>& pages,
                                                         BVReport* report);
