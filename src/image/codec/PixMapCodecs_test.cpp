#include "image/codec/PixMapCodecs.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <memory>
#include <string>
#include <unistd.h>
#include <vector>

#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "color/space/Colors.h"
#include "icc/profile/ICCProfile.h"

namespace {

// A folder of its own for each test, gone with it.
class PixMapCodecs : public ::testing::Test {
 protected:
  PixMapCodecs() { std::filesystem::create_directories(folder_); }
  ~PixMapCodecs() override { std::filesystem::remove_all(folder_); }

  std::string GetPath(const std::string& name) const { return folder_ + "/" + name; }
  BVFileSpec GetFile(const std::string& name) const { return BVFileSpec(GetPath(name).c_str()); }

 private:
  std::string folder_ = testing::TempDir() + "images" + std::to_string(getpid());
};

BVPtr<BVPixMap> Read(const BVFileSpec& file) {
  const BVPtr<BVPixMap> image = NewPixMapForFile(file);
  image->Read(file);
  return image;
}

std::vector<u8> GetSamples(const BVPixMap& image) {
  const u8* samples = image.LockRead();
  return std::vector<u8>(samples, samples + image.GetRowOffset(image.GetHeight()));
}

void Fill(BVPixMap& image, u32 colorType, u32 dataType) {
  image.Create(61, 37, colorType, dataType);
  u8* samples = image.LockWrite();
  for (u64 i = 0; i < image.GetRowOffset(37); ++i) samples[i] = static_cast<u8>(i * 89 + i / 7);
  image.SetResolutionX(300);
  image.SetResolutionY(150);
}

struct Case {
  const char* extension;
  u32 colorType;
  u32 dataType;
};
const u32 kSixInks = BVColors::GetNColorType(6);
const Case kCases[] = {
    {"tif", kColorGray, 1}, {"tif", kColorRGB, 2},  {"tif", kColorCMYK, 1},
    {"tif", kColorLab, 1},  {"tif", kColorLab, 2},  {"tif", kSixInks, 2},
    {"tif", kColorCMY, 1},  {"ppm", kColorGray, 1}, {"ppm", kColorRGB, 2},
};

TEST_F(PixMapCodecs, FilesGiveBackWhatWasWritten) {
  for (const Case& test : kCases) {
    const BVFileSpec file = GetFile(std::string("x.") + test.extension);
    BVPixMap image;
    Fill(image, test.colorType, test.dataType);
    const BVPtr<BVPixMap> output = NewPixMapForFile(file);
    output->CopyFrom(image);
    output->Write(file);
    const BVPtr<BVPixMap> copy = Read(file);
    const std::string name =
        test.extension + std::string(BVColors::GetTypeName(test.colorType).CStr());
    EXPECT_EQ(copy->GetColorType(), test.colorType) << name;
    EXPECT_EQ(copy->GetDataType(), test.dataType) << name;
    EXPECT_TRUE(GetSamples(*copy) == GetSamples(image)) << name;
    if (test.extension != std::string("ppm")) {
      EXPECT_NEAR(copy->GetResolutionX(), 300, 0.01) << name;
      EXPECT_NEAR(copy->GetResolutionY(), 150, 0.01) << name;
    }
  }
}

}  // namespace
