// A press that prints an orange beside its CMYK, linked to one without.
#include <random>

#include "base/core/Error_test.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/model/Press_test.h"
#include "device/profile/ICCProfilePrtr.h"
#include "link/Profiles_test.h"
#include "profiler/calc/PressWithBlackFirst_test.h"
#include "profiler/calc/Profiler.h"

namespace {

// Calculates links from a press with one measured extra ink to a press without it, and compares
// what they print with the colours expected. SetUp fixes the kind of link, the destination and the
// tints of an orange; the tests then set a source and further options, run CalcProfile and apply
// the result, except for the last one, which calls AdjustSpotData directly. The forward
// transformation in colors serves both to predict and to judge colours. CalcDifference reads the
// latest result of the profiler, so a calculation has to come first.
class MergeLinks : public testing::Test {
 protected:
  void SetUp() override {
    // GTEST_SKIP returns from SetUp, so colors stays null, and the body of the test is not run.
    if (!HasProfiles()) GTEST_SKIP() << "the profiles of Debian's packages are missing";
    BVICCProfile press;
    press.ReadFile(kPressFile);
    colors = press.GetForwardTrafo(3);
    profiler.SetOption("ProfileType", "MergeDeviceLink");
    profiler.SetOption("DstProfile", kPressFile.GetPath());
    profiler.SetOption("Rendering", "3");
    SetTints({0, 20, 40, 60, 80, 100}, 4);
  }
  // Orange is paper with less and less of the short waves.
  BVVector SeeOrange(double tint) const {
    const BVVector paper = ConvertColor(kColorXYZ, colors->Apply(BVVector(4, kColorCMYK)));
    const double t = tint / 100;
    // Tint 60 gives t = 0.6 and leaves 0.76, 0.67 and 0.46 of the paper's X, Y and Z; the solid
    // leaves 0.6, 0.45 and 0.1.
    return BVVector(3, kColorXYZ, paper[0] * (1 - 0.4 * t), paper[1] * (1 - 0.55 * t),
                    paper[2] * (1 - 0.9 * t));
  }
  void SetTints(const BVArray<i32>& tints, i32 process) {
    // process is the number of channels before the orange and so its row as well. 4 gives a 5CLR
    // press, 3 a 4CLR one, and the process inks stay at zero in the patches.
    BVMatrix device(process + 1, tints.GetCount(), BVColors::GetNCLRColorType(process + 1));
    BVMatrix measured(3, tints.GetCount(), kColorXYZ);
    for (i32 i = 0; i < tints.GetCount(); ++i) {
      device.At(process, i) = tints.GetAt(i);
      measured.SetColumn(i, SeeOrange(tints.GetAt(i)));
    }
    profiler.SetData(device, measured);
  }
  double CalcDifference(const BVVector& in, const BVVector& expected) {
    const BVVector result = profiler.GetResult().GetForwardTrafo(0)->Apply(in);
    return BVColorDifference(kDeltaE2000).CalcDelta(colors->Apply(result), expected);
  }

  BVTNRProfiler profiler;
  BVPtr<BVTrafo> colors;
};

TEST_F(MergeLinks, ExtraInksFromCMYK) {
  profiler.SetOption("SrcProfile", kPressFile.GetPath());
  for (const char* method : {"0", "1"}) {
    profiler.SetOption("MergeMethod", method);
    profiler.CalcProfile();
    const BVICCProfile& link = profiler.GetResult();
    const u32 type = link.GetColorSpace();
    EXPECT_EQ(type, FourCC("5CLR")) << method;
    EXPECT_EQ(link.GetPCS(), kColorCMYK);
    EXPECT_TRUE(link.FindTag(FourCC("clrt")));
    BVVector color(5, type, 20, 30, 10);
    EXPECT_LT(CalcDifference(color, colors->Apply(BVVector(4, kColorCMYK, 20, 30, 10))), 2)
        << method;
    color = BVVector(5, type);
    color[4] = 60;
    EXPECT_LT(CalcDifference(color, SeeOrange(60)), 3) << method;
  }
}

TEST_F(MergeLinks, FindBlackInFrontOnEitherSide) {
  const BVPtr<BVICCProfile> press = NewPressWithBlackFirst();
  profiler.SetOption("DLType", "2");
  const auto calc = [this](const BVVector& color) {
    profiler.CalcProfile();
    return profiler.GetResult().GetForwardTrafo(0)->Apply(color);
  };
  const u32 type = FourCC("5CLR");
  profiler.SetOption("SrcProfile", kPressFile.GetPath());
  const BVVector inks = calc(BVVector(5, type, 50, 20, 40, 30));
  profiler.SetOptionProfile("DstProfile", press.Get());
  // This destination takes black first, so the CMYK result is expected as K, C, M, Y.
  const BVVector moved = BVVector::Of(inks[3], inks[0], inks[1], inks[2]);
  EXPECT_LT(MaxDistance(calc(BVVector(5, type, 50, 20, 40, 30)), moved), 2);
  profiler.SetOptionProfile("SrcProfile", press.Get());
  profiler.SetOption("DstProfile", kPressFile.GetPath());
  // The same inks as before, with the 30 of the black moved to the front of the source.
  EXPECT_LT(MaxDistance(calc(BVVector(5, type, 30, 50, 20, 40)), inks), 2);
}

TEST_F(MergeLinks, ProcessInksOfAnotherPressKeepTheirColors) {
  const BVPtr<BVICCProfilePrtr> other = BVNew<BVICCProfilePrtr>();
  other->CalcPrtrTables(BVNew<TestPress>(4, 0.6).Get(), {0, 9, 0, 0, 9, 0, 0});
  BVICCProfile press;
  press.ReadFile(kPressFile);
  profiler.SetOptionProfile("SrcProfile", other.Get());
  profiler.SetOption("MergeMethod", "1");
  // An empty Rendering leads to the default of the spot colour path, which is intent 3.
  for (const auto& [rendering, intent] : {std::pair{"1", 1}, {"", 3}}) {
    profiler.SetOption("Rendering", rendering);
    profiler.CalcProfile();
    const BVVector inks =
        profiler.GetResult().GetForwardTrafo(0)->Apply(BVVector(5, FourCC("5CLR"), 30, 20, 40));
    const BVVector color =
        other->GetForwardTrafo(intent)->Apply(BVVector(4, kColorCMYK, 30, 20, 40));
    EXPECT_LT(
        BVColorDifference(kDeltaE2000).CalcDelta(press.GetForwardTrafo(intent)->Apply(inks), color),
        2)
        << intent;
  }
}

TEST_F(MergeLinks, ExtraInksFromRGB) {
  profiler.SetOption("SrcProfile", kScreenFile.GetPath());
  SetTints({0, 20, 40, 60, 80, 100}, 3);
  for (const char* method : {"0", "1"}) {
    profiler.SetOption("MergeMethod", method);
    profiler.CalcProfile();
    const u32 type = profiler.GetResult().GetColorSpace();
    EXPECT_EQ(type, FourCC("4CLR")) << method;
    BVICCProfile screen;
    screen.ReadFile(kScreenFile);
    // Channels in percent.
    const BVVector brown = screen.GetForwardTrafo(3)->Apply(BVVector(3, kColorRGB, 153, 102, 76.5));
    EXPECT_LT(CalcDifference(BVVector(4, type, 60, 40, 30, 0), brown), 3) << method;
  }
}

// The extra ink is one of the press's own: the link prints it over the others as the press does.
TEST_F(MergeLinks, InksOfThePressOverOthers) {
  profiler.SetOption("SrcProfile", kPressFile.GetPath());
  profiler.SetOption("MergeMethod", "1");
  std::mt19937 random;
  for (i32 ink = 0; ink < 4; ++ink) {
    BVMatrix device(5, 11, FourCC("5CLR")), measured(3, 11, kColorXYZ);
    BVVector solid(4, kColorCMYK);
    for (i32 i = 0; i < 11; ++i) {
      // After the loop solid holds this ink at 100 and the others at zero, and the mixtures below
      // start from it.
      device.At(4, i) = solid[ink] = 10 * i;
      measured.SetColumn(i, ConvertColor(kColorXYZ, colors->Apply(solid)));
    }
    profiler.SetData(device, measured);
    profiler.CalcProfile();
    double sum = 0;
    for (i32 i = 0; i < 400; ++i) {
      BVVector document(5, device.GetType()), printed = solid;
      for (i32 k = 0; k < 4; ++k) {
        if (k != ink) document[k] = printed[k] = static_cast<i32>(random() % 101);
      }
      // document[ink] is still 0: channel 4 prints the ink in its place, which printed has at 100
      // from solid.
      document[4] = 100;
      sum += CalcDifference(document, colors->Apply(printed));
    }
    EXPECT_LT(sum / 400, 1.5) << ink;
  }
}

TEST_F(MergeLinks, SpotColoursNeedTheirSolids) {
  profiler.SetOption("SrcProfile", kPressFile.GetPath());
  SetTints({0, 50, 99}, 4);
  for (const char* method : {"0", "1"}) {
    profiler.SetOption("MergeMethod", method);
    // Tint 99 fails both ways: it is too far from the solid for the ink model and below the 99.9
    // that a spot colour requires.
    EXPECT_ERROR(9, profiler.CalcProfile());
  }
}

TEST_F(MergeLinks, SpotColoursOnAnotherWhite) {
  const BVMatrix measured(SeeOrange(60));
  EXPECT_EQ(profiler.AdjustSpotData(measured), measured);
  profiler.SetOption("MixInkRefWhite", "XYZ 60 60 60");
  const BVVector paper = SeeOrange(0);
  // What is transparent loses the reference white and takes on that of the paper.
  EXPECT_NEAR(profiler.AdjustSpotData(measured).Get(0, 0), measured.Get(0, 0) * paper[0] / 60,
              0.01);
  profiler.SetOption("MixInkOpacity", "100");
  // At 100 percent the ink hides the paper, so the reference white must not matter.
  EXPECT_EQ(profiler.AdjustSpotData(measured), measured);
}

}  // namespace
