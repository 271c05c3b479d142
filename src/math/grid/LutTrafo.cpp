/*
 * Interpolates colours in a table and moves its grid points towards measured colours. BVGridCells
 * finds the points and weights; the values are then summed by BVTableSums when the table is
 * complete and plain, otherwise by one GetGridValue for each point that counts. Corrections run
 * through the base class's loop; with a collecting flag AddToGridPoint just gathers them, and
 * ApplyCorrections moves the grid points at the end.
 */
#include "math/grid/LutTrafo.h"

#include "math/grid/GridCells.h"
#include "math/grid/TableSums.h"
#include "math/linear/Statistics.h"

namespace {

constexpr u32 kCollecting = BVHyperSquareTrafo::kCollect | BVHyperSquareTrafo::kCollectWeighted;

// Needed before a colour goes to BVGridCells, which gets a bare pointer and reads as many numbers
// as the table has channels.
void CheckDim(const BVVector& color, const BVGridCells& cells) {
  if (color.GetDim() != cells.GetDim()) BVRaise(BVError::IndexError, "BVInterpolation", __LINE__);
}

void CheckCount(const BVArray<i32>& points, const BVVector& weights) {
  if (points.GetCount() != weights.GetDim()) {
    BVRaise(BVError::IndexError, "BVInterpolation", __LINE__);
  }
}

}  // namespace

BVVector BVLutTrafo::Apply(const BVVector& in) {
  // Interpolate doesn't heed this flag; the points beyond the cell come in through GetWeights.
  if (!(weights_->GetMode() & BVHyperSquareWeights::kExtendedCorners)) return Interpolate(in);
  BVArray<i32> points;
  const BVVector weights = GetWeights(in, points);
  return SumGridValues(points, weights);
}

// The first point always counts, the others when their weight is not 0.
BVVector BVLutTrafo::SumValues(i32 count, const i32* points, const double* weights) {
  if (count < 1) return BVVector(GetDstDim(0), GetDstType(0));
  if (HasPlainValues()) {
    // A table that is cut off takes the slow way below, which fails just when a point that counts
    // is missing.
    if (const BVTableSums sums(table_); sums.IsComplete()) {
      BVVector result(table_.GetChannelCount(), GetDstType(0));
      sums.Sum(count, points, weights, result.GetBuffer());
      return result;
    }
  }
  BVVector result = weights[0] * GetGridValue(points[0]);
  for (i32 i = 1; i < count; ++i) {
    // Points of weight 0 must not be read, as they may lie outside the table: a channel with a
    // single point still gets a step to the next.
    if (weights[i] != 0) result += weights[i] * GetGridValue(points[i]);
  }
  return result;
}

BVVector BVLutTrafo::Interpolate(const BVVector& in) {
  BVGridCells cells(table_, weights_->GetScheme(), srcMin_, srcMax_);
  CheckDim(in, cells);
  const i32 count = cells.FindPoints(in.GetData());
  return SumValues(count, cells.GetPoints(), cells.GetWeights());
}

BVMatrix BVLutTrafo::ApplyColumns(const BVMatrix& in) {
  const i32 dim = in.GetRows(), count = in.GetCols(), channels = table_.GetChannelCount();
  const BVTableSums sums(table_);
  // Whatever the quick sum can't do goes the base class's way, colour dimensions that don't fit
  // included.
  if (count < 1 || dim < 1 || dim != table_.GetInputChannelCount() || !HasPlainValues() ||
      !sums.IsComplete() || weights_->GetMode() & BVHyperSquareWeights::kExtendedCorners) {
    return BVTrafo::ApplyColumns(in);
  }
  // One object for all columns, so that steps, checks and buffers are made once.
  BVGridCells cells(table_, weights_->GetScheme(), srcMin_, srcMax_);
  BVMatrix out(channels, count, GetDstType(0));
  BVVector color(dim), value(channels);
  const double* from = in.GetData();
  double *to = out.GetBuffer(), *x = color.GetBuffer(), *y = value.GetBuffer();
  for (i32 col = 0; col < count; ++col) {
    // The matrices lie row by row, a channel in each row. The index is 64 bits wide because the
    // product may not fit in 32.
    for (i32 i = 0; i < dim; ++i) x[i] = from[i64{i} * count + col];
    const i32 points = cells.FindPoints(x);
    sums.Sum(points, cells.GetPoints(), cells.GetWeights(), y);
    for (i32 i = 0; i < channels; ++i) to[i64{i} * count + col] = y[i];
  }
  return out;
}

BVPtr<BVTrafo> BVLutTrafo::CloneForThread() {
  return HasPlainValues() ? BVPtr<BVTrafo>(this, false) : BVTrafo::CloneForThread();
}

BVVector BVLutTrafo::GetSrcPoint(i32 corner, i32 base) {
  return GetGridPoint(table_.GetCornerIndex(corner, base));
}

BVVector BVLutTrafo::GetDstPoint(i32 corner, i32 base) {
  return GetGridValue(table_.GetCornerIndex(corner, base));
}

void BVLutTrafo::SetDstPoint(i32 corner, const BVVector& value, i32 base) {
  SetGridValue(table_.GetCornerIndex(corner, base), value);
}

// Answers a weight for each of the 2^n corners, zeros included, so that the place in the vector is
// the corner number that GetCornerIndex takes together with `base`. GetWeights below leaves the
// zeros out.
BVVector BVLutTrafo::CalcWeights(const BVVector& in, i32& base) {
  const BVGridCells cells(table_, weights_->GetScheme(), srcMin_, srcMax_);
  CheckDim(in, cells);
  BVVector fractions(in.GetDim());
  base = cells.FindCell(in.GetData(), fractions.GetBuffer());
  return weights_->Apply(fractions);
}

BVVector BVLutTrafo::GetWeights(const BVVector& in, BVArray<i32>& indices) {
  BVGridCells cells(table_, weights_->GetScheme(), srcMin_, srcMax_);
  CheckDim(in, cells);
  const i32 count = cells.FindPoints(in.GetData());
  BVVector weights(count);
  indices.RemoveAll();
  for (i32 i = 0; i < count; ++i) {
    if (cells.GetWeights()[i] == 0) continue;
    // The number of points kept so far is the place of the next weight, so the weight must be
    // written before Add raises it.
    weights[indices.GetCount()] = cells.GetWeights()[i];
    indices.Add(cells.GetPoints()[i]);
  }
  weights.SetDim(indices.GetCount());
  // Extending comes last: it works on the points that count and may change both lists.
  if (weights_->GetMode() & BVHyperSquareWeights::kExtendedCorners) {
    ExtendGridCorrectionWeights(table_.GetGridSizes(), indices, weights);
  }
  return weights;
}

void BVLutTrafo::ClearCollected() {
  collectedCount_ = 0;
  collectedWeights_ = BVVector();
  collectedDeltas_.Clear();
}

void BVLutTrafo::SetPoints(const BVMatrix& src, const BVMatrix& dst, u32 flags) {
  if (!(flags & kCollecting)) return BVHyperSquareTrafo::SetPoints(src, dst, flags);
  // Empties the sums before and after the pass, so that nothing gathered in one pass moves grid
  // points in another.
  struct Collecting {
    explicit Collecting(BVLutTrafo* t) : trafo(t) { trafo->ClearCollected(); }
    Collecting(const Collecting&) = delete;
    Collecting& operator=(const Collecting&) = delete;
    ~Collecting() { trafo->ClearCollected(); }  // also when a point fails
    BVLutTrafo* trafo;
  } collecting(this);
  BVHyperSquareTrafo::SetPoints(src, dst, flags);
  // Without columns flags_ is still that of an earlier call, but then nothing was collected and no
  // grid point moves.
  ApplyCorrections();
}

void BVLutTrafo::AddToGridPoint(i32 corner, double weight, const BVVector& delta, i32 base) {
  if (!(flags_ & kCollecting)) {
    return BVHyperSquareTrafo::AddToGridPoint(corner, weight, delta, base);
  }
  const i32 point = table_.GetCornerIndex(corner, base);
  // The first correction makes room for the whole table. After that just a point beyond the table
  // gets in here, and raises the error.
  if (collectedCount_ <= point) {
    const i64 count = table_.GetGridPointCount();
    if (point >= count) BVRaise(BVError::IndexError, "BVInterpolation", __LINE__);
    collectedCount_ = CheckedIntCast(count);
    collectedWeights_ = BVVector(collectedCount_);
    collectedDeltas_ = BVMatrix(delta.GetDim(), collectedCount_, delta.GetType());
  }
  // Without weighting each correction counts once, and the result is the plain mean.
  if (!(flags_ & kCollectWeighted)) weight = 1;
  for (i32 i = 0; i < delta.GetDim(); ++i) {
    collectedDeltas_.At(i, point) += weight * delta.UncheckedGet(i);
  }
  collectedWeights_[point] += weight;
}

void BVLutTrafo::ApplyCorrections() {
  if (!(flags_ & kCollecting)) return;
  const BVVector weights = collectedWeights_;
  for (i32 i = 0; i < collectedCount_; ++i) {
    const double weight = weights.UncheckedGet(i);
    // Grid points that no correction reached keep their values. If one is asked to move by 1.2
    // with weight 0.75 and by 1 with weight 0.5, it moves by (0.9 + 0.5) / 1.25 = 1.12.
    if (weight > 0) SetGridValue(i, GetGridValue(i) + collectedDeltas_.GetColumn(i) / weight);
  }
}

void BVLutTrafo::SetSrcRange(const BVVector& lowest, const BVVector& highest) {
  srcMin_ = lowest;
  srcMax_ = highest;
}

// Each row is a channel. One whose values are all equal gets a range of 0, and interpolating then
// raises DivZero.
void BVLutTrafo::SetSrcRangeFromPoints(const BVMatrix& points) {
  BVVector lowest = RowMinima(points), highest = RowMaxima(points);
  lowest.SetType(points.GetType());
  highest.SetType(points.GetType());
  SetSrcRange(lowest, highest);
}

BVVector BVLutTrafo::GetGridPoint(i32 point) {
  const BVVector place = table_.GetPointCoordinates(point);
  // The same condition as in BVGridCells: limits that don't fit the table are ignored, and places
  // run from 0 to 1.
  if (srcMin_.GetDim() != place.GetDim() || srcMax_.GetDim() != place.GetDim()) return place;
  return srcMin_ + MultiplyElements(place, srcMax_ - srcMin_);
}

void BVLutTrafo::SetGridValue(i32, const BVVector&) {
  BVRaise(BVError::UndefProc, "BVInterpolation", __LINE__);
}

BVVector BVLutTrafo::SumGridPoints(const BVArray<i32>& points, const BVVector& weights) {
  CheckCount(points, weights);
  if (points.IsEmpty()) return BVVector();
  BVVector result = weights.Get(0) * GetGridPoint(points[0]);
  for (i32 i = 1; i < points.GetCount(); ++i) {
    if (weights.Get(i) != 0) result += weights.Get(i) * GetGridPoint(points[i]);
  }
  return result;
}

BVVector BVLutTrafo::SumGridValues(const BVArray<i32>& points, const BVVector& weights) {
  CheckCount(points, weights);
  const i64 end = table_.GetGridPointCount();
  // The points come from the caller here, so they are checked before a value is read.
  for (const i32 point : points) {
    if (point < 0 || point >= end) BVRaise(BVError::IndexError, "BVInterpolation", __LINE__);
  }
  return SumValues(points.GetCount(), points.GetData(), weights.GetData());
}

// Compares exactly, without a tolerance. A table without grid points counts as the identity.
bool BVLutTrafo::IsIdentity() {
  const i64 count = table_.GetGridPointCount();
  for (i32 i = 0; i < count; ++i) {
    if (GetGridValue(i) != GetGridPoint(i)) return false;
  }
  return true;
}
