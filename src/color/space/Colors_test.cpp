/*
 * Checks type lookup, channel limits, clipping, whites and blacks, names and spectrum filling
 * against literal values. Most tests walk a table of cases and print the case when it fails, so a
 * new rule usually needs just one more row. Results that are whole colours go through one helper,
 * which compares type, size and channels. The tests share no data and can run in any order.
 */
#include "color/space/Colors.h"

#include <vector>

#include "base/core/Error_test.h"

namespace {

// The type must match exactly and only the channel values get the tolerance. The size is asserted
// because the loop indexes `values` by the colour's size. A failed assertion leaves this helper,
// not the test that called it.
void ExpectColor(const BVVector& color, u32 type, const std::vector<double>& values,
                 double tolerance = 1e-9) {
  EXPECT_EQ(color.GetType(), type);
  ASSERT_EQ(color.GetDim(), static_cast<i32>(values.size()));
  for (i32 i = 0; i < color.GetDim(); ++i) {
    EXPECT_NEAR(color.Get(i), values[static_cast<u32>(i)], tolerance) << "channel " << i;
  }
}

// Goes through every count that two base 36 digits can hold, with each of the four builders, and
// asks for the count back. The assertions end the test at the first bad count instead of reporting
// hundreds.
TEST(Colors, TypesBuiltFromACountAnswerThatCount) {
  for (i32 count = 1; count <= BVColors::kMaxChannels; ++count) {
    for (u32 type : {BVColors::GetDeviceColorType(count), BVColors::GetNColorType(count),
                     BVColors::GetNCLRColorType(count), BVColors::GetNormColorType(count)}) {
      ASSERT_EQ(BVColors::GetChannelCount(type), count) << type;
      ASSERT_TRUE(BVColors::IsKnownType(type)) << type;
    }
  }
  EXPECT_EQ(BVColors::GetDeviceColorType(2), FourCC("2CLR"));
  EXPECT_EQ(BVColors::GetDeviceColorType(4), kColorCMYK);
  EXPECT_EQ(BVColors::GetNCLRColorType(4), kColor4CLR);
  EXPECT_EQ(BVColors::GetNColorType(3), kColor3CLR);
  // 15 still fits the single digit F. From 16 on the code takes two base 36 digits: 16 is 0G, and
  // 1295 = 35 * 36 + 35 is ZZ.
  EXPECT_EQ(BVColors::GetDeviceColorType(15), FourCC("FCLR"));
  EXPECT_EQ(BVColors::GetDeviceColorType(16), FourCC("mc0G"));
  EXPECT_EQ(BVColors::GetDeviceColorType(1295), FourCC("mcZZ"));
  EXPECT_EQ(BVColors::GetNormColorType(3), FourCC("nm03"));
  // 1296 = 36 * 36 would need a third digit, so it has to raise an error rather than wrap.
  EXPECT_ERROR(BVError::DimMismatch, BVColors::GetDeviceColorType(1296));
  EXPECT_ERROR(BVError::DimMismatch, BVColors::GetNormColorType(1296));
  EXPECT_EQ(BVColors::GetChannelCount(kClassNorm), 0);
}

// `ofClass` is checked in both orders because either argument may be the class; the other two are
// asked in the listed order only. The rows with kColorNone and with nm03 show that fitting a class
// does not imply being compatible.
TEST(Colors, ClassesAndTypesFitTogether) {
  struct {
    u32 a, b;
    bool compatible, ofClass, sameClass;
  } const cases[] = {
      {kColorLab, kColorXYZ, true, false, true},   {kColor3CLR, kColorCMY, true, false, true},
      {kColorCMYK, kColor4CLR, true, false, true}, {kColorRGB, kColorCMY, false, false, true},
      {kClassCIE, kColorLab, true, true, true},    {kColorLab, kClassDevice, false, false, false},
      {kColorLab, kColorNone, false, true, false}, {FourCC("nm03"), kClassNorm, false, true, true},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(BVColors::AreTypesCompatible(c.a, c.b), c.compatible) << c.a << " " << c.b;
    EXPECT_EQ(BVColors::IsTypeOfClass(c.a, c.b), c.ofClass) << c.a << " " << c.b;
    EXPECT_EQ(BVColors::IsTypeOfClass(c.b, c.a), c.ofClass) << c.a << " " << c.b;
    EXPECT_EQ(BVColors::IsSameClass(c.a, c.b), c.sameClass) << c.a << " " << c.b;
  }
}

// In XYZ the value 100 lies at code 128 or 32768, so the top codes give 255 * 100 / 128 =
// 199.21875 and 65535 * 100 / 32768 = 199.99694..., one step short of 200. For a and b in 16 bits
// it is 65535 / 256 - 128 = 127.99609375. Lightness and RGB do reach their full maximum.
TEST(Colors, ProfileEncodingsEndOneStepEarly) {
  ExpectColor(BVColors::GetMaximumColor(kColorXYZ, BVColors::kICC8), kColorXYZ,
              {199.21875, 199.21875, 199.21875});
  ExpectColor(BVColors::GetMaximumColor(kColorXYZ, BVColors::kICC16), kColorXYZ,
              {199.9969482421875, 199.9969482421875, 199.9969482421875});
  ExpectColor(BVColors::GetMaximumColor(kColorLabX, BVColors::kICC8), kColorLabX,
              {100, 127, 127, 100});
  ExpectColor(BVColors::GetMaximumColor(kColorLab, BVColors::kICC16), kColorLab,
              {100, 127.99609375, 127.99609375});
  ExpectColor(BVColors::GetMaximumColor(kColorRGB, BVColors::kICC16), kColorRGB, {255, 255, 255});
  ExpectColor(BVColors::GetMinimumColor(kColorLab, BVColors::kICC16), kColorLab, {0, -128, -128});
  EXPECT_ERROR(BVError::ArgErr, BVColors::GetMaximumColor(kColorLab, 3));
}

// In Lab, a and b shrink by one common factor: 200 to 128 is 0.64, which takes 100 to 64.
// Lightness is cut on its own. Hue angles wrap instead of being cut, so -30 becomes 330 and 725
// becomes 5. With tolerance 0.5, 0.4 and 99.7 snap to the limits; with -0.5, -0.4 and 100.4 stay,
// while -1 and 120 go to the limit itself, not to the edge of the tolerance.
TEST(Colors, ClippingKeepsTheHue) {
  struct {
    u32 type;
    std::vector<double> from, to;
    double tolerance;
  } const cases[] = {
      {kColorLab, {50, 200, 100}, {50, 128, 64}, 0},
      {kColorLab, {101, -256, 10}, {100, -128, 5}, 0},
      {kColorLCh, {50, 20, -30}, {50, 20, 330}, 0},
      {kColorHSV, {725, 50, 101}, {5, 50, 100}, 0},
      {kColorCMYK, {-1, 0.4, 99.7, 120}, {0, 0, 100, 100}, 0.5},
      {kColorCMYK, {-0.4, -1, 100.4, 120}, {-0.4, 0, 100.4, 100}, -0.5},
  };
  for (const auto& c : cases) {
    BVVector color(static_cast<i32>(c.from.size()), c.type, c.from.data());
    BVColors::ClipColor(color, c.tolerance);
    ExpectColor(color, c.type, c.to, 1e-12);
  }
  BVVector untyped(3);
  EXPECT_ERROR(BVError::WrongDataType, BVColors::ClipColor(untyped));
}

TEST(Colors, LightestAndDarkestColours) {
  // The expected chromaticities are rounded to four decimals, hence the tolerance of half a unit
  // in the last one.
  ExpectColor(BVColors::GetWhite(kColorYuv), kColorYuv, {100, 0.2092, 0.4881}, 5e-5);
  ExpectColor(BVColors::GetWhite(kColorYxy), kColorYxy, {100, 0.3457, 0.3585}, 5e-5);
  ExpectColor(BVColors::GetWhite(kColorKelvin), kColorKelvin, {1000});
  ExpectColor(BVColors::GetWhite(kColorCMYK), kColorCMYK, {0, 0, 0, 0});
  ExpectColor(BVColors::GetBlack(kColorLabX), kColorLabX, {0, 0, 0, 100});
  ExpectColor(BVColors::GetBlack(kColorCMYK), kColorCMYK, {100, 100, 100, 100});
  ExpectColor(BVColors::GetBlack(kColorCMYK, BVColors::kBlackInk), kColorCMYK, {0, 0, 0, 100});
  ExpectColor(BVColors::GetBlack(kColorCMYK, BVColors::kThreeInks), kColorCMYK, {100, 100, 100, 0});
  const u32 fiveInks = FourCC("5CLR");
  // Four inks are the first four channels, so the fifth stays at 0. A type with two channels has
  // no fourth one for black, and asking for the black ink then fills both.
  ExpectColor(BVColors::GetBlack(fiveInks, BVColors::kFourInks), fiveInks, {100, 100, 100, 100, 0});
  ExpectColor(BVColors::GetBlack(kColor2CLR, BVColors::kBlackInk), kColor2CLR, {100, 100});
}

// Blanks inside a signature are dropped, and a signature of blanks alone reads as "None". In the
// other direction a longer name must win over a shorter one it contains (LabX over Lab), the name
// may follow numbers, and it has to be a whole word, so "Labs" finds nothing.
TEST(Colors, NamesOfTypes) {
  EXPECT_EQ(BVColors::GetTypeName(kColorYuv), "Yu'v'");
  EXPECT_EQ(BVColors::GetTypeName(FourCC("6CLR")), "6CLR");
  EXPECT_EQ(BVColors::GetTypeName(FourCC("A BC")), "ABC");
  EXPECT_EQ(BVColors::GetTypeName(FourCC("    ")), "None");
  struct {
    const char* text;
    u32 type;
  } const cases[] = {
      {"xyz-norm", kColorXYZNorm},
      {"Remission", kColorReflectance},
      {"CMYK-Density", kColorCMYKDensity},
      {"LabX data", kColorLabX},
      {"measured Lab values", kColorLab},
      {"LCh-uv", kColorLChuv},
      {"0.5 0.2 nm02", FourCC("nm02")},
      {"DevSpace", kClassDevice},
      {"Labs", 0},
      {"", 0},
  };
  for (const auto& c : cases) EXPECT_EQ(BVColors::GetTypeFromName(c.text), c.type) << c.text;
}

// Spectral names carry the wavelength: channel 0 is 380 and channel 35 is 380 + 35 * 10 = 730. A
// channel below 0 or past the last gives an empty name.
TEST(Colors, NamesOfChannels) {
  struct {
    u32 type;
    i32 channel, style;
    const char* name;
  } const cases[] = {
      {kColorRGB, 1, 0, "RGB_G"},       {kColorRGB, 1, 1, "Green"},
      {kColorRGB, 1, 2, "G"},           {kColorLab, 1, 1, "A"},
      {kColorLab, 1, 2, "a"},           {kColorCMYK, 3, 0, "CMYK_K"},
      {kColorCMYK, 3, 2, "Black"},      {kColorGray, 0, 0, "GRAY"},
      {kColorGray, 0, 1, "Gray"},       {kColorYuv, 2, 0, "Yu'v'_'"},
      {FourCC("5CLR"), 0, 1, "MCH_0"},  {FourCC("5CLR"), 0, 2, "MCH_1"},
      {kColor3CLR, 0, 0, "3CLR_1"},     {FourCC("mc0G"), 15, 0, "mc0G_16"},
      {FourCC("nm03"), 0, 1, "nm03_n"}, {kColorReflectance, 0, 0, "SPECTRAL_NM_380"},
      {kColorEmission, 35, 1, "E_730"}, {kColorRGB, 3, 1, ""},
      {kColorRGB, -1, 1, ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(BVColors::GetChannelName(c.type, c.channel, c.style), c.name) << c.name;
  }
}

TEST(Colors, MissingBandsContinueTheSpectrum) {
  BVVector spectrum(6, 0);
  // Bands 2 to 4 are the known ones. Downwards the step 0.3 - 0.2 gives 0.1 and 0; upwards the
  // step 0.6 would give 1.5, which is held at the largest sample, 0.9. The 0 in the last band is
  // overwritten.
  spectrum.Set(6, 0, 0, 0.2, 0.3, 0.9, 0);
  const BVVector filled = BVColors::ExtrapolateSpectrum(spectrum, 2, 4);
  ExpectColor(filled, 0, {0, 0.1, 0.2, 0.3, 0.9, 0.9});  // the last one would be 1.5
}

}  // namespace
