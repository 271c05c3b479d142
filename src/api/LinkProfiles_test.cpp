// Device links from two profiles, as a host makes them.
#include <gtest/gtest.h>

#include "base/platform/Platform_test.h"
#include "base/platform/System.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileSettings.h"
#include "link/DeviceLinkParams.h"
#include "link/Profiles_test.h"
#include "math/trafo/Trafo.h"
#include "TintoraProfiler.h"

namespace {

// Makes a handle as a host would. The caller has to free it, which TearDown does for the three of
// the fixture.
BVFileSpecRef NewFile(const BVFileSpec& file) {
  return BVName2FileSpec(BVNewFileSpecRef(), file.GetPath().CStr());
}

// Holds handles to a screen profile, a press profile and an output path in the folder of the test.
// The output handle names a file that does not exist until a test writes it.
class LinkProfiles : public TestFolder {
 protected:
  void SetUp() override {
    // Skipping comes before any handle is made, since the tests need real profiles on the machine.
    if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
    screen_ = NewFile(kScreenFile);
    press_ = NewFile(kPressFile);
    output_ = NewFile(GetOutput());
  }
  void TearDown() override {
    for (BVFileSpecRef file : {screen_, press_, output_}) BVFreeFileSpecRef(file);
  }
  BVFileSpec GetOutput() const { return BVFileSpec((folder + "link.icc").c_str()); }

  // Null from the start, because googletest calls TearDown even if SetUp has skipped.
  BVFileSpecRef screen_ = nullptr, press_ = nullptr, output_ = nullptr;
};

TEST_F(LinkProfiles, FileConvertsAsTheTransformDoes) {
  int last = 0;
  // Keeps the last permille reported. Zero tells the library to go on.
  const BVProgressCallback report = [](int permille, int, void* user) {
    *static_cast<int*>(user) = permille;
    return 0;
  };
  ASSERT_EQ(BVLinkProfiles(output_, screen_, press_, 33, 1, 0, report, &last), 0);
  EXPECT_EQ(last, 1000);
  BVICCProfile profile;
  profile.ReadFile(GetOutput());
  EXPECT_EQ(profile.GetDeviceClass(), FourCC("link"));
  // The description comes from the name of the output file, without its folder.
  EXPECT_EQ(profile.GetName(), "link.icc");
  EXPECT_EQ(profile.GetHeader().renderingIntent, 1u);
  EXPECT_TRUE(profile.FindTag(FourCC("pseq")));
  for (const bool isDestination : {false, true}) {
    BVICCProfile device;
    device.ReadFile(isDestination ? kPressFile : kScreenFile);
    // The link may record either the name of a device profile or a path, and a path has to lead to
    // a file.
    const BVString recorded = GetDeviceLinkProfile(profile, isDestination, false);
    EXPECT_TRUE(recorded == device.GetName() || BVSystem::FileExists(BVFileSpec(recorded)))
        << recorded.CStr();
  }

  BVTrafoRef trafo = nullptr;
  // The same profiles, intent and link type as above, now without a file, as the reference for the
  // table.
  ASSERT_EQ(BVLinkProfiles2Trafo(&trafo, screen_, press_, 1, 0), 0);
  const auto link = profile.GetForwardTrafo(1);
  for (const BVVector& rgb : {BVVector(3, kColorRGB, 200, 100, 50), BVVector(3, kColorRGB, 9, 9, 9),
                              BVVector(3, kColorRGB, 255, 255, 255)}) {
    double in[3], out[4];
    rgb.GetValues(in);
    EXPECT_EQ(BVDoTrafo(trafo, in, out), 0);
    const BVVector inks = link->Apply(rgb);
    // The written profile interpolates in a grid of 33 points per channel, so its inks may differ
    // a little from those of the direct transform.
    for (i32 i = 0; i < 4; ++i) EXPECT_NEAR(inks[i], out[i], 1.5) << rgb.ToText().CStr();
  }
  BVFreeBVTrafoRef(trafo);
}

TEST_F(LinkProfiles, FromMeasuredPatches) {
  // A chart whose print was a little too dark.
  constexpr i32 kCount = 81;
  const auto getPatch = [](int32_t index, double* values, void*) -> int32_t {
    // The index is read in base 3 with steps of 0, 50 and 100, and 3^4 = 81 patches cover all
    // combinations. Index 5 has the digits 2, 1, 0, 0 and gives 100, 50, 0, 0.
    for (int i = 0; i < 4; ++i, index /= 3) values[i] = 50 * (index % 3);
    return 0;
  };
  const auto getColor = [](int32_t index, double* values, void* user) -> int32_t {
    double device[4];
    // The same digits as in getPatch, so that each color belongs to the patch of its index.
    for (int i = 0; i < 4; ++i, index /= 3) device[i] = 50 * (index % 3);
    const BVVector lab = static_cast<BVTrafo*>(user)->Apply(
        BVVector(4, kColorCMYK, device[0], device[1], device[2], device[3]));
    // Only the lightness is lowered, for example from 80 to 76; a and b stay as the profile
    // predicts.
    for (int i = 0; i < 3; ++i) values[i] = lab[i] * (i ? 1 : 0.95);
    return 0;
  };
  BVICCProfile press;
  press.ReadFile(kPressFile);
  const auto forward = press.GetForwardTrafo(3);
  const uint32_t kCMYK = BV_SIGNATURE('C', 'M', 'Y', 'K'), kLab = BV_SIGNATURE('L', 'a', 'b', ' ');
  // The color set holds a bare pointer to the forward transform, so forward must live until the
  // export returns.
  const BVVectorDataSet device{kCMYK, getPatch, nullptr}, colors{kLab, getColor, forward.Get()};
  // Source and destination are the same press, so any change of the inks comes from the
  // measurements alone.
  ASSERT_EQ(BVLinkProfilesEx(output_, press_, press_, kCount, &device, &device, &colors, 9, 3,
                             nullptr, nullptr),
            0);
  BVICCProfile profile;
  profile.ReadFile(GetOutput());
  const BVVector middle = BVVector(4, kColorCMYK, 50, 50, 50, 0);
  // The patch holds 150 of ink. As the print came out too dark, the link has to take some away.
  EXPECT_LT(profile.GetForwardTrafo(0)->Apply(middle).GetSum(), 148);
  // Only the intent differs from the call that worked, so the refusal is due to it.
  EXPECT_EQ(BVLinkProfilesEx(output_, press_, press_, kCount, &device, &device, &colors, 9, 0,
                             nullptr, nullptr),
            3);
}

// The chart between which such links are interpolated has few dark patches.
TEST_F(LinkProfiles, DarkColorsTakeNoMoreInkThanThePressPrints) {
  BVICCProfile press, link;
  press.ReadFile(kPressFile);
  double most = 0;
  // Yields the total ink of the darkest color of the press, the measure for the check below.
  press.CalcDeviceBlack(kIntentPerceptual, &most);
  ASSERT_EQ(BVLinkProfiles(output_, press_, press_, 9, kIntentRelative, kLinkPreferBlack, nullptr,
                           nullptr),
            0);
  link.ReadFile(GetOutput());
  // A regular grid of patches also hits colors between those of the chart, where an interpolation
  // could overshoot.
  const BVMatrix printed = link.GetForwardTrafo(0)->ApplyMatrix(MakeGridPatches(kColorCMYK, 6));
  double total = 0;
  for (i32 i = 0; i < printed.GetCols(); ++i) {
    total = std::max(total, printed.GetColumn(i).GetSum());
  }
  EXPECT_LT(total, most + 0.5);
  // The lower bound catches a limit that cuts too much and makes the dark colors pale.
  EXPECT_GT(total, most - 10);
}

// The search for the inks takes nearly all the time.
TEST_F(LinkProfiles, AHostIsHeardWhileInksAreSearched) {
  int calls = 0;
  const BVProgressCallback report = [](int permille, int, void* user) {
    // Counts only reports from the first half, the part BVLinkProfiles gives to the search. Those
    // at its edges would come even from a silent search.
    if (permille > 0 && permille < 500) ++*static_cast<int*>(user);
    return permille > 300 ? 56 : 0;
  };
  // The value the callback returned comes back unchanged, so a host can recognize its own cancel.
  EXPECT_EQ(BVLinkProfiles(output_, press_, press_, 9, 0, 1, report, &calls), 56);
  EXPECT_GT(calls, 5);
}

TEST_F(LinkProfiles, WhatIsRefused) {
  BVTrafoRef trafo = nullptr;
  EXPECT_EQ(BVLinkProfiles2Trafo(nullptr, screen_, press_, 1, 0), 3);
  EXPECT_EQ(BVLinkProfiles(output_, screen_, nullptr, 9, 1, 0, nullptr, nullptr), 3);
  // The output path serves as a destination here; nothing has been written to it yet.
  EXPECT_EQ(BVLinkProfiles2Trafo(&trafo, screen_, output_, 1, 0), 12);  // no such file
  char last[1000];
  EXPECT_EQ(BVGetProfilerOption(nullptr, "LastErrorString", last), 0);
  EXPECT_STREQ(last, "FileNotOpen");
  // An unknown link type fails while the link is built, so trafo keeps its null.
  EXPECT_EQ(BVLinkProfiles2Trafo(&trafo, screen_, press_, 1, 99), 1);
  EXPECT_EQ(trafo, nullptr);
  const BVProgressCallback cancel = [](int, int, void*) { return 56; };
  EXPECT_EQ(BVLinkProfiles(output_, screen_, press_, 9, 1, 0, cancel, nullptr), 56);
  // Cancelling at the first report must not leave a half-finished profile.
  EXPECT_FALSE(Exists("link.icc"));
}

}  // namespace
