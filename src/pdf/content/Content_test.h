// Values and operands in PDF syntax, for tests of page content.
#pragma once

#include "base/core/Error_test.h"
#include "pdf/object/Doc.h"

inline BVArray<PDFObj> MakeOperands(PDFDoc& doc, const char* text) {
  const PDFObj array = doc.ParseString(BVString("[") + text + "]");
  BVArray<PDFObj> operands;
  for (i32 i = 0; i < array.ArraySize(); ++i) operands.Add(array.ArrayAt(i));
  return operands;
}
