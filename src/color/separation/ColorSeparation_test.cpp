/*
 * Pins the separations down with worked numbers: the base's black arithmetic, the black that the
 * curves give, the way to CMYK and back, and the limits on ink. Where a strategy is built through
 * NewColorSeparation, its name and arguments are covered too. The helpers at the top build typed
 * colours and compare them; apart from constants the tests share no state.
 */
#include "base/core/Error_test.h"
#include "color/separation/InkLimitSeparation.h"
#include "color/space/Colors.h"

namespace {

BVVector CMY(double c, double m, double y) {
  return BVVector(3, kColorCMY, c, m, y);
}
BVVector CMYK(double c, double m, double y, double k) {
  return BVVector(4, kColorCMYK, c, m, y, k);
}
// Unlike dimensions end the comparison before the distance is taken, but not the test that called.
// The tolerance fits expected values written with three decimals.
void ExpectNear(const BVVector& a, const BVVector& b) {
  ASSERT_EQ(a.GetDim(), b.GetDim());
  EXPECT_LT(MaxDistance(a, b), 1e-3) << a.ToText().CStr() << " != " << b.ToText().CStr();
}

const BVVector kFull = CMYK(100, 100, 100, 100);

TEST(ColorSeparation, PlainModelAndItsInverse) {
  BVColorSeparationBase base;
  EXPECT_NEAR(base.CalcBlack(CMY(90, 90, 90)), 100, 1e-9);
  EXPECT_NEAR(base.CalcBlack(CMY(45, 90, 90)), 50, 1e-9);
  ExpectNear(base.AddBlack(CMY(80, 80, 80), 50), CMYK(70, 70, 70, 50));
  // Inks 10 apart end up 12.195 apart: black at 20 divides the difference by 1 - 0.9 * 0.2 = 0.82.
  ExpectNear(base.AddBlack(CMY(50, 60, 70), 20), CMYK(43.243, 55.438, 67.633, 20));
  EXPECT_EQ(base.CalcMaxBlack(CMY(0, 95, 100)), 0);
  EXPECT_EQ(base.CalcMaxBlack(CMY(80, 90, 90)), 0);
  // With the least black that is needed, one ink is just full.
  const double least = base.CalcMaxBlack(CMY(70, 80, 95));
  EXPECT_GT(least, 0);
  EXPECT_NEAR(base.AddBlack(CMY(70, 80, 95), least).GetMax(), 100, 1e-6);
}

TEST(ColorSeparation, EveryStrategyComesBack) {
  for (const char* name : {"UCR", "GCR", "GCR2Smooth", "LinK", "InkLimit", "NoK", "MinK", "MaxK",
                           "MuchK", "Auto", "FullUCR", "2,5", "-1.5"}) {
    // The total of 0 sets no limit, since ink taken away for a limit could not be restored on the
    // way back.
    const auto separation = NewColorSeparation(name, kFull, 20, 100, 0);
    for (const BVVector& color : {CMY(50, 60, 70), CMY(10, 0, 90), CMY(95, 90, 92)}) {
      const BVVector cmyk = separation->Apply(color);
      ASSERT_EQ(cmyk.GetType(), kColorCMYK);
      ExpectNear(separation->CMYK2CMY(cmyk), color);
    }
  }
}

TEST(ColorSeparation, Curves) {
  const struct {
    const char* name;
    BVVector color;
    double start, width, black;
  } cases[] = {
      {"GCR", CMY(50, 50, 50), 0, 100, 27.027},    {"UCR", CMY(50, 50, 50), 0, 100, 13.699},
      {"GCRMax", CMY(50, 50, 50), 0, 100, 52.632}, {"LinK", CMY(50, 50, 50), 0, 100, 30.313},
      {"InkLimit", CMY(50, 50, 50), 0, 100, 50},   {"GCR", CMY(30, 60, 90), 0, 100, 19.608},
      {"Auto", CMY(30, 60, 90), 0, 100, 23.909},   {"MinK", CMY(80, 80, 80), 0, 0, 47.588},
      {"MaxK", CMY(80, 80, 80), 30, 0, 73.838},    {"MaxK", CMY(80, 80, 80), 0, 0, 88.889},
      {"MuchK", CMY(95, 95, 95), 0, 0, 98.413},    {"GCR", CMY(100, 0, 0), 0, 100, 0},
      {"GCRSmooth", CMY(90, 90, 90), 100, 100, 0},
  };
  // GCR at gray 50 squares 0.5 to 0.25, and 0.25 / (0.25 + 0.75 * 0.9) gives 27.027. MaxK without
  // a start takes 80 / 0.9 = 88.889.
  for (const auto& c : cases) {
    const auto separation = NewColorSeparation(c.name, kFull, c.start, c.width, 0);
    EXPECT_NEAR(separation->CalcBlack(c.color), c.black, 1e-3) << c.name;
  }
  BVGCRSeparation limited(CMYK(100, 100, 100, 80), 2, 20, 50, 0);
  EXPECT_NEAR(limited.CalcBlack(CMY(50, 50, 50)), 15.816, 1e-3);
  EXPECT_NEAR(limited.CalcBlack(CMY(100, 100, 100)), 80, 1e-3);
  EXPECT_NEAR(SoftLimit(0.9, 0, 0.8), 0.771, 1e-3);
  // Cyan is lower than the 43.243 of the base, since this class takes the product of the three
  // inks as their gray.
  ExpectNear(limited.AddBlack(CMY(50, 60, 70), 20), CMYK(40.365, 52.560, 64.755, 20));
}

TEST(ColorSeparation, TotalInk) {
  const auto separation = NewColorSeparation("GCR", kFull, 0, 100, 280);
  for (double x = 0; x <= 100; x += 10) {
    EXPECT_LE(separation->Apply(CMY(100, x, 100)).GetSum(), 280.001);
  }
  double total = 0;
  separation->GetInkLimits(&total);
  EXPECT_EQ(total, 280);
}

TEST(ColorSeparation, SimpleStrategies) {
  ExpectNear(BVNoKSeparation().CMYK2CMY(CMYK(0, 0, 0, 60)), CMY(60, 60, 60));
  // Gray 50 goes to black, and the remaining 10 and 20 are divided by the half that black leaves
  // open. Full black leaves nothing to divide by, which the next case covers.
  ExpectNear(BVFullUCRSeparation().CMY2CMYK(CMY(50, 60, 70)), CMYK(0, 20, 40, 50));
  ExpectNear(BVFullUCRSeparation().CMY2CMYK(CMY(100, 100, 100)), CMYK(0, 0, 0, 100));
  BVSelectSeparation select(CMYK(100, 0, 100, 100), BVSelectSeparation::kByInkLimits);
  ExpectNear(select.CMY2CMYK(CMY(10, 20, 30)), CMYK(10, 0, 20, 30));
  ExpectNear(select.CMYK2CMY(CMYK(10, 0, 20, 30)), CMY(10, 20, 30));
  BVRGBSeparation rgb(BVVector::Of(20, 20, 30));
  ExpectNear(rgb.Apply(BVColors::GetRGBBlack()), BVVector::Of(20, 20, 30));
  ExpectNear(rgb.Apply(BVColors::GetRGBWhite()), BVColors::GetRGBWhite());
  // `select` lives on the stack, so its reference must not pass over.
  BVCustomSeparation custom(&select, nullptr, false);
  ExpectNear(custom.Apply(CMY(10, 20, 30)), CMYK(10, 0, 20, 30));

  EXPECT_EQ(NewColorSeparation("None", kFull, 0, 0, 0).GetOrNull(), nullptr);
  // Case counts: "none" matches no name and is no number either.
  EXPECT_ERROR(BVError::ArgErr, NewColorSeparation("none", kFull, 0, 0, 0));
}

TEST(ColorSeparation, CombineInk) {
  const struct {
    double gamma, threshold, value, amount, base, result;
  } cases[] = {{0, 100, 40, 50, 0, 70},
               {0, 100, 70, -50, 0, 40},
               {0, 100, 70, -100, 0, -30},
               {4, 50, 70, -50, 0, 40},
               {1, 50, 80, -75, 100, 60}};
  for (const auto& c : cases) {
    const double y = CombineInk({c.gamma, c.threshold}, c.value, c.amount, c.base);
    EXPECT_NEAR(y, c.result, 1e-9);
    // Full removal has no way back, as covering with 100 gives 100 whatever lay below.
    if (c.amount > -100) {
      EXPECT_NEAR(CombineInk({c.gamma, c.threshold}, y, -c.amount, c.base), c.value, 1e-9);
    }
  }
  EXPECT_DOUBLE_EQ(BlackShare(CMYK(20, 30, 40, 60), -1), 0.75);
  EXPECT_EQ(BlackShare(CMYK(0, 0, 0, 0), -1), 0);
  EXPECT_EQ(BlackShare(CMYK(0, 0, 0, 0), 0), 0.5);
}

TEST(ColorSeparation, ReducesInk) {
  const struct {
    BVVector color;
    double limit;
    BVVector result;
  } cases[] = {{CMYK(80, 80, 80, 80), 300, CMYK(73.333, 73.333, 73.333, 80)},
               {CMYK(100, 100, 100, 100), 250, CMYK(50, 50, 50, 100)},
               {CMYK(10, 10, 10, 100), 80, CMYK(0, 0, 0, 80)},
               {CMY(20, 40, 60), 180, CMY(46.667, 60, 73.333)},
               {CMY(20, 40, 60), -5, CMY(0, 0, 0)}};
  // Black keeps its 80 of 300, so the others share 220. A sum below the limit is raised instead:
  // from 120 to 180 each ink fills a third of the room it has left, 20 becoming 46.667.
  for (const auto& c : cases) ExpectNear(ReduceInkTotal(c.color, c.limit), c.result);
  // Channels that are masked neither count nor get ink.
  ExpectNear(ReduceInkTotal(CMYK(50, 50, 50, 50), 120, 0b0111), CMYK(40, 40, 40, 0));
  ExpectNear(ReduceInkTotal(CMYK(20, 40, 60, 50), 150, 0b1011), CMYK(42.857, 57.143, 0, 50));
  ExpectNear(ReduceInkTotal(CMY(20, 40, 60), 150, 0b011), CMY(71.429, 78.571, 0));
  BVVector color = CMYK(10, 20, 30, 0);
  double limit = 0;
  LimitInkTotal(color, limit, false);
  EXPECT_EQ(limit, 400);
  color = CMYK(33.4, 33.4, 33.4, 0);
  // The sum of 100.2 rounds to 100; three times 33 leaves 1, which the first ink gets.
  LimitInkTotal(color, limit, true);
  ExpectNear(color, CMYK(34, 33, 33, 0));
}

}  // namespace
