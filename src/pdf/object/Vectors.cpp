/*
 * Copies numbers between PDF arrays and vectors, one entry for each element and in the same order.
 */
#include "pdf/object/Vectors.h"

#include "pdf/object/Doc.h"

BVVector PDFArrayToVector(const PDFObj& array, i32 count) {
  const PDFArray* const items = array.AsArray();
  // Without a count, the size of the array decides; numbers behind a smaller count are not looked
  // at.
  BVVector result(count < 0 ? items->GetCount() : count);
  double* const values = result.GetBuffer();
  for (i32 i = 0; i < result.GetDim(); ++i) values[i] = items->At(i).GetReal();
  return result;
}

PDFObj VectorToPDFArray(PDFDoc& document, const BVVector& values, bool indirect) {
  const PDFObj result = document.NewArray(indirect, values.GetDim());
  for (const double value : values) result.ArrayAppend(value);
  return result;
}

PDFObj NewPDFDomain(PDFDoc& document, const BVVector& ends) {
  constexpr i32 kAll = 14;
  const PDFObj domain = document.NewArray(false, ends.GetDim());
  for (const double value : ends) {
    PDFObj end = value;
    // Set before the append, so that the array gets the end with its decimals.
    end.SetDecimals(kAll);
    domain.ArrayAppend(end);
  }
  return domain;
}
