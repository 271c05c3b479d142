// A table that owns its samples, for tests and measurements.
#pragma once

#include <random>

#include "math/grid/LutTrafo.h"

// Fills the inherited table_ with repeatable random samples kept in samples_, and answers grid
// values straight from them. The constructor lays out the table and its buffer first, since
// SetNormalized needs both.
class TestTable : public BVLutTrafo {
 public:
  // Random samples of 1, 2 or 8 bytes.
  TestTable(u32 scheme, const BVArray<i32>& sizes, i32 channels, i32 width) : BVLutTrafo(scheme) {
    table_.SetGridSizes(sizes);
    table_.SetChannelCount(channels);
    table_.SetBytesPerSample(width);
    // Counted in bytes: 25 grid points with three channels of 2 bytes take 150.
    samples_.SetSize(static_cast<i32>(table_.GetGridPointCount()) * channels * width);
    table_.SetData(samples_.GetBuffer(), samples_.GetCount());
    std::mt19937 random(1);
    for (i32 i = 0; i < table_.GetGridPointCount(); ++i) {
      BVVector value(channels);
      // The generator ends at 4294967295, so values run from 0 to 1, both included.
      for (i32 c = 0; c < channels; ++c) value[c] = random() / 4294967295.0;
      table_.SetNormalized(i, value);
    }
  }
  TestTable(const TestTable&) = delete;
  TestTable& operator=(const TestTable&) = delete;

  i32 GetSrcDim() const override { return table_.GetInputChannelCount(); }
  i32 GetDstDim(i32) const override { return table_.GetChannelCount(); }
  u32 GetDstType(u32) const override { return 5; }
  BVVector GetGridValue(i32 point) override {
    BVVector value = table_.GetNormalized(point);
    value.SetType(5);
    return value;
  }
  void SetGridValue(i32 point, const BVVector& value) override {
    table_.SetNormalized(point, value);
  }
  bool HasPlainValues() const override { return isPlain; }

  // A test may clear this to have the table treated as one without plain values.
  bool isPlain = true;

 private:
  BVArray<u8> samples_;
};
