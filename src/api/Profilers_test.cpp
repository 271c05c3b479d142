/*
 * Takes the profiler through its C interface as a host would. The fixture simulates a press, hands
 * its answers to a new profiler as measurements, and frees the profiler when the test ends. The
 * tests calculate, cancel, save and reread profiles, ask for the separation, and provoke errors
 * whose numeric codes they compare. Progress callbacks get their state through the user pointer,
 * and a non-zero answer from them ends the calculation and becomes its result.
 */
#include <cstring>
#include <gtest/gtest.h>

#include "api/DataSet.h"
#include "base/platform/Platform_test.h"
#include "chart/model/ColorSet.h"
#include "color/cie/Spectra.h"
#include "device/model/Press_test.h"
#include "TintoraProfiler.h"

namespace {

// What a host does: a measured chart goes in, a profile comes out.
class Profilers : public TestFolder {
 protected:
  // The members below are initialized before this body runs, so the profiler and both matrices are
  // ready. EXPECT is used because the ASSERT macros return from the function, which a constructor
  // does not allow.
  Profilers() {
    for (const char* name :
         {"GridA2B0", "GridA2B1", "GridA2B2", "GridB2A0", "GridB2A1", "GridB2A2"}) {
      EXPECT_EQ(BVSetProfilerOption(profiler, name, "9"), 0);
    }
    BVVectorDataSet values = MatrixToDataSet(&device), colors = MatrixToDataSet(&measured);
    EXPECT_EQ(
        BVSetProfilerData(profiler, static_cast<uint32_t>(device.GetCols()), &values, &colors), 0);
  }
  ~Profilers() override { BVFreeBVProfilerRef(profiler); }

  // Gives back the fixture's one buffer: the next call overwrites the text, so it has to be
  // compared first.
  const char* GetOption(const char* name) {
    EXPECT_EQ(BVGetProfilerOption(profiler, name, text), 0);
    return text;
  }

  // The order of the members counts: the measurements are made from the press and the device
  // values, which must exist by then.
  TestPress press;
  const BVMatrix device = MakeGridPatches(kColorCMYK, 4), measured = press.ApplyMatrix(device);
  BVProfilerRef profiler = BVNewBVProfilerRef();
  // Reading an option passes no size, so the buffer has to be large enough for the longest answer.
  char text[2000] = "";
};

struct Calls {
  int count, permille;
};

// Progress may stand still but not go back. Negative values are counted as calls and leave the
// highest value alone: -1, 0, 5, 5 gives a count of 4 and a permille of 5, after which 3 would
// fail.
int32_t CountCalls(int32_t permille, int32_t total, void* user) {
  Calls& calls = *static_cast<Calls*>(user);
  EXPECT_EQ(total, 1000);
  EXPECT_LE(permille, 1000);
  if (permille >= 0) {
    EXPECT_GE(permille, calls.permille);
    calls.permille = permille;
  }
  ++calls.count;
  return 0;
}

// 300 still goes on, 301 stops.
int32_t CancelInTheMiddle(int32_t permille, int32_t, void*) {
  return permille > 300 ? 56 : 0;
}

TEST_F(Profilers, ProfileFromAChart) {
  BVICCProfileRef profile = BVNewICCProfileRef();
  Calls calls{};
  EXPECT_EQ(BVCalcProfile(profiler, profile, CountCalls, &calls), 0);
  EXPECT_GT(calls.count, 10);
  BVTrafoRef forward = nullptr;
  ASSERT_EQ(BVGetICCProfileTrafo(&forward, profile, 1, 3), 0);
  const double cmyk[4] = {20, 30, 40, 10};
  double lab[3];
  EXPECT_EQ(BVDoTrafo(forward, cmyk, lab), 0);
  // The profile has to predict the press: its Lab value may lie less than 3 away from what the
  // press itself gives for the same inks.
  EXPECT_LT(MaxDistance(BVVector(3, kColorLab, lab), press.Apply(BVVector(4, kColorCMYK, cmyk))),
            3);
  // An empty answer would be read as 0 and fail as well.
  EXPECT_GT(std::atof(GetOption("ProfilingTime")), 0);

  // Cancelled, and again into a file.
  EXPECT_EQ(BVCalcProfile(profiler, profile, CancelInTheMiddle, nullptr), 56);
  const std::string path = folder + "press.icc";
  BVFileSpecRef file = BVName2FileSpec(BVNewFileSpecRef(), path.c_str());
  EXPECT_EQ(BVSaveProfile(profiler, file, nullptr, nullptr), 0);
  EXPECT_EQ(BVReadProfile(profile, file), 0);
  // The options come from the profile that was just saved.
  EXPECT_EQ(BVImportProfilerOptions(profiler, file), 0);
  EXPECT_STREQ(GetOption("SrcType"), "CMYK");
  BVFreeFileSpecRef(file);
  BVFreeBVTrafoRef(forward);
  BVFreeICCProfileRef(profile);
}

// Before there is any progress to tell.
TEST_F(Profilers, AHostIsHeardWhileThePressIsModelled) {
  const BVICCProfileRef profile = BVNewICCProfileRef();
  int questions = 0;
  // Only negative values count as questions. The first three are answered with 0, the fourth with
  // 56. A positive value arriving earlier is answered with 1, which would end the calculation with
  // the wrong code and fail the test.
  const BVProgressCallback ask = [](int permille, int, void* user) {
    return permille < 0 && ++*static_cast<int*>(user) == 4 ? 56 : permille > 0;
  };
  EXPECT_EQ(BVCalcProfile(profiler, profile, ask, &questions), 56);
  BVFreeICCProfileRef(profile);
}

TEST_F(Profilers, Separation) {
  BVTrafoRef separation = BVGetProfilerSeparation(profiler);
  ASSERT_TRUE(separation);
  const double cmy[3] = {60, 60, 60};
  double cmyk[4];
  EXPECT_EQ(BVDoTrafo(separation, cmy, cmyk), 0);
  EXPECT_GT(cmyk[3], 20);
  BVFreeBVTrafoRef(separation);
  // With this mode the same profiler gives no separation.
  EXPECT_EQ(BVSetProfilerOption(profiler, "GetSeparationMode", "0"), 0);
  EXPECT_FALSE(BVGetProfilerSeparation(profiler));
  // A transform takes the place of measurements, until it is taken away.
  EXPECT_EQ(BVSetProfilerTrafo(profiler, nullptr), 0);
}

TEST_F(Profilers, ErrorsAndOptions) {
  BVICCProfileRef profile = BVNewICCProfileRef();
  EXPECT_EQ(BVSetProfilerOption(profiler, "ProfileType", "Nothing"), 3);
  EXPECT_EQ(BVTintoraGetInfo("LastErrorString", text, sizeof text), 0);
  EXPECT_NE(std::strstr(text, "ProfileType = Nothing"), nullptr) << text;
  EXPECT_EQ(BVCalcProfile(profiler, profile, nullptr, nullptr), 3);
  // The failed calculation has replaced the error of the option, so the text no longer names
  // ProfileType.
  EXPECT_EQ(BVGetProfilerOption(nullptr, "LastErrorString", text), 0);
  EXPECT_STREQ(text, "ArgErr");
  EXPECT_EQ(BVGetProfilerOption(nullptr, "Version", text), 0);
  EXPECT_NE(std::strlen(text), 0u);
  EXPECT_STREQ(GetOption("Unheard"), "");
  EXPECT_EQ(BVSetOptionProfile(profiler, "Profile", profile), 3);
  EXPECT_EQ(BVSetOptionProfile(profiler, "SrcProfile", profile), 0);
  EXPECT_STREQ(GetOption("SrcProfile"), "BVICCProfileRef");
  BVFreeICCProfileRef(profile);

  // Options of the whole library need no profiler.
  EXPECT_EQ(BVSetProfilerOption(nullptr, "DensityMode", "Nothing"), 3);
  // Sets the mode that is already in force, so that other tests in the process find it unchanged.
  EXPECT_EQ(BVSetProfilerOption(nullptr, "DensityMode", GetDensityModeName(GetDensityMode())), 0);
  EXPECT_EQ(BVSetProfilerOption(nullptr, "Rendering", "1"), 3);
  EXPECT_EQ(BVSetProfilerOption(nullptr, nullptr, nullptr), 3);
  EXPECT_EQ(BVGetProfilerOption(nullptr, "Rendering", text), 3);
  EXPECT_EQ(BVGetProfilerOption(profiler, nullptr, text), 3);
  EXPECT_EQ(BVSetProfilerData(nullptr, 0, nullptr, nullptr), 3);
  EXPECT_EQ(BVCalcProfile(profiler, nullptr, nullptr, nullptr), 3);
  EXPECT_EQ(BVSaveProfile(profiler, nullptr, nullptr, nullptr), 3);
  EXPECT_EQ(BVExportProfilerOptions(nullptr, nullptr), 0);
  EXPECT_EQ(BVImportProfilerOptions(nullptr, nullptr), 0);
  EXPECT_FALSE(BVGetProfilerSeparation(nullptr));
  BVFreeBVProfilerRef(nullptr);
}

TEST_F(Profilers, OnlyMixProfilersTakeAPress) {
  BVProfilerRef mixer = BVNewMixProfilerRef();
  // A relative path: the tests have to run from the folder that contains "tests".
  BVFileSpecRef file = BVName2FileSpec(BVNewFileSpecRef(), "tests/data/icc/printer.icc");
  EXPECT_EQ(BVSetMixProfilerProfile(mixer, file), 0);
  // The same file was accepted a line earlier, so it is the kind of profiler that is refused.
  EXPECT_EQ(BVSetMixProfilerProfile(profiler, file), 3);
  EXPECT_EQ(BVSetMixProfilerProfile(mixer, nullptr), 3);
  BVFreeFileSpecRef(file);
  BVFreeBVProfilerRef(mixer);
}

}  // namespace
