/*
 * Tests point sets on an invented printer whose formula is known, so the error can be measured at
 * colours that are not on the chart. A regular chart supplies the points, and random colours test
 * what lies between them. The plain set is tested first, then the one that corrects a rougher
 * transform.
 */
#include "math/fit/InterpolationPointSet.h"

#include <cmath>
#include <random>

#include "base/core/Error_test.h"
#include "base/platform/Parallel.h"
#include "math/linear/Statistics.h"

namespace {

// A made-up printer: three inks that darken each other.
class Printer : public BVTrafo {
 public:
  // The products make the result differ from a sum of single inks: full c and m give 95 - 40 - 45
  // + 10 = 20 in the first value, where 10 would follow without the product.
  BVVector Apply(const BVVector& in) override {
    const double c = in[0] / 100, m = in[1] / 100, y = in[2] / 100;
    return BVVector(3, 7, 95 - 40 * c - 45 * m - 8 * y + 10 * c * m, 70 * m - 35 * c + 20 * c * m,
                    85 * y - 50 * c - 10 * m + 15 * m * y);
  }
};

BVMatrix MakeChart() {  // 5 steps of each ink
  BVMatrix chart(3, 125, 3);
  for (i32 i = 0; i < 125; ++i) {
    // Integer division makes the steps, with the last ink running fastest: column 37 is (25, 50,
    // 50).
    chart.At(0, i) = i / 25 * 25;
    chart.At(1, i) = i / 5 % 5 * 25;
    chart.At(2, i) = i % 5 * 25;
  }
  return chart;
}

BVMatrix MakeColors(i32 count) {
  std::mt19937 random(1);
  BVMatrix colors(3, count, 3);
  // The generator gives 32 bits, so dividing by 2 to the power of 32 keeps the values from 0 to
  // just below 100. The fixed seed makes the error limits of the tests repeatable.
  for (i32 i = 0; i < 3 * count; ++i) colors.GetBuffer()[i] = random() / 4294967296.0 * 100;
  return colors;
}

double GetWorst(BVTrafo& trafo, const BVMatrix& colors) {
  return ColumnDistances(trafo.ApplyMatrix(colors), Printer().ApplyMatrix(colors)).GetMax();
}

TEST(InterpolationPointSet, FollowsThePoints) {
  const BVMatrix chart = MakeChart(), colors = MakeColors(2000);
  const BVPtr<BVInterpolationPointSet> set =
      NewPointSetInterpolation(chart, Printer().ApplyMatrix(chart));
  EXPECT_EQ(set->GetSrcDim(), 3);
  EXPECT_EQ(set->GetDstType(0), 7u);
  // Exactly 0 is expected: at a chart point its own value must come out unchanged.
  EXPECT_EQ(GetWorst(*set, chart), 0);
  EXPECT_LT(GetWorst(*set, colors), 2.5);  // the inks' products between two steps

  const BVMatrix manyThreads = set->ApplyMatrix(colors);
  // One worker must give the same bits as many. The limit outlasts the call, so it is set back to
  // 0 before the test goes on.
  SetWorkerLimit(1);
  EXPECT_EQ(set->ApplyMatrix(colors), manyThreads);
  SetWorkerLimit(0);
  EXPECT_ERROR(3, BVInterpolationPointSet(nullptr, nullptr));
  EXPECT_ERROR(23, set->Apply(BVVector(2)));
}

TEST(InterpolationPointSet, CorrectsAnotherTransform) {
  class Rough : public Printer {  // without what the inks do together
   public:
    BVVector Apply(const BVVector& in) override {
      const double c = in[0] / 100, m = in[1] / 100, y = in[2] / 100;
      return BVVector::Of(95 - 40 * c - 45 * m - 8 * y, 70 * m - 35 * c, 85 * y - 50 * c);
    }
    // Giving a new object here forces the combined set to make a real clone instead of sharing
    // itself.
    BVPtr<BVTrafo> CloneForThread() override { return BVNew<Rough>(); }
  };
  const auto make = [](BVPtr<BVTrafo> base) {
    return BVNew<BVCombinedInterpolationPointSet>(BVNew<BVGeneralInterpolation>(0.1, 100U),
                                                  BVNew<BVAutoFindPoints>(0.1, 0.0, 0.0), base);
  };
  const BVMatrix chart = MakeChart(), colors = MakeColors(2000);
  const BVMatrix measured = Printer().ApplyMatrix(chart);
  BVPtr<BVCombinedInterpolationPointSet> set = make(BVNew<Rough>());
  // Set one after the other on purpose: after the first call there are no targets to compare with,
  // so the misses can only be worked out in the second.
  set->SetSrcPoints(chart);
  set->SetDstPoints(measured);
  // Base and miss are added up again, so rounding may leave a trace where the plain set is exact.
  EXPECT_LT(GetWorst(*set, chart), 1e-12);
  EXPECT_LT(GetWorst(*set, colors), 2.5);
  // The base returns vectors without this type, so it has to come from the measured points.
  EXPECT_EQ(set->Apply(colors.GetColumn(0)).GetType(), 7u);
  const BVPtr<BVTrafo> clone = set->CloneForThread();
  EXPECT_NE(clone.Get(), set.Get());
  // This fails if the clone lacks the misses, since it would then give other values than its
  // source.
  EXPECT_EQ(clone->ApplyColumns(colors), set->ApplyColumns(colors));

  // What is right already stays as it is.
  set = make(BVNew<Printer>());
  set->SetPoints(chart, measured);
  // The base meets the chart exactly, so the misses are all 0 and no choice of points or weights
  // can add an error.
  EXPECT_EQ(GetWorst(*set, colors), 0);
}

}  // namespace
