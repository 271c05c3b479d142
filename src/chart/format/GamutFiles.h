// Two small text formats for device colours with what was measured of them: CSC, lines of numbers
// between semicolons under a line of names, read and written; and PSN, a stream of words and
// numbers, only read. The results are the device values and the colorimetric ones; either may be
// empty.
#pragma once

#include "math/linear/Matrix.h"

struct BVColorPair {
  BVMatrix device, cie;
};

bool IsCSCText(const BVString& text);
// A text without a line of names gives nothing.
BVColorPair ReadCSC(const BVString& text);
// Other types than CMYK, RGB, XYZ, Lab and spectra are error 10, as are tables of different length.
BVString WriteCSC(const BVMatrix& first, const BVMatrix& second);

BVColorPair ReadPSN(const BVString& text);
