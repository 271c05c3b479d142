// Measured points: what stands between them, tables made of them, and the way back to a device
// value.
#include <benchmark/benchmark.h>
#include <cfloat>
#include <cmath>
#include <random>

#include "base/platform/Parallel.h"
#include "math/fit/InterpolationPointSet.h"
#include "math/fit/Minimize.h"
#include "math/grid/TrafoLutTrafo.h"

namespace {

// Makes up a press with four inks and 1600 measured patches, then times the search for neighbours,
// the interpolation between patches, the building of a table and the search back from a measured
// value to inks. Random numbers start from a fixed seed, so each benchmark that builds a Chart
// gets the same one. The number of worker threads is a setting outside the benchmarks: those that
// change it set it back to 0 at their end.
constexpr i32 kPatches = 1600;

// With steps, values lie on even levels: 10 steps give 0, 10 and so on up to 100. With 0 steps
// they are continuous and reach about 107.4, since the largest random number is divided by 4e7.
BVMatrix RandomColors(i32 count, i32 steps) {
  std::mt19937 random(1);
  BVMatrix colors(4, count);
  for (i32 i = 0; i < 4 * count; ++i) {
    colors.GetBuffer()[i] = steps ? random() % (steps + 1) * 100.0 / steps : random() / 4e7;
  }
  return colors;
}

// A made-up press.
struct Chart {
  Chart() : device(RandomColors(kPatches, 10)), measured(3, kPatches) {
    for (i32 i = 0; i < kPatches; ++i) {
      const BVVector x = device.GetColumn(i) / 100;
      // Black dims the three values together: the factor is 1 without black and 0.15 at full
      // black. Bare paper gives (95, 0, 0), full cyan alone (60, -36, -45).
      const double light = 1 - 0.85 * std::pow(x[3], 0.8);
      measured.SetColumn(i, BVVector::Of((95 - 35 * x[0] - 45 * x[1] - 7 * x[2]) * light,
                                         (72 * x[1] - 36 * x[0]) * light,
                                         (90 * x[2] - 45 * x[0] - 5 * x[1]) * light));
    }
  }
  BVMatrix device, measured;
};

void Points_Nearest(benchmark::State& state) {
  BVFindNextSectorPoints finder(0.1, 0, 0);
  finder.SetSrcPoints(Chart().device);
  const BVMatrix colors = RandomColors(1024, 0);
  i32 i = 0;
  for (auto _ : state) benchmark::DoNotOptimize(finder.Find(colors.GetColumn(i++ % 1024)));
}
BENCHMARK(Points_Nearest)->Unit(benchmark::kMicrosecond);

// The same choice, a vector for each point.
void Points_NearestPlain(benchmark::State& state) {
  const BVMatrix points = Chart().device, colors = RandomColors(1024, 0);
  i32 i = 0;
  for (auto _ : state) {
    const BVVector in = colors.GetColumn(i++ % 1024);
    i32 best[16];
    double distances[16];
    std::fill_n(distances, 16, DBL_MAX);
    for (i32 point = 0; point < kPatches; ++point) {
      const BVVector way = points.GetColumn(point) - in;
      const double distance = way.Length();
      // A bit in sector means that the point lies below the colour in that channel. A bit in open
      // means that it is nearer than 0.1 there, so that it counts for both sides.
      u32 sector = 0, open = 0;
      for (i32 channel = 0; channel < 4; ++channel) {
        if (way[channel] < 0) sector |= 1U << channel;
        if (std::fabs(way[channel]) < 0.1) open |= 1U << channel;
      }
      for (u32 k = 0; k < 16; ++k) {
        // Compares the sides in the channels that aren't open. For a way of (-5, 0.05, 3, 20),
        // sector is 1 and open is 2, so the point stands for k = 1 and k = 3. Of points equally
        // far, the first one stays.
        if ((k | open) == (sector | open) && distance < distances[k]) {
          distances[k] = distance;
          best[k] = point;
        }
      }
    }
    benchmark::DoNotOptimize(best);
  }
}
BENCHMARK(Points_NearestPlain)->Unit(benchmark::kMicrosecond);

// The argument is the number of threads.
void Points_Matrix(benchmark::State& state) {
  const Chart chart;
  const BVPtr<BVTrafo> set = NewPointSetInterpolation(chart.device, chart.measured);
  const BVMatrix colors = RandomColors(20000, 0);
  SetWorkerLimit(static_cast<i32>(state.range(0)));
  for (auto _ : state) benchmark::DoNotOptimize(set->ApplyMatrix(colors));
  // Otherwise the limit would hold for the benchmarks that run after this one.
  SetWorkerLimit(0);
}
BENCHMARK(Points_Matrix)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

void Points_Table(benchmark::State& state) {
  const Chart chart;
  SetWorkerLimit(static_cast<i32>(state.range(0)));
  for (auto _ : state) {
    BVTrafoLutTrafo table(BVHyperSquareWeights::kSimplexLinearFourth);
    table.BuildFromPoints(chart.device, chart.measured, 17, 0);
  }
  SetWorkerLimit(0);
}
BENCHMARK(Points_Table)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

// The device value for a colour, by each of the two searches.
template <class Search>
void Search_Device(benchmark::State& state) {
  struct : BVErrorFunc {
    double CalcError(BVVector& residuals, BVVector& x) override {
      // Clips the caller's own vector, so the search goes on from a value within 0 to 100.
      x.Clip(0, 100);
      residuals = table.Apply(x) - target;
      return residuals.Length();
    }
    BVTrafoLutTrafo table{BVHyperSquareWeights::kSimplexLinearFourth};
    BVVector target;
  } error;
  const Chart chart;
  error.table.BuildFromPoints(chart.device, chart.measured, 17, 0);
  // The targets come out of the table itself, so they are colours that it really gives.
  const BVMatrix colors = error.table.ApplyMatrix(RandomColors(1024, 0));
  i32 i = 0;
  for (auto _ : state) {
    error.target = colors.GetColumn(i++ % 1024);
    // Each search starts anew from the middle of the ink range, so no result helps the next one.
    BVVector x = BVVector::Of(50, 50, 50, 50);
    Search search;
    search.SetStartStep(25);
    search.SetPrecision(0.1);
    search.SetErrorLimit(0.1);
    benchmark::DoNotOptimize(search.Minimize(error, x));
  }
}
BENCHMARK(Search_Device<BVMinimizeHookeEx>)->Unit(benchmark::kMicrosecond);
BENCHMARK(Search_Device<BVMinimizeHookePlus>)->Unit(benchmark::kMicrosecond);

}  // namespace
