// Optional content: the layers of a document, which its pages name in their "Properties". Copying
// resources between documents keeps each layer one, and lists it in the catalog.
#pragma once

#include "pdf/object/Obj.h"

// Copies all categories of resources into an empty dictionary of the target document.
void CopyPDFResources(const PDFObj& resources, PDFDoc* target, const PDFObj& copy);

// Whether the document shows the group when it is opened. No document is error 3.
bool IsPDFOptionalContentGroupOn(PDFDoc* doc, const PDFObj& group);
