/*
 * Checks inverse transforms by round trips: a test press prints device values, the colours go
 * through the inverse, and the press prints what comes back. The two sets of colours are compared,
 * with bounds that differ by the inks and by how the inverse was made. Further tests want the same
 * result from one thread and from several, fill a table from a chain with an inverse, and correct
 * device values of one press by the measurements of another.
 */
#include "device/inverse/InvColorTrafoBuilder.h"

#include <gtest/gtest.h>

#include "base/platform/Parallel.h"
#include "chart/model/ColorSet.h"
#include "color/separation/InkLimitSeparation.h"
#include "device/model/Press_test.h"

namespace {

const BVVector kFullInks(4, kColorCMYK, 100, 100, 100, 100);

// How far the device is from the colours that it can print.
double GetMeanError(BVTrafo& press, BVTrafo& inverse, const BVMatrix& device) {
  // Colours are compared and not device values, since with black several mixes of inks print the
  // same colour, and a different mix is no miss.
  const BVMatrix wanted = press.ApplyMatrix(device);
  const BVMatrix found = press.ApplyMatrix(inverse.ApplyMatrix(wanted));
  return BVColorDifference(kDeltaE76).CalcDeltas(wanted, found).GetMean();
}

TEST(InvColorTrafoBuilder, ChoosesByTheInks) {
  const auto separation = NewColorSeparation("GCR", kFullInks, 0, 100, 0);
  {
    TestPress press(3);
    const auto inverse = BVInvColorTrafoBuilder(-1, nullptr, nullptr, false).Build(&press);
    EXPECT_LT(GetMeanError(press, *inverse, MakeRandomPatches(kColorCMY, 60, 0, 3)), 0.6);
  }
  {
    TestPress press(4);
    const auto inverse = BVInvColorTrafoBuilder(-1, separation.Get(), nullptr, false).Build(&press);
    // The patches come out of the separation that the inverse is bound to, so a mix that it may
    // choose exists for each of them.
    const BVMatrix device = separation->ApplyMatrix(MakeRandomPatches(kColorCMY, 60, 0, 3));
    EXPECT_LT(GetMeanError(press, *inverse, device), 0.8);
    // The separation decides on black.
    const BVVector gray =
        inverse->Apply(press.Apply(separation->Apply(BVVector(3, kColorCMY, 60, 60, 60))));
    // Black follows from the CMY values that the search found, so it is as near as these are, and
    // the bound is not zero.
    EXPECT_NEAR(gray[3], separation->CalcBlack(BVVector(3, kColorCMY, 60, 60, 60)), 2);
  }
  {
    TestPress press(6);
    const auto inverse = BVInvColorTrafoBuilder(-1, separation.Get(), nullptr, false).Build(&press);
    EXPECT_EQ(inverse->GetDstType(0), press.GetSrcType());
    const BVMatrix device = MakeChannelRampPatches(press.GetSrcType(), 4, 0);
    EXPECT_LT(GetMeanError(press, *inverse, device), 6);
  }
  EXPECT_FALSE(BVInvColorTrafoBuilder(-1, nullptr, nullptr, false).Build(nullptr));
}

// Without a separation black is estimated. Colours that the press prints with less of it are found.
TEST(InvColorTrafoBuilder, FindsColorsWithoutASeparation) {
  const auto separation = NewColorSeparation("GCR", kFullInks, 0, 100, 0);
  for (const i32 inks : {4, 6, 7, 10}) {
    TestPress press(inks);
    const auto inverse = BVInvColorTrafoBuilder(-1, nullptr, nullptr, false).Build(&press);
    const BVMatrix device = ConvertColors(
        press.GetSrcType(), separation->ApplyMatrix(MakeRandomPatches(kColorCMY, 200, 0, 3)));
    const BVMatrix wanted = press.ApplyMatrix(device);
    const BVMatrix found = press.ApplyMatrix(inverse->ApplyMatrix(wanted));
    // The mean alone would hide a few colours that the search lost, so the largest miss has a
    // bound of its own.
    const BVVector misses = BVColorDifference(kDeltaE2000).CalcDeltas(wanted, found);
    EXPECT_LT(misses.GetMean(), 0.5) << inks;
    EXPECT_LT(misses.GetMax(), 4) << inks;
  }
}

TEST(InvColorTrafoBuilder, ParallelSearchOfManyInks) {
  TestPress press(6);
  const auto separation = NewColorSeparation("GCR", kFullInks, 0, 100, 0);
  const auto inverse = BVInvColorTrafoBuilder(-1, separation.Get(), nullptr, false).Build(&press);
  const BVMatrix colors = MakeGridPatches(kColorLab, 7);
  SetWorkerLimit(1);
  const BVMatrix expected = inverse->ApplyMatrix(colors);
  SetWorkerLimit(8);
  // Equality is exact: a first guess taken over from the colour before would make the result
  // depend on how the colours are split among the threads.
  EXPECT_EQ(inverse->ApplyMatrix(colors), expected);
  // The limit outlives the test, so it is set back for those that follow.
  SetWorkerLimit(0);
}

TEST(InvColorTrafoBuilder, TakesTheBlackThatIsWanted) {
  TestPress press;
  const auto inverse = BVInvColorTrafoBuilder(-1, nullptr, nullptr, false).BuildLabX(&press);
  const BVVector color = press.Apply(BVVector(4, kColorCMYK, 40, 30, 30, 20));
  for (const double black : {0.0, 20.0, 35.0}) {
    const BVVector found =
        inverse->Apply(BVVector(4, kColorLabX, color[0], color[1], color[2], black));
    EXPECT_EQ(found[3], black);
    EXPECT_LT(Distance(press.Apply(found), color), 1) << black;
  }
}

TEST(BuildInverseTable, FineTableFromCoarseOnes) {
  TestPress press;
  BVPtr<BVInvColorTrafoSeparation> inverse = BVNew<BVInvColorTrafoSeparation>(
      NewColorSeparation("GCR", kFullInks, 0, 100, 300).Get(), false);
  inverse->SetRefTrafo(&press, false);
  BVTrafoList chain;
  chain.Append(inverse);
  // Filling the table may change the precision of the inverse on the way; the caller has to find
  // it as it was.
  const double precision = inverse->GetPrecision();
  const auto table = BuildInverseTable(&chain, inverse.Get(), 9, nullptr);
  ASSERT_TRUE(table);
  EXPECT_EQ(inverse->GetPrecision(), precision);
  const BVMatrix device = NewColorSeparation("GCR", kFullInks, 0, 100, 300)
                              ->ApplyMatrix(MakeRandomPatches(kColorCMY, 100, 0, 5));
  EXPECT_LT(GetMeanError(press, *table, device), 4);
  EXPECT_FALSE(BuildInverseTable(nullptr, inverse.Get(), 17, nullptr));
}

TEST(ColorOptimizer, MovesMeasuredColorsToTheirTargets) {
  // The first press is what the optimizer believes, the second is what is measured.
  TestPress model(4, 0.8), real(4, 0.75);
  BVColorOptimizer optimizer;
  optimizer.SetTrafoAndResetCache(&model, false);
  BVMatrix device = MakeRandomPatches(kColorCMYK, 20, 0, 9);
  // Values up to 100 become at most 70, which leaves room to add ink.
  for (i32 i = 0; i < device.GetCols(); ++i) device.SetColumn(i, device.GetColumn(i) * 0.7);
  const BVMatrix target = model.ApplyMatrix(device), measured = real.ApplyMatrix(device);
  BVMatrix aims;
  const BVMatrix better = optimizer.InvertColorList(device, measured, target, aims, nullptr);
  const BVColorDifference difference(kDeltaE76);
  EXPECT_LT(difference.CalcDeltas(target, real.ApplyMatrix(better)).GetMean(),
            0.6 * difference.CalcDeltas(target, measured).GetMean());
  BVVector aim;
  // A colour measured right on its target leaves nothing to correct, so the device value comes
  // back unchanged to the last digit.
  EXPECT_EQ(
      optimizer.InvertColor(device.GetColumn(0), target.GetColumn(0), target.GetColumn(0), aim),
      device.GetColumn(0));
}

}  // namespace
