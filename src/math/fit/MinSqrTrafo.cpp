/*
 * Fits a matrix of coefficients that maps terms of a source to a result. Calc announces the source
 * to the parameter transform, collects the terms of the points as columns and multiplies the
 * targets by the pseudoinverse of that matrix; Apply computes the same terms for one colour and
 * multiplies them by the coefficients. Both go through the range held by the parameter transform,
 * so a range must be set before the fit: changing it later changes the terms but not the
 * coefficients.
 */
#include "math/fit/MinSqrTrafo.h"

#include <cmath>
#include <vector>

#include "math/linear/Algebra.h"
#include "math/linear/Statistics.h"

namespace {

constexpr char kSource[] = "BVMinSqrTrafo";

BVMatrix InvertTerms(const BVMatrix& terms, BVProgress* progress) {
  return PseudoInverse(terms, kNormalEquations, 1e-6, progress);
}

}  // namespace

void BVSrc2ParamTrafo::SetSource(i32 dim, u32 type) {
  // A trial run tells the number and type of the terms, so Apply must not rely on the members set
  // below. If it raises an error, they keep their values.
  const BVVector terms = Apply(BVVector(dim, type));
  srcDim_ = dim;
  srcType_ = type;
  termCount_ = terms.GetDim();
  termType_ = terms.GetType();
}

void BVSrc2ParamTrafo::SetRange(const BVVector& minimum, const BVVector& maximum) {
  minimum_ = minimum;
  maximum_ = maximum;
}

void BVSrc2ParamTrafo::SetRangeFromPoints(const BVMatrix& points) {
  BVVector minimum(points.GetRows()), maximum(points.GetRows());
  for (i32 i = 0; i < points.GetRows(); ++i) {
    const BVVector row = points.GetRow(i);
    minimum[i] = row.GetMin();
    maximum[i] = row.GetMax();
  }
  SetSource(points.GetRows(), points.GetType());
  SetRange(minimum, maximum);
}

BVVector BVSrc2ParamTrafo::Normalize(const BVVector& in) const {
  BVVector result = in;
  // Each bound works without the other. The divisor is the maximum itself, not the width of the
  // range: 6 with minimum 2 and maximum 8 becomes 0.5.
  if (minimum_.GetDim()) result -= minimum_;
  return maximum_.GetDim() ? Divide(result, maximum_) : result;
}

i32 BVPolynomSrc2ParamTrafo::CountTerms(i32 channels, i32 degree) {
  constexpr i64 kMostTerms = 1 << 24;
  i64 count = 1;
  for (i32 i = 1; i <= degree && channels > 0; ++i) {
    // After step i the count is the binomial coefficient of channels + i over i, so the division
    // leaves no remainder if the product comes first. For 3 channels and degree 2: 1 * 4 / 1 = 4,
    // then 4 * 5 / 2 = 10. Checking at each step keeps the product within 64 bits.
    count = count * (channels + i) / i;
    if (count > kMostTerms) BVRaise(BVError::ArgErr, kSource, __LINE__, "Too many terms");
  }
  return static_cast<i32>(count);
}

BVVector BVPolynomSrc2ParamTrafo::Apply(const BVVector& in) {
  const BVVector source = Normalize(in);
  const i32 channels = source.GetDim();
  BVVector result = BVVector::Uninitialized(CountTerms(channels, degree_), 0);
  double* const terms = result.GetBuffer();
  terms[0] = 1;
  if (channels == 0) return result;

  // The terms of a degree that begin with a channel are that channel times those of the degree
  // below that begin with the same or a later one: a run at the end of that list. Its lengths:
  constexpr i32 kUsualChannels = 40;
  i32 usual[kUsualChannels];
  std::vector<i32> unusual(channels > kUsualChannels ? static_cast<u32>(channels) : 0);
  i32* const lengths = channels > kUsualChannels ? unusual.data() : usual;
  // At degree 0 the single term 1 serves every channel.
  for (i32 i = 0; i < channels; ++i) lengths[i] = 1;
  double* end = terms + 1;
  for (i32 degree = 1; degree <= degree_; ++degree) {
    // Stays at the end of the lower degree while `end` moves on. For (2, 3, 5), degree 2 is 2
    // times (2, 3, 5), 3 times (3, 5) and 5 times 5.
    const double* const below = end;
    for (i32 i = 0; i < channels; ++i) {
      const double value = source.UncheckedGet(i);
      for (const double* term = below - lengths[i]; term != below; ++term) *end++ = value * *term;
    }
    // Sums from the back, so that each length takes in the finished one behind it. Three channels
    // go from 1, 1, 1 to 3, 2, 1 and then 6, 3, 1.
    for (i32 i = channels - 2; i >= 0; --i) lengths[i] += lengths[i + 1];
  }
  return result;
}

BVVector BVMinSqrTrafo::Apply(const BVVector& in) {
  if (srcDim_ == 0) BVRaise(BVError::UndefProc, kSource, __LINE__, "The transform is not fitted");
  return coefficients_ * paramTrafo_->Apply(in);
}

BVPtr<BVTrafo> BVMinSqrTrafo::CloneForThread() {
  // Can be shared only if the parameter transform answers itself as its own clone; otherwise, or
  // without one, there is no clone.
  const bool isShared = paramTrafo_ && paramTrafo_->CloneForThread() == paramTrafo_.Get();
  return isShared ? BVPtr<BVTrafo>(this, false) : nullptr;
}

void BVMinSqrTrafo::SetRange(const BVVector& minimum, const BVVector& maximum) {
  paramTrafo_->SetRange(minimum, maximum);
}

void BVMinSqrTrafo::SetRangeFromPoints(const BVMatrix& points) {
  paramTrafo_->SetRangeFromPoints(points);
}

void BVMinSqrTrafo::Calc(const BVMatrix& src, const BVMatrix& dst, const BVMatrix& weights,
                         BVProgress* progress) {
  const i32 count = src.GetCols();
  if (count != dst.GetCols()) BVRaise(BVError::ArgErr, kSource, __LINE__);
  // Must come before GetDstDim, which ignores its argument and answers the count found here.
  paramTrafo_->SetSource(src.GetRows(), src.GetType());
  const i32 termCount = paramTrafo_->GetDstDim(src.GetRows());
  if (count < termCount) BVRaise(BVError::ArgErr, kSource, __LINE__, "Too few points");

  BVMatrix terms(termCount, count);
  for (i32 i = 0; i < count; ++i) terms.SetColumn(i, paramTrafo_->Apply(src.GetColumn(i)));
  // Built aside, so an error on the way leaves the former coefficients in use.
  BVMatrix coefficients;
  if (weights.GetCols() == 0) {
    // Without weights one inverse serves all channels. With them each channel scales the terms
    // differently and needs its own.
    coefficients = Multiply(dst, InvertTerms(terms, progress));
  } else {
    coefficients.Resize(dst.GetRows(), termCount);
    for (i32 channel = 0; channel < dst.GetRows(); ++channel) {
      BVVector roots(count);
      // Terms and targets are both scaled by the root, so that the squared error carries the
      // weight itself. A negative weight would give NaN.
      for (i32 i = 0; i < count; ++i) roots[i] = std::sqrt(weights.Get(channel, i));
      BVMatrix weighted(termCount, count);
      for (i32 i = 0; i < termCount; ++i) {
        weighted.SetRow(i, MultiplyElements(terms.GetRow(i), roots));
      }
      coefficients.SetRow(
          channel, MultiplyElements(dst.GetRow(channel), roots) * InvertTerms(weighted, progress));
    }
  }
  coefficients.SetType(dst.GetType());
  coefficients_ = coefficients;
  // A source dimension other than 0 is what lets Apply run, so it is set after the coefficients.
  srcDim_ = src.GetRows();
  srcType_ = src.GetType();
}

void BVMinSqrTrafo::CalcRobust(const BVMatrix& src, const BVMatrix& dst, double quantile) {
  Calc(src, dst);
  const BVVector errors = ColumnDistances(ApplyMatrix(src), dst);
  double limit = 2 * errors.GetMean();
  if (quantile > 0) {
    // Sorts a copy, as the errors must stay in the order of the points for the weights below.
    BVVector sorted = errors;
    sorted.Sort();
    limit = sorted.GetAtPosition(quantile);
  }
  BVMatrix weights(dst.GetRows(), errors.GetDim());
  for (i32 row = 0; row < weights.GetRows(); ++row) {
    // One error covers all channels of a point, so its weight is the same in every row. Points at
    // the limit keep full weight, which also holds for a perfect fit where limit and errors are 0.
    for (i32 i = 0; i < errors.GetDim(); ++i) weights.At(row, i) = errors[i] <= limit ? 1 : 0.001;
  }
  Calc(src, dst, weights);
}
