/*
 * Checks the black point modes and the ink searches, mostly against a simulated press. Results are
 * printed through the press again and compared as Lab, so the tests hold for any inks that give
 * the right colour within the limits. Objects without a model cover the paths that need only
 * arithmetic, and a press that raises errors checks that cancelling gets through the search.
 */
#include "device/inverse/AutoSeparation.h"

#include "base/core/Error_test.h"
#include "device/model/Press_test.h"

namespace {

TEST(AutoSeparation, ModesByName) {
  EXPECT_EQ(GetBlackPointMode("DLBlackPoint=AutoProfile", -1), kBlackPointAutoProfile);
  EXPECT_EQ(GetBlackPointMode("AutoCMY", -1), kBlackPointAutoCMY);
  // The name may be part of a longer word, but its case counts, as the next line shows.
  EXPECT_EQ(GetBlackPointMode("Automatic", -1), kBlackPointAuto);
  EXPECT_EQ(GetBlackPointMode("auto", 5), 5);
  EXPECT_EQ(GetBlackPointModeName(kBlackPointBalanceCMY), "BalanceCMY");
  EXPECT_EQ(GetBlackPointModeName(99), "Auto");
}

TEST(AutoSeparation, BlackPointWithoutModel) {
  // The mean of 80, 70 and 60 is 70, and the sum stays 300. Locked, 230 percent must go down to
  // 200: each of the first three inks gives 10 and black stays. Two channels are too few for any
  // mode, so they come back unchanged.
  const struct {
    i32 mode;
    double total;
    BVVector black, wanted;
    double wantedTotal;
  } cases[] = {
      {kBlackPointEqualCMY,
       400,
       {4, kColorCMYK, 80, 70, 60, 90},
       {4, kColorCMYK, 70, 70, 70, 90},
       400},
      {kBlackPointLock, 200, {4, kColorCMYK, 60, 60, 60, 50}, {4, kColorCMYK, 50, 50, 50, 50}, 200},
      {kBlackPointAuto, 300, {2, 0, 1, 2}, {2, 0, 1, 2}, 300},
  };
  for (const auto& c : cases) {
    BVVector black = c.black;
    double total = c.total;
    BVAutoSeparation().AdjustBlackPoint(black, total, c.mode);
    EXPECT_LT(MaxDistance(black, c.wanted), 1e-9) << c.mode;
    EXPECT_EQ(total, c.wantedTotal) << c.mode;
  }
  BVVector black(4, kColorCMYK, 80, 70, 60, 90);
  double total = 300;
  // These inks are exactly at the total, so the limit does not interfere: the mode alone causes
  // the error.
  EXPECT_THROW(BVAutoSeparation().AdjustBlackPoint(black, total, kBlackPointProfile), BVError);
}

TEST(AutoSeparation, SavesInkAndKeepsTheColor) {
  TestPress press;
  BVAutoSeparation separation;
  separation.SetTrafo(&press);
  const BVVector device(4, kColorCMYK, 90, 75, 60, 20), color = press.Apply(device);
  const BVVector saved = separation.SaveInk(device, color);
  EXPECT_LE(saved.GetSum(), device.GetSum() + 0.5);
  const BVVector lab = press.Apply(saved);
  // Lightness is left out, as OptimizeColor keeps only a and b of the aim.
  EXPECT_LT(std::hypot(lab[1] - color[1], lab[2] - color[2]), 1.5);
  EXPECT_EQ(saved[3], device[3]);

  // The minimum is far above the 245 percent of the device colour.
  separation.SetInkTotalMinimum(400);
  EXPECT_LE(separation.SaveInk(device).GetSum(), 400);
}

// A press whose model is asked once too often: the user cancelled, or there is no memory left.
class FailingPress : public TestPress {
 public:
  BVVector Apply(const BVVector& in) override {
    // Counts down to the call that fails. A start at 0 goes negative and does not raise.
    if (--left == 0) BVRaise(code, "test", __LINE__);
    return TestPress::Apply(in);
  }
  i32 left = 0, code = 0;
};

TEST(AutoSeparation, CancelEndsTheSearch) {
  FailingPress press;
  BVAutoSeparation separation;
  separation.SetTrafo(&press);
  // Runs with Cancel, then with MemFullErr; 0 ends the loop.
  for (press.code = BVError::Cancel; press.code != 0;
       press.code = press.code == BVError::Cancel ? i32{BVError::MemFullErr} : 0) {
    // Lets the error strike at different depths of the search. The black of 95 leads into the dark
    // colour search, which swallows other errors but must pass on these two.
    for (i32 call = 1; call <= 40; call += 3) {
      press.left = call;
      EXPECT_ERROR(press.code,
                   separation.OptimizeColor(BVVector(4, kColorCMYK, 80, 70, 70, 95), BVVector()))
          << call;
    }
  }
}

TEST(AutoSeparation, BlackPointIsNeutralDarkAndWithinTheInks) {
  TestPress press;
  for (const i32 mode : {kBlackPointAuto, kBlackPointBalanceCMY, kBlackPointAutoCMY}) {
    // 400 percent of ink is first cut to the total of 320. Savings may then lower the total, but
    // not below 300.
    BVVector black(4, kColorCMYK, 100, 100, 100, 100);
    double total = 320;
    BVAutoSeparation().AdjustBlackPointForTrafo(&press, black, total, mode);
    const BVVector lab = press.Apply(black);
    EXPECT_LE(black.GetSum(), total + 1e-6) << mode;
    EXPECT_LE(total, 320) << mode;
    EXPECT_GE(total, 300) << mode;
    EXPECT_LT(std::hypot(lab[1], lab[2]), 2) << mode;
    // The other inks must add something: the result has to be darker than full black alone.
    EXPECT_LT(lab[0], press.Apply(BVVector(4, kColorCMYK, 0, 0, 0, 100))[0]) << mode;
  }
}

TEST(AutoSeparation, GrayIsNeutralOrAsThePaper) {
  struct YellowPaper : TestPress {
    BVVector Apply(const BVVector& in) override {
      BVVector xyz = ConvertColor(kColorXYZ, TestPress::Apply(in));
      // Less Z makes everything printed yellowish, the paper included.
      xyz[2] *= 0.8;
      return ConvertColor(kColorLab, xyz);
    }
  } press;
  BVAutoSeparation separation;
  const BVVector device(4, kColorCMYK, 50, 50, 50, 0), gray(3, kColorLab, 50, 0, 0);
  // Without adaptation, gray is neutral as measured, so b comes out near 0. With paper white 1
  // below, the paper counts as white, and the same aim gives a gray with the paper's yellow.
  separation.SetTrafo(&press, 0, 0);
  EXPECT_NEAR(press.Apply(separation.OptimizeColor(device, gray))[2], 0, 0.5);
  separation.SetTrafo(&press, 0, 1);
  EXPECT_GT(press.Apply(separation.OptimizeColor(device, gray))[2], 4);
}

TEST(AutoSeparation, ChoosesTheBlackGeneration) {
  TestPress press;
  BVAutoSeparation separation;
  const BVVector full(4, kColorCMYK, 100, 100, 100, 100);
  const auto resolve = [&](const char* name) {
    return separation.ResolveSeparationName(name, full, 0, 100, 300);
  };
  // Without a model the name keeps its spelling; with one, the last check gets "Auto" in its
  // standard form.
  EXPECT_EQ(resolve("auto"), "auto");  // nothing to decide by
  separation.SetTrafo(&press);
  EXPECT_EQ(resolve("GCR"), "GCR");
  // The gray axis stays inside.
  EXPECT_EQ(separation.CalcSeparationScore(NewColorSeparation("Auto", full, 0, 100, 300).Get()), 0);
  // The score of 0 above leaves nothing for the second candidate to improve.
  EXPECT_EQ(resolve("auto"), "Auto");
}

}  // namespace
