// Vectors as text.
#include <cmath>
#include <cstring>

#include "base/core/Numbers.h"
#include "math/linear/NumberText.h"
#include "math/linear/Vector.h"

// A negative value that rounds to zero loses its sign: -0.001 with "%.2f" would read "-0.00" and
// comes out as "0.00". The bound of -1 keeps the sign of minus infinity, whose text has no digits
// either.
BVString FormatNumber(double value, const char* format) {
  const BVString text = BVString().FromDouble(value, format);
  const bool isZero = std::signbit(value) && value > -1 && text.FindOneOf("123456789") < 0;
  return isZero ? text.Replace("-", "") : text;
}

BVString BVVector::ToText(const char* format, const char* separator) const {
  BVString text;
  for (i32 i = 0; i < dim_; ++i) {
    if (i && separator) text += separator;
    text += FormatNumber(GetData()[i], format ? format : "%f ");
  }
  // The default format ends in a space, which leaves one too many here.
  i32 length = text.GetLength();
  while (length > 0 && std::strchr(" \t\n\r", text.GetAt(length - 1))) --length;
  text.SetLength(length);
  return text;
}

void BVVector::FromText(const BVString& text) {
  SetDim(0);
  const char* place = text.CStr();
  for (;;) {
    const char* end = place;
    const float value = ScanFloat(place, &end);
    // Nothing was scanned, at the end or at something that is no number; the values before it
    // stay.
    if (end == place) return;
    place = end;
    SetDim(dim_ + 1);
    GetBuffer()[dim_ - 1] = value;
  }
}
