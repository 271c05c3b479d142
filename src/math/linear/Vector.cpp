/*
 * Implements a vector of doubles that keeps up to kInside elements within the object and longer
 * ones in an array, with dim_ telling which storage holds. SetDim is where elements move between
 * the two, so pointers to the elements are fetched after it. Methods with a first and last
 * position pass them through FindRange, where negative numbers stand for the ends. Operators that
 * make a new vector go mostly through the Map helpers, take the type of their first operand and
 * raise an error when dimensions differ.
 */
#include "math/linear/Vector.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "math/linear/Matrix.h"
#include "math/linear/Numeric.h"

namespace {

[[noreturn]] void Raise(i32 code, i32 line) {
  BVRaise(code, "BVVector", line);
}

// The line comes from the caller, so that the error points to the operation and not to this check.
void CheckDims(const BVVector& a, const BVVector& b, i32 line) {
  if (a.end() - a.begin() != b.end() - b.begin()) Raise(BVError::DimMismatch, line);
}

// A copy of `a` whose elements went through `change`.
template <class Change>
BVVector Map(const BVVector& a, Change change) {
  // Skipping the zero fill is possible because the loop below writes every element.
  BVVector result = BVVector::Uninitialized(a.GetDim(), a.GetType());
  const double* x = a.GetData();
  double* y = result.GetBuffer();
  for (i32 i = 0, dim = a.GetDim(); i < dim; ++i) y[i] = change(x[i]);
  return result;
}

template <class Combine>
BVVector Map(const BVVector& a, const BVVector& b, i32 line, Combine combine) {
  CheckDims(a, b, line);
  BVVector result = BVVector::Uninitialized(a.GetDim(), a.GetType());
  const double *x = a.GetData(), *y = b.GetData();
  double* z = result.GetBuffer();
  for (i32 i = 0, dim = a.GetDim(); i < dim; ++i) z[i] = combine(x[i], y[i]);
  return result;
}

template <class Term>
double Sum(const BVVector& a, const BVVector& b, i32 line, Term term) {
  CheckDims(a, b, line);
  const double *x = a.GetData(), *y = b.GetData();
  double sum = 0;
  for (i32 i = 0, dim = a.GetDim(); i < dim; ++i) sum += term(x[i], y[i]);
  return sum;
}

}  // namespace

template class BVArray<BVVector>;

// Without values the vector is filled with zeros, and callers that add up into a new vector build
// on that.
BVVector::BVVector(i32 dim, u32 type, const double* values) : type_(type), dim_(dim) {
  if (!values) {
    SetZeros();
  } else if (dim > kInside) {
    outside_ = BVArray<double>(values, dim);
  } else {
    for (i32 i = 0; i < dim; ++i) inside_[i] = values[i];
  }
}

void BVVector::SetZeros() {
  if (dim_ > kInside) {
    // Counts on SetSize to fill new elements with zeros, so outside_ must still be empty, as it is
    // in the constructor.
    outside_.SetSize(dim_);
  } else {
    for (i32 i = 0; i < dim_; ++i) inside_[i] = 0;
  }
}

BVVector::BVVector(const BVVectorData& other) {
  Assign(other);
}

void BVVector::Assign(const BVVectorData& other) {
  // The source is read through its interface, element by element, after this vector was resized.
  // Assigning a vector to itself ends here.
  if (&other == this) return;
  type_ = other.GetType();
  SetDim(other.GetDim());
  double* x = GetBuffer();
  for (i32 i = 0; i < dim_; ++i) x[i] = other.Get(i);
}

void BVVector::RaiseIndex(i32 line) {
  Raise(BVError::IndexError, line);
}

// Keeps the elements that fit and sets new ones to 0, whichever storage the old and the new
// dimension call for.
void BVVector::SetDim(i32 dim) {
  if (dim > kInside) {
    if (dim_ > kInside) {
      outside_.SetSize(dim);
    } else {
      // dim_ changes only at the end, so begin() and end() still span the old elements while they
      // are copied out.
      BVArray<double> values(dim);
      std::copy(begin(), end(), values.GetBuffer());
      outside_.Swap(values);
    }
  } else if (dim_ > kInside) {
    // The elements that stay are copied back before the array gives them up.
    for (i32 i = 0; i < dim; ++i) inside_[i] = outside_.GetData()[i];
    outside_.RemoveAll();
  } else {
    // Shrinking leaves old numbers behind in inside_. Growing again must clear them, or they would
    // come back as elements.
    for (i32 i = GetCount(); i < dim; ++i) inside_[i] = 0;
  }
  dim_ = dim;
}

void BVVector::SetValues(i32 count, const double* values) {
  SetDim(count);
  // With a count of 0 nothing is copied, so `values` may then be null.
  if (count > 0) std::memmove(GetBuffer(), values, sizeof(double) * static_cast<u32>(count));
}

void BVVector::GetValues(double* values) const {
  std::copy(begin(), end(), values);
}

// Makes positions of what was given; false when the whole vector is meant and it is empty.
bool BVVector::FindRange(i32* first, i32* last) const {
  // In a vector of 5, the range 2 to -1 becomes 2 to 4, and a last position of 5 is an error. An
  // empty vector is accepted only with a range that names no element; 0 to 0 is an error there.
  if (dim_ <= 0 && *first <= 0 && *last < 0) return false;
  if (*first < 0) *first = 0;
  if (*last < 0) *last = dim_ - 1;
  if (*last >= dim_ || *first > *last) RaiseIndex(__LINE__);
  return true;
}

void BVVector::Fill(double value, i32 first, i32 last) {
  if (!FindRange(&first, &last)) return;
  double* x = GetBuffer();
  for (i32 i = first; i <= last; ++i) x[i] = value;
}

void BVVector::InsertAt(i32 index, double value) {
  const i32 count = GetCount();
  // An index equal to the count is allowed and appends.
  if (index < 0 || index > count) RaiseIndex(__LINE__);
  SetDim(CheckedIntCast(i64{count} + 1));
  double* x = GetBuffer();
  // Source and target overlap and the elements move up, so the copy has to start from the back.
  std::copy_backward(x + index, x + count, x + count + 1);
  x[index] = value;
}

void BVVector::RemoveAt(i32 index) {
  CheckIndex(index);
  double* x = GetBuffer();
  // The gap is closed first; shrinking before that would lose the last element.
  std::copy(x + index + 1, x + dim_, x + index);
  SetDim(dim_ - 1);
}

BVVector BVVector::SubVector(i32 start, i32 count) const {
  const i32 own = GetCount();
  if (count == -1) count = own - start;
  // Written as a subtraction because start + count could overflow. A start at the very end gives
  // an empty vector.
  if (start < 0 || count < 0 || start > own || count > own - start) RaiseIndex(__LINE__);
  return BVVector(count, type_, GetData() + start);
}

double BVVector::GetSum(i32 first, i32 last) const {
  if (!FindRange(&first, &last)) return 0;
  const double* x = GetData();
  double sum = 0;
  for (i32 i = first; i <= last; ++i) sum += x[i];
  return sum;
}

double BVVector::GetSumAbs(i32 first, i32 last) const {
  if (!FindRange(&first, &last)) return 0;
  const double* x = GetData();
  double sum = 0;
  for (i32 i = first; i <= last; ++i) sum += std::fabs(x[i]);
  return sum;
}

double BVVector::GetMean(i32 first, i32 last) const {
  // An empty vector has a sum of 0 but no mean, so this raises an error where GetSum returns 0.
  if (dim_ <= 0) Raise(BVError::DimMismatch, __LINE__);
  // Resolved here because the number of elements is needed for the division. GetSum gets finished
  // positions, which pass through its own check unchanged.
  FindRange(&first, &last);
  return GetSum(first, last) / (last - first + 1);
}

i32 BVVector::GetMaxIndex(i32 first, i32 last) const {
  if (dim_ <= 0) Raise(BVError::DimMismatch, __LINE__);
  FindRange(&first, &last);
  const double* x = GetData();
  i32 best = first;
  for (i32 i = first + 1; i <= last; ++i) {
    // The first of equal elements wins. A comparison with a NaN is false, so a later NaN is passed
    // over, while one in first place stays the answer.
    if (x[i] > x[best]) best = i;
  }
  return best;
}

i32 BVVector::GetMinIndex(i32 first, i32 last) const {
  if (dim_ <= 0) Raise(BVError::DimMismatch, __LINE__);
  FindRange(&first, &last);
  const double* x = GetData();
  i32 best = first;
  for (i32 i = first + 1; i <= last; ++i) {
    if (x[i] < x[best]) best = i;
  }
  return best;
}

double BVVector::GetMax(i32 first, i32 last) const {
  return GetData()[GetMaxIndex(first, last)];
}
double BVVector::GetMin(i32 first, i32 last) const {
  return GetData()[GetMinIndex(first, last)];
}

// Returns the element of largest magnitude with its sign: -5 for (-5, 3). Callers that want the
// magnitude, as Norm does, take the absolute value.
double BVVector::GetMaxAbs(i32 first, i32 last) const {
  if (dim_ <= 0) Raise(BVError::DimMismatch, __LINE__);
  FindRange(&first, &last);
  const double* x = GetData();
  double best = x[first];
  for (i32 i = first + 1; i <= last; ++i) {
    if (std::fabs(x[i]) > std::fabs(best)) best = x[i];
  }
  return best;
}

double BVVector::GetMinAbs(i32 first, i32 last) const {
  if (dim_ <= 0) Raise(BVError::DimMismatch, __LINE__);
  FindRange(&first, &last);
  const double* x = GetData();
  double best = x[first];
  for (i32 i = first + 1; i <= last; ++i) {
    if (std::fabs(x[i]) < std::fabs(best)) best = x[i];
  }
  return best;
}

double BVVector::SquaredLength(i32 first, i32 last) const {
  if (!FindRange(&first, &last)) return 0;
  const double* x = GetData();
  double sum = 0;
  for (i32 i = first; i <= last; ++i) sum += x[i] * x[i];
  return sum;
}

double BVVector::Length(i32 first, i32 last) const {
  if (!FindRange(&first, &last)) return 0;
  // A single element is not squared, which would overflow for 1e200 although its length can be
  // represented.
  return first == last ? std::fabs(GetData()[first]) : std::sqrt(SquaredLength(first, last));
}

double BVVector::Norm(double exponent) const {
  if (dim_ <= 0) return 0;
  if (exponent < 0) Raise(BVError::ArgErr, __LINE__);
  // Exponent 0 stands for the largest magnitude. 1 and 2 have direct formulas, and the rest go
  // through the slower power function.
  if (exponent == 0) return std::fabs(GetMaxAbs());
  if (exponent == 1) return GetSumAbs();
  if (exponent == 2) return std::sqrt(SquaredLength());
  double sum = 0;
  for (const double x : *this) sum += std::pow(std::fabs(x), exponent);
  return std::pow(sum, 1 / exponent);
}

BVVector& BVVector::operator+=(double value) {
  if (value == 0) return *this;
  double* x = GetBuffer();
  for (i32 i = 0; i < dim_; ++i) x[i] += value;
  return *this;
}

BVVector& BVVector::operator-=(double value) {
  if (value == 0) return *this;
  double* x = GetBuffer();
  for (i32 i = 0; i < dim_; ++i) x[i] -= value;
  return *this;
}

BVVector& BVVector::operator*=(double factor) {
  if (factor == 1) return *this;
  double* x = GetBuffer();
  for (i32 i = 0; i < dim_; ++i) x[i] *= factor;
  return *this;
}

BVVector& BVVector::operator/=(double divisor) {
  // Checked before any element is touched, so a failed division leaves the vector as it was.
  if (divisor == 0) Raise(BVError::DivZero, __LINE__);
  if (divisor == 1) return *this;
  double* x = GetBuffer();
  for (i32 i = 0; i < dim_; ++i) x[i] /= divisor;
  return *this;
}

BVVector& BVVector::operator+=(const BVVector& other) {
  CheckDims(*this, other, __LINE__);
  double* x = GetBuffer();
  const double* y = other.GetData();
  for (i32 i = 0; i < dim_; ++i) x[i] += y[i];
  return *this;
}

BVVector& BVVector::operator-=(const BVVector& other) {
  CheckDims(*this, other, __LINE__);
  double* x = GetBuffer();
  const double* y = other.GetData();
  for (i32 i = 0; i < dim_; ++i) x[i] -= y[i];
  return *this;
}

BVVector BVVector::operator-() const {
  return Map(*this, [](double x) { return -x; });
}

void BVVector::Clip(double lowest, double highest, i32 first, i32 last) {
  if (!FindRange(&first, &last)) return;
  double* x = GetBuffer();
  for (i32 i = first; i <= last; ++i) {
    // A NaN fails both comparisons and passes through unchanged.
    if (x[i] < lowest) {
      x[i] = lowest;
    } else if (x[i] > highest) {
      x[i] = highest;
    }
  }
}

void BVVector::ClipVector(const BVVector& lowest, const BVVector& highest, i32 first, i32 last) {
  if (!FindRange(&first, &last)) return;
  double* x = GetBuffer();
  const double *low = lowest.GetData(), *high = highest.GetData();
  for (i32 i = first; i <= last; ++i) {
    // The bounds may be shorter than the vector; elements beyond their end have no limit on that
    // side. Where the two bounds cross, the upper one is applied last and wins.
    if (i < lowest.dim_ && x[i] < low[i]) x[i] = low[i];
    if (i < highest.dim_ && x[i] > high[i]) x[i] = high[i];
  }
}

void BVVector::Sort(i32 first, i32 last) {
  if (!FindRange(&first, &last)) return;
  double* x = GetBuffer();
  // NaNs go to the end: an order without a place for them would let the sort run astray.
  std::sort(x + first, x + last + 1,
            [](double a, double b) { return a < b || (a == a && b != b); });
}

// Reads the vector as a curve over 0 to 1 and interpolates between elements. With 5 elements,
// position 0.3 is place 1.2, so the result is 0.8 of element 1 and 0.2 of element 2.
double BVVector::GetAtPosition(double position) const {
  // An empty vector acts as the curve that returns its input, here as in FindPosition.
  if (dim_ <= 0) return position;
  const double* x = GetData();
  // Written as a negation so that a NaN also ends here and never reaches the conversion to an
  // integer.
  if (dim_ == 1 || !(position > 0)) return x[0];
  if (position >= 1) return x[dim_ - 1];
  const double place = (dim_ - 1) * position;
  const i32 index = static_cast<i32>(place);
  const double fraction = place - index;
  // Just below 1 the product may round up to the last element.
  if (index >= dim_ - 1) return x[dim_ - 1];
  return (1 - fraction) * x[index] + fraction * x[index + 1];
}

// The inverse of GetAtPosition, by bisection; the elements must rise or fall throughout. In (0,
// 10, 20, 30, 40) the value 25 lies between elements 2 and 3, which gives 0.625.
double BVVector::FindPosition(double value) const {
  if (dim_ <= 0) return value;
  const double* x = GetData();
  i32 low = 0, high = dim_ - 1;
  // The ends alone decide the direction. Values beyond them are held at 0 or 1.
  const bool rising = x[high] > x[low];
  if (rising ? value <= x[low] : value >= x[low]) return 0;
  if (rising ? value >= x[high] : value <= x[high]) return 1;
  while (low + 1 < high) {
    const i32 middle = low + (high - low) / 2;
    // For a rising vector x[low] <= value < x[high] holds throughout, for a falling one x[low] >
    // value >= x[high]. The two ends thus differ when the interpolation divides by their distance.
    if (rising ? x[middle] > value : value >= x[middle]) {
      high = middle;
    } else {
      low = middle;
    }
  }
  const double steps = dim_ - 1;
  return InterpolateLinear(x[low], low / steps, x[high], high / steps, value);
}

BVVector BVVector::Resample(i32 count) const {
  if (count == dim_) return *this;
  // A single element would make the step below a division by 0.
  if (count < 2) Raise(BVError::DimMismatch, __LINE__);
  BVVector result(count, type_);
  double* x = result.GetBuffer();
  // The positions run from 0 to 1 inclusive, so both ends are kept: (0, 10) in 3 elements is (0,
  // 5, 10). An empty vector yields the positions themselves.
  for (i32 i = 0; i < count; ++i) x[i] = GetAtPosition(i / (count - 1.0));
  return result;
}

void BVVector::ToUInt8(u8* values, const BVVector& lowest, const BVVector& highest) const {
  if (!values || lowest.dim_ != dim_ || highest.dim_ != dim_) Raise(BVError::ArgErr, __LINE__);
  const double *x = GetData(), *low = lowest.GetData(), *high = highest.GetData();
  // Each element is scaled between its own two bounds. `values` must have room for as many numbers
  // as the vector has.
  for (i32 i = 0; i < dim_; ++i) values[i] = DoubleToUInt8(x[i], low[i], high[i]);
}

void BVVector::FromUInt8(const u8* values, const BVVector& lowest, const BVVector& highest) {
  if (!values || lowest.dim_ != highest.dim_) Raise(BVError::ArgErr, __LINE__);
  // The bounds set the dimension, and `values` must hold that many numbers. Going back needs the
  // same bounds that were used to pack them.
  SetDim(lowest.dim_);
  double* x = GetBuffer();
  const double *low = lowest.GetData(), *high = highest.GetData();
  for (i32 i = 0; i < dim_; ++i) x[i] = UInt8ToDouble(values[i], low[i], high[i]);
}

void BVVector::ToUInt16(u16* values, const BVVector& lowest, const BVVector& highest) const {
  if (!values || lowest.dim_ != dim_ || highest.dim_ != dim_) Raise(BVError::ArgErr, __LINE__);
  const double *x = GetData(), *low = lowest.GetData(), *high = highest.GetData();
  for (i32 i = 0; i < dim_; ++i) values[i] = DoubleToUInt16(x[i], low[i], high[i]);
}

void BVVector::FromUInt16(const u16* values, const BVVector& lowest, const BVVector& highest) {
  if (!values || lowest.dim_ != highest.dim_) Raise(BVError::ArgErr, __LINE__);
  SetDim(lowest.dim_);
  double* x = GetBuffer();
  const double *low = lowest.GetData(), *high = highest.GetData();
  for (i32 i = 0; i < dim_; ++i) x[i] = UInt16ToDouble(values[i], low[i], high[i]);
}

BVVector operator+(const BVVector& a, const BVVector& b) {
  return Map(a, b, __LINE__, [](double x, double y) { return x + y; });
}

BVVector operator-(const BVVector& a, const BVVector& b) {
  return Map(a, b, __LINE__, [](double x, double y) { return x - y; });
}

BVVector operator*(const BVVector& a, double factor) {
  return factor == 1 ? a : Map(a, [=](double x) { return x * factor; });
}

BVVector operator*(double factor, const BVVector& a) {
  return a * factor;
}

BVVector operator/(const BVVector& a, double divisor) {
  if (divisor == 0) Raise(BVError::DivZero, __LINE__);
  // One division and then products, so the last digit can differ from what operator/= gives.
  return divisor == 1 ? a : a * (1 / divisor);
}

BVVector operator*(const BVMatrix& a, const BVVector& v) {
  const i32 rows = a.GetRows(), cols = a.GetCols();
  if (cols != v.GetDim()) Raise(BVError::DimMismatch, __LINE__);
  BVVector result(rows, a.GetType());
  double* y = result.GetBuffer();
  const double *row = a.GetData(), *x = v.GetData();
  for (i32 i = 0; i < rows; ++i, row += cols) {
    double sum = 0;
    for (i32 j = 0; j < cols; ++j) sum += row[j] * x[j];
    y[i] = sum;
  }
  return result;
}

BVVector operator*(const BVVector& v, const BVMatrix& a) {
  const i32 rows = a.GetRows(), cols = a.GetCols();
  if (rows != v.GetDim()) Raise(BVError::DimMismatch, __LINE__);
  BVVector result(cols, a.GetType());
  double* y = result.GetBuffer();
  const double *row = a.GetData(), *x = v.GetData();
  for (i32 i = 0; i < rows; ++i, row += cols) {
    // Adds each row, weighted by its element of v, to the result. This reads the matrix in memory
    // order and needs the result to start with zeros.
    for (i32 j = 0; j < cols; ++j) y[j] += x[i] * row[j];
  }
  return result;
}

BVVector Concat(const BVVector& a, const BVVector& b) {
  const i64 countA = a.end() - a.begin(), countB = b.end() - b.begin();
  BVVector result(a);
  // The sum is formed in 64 bits and checked when narrowed, so that it cannot wrap to a small or
  // negative dimension.
  result.SetDim(CheckedIntCast(countA + countB));
  std::copy(b.begin(), b.end(), result.GetBuffer() + countA);
  return result;
}

BVVector MultiplyElements(const BVVector& a, const BVVector& b) {
  return Map(a, b, __LINE__, [](double x, double y) { return x * y; });
}

BVVector Divide(const BVVector& a, const BVVector& b, bool throwOnZero) {
  return Map(a, b, __LINE__, [=](double x, double y) {
    if (y != 0) return x / y;
    if (throwOnZero) Raise(BVError::DivZero, __LINE__);
    // Without the error a zero divisor leaves the dividend as it is.
    return x;
  });
}

BVVector ElementMax(const BVVector& a, const BVVector& b) {
  // If either element is a NaN the comparison fails and b's element is taken, so the order of the
  // arguments matters then.
  return Map(a, b, __LINE__, [](double x, double y) { return x > y ? x : y; });
}

BVVector ElementMin(const BVVector& a, const BVVector& b) {
  return Map(a, b, __LINE__, [](double x, double y) { return x < y ? x : y; });
}

BVVector Cross(const BVVector& a, const BVVector& b) {
  if (a.GetDim() != 3 || b.GetDim() != 3) Raise(BVError::DimMismatch, __LINE__);
  const double *x = a.GetData(), *y = b.GetData();
  // The right-handed product: (1, 0, 0) and (0, 1, 0) give (0, 0, 1).
  return BVVector(3, a.GetType(), x[1] * y[2] - x[2] * y[1], x[2] * y[0] - x[0] * y[2],
                  x[0] * y[1] - x[1] * y[0]);
}

BVVector Pow(const BVVector& a, double exponent) {
  if (exponent == 1) return a;
  // Zero stays 0 here, while std::pow would give 1 for it.
  if (exponent == 0) return Map(a, [](double x) { return x == 0 ? 0.0 : 1.0; });
  if (exponent == 0.5) return Map(a, [](double x) { return std::sqrt(x); });
  if (exponent == 2) return Map(a, [](double x) { return x * x; });
  return Map(a, [=](double x) { return std::pow(x, exponent); });
}

BVVector SignedPow(const BVVector& a, double exponent) {
  if (exponent == 1) return a;
  return Map(a, [=](double x) {
    // Comes first so that a zero stays 0 for negative exponents as well, where a power would be
    // infinite.
    if (x == 0) return 0.0;
    // The sign survives the square: -3 becomes -9.
    if (exponent == 2) return std::fabs(x) * x;
    if (exponent == 0) return x > 0 ? 1.0 : -1.0;
    // The element is a double, so this is the overload for single numbers and no recursion.
    return SignedPow(x, exponent);
  });
}

double Dot(const BVVector& a, const BVVector& b) {
  return Sum(a, b, __LINE__, [](double x, double y) { return x * y; });
}

double SquaredDistance(const BVVector& a, const BVVector& b) {
  return Sum(a, b, __LINE__, [](double x, double y) { return (x - y) * (x - y); });
}

double Distance(const BVVector& a, const BVVector& b) {
  return std::sqrt(SquaredDistance(a, b));
}

double MaxDistance(const BVVector& a, const BVVector& b) {
  CheckDims(a, b, __LINE__);
  const double *x = a.GetData(), *y = b.GetData();
  double largest = 0;
  for (i32 i = 0, dim = a.GetDim(); i < dim; ++i) {
    const double distance = std::fabs(x[i] - y[i]);
    // Nothing compares greater than a NaN, so once it is stored no later number replaces it and
    // the caller gets to see it.
    if (distance > largest || distance != distance) largest = distance;  // a NaN stays
  }
  return largest;
}
