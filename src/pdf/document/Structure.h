// The tags of a document, which tell readers aloud and converters what its contents are.
#pragma once

#include "pdf/object/Obj.h"

// Takes out the tags of pages that have left the document, with the texts and titles that they tell
// of these, and those of pages that became pictures. Links and fields that such a page keeps stay
// tagged. Without any content left no structure stays.
void RemoveLostPDFStructure(PDFDoc& doc, const BVArray<PDFObj>& pictures = {});

// A content with a tag was torn apart, and its second part needs a number of its own on the page.
// Answers that, or -1 where the structure does not know the first part.
i32 AddPDFTaggedPart(PDFDoc& doc, const PDFObj& page, i32 number);
// What belongs to the structure as a content of the first form does so as one of the second form,
// too, or alone.
void AddPDFTaggedForm(PDFDoc& doc, const PDFObj& form, const PDFObj& copy, bool isAlone);
