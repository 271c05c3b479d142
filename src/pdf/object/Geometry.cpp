#include "pdf/object/Geometry.h"

#include <algorithm>

#include "math/linear/Matrix.h"
#include "pdf/object/Obj.h"

PDFMatrix PDFMatrix::operator*(const PDFMatrix& next) const {
  return {a * next.a + b * next.c,          a * next.b + b * next.d,
          c * next.a + d * next.c,          c * next.b + d * next.d,
          e * next.a + f * next.c + next.e, e * next.b + f * next.d + next.f};
}

PDFMatrix PDFMatrix::MakeInverse() const {
  const double area = GetArea();
  return {d / area, -b / area, -c / area, a / area, (c * f - d * e) / area, (b * e - a * f) / area};
}

BVMatrix PDFMatrix::ToMatrix() const {
  BVMatrix result;
  result.SetValues(3, 3, a, b, 0, c, d, 0, e, f, 1);
  return result;
}

PDFMatrix ReadPDFMatrix(const PDFObj& numbers) {
  if (numbers.GetType() != PDFObj::kArray || numbers.ArraySize() != 6) return {};
  double values[6];
  for (i32 i = 0; i < 6; ++i) {
    const PDFObj& number = numbers.ArrayAt(i);
    if (!number.IsNumber()) return {};
    values[i] = number.GetReal();
  }
  return {values[0], values[1], values[2], values[3], values[4], values[5]};
}

PDFRect::PDFRect(const PDFObj& corners) {
  if (corners.IsNull()) return;
  double numbers[4];
  for (i32 i = 0; i < 4; ++i) numbers[i] = corners.ArrayAt(i).GetReal();
  *this = PDFRect(numbers[0], numbers[1], numbers[2] - numbers[0], numbers[3] - numbers[1]);
}

bool operator==(const PDFRect& a, const PDFRect& b) {
  if (!a.isSet_ || !b.isSet_) return a.isSet_ == b.isSet_;
  return a.GetLeft() == b.GetLeft() && a.GetBottom() == b.GetBottom() &&
         a.GetWidth() == b.GetWidth() && a.GetHeight() == b.GetHeight();
}

void PDFRect::Union(const PDFRect& other) {
  if (!other.isSet_) return;
  if (!isSet_) {
    *this = other;
    return;
  }
  const double left = std::min(GetLeft(), other.GetLeft());
  const double bottom = std::min(GetBottom(), other.GetBottom());
  const double right = std::max(GetRight(), other.GetRight());
  const double top = std::max(GetTop(), other.GetTop());
  *this = PDFRect(left, bottom, right - left, top - bottom);
}

void PDFRect::Intersect(const PDFRect& other) {
  if (!isSet_ || !other.isSet_) return;
  const double left = std::max(GetLeft(), other.GetLeft());
  const double bottom = std::max(GetBottom(), other.GetBottom());
  const double right = std::min(GetRight(), other.GetRight());
  const double top = std::min(GetTop(), other.GetTop());
  *this = PDFRect(left, bottom, std::max(0.0, right - left), std::max(0.0, top - bottom));
}
