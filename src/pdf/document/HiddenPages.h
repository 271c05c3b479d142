// Pages that keep their place and their annotations, but have no contents. What they drew waits in
// the page's private data, also in the saved file, until somebody shows the page again.
#pragma once

#include "pdf/object/Obj.h"

void HidePDFPage(PDFDoc* doc, const PDFObj& page);  // a hidden page stays as it is
bool IsPDFPageHidden(const PDFObj& page);
// Answers whether it was hidden; any other page stays as it is.
bool UnhidePDFPage(PDFDoc* doc, const PDFObj& page);
