// Vectors as text.
#include <cstring>

#include "base/core/Numbers.h"
#include "base/core/String.h"
#include "math/linear/Vector.h"

BVString BVVector::ToText(const char* format, const char* separator) const {
  BVString text;
  for (i32 i = 0; i < dim_; ++i) {
    if (i && separator) text += separator;
    text += BVString::Format(format ? format : "%f ", GetData()[i]);
  }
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
    if (end == place) return;
    place = end;
    SetDim(dim_ + 1);
    GetBuffer()[dim_ - 1] = value;
  }
}
