#include "color/table/LinkTable.h"

#include <algorithm>
#include <cstdint>
#include <map>

#include "base/core/Mutex.h"

i64 BVLinkTable::CountSamples(i32 inputs, i32 outputs, i64 points) {
  i64 samples = outputs;
  for (i32 i = 0; i < inputs; ++i) {
    if (__builtin_mul_overflow(samples, points, &samples)) return INT64_MAX;
  }
  return samples;
}

void BVLinkTable::SetSizes(i32 inputCount, i32 outputCount, i64 points) {
  if (inputCount < 1 || inputCount > kMaxInputs || outputCount < 1 || outputCount > kMaxOutputs ||
      points < kMinGridPoints || points > kMaxGridPoints) {
    BVRaise(BVError::ArgErr, "BVLinkGeneric", __LINE__);
  }
  const i64 samples = CountSamples(inputCount, outputCount, points);
  if (samples > kMaxSamples) BVRaise(BVError::MemFullErr, "BVLinkGeneric", __LINE__);

  BVLinkTable fresh;
  fresh.inputs = inputCount;
  fresh.outputs = outputCount;
  fresh.gridPoints = static_cast<i32>(points);
  fresh.nodeCount = static_cast<i32>(samples / outputCount);
  for (i32 i = inputCount - 1, stride = 1; i >= 0; --i, stride *= fresh.gridPoints) {
    fresh.strides[i] = stride;
  }
  fresh.inputCurves.SetSize(inputCount * kCurveLength);
  fresh.outputCurves.SetSize(outputCount * kCurveLength);
  fresh.inputTables8.SetSize(inputCount * 256);
  fresh.outputTables8.SetSize(outputCount * kCurveLength);
  // Nodes are written before they are read. Those that nobody needs never take memory.
  fresh.nodes.SetSizeUninitialized(static_cast<i32>(samples) + kPadding);
  std::fill_n(fresh.nodes.GetBuffer() + samples, i32{kPadding}, u16{0});
  *this = static_cast<BVLinkTable&&>(fresh);
}

namespace {

template <class T, class Identity>
bool IsPlain(const BVArray<T>& curves, i32 length, Identity identity) {
  for (i32 i = 0; i < curves.GetCount(); ++i) {
    if (curves.GetData()[i] != identity(i % length)) return false;
  }
  return true;
}

// Documents may need thousands of tables, of which few have curves: all others share theirs.
template <class T>
void Share(BVArray<T>& curves) {
  struct Known {
    BVMutex mutex;
    std::map<i32, BVArray<T>> curves BV_GUARDED_BY(mutex);  // by their number of entries
  };
  static Known* const known = new Known;
  const BVLock lock(known->mutex);
  curves = known->curves.try_emplace(curves.GetCount(), curves).first->second;
}

}  // namespace

void BVLinkTable::FindPlainCurves() {
  const bool isPlain[] = {IsPlain(inputTables8, 256, [](i32 i) { return i * 257; }),
                          IsPlain(inputCurves, kCurveLength, GetCurveInput),
                          IsPlain(outputTables8, kCurveLength, [](i32 i) { return i >> 4; }),
                          IsPlain(outputCurves, kCurveLength, GetCurveInput)};
  plainCurves = 0;
  for (i32 i = 0; i < 4; ++i) plainCurves |= isPlain[i] ? 1u << i : 0;
  if (plainCurves & kInput16) Share(inputCurves);
  if (plainCurves & kOutput16) Share(outputCurves);
  if (plainCurves & kOutput8) Share(outputTables8);
}
