#include "image/PixMapProcessor.h"

#include <gtest/gtest.h>

#include "base/settings/PresetCategory.h"
#include "base/settings/Report.h"
#include "color/space/ColorTypes.h"
#include "image/PixMap.h"

namespace {

struct Job {
  explicit Job(const char* settings) {
    options.Parse(settings);
    presets.SelectPreset("Soft");
    presets.SetString("Name", "Soft");
    presets.SetString("SharpenActive", "4\t");
    processor = NewPixMapProcessor(presets, options, BVFileSpec::kPDF, nullptr, &report);
  }
  void Run(i32 width, i32 height, double resolution, u32 type = kColorRGB) {
    image.Create(width, height, type);
    image.SetResolutionX(resolution);
    image.SetResolutionY(resolution);
    processor->Process(image, type, 0, nullptr);
  }
  std::string Count(const char* key) const { return report.GetValue(key, "-").CStr(); }

  BVDataBase options;
  BVPresetCategory presets;
  BVReport report;
  BVPtr<BVPixMapProcessor> processor;
  BVPixMap image;
};

TEST(PixMapProcessor, ImagesWithTooManyPixelsBecomeSmaller) {
  Job job("RescaleActive = 1\nRescaleDPI = 300\nRescaleMinDPI = 450\n");
  job.Run(1200, 900, 600);
  EXPECT_EQ(job.image.GetWidth(), 600);
  EXPECT_EQ(job.image.GetHeight(), 450);
  EXPECT_EQ(job.image.GetResolutionX(), 300);
  job.Run(120, 90, 450);
  EXPECT_EQ(job.image.GetWidth(), 120);
  job.Run(1, 900, 1000);
  EXPECT_EQ(job.image.GetWidth(), 1);
  EXPECT_EQ(job.image.GetResolutionX(), 1000);
  EXPECT_EQ(job.image.GetHeight(), 270);
  EXPECT_EQ(job.Count("RescaledImages"), "2");
  EXPECT_EQ(job.Count("NotRescaledImages"), "1");
}

TEST(PixMapProcessor, PresetsChooseWhatIsSharpened) {
  EXPECT_FALSE(Job("").processor);
  Job job("SharpenPreset = Soft\nSharpenMinSize = 20\n");
  const BVImageSize large{20, 20, 72, 72}, small{20, 19, 72, 72};
  EXPECT_TRUE(job.processor->Check(large, kColorRGB));
  EXPECT_FALSE(job.processor->Check(large, kColorCMYK));
  EXPECT_FALSE(job.processor->Check(small, kColorRGB));
  EXPECT_EQ(job.Count("NotSharpenedImages"), "-");
  job.Run(20, 19, 72);
  EXPECT_EQ(job.Count("NotSharpenedImages"), "1");

  Job all("RescaleActive = 1\nSharpenAllScaledImages = 1\n");
  all.Run(60, 60, 600, kColorCMYK);
  EXPECT_EQ(all.Count("SharpenedImages"), "1");
}

}  // namespace
