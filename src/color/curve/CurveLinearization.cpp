/*
 * Evaluates, builds, inverts and joins tone curves whose kind is told by the dimension of one
 * vector alone: 0 is the identity, 1 a gamma, a negative dimension a fixed function, 2 or more a
 * table. Apply and ApplyInverse branch on that dimension, so whatever changes it changes the kind
 * of curve. The builders sample a function at equal steps through Fill, which replaces the vector.
 * SetFromPoints turns its points into a dense curve or a spline first, and SetComposed reads y
 * where x reaches each step.
 */
#include "color/curve/CurveLinearization.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "color/cie/CIETrafo.h"
#include "color/curve/ICCParametricCurve.h"
#include "math/fit/Spline.h"
#include "math/linear/CurveTools.h"
#include "math/linear/Numeric.h"
#include "math/trafo/Trafo.h"

template class BVArray<BVCurveLinearization>;

namespace {

constexpr i32 kDefaultCount = 256;
constexpr i32 kInverseCount = 4096;

// Callers pass their own __LINE__, which tells the checks apart in the error. As it does not
// return, ApplyCode needs no value after its switch.
[[noreturn]] void Raise(i32 line) {
  BVRaise(BVError::ArgErr, "CurveLinearization", line);
}

// Negative x takes the linear piece, here and in EncodeTransfer, so the power never gets a
// negative base.
double DecodeTransfer(double x) {
  return x < 0.03928 ? x / 12.92 : std::pow((x + 0.055) / 1.055, 2.4);
}

double EncodeTransfer(double x) {
  return x < 0.00304 ? 12.92 * x : 1.055 * std::pow(x, 1 / 2.4) - 0.055;
}

double ApplyCode(i32 code, double x) {
  switch (code) {
    case BVCurveLinearization::kLightnessToLuminance:
      // The CIE functions count lightness and luminance in 0..100, the curve in 0..1: 0.5 becomes
      // L* 50, Y about 18.4, and 0.184.
      return LStar2Y(100 * x) * 0.01;
    case BVCurveLinearization::kLuminanceToLightness:
      return Y2LStar(100 * x) * 0.01;
    case BVCurveLinearization::kDecodeTransfer:
      return DecodeTransfer(x);
    case BVCurveLinearization::kEncodeTransfer:
      return EncodeTransfer(x);
    default:
      Raise(__LINE__);
  }
}

i32 GetInverseCode(i32 code) {
  // Codes count downwards, so kEncodeTransfer is the lower bound and -2 the upper one.
  if (code < BVCurveLinearization::kEncodeTransfer || code > -2) Raise(__LINE__);
  // Index 0 belongs to code -2. The functions are inverse in pairs: -4 gives index 2 and so -5,
  // and -5 leads back to -4.
  constexpr i32 kInverse[] = {-3, -2, -5, -4};
  return kInverse[-2 - code];
}

double ApplyGamma(double gamma, double x) {
  // Written as a negation so that NaN is refused too.
  if (!(gamma > 0)) Raise(__LINE__);
  return gamma == 1 ? x : gamma == 2 ? std::fabs(x) * x : SignedPow(x, gamma);
}

// Local values at the points whose x lies within 0..1; those outside take that of the nearest.
template <class Function>
BVVector CalcAtPoints(const BVVector& x, const BVVector& y, Function function) {
  const i32 count = x.GetDim();
  // With x = 0, 0.25, 1 both become 1, and the ends borrow the value at 0.25. At 0 or 1 themselves
  // the callers' formulas would take log(0) or divide by zero.
  i32 first = 0, last = count - 1;
  while (first < count && !(x[first] > 0)) ++first;
  while (last >= 0 && !(x[last] < 1)) --last;
  // No x lies strictly between 0 and 1, as with 0, 0, 1 or an empty vector.
  if (first > last) Raise(__LINE__);
  BVVector result(count);
  for (i32 i = 0; i < count; ++i) {
    const i32 at = std::clamp(i, first, last);
    result[i] = function(x[at], y[at]);
  }
  return result;
}

}  // namespace

template <class Function>
void BVCurveLinearization::Fill(i32 count, Function function) {
  // A negative count must become 0, since a negative dimension would mean a fixed function. An
  // empty table is the identity, and a single value reads as a gamma.
  BVVector table = BVVector::Uninitialized(std::max(count, 0), values_.GetType());
  double* values = table.GetBuffer();
  for (i32 i = 0; i < count; ++i) values[i] = function(count > 1 ? i / (count - 1.0) : 0);
  values_ = table;
}

double BVCurveLinearization::Apply(double x) const {
  const i32 dim = values_.GetDim();
  if (dim >= 2) return values_.GetAtPosition(x);
  if (dim == 0) return x;
  // The negative dimension is itself the code; one outside the four known codes raises in
  // ApplyCode.
  return dim == 1 ? ApplyGamma(values_.UncheckedGet(0), x) : ApplyCode(dim, x);
}

double BVCurveLinearization::ApplyInverse(double y) const {
  const i32 dim = values_.GetDim();
  if (dim >= 2) return values_.FindPosition(y);
  if (dim == 0) return y;
  if (dim < 0) return ApplyCode(GetInverseCode(dim), y);
  const double gamma = values_[0];
  if (!(gamma > 0)) Raise(__LINE__);
  // The sign is put back after the root, as ApplyGamma keeps it when squaring: -0.25 gives -0.5.
  if (gamma == 2) return std::copysign(std::sqrt(std::fabs(y)), y);
  return gamma == 1 ? y : SignedPow(y, 1 / gamma);
}

bool BVCurveLinearization::IsIdentity() const {
  const i32 dim = values_.GetDim();
  if (dim <= 0) return dim == 0;
  if (dim == 1) return std::fabs(values_[0] - 1) < 1e-8;
  for (i32 i = 0; i < dim; ++i) {
    // A table of three must hold 0, 0.5 and 1. The negated comparison makes a NaN sample count as
    // different.
    if (!(std::fabs(values_[i] - i / (dim - 1.0)) <= 1e-8)) return false;
  }
  return true;
}

void BVCurveLinearization::SetGamma(double gamma) {
  if (gamma > 0) {
    values_ = BVVector::Of(gamma);
  } else {
    BVVector code;
    // The cast cuts towards 0, so subtracting 0.5 first rounds to the nearest code: -2.9 becomes
    // -3.4 and then -3. An unknown code is stored here and raises only on use.
    code.SetDim(gamma == 0 ? i32{kLightnessToLuminance} : static_cast<i32>(gamma - 0.5));
    values_ = code;
  }
}

void BVCurveLinearization::SetGammaFromMidValue(double value) {
  if (!(value > 0 && value < 1)) Raise(__LINE__);
  // Solves 0.5 ^ gamma = value; 0.25 gives 2.
  SetGamma(std::log(value) / std::log(0.5));
}

void BVCurveLinearization::Resample(i32 count) {
  // Comes before the range check, so that an equal count passes even when the curve is no table.
  if (count == values_.GetDim()) return;
  if (count < 2) Raise(__LINE__);
  const BVCurveLinearization old = *this;
  Fill(count, [&old](double x) { return old.Apply(x); });
}

void BVCurveLinearization::SetFromValues(const BVVector& samples, i32 count) {
  const i32 given = samples.GetDim();
  // Fewer than two samples are no table but an identity, a gamma or a code, and are taken over as
  // they stand.
  if (given < 2) {
    values_ = samples;
    return;
  }
  BVVector ramp(given);
  for (i32 i = 0; i < given; ++i) ramp[i] = i / (given - 1.0);
  SetFromPointsGamma(ramp, samples, count);
}

void BVCurveLinearization::SetFromPointsGamma(const BVVector& x, const BVVector& y, i32 count) {
  if (x.GetDim() < 3) {
    values_ = y;
    return;
  }
  const double top = y.GetMax();
  // Without a positive peak there is nothing to divide by or take the logarithm of, so the curve
  // is 0 throughout.
  if (!(top > 0)) return Fill(count, [](double) { return 0.0; });
  const BVVector gammas = CalcAtPoints(x, y, [top](double px, double py) {
    // A value of 0 is the power without end.
    return py > 0 ? std::log(py / top) / std::log(px) : std::numeric_limits<double>::max();
  });
  // The gamma itself is interpolated between the points, not y. At t = 1 the power is 1, so the
  // curve ends at the greatest y.
  Fill(count, [&](double t) { return std::pow(t, gammas.GetAtPosition(x.FindPosition(t))) * top; });
}

void BVCurveLinearization::SetFromPointsQuadratic(const BVVector& x, const BVVector& y, i32 count) {
  if (x.GetDim() < 3) {
    values_ = y;
    return;
  }
  const double top = y.GetMax();
  const BVVector bends =
      CalcAtPoints(x, y, [top](double px, double py) { return (py - px * top) / (px - px * px); });
  // The parabola t - t * t is 0 at both ends, so the bends move only what lies between 0 and
  // `top`.
  Fill(count,
       [&](double t) { return (t - t * t) * bends.GetAtPosition(x.FindPosition(t)) + t * top; });
  // A strong bend overshoots: the points (0.5, 0.9) and (1, 1) give a bend of 1.6, which makes
  // 1.056 at t = 0.8.
  values_.Clip(0, 1);
}

void BVCurveLinearization::SetComposed(const BVVector& x, const BVVector& y, i32 count) {
  Fill(count, [&](double t) { return y.GetAtPosition(x.FindPosition(t)); });
  values_.Clip(0, 1);
}

namespace {

// The curve as points: rows of x and y.
BVMatrix SampleSpline(const BVDoubleToVectorFunc& spline, i32 count) {
  BVMatrix curve(2, count);
  // The steps are even in the spline's parameter, not in x, so the result has to go through
  // SetComposed before it is a table.
  for (i32 i = 0; i < count; ++i) {
    const BVVector point = spline.Eval(count > 1 ? i / (count - 1.0) : 0);
    curve.At(0, i) = point[0];
    curve.At(1, i) = point[1];
  }
  return curve;
}

}  // namespace

void BVCurveLinearization::SetFromPoints(const BVVector& x, const BVVector& y, i32 mode,
                                         i32 count) {
  if (x.GetDim() < 3) return SetComposed(x, y, count);
  BVMatrix points(2, x.GetDim());
  points.SetRow(0, x);
  points.SetRow(1, y);
  BVMatrix curve;
  switch (mode) {
    case kSmooth:
    case kSmoothToo:
      curve = SampleSpline(BVSmoothSpline(points), count);
      break;
    case kBezierNear:
    case kBezierThrough: {
      BVBezierSpline spline;
      if (mode == kBezierThrough) {
        spline.FitThroughPoints(points, 1e-5);
      } else {
        spline.SetControlPoints(points);
      }
      curve = SampleSpline(spline, count);
      // A curve that passes beside its inner points can stay below the highest of them; this
      // brings its peak back to the greatest y.
      if (mode == kBezierNear) curve.SetRow(1, ScalePeakTo(curve.GetRow(1), y.GetMax()));
      break;
    }
    case kNaturalSpline: {
      const BVCubicSpline spline(x, y);
      // This spline is a function of x itself, so it is sampled directly and skips SetComposed. It
      // can swing past its points, hence the clipping.
      Fill(count, [&spline](double t) { return spline.Eval(t); });
      return values_.Clip(0, 1);
    }
    case kMonotoneSpline: {
      const BVMonotoneCubicSpline spline(x, y);
      Fill(count, [&spline](double t) { return spline.Eval(t); });
      return values_.Clip(0, 1);
    }
    default:
      Raise(__LINE__);
  }
  SetComposed(curve.GetRow(0), curve.GetRow(1), count);
}

void BVCurveLinearization::SetFromParametricCurve(i32 functionType, const BVVector& parameters,
                                                  i32 count) {
  Fill(count, [&](double x) { return CalcICCParametricCurve(functionType, parameters, x); });
  values_.Clip(0, 1);
}

void BVCurveLinearization::CalcFromTrafo(BVTrafo* trafo, const BVVector& start, const BVVector& end,
                                         i32 mode, i32 count) {
  if (!trafo) return SetIdentity();
  if (count < 2) count = kDefaultCount;
  const BVVector a = trafo->Apply(start), b = trafo->Apply(end);
  BVVector positions(count), distances(count);
  for (i32 i = 0; i < count; ++i) {
    const double t = i / (count - 1.0);
    positions[i] = t;
    // Each mixture is placed by its distances from both transformed ends; these places become the
    // y of the curve.
    distances[i] = GetRelativePosition(a, b, trafo->Apply(t * end + (1 - t) * start));
  }
  SetFromPoints(positions, distances, mode, count);
}

void BVCurveLinearization::Invert() {
  const i32 dim = values_.GetDim();
  if (dim == 0) return;
  if (dim < 0) {
    values_.SetDim(GetInverseCode(dim));
  } else if (dim == 1) {
    if (!(values_[0] > 0)) Raise(__LINE__);
    values_[0] = 1 / values_[0];
  } else {
    const BVCurveLinearization old = *this;
    // Where the curve is flat its inverse is steep, so a small table is sampled more finely: 256
    // values become 4096, while a larger table keeps its size.
    Fill(std::max(dim, kInverseCount), [&old](double y) { return old.ApplyInverse(y); });
  }
}

void BVCurveLinearization::Concat(const BVCurveLinearization& other, i32 count) {
  // Taking over the other curve keeps a gamma or fixed function exact; `count` plays no part then.
  if (IsIdentity()) {
    values_ = other.values_;
    return;
  }
  const BVCurveLinearization second = other;  // may be this curve
  const i32 own = values_.GetDim(), others = second.values_.GetDim();
  // The table never shrinks. With `count` 0, a gamma before a table of 1024 gets 1024 samples, a
  // table of 256 before a gamma keeps its 256, and two gammas get the default.
  if (count >= 2 && count > own) {
    Resample(count);
  } else if (others > own && others > 2) {
    Resample(others);
  } else if (own <= 2) {
    Resample(kDefaultCount);
  }
  // Fetched only now, because Resample puts another vector in place.
  double* values = values_.GetBuffer();
  for (i32 i = 0; i < values_.GetDim(); ++i) values[i] = second.Apply(values[i]);
}

double GetRelativePosition(const BVVector& a, const BVVector& b, const BVVector& c) {
  const double fromStart = Distance(c, a), toEnd = Distance(c, b);
  return fromStart + toEnd > 0 ? fromStart / (fromStart + toEnd) : 0.5;
}

i32 RoundUpGridPoints(i32 count) {
  if (count < 1) return count;
  // Each step to 2n - 1 adds a point midway between neighbours and keeps the old ones: 20 runs
  // through 2, 3, 5, 9 and 17 to 33.
  i32 size = 2;
  while (size < count && size < 65) size = size == 2 ? 3 : 2 * size - 1;
  return size;
}
