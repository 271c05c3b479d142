#include "color/table/SmoothTrafo.h"

#include <cmath>
#include <gtest/gtest.h>

#include "base/platform/Parallel.h"
#include "color/space/ColorTypes.h"
#include "math/grid/LutTrafo_test.h"
#include "math/trafo/TrafoList.h"

namespace {

// A table whose values are even but for those that a test raises.
class Table : public TestTable {
 public:
  Table(u32 srcType, const BVArray<i32>& sizes) : TestTable(1, sizes, 3, 8), srcType_(srcType) {
    for (i32 i = 0; i < table_.GetGridPointCount(); ++i) {
      const BVVector place = GetGridPoint(i);
      SetGridValue(i, BVVector::Of(100 * place[0], 100 * place[1], 100 * place[2]));
    }
  }
  u32 GetSrcType() const override { return srcType_; }
  u32 GetDstType(u32) const override { return kColorCMY; }  // of the range 100
  void Raise(i32 point, double by) { SetGridValue(point, GetGridValue(point) + Step(by)); }
  static BVVector Step(double by) { return BVVector(3, 0, by); }

 private:
  u32 srcType_;
};

TEST(SmoothTrafo, PullsStrayValuesToTheirNeighbours) {
  struct Case {
    const char* what;
    u32 srcType;
    BVArray<i32> sizes, raised, place;
    double kept;  // of what the place was raised by
  };
  const BVArray<i32> cube{3, 3, 3}, big{5, 5, 5}, inks{3, 3, 3, 3};
  const double part = std::exp(-81);  // ten steps, nine more than allowed
  const Case cases[] = {
      {"the grays of RGB", kColorRGB, cube, {1, 1, 1}, {1, 1, 1}, part},
      {"a colour of RGB", kColorRGB, big, {1, 2, 1}, {1, 2, 1}, part},
      {"a corner", kColorRGB, cube, {0, 0, 2}, {0, 0, 2}, 1},
      {"the grays of XYZ", kColorXYZ, cube, {1, 1, 1}, {1, 1, 1}, 1},
      {"a colour of XYZ", kColorXYZ, big, {1, 2, 1}, {1, 2, 1}, part},
      {"the grays of Lab", kColorLab, cube, {1, 1, 1}, {1, 1, 1}, part},
      {"black of Lab", kColorLab, cube, {0, 1, 1}, {0, 1, 1}, 1},
      {"black ink", kColorCMYK, inks, {0, 0, 0, 1}, {0, 0, 0, 1}, part},
      {"paper", kColorCMYK, inks, {0, 0, 0, 0}, {0, 0, 0, 0}, 1},
      // Neighbours that don't count: those beside the axis.
      {"beside the grays of RGB", kColorRGB, big, {2, 2, 3}, {2, 2, 2}, 0},
      {"beside the grays of Lab", kColorLab, big, {2, 2, 3}, {2, 2, 2}, 0},
      {"beside black ink", kColorCMYK, inks, {1, 0, 0, 1}, {0, 0, 0, 1}, 0},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    Table table(c.srcType, c.sizes);
    const i32 raised = table.GetTable().GetGridIndex(c.raised);
    const i32 place = table.GetTable().GetGridIndex(c.place);
    const BVVector even = table.GetGridValue(place);
    const double by = 10 * 100.0 / (c.sizes[0] - 1);
    table.Raise(raised, by);
    SmoothTrafo(&table, kSmoothAuto, 1);
    EXPECT_NEAR(table.GetGridValue(place)[0] - even[0], c.kept * by, 1e-9);
  }
}

TEST(SmoothTrafo, LeavesWhatIsWithinTheThreshold) {
  Table table(kColorRGB, BVArray<i32>{5, 5, 5});
  const i32 place = table.GetTable().GetGridIndex(BVArray<i32>{1, 2, 1});
  table.Raise(place, 25);  // exactly one step
  const BVVector before = table.GetGridValue(place);
  SmoothLUT(&table, kSmoothAll, 1);
  EXPECT_EQ(table.GetGridValue(place), before);
  SmoothLUT(&table, 7, 0);  // there is no such mode
  EXPECT_EQ(table.GetGridValue(place), before);
  SmoothLUT(&table, kSmoothAll, 0.5);
  EXPECT_LT(table.GetGridValue(place)[0], before[0]);
}

TEST(SmoothTrafo, GoesThroughLists) {
  const BVPtr<Table> a = BVNew<Table>(kColorRGB, BVArray<i32>{3, 3, 3});
  const BVPtr<Table> b = BVNew<Table>(kColorXYZ, BVArray<i32>{3, 3, 3});
  BVTrafoList list{a, BVNew<BVTrafo>(), b};
  a->Raise(13, 500);
  b->Raise(13, 500);
  SmoothTrafo(&list, kSmoothAuto, 1);
  EXPECT_NEAR(a->GetGridValue(13)[0], 50, 1e-9);
  EXPECT_NEAR(b->GetGridValue(13)[0], 50, 1e-9);  // by the source of the list
  SmoothTrafo(nullptr, kSmoothAuto, 1);
}

TEST(SmoothTrafo, TakesBumpsOutOfLines) {
  Table table(kColorRGB, BVArray<i32>{1, 9, 1});
  const BVVector end = table.GetGridValue(8);
  table.Raise(4, -3);
  table.SetGridValue(4, BVVector::Of(0, 90, 0));
  SmoothLUT(&table, kSmoothLines, 0);
  for (i32 i = 1; i < 9; ++i) {
    EXPECT_GE(table.GetGridValue(i)[1], table.GetGridValue(i - 1)[1]) << i;
  }
  EXPECT_EQ(table.GetGridValue(8), end);
}

TEST(SmoothTrafo, NumberOfThreadsChangesNothing) {
  TestTable one(2, BVArray<i32>(4, 9), 3, 8), all(2, BVArray<i32>(4, 9), 3, 8);
  SetWorkerLimit(1);
  SmoothLUT(&one, kSmoothInk, 0.01);
  SetWorkerLimit(8);
  SmoothLUT(&all, kSmoothInk, 0.01);
  SetWorkerLimit(0);
  const BVCLUT &a = one.GetTable(), &b = all.GetTable();
  EXPECT_EQ(std::memcmp(a.GetData(), b.GetData(), static_cast<u64>(a.GetDataSize())), 0);
  TestTable untouched(2, BVArray<i32>(4, 9), 3, 8);
  EXPECT_NE(std::memcmp(a.GetData(), untouched.GetTable().GetData(), 1000), 0);
}

}  // namespace
