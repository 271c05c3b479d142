// Matrices and rectangles as PDF writes them: plain values of doubles.
#pragma once

#include "base/core/Types.h"

class BVMatrix;
class PDFObj;

// (x, y) becomes (a x + c y + e, b x + d y + f). Without numbers it changes nothing.
struct PDFMatrix {
  double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;

  // This matrix first, then the other one.
  PDFMatrix operator*(const PDFMatrix& next) const;
  // What becomes of a square of 1; negative where it is mirrored.
  double GetArea() const { return a * d - b * c; }
  PDFMatrix MakeInverse() const;  // of one whose area is not 0
  void Apply(double& x, double& y) const {
    const double x0 = x;
    x = a * x0 + c * y + e;
    y = b * x0 + d * y + f;
  }
  BVMatrix ToMatrix() const;  // the rows (a b 0), (c d 0), (e f 1)
  // By value: 0.0 equals -0.0, a NaN nothing.
  friend bool operator==(const PDFMatrix&, const PDFMatrix&) = default;
};

// Six numbers; anything else changes nothing.
PDFMatrix ReadPDFMatrix(const PDFObj& numbers);

// Width and height may be negative, as files have them; the questions answer for the same rectangle
// with positive ones. One that is not set stands for no rectangle, and has only zeros.
class PDFRect {
 public:
  PDFRect() = default;
  PDFRect(double x, double y, double width, double height)
      : x_(x), y_(y), width_(width), height_(height), isSet_(true) {}
  // Two opposite corners, [x0 y0 x1 y1]; null gives a rectangle that is not set. Anything else is
  // PDF error 5, or 2 where a number is missing.
  explicit PDFRect(const PDFObj& corners);

  bool IsSet() const { return isSet_; }
  double GetLeft() const { return width_ < 0 ? x_ + width_ : x_; }
  double GetRight() const { return width_ < 0 ? x_ : x_ + width_; }
  double GetBottom() const { return height_ < 0 ? y_ + height_ : y_; }
  double GetTop() const { return height_ < 0 ? y_ : y_ + height_; }
  double GetWidth() const { return width_ < 0 ? -width_ : width_; }
  double GetHeight() const { return height_ < 0 ? -height_ : height_; }
  friend bool operator==(const PDFRect& a, const PDFRect& b);

  // Both leave the rectangle as it is when the other one is not set. What is not set takes over the
  // other one in Union, and stays so in Intersect. Without a common part no width or height is
  // left.
  void Union(const PDFRect& other);
  void Intersect(const PDFRect& other);

 private:
  double x_ = 0, y_ = 0, width_ = 0, height_ = 0;
  bool isSet_ = false;
};
