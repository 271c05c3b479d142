// One tone curve, from 0..1 to 0..1: the identity, a gamma, one of four fixed functions, or a table
// of samples at equal steps. A value; evaluating it changes nothing.
#pragma once

#include "base/core/String.h"
#include "math/linear/Vector.h"

class BVTrafo;

class BVCurveLinearization {
 public:
  using BVRelocatable = BVCurveLinearization;

  // The fixed functions, as the dimension of a vector without values.
  enum Code : i32 {
    kLightnessToLuminance = -2,
    kLuminanceToLightness = -3,
    kDecodeTransfer = -4,  // from the values of a standard RGB to light
    kEncodeTransfer = -5,
  };

  // 0 values for the identity, 1 for a gamma, a table, or a code as the dimension. A curve that is
  // none of these is error 3 when it is used.
  const BVVector& GetValues() const { return values_; }
  void SetValues(const BVVector& values) { values_ = values; }

  double Apply(double x) const;
  double ApplyInverse(double y) const;  // a table must be monotone

  bool IsIdentity() const;
  bool IsGamma() const { return values_.GetDim() == 1 && values_[0] > 0; }
  void SetIdentity() { values_.SetDim(0); }
  // 0 is the fixed function from lightness to luminance; a negative number is a code.
  void SetGamma(double gamma);
  void SetGammaFromMidValue(double value);  // the gamma that leads 0.5 there; error 3 outside 0..1

  // These make tables of `count` samples.
  void Resample(i32 count);
  void SetFromValues(const BVVector& samples, i32 count);
  // Points with rising x. Between them the curve follows a gamma, or a parabola over a straight
  // line, of its own at each point.
  void SetFromPointsGamma(const BVVector& x, const BVVector& y, i32 count);
  void SetFromPointsQuadratic(const BVVector& x, const BVVector& y, i32 count);
  void SetComposed(const BVVector& x, const BVVector& y, i32 count);  // straight between the points
  enum PointMode : i32 {
    kSmooth = 0,
    kBezierNear = 1,  // does not touch the inner points
    kBezierThrough = 2,
    kSmoothToo = 3,
    kNaturalSpline = 4,
    kMonotoneSpline = 5,
  };
  void SetFromPoints(const BVVector& x, const BVVector& y, i32 mode, i32 count);
  void SetFromParametricCurve(i32 functionType, const BVVector& parameters, i32 count);
  // Spaces the colours between `start` and `end` evenly in what the transform makes of them.
  void CalcFromTrafo(BVTrafo* trafo, const BVVector& start, const BVVector& end, i32 mode,
                     i32 count);

  void Invert();
  // This curve and then the other, as one; 0 for `count` chooses.
  void Concat(const BVCurveLinearization& other, i32 count);

  BVString ToText(const char* format = nullptr) const { return values_.ToText(format); }
  void FromText(const BVString& text) { values_.FromText(text); }

 private:
  template <class Function>
  void Fill(i32 count, Function function);

  BVVector values_;
};

extern template class BVArray<BVCurveLinearization>;

// Where c lies between a (0) and b (1), by its distances; 0.5 when all are one point.
double GetRelativePosition(const BVVector& a, const BVVector& b, const BVVector& c);
// The next of 2, 3, 5, 9, 17, 33 and 65; larger counts give 65, counts below 1 stay.
i32 RoundUpGridPoints(i32 count);
