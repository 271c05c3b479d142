/*
 * Translates between positions, point numbers and bytes of a table, and spreads correction weights
 * over a grid. A point number is read like a number with mixed bases, one digit for each input
 * channel, with the last channel as the lowest digit. All access to samples goes through
 * GetSamplesAt, which compares the point with the grid and with the size of the table before it
 * forms a pointer. The layout is worked out anew on each call, so the setters may come in any
 * order.
 */
#include "math/grid/CLUT.h"

#include <algorithm>

#include "math/linear/Numeric.h"

namespace {

// Takes the line from the caller, so that the error names the place of the failed check and not
// this helper.
[[noreturn]] void RaiseIndex(i32 line) {
  BVRaise(BVError::IndexError, "BVCLUT", line);
}

// Tables in files need not be aligned.
template <class Sample>
void Normalize(const u8* from, double* values, i32 count) {
  for (i32 i = 0; i < count; ++i) {
    Sample sample;
    std::memcpy(&sample, from + sizeof(Sample) * static_cast<u32>(i), sizeof sample);
    // The cast of -1 gives the largest sample, 255 or 65535, so a full sample becomes exactly 1
    // and the byte 51 becomes 0.2.
    values[i] = sample / static_cast<double>(static_cast<Sample>(-1));
  }
}

template <class Sample>
void Denormalize(const double* values, u8* to, i32 count) {
  constexpr Sample kFull = static_cast<Sample>(-1);
  for (i32 i = 0; i < count; ++i) {
    const double value = values[i];
    // The negated comparison also sends NaN to 0. Both ends are settled before the cast, because
    // converting a double that does not fit the integer type is undefined.
    const Sample sample = !(value > 0) ? Sample{0}
                          : value >= 1 ? kFull
                                       : static_cast<Sample>(value * kFull);
    std::memcpy(to + sizeof(Sample) * static_cast<u32>(i), &sample, sizeof sample);
  }
}

}  // namespace

void BVCLUT::SetInputChannelCount(i32 count) {
  // The last size has to be read before SetSize changes the array. Going from sizes 3, 5 to four
  // channels gives 3, 5, 5, 5.
  const i32 old = gridSizes_.GetCount(), size = old ? gridSizes_.Last() : 2;
  gridSizes_.SetSize(count);
  for (i32 i = old; i < count; ++i) gridSizes_[i] = size;
}

void BVCLUT::SetGridSizes(i32 inputs, i32 size) {
  gridSizes_ = BVArray<i32>(inputs, size);
}

i64 BVCLUT::GetGridPointCount() const {
  if (gridSizes_.IsEmpty()) return 0;
  i64 count = 1;
  for (const i32 size : gridSizes_) {
    if (size < 1) return 0;
    // The loop goes on after an overflow, because a later channel of size 0 must still make the
    // result 0.
    if (__builtin_mul_overflow(count, size, &count)) count = INT64_MAX;
  }
  return count;
}

BVArray<i32> BVCLUT::GetGridPosition(i32 point) const {
  BVArray<i32> positions(gridSizes_.GetCount());
  // Takes the digits off from the back: with sizes 3, 5 the point 7 leaves 7 % 5 = 2 and then 7 /
  // 5 = 1, which is the position 1, 2.
  for (i32 i = gridSizes_.GetCount() - 1; i >= 0; --i) {
    const i32 size = gridSizes_[i];
    if (size < 1) RaiseIndex(__LINE__);
    positions[i] = point % size;
    point /= size;
  }
  return positions;
}

i32 BVCLUT::GetGridIndex(const BVArray<i32>& positions) const {
  i64 index = 0;
  for (i32 i = 0; i < gridSizes_.GetCount(); ++i) {
    // The reverse of GetGridPosition: 1, 2 with sizes 3, 5 gives 1 * 5 + 2 = 7. Checking at each
    // channel and not only at the end keeps the next product within 64 bits.
    index = CheckedIntCast(index * gridSizes_[i] + positions[i]);
  }
  return static_cast<i32>(index);
}

bool BVCLUT::IsValidPosition(const BVArray<i32>& positions) const {
  // The form with both ends also returns false when the number of positions differs from that of
  // the channels.
  return std::equal(positions.begin(), positions.end(), gridSizes_.begin(), gridSizes_.end(),
                    [](i32 position, i32 size) { return position >= 0 && position < size; });
}

i32 BVCLUT::GetCornerIndex(i32 corner, i32 base) const {
  const i32 inputs = gridSizes_.GetCount();
  i64 offset = 0;
  for (i32 i = 0; i < inputs; ++i) {
    // Each bit is a step of 0 or 1 in its channel. Corner 5, binary 101, with sizes 3, 3, 3 gives
    // (1 * 3 + 0) * 3 + 1 = 10, and this offset holds for every cell because point numbers add up
    // like positions.
    offset = CheckedIntCast(offset * gridSizes_[i] + (corner >> (inputs - 1 - i) & 1));
  }
  return CheckedIntCast(offset + base);
}

BVVector BVCLUT::GetGridCoordinates(const BVArray<i32>& positions) const {
  BVVector result(gridSizes_.GetCount());
  for (i32 i = 0; i < gridSizes_.GetCount(); ++i) {
    const i32 size = gridSizes_[i];
    // Position 2 of 5 lies at 2 / 4 = 0.5. A single grid point has no extent, and the division
    // would be by 0.
    result[i] = size > 1 ? positions[i] / (size - 1.0) : 0;
  }
  return result;
}

BVVector BVCLUT::GetPointCoordinates(i32 point) const {
  BVVector result(gridSizes_.GetCount());
  double* const places = result.GetBuffer();
  for (i32 i = gridSizes_.GetCount() - 1; i >= 0; --i) {
    const i32 size = gridSizes_.GetData()[i];
    if (size < 1) RaiseIndex(__LINE__);
    // Does the work of GetGridPosition and GetGridCoordinates in one pass, without an array for
    // the positions.
    places[i] = size > 1 ? point % size / (size - 1.0) : 0;
    point /= size;
  }
  return result;
}

u8* BVCLUT::GetSamplesAt(i32 point, i32 line) const {
  const i64 pointSize = i64{channelCount_} * bytesPerSample_;
  // The last byte of the point must lie within the table, not just its first. The 64-bit 1 keeps
  // the sum from overflowing at the largest i32.
  if (point < 0 || point >= GetGridPointCount() || (point + i64{1}) * pointSize > size_) {
    RaiseIndex(line);
  }
  return data_ + point * pointSize;
}

void BVCLUT::CheckWidth(i32 bytes, i32 line) const {
  if (bytesPerSample_ != bytes) BVRaise(BVError::ArgErr, "BVCLUT", line);
}

void BVCLUT::GetValues8(i32 point, BVArray<u8>& values) const {
  const u8* from = GetSamplesAt(point, __LINE__);
  CheckWidth(1, __LINE__);
  // The caller provides the room; the array is not enlarged, and elements behind the channel count
  // keep their values.
  if (values.GetCount() < channelCount_) RaiseIndex(__LINE__);
  std::copy_n(from, channelCount_, values.GetBuffer());
}

void BVCLUT::SetValues8(i32 point, const BVArray<u8>& values) {
  u8* to = GetSamplesAt(point, __LINE__);
  CheckWidth(1, __LINE__);
  if (values.GetCount() < channelCount_) RaiseIndex(__LINE__);
  std::copy_n(values.GetData(), channelCount_, to);
}

void BVCLUT::GetValues16(i32 point, BVArray<u16>& values) const {
  const u8* from = GetSamplesAt(point, __LINE__);
  CheckWidth(2, __LINE__);
  if (values.GetCount() < channelCount_) RaiseIndex(__LINE__);
  // Copies bytes, because a table from a file may begin at an odd address, where reading it as u16
  // would not be allowed.
  CopyBytes(values.GetBuffer(), from, 2 * channelCount_);
}

void BVCLUT::SetValues16(i32 point, const BVArray<u16>& values) {
  u8* to = GetSamplesAt(point, __LINE__);
  CheckWidth(2, __LINE__);
  if (values.GetCount() < channelCount_) RaiseIndex(__LINE__);
  CopyBytes(to, values.GetData(), 2 * channelCount_);
}

BVVector BVCLUT::GetNormalized(i32 point) const {
  const u8* from = GetSamplesAt(point, __LINE__);
  BVVector result(channelCount_);
  double* values = result.GetBuffer();
  if (bytesPerSample_ == 1) {
    Normalize<u8>(from, values, channelCount_);
  } else if (bytesPerSample_ == 2) {
    Normalize<u16>(from, values, channelCount_);
  } else if (bytesPerSample_ == 8) {
    // Doubles are not scaled or clipped, so values outside 0 to 1 pass through in both directions.
    CopyBytes(values, from, 8 * channelCount_);
  }
  return result;
}

void BVCLUT::SetNormalized(i32 point, const BVVector& values) {
  u8* to = GetSamplesAt(point, __LINE__);
  if (values.GetDim() < channelCount_) RaiseIndex(__LINE__);
  if (bytesPerSample_ == 1) {
    Denormalize<u8>(values.GetData(), to, channelCount_);
  } else if (bytesPerSample_ == 2) {
    Denormalize<u16>(values.GetData(), to, channelCount_);
  } else if (bytesPerSample_ == 8) {
    CopyBytes(to, values.GetData(), 8 * channelCount_);
  }
}

// For each ordered pair of weighted points a and b, the mirror image 2a - b joins the list if it
// lies in the grid. With share = wa * wa * wb, a gains share while b and the image lose half of it
// each, so the sum of the weights and their weighted mean place stay the same. Points of weight 0
// drop out, and an image that is already in the list appears a second time.
void ExtendGridCorrectionWeights(const BVArray<i32>& gridSizes, BVArray<i32>& indices,
                                 BVVector& weights) {
  const i32 inputs = gridSizes.GetCount(), givenCount = indices.GetCount();
  const i32* const sizes = gridSizes.GetData();
  // Each pair of points adds one at most.
  const i32 most = CheckedIntCast(i64{givenCount} * givenCount);
  BVArray<i32> allPoints, places;  // the places have a number for each input
  BVArray<double> allSums;
  // n points and at most n * (n - 1) images make n * n entries, so the raw pointers below stay
  // within the buffers and valid until the final SetSize.
  allPoints.SetSizeUninitialized(most);
  allSums.SetSizeUninitialized(most);
  places.SetSizeUninitialized(CheckedIntCast(i64{givenCount} * inputs));
  i32 *const points = allPoints.GetBuffer(), *place = places.GetBuffer();
  double* const sums = allSums.GetBuffer();
  i32 count = 0;
  for (i32 i = 0; i < givenCount; ++i) {
    if (weights.Get(i) == 0) continue;
    points[count] = indices.GetAt(i);
    sums[count++] = weights.Get(i);
    for (i32 rest = indices.GetAt(i), k = inputs - 1; k >= 0; --k) {
      if (sizes[k] < 1) RaiseIndex(__LINE__);
      place[k] = rest % sizes[k];
      rest /= sizes[k];
    }
    // Moves on only for points that are kept, so row i of the places belongs to points[i].
    place += inputs;
  }
  // Tests each channel by itself. The number of an image alone could fall within the grid although
  // its position has run over into the next row.
  const auto isInside = [&](const i32* a, const i32* b) {
    for (i32 i = 0; i < inputs; ++i) {
      const i32 mirrored = 2 * a[i] - b[i];
      if (mirrored < 0 || mirrored >= sizes[i]) return false;
    }
    return true;
  };
  // A copy of the weights as they came in: sums changes inside the loop, and the shares must not
  // depend on the order of the pairs.
  const BVVector given(count, 0, sums);
  i32 all = count;
  for (i32 a = 0; a < count; ++a) {
    for (i32 b = 0; b < count; ++b) {
      if (a == b || !isInside(places.GetData() + a * inputs, places.GetData() + b * inputs)) {
        continue;
      }
      const double share = given.GetData()[a] * given.GetData()[a] * given.GetData()[b];
      sums[a] += share;
      sums[b] -= 0.5 * share;
      // The numbers of points add up as their places do.
      points[all] = static_cast<i32>(i64{2} * points[a] - points[b]);
      sums[all++] = -0.5 * share;
    }
  }
  allPoints.SetSize(all);
  indices = allPoints;
  weights = BVVector(all, weights.GetType(), sums);
}
