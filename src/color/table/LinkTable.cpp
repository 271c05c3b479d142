#include "color/table/LinkTable.h"

#include <algorithm>
#include <cstdint>
#include <mutex>
#include <utility>

namespace {

constexpr i32 kBytes = 256;

// Those of some channels, one after the other.
struct Identity {
  std::once_flag isMade;
  BVArray<u16> curves, inputTables8;
  BVArray<u8> outputTables8;
};

const Identity& GetIdentity(i32 channels) {
  constexpr i32 kLength = BVLinkTable::kCurveLength;
  static Identity* const known =
      new Identity[std::max(BVLinkTable::kMaxInputs, BVLinkTable::kMaxOutputs) + 1];
  Identity& identity = known[channels];
  std::call_once(identity.isMade, [&] {
    identity.curves.SetSize(channels * kLength);
    identity.outputTables8.SetSize(channels * kLength);
    identity.inputTables8.SetSize(channels * kBytes);
    u16 *curves = identity.curves.GetBuffer(), *inputTables8 = identity.inputTables8.GetBuffer();
    u8* const outputTables8 = identity.outputTables8.GetBuffer();
    for (i32 i = 0; i < channels * kLength; ++i) {
      curves[i] = BVLinkTable::GetCurveInput(i % kLength);
      outputTables8[i] = static_cast<u8>(i % kLength >> 4);
    }
    for (i32 i = 0; i < channels * kBytes; ++i)
      inputTables8[i] = static_cast<u16>(i % kBytes * 257);
  });
  return identity;
}

// Shares the plain curves where these are equal to them.
template <class T>
bool IsPlain(BVArray<T>& curves, const BVArray<T>& plain) {
  if (curves.GetData() == plain.GetData()) return true;
  if (!std::equal(curves.begin(), curves.end(), plain.begin(), plain.end())) return false;
  curves = plain;
  return true;
}

}  // namespace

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
  fresh.ResetInputCurves();
  fresh.ResetOutputCurves();
  // Nodes are written before they are read. Those that nobody needs never take memory.
  fresh.nodes.SetSizeUninitialized(static_cast<i32>(samples) + kPadding);
  std::fill_n(fresh.nodes.GetBuffer() + samples, i32{kPadding}, u16{0});
  *this = std::move(fresh);
}

void BVLinkTable::ResetInputCurves() {
  const Identity& plain = GetIdentity(inputs);
  inputCurves = plain.curves;
  inputTables8 = plain.inputTables8;
  plainCurves |= kInput8 | kInput16;
}

void BVLinkTable::ResetOutputCurves() {
  const Identity& plain = GetIdentity(outputs);
  outputCurves = plain.curves;
  outputTables8 = plain.outputTables8;
  plainCurves |= kOutput8 | kOutput16;
}

void BVLinkTable::FindPlainCurves() {
  const Identity &input = GetIdentity(inputs), &output = GetIdentity(outputs);
  const bool isPlain[] = {
      IsPlain(inputTables8, input.inputTables8), IsPlain(inputCurves, input.curves),
      IsPlain(outputTables8, output.outputTables8), IsPlain(outputCurves, output.curves)};
  plainCurves = 0;
  for (i32 i = 0; i < 4; ++i) plainCurves |= isPlain[i] ? 1u << i : 0;
}
