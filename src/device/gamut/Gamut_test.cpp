#include "device/gamut/Gamut.h"

#include "base/core/Error_test.h"
#include "chart/model/ColorSet.h"
#include "device/gamut/CIESeparation.h"
#include "device/gamut/MultiColorGeneration.h"
#include "device/model/Press_test.h"

namespace {

TEST(Gamut, SurfaceOfACube) {
  // RGB taken as Lab would be no cube; a transform into a cube of Lab has known sides.
  class Cube : public BVTrafo {
   public:
    i32 GetSrcDim() const override { return 3; }
    u32 GetSrcType() const override { return kColorRGB; }
    u32 GetDstType(u32) const override { return kColorLab; }
    BVVector Apply(const BVVector& in) override {
      return BVVector(3, kColorLab, 20 + in[0] * 60 / 255, -30 + in[1] * 60 / 255,
                      -30 + in[2] * 60 / 255);
    }
  } cube;
  BVGamut gamut;
  gamut.Calc(&cube);
  const auto lab = [](double l, double a, double b) { return BVVector(3, kColorLab, l, a, b); };
  EXPECT_NEAR(gamut.GetBoundaryDistance(lab(50, 50, 0), lab(50, 0, 0)), 20, 1e-6);
  EXPECT_NEAR(gamut.GetBoundaryDistance(lab(50, 10, 0), lab(50, 0, 0)), -20, 1e-6);
  EXPECT_LT(Distance(gamut.FindBoundaryPoint(lab(50, 0, 5), lab(0, 0, 3)), lab(50, 0, 30)), 1e-6);
  EXPECT_LT(Distance(gamut.FindNearestBoundaryPoint(lab(90, 0, 5)), lab(80, 0, 5)), 1e-6);
  EXPECT_LT(Distance(gamut.GetBlack(), lab(20, -30, -30)), 1e-9);
  EXPECT_NEAR(CalcGamutVolume(&cube), 60 * 60 * 60, 1);
  EXPECT_ERROR(BVError::WrongDataType,
               gamut.FindBoundaryPoint(lab(50, 0, 0), BVVector(3, kColorRGB, 1)));
  // Corners have the most chroma.
  const BVVector cusp = gamut.GetCuspAtHue(lab(50, 10, 10));
  EXPECT_NEAR(cusp[1], 30, 1);
  EXPECT_NEAR(cusp[2], 30, 1);
}

TEST(Gamut, RatiosOfTwoPresses) {
  TestPress strong(4), weak(4, 0.5);
  BVGamut large, small;
  large.Calc(&strong);
  small.Calc(&weak);
  BVVector chroma, ratios;
  large.CalcChromaRatios(large, kColorLcs, chroma, ratios);
  ASSERT_EQ(ratios.GetDim(), 17);
  for (i32 i = 0; i < 17; ++i) EXPECT_EQ(ratios[i], 1);
  small.CalcChromaRatios(large, kColorLcs, chroma, ratios);
  EXPECT_GE(ratios.GetMin(), 0.8);
  EXPECT_LE(ratios.GetMax(), 1.25);
  large.Calc(nullptr);
  EXPECT_GT(large.GetWhite()[0], 90);
}

TEST(MultiColorGeneration, ExtraInksWidenTheGamut) {
  TestPress press(7);
  for (const u32 mode : {2u, 3u, 4u}) {
    BVMultiColorGeneration inks(mode);
    inks.Calc(&press);
    ASSERT_EQ(inks.GetInks().GetCount(), 3) << mode;
    EXPECT_EQ(inks.GetInks()[0].opponent, 0);  // orange lies between magenta and yellow
    EXPECT_EQ(inks.GetSrcType(), kColorCMYK);
    const BVVector red = inks.Apply(BVVector(4, kColorCMYK, 0, 90, 100, 0));
    EXPECT_GT(red[4], 50) << mode;
    EXPECT_LT(red[1], 90) << mode;
    EXPECT_EQ(red[5], 0);
    const BVVector gray = inks.Apply(BVVector(4, kColorCMYK, 50, 50, 50, 20));
    EXPECT_EQ(gray.GetSum(4), 0) << mode;
    BVMultiColorGeneration plain(BVMultiColorGeneration::kProcessInksOnly);
    plain.Calc(&press);
    EXPECT_GT(inks.GetGamutVolume(&press), 1.05 * plain.GetGamutVolume(&press)) << mode;
    inks.SetChannelsActive(0xFFFF & ~(1u << 4));
    EXPECT_EQ(inks.Apply(BVVector(4, kColorCMYK, 0, 90, 100, 0))[4], 0);
  }
  BVMultiColorGeneration link(BVMultiColorGeneration::kLinkTrafo);
  EXPECT_ERROR(BVError::PtrInvalid, link.Apply(BVVector(4, kColorCMYK)));
}

TEST(MultiColorGeneration, LeavesInksThatMakePicturesNoBetter) {
  class VarnishPress : public TestPress {
   public:
    VarnishPress() : TestPress(5) {}
    BVVector Apply(const BVVector& in) override {
      return TestPress(4).Apply(BVVector::Of(in[0], in[1], in[2], std::max(in[3], 0.01 * in[4])));
    }
  } varnish;
  class BoardPress : public TestPressOfInks {
   public:
    BoardPress() : TestPressOfInks("CMYKB") {}
    BVVector Apply(const BVVector& in) override {
      BVVector xyz = ConvertColor(kColorXYZ, TestPressOfInks::Apply(in));
      for (const auto& [i, light] : {std::pair{0, 0.45}, {1, 0.36}, {2, 0.22}}) xyz[i] *= light;
      return ConvertColor(kColorLab, xyz);
    }
  } board;
  TestPressOfInks navy("CMYKN"), brown("CMYKB");
  for (TestPress* press : std::initializer_list<TestPress*>{&varnish, &navy, &brown, &board}) {
    BVMultiColorGeneration inks(BVMultiColorGeneration::kStraight);
    inks.Calc(press);
    EXPECT_TRUE(inks.GetInks().IsEmpty());
    EXPECT_TRUE(inks.SuitsAllInks(press));
  }
}

TEST(MultiColorGeneration, KnowsWhetherItSuitsThePress) {
  const struct {
    BVArray<i32> inks;  // of the model press
    bool suits;
  } cases[] = {{{0, 1, 2, 3, 4, 5, 6}, true},
               {{0, 1, 2, 3, 4}, true},
               {{0, 1, 2, 3, 7, 8}, false},  // light inks
               {{0, 1, 2, 3, 4, 9}, false},
               {{0, 1, 2, 4, 5}, false}};  // no black
  for (const auto& [inks, suits] : cases) {
    class SomeInks : public TestPress {
     public:
      explicit SomeInks(const BVArray<i32>& inks) : TestPress(inks.GetCount()), inks_(inks) {}
      BVVector Apply(const BVVector& in) override {
        BVVector all(kMaxInks);
        for (i32 i = 0; i < inks_.GetCount(); ++i) all[inks_.GetAt(i)] = in[i];
        return TestPress(kMaxInks).Apply(all);
      }

     private:
      BVArray<i32> inks_;
    } press(inks);
    BVMultiColorGeneration generation(BVMultiColorGeneration::kStraight);
    generation.Calc(&press);
    EXPECT_EQ(generation.SuitsAllInks(&press), suits) << inks.GetCount() << inks.GetAt(4);
  }
}

TEST(CIESeparation, BlackAndExtraInks) {
  TestPress press(7);
  BVCIESeparation separation;
  separation.Calc(&press);
  const BVVector orange = separation.Apply(
      press.Apply(BVVector(7, press.GetSrcType(), (const double[]){0, 0, 0, 0, 100, 0, 0})));
  EXPECT_GT(orange[4], 50);
  EXPECT_EQ(orange[0], 0);
  EXPECT_EQ(orange[5], 0);
  EXPECT_GT(separation.Apply(BVVector(3, kColorLab, 20, 0, 0))[3], 60);
  EXPECT_EQ(separation.Apply(BVVector(3, kColorLab, 99, 0, 0)).GetSum(), 0);
}

// Cyan in a light and a dark version, magenta, yellow and black.
class LightCyanPress : public BVTrafo {
 public:
  i32 GetSrcDim() const override { return 5; }
  i32 GetDstDim(i32) const override { return 3; }
  u32 GetSrcType() const override { return BVColors::GetNColorType(5); }
  u32 GetDstType(u32) const override { return kColorLab; }
  BVVector Apply(const BVVector& in) override {
    BVVector inks(4, kColorCMYK, in[0], in[1], in[2], in[3]);
    inks[0] = 100 - (100 - in[0]) * (1 - 0.4 * in[4] / 100);  // 40 % as strong
    return press_.Apply(inks);
  }

 private:
  TestPress press_;
};

TEST(InkSplitTrafo, FindsTheLightInk) {
  LightCyanPress press;
  double amount = 0;
  EXPECT_GT(RateInkSplitPair(&press, 0, 4, &amount), 0.6);
  EXPECT_NEAR(amount, 0.4, 0.2);
  EXPECT_LT(RateInkSplitPair(&press, 1, 2), 0.01);

  BVInkSplitTrafo split;
  split.ResetMatrix(5, 5);
  BVInkSplitLimits limits;
  ASSERT_EQ(split.Calc(&press, 0xFFFF, limits), 1);
  BVTrafoList list;
  split.AppendTrafos(&list);
  BVVector cyan(5, press.GetSrcType());
  // Light tones are printed with the light ink, and all tones grow evenly.
  double before = 101;
  for (double x = 0; x <= 100; x += 5) {
    cyan[0] = x;
    const BVVector inks = list.Apply(cyan);
    const double lightness = press.Apply(inks)[0];
    EXPECT_LT(lightness, before + 0.3) << x;
    before = lightness;
    EXPECT_TRUE(x == 0 || x > 20 || inks[4] > 2 * inks[0]) << x;
    EXPECT_LT(Distance(inks, split.Apply(cyan)), 1e-9);
  }
  EXPECT_ERROR(BVError::ArgErr, split.CalcSplitCurve(0, 4, 60, 50, 50, 0));
  split.CalcSplitCurve(0, 4, 30, 100, 80, 0);
  cyan[0] = 100;
  EXPECT_NEAR(split.Apply(cyan)[0], 100, 1e-6);
}

// Flexo has it for text, and it may be a shade deeper.
TEST(MultiColorGeneration, ASecondBlackStaysOutOfPictures) {
  TestPressOfInks press("CMYKT");
  BVMultiColorGeneration inks(BVMultiColorGeneration::kStraight);
  for (const double black : {100.0, 0.0}) {
    BVVector darkest(5, press.GetSrcType(), 80, 70, 70, black);
    darkest[4] = 100 - black;
    inks.SetBlackPoint(darkest);
    inks.Calc(&press);
    const BVVector skin(4, kColorCMYK, 0, 20, 25, 8), printed = inks.Apply(skin);
    for (i32 i = 0; i < 4; ++i) EXPECT_NEAR(printed[i], skin[i], 0.1) << black << " " << i;
    EXPECT_EQ(printed[4], 0) << black;
  }
}

// However much of the light ink stays, full tones have all of the dark one, and come without a
// jump.
TEST(InkSplitTrafo, TheDarkInkReachesItsMaximum) {
  const struct {
    double start, most, slope, end;
  } cases[] = {{30, 100, 50, 100}, {30, 100, 30, 80}, {30, 80, 50, 99},
               {30, 100, 50, 60},  {0, 100, 0, 100},  {60, 90, 20, 100}};
  for (const auto& c : cases) {
    BVInkSplitTrafo split;
    split.ResetMatrix(4, 5);
    split.SetSplitPair(-1, 0, 4, 1);
    split.CalcSplitCurve(0, 4, c.start, c.most, c.slope, c.end);
    const BVString what = BVString::Format("%g %g %g %g", c.start, c.most, c.slope, c.end);
    double before = 0;
    for (i32 x = 0; x <= 100; ++x) {
      const BVVector inks = split.Apply(BVVector(4, kColorCMYK, x, 0, 0, 0));
      EXPECT_GE(inks[0], before - 1e-9) << what.CStr() << " at " << x;
      EXPECT_LT(inks[0] - before, 12) << what.CStr() << " at " << x;
      before = inks[0];
    }
    EXPECT_NEAR(before, c.most, 1e-6) << what.CStr();
  }
}

TEST(InkSplitTrafo, LightInkGivesWayToOthers) {
  BVInkSplitTrafo split;
  split.ResetMatrix(4, 5);
  split.SetSplitPair(-1, 0, 4, 1);
  split.SetFlags(BVInkSplitTrafo::kBlendByOthers);
  const struct {
    double otherInk, light;
  } cases[] = {{100, 40}, {112.5, 37.3755}, {125, 20}, {150, 0}};
  for (const auto& c : cases) {
    const BVVector inks = split.Apply(BVVector(4, kColorCMYK, 40, 100, c.otherInk - 100, 0));
    EXPECT_NEAR(inks[0], 40, 1e-9) << c.otherInk;
    EXPECT_NEAR(inks[4], c.light, 0.001) << c.otherInk;
  }
}

}  // namespace
