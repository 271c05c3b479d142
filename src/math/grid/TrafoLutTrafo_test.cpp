/*
 * Checks the three modes, copying, resampling and fitting on small transforms with known formulas.
 * Curved counts its calls, which shows when a table asks for values and when it uses stored ones.
 * Chart supplies 400 points of a smooth function for the fitting tests, which look at the error,
 * the progress, equal results with one worker, and the undoing of a bad correction.
 */
#include "math/grid/TrafoLutTrafo.h"

#include <cmath>
#include <random>

#include "base/core/Error_test.h"
#include "base/core/Progress.h"
#include "base/platform/Parallel.h"
#include "math/linear/Statistics.h"

namespace {

// Its squares, product and root are not linear along the axes, so interpolated values differ from
// exact ones. The calls and the last input type are recorded for the tests.
class Curved : public BVTrafo {
 public:
  i32 GetSrcDim() const override { return 2; }
  i32 GetDstDim(i32) const override { return 3; }
  u32 GetSrcType() const override { return 1; }
  u32 GetDstType(u32) const override { return 2; }
  BVVector Apply(const BVVector& in) override {
    ++calls;
    lastType = in.GetType();
    return BVVector(3, 2, in[0] * in[0], in[0] * in[1], std::sqrt(in[1]));
  }
  i32 calls = 0;
  u32 lastType = 0;
};

TEST(TrafoLutTrafo, Modes) {
  const BVArray<i32> sizes(2, 5);
  const BVVector in(2, 1, 0.3, 0.6);
  BVVector results[3];
  for (const u32 mode : {0u, 1u, 2u}) {
    const BVPtr<Curved> trafo = BVNew<Curved>();
    BVTrafoLutTrafo table(0);
    table.SetTrafo(trafo, sizes, mode);
    results[mode] = table.Apply(in);
    const i32 first = trafo->calls;
    table.Apply(in);
    // Precomputing visits all 5 x 5 points. The other modes ask only for the 4 corners of the cell
    // around the input.
    EXPECT_EQ(first, mode == 1 ? 25 : 4) << mode;
    // The second Apply costs another 4 calls in the direct mode and none in the others.
    EXPECT_EQ(trafo->calls, mode == 2 ? 8 : first) << mode;
    EXPECT_EQ(trafo->lastType, 1u);
    // One reference is the test's own; the second is there only while the table keeps the
    // transform.
    EXPECT_EQ(trafo->GetRefCount(), mode == 1 ? 1u : 2u);
    EXPECT_EQ(results[mode].GetType(), 2u);
    EXPECT_EQ(results[mode], results[0]);
  }
  BVTrafoLutTrafo table(0);
  BVPtr<Curved> trafo = BVNew<Curved>();
  table.SetTrafo(trafo, sizes, 0);
  EXPECT_ERROR(3, table.SetTrafo(nullptr, sizes, 1));
  EXPECT_ERROR(3, table.SetTrafo(trafo, sizes, 3));
  EXPECT_ERROR(4, table.SetupTable(5, 3, 0, 0, BVArray<i32>(5, 65), 1));
  EXPECT_EQ(table.Apply(in), results[0]);  // none of these changed anything
  trafo = nullptr;
  table.SetTrafo(BVNew<Curved>(), sizes, 0);
  // SetupTable drops the transform just set, so a lazy table has nothing to ask and Apply must
  // fail.
  table.SetupTable(2, 3, 0, 0, sizes, 0);
  EXPECT_ERROR(20, table.Apply(in));
}

TEST(TrafoLutTrafo, CopiesHaveTheirOwnTable) {
  BVTrafoLutTrafo table(0);
  table.SetTrafo(BVNew<Curved>(), BVArray<i32>(2, 5), 1);
  BVTrafoLutTrafo copy(table);
  const BVVector before = table.GetGridValue(7);
  copy.SetGridValue(7, BVVector(3));
  EXPECT_EQ(table.GetGridValue(7), before);
  // Assignment is tested in the other direction: the table takes the changed value and must not
  // follow the copy afterwards.
  table = copy;
  copy.SetGridValue(7, before);
  EXPECT_EQ(table.GetGridValue(7), BVVector(3));
}

TEST(TrafoLutTrafo, Resample) {
  for (const u32 flags : {0u, 1u}) {
    BVTrafoLutTrafo table(0);
    // Five grid points from 0 to 4 lie at whole numbers, and nine lie half a unit apart, so the
    // input below falls on a new grid point.
    table.SetSrcRange(BVVector(2, 1, 0, 0), BVVector(2, 1, 4, 4));
    table.SetTrafo(BVNew<Curved>(), BVArray<i32>(2, 5), 0);
    BVTrafoLutTrafo other(table);
    // Only a few values are known by now, so Resample has to fetch the others from the transform.
    const BVVector value = table.GetGridValue(7), in(2, 1, 1.5, 2.5), between = table.Apply(in);
    table.Resample(BVArray<i32>(2, 9), flags);
    EXPECT_EQ(table.GetTable().GetGridPointCount(), 81);
    // Point 7 is row 1, column 2 of the 5 x 5 grid. With the spacing halved it becomes row 2,
    // column 4.
    EXPECT_LT(MaxDistance(table.GetGridValue(2 * 9 + 4), value), 1e-12);
    // Beyond the cell, the curve can be seen: 1.5 x 1.5 is 2.25, a straight line says 2.5.
    EXPECT_NEAR(table.Apply(in)[0], flags ? 2.25 : 2.5, flags ? 0.2 : 1e-12);
    EXPECT_EQ(other.Apply(in), between);  // though both share the object that weighs
  }
}

struct Chart {
  Chart() : src(3, 400, 1), dst(3, 400, 2) {
    std::mt19937 random(1);
    for (i32 i = 0; i < 400; ++i) {
      BVVector x(3);
      // The first eight columns are the corners of the cube, so the source range spans 0 to 100 on
      // each axis: i = 5, binary 101, gives 100, 0, 100. The others lie on multiples of 5.
      for (i32 c = 0; c < 3; ++c) x[c] = i < 8 ? (i >> c & 1) * 100 : random() % 21 * 5;
      src.SetColumn(i, x);
      dst.SetColumn(i, BVVector::Of(std::pow(x[0] / 100, 1.5) * 50 + x[1] * 0.3, x[1] * x[2] / 200,
                                    90 - x[2] * 0.8));
    }
  }
  double GetError(BVTrafo& trafo) const {
    return ColumnDistances(trafo.ApplyMatrix(src), dst).GetMean();
  }
  BVMatrix src, dst;
};

TEST(TrafoLutTrafo, FollowsMeasuredPoints) {
  const Chart chart;
  struct : BVProgress {
    void SetProgress(double fraction) override {
      // Progress may stand still but not go back, apart from rounding.
      EXPECT_GE(fraction, last - 1e-12);
      last = fraction;
    }
    double last = 0;
  } progress;
  BVTrafoLutTrafo table(2);
  table.BuildFromPoints(chart.src, chart.dst, 9, 0, &progress);
  EXPECT_EQ(progress.last, 1);
  EXPECT_EQ(table.GetTable().GetGridSize(2), 9);
  EXPECT_EQ(table.GetDstType(0), 2u);
  EXPECT_LT(chart.GetError(table), 0.05);

  SetWorkerLimit(1);
  BVTrafoLutTrafo alone(2);
  alone.BuildFromPoints(chart.src, chart.dst, 9, 0);
  SetWorkerLimit(0);
  const u64 size = static_cast<u64>(table.GetTable().GetDataSize());
  // Compared byte by byte, since dividing the work among threads must not change even the last
  // bit.
  EXPECT_EQ(std::memcmp(table.GetTable().GetData(), alone.GetTable().GetData(), size), 0);
}

// A correction that makes things worse leaves nothing behind, also not in derived classes.
TEST(TrafoLutTrafo, UndoesWhatDoesNotHelp) {
  // Each correction spoils one grid value. Restore brings state back but not passes, which
  // therefore counts the undone attempts too.
  class Clumsy : public BVTrafoLutTrafo {
   public:
    using BVTrafoLutTrafo::BVTrafoLutTrafo;
    void SetPoints(const BVMatrix&, const BVMatrix&, u32) override {
      ++passes;
      ++state;
      SetGridValue(0, BVVector(3, 0, 1e3));
    }
    i32 passes = 0, state = 0;

   protected:
    // Copying as the base class would lose state and make the cast in Restore invalid.
    BVPtr<BVTrafoLutTrafo> Copy() const override { return BVNew<Clumsy>(*this); }
    void Restore(const BVTrafoLutTrafo& copy) override {
      BVTrafoLutTrafo::Restore(copy);
      state = static_cast<const Clumsy&>(copy).state;
    }
  };
  const Chart chart;
  Clumsy table(2);
  table.SetSrcRangeFromPoints(chart.src);
  table.InitFromPoints(chart.src, chart.dst, 2);
  const BVMatrix before = table.ApplyMatrix(chart.src);
  // InitFromPoints has already tried a correction of its own, which must not be counted.
  table.passes = 0;
  table.FitToPoints(chart.src, chart.dst, 5, 1, 0);
  // Five were allowed, but the first failure ends the loop.
  EXPECT_EQ(table.passes, 1);
  EXPECT_EQ(table.state, 0);
  EXPECT_EQ(table.ApplyMatrix(chart.src), before);
}

}  // namespace
