// Links that stay on one device, against a model of a press.
#include "base/core/Error_test.h"
#include "chart/model/ColorSet.h"
#include "color/curve/LinearizationTools.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "link/Profiles_test.h"
#include "profiler/calc/Profiler.h"

namespace {

// Checks links by sending single inks through them and comparing the amounts that come out, with
// data from ramps, a formula or a press profile. Calc() computes the profile anew and applies its
// first forward trafo. Options and data stay in the profiler, so what one step sets still holds
// for the next until it is changed or emptied. The numbers in EXPECT_ERROR are error codes: 3 for
// ArgErr, 20 for PtrInvalid and 22 for DivZero.
class InkLinks : public testing::Test {
 protected:
  void SetOptions(std::initializer_list<std::pair<const char*, const char*>> options) {
    for (const auto& [key, value] : options) profiler.SetOption(key, value);
  }
  BVVector Calc(const BVVector& ink) {
    profiler.CalcProfile();
    return profiler.GetResult().GetForwardTrafo(0)->Apply(ink);
  }

  BVTNRProfiler profiler;
};

TEST_F(InkLinks, LimitInks) {
  SetOptions(
      {{"ProfileType", "InkLimitDeviceLink"}, {"InkTotal", "260"}, {"InkLimitMode", "clip"}});
  // These inks add up to 70, far below 260, so the limit has to leave them alone.
  const BVVector light(4, kColorCMYK, 20, 40, 10, 0);
  EXPECT_LT(Calc(BVColors::GetBlack(kColorCMYK)).GetSum(), 261);
  EXPECT_LT(MaxDistance(Calc(light), light), 0.1);
  profiler.SetOption("InkLimitMode", "scale");
  EXPECT_LT(Calc(BVColors::GetBlack(kColorCMYK)).GetSum(), 261);
  // A total of 0 doesn't take all ink away: the full 400 is expected to come down to about 200.
  profiler.SetOption("InkTotal", "0");
  EXPECT_NEAR(Calc(BVColors::GetBlack(kColorCMYK)).GetSum(), 200, 1);
  // Three limits make a link of three channels, so the colors are CMY from here on. Their sum is
  // at most 300, below the total of 400, which leaves the 70 for cyan as the limit that acts.
  SetOptions({{"InkTotal", "400"}, {"InkLimitChannel", "70 100 100"}});
  EXPECT_NEAR(Calc(BVVector(3, kColorCMY, 100, 0, 0))[0], 70, 0.1);
  EXPECT_NEAR(Calc(BVVector(3, kColorCMY, 100, 100, 100))[0], 70, 0.1);
  profiler.SetOption("InkLimitRGB", "1");
  // White in RGB means no ink, so it has to come back unchanged.
  EXPECT_EQ(Calc(BVVector(3, kColorRGB, 255, 255, 255)), BVVector(3, kColorRGB, 255, 255, 255));
}

TEST_F(InkLinks, SplitInks) {
  // Channels 4 and 5 are fed by cyan and magenta, while the first four pass straight through
  // because InkSplitPreserveChannels is 1 unless set.
  SetOptions({{"ProfileType", "InkSplitDeviceLink"}, {"InkSplitChannels", "4 6 4 0 5 1"}});
  const BVVector ink(4, kColorCMYK, 20, 40, 10, 5);
  const BVVector both = Calc(ink);
  EXPECT_EQ(both.GetDim(), 6);
  EXPECT_NEAR(both[0], 20, 0.1);
  EXPECT_NEAR(both[4], 20, 0.1);
  EXPECT_NEAR(both[5], 40, 0.1);

  // The light ink alone prints light tones, the solid one full tones.
  SetOptions({{"InkSplitChannels", "4 6"}, {"InkSplitCurves", "0 4 40 100 100 60"}});
  const BVVector tint = Calc(BVVector(4, kColorCMYK, 15));
  EXPECT_LT(tint[0], 1);
  EXPECT_GT(tint[4], 15);
  EXPECT_GT(Calc(BVVector(4, kColorCMYK, 100))[0], 99);
  // What is to be found out needs measurements of both inks; without any it is what is usual.
  for (const char* curves : {"0 4 Auto 100 50 60", "0 4 Auto Auto Auto Auto"}) {
    profiler.SetOption("InkSplitCurves", curves);
    EXPECT_GT(Calc(BVVector(4, kColorCMYK, 15))[4], 10) << curves;
    EXPECT_GT(Calc(BVVector(4, kColorCMYK, 100))[0], 99) << curves;
  }
  // These ramps hold four inks, so light ink 4 is unknown to the model, and the search that the
  // loop left in InkSplitCurves has to fail.
  const BVMatrix ramps = MakeChannelRampPatches(kColorCMYK, 5, 0);
  profiler.SetData(ramps, ConvertColors(kColorLab, ramps));
  EXPECT_ERROR(3, profiler.CalcProfile());
  // Emptied, so that "Auto" next finds no model.
  profiler.SetData(BVMatrix(), BVMatrix());

  profiler.SetOption("InkSplitChannels", "Auto");
  EXPECT_ERROR(20, profiler.CalcProfile());
  // Too few numbers, a count below 1 and a count above 15.
  for (const char* map : {"", "4", "0 4", "4 2000000000", "-3 4"}) {
    profiler.SetOption("InkSplitChannels", map);
    EXPECT_ERROR(3, profiler.CalcProfile());
  }
}

TEST_F(InkLinks, EvenTones) {
  if (!HasProfiles()) GTEST_SKIP();
  BVICCProfile press;
  press.ReadFile(kPressFile);
  const BVPtr<BVTrafo> colors = press.GetForwardTrafo(3);
  const BVMatrix ramps = NewLinearizationRamps(kColorCMYK);
  // The profile of the press supplies the colors of the ramps as if they had been printed and
  // measured.
  profiler.SetData(ramps, colors->ApplyMatrix(ramps));
  SetOptions({{"ProfileType", "LinearizationDeviceLink"}, {"LinearizationType", "2"}});

  // Half the tone of cyan lies half-way between paper and solid.
  const auto getPlace = [&](const BVVector& ink) {
    const auto see = [&](const BVVector& color) {
      return ConvertColor(kColorLab, colors->Apply(color));
    };
    const BVVector paper = see(BVVector(4, kColorCMYK)), tone = see(ink);
    const BVVector solid = see(BVVector(4, kColorCMYK, 100));
    // Paper is at 0 and solid at 1: a tone 30 away from paper and 20 from solid is at 30 / 50 =
    // 0.6.
    return Distance(paper, tone) / (Distance(paper, tone) + Distance(tone, solid));
  };
  const BVVector half(4, kColorCMYK, 50);
  // Without the link the tone must be visibly off, or the next check would prove nothing.
  EXPECT_GT(std::abs(getPlace(half) - 0.5), 0.02);
  EXPECT_NEAR(getPlace(Calc(half)), 0.5, 0.01);
  const BVVector even = Calc(half);

  // The same through a profile of the press.
  profiler.SetData(BVMatrix(), BVMatrix());
  profiler.SetOption("DstProfile", kPressFile.GetPath());
  EXPECT_LT(MaxDistance(Calc(half), even), 0.5);

  // Gains of 0 leave the density curves as they are and give the value to compare with; 12 in the
  // middle then adds about 12 to half a tone.
  SetOptions({{"LinearizationType", "Density"}, {"LinearizationTVI", "0 0 0 0"}});
  const double plain = Calc(half)[0];
  profiler.SetOption("LinearizationTVI", "12 12 12 12");
  EXPECT_NEAR(Calc(half)[0], plain + 12, 3);
  // A last gain that isn't 0, an odd count, and fewer than two pairs. Channels count from 0, so
  // these are for magenta.
  for (const char* gains : {"0 0 50 12 100 1", "0 0 100", "0 0"}) {
    profiler.SetOption("LinearizationTVIChannel1", gains);
    EXPECT_ERROR(3, profiler.CalcProfile());
  }
  SetOptions({{"LinearizationTVIChannel1", ""}, {"DstProfile", ""}});
  BVMatrix inks = ramps;
  // Now no patch prints yellow. The gains of 12 are still set, and the error has to name the ink.
  inks.SetRow(2, BVVector(ramps.GetCols()));
  profiler.SetData(inks, colors->ApplyMatrix(inks));
  try {
    profiler.CalcProfile();
    ADD_FAILURE() << "yellow was not printed";
  } catch (const BVError& error) {
    EXPECT_EQ(error.GetCode(), BVError::NotFound);
    EXPECT_NE(std::string(error.GetMessage()).find("Yellow"), std::string::npos);
  }
  profiler.SetData(BVMatrix(), BVMatrix());
  profiler.SetOption("DstProfile", kPressFile.GetPath());
  SetOptions({{"LinearizationType", "G7-CMYK"}});
  EXPECT_LT(Calc(BVVector(4, kColorCMYK)).GetMax(), 0.1);
}

TEST_F(InkLinks, FittedCurves) {
  const BVMatrix ramps = NewLinearizationRamps(kColorCMYK);
  // The measured values are device values, too, at 0.8 of the ramps, so the curve takes 50 to 0.8
  // * 50 = 40.
  profiler.SetData(ramps, ramps * 0.8);
  SetOptions({{"ProfileType", "LinearizationDeviceLink"}, {"LinearizationType", "Curves"}});
  EXPECT_NEAR(Calc(BVVector(4, kColorCMYK, 50))[0], 40, 0.5);
  // No channel has a tone above 0, which "Curves" reports as DivZero, where tone gains use
  // NotFound.
  profiler.SetData(BVMatrix(4, 5, kColorCMYK), BVMatrix(4, 5, kColorCMYK));
  EXPECT_ERROR(22, profiler.CalcProfile());
  // Lab values are colors, not device values that a curve could lead to.
  profiler.SetData(ramps, ConvertColors(kColorLab, ramps));
  EXPECT_ERROR(3, profiler.CalcProfile());
}

// A negative number asks for a search, too, but sets its limit.
TEST_F(InkLinks, SearchedCurvesKeepTheirLimits) {
  // Cyan and light cyan with even tones.
  const u32 type = BVColors::GetNColorType(5);
  const BVMatrix inks = MakeGridPatches(type, 3);
  BVMatrix lab(3, inks.GetCols(), kColorLab);
  for (i32 i = 0; i < inks.GetCols(); ++i) {
    const BVVector ink = inks.GetColumn(i) / 100;
    // Solid cyan alone leaves 1 - 0.8 = 0.2 and light cyan alone 0.7, so their L values are 20 and
    // 70.
    const double cyan = (1 - 0.8 * ink[0]) * (1 - 0.3 * ink[4]);
    lab.SetColumn(i, BVVector(3, kColorLab, 100 * cyan * (1 - 0.5 * ink[1]) * (1 - 0.9 * ink[3]),
                              40 * ink[1] - 50 * (1 - cyan), 80 * ink[2] - 50 * (1 - cyan)));
  }
  profiler.SetData(inks, lab);
  // Four channels pass straight on; light cyan, channel 4, gets its ink from the split curves.
  SetOptions({{"ProfileType", "InkSplitDeviceLink"}, {"InkSplitChannels", "4 5 0 0 1 1 2 2 3 3"}});
  const auto getSolid = [this](const char* first) {
    // The argument is the second of the four parameters, and the other three are searched.
    profiler.SetOption("InkSplitCurves", BVString("0 4 Auto ") + first + " Auto Auto");
    return Calc(BVVector(4, kColorCMYK, 100, 0, 0, 0))[0];
  };
  EXPECT_GT(getSolid("Auto"), 95);
  // "-1" is treated as "Auto", so both begin the search with the same numbers, while -60 is passed
  // on and holds solid cyan near 60.
  EXPECT_NEAR(getSolid("-1"), getSolid("Auto"), 0.1);
  EXPECT_LT(getSolid("-60"), 65);
}

}  // namespace
