/*
 * Turns a host's table of colours into a matrix with one colour per column, and a matrix into such
 * a table. The way in calls the host once per column and copies the values, so the host's table is
 * not needed afterwards. The way out copies nothing: the matrix travels as the user pointer, and
 * the callback reads from it whenever it is asked.
 */
#include "api/DataSet.h"

#include "color/space/Colors.h"

namespace {

i32 MatrixDataSetCallback(i32 index, double* values, void* user) {
  const BVMatrix* matrix = static_cast<const BVMatrix*>(user);
  if (!matrix || index < 0 || index >= matrix->GetCols()) return BVError::ArgErr;
  for (i32 i = 0; i < matrix->GetRows(); ++i) values[i] = matrix->UncheckedGet(i, index);
  return 0;
}

}  // namespace

BVMatrix DataSetToMatrix(i64 count, const BVVectorDataSet* set) {
  if (!set || !set->callback || count < 1) return BVMatrix();
  // Columns are counted in 32 bits, so a larger count would be changed by the cast below.
  if (count > INT32_MAX) BVRaise(BVError::OutOfRange, "DataSet", __LINE__);
  const i32 channels = BVColors::GetChannelCount(set->colorType);
  if (channels > kMaxHostChannels) BVRaise(BVError::DimMismatch, "DataSet", __LINE__);
  BVMatrix colors(channels, static_cast<i32>(count), set->colorType);
  for (i32 i = 0; i < colors.GetCols(); ++i) {
    // Cleared for each colour, so that a channel the host leaves out becomes 0 and not the value
    // of the colour before.
    double values[kMaxHostChannels] = {};
    if (set->callback(i, values, set->user) != 0) {
      BVRaise(BVError::DimMismatch, "DataSet", __LINE__, "The host has no such sample");
    }
    for (i32 row = 0; row < channels; ++row) colors.UncheckedAt(row, i) = values[row];
  }
  return colors;
}

BVVectorDataSet MatrixToDataSet(const BVMatrix* matrix) {
  if (!matrix || matrix->GetCols() < 1) return {};
  // The user pointer has no const, but the callback only reads through it.
  return {matrix->GetType(), &MatrixDataSetCallback, const_cast<BVMatrix*>(matrix)};
}
