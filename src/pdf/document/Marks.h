// What a document says that it is: PDF/X, PDF/A, PDF/VT or PDF/UA. Portals and archives sort by
// these marks and refuse by them, so none may stay on a document that is something else by now.
#pragma once

#include "base/core/String.h"
#include "pdf/document/PaintUse.h"
#include "pdf/object/Obj.h"

struct PDFMarks {
  // Such as "PDF/X-1a:2003", "PDF/A-2b", "PDF/VT-1" and "PDF/UA-1"; empty for none.
  BVString x, a, vt, ua = {};

  bool operator==(const PDFMarks&) const = default;
};

// A line for each mark that is another one now: "PDFAVersion: PDF/A-2a -> PDF/A-2b".
BVArray<BVString> DescribePDFMarkChanges(const PDFMarks& before, const PDFMarks& after);
// Versions up to 3 tell theirs in the information dictionary alone.
bool IsOldPDFX(const BVString& version);
// Reads the metadata again where the document does not hold them yet.
PDFMarks GetPDFMarks(PDFDoc& doc);
// Whether one of them wants a file of version 1.4, without streams of objects or cross-references.
bool IsOldPDF(const PDFMarks& marks);
// These change the metadata that the document holds; PDFDoc::StoreMetadata puts them into it. An
// empty version takes the mark away.
void SetPDFXMark(PDFDoc& doc, const BVString& version);

// Whether the colours and the intents of a document are as PDF/A wants them.
bool FitsPDFA(PDFDoc& doc, const PDFPaintUse& use);
// Takes away what the document, as it is, does not keep. PDF/X-1a with other colours may go on as
// PDF/X-3.
void RemoveFalsePDFMarks(PDFDoc& doc, const PDFPaintUse& use);
// For a document with pages that have lost their tags: PDF/UA goes, and level "a" of PDF/A becomes
// "b".
void RemovePDFMarksOfTags(PDFDoc& doc);
