#include "link/LinkStages.h"

#include <gtest/gtest.h>

#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/inverse/InversionStrategies.h"
#include "device/model/Press_test.h"
#include "link/DeviceLinkParams.h"
#include "math/trafo/TrafoList.h"

namespace {

BVVector CMYK(double c, double m, double y, double k) {
  return BVVector(4, kColorCMYK, c, m, y, k);
}

BVVector SixInks(std::initializer_list<double> inks) {
  // Reads six values from the list, so callers must pass exactly that many.
  return BVVector(6, FourCC("6CLR"), inks.begin());
}

void ExpectNear(const BVVector& color, const BVVector& expected, const char* what = "") {
  // A different number of channels ends this helper at once, before the distance is taken.
  ASSERT_EQ(color.GetDim(), expected.GetDim()) << what;
  EXPECT_LT(MaxDistance(color, expected), 1e-9)
      << what << ": " << color.ToText().CStr() << "for " << expected.ToText().CStr();
}

// Remembers what a stage tells it.
struct Listener : BVInvColorTrafoKeepSeparation {
  Listener() : BVInvColorTrafoKeepSeparation(1u) {}
  void SetRefVector(const BVVector& vector) override { reference = vector; }
  void SetBlackRatio(double newGray, double newBlack) override {
    gray = newGray;
    black = newBlack;
  }
  // No limit here, so the stages reckon with the very numbers of the test.
  BVVector LimitDevice(const BVVector& device) override { return device; }
  BVVector reference;
  // Outside the range of 0 to 100, so a stage that never reports a ratio is noticed.
  double gray = -1, black = -1;
};

TEST(LinkStages, ReferenceColors) {
  const auto listener = BVNew<Listener>();
  const BVVector gray(1, kColorGray, 50), rgb(3, kColorRGB, 255, 0, 0);
  BVSetRefColorTrafo plain(listener);
  BVBlackMinus20SetRefColorTrafo less(listener);
  BVSetBlackOnlyRefColorTrafo black(listener);
  const struct {
    BVSetRefColorTrafo& stage;
    BVVector in, reference;
  } cases[] = {
      {plain, gray, CMYK(0, 0, 0, 50)}, {plain, rgb, ConvertColor(kColorCMYK, rgb)},
      {less, gray, CMYK(0, 0, 0, 30)},  {less, CMYK(10, 20, 30, 15), CMYK(10, 20, 30, 0)},
      {black, gray, CMYK(0, 0, 0, 50)},
  };
  // One listener serves all stages; each Apply overwrites the reference, which must be checked
  // before the next.
  for (const auto& c : cases) {
    ExpectNear(c.stage.Apply(c.in), c.in, "passes by");
    ExpectNear(listener->reference, c.reference);
  }
  const BVVector inks = SixInks({1, 2, 3, 4, 5, 6});
  plain.Apply(inks);
  ExpectNear(listener->reference, inks);
  plain.SetCutToCMYK(true);
  // The same six inks as before, so only the cut can explain the shorter reference.
  plain.Apply(inks);
  ExpectNear(listener->reference, CMYK(1, 2, 3, 4));
  // Without an inverse the colour still passes.
  EXPECT_EQ(BVSetRefColorTrafo(nullptr).Apply(rgb), rgb);
}

TEST(LinkStages, BlackOfMixtures) {
  const auto listener = BVNew<Listener>();
  BVCompensateTACSetRefColorTrafo compensate(50, listener);
  // Three full inks make a mixture of 1, so the whole level of 50 arrives as black.
  compensate.Apply(CMYK(100, 100, 100, 0));
  EXPECT_NEAR(listener->black, 50, 1e-9);
  // Without magenta the mixture is 0 and the black of 30 stays as it is.
  compensate.Apply(CMYK(100, 0, 100, 30));
  EXPECT_NEAR(listener->black, 30, 1e-9);

  using Black = BVLinkBlack;
  constexpr u32 kKeepZero = BVDeviceLinkParams::kKeepZeroBlack;
  // In the second case 80 - 10 = 70 moves from gray to black. In the third the difference of 40
  // counts as 2 * 40 - 50 = 30. The fourth is the second with black held to 4 * 10, while gray
  // stays reduced.
  const struct {
    Black options;
    BVVector in;
    double gray, black;
  } cases[] = {
      {{}, CMYK(60, 50, 40, 20), 50, 20},
      {{.replaceCMY = 1}, CMYK(80, 80, 80, 10), 10, 80},
      {{.replaceCMY = 1}, CMYK(40, 40, 40, 0), 10, 30},
      {{.replaceCMY = 1, .options = kKeepZero}, CMYK(80, 80, 80, 10), 10, 40},
      {{.addBlack = 1}, CMYK(50, 50, 50, 0), 50, 50},
      {{.addCMY = 0.5}, CMYK(0, 0, 0, 100), 50, 100},
  };
  for (const auto& c : cases) {
    BVInkControlSetRefColorTrafo(c.options, listener).Apply(c.in);
    EXPECT_NEAR(listener->gray, c.gray, 1e-9) << c.in.ToText().CStr();
    EXPECT_NEAR(listener->black, c.black, 1e-9) << c.in.ToText().CStr();
  }
}

TEST(LinkStages, OverlayKeepsTheSumOfInks) {
  struct Preferring : BVInvColorTrafoPreferBlack {
    Preferring() : BVInvColorTrafoPreferBlack(0, 100, 0, 100) {}
    void SetRefVector(const BVVector& vector) override { reference = vector; }
    BVVector reference;
  };
  const auto inverse = BVNew<Preferring>();
  BVOverlaySeparationSetRefColorTrafo stage(nullptr, {.replaceCMY = 0.8}, inverse);
  const BVVector dark = CMYK(90, 80, 80, 10);
  // The sum of 260 is what must survive; the black added is paid for by the other three inks.
  stage.Apply(dark);
  EXPECT_GT(inverse->reference[3], 40);
  EXPECT_NEAR(inverse->reference.GetSum(), dark.GetSum(), 1e-6);
}

TEST(LinkStages, ClipAllowsBlackThatTheSourceStandsFor) {
  BVDLClipColorTrafo clip;
  // Without an ink limit black is not cut, whatever the reference.
  ExpectNear(clip.Apply(CMYK(0, 0, 0, 100)), CMYK(0, 0, 0, 100), "no limit");
  clip.SetInkLimit(BVNew<BVInkLimitTrafo>(400.0, CMYK(100, 100, 100, 60)));
  // The colour stands for 0.75 * 20 + 0.25 * 120 = 45, which the channel limit of 60 raises.
  clip.SetRefVector(CMYK(40, 40, 20, 20));
  EXPECT_NEAR(clip.GetBlackLimit(), 60, 1e-9);  // what the darkest colour has is always allowed
  clip.SetInkLimit(BVNew<BVInkLimitTrafo>(400.0, CMYK(100, 100, 100, 30)));
  // Set again although it is the same colour, because the black limit is only worked out in this
  // call.
  clip.SetRefVector(CMYK(40, 40, 20, 20));
  EXPECT_NEAR(clip.GetBlackLimit(), 45, 1e-9);
  EXPECT_LE(clip.Apply(CMYK(0, 0, 0, 100))[3], 45);
  // A source without a black channel must lift the limit of 45 left by the colour before.
  clip.SetRefVector(BVVector(3, kColorRGB, 0, 0, 0));
  EXPECT_EQ(clip.GetBlackLimit(), 100);
}

TEST(LinkStages, MergedLinkTakesWhatItCovers) {
  struct Merge : BVTrafo {
    i32 GetSrcDim() const override { return 4; }
    u32 GetSrcType() const override { return kColorCMYK; }
    u32 GetDstType(u32) const override { return kColorCMYK; }
    BVVector Apply(const BVVector& in) override { return in * 0.5; }
  };
  BVDLMergeTrafo merge(BVNew<Merge>());
  const BVVector result = CMYK(1, 2, 3, 4);
  // An extra ink of 0.1 still counts as empty, so the first four inks are converted and halved.
  // The 0.2 below is too much, and the chain's result stays.
  merge.SetRefVector(SixInks({10, 20, 30, 40, 0.1, 0}));
  ExpectNear(merge.Apply(result), CMYK(5, 10, 15, 20));
  merge.SetRefVector(SixInks({10, 20, 30, 40, 0, 0.2}));
  ExpectNear(merge.Apply(result), result);
}

TEST(LinkStages, BlackThatPassesBy) {
  using namespace BVExceptionFlags;
  // In the second case half of the way from 80 to 100 passes by, which fills half of the gap from
  // 60 to 100. In the fourth cyan and magenta are cleared because the source has none. In the last
  // the black inside is 50 * 50 * 0.008 = 20.
  const struct {
    u32 flags;
    double level;
    BVVector source, inside, result, wanted;
  } cases[] = {
      {0, 100, CMYK(5, 5, 5, 90), CMYK(5, 5, 5, 90), CMYK(1, 2, 3, 60), CMYK(1, 2, 3, 60)},
      {0, 80, CMYK(5, 5, 5, 90), CMYK(5, 5, 5, 80), CMYK(1, 2, 3, 60), CMYK(1, 2, 3, 80)},
      {0, 80, CMYK(5, 5, 5, 70), CMYK(5, 5, 5, 70), CMYK(1, 2, 3, 60), CMYK(1, 2, 3, 60)},
      {Preserve100Black, 80, CMYK(0, 0, 30, 100), CMYK(0, 0, 30, 80), CMYK(1, 2, 3, 60),
       CMYK(0, 0, 3, 100)},
      {BlackOverprint, 80, CMYK(50, 50, 50, 100), CMYK(50, 50, 50, 20), CMYK(1, 2, 3, 60),
       CMYK(1, 2, 3, 100)},
  };
  for (const auto& c : cases) {
    const auto post = BVNew<BVPostProcessColorTrafo>(c.flags, c.level, BVCurveLinearization());
    // Has to come before the end stage is applied, since this call gives it the source colour.
    ExpectNear(BVPreProcessColorTrafo(c.flags, c.level, post).Apply(c.source), c.inside);
    ExpectNear(post->Apply(c.result), c.wanted);
  }
}

TEST(LinkStages, FullBlack) {
  BVFullBlackColorTrafo stage;
  const BVVector result = CMYK(70, 60, 60, 90), full = CMYK(100, 100, 100, 100);
  // One ink is off by 0.05, which still counts as full; off by 1, as below, it does not.
  stage.SetRefVector(CMYK(100, 100, 99.95, 100));
  ExpectNear(stage.Apply(result), full);
  stage.SetRefVector(CMYK(100, 100, 99, 100));
  ExpectNear(stage.Apply(result), result);
}

}  // namespace
