/*
 * Checks how colours turn into text and back: printing values, reading numbers and illuminant
 * names, naming a colour and finding a free name. The longer lists of cases are tables that a loop
 * walks, with a text of the row as the failure message, so a new case is one more row. Reading has
 * a lenient mode that answers an empty vector and a strict one that raises an error.
 */
#include <vector>

#include "base/core/Error_test.h"
#include "color/cie/Spectra.h"
#include "color/space/Colors.h"

namespace {

TEST(ColorText, Printing) {
  const struct {
    BVVector color;
    const char* format;
    u32 flags;
    // Without a format the number of decimals follows the type: one for RGB, two for Lab, four for
    // nm02. A given format is applied to each value in turn, separator included, so "%g;" leaves a
    // semicolon at the end. Flag 1 adds the name of the type.
    const char* text;
  } cases[] = {
      {{3, kColorRGB, 255, 128, 0}, nullptr, 0, "255.0 128.0 0.0"},
      {{3, kColorLab, 50, -20, 30}, nullptr, 1, "50.00 -20.00 30.00 Lab"},
      {{2, FourCC("nm02"), 0.5, 0.25}, nullptr, 0, "0.5000 0.2500"},
      {{1, 0, 1.25}, nullptr, 0, "1.25"},
      {{3, kColorCMY, 1, 2, 3}, "%.1f ", 1, "1.0 2.0 3.0 CMY"},
      {{2, 0, 1, 2}, "%g;", 0, "1;2;"},
      {BVVector(), nullptr, 1, "NoSpace"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(BVColors::ColorToString(c.color, c.format, c.flags), c.text) << c.text;
  }
}

TEST(ColorText, ReadingNumbers) {
  const struct {
    const char* text;
    u32 type, resultType;
    std::vector<double> values;
    i32 code;
  } cases[] = {
      {"Lab 50 10 -20", 0, kColorLab, {50, 10, -20}, 0},
      {"lab 50 10 -20", 0, kColorLab, {50, 10, -20}, 0},
      {"50 10 -20 LCh-uv", kColorLab, kColorLChuv, {50, 10, -20}, 0},
      {"50 10 -20 and more", kColorLab, kColorLab, {50, 10, -20}, 0},
      {"0.123456789", FourCC("nm01"), FourCC("nm01"), {0.12345679104328156}, 0},
      {"10 20 30", kClassDevice, kColorRGB, {10, 20, 30}, 0},
      {"10 20 30 40 50", kClassDevice, FourCC("5CLR"), {10, 20, 30, 40, 50}, 0},
      {"0.5 0.5", kClassNorm, FourCC("nm02"), {0.5, 0.5}, 0},
      {"50 0 0", kClassCIE, kColorLab, {50, 0, 0}, 0},
      {"50 10 -20", 0, 0, {}, 0},
      {"D6500", 0, 0, {}, 0},
      {"50 10 ", kColorLab, 0, {}, BVError::BufferTooSmall},
      {"50 x 10", kColorLab, 0, {}, BVError::WrongDataType},
      {"50 10", kClassCIE, 0, {}, BVError::WrongDataType},
      {"D??", kColorXYZ, 0, {}, BVError::WrongDataType},
  };
  for (const auto& c : cases) {
    const BVVector color = BVColors::ParseColor(c.type, c.text);
    EXPECT_EQ(color.GetType(), c.resultType) << c.text;
    EXPECT_EQ(std::vector<double>(color.begin(), color.end()), c.values) << c.text;
    // The same text again in strict mode. Code 0 stands for no error, which also holds for two
    // rows that give no colour: with type 0, unreadable text is no failure.
    EXPECT_ERROR(c.code, BVColors::ParseColor(c.type, c.text, true)) << c.text;
  }
}

TEST(ColorText, ReadingIlluminants) {
  const BVVector d65 = BVColors::ParseColor(0, "D65");
  EXPECT_TRUE(d65 == GetDaylight6500Spectrum());
  EXPECT_EQ(d65.GetType(), kColorEmission);
  EXPECT_LT(MaxDistance(BVColors::ParseColor(kColorXYZ, "D50"), BVColors::GetD50White()), 1e-9);
  EXPECT_TRUE(BVColors::ParseColor(0, "A") == GetIlluminantASpectrum());
  EXPECT_TRUE(BVColors::ParseColor(kColorXYZ, "A") == BVColors::GetAWhite());
  EXPECT_TRUE(BVColors::ParseColor(0, "F12") == GetFluorescentSpectrum(12));
  EXPECT_TRUE(BVColors::ParseColor(kClassCIE, "F11") == BVColors::GetF11White());
  EXPECT_EQ(BVColors::ParseColor(kColorEmission, "D50UV").Get(0), 0);
  EXPECT_TRUE(BVColors::ParseColor(0, "D00") == GetZeroSpectrum());
  // F12 is read above, but a number past it yields an empty vector.
  EXPECT_EQ(BVColors::ParseColor(0, "F13").GetDim(), 0);
}

TEST(ColorText, NamesOfColours) {
  const struct {
    BVVector color;
    const char* name;
  } cases[] = {
      {BVColors::GetCMYBlack(), "Black"},      {BVColors::GetRGBWhite(), "White"},
      {BVColors::GetRGBGray(), "Gray"},        {BVColors::GetRGBRed(), "Red"},
      {BVColors::GetRGBGreen(), "Green"},      {BVColors::GetRGBBlue(), "Blue"},
      {BVColors::GetRGBYellow(), "Yellow"},    {BVColors::GetRGBCyan(), "Cyan"},
      {BVColors::GetRGBMagenta(), "Magenta"},  {{3, kColorRGB, 255, 128, 0}, "Orange"},
      {{3, kColorJCh, 50, 50, 300}, "Violet"}, {BVVector(3), ""},
  };
  for (const auto& c : cases) EXPECT_EQ(BVColors::GetColorName(c.color), c.name) << c.name;
}

TEST(ColorText, UniqueNames) {
  EXPECT_EQ(BVColors::MakeUniqueName({"Patch", "Patch-2"}, "Patch"), "Patch-3");
  // Letter case counts here, so "patch" does not occupy "Patch".
  EXPECT_EQ(BVColors::MakeUniqueName({"patch"}, "Patch"), "Patch");
}

}  // namespace
