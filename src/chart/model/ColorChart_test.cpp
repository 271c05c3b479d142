#include "chart/model/ColorChart.h"

#include <filesystem>
#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "base/core/JobMemory.h"
#include "base/platform/Platform_test.h"
#include "color/cie/ColorDifference.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

BVMatrix Patches(u32 type, std::initializer_list<BVVector> colors) {
  BVMatrix data;
  for (const BVVector& color : colors) data.InsertColumn(-1, color);
  data.SetType(type);
  return data;
}

const BVMatrix kInks = Patches(
    kColorCMYK, {BVVector(4, kColorCMYK, 0, 0, 0, 0), BVVector(4, kColorCMYK, 100, 0, 0, 5)});
const BVMatrix kLabs =
    Patches(kColorLab, {BVVector(3, kColorLab, 95, 0, -2), BVVector(3, kColorLab, 55, -37, -50)});

TEST(ChartInfo, NamesAndIndexedEntries) {
  EXPECT_EQ(BVChartInfo::KeywordName(28), "Info28");
  EXPECT_EQ(BVChartInfo::KeywordName(-1), "Info-1");
  EXPECT_EQ(BVChartInfo::SampleInfoName(4), "Info4");
  BVChartInfo info;
  info.SetValue("KEYWORD/0", "a");
  info.SetValue("KEYWORD/2", "c");
  info.AddInfoIndexed(BVChartInfo::kKeyword, "b");
  EXPECT_EQ(info.GetValue("KEYWORD/1"), "b");
  info.SetValue("", "lost");
  info.SetValue("empty", "");
  EXPECT_EQ(info.GetValue("empty", "other"), "");
  EXPECT_EQ(info.GetValueInt("empty", 7), 7);
  BVChartInfo copy;
  copy.CopyInfo(info);
  EXPECT_FALSE(copy.HasValue("empty"));
}

TEST(ChartInfo, ChannelsKeepNameAndColor) {
  BVChartInfo info;
  const BVVector red(3, kColorLab, 50, 60, 40);
  info.SetValue("SPOT_ID/2", "Warm, Red");
  EXPECT_EQ(info.GetChannelInfo(2), "Warm, Red");
  info.SetChannelTypeInfo(2, "Red", red, FourCC("5CLR"), 0);
  EXPECT_EQ(info.GetChannelInfo(2), "Warm, Red");
  EXPECT_EQ(info.GetInfoVector(2), red);
  EXPECT_EQ(info.GetInfoVector(2).GetType(), kColorLab);
  info.SetChannelTypeInfo(2, "Red", red, FourCC("5CLR"), BVChartInfo::kReplaceChannelName);
  EXPECT_EQ(info.GetValue("SPOT_ID/2"), "Red");
  info.SetChannelTypeInfo(2, "", red, FourCC("5CLR"), 0);
  EXPECT_EQ(info.GetCount(), 0);
}

TEST(ColorChart, AnswersTheBestColorsThereAre) {
  BVColorChart chart(kInks, kLabs);
  EXPECT_EQ(chart.GetData(0).GetType(), kColorLab);
  chart.SetData(BVMatrix(36, 2, kColorReflectance), BVColorChart::kReplaceType);
  EXPECT_EQ(chart.GetData(kClassCIE).GetType(), kColorReflectance);
  EXPECT_EQ(chart.GetData(kColorXYZ).GetType(), 0u);
  chart.SetData(BVMatrix(3, 2, kColorXYZ), BVColorChart::kReplaceClass);
  EXPECT_EQ(chart.GetDataCount(), 2);
  EXPECT_EQ(BVColorChart(kInks, BVMatrix()).GetData(0).GetType(), kColorCMYK);
  EXPECT_TRUE(BVColorChart().GetData(0).IsEmpty());
}

TEST(ColorChart, Layouts) {
  constexpr i32 kCases[][2] = {{0, 1},    {5, -5},    {12, -4},   {30, -15}, {46, -23},
                               {53, -18}, {100, -25}, {150, -25}, {151, 12}, {152, 8},
                               {200, 10}, {288, 18},  {1000, 25}, {3000, 50}};
  for (const auto& [patches, layout] : kCases) {
    EXPECT_EQ(BVColorChart::LayoutForPatchCount(patches), layout) << patches;
  }
  BVColorChart chart;
  chart.SetInfoValue("LGOROWLENGTH", "12");
  EXPECT_EQ(chart.GetInfoValue("BVORIENTATION"), "");
  chart.SetInfoValue("BVORIENTATION", "-100");
  chart.SetData(kInks, 0);
  EXPECT_EQ(chart.GetInfoValue("LGOROWLENGTH"), "-2");
}

TEST(ColorChart, ChannelsAreNamedAfterTheirSolids) {
  BVMatrix device(5, 6, FourCC("5CLR"));
  const BVVector colors[] = {
      BVVector(3, kColorLab, 95, 0, 0),   BVVector(3, kColorLab, 55, -37, -50),
      BVVector(3, kColorLab, 48, 74, -3), BVVector(3, kColorLab, 89, -5, 93),
      BVVector(3, kColorLab, 16, 0, 0),   BVVector(3, kColorLab, 65, 58, 88)};
  BVMatrix lab(3, 6, kColorLab);
  for (i32 i = 0; i < 6; ++i) {
    if (i > 0) device.At(i - 1, i) = 100;
    lab.SetColumn(i, colors[i]);
  }
  const BVColorChart chart(device, lab);
  EXPECT_EQ(BVString::Join(chart.GetChannelNames(0), " "), "Cyan Magenta Yellow Black Orange");

  BVColorChart unmeasured;
  unmeasured.SetFileSpec(BVFileSpec("charts/Test_CMYKOG.txt"));
  unmeasured.SetData(BVMatrix(6, 3, FourCC("6CLR")), BVColorChart::kNameChannels);
  EXPECT_EQ(BVString::Join(unmeasured.GetChannelNames(0), " "),
            "Cyan Magenta Yellow Black Orange Green");
}

TEST(ColorChart, AppendsByPositionOrByName) {
  BVColorChart chart(kInks, kLabs), other(kInks, kLabs);
  chart.SetSampleInfo(BVChartInfo::kSampleName, 0, "Paper");
  other.SetSampleInfo(BVChartInfo::kSampleName, 0, "Paper");
  other.SetSampleInfo(BVChartInfo::kSampleName, 1, "Paper");
  chart.AppendChart(other, true);
  EXPECT_EQ(chart.GetData(kClassDevice).GetType(), kColorCMYK);
  EXPECT_EQ(chart.GetData(kClassCIE).GetCols(), 4);
  EXPECT_EQ(chart.GetSampleInfo(BVChartInfo::kSampleName, 2), "Paper_2");
  EXPECT_EQ(chart.GetSampleInfo(BVChartInfo::kSampleName, 3), "Paper_3");

  BVColorChart orange;
  BVMatrix inks(2, 1, FourCC("2CLR"));
  inks.At(0, 0) = 30;
  inks.At(1, 0) = 70;
  orange.GetInfo().SetInfoIndexed(BVChartInfo::kSpotID, 0, "Orange");
  orange.GetInfo().SetInfoIndexed(BVChartInfo::kSpotID, 1, "Yellow");
  orange.SetData(inks, 0);
  EXPECT_ERROR(BVError::IndexError, BVColorChart(chart).AppendChart(orange, false));
  chart.AppendChart(orange, true);
  const BVMatrix merged = chart.GetData(kClassDevice);
  EXPECT_EQ(merged.GetType(), FourCC("5CLR"));
  const double expected[] = {0, 0, 70, 0, 30};
  EXPECT_EQ(merged.GetColumn(4), BVVector(5, 0, expected));
  EXPECT_EQ(chart.GetChannelNames(0).Last(), "Orange");

  BVColorChart empty;
  empty.AppendChart(other, false);
  EXPECT_EQ(empty.GetData(kClassCIE), kLabs);
  EXPECT_EQ(empty.GetSampleInfo(BVChartInfo::kSampleName, 1), "Paper");
  empty.AppendChart(empty, true);
  EXPECT_EQ(empty.GetData(kClassDevice).GetCols(), 4);
}

using ChartFiles = TestFolder;

TEST_F(ChartFiles, AFileThatCannotBeReadLeavesTheChart) {
  BVColorChart chart(kInks, kLabs);
  const struct {
    const char *name, *text;
  } kBad[] = {
      {"cut.txt",
       "CGATS.17\nBEGIN_DATA_FORMAT\nLAB_L LAB_A LAB_B\nEND_DATA_FORMAT\n"
       "BEGIN_DATA\n1 2 3\n"},
      {"empty.txt", ""},
      {"words.it8",
       "BEGIN_DATA_FORMAT\nLAB_L LAB_A LAB_B\nEND_DATA_FORMAT\nBEGIN_DATA\n"
       "1 two 3\nEND_DATA\n"},
      {"noise.xyz", "\xFF\xFE\xFF\xFE"},
      {"none.psn", "numPatches 2000000000 PatchesColorspace 1129142603 Patches0 x 1 2 3 4"}};
  for (const auto& [name, text] : kBad) {
    EXPECT_ERROR(BVError::FormatErr, chart.LoadFile(BVFileSpec(Put(name, text).c_str())));
    EXPECT_EQ(chart.GetData(kColorLab), kLabs) << name;
  }
}

// A part of the colours may be left out for other errors.
TEST_F(ChartFiles, AChartThatHoldsTooMuchIsNotReadInPart) {
  BVColorChart chart(kInks, kLabs);
  std::string text =
      "CGATS.17\nBEGIN_DATA_FORMAT\nLAB_L LAB_A LAB_B\nEND_DATA_FORMAT\nBEGIN_DATA\n";
  for (i32 i = 0; i < 50000; ++i) text += "50 1 2\n";
  const BVFileSpec file(Put("long.txt", text + "END_DATA\n").c_str());
  {
    const BVJobMemory::Scope memory(std::make_shared<BVJobMemory>(0));
    EXPECT_ERROR(BVError::MemFullErr, chart.LoadFile(file));
  }
  EXPECT_EQ(chart.GetData(kColorLab), kLabs);
  chart.LoadFile(file);
  EXPECT_EQ(chart.GetData(kColorLab).GetCols(), 50000);
}

TEST_F(ChartFiles, WhatIsWrittenReadsBack) {
  BVColorChart chart(kInks, kLabs);
  chart.SetSampleInfo(BVChartInfo::kSampleName, 0, "#1 \"white\"");
  chart.SetSampleInfo(BVChartInfo::kSampleName, 1, "solid");
  chart.SetInfoValue(BVChartInfo::kReferenceProfile, "C:\\Profiles\\new.icc");
  chart.SetInfoValue(BVChartInfo::kOrientation, "-2");
  for (const char* name : {"chart.txt", "chart.csc"}) {
    const BVFileSpec file((folder + name).c_str());
    chart.SaveFile(file);
    const BVColorChart loaded(file);
    EXPECT_EQ(loaded.GetData(kColorCMYK), kInks) << name;
    EXPECT_EQ(loaded.GetData(kColorLab), kLabs) << name;
  }
  BVColorChart loaded(BVFileSpec((folder + "chart.txt").c_str()));
  EXPECT_EQ(loaded.GetSampleInfo(BVChartInfo::kSampleName, 0), "#1 \"white\"");
  EXPECT_EQ(loaded.GetSampleInfo(BVChartInfo::kSampleName, 1), "solid");
  EXPECT_EQ(loaded.GetInfoValue(BVChartInfo::kReferenceProfile), "C:\\Profiles\\new.icc");
  EXPECT_EQ(loaded.GetLayout(false), -2);
  EXPECT_ERROR(BVError::UndefProc, chart.SaveFile(BVFileSpec((folder + "a.csv").c_str())));
}

// The published press conditions: XYZ has two decimals there, which allows for the difference.
TEST(ColorChart, PublishedPressConditions) {
  const std::filesystem::path folder = "/usr/share/color/icc";
  if (!std::filesystem::exists(folder / "FOGRA39L.ti3")) GTEST_SKIP();
  for (const auto& entry : std::filesystem::directory_iterator(folder)) {
    if (entry.path().extension() != ".ti3") continue;
    const BVColorChart chart{BVFileSpec(entry.path().c_str())};
    const BVMatrix lab = chart.GetData(kColorLab);
    const BVMatrix converted = ConvertColors(kColorLab, chart.GetData(kColorXYZ));
    ASSERT_GE(lab.GetCols(), 928) << entry.path();
    EXPECT_EQ(chart.GetData(kClassDevice).GetType(), kColorCMYK);
    double largest = 0;
    for (i32 i = 0; i < lab.GetCols(); ++i) {
      largest = std::max(largest, Distance(lab.GetColumn(i), converted.GetColumn(i)));
    }
    EXPECT_LT(largest, 0.35) << entry.path();
  }
}

}  // namespace
