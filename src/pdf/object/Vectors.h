// Arrays of numbers and vectors, one from the other.
#pragma once

#include "math/linear/Vector.h"
#include "pdf/object/Obj.h"

class PDFDoc;

// All numbers of an array, or its first ones. No array is PDF error 5; where a number is missing or
// something else stands, that is PDF error 2.
BVVector PDFArrayToVector(const PDFObj& array, i32 count = -1);
// A new array of reals.
PDFObj VectorToPDFArray(PDFDoc& document, const BVVector& values, bool indirect = false);
// The domain of a function, to the last digit: one that ends a trace before that of its gradient is
// an error to Ghostscript, which draws nothing then.
PDFObj NewPDFDomain(PDFDoc& document, const BVVector& ends);
