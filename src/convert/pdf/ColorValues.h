// Colours as operands of page content, and through transforms between colours of the library.
#pragma once

#include "math/trafo/Trafo.h"
#include "pdf/object/Obj.h"

// In the units of the library. Of too many values the last count; too few are PDF error 19.
BVVector PDFColorToVector(const BVArray<PDFObj>& values, const PDFObj& space);
BVArray<PDFObj> VectorToPDFColor(const BVVector& color, const PDFObj& space);
BVArray<PDFObj> ConvertPDFColor(const BVArray<PDFObj>& values, const PDFObj& srcSpace,
                                const PDFObj& dstSpace, BVTrafo& trafo);
// Replaces the numbers of an array by those of a colour.
void SetPDFColorArray(const PDFObj& array, const BVVector& color, const PDFObj& space);
