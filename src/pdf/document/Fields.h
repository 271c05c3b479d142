// The form of a document lists the fields that stand on its pages as annotations.
#pragma once

#include "pdf/object/Obj.h"

// All of them, each once and in front of its parts.
BVArray<PDFObj> GetPDFFields(PDFDoc& doc);
// Empties those that stand on no page any more, so that whatever leads to them keeps nothing of
// them. They leave the form, and with them all fields that stood nowhere else.
void EmptyLostPDFAnnotations(PDFDoc& doc, const BVArray<PDFObj>& annotations);
// Some programs describe a form and what people wrote a second time, as XFA, with pages of its own.
// Without it the form has the fields that stand in the document. Answers whether there was one.
bool RemoveXFAForm(PDFDoc& doc);
