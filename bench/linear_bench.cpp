// Vectors and matrices.
#include <benchmark/benchmark.h>
#include <cfloat>
#include <random>
#include <vector>

#include "base/platform/Parallel.h"
#include "math/linear/Algebra.h"
#include "math/linear/PointSet.h"
#include "math/trafo/Trafo.h"

namespace {

// Times vector and matrix operations of the library, several of them beside plain code that gives
// the same result, so that one figure can be read against the other. Each benchmark makes its
// inputs before the timed loop. Random starts from the same seed at every call, so both members of
// a pair work on equal numbers. DoNotOptimize keeps the compiler from dropping a result that
// nobody reads.
BVMatrix Random(i32 rows, i32 cols) {
  std::mt19937 random(1);
  BVMatrix result(rows, cols);
  // The generator goes up to 4294967295, so the entries lie between 0 and about 1.07.
  for (i32 i = 0; i < rows * cols; ++i) result.GetBuffer()[i] = random() / 4e9;
  return result;
}

// a + (b - a) * t, as interpolation writes it.
void Vector_Blend(benchmark::State& state) {
  // The first entry gives 1 + (3 - 1) * 0.3 = 1.6.
  const BVVector a(static_cast<i32>(state.range(0)), 0, 1, 2, 3), b = a * 3.0;
  for (auto _ : state) benchmark::DoNotOptimize(a + (b - a) * 0.3);
}
BENCHMARK(Vector_Blend)->Arg(3)->Arg(8)->Arg(36);

// Each combine returns a new vector, so one blend makes three: with 1 and 3 they hold 2, then 0.6,
// then 1.6.
void Vector_BlendOfStdVectors(benchmark::State& state) {
  const std::vector<double> a(static_cast<u64>(state.range(0)), 1), b(a.size(), 3);
  // The length comes from x alone, so y must be at least as long.
  const auto combine = [](const auto& x, const auto& y, auto operation) {
    std::vector<double> result(x);
    for (u64 i = 0; i < result.size(); ++i) result[i] = operation(x[i], y[i]);
    return result;
  };
  for (auto _ : state) {
    const auto difference = combine(b, a, [](double x, double y) { return x - y; });
    const auto scaled = combine(difference, a, [](double x, double) { return x * 0.3; });
    benchmark::DoNotOptimize(combine(a, scaled, [](double x, double y) { return x + y; }));
  }
}
BENCHMARK(Vector_BlendOfStdVectors)->Arg(3)->Arg(8)->Arg(36);

void Vector_Copy(benchmark::State& state) {
  const BVVector a(static_cast<i32>(state.range(0)), 0, 1, 2, 3);
  for (auto _ : state) {
    BVVector copy = a;
    benchmark::DoNotOptimize(copy);
  }
}
BENCHMARK(Vector_Copy)->Arg(3)->Arg(8)->Arg(36);

// The normal equations of a fit: 35 terms over the patches of a chart.
void Matrix_NormalEquations(benchmark::State& state) {
  const BVMatrix a = Random(35, 1617);
  for (auto _ : state) benchmark::DoNotOptimize(Multiply(a, Transposed(a)));
}
BENCHMARK(Matrix_NormalEquations);

void Matrix_NormalEquationsPlain(benchmark::State& state) {
  const BVMatrix a = Random(35, 1617), b = Transposed(a);
  for (auto _ : state) {
    BVMatrix result(35, 35);
    for (i32 i = 0; i < 35; ++i) {
      for (i32 j = 0; j < 35; ++j) {
        double sum = 0;
        // b.Get(k, j) is a.Get(j, k), so this adds up the product of rows i and j of a.
        for (i32 k = 0; k < 1617; ++k) sum += b.Get(k, j) * a.Get(i, k);
        result.At(i, j) = sum;
      }
    }
    benchmark::DoNotOptimize(result);
  }
}
BENCHMARK(Matrix_NormalEquationsPlain);

void Matrix_PseudoInverse(benchmark::State& state) {
  const BVMatrix a = Random(1617, 35);
  for (auto _ : state) {
    benchmark::DoNotOptimize(PseudoInverse(a, static_cast<i32>(state.range(0)), 1e-6));
  }
}
BENCHMARK(Matrix_PseudoInverse)->Arg(kNormalEquations)->Arg(kSingularValues);

void PointSet_Nearest(benchmark::State& state) {
  const BVMatrix a = Random(3, 1617);
  const BVVector point = BVVector::Of(0.4, 0.5, 0.6);
  for (auto _ : state) benchmark::DoNotOptimize(FindNearestColumn(a, point));
}
BENCHMARK(PointSet_Nearest);

void PointSet_NearestPlain(benchmark::State& state) {
  const BVMatrix a = Random(3, 1617);
  const BVVector point = BVVector::Of(0.4, 0.5, 0.6);
  for (auto _ : state) {
    double best = DBL_MAX;
    i32 nearest = -1;
    for (i32 i = 0; i < a.GetCols(); ++i) {
      // Squares keep the order of distances, so no root is needed. Of equally near columns the
      // first wins, because the comparison below is strict.
      const double distance = SquaredDistance(a.GetColumn(i), point);
      if (distance < best) {
        best = distance;
        nearest = i;
      }
    }
    benchmark::DoNotOptimize(nearest);
  }
}
BENCHMARK(PointSet_NearestPlain);

// 100,000 colours through a transform of about a microsecond, on one core and on all.
void Trafo_Matrix(benchmark::State& state) {
  struct Powers : BVTrafo {
    BVVector Apply(const BVVector& in) override {
      BVVector out = in;
      for (i32 i = 0; i < 10; ++i) out = Pow(out, 1.01);
      return out;
    }
    // Apply uses nothing but its argument and locals, so all threads can share this one object.
    BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }
  } trafo;
  const BVMatrix in = Random(3, 100000);
  SetWorkerLimit(static_cast<i32>(state.range(0)));
  for (auto _ : state) benchmark::DoNotOptimize(trafo.ApplyMatrix(in));
  // Without this the limit would stay for whatever runs next in the process.
  SetWorkerLimit(0);
}
// The processor time of the main thread would leave out what the workers do, so real time counts.
BENCHMARK(Trafo_Matrix)->Arg(1)->Arg(8)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
