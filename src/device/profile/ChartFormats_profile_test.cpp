/*
 * Writes charts of named colours as ICC profiles, reads them back and compares colours, names and
 * the reference profile. The tests work through BVColorChart, whose loading and saving lead to the
 * profile format, and look into the profile itself where the chart does not show enough. Most
 * write to a file in the test's folder; the last one reads profiles installed on the system and is
 * skipped where they are missing.
 */
#include <filesystem>

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "chart/model/ColorChart.h"
#include "color/space/ColorTrafo.h"
#include "device/profile/ICCProfileAuto.h"

namespace {

using NamedColorProfiles = TestFolder;

TEST_F(NamedColorProfiles, GiveBackTheirColors) {
  const double inks[][4] = {{0, 100, 100, 0}, {100, 0, 0, 20}};
  // The second colour has a* at -128, the lower end of what the table can encode.
  const BVVector labs[] = {BVVector(3, kColorLab, 48, 68, 48),
                           BVVector(3, kColorLab, 100, -128, 0)};
  BVMatrix device(4, 2, kColorCMYK), lab(3, 2, kColorLab);
  for (i32 i = 0; i < 2; ++i) {
    device.SetColumn(i, BVVector(4, kColorCMYK, inks[i]));
    lab.SetColumn(i, labs[i]);
  }
  BVColorChart chart(device, lab);
  // Only the first colour gets a name, so that the second shows what is made up for one without.
  chart.SetSampleInfo(BVChartInfo::kSampleName, 0, "Warm Red");
  chart.SetInfoValue(BVChartInfo::kReferenceProfile, "Preß.icc");
  const BVFileSpec file((folder + "colors.icc").c_str());
  chart.SaveFile(file);

  const BVColorChart read(file);
  // Device values are stored in 16 bits. A step is 100 / 65535 = 0.0015, and rounding costs at
  // most half of it, which is below 0.001.
  EXPECT_LT((read.GetData(kColorCMYK) - device).GetMaxAbs(), 0.001);
  // For a* and b* a step is 1/256 = 0.0039, half of it 0.002, so the limit has to be wider than
  // for inks.
  EXPECT_LT((read.GetData(kColorLab) - lab).GetMaxAbs(), 0.003);
  // A space in a name comes back as an underscore.
  EXPECT_EQ(read.GetSampleInfo(BVChartInfo::kSampleName, 0), "Warm_Red");
  // Made-up names count from 0, so the second colour is number 1.
  EXPECT_EQ(read.GetSampleInfo(BVChartInfo::kSampleName, 1), "Color1");
  EXPECT_EQ(read.GetInfoValue(BVChartInfo::kReferenceProfile), "Preß.icc");
  BVICCProfile profile;
  profile.ReadFile(file);
  // The description is the file's name, which SaveChartAsICCProfile puts there.
  EXPECT_EQ(profile.GetName(), "colors.icc");
  // The wording depends on a setting, so the test asks only that there is some.
  EXPECT_FALSE(profile.GetText(FourCC("cprt")).IsEmpty());
}

TEST_F(NamedColorProfiles, WhatTheChartLacks) {
  const BVFileSpec file((folder + "colors.icc").c_str());
  // The error comes before the file is opened for writing, hence no file in the next line.
  EXPECT_ERROR(BVError::IndexError, BVColorChart().SaveFile(file));
  EXPECT_FALSE(Exists("colors.icc"));

  // Device colours alone show what they look like without a profile; XYZ stays what it is.
  const BVColorChart red(BVMatrix(BVVector(3, kColorRGB, 255, 0, 0)), BVMatrix());
  red.SaveFile(file);
  const BVVector lab = BVColorChart(file).GetData(kColorLab).GetColumn(0);
  EXPECT_LT(Distance(lab, ConvertColor(kColorLab, BVVector(3, kColorRGB, 255, 0, 0))), 0.01);
  const BVColorChart white(BVMatrix(), BVMatrix(BVVector(3, kColorXYZ, 96.42, 100, 82.49)));
  white.SaveFile(file);
  const BVColorChart read(file);
  // One set of data means that no device values were invented for a chart that had only XYZ.
  EXPECT_EQ(read.GetDataCount(), 1);
  EXPECT_NEAR(read.GetData(kColorXYZ).Get(2, 0), 82.49, 0.01);
}

// The document in the profile tells more of the same colours.
TEST_F(NamedColorProfiles, SpectraInTheProfile) {
  constexpr char kDocument[] =
      "<?xml version='1.0'?><CxF><Resources><ObjectCollection><Object Id='a' Name='Red'>"
      "<ColorValues><ColorCIELab><L>50</L><A>60</A><B>40</B></ColorCIELab></ColorValues></Object>"
      "</ObjectCollection></Resources></CxF>";
  BVICCProfileAuto profile;
  // Two colours, all zero, with RGB and XYZ: the two sets of data that must survive a damaged
  // document.
  profile.SetNamedColors(BVColorChart(BVMatrix(3, 2, kColorRGB), BVMatrix(3, 2, kColorXYZ)));
  const BVPtr<BVICCTag> tag = BVNew<BVICCTag>(FourCC("CxF "), FourCC("text"));
  const BVFileSpec file((folder + "colors.icc").c_str());
  for (const char* text : {"damaged", kDocument}) {
    tag->SetTextData(text);
    profile.AddTag(tag);
    profile.WriteFile(file);
    const BVColorChart chart(file);
    // Compares addresses, not characters, which works because the list holds kDocument itself.
    const bool isDamaged = text != kDocument;
    // The readable document replaces both sets by its single one of Lab, and its name takes the
    // place of the made-up one.
    EXPECT_EQ(chart.GetDataCount(), isDamaged ? 2 : 1);
    EXPECT_EQ(chart.GetSampleInfo(BVChartInfo::kSampleName, 0), isDamaged ? "Color0" : "Red");
  }
}

// Sets of colours that Linux systems come with, as another library reads them.
TEST(NamedColors, InstalledProfiles) {
  const struct {
    const char* name;
    i32 count;
    BVVector color;
  } kProfiles[] = {{"Crayons", 24, BVVector(3, kColorLab, 54.211, 59.840, -2.402)},
                   {"x11-colors", 138, BVVector(3, kColorLab, 48.428, 71.277, 35.184)}};
  for (const auto& [name, count, color] : kProfiles) {
    const std::string path = "/usr/share/color/icc/colord/" + std::string(name) + ".icc";
    // Ends the whole test, not just this round of the loop.
    if (!std::filesystem::exists(path)) GTEST_SKIP();
    const BVColorChart chart{BVFileSpec(path.c_str())};
    const BVMatrix colors = chart.GetData(kClassCIE);
    // An assertion, since the lines below read column 2, which a shorter or empty matrix would not
    // have.
    ASSERT_EQ(colors.GetCols(), count);
    EXPECT_LT(Distance(colors.GetColumn(2), color), 0.001) << name;
    EXPECT_EQ(chart.GetSampleInfo(BVChartInfo::kSampleName, 2),
              count == 24 ? "Carnation_Pink" : "Crimson");
  }
}

}  // namespace
