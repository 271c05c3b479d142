// Colour tables.
#include <benchmark/benchmark.h>
#include <span>

#include "base/platform/Parallel.h"
#include "math/grid/LutTrafo_test.h"

namespace {

// Random colours through a CMYK table of 17 points with three channels, one at a time. The argument
// is the width of a sample.
BVArray<BVVector> MakeColors() {
  std::mt19937 random(1);
  BVArray<BVVector> colors(4096);
  for (BVVector& color : std::span(colors.GetBuffer(), 4096)) {
    color = BVVector::Of(random() / 4e9, random() / 4e9, random() / 4e9, random() / 4e9);
  }
  return colors;
}

void Table_CMYK(benchmark::State& state) {
  TestTable table(2, BVArray<i32>(4, 17), 3, static_cast<i32>(state.range(0)));
  const BVArray<BVVector> colors = MakeColors();
  u32 i = 0;
  for (auto _ : state) benchmark::DoNotOptimize(table.Apply(colors.GetData()[i++ % 4096]));
}
BENCHMARK(Table_CMYK)->Arg(1)->Arg(2)->Arg(8);

// The same sum, with a weight and a call for each corner of the cell.
void Table_CMYKPlain(benchmark::State& state) {
  TestTable table(2, BVArray<i32>(4, 17), 3, static_cast<i32>(state.range(0)));
  const BVArray<BVVector> colors = MakeColors();
  u32 i = 0;
  for (auto _ : state) {
    benchmark::DoNotOptimize(
        table.BVWeightInterpolation::Interpolate(colors.GetData()[i++ % 4096]));
  }
}
BENCHMARK(Table_CMYKPlain)->Arg(1)->Arg(2)->Arg(8);

void Table_Lab(benchmark::State& state) {
  TestTable table(static_cast<u32>(state.range(0)), BVArray<i32>(3, 33), 4, 2);
  BVArray<BVVector> colors = MakeColors();
  for (BVVector& color : std::span(colors.GetBuffer(), 4096)) color.SetDim(3);
  u32 i = 0;
  for (auto _ : state) benchmark::DoNotOptimize(table.Apply(colors.GetData()[i++ % 4096]));
}
BENCHMARK(Table_Lab)->Arg(0)->Arg(1);

// A million colours, on one core and on all.
void Table_Matrix(benchmark::State& state) {
  TestTable table(2, BVArray<i32>(4, 17), 3, 2);
  BVMatrix colors(4, 1000000);
  std::mt19937 random(1);
  for (i32 i = 0; i < 4000000; ++i) colors.GetBuffer()[i] = random() / 4294967296.0;
  SetWorkerLimit(static_cast<i32>(state.range(0)));
  for (auto _ : state) benchmark::DoNotOptimize(table.ApplyMatrix(colors));
  SetWorkerLimit(0);
}
BENCHMARK(Table_Matrix)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
