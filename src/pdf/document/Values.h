// PDF values as those of the library, and back.
#pragma once

#include "pdf/object/Obj.h"

class BVReport;

// The entry of the node, or of the nearest one above it that has the key, even with a null. Circles
// end in null. A node without a document is error 3.
PDFObj GetInheritedEntry(const PDFObj& node, PDFAtom key);

// Texts and names as people read them, anything else as PDF syntax. What is missing leaves no
// value; the report may be null.
void CopyPDFEntryToReport(const PDFObj& dictionary, PDFAtom key, const BVString& name,
                          BVReport* report);

// The text of a string: in UTF-16 or UTF-8 with their marks, or else in PDF's own encoding.
BVString GetPDFText(const PDFObj& string);
// A text for people to read in a viewer: as it is when it is ASCII, else as UTF-16.
PDFObj NewPDFText(PDFDoc* doc, const BVString& text);
