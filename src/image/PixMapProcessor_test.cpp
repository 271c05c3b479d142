#include "image/PixMapProcessor.h"

#include <gtest/gtest.h>

#include "base/settings/Preset.h"
#include "base/settings/Report.h"
#include "color/space/ColorTypes.h"

namespace {

using Image = BVPixMapProcessor::Image;

Image Describe(const BVPixMap& image) {
  return {image.GetWidth(),       image.GetHeight(),    image.GetResolutionX(),
          image.GetResolutionY(), image.GetColorType(), image.GetColorType()};
}

BVPtr<BVPixMap> NewImage(i32 width, i32 height, double resolution, u32 colorType = kColorRGB) {
  const BVPtr<BVPixMap> image = BVNew<BVPixMap>();
  image->Create(width, height, colorType);
  image->SetResolutionX(resolution);
  image->SetResolutionY(resolution);
  return image;
}

TEST(PixMapProcessor, RescalesWhatLiesAboveTheThreshold) {
  const struct {
    i32 threshold, target, width, height;
    double resolution;
    i32 newWidth, newHeight;
    double newResolution;
    bool isNeeded;
  } cases[] = {
      {450, 300, 1200, 900, 600, 600, 450, 300, true},
      {450, 300, 1200, 900, 450, 1200, 900, 450, false},
      {300, 600, 40, 30, 400, 40, 30, 400, true},  // passes, and has few pixels already
      {450, 300, 1, 100, 1000, 1, 30, 1000, true},
  };
  for (const auto& test : cases) {
    BVDataBase settings;
    settings.SetBool("RescaleActive", true);
    settings.SetInt("RescaleDPI", test.target);
    settings.SetInt("RescaleMinDPI", test.threshold);
    BVReport report;
    BVBuffer log;
    const auto processor =
        NewPixMapProcessor(BVPreset(), settings, BVFileSpec::kTIFF, &log, &report);
    const BVPtr<BVPixMap> image = NewImage(test.width, test.height, test.resolution);
    EXPECT_EQ(processor->Check(Describe(*image), true), test.isNeeded);
    EXPECT_EQ(report.GetValue("NotRescaledImages"), "");  // that was a question only
    EXPECT_EQ(processor->Check(Describe(*image)), test.isNeeded);
    processor->Process(image.Get(), 7);
    EXPECT_EQ(image->GetWidth(), test.newWidth);
    EXPECT_EQ(image->GetHeight(), test.newHeight);
    EXPECT_EQ(image->GetResolutionX(), test.newResolution);
    EXPECT_EQ(report.GetValue(test.isNeeded ? "RescaledImages" : "NotRescaledImages"), "1");
    EXPECT_EQ(log.GetString().IsEmpty(), !test.isNeeded);
  }
}

TEST(PixMapProcessor, SharpensChosenColors) {
  BVPreset presets;
  BVDataBase* preset = presets.GetPresets().GetSubDataBase("Strong", true);
  preset->SetString("Name", "Strong");
  preset->SetString("SharpenActive", "12\t");
  BVDataBase settings;
  settings.SetString("SharpenPreset", "Strong");
  settings.SetString("Name", "Job");
  settings.SetInt("SharpenActive", 2);
  BVReport report;
  const auto inDocument = NewPixMapProcessor(presets, settings, BVFileSpec::kPDF, nullptr, &report);
  EXPECT_EQ(settings.GetInt("SharpenActive"), 12);  // the preset wins, but for its name
  EXPECT_EQ(settings.GetString("Name"), "Job");
  const auto inFile = NewPixMapProcessor(presets, settings, BVFileSpec::kTIFF, nullptr, nullptr);
  for (const u32 type : {kColorRGB, kColorGray, kColorCMYK, kColorLab}) {
    const bool isChosen = type == kColorRGB || type == kColorGray;
    EXPECT_EQ(inDocument->Check(Describe(*NewImage(10, 10, 72, type))), isChosen);
    EXPECT_FALSE(inDocument->Check(Describe(*NewImage(9, 90, 72, type))));
    EXPECT_EQ(inFile->Check(Describe(*NewImage(9, 90, 72, type))), isChosen);
  }
  EXPECT_EQ(report.GetValue("SharpenedImages"), "2");
  EXPECT_EQ(report.GetValue("NotSharpenedImages"), "6");

  BVDataBase nothing;
  EXPECT_FALSE(NewPixMapProcessor(presets, nothing, BVFileSpec::kPDF, nullptr, nullptr));
}

TEST(PixMapProcessor, LineArtStaysSharp) {
  BVDataBase settings;
  settings.SetBool("RescaleActive", true);
  settings.SetInt("SharpenActive", BVSharpenPixMapProcessor::kGray);
  const auto processor =
      NewPixMapProcessor(BVPreset(), settings, BVFileSpec::kTIFF, nullptr, nullptr);
  Image image = Describe(*NewImage(200, 100, 1200, kColorGray));
  EXPECT_TRUE(processor->Check(image));
  image.isLineArt = true;
  EXPECT_FALSE(processor->Check(image));
}

TEST(PixMapProcessor, SharpensAllScaledImagesWhenAsked) {
  for (const bool all : {false, true}) {
    BVDataBase settings;
    settings.SetBool("RescaleActive", true);
    settings.SetBool("SharpenAllScaledImages", all);
    settings.SetDouble("SharpenRange", 0.3);
    settings.SetInt("SharpenRangeUnit", BVSharpenPixMapProcessor::kMillimeters);
    const auto processor =
        NewPixMapProcessor(BVPreset(), settings, BVFileSpec::kTIFF, nullptr, nullptr);
    const BVPtr<BVPixMap> image = NewImage(200, 100, 600, kColorCMYK);
    for (i32 i = 0; i < 200 * 100; ++i) {  // an edge
      image->LockWrite()[4 * i + 1] = i % 200 < 100 ? 100 : 150;
    }
    EXPECT_TRUE(processor->Check(Describe(*image)));
    processor->Process(image.Get(), 0);
    EXPECT_EQ(image->GetWidth(), 100);
    EXPECT_EQ(image->GetRow(25)[4 * 45 + 1] < 98, all);
  }
}

}  // namespace
