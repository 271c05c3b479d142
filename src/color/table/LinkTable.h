// The data of a link table: a grid of nodes over up to 16 input channels, with curves on the way in
// and out, all in 16 bits. Plain data that the pixel loops read; BVLinkGeneric fills and guards it.
//
// Nodes are numbered with the last input channel running fastest, and the outputs of one node lie
// side by side. Curves have 4096 entries: a value of 16 bits is looked up by its upper 12 bits.
#pragma once

#include "base/core/Array.h"

struct BVLinkTable {
  static constexpr i32 kMaxInputs = 16, kMaxOutputs = 36;
  static constexpr i32 kMinGridPoints = 2, kMaxGridPoints = 65;
  static constexpr i32 kCurveLength = 4096;
  // Samples behind the last node: loops read the outputs of a node several at a time.
  static constexpr i32 kPadding = 16;
  static constexpr i64 kMaxSamples = (1 << 30) - kPadding;

  // Sets the sizes and makes the arrays, with plain curves. Counts and grids out of range are error
  // 3, a table of more than 2 GB is error 4; then nothing has changed.
  void SetSizes(i32 inputCount, i32 outputCount, i64 points);
  // The samples of all nodes, or INT64_MAX when there are more than that.
  static i64 CountSamples(i32 inputs, i32 outputs, i64 points);
  // The value of 16 bits at which a grid index lies.
  static u16 GetCoordinate(i32 index, i32 points) {
    return index < points - 1 ? static_cast<u16>(index * 65536 / (points - 1)) : 65535;
  }
  static u16 GetCurveInput(i32 entry) {
    return static_cast<u16>(entry * 65535 / (kCurveLength - 1));
  }

  // Curves that are the identity need not be looked up: these are known to be. Documents may need
  // thousands of tables, of which few have other curves: all share these.
  enum PlainCurves : u32 { kInput8 = 1, kInput16 = 2, kOutput8 = 4, kOutput16 = 8 };
  void FindPlainCurves();  // after the curves have changed
  void ResetInputCurves();
  void ResetOutputCurves();

  i32 inputs = 0, outputs = 0, gridPoints = 0, nodeCount = 0;
  bool inputCurvesActive = false, outputCurvesActive = false;
  u32 plainCurves = 0;
  i32 strides[kMaxInputs] = {};            // how many nodes it is to the next index of each input
  BVArray<u16> inputCurves, outputCurves;  // one after the other
  // What 256 values of 8 bits enter the grid as, also without input curves: the codes of Lab and
  // XYZ in 8 bits are no fractions of those in 16.
  BVArray<u16> inputTables8;
  BVArray<u8> outputTables8;  // what a value of 16 bits leaves as in 8
  BVArray<u16> nodes;
};
