// The tags of a document, which tell readers aloud and converters what its contents are.
#pragma once

#include "pdf/object/Obj.h"

// Takes out the tags of pages that have left the document, with the texts and titles that they tell
// of these, and those of pages that became pictures. Links and fields that such a page keeps stay
// tagged. Without any content left no structure stays.
void RemoveLostPDFStructure(PDFDoc& doc, const BVArray<PDFObj>& pictures = {});
