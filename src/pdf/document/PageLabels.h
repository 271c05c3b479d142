// What viewers call the pages of a document, such as "iv" or "A-3".
#pragma once

#include "base/core/Array.h"

class PDFDoc;

// Labels belong to places in the document. When pages have left, this gives each of the others its
// own again; `pages` are the numbers that they had, from 1.
void MovePDFPageLabels(PDFDoc* doc, const BVArray<i32>& pages);
