// Every profile that the machine has, through the exported functions; Little CMS is the judge.
#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <lcms2.h>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "TintoraProfiler.h"

namespace {

constexpr char kFolder[] = "/usr/share/color";

std::string ReadFile(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

std::set<std::string> FindProfiles() {
  std::set<std::string> files;
  if (!std::filesystem::exists(kFolder)) return files;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(kFolder)) {
    std::string extension = entry.path().extension();
    for (char& letter : extension) letter = static_cast<char>(std::tolower(letter));
    if (extension != ".icc" && extension != ".icm") continue;
    const std::string bytes = ReadFile(entry.path());
    if (bytes.size() > 8 && bytes[8] < 5) files.insert(entry.path());  // 5 is another format
  }
  return files;
}

// The tags of a profile as they stand in it: signature and data.
std::set<std::string> GetTags(const std::string& profile) {
  const auto number = [&profile](size_t at) {
    size_t value = 0;
    for (size_t i = at; i < at + 4; ++i)
      value = value << 8 | static_cast<unsigned char>(profile[i]);
    return value;
  };
  std::set<std::string> tags;
  for (size_t i = 0, entry = 132; i < number(128); ++i, entry += 12) {
    tags.insert(profile.substr(entry, 4) + profile.substr(number(entry + 4), number(entry + 8)));
  }
  return tags;
}

class Profile {
 public:
  explicit Profile(const std::string& bytes) : handle(BVNewICCProfileRef()) {
    EXPECT_EQ(BVReadProfileFromMemory(handle, bytes.data(), static_cast<uint32_t>(bytes.size())),
              0);
  }
  ~Profile() { BVFreeICCProfileRef(handle); }
  Profile(const Profile&) = delete;
  Profile& operator=(const Profile&) = delete;

  const BVICCProfileRef handle;
};

using Color = std::vector<double>;

// Both libraries between the device and XYZ with 1 for white. Device channels run from 0 to 1 as in
// the profile.
class Judge {
 public:
  Judge(const std::string& bytes, const Profile& profile, uint32_t intent, bool compensates)
      : profile_(cmsOpenProfileFromMem(bytes.data(), static_cast<uint32_t>(bytes.size()))),
        xyz_(cmsCreateXYZProfile()),
        space_(cmsGetColorSpace(profile_)) {
    // Between profiles of version 4 Little CMS compensates unasked.
    cmsSetProfileVersion(xyz_, cmsGetProfileVersion(profile_));
    const uint32_t flags = cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE |
                           (compensates ? cmsFLAGS_BLACKPOINTCOMPENSATION : 0);
    const uint32_t device = FLOAT_SH(1) |
                            COLORSPACE_SH(static_cast<uint32_t>(_cmsLCMScolorSpace(space_))) |
                            CHANNELS_SH(cmsChannelsOf(space_));
    forward_ = cmsCreateTransform(profile_, device, xyz_, TYPE_XYZ_DBL, intent, flags);
    inverse_ = cmsCreateTransform(xyz_, TYPE_XYZ_DBL, profile_, device, intent, flags);
    const uint32_t code = compensates ? 10 : intent;
    EXPECT_EQ(BVGetICCProfileTrafo(&ourForward_, profile.handle, 1, code), 0);
    EXPECT_EQ(BVGetICCProfileTrafo(&ourInverse_, profile.handle, 0, code), 0);
  }
  ~Judge() {
    BVFreeBVTrafoRef(ourForward_);
    BVFreeBVTrafoRef(ourInverse_);
    cmsDeleteTransform(forward_);
    cmsDeleteTransform(inverse_);
    cmsCloseProfile(xyz_);
    cmsCloseProfile(profile_);
  }
  Judge(const Judge&) = delete;
  Judge& operator=(const Judge&) = delete;

  Color Forward(Color device) const {
    for (double& channel : device) channel *= GetInkScale();
    Color xyz(3);
    cmsDoTransform(forward_, device.data(), xyz.data(), 1);
    // Lab ends at white since version 4; Little CMS follows the formula of a curve beyond it.
    if (cmsGetPCS(profile_) == cmsSigLabData && cmsGetProfileVersion(profile_) >= 4) {
      const double brightness = std::max(xyz[1], 1.0);
      for (double& value : xyz) value /= brightness;
    }
    return Clip(xyz);
  }
  Color Inverse(const Color& xyz) const {
    Color device(cmsChannelsOf(space_));
    cmsDoTransform(inverse_, xyz.data(), device.data(), 1);
    for (double& channel : device) channel = std::clamp(channel / GetInkScale(), 0.0, 1.0);
    return device;
  }
  Color OurForward(Color device) const {
    for (double& channel : device) channel = Turn(channel) * GetRange();
    Color xyz(3);
    EXPECT_EQ(BVDoTrafo(ourForward_, device.data(), xyz.data()), 0);
    if (BVGetTrafoDstType(ourForward_) == cmsSigLabData) {
      const cmsCIELab lab = {xyz[0], xyz[1], xyz[2]};
      cmsCIEXYZ converted;
      cmsLab2XYZ(nullptr, &converted, &lab);
      return Clip({converted.X, converted.Y, converted.Z});
    }
    for (double& value : xyz) value /= 100;
    return Clip(xyz);
  }
  Color OurInverse(const Color& xyz) const {
    Color from = {xyz[0] * 100, xyz[1] * 100, xyz[2] * 100}, device(cmsChannelsOf(space_));
    if (BVGetTrafoSrcType(ourInverse_) == cmsSigLabData) {
      const cmsCIEXYZ color = {xyz[0], xyz[1], xyz[2]};
      cmsCIELab lab;
      cmsXYZ2Lab(nullptr, &lab, &color);
      from = {lab.L, lab.a, lab.b};
    }
    EXPECT_EQ(BVDoTrafo(ourInverse_, from.data(), device.data()), 0);
    for (double& channel : device) channel = Turn(channel / GetRange());
    return device;
  }

 private:
  // No colour has less than nothing of the primaries of XYZ; what is darker than black has.
  static Color Clip(Color xyz) {
    for (double& value : xyz) value = std::max(value, 0.0);
    return xyz;
  }
  double GetInkScale() const { return space_ == cmsSigCmykData ? 100 : 1; }
  double GetRange() const { return space_ == cmsSigRgbData ? 255 : 100; }
  double Turn(double channel) const { return space_ == cmsSigGrayData ? 1 - channel : channel; }

  const cmsHPROFILE profile_, xyz_;
  const cmsColorSpaceSignature space_;
  cmsHTRANSFORM forward_, inverse_;
  BVTrafoRef ourForward_ = nullptr, ourInverse_ = nullptr;
};

double Distance(const Color& a, const Color& b) {
  double largest = 0;
  for (size_t i = 0; i < a.size(); ++i) largest = std::max(largest, std::fabs(a[i] - b[i]));
  return largest;
}

// All corners of the device space, and any colours where no table lies between the corners, as
// tables are interpolated in many ways.
std::vector<Color> ChooseColors(size_t channels, bool hasTable) {
  std::vector<Color> colors;
  for (size_t corner = 0; corner < size_t{1} << channels; ++corner) {
    Color color(channels);
    for (size_t i = 0; i < channels; ++i) color[i] = static_cast<double>(corner >> i & 1);
    colors.push_back(color);
  }
  std::mt19937 random(1);
  for (int i = 0; i < 100 && !hasTable; ++i) {
    Color color(channels);
    for (double& channel : color) channel = random() / 4294967295.0;
    colors.push_back(color);
  }
  return colors;
}

TEST(InstalledProfiles, AreWrittenAsTheyWereRead) {
  const std::set<std::string> files = FindProfiles();
  if (files.empty()) GTEST_SKIP();
  for (const std::string& file : files) {
    const std::string bytes = ReadFile(file);
    const Profile profile(bytes);
    uint32_t size = 0;
    ASSERT_EQ(BVWriteProfileToMemory(profile.handle, nullptr, 0, &size), 0) << file;
    std::string written(size, '\0');
    ASSERT_EQ(BVWriteProfileToMemory(profile.handle, written.data(), size, &size), 0) << file;
    EXPECT_EQ(GetTags(written), GetTags(bytes)) << file;
  }
}

TEST(InstalledProfiles, GiveTheColorsOfLittleCMS) {
  const std::set<std::string> files = FindProfiles();
  if (files.empty()) GTEST_SKIP();
  for (const std::string& file : files) {
    const std::string bytes = ReadFile(file), deviceClass = bytes.substr(12, 4),
                      space = bytes.substr(16, 4);
    if (deviceClass != "mntr" && deviceClass != "prtr") continue;
    if (space != "RGB " && space != "GRAY" && space != "CMYK") continue;
    // Little CMS takes its gamma of 0 as it stands: all tones are white.
    if (file.ends_with("/Gray_linear.icc")) continue;
    // Its white is 96 times as bright as the connection space can tell.
    if (file.ends_with("/ITUR_2100_PQ_FULL.ICC")) continue;
    const Profile profile(bytes);
    const bool hasTable = bytes.find("A2B0") != std::string::npos;
    const size_t channels = space == "CMYK" ? 4 : space == "GRAY" ? 1 : 3;
    for (const uint32_t intent : {0u, 1u, 2u, 3u, 10u}) {
      // The inks of a press's black point lie within the table, too.
      const double tolerance = hasTable && intent == 10 ? 3e-4 : 1e-4;
      const Judge judge(bytes, profile, intent % 10 + intent / 10, intent == 10);
      for (const Color& device : ChooseColors(channels, hasTable)) {
        const Color xyz = judge.Forward(device);
        EXPECT_LT(Distance(judge.OurForward(device), xyz), tolerance) << file << " " << intent;
        // Many device colours may look the same: what they show counts.
        const Color shown = judge.Forward(judge.OurInverse(xyz));
        EXPECT_LT(Distance(shown, judge.Forward(judge.Inverse(xyz))), tolerance)
            << file << " " << intent;
      }
    }
  }
}

}  // namespace
