/*
 * Samples a colour conversion into curves and a grid of nodes, and runs pixels through them. Init
 * sets the sizes; Fill samples the curves and, unless the table works on demand, all nodes. A
 * table on demand keeps a flag for each node and a count of the filled ones, and conversions have
 * the nodes they lack computed under a lock before they interpolate. Values are written before
 * their flag, and the flag before the count, because other threads read them without that lock.
 */
#include "color/table/LinkGeneric.h"

#include <algorithm>
#include <utility>

#include "base/core/Progress.h"
#include "color/table/LinkLoops.h"
#include "math/grid/GridPoints.h"

namespace {

constexpr i32 kLength = BVLinkTable::kCurveLength;

// The places at which curves of 16 bits are sampled, the same for each of the channels.
BVArray<u16> MakeCurveInputs(i32 channels) {
  BVArray<u16> result(kLength * channels);
  u16* x = result.GetBuffer();
  for (i32 i = 0; i < kLength; ++i) {
    for (i32 c = 0; c < channels; ++c) *x++ = BVLinkTable::GetCurveInput(i);
  }
  return result;
}

// From colours side by side to one channel after the other.
template <class T>
void StoreByChannel(const BVArray<T>& colors, i32 channels, BVArray<T>& curves) {
  const i32 length = colors.GetCount() / channels;
  const T* x = colors.GetData();
  T* y = curves.GetBuffer();
  for (i32 i = 0; i < length; ++i) {
    // With 3 channels and 4 colours, channel 1 of colour 2 goes from index 7 to 1 * 4 + 2 = 6.
    for (i32 c = 0; c < channels; ++c) y[c * length + i] = *x++;
  }
}

// The place of a node in the grid, in 16 bits.
void GetCoordinates(const BVLinkTable& table, i32 node, u16* x) {
  for (i32 c = 0; c < table.inputs; ++c) {
    // With 17 grid points and a stride of 17, node 40 has the index 40 / 17 % 17 = 2.
    const i32 index = node / table.strides[c] % table.gridPoints;
    x[c] = BVLinkTable::GetCoordinate(index, table.gridPoints);
  }
}

constexpr i32 kPixelsPerReport = 65536;
constexpr i32 kQuickInputs = 4;  // with more, nodes of pixels are found only where they are used

}  // namespace

// Takes no lock, so nobody may use either object meanwhile; each of them keeps its own fillLock_.
void BVLinkGeneric::TakeFrom(BVLinkGeneric& other) noexcept {
  data_ = std::move(other.data_);
  filled_ = static_cast<BVArray<u8>&&>(other.filled_);
  filledCount_ = other.filledCount_;
}

void BVLinkGeneric::Init(i32 inputs, i32 outputs, i32 gridSize, u32 options) {
  data_.SetSizes(inputs, outputs, CalcGridPoints(inputs, gridSize));
  filled_.RemoveAll();
  // Without flags, a full count marks the table as complete from here on, even before Fill has
  // computed the nodes.
  filledCount_ = data_.nodeCount;
  if ((options & kFillMode) == kOnDemand) {
    filled_.SetSize(data_.nodeCount);
    filledCount_ = 0;
  }
}

void BVLinkGeneric::Fill(bool inputCurvesActive, bool outputCurvesActive, BVProgress* progress) {
  const i32 inputs = data_.inputs, outputs = data_.outputs;
  if (inputs < 1) BVRaise(BVError::ArgErr, "BVLinkGeneric", __LINE__);
  // Both flags are set before any table is sampled, because InputTable8Entry and OutputTable8Entry
  // read them.
  data_.inputCurvesActive = inputCurvesActive;
  data_.outputCurvesActive = outputCurvesActive;

  data_.ResetInputCurves();
  data_.ResetOutputCurves();
  if (inputCurvesActive) {
    BVArray<u16> values = MakeCurveInputs(inputs);
    InputCurveEntry(kLength, values.GetData(), values.GetBuffer());
    StoreByChannel(values, inputs, data_.inputCurves);
  }
  // Needed with and without input curves, since bytes reach 16 bits through these tables.
  FillInputTables8();
  if (outputCurvesActive) {
    // The places stay unchanged, because the curves and then the tables for 8 bits are both
    // sampled at them.
    const BVArray<u16> places = MakeCurveInputs(outputs);
    BVArray<u16> values = places;
    OutputCurveEntry(kLength, places.GetData(), values.GetBuffer());
    StoreByChannel(values, outputs, data_.outputCurves);
    BVArray<u8> bytes(kLength * outputs);
    OutputTable8Entry(kLength, places.GetData(), bytes.GetBuffer());
    StoreByChannel(bytes, outputs, data_.outputTables8);
  }
  data_.FindPlainCurves();

  if (filled_.IsEmpty()) {
    // Enough nodes at once to keep all cores busy.
    constexpr i32 kNodes = 1 << 17;
    // A grid of 33 points and 4 inputs has 1185921 nodes and takes ten blocks, the last one with
    // 6273 nodes.
    for (i32 node = 0; node < data_.nodeCount; node += kNodes) {
      const i32 count = std::min(kNodes, data_.nodeCount - node);
      BVSubProgress part(progress, static_cast<double>(node) / data_.nodeCount,
                         static_cast<double>(node + count) / data_.nodeCount);
      FillNodes(node, count, progress ? &part : nullptr);
    }
  }
  if (progress) progress->SetProgress(1);
}

void BVLinkGeneric::FillInputTables8() {
  constexpr i32 kValues = 256;
  const i32 inputs = data_.inputs;
  BVArray<u8> bytes(kValues * inputs);
  for (i32 i = 0; i < bytes.GetCount(); ++i) {
    // The bytes lie colour by colour: for 3 inputs 0, 0, 0, 1, 1, 1 and so on up to 255.
    bytes.GetBuffer()[i] = static_cast<u8>(i / inputs);
  }
  BVArray<u16> values(kValues * inputs);
  InputTable8Entry(kValues, bytes.GetData(), values.GetBuffer());
  StoreByChannel(values, inputs, data_.inputTables8);
}

// Samples the 8-bit input tables again if the input curves are not active; otherwise everything
// stays as Fill left it.
void BVLinkGeneric::RenewUnusedTables() {
  if (data_.inputCurvesActive) return;
  FillInputTables8();
  data_.FindPlainCurves();
}

void BVLinkGeneric::FillNodes(i32 first, i32 count, BVProgress* progress) {
  BVArray<u16> places(count * data_.inputs);
  u16* x = places.GetBuffer();
  for (i32 i = 0; i < count; ++i) GetCoordinates(data_, first + i, x + i * data_.inputs);
  // The offset is multiplied in 64 bits, as nodes times outputs can exceed 32.
  NodeValue(count, x, data_.nodes.GetBuffer() + i64{first} * data_.outputs, progress);
}

i32 BVLinkGeneric::GetFilledCount() const {
  // Pairs with the release in MarkFilled: a thread that reads the full count also sees the values
  // of the nodes counted.
  return __atomic_load_n(&filledCount_, __ATOMIC_ACQUIRE);
}

bool BVLinkGeneric::IsFilled(i32 node) const {
  return filled_.IsEmpty() ||
         __atomic_load_n(filled_.GetData() + node, __ATOMIC_ACQUIRE) & kNodeFilled;
}

// Tables on demand share their arrays with nobody, and must not move them: others read them.
u8* BVLinkGeneric::GetFlags() {
  return const_cast<u8*>(filled_.GetData());
}

// To be called only when the values of the node are in the table, since readers rely on the flag
// alone. A node already marked is not counted again; otherwise the count could be full while nodes
// are still missing.
void BVLinkGeneric::MarkFilled(i32 node) {
  if (IsFilled(node)) return;
  __atomic_or_fetch(GetFlags() + node, u8{kNodeFilled}, __ATOMIC_RELEASE);
  __atomic_add_fetch(&filledCount_, 1, __ATOMIC_RELEASE);
}

// Sorts the list of the caller and shortens it to the nodes that are really computed: of 7, 3, 7,
// 5 with node 5 already filled, 3 and 7 are left.
void BVLinkGeneric::FillMissing(BVArray<i32>& nodes) {
  if (nodes.IsEmpty()) return;
  std::sort(nodes.GetBuffer(), nodes.GetBuffer() + nodes.GetCount());
  // Transforms may keep a state between two colours: one caller at a time.
  const std::lock_guard lock(fillLock_);
  i32 count = 0;
  // Sorting has put duplicates side by side, so a look at the last node finds them. The flags are
  // asked again under the lock, since another thread may have filled a node after the list was
  // made. Writing in place works because count never passes i.
  for (i32 i = 0, last = -1; i < nodes.GetCount(); ++i) {
    const i32 node = nodes.GetAt(i);
    if (node != last && !IsFilled(node)) nodes.GetBuffer()[count++] = node;
    last = node;
  }
  if (count == 0) return;
  BVArray<u16> places, values;
  places.SetSizeUninitialized(count * data_.inputs);
  values.SetSizeUninitialized(count * data_.outputs);
  for (i32 i = 0; i < count; ++i) {
    GetCoordinates(data_, nodes.GetAt(i), places.GetBuffer() + i * data_.inputs);
  }
  // The values go to an array of their own first, so an error here leaves no node marked.
  NodeValue(count, places.GetData(), values.GetBuffer(), nullptr);
  u16* const table = const_cast<u16*>(data_.nodes.GetData());  // as in GetFlags
  for (i32 i = 0; i < count; ++i) {
    const i32 node = nodes.GetAt(i);
    std::copy_n(values.GetData() + i * data_.outputs, data_.outputs,
                table + i64{node} * data_.outputs);
    MarkFilled(node);
  }
}

void BVLinkGeneric::FillWordCLut() {
  constexpr i32 kNodes = 1 << 14;
  BVArray<i32> missing;
  for (i32 node = 0; node < data_.nodeCount && !IsComplete(); ++node) {
    if (!IsFilled(node)) missing.Add(node);
    // Nodes are computed when 16384 have gathered or the last node is reached; without the second
    // condition a smaller rest would stay empty.
    if (missing.GetCount() < kNodes && node + 1 < data_.nodeCount) continue;
    FillMissing(missing);
    missing.RemoveAll();
  }
}

void BVLinkGeneric::CopyFrom(BVLinkGeneric& other) {
  if (&other == this) return;
  // Keeps FillMissing of the other table from running between the copies, so that nodes, flags and
  // count belong together.
  const std::lock_guard lock(other.fillLock_);
  data_ = other.data_;
  filled_ = other.filled_;
  filledCount_ = other.filledCount_;
  if (IsComplete()) {
    filled_.RemoveAll();
  } else {
    // FillMissing writes into these arrays without making them unique first. If they stayed
    // shared, one table would write its nodes into the other.
    data_.nodes.MakeUnique();
    filled_.MakeUnique();
  }
}

void BVLinkGeneric::CopyResampled(BVLinkGeneric& other, i32 gridPoints) {
  if (gridPoints == other.GetGridPoints()) return CopyFrom(other);
  // Every new node is interpolated from old ones, so none of those may be missing.
  other.FillWordCLut();
  // Only the grid changes; the curves go along.
  BVLinkTable grid = other.data_, result;
  // Nodes stand behind the input curves and before the output curves. With the curves left on,
  // they would be applied here and once more in later conversions.
  grid.inputCurvesActive = grid.outputCurvesActive = false;
  result.SetSizes(grid.inputs, grid.outputs, gridPoints);
  result.plainCurves = grid.plainCurves;
  result.inputCurvesActive = other.data_.inputCurvesActive;
  result.outputCurvesActive = other.data_.outputCurvesActive;
  result.inputCurves = grid.inputCurves;
  result.inputTables8 = grid.inputTables8;
  result.outputCurves = grid.outputCurves;
  result.outputTables8 = grid.outputTables8;
  u16 x[BVLinkTable::kMaxInputs];
  const u16* src[BVLinkTable::kMaxInputs];
  u16* dst[BVLinkTable::kMaxOutputs];
  // A run of one pixel never moves on, so steps of 0 are enough.
  const i32 steps[BVLinkTable::kMaxOutputs] = {};
  u16* values = result.nodes.GetBuffer();
  for (i32 c = 0; c < result.inputs; ++c) src[c] = x + c;
  for (i32 node = 0; node < result.nodeCount; ++node) {
    GetCoordinates(result, node, x);
    for (i32 c = 0; c < result.outputs; ++c) dst[c] = values++;
    ConvertPixels(grid, BVPixelRun<u16, u16>{1, src, dst, steps, steps});
  }
  // The result was built apart and replaces the table only now, so other may be this object.
  data_ = std::move(result);
  filled_.RemoveAll();
  filledCount_ = data_.nodeCount;
}

template <class In, class Out>
void BVLinkGeneric::Convert(i32 count, const In* const* src, Out* const* dst, const i32* srcSteps,
                            const i32* dstSteps, BVProgress* progress) {
  if (data_.inputs < 1) BVRaise(BVError::PtrInvalid, "BVLinkGeneric", __LINE__);
  const In* from[BVLinkTable::kMaxInputs];
  Out* to[BVLinkTable::kMaxOutputs];
  std::copy_n(src, data_.inputs, from);
  std::copy_n(dst, data_.outputs, to);
  for (i32 done = 0; done < count;) {
    // Asked again for each block: once the last node is filled, the remaining pixels take the
    // short way.
    const bool isOnDemand = !IsComplete();
    const i32 size =
        progress || isOnDemand ? std::min(count - done, kPixelsPerReport) : count - done;
    BVPixelRun<In, Out> run = {size, from, to, srcSteps, dstSteps};
    // With more than 4 inputs, pixels are first tried with the nodes at hand. The count returned
    // may be smaller than the block, and the loop then goes on behind the pixels done. A count of
    // 0 leads to the search for missing nodes over the whole block, so each round makes progress.
    run.count =
        isOnDemand && data_.inputs > kQuickInputs ? ConvertFilledPixels(data_, run, GetFlags()) : 0;
    if (run.count == 0) {
      run.count = size;
      if (isOnDemand) {
        BVArray<i32> missing;
        FindMissingNodes(data_, run, GetFlags(), missing);
        FillMissing(missing);
      }
      ConvertPixels(data_, run);
    }
    done += run.count;
    if (progress && size == kPixelsPerReport) {
      // Only full blocks report, so count is at least 65536 and the divisor is not 0. The last
      // pixel gives exactly 1.
      progress->SetProgress((done - 1.0) / (count - 1.0));
    }
    // Steps may differ from channel to channel, so each pointer moves by its own, in 64 bits.
    for (i32 c = 0; c < data_.inputs; ++c) from[c] += i64{run.count} * srcSteps[c];
    for (i32 c = 0; c < data_.outputs; ++c) to[c] += i64{run.count} * dstSteps[c];
  }
}

void BVLinkGeneric::Convert16To16(i32 count, const u16* const* src, u16* const* dst,
                                  const i32* srcSteps, const i32* dstSteps, BVProgress* progress) {
  Convert(count, src, dst, srcSteps, dstSteps, progress);
}

void BVLinkGeneric::Convert8To8(i32 count, const u8* const* src, u8* const* dst,
                                const i32* srcSteps, const i32* dstSteps, BVProgress* progress) {
  Convert(count, src, dst, srcSteps, dstSteps, progress);
}

void BVLinkGeneric::Convert8To16(i32 count, const u8* const* src, u16* const* dst,
                                 const i32* srcSteps, const i32* dstSteps, BVProgress* progress) {
  Convert(count, src, dst, srcSteps, dstSteps, progress);
}

void BVLinkGeneric::Evaluate16(const u16* in, u16* out) {
  const u16* src[BVLinkTable::kMaxInputs];
  u16* dst[BVLinkTable::kMaxOutputs];
  for (i32 c = 0; c < data_.inputs; ++c) src[c] = in + c;
  for (i32 c = 0; c < data_.outputs; ++c) dst[c] = out + c;
  static constexpr i32 kSteps[BVLinkTable::kMaxOutputs] = {};
  // Searches ask for single colours, millions of them.
  if (data_.inputs > 0 && IsComplete()) {
    // A table without inputs does not get here; it goes on to Convert, which raises the error.
    return ConvertPixels(data_, BVPixelRun<u16, u16>{1, src, dst, kSteps, kSteps});
  }
  Convert16To16(1, src, dst, kSteps, kSteps);
}

void BVLinkGeneric::GetNode(i32 node, u16* out) {
  if (node < 0 || node >= data_.nodeCount) BVRaise(BVError::IndexError, "BVLinkGeneric", __LINE__);
  if (!IsFilled(node)) {
    // A single node takes the same way as those of pixels, with the lock and the second look at
    // its flag.
    BVArray<i32> missing = {node};
    FillMissing(missing);
  }
  std::copy_n(data_.nodes.GetData() + i64{node} * data_.outputs, data_.outputs, out);
}

void BVLinkGeneric::SetNode(i32 node, const u16* in) {
  if (node < 0 || node >= data_.nodeCount) BVRaise(BVError::IndexError, "BVLinkGeneric", __LINE__);
  std::copy_n(in, data_.outputs, data_.nodes.GetBuffer() + i64{node} * data_.outputs);
  // Marked after the copy, so that the flag never comes before the values.
  MarkFilled(node);
}

// Copies the values as they are. Fill and InputTable8Entry pass the same buffer as in and out, so
// a curve has to work in place.
void BVLinkGeneric::InputCurveEntry(i32 count, const u16* in, u16* out) {
  std::copy_n(in, i64{count} * data_.inputs, out);
}

void BVLinkGeneric::InputTable8Entry(i32 count, const u8* in, u16* out) {
  // The factor 257 maps the ends exactly: 0 stays 0 and 255 becomes 65535. The curve, if active,
  // then works on the 16-bit values.
  for (i64 i = 0; i < i64{count} * data_.inputs; ++i) out[i] = static_cast<u16>(in[i] * 257);
  if (data_.inputCurvesActive) InputCurveEntry(count, out, out);
}

void BVLinkGeneric::NodeValue(i32 count, const u16* in, u16* out, BVProgress*) {
  for (i32 i = 0; i < count; ++i, in += data_.inputs) {
    // Outputs repeat the inputs, and those beyond the inputs are 0: with 3 inputs and 4 outputs,
    // the fourth is 0.
    for (i32 c = 0; c < data_.outputs; ++c) *out++ = c < data_.inputs ? in[c] : 0;
  }
}

void BVLinkGeneric::OutputCurveEntry(i32 count, const u16* in, u16* out) {
  std::copy_n(in, i64{count} * data_.outputs, out);
}

void BVLinkGeneric::OutputTable8Entry(i32 count, const u16* in, u8* out) {
  BVArray<u16> values(count * data_.outputs);
  if (data_.outputCurvesActive) {
    OutputCurveEntry(count, in, values.GetBuffer());
    in = values.GetData();
  }
  // Dropping the low byte undoes the factor 257 of the input side: 128 * 257 = 32896 gives 128
  // again.
  for (i64 i = 0; i < values.GetCount(); ++i) out[i] = static_cast<u8>(in[i] >> 8);
}
