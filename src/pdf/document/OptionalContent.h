// Optional content: the layers of a document, which its pages name in their "Properties". Copying
// resources between documents keeps each layer one, and lists it in the catalog.
#pragma once

#include "pdf/object/Obj.h"

// Copies all categories of resources into an empty dictionary of the target document.
void CopyPDFResources(const PDFObj& resources, PDFDoc* target, const PDFObj& copy);

// After pages were copied together with the "OCProperties" of their document: lists their layers in
// the catalog, and makes those that it has already one with them. The copies are the objects from
// `firstCopy` on.
void MergePDFLayers(PDFDoc* doc, const PDFObj& properties, i32 firstCopy);

// Whether the document shows the group when it is opened. No document is error 3.
bool IsPDFOptionalContentGroupOn(PDFDoc* doc, const PDFObj& group);
// The same for what an "OC" entry names: a group, or a membership of several. Null is always shown.
bool IsPDFOptionalContentOn(PDFDoc* doc, const PDFObj& layer);
