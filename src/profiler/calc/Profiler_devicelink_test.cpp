// Device links against the colours of the devices that they lead between.
#include "base/core/Error_test.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/space/Colors.h"
#include "icc/profile/ProfileSettings.h"
#include "link/Profiles_test.h"
#include "profiler/calc/Profiler.h"

namespace {

class DeviceLinks : public testing::Test {
 protected:
  void SetUp() override {
    if (!HasProfiles()) GTEST_SKIP() << "the profiles of Debian's packages are missing";
    profiler.SetOption("ProfileType", "DeviceLink");
    profiler.SetOption("DstProfile", kPressFile.GetPath());
  }
  void SetOptions(std::initializer_list<std::pair<const char*, const char*>> options) {
    for (const auto& [key, value] : options) profiler.SetOption(key, value);
  }
  static BVPtr<BVTrafo> GetColors(const BVFileSpec& file, i32 intent) {
    BVICCProfile profile;
    profile.ReadFile(file);
    return profile.GetForwardTrafo(intent);
  }

  BVTNRProfiler profiler;
};

TEST_F(DeviceLinks, KeepColoursThatCanBePrinted) {
  SetOptions({{"SrcProfile", kPressFile.GetPath().CStr()}, {"Rendering", "1"}});
  for (const char* type : {"0", "1", "6", "9"}) {
    profiler.SetOption("DLType", type);
    profiler.CalcProfile();
    const BVICCProfile& link = profiler.GetResult();
    EXPECT_EQ(link.GetDeviceClass(), FourCC("link"));
    EXPECT_EQ(link.GetPCS(), kColorCMYK);
    EXPECT_TRUE(link.FindTag(FourCC("pseq")));
    const BVPtr<BVTrafo> colors = GetColors(kPressFile, 1);
    const BVMatrix patches = MakeRandomPatches(kColorCMYK, 200, 0, 5) * 0.6;
    const BVMatrix result = link.GetForwardTrafo(0)->ApplyMatrix(patches);
    EXPECT_LT(BVColorDifference(kDeltaE2000)
                  .CalcDeltas(colors->ApplyMatrix(patches), colors->ApplyMatrix(result))
                  .GetMean(),
              1)
        << type;
  }
}

}  // namespace
