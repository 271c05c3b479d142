/*
 * Checks tone values, the choice of media white and black, and the gray steps against results that
 * can be worked out by hand or looked up. The inputs are small made-up spectra and XYZ values,
 * chosen so that different modes give different answers.
 */
#include "color/cie/ToneValue.h"

#include <cmath>

#include "base/core/Error_test.h"
#include "color/cie/Spectra.h"
#include "color/space/ColorTrafo.h"

namespace {

BVVector XYZ(double x, double y, double z) {
  return BVVector(3, kColorXYZ, x, y, z);
}

// Dots of ink on paper mix reflectances, so that the tone value is the part that is covered.
TEST(ToneValue, OfMixedSpectra) {
  const BVVector paper = MakeConstantSpectrum(kColorReflectance, 0.85);
  BVVector cyan = paper;
  // An ink that absorbs from sample 15 upwards and leaves the shorter wavelengths as bright as the
  // paper.
  for (i32 i = 15; i < kSpectrumSize; ++i) cyan[i] = 0.05;
  const BVVector tint = MixReflectances(cyan, paper, 0.3, 1);
  EXPECT_NEAR(CalcToneValue(paper, cyan, tint, 0), 0.3, 0.01);
  // With -1 the channel is found from the solid itself, and for this ink it has to be the one that
  // mode 0 names.
  EXPECT_EQ(CalcToneValue(paper, cyan, tint, -1), CalcToneValue(paper, cyan, tint, 0));
  // XYZ is linear in the reflectances, so here the covered part comes back to rounding accuracy,
  // while the density result above gets a wider tolerance.
  EXPECT_NEAR(CalcColorimetricToneValue(paper, cyan, tint, 1), 0.3, 1e-12);
  for (const i32 mode : {-1, 0, 3, 4}) {
    EXPECT_EQ(CalcToneValue(paper, cyan, paper, mode), 0);
    EXPECT_EQ(CalcToneValue(paper, cyan, cyan, mode), 1);
    EXPECT_EQ(CalcColorimetricToneValue(paper, cyan, paper, mode), 0);
    EXPECT_EQ(CalcColorimetricToneValue(paper, cyan, cyan, mode), 1);
  }
  // Half the reflectance means more density than the solid has, which the density formula cuts off
  // at 1.
  EXPECT_EQ(CalcToneValue(paper, cyan, cyan * 0.5, 0), 1);  // darker than the solid
}

TEST(ToneValue, WeightsOfXYZ) {
  const BVVector paper = XYZ(80, 85, 70), yellow = XYZ(70, 80, 10), tint = XYZ(77, 84, 40);
  // Mode 1 compares Y: (85 - 84) / (85 - 80) = 0.2. Mode 2 compares Z: 30 / 60 = 0.5. Mode 4
  // compares the sums 235, 160 and 201: 34 / 75. Mode -1 finds the largest contrast in Z and so
  // agrees with mode 2.
  const struct {
    i32 mode;
    double expected;
  } cases[] = {{1, 0.2}, {2, 0.5}, {3, 0.2}, {4, 34.0 / 75}, {-1, 0.5}};
  for (const auto& c : cases) {
    EXPECT_NEAR(CalcToneValue(paper, yellow, tint, c.mode), c.expected, 1e-12) << c.mode;
  }
  // A solid equal to the paper has no contrast to measure by, and the answer is 0 whatever the
  // tint.
  EXPECT_EQ(CalcToneValue(paper, paper, tint, -1), 0);
}

TEST(MediaWhite, EachModeFindsItsPatch) {
  // A bluish paper, one that is lighter yet yellow, a brown, a neutral dark and a deep blue.
  const BVVector columns[] = {XYZ(85, 87, 80), XYZ(84, 90, 40), XYZ(1.5, 1.2, 0.5),
                              XYZ(1.4, 1.5, 1.2), XYZ(0.9, 0.7, 3)};
  BVMatrix colors(3, 5, kColorXYZ);
  for (i32 i = 0; i < 5; ++i) colors.SetColumn(i, columns[i]);
  // The high hex digit chooses the white, the low one the black. In 0x23 the black is no patch but
  // the least X, Y and Z of different columns; in 0x34 the white is made up likewise.
  const struct {
    u32 mode;
    BVVector black, white;
  } cases[] = {
      {0x00, columns[3], columns[0]},      {0x21, columns[2], columns[1]},
      {0x42, columns[4], columns[0]},      {0x23, XYZ(0.9, 0.7, 0.5), columns[1]},
      {0x34, columns[3], XYZ(85, 90, 80)}, {0x55, columns[0] * (0.7 / 87), columns[0]},
  };
  for (const auto& c : cases) {
    BVVector black, white;
    FindMediaWhite(colors, black, white, c.mode);
    EXPECT_LT(MaxDistance(black, c.black), 1e-12) << c.mode;
    EXPECT_LT(MaxDistance(white, c.white), 1e-12) << c.mode;
    EXPECT_EQ(black.GetType(), kColorXYZ);
  }
  BVVector black, white;
  // In each of these two modes one digit is valid and the other unknown, so both switches are
  // tested.
  EXPECT_ERROR(BVError::ArgErr, FindMediaWhite(colors, black, white, 0x60));
  EXPECT_ERROR(BVError::ArgErr, FindMediaWhite(colors, black, white, 0x06));
  EXPECT_ERROR(BVError::IndexError, FindMediaWhite(BVMatrix(), black, white, 0));
}

// The table of DICOM PS3.14, annex B.
TEST(JND, LuminancesAsPublished) {
  const struct { double index, luminance; } cases[] = {{1, 0.0500}, {2, 0.0547}, {1023, 3993.4040}};
  for (const auto& c : cases) {
    // The ratio makes the tolerance relative, as the luminances span almost five powers of ten.
    EXPECT_NEAR(JNDToLuminance(c.index) / c.luminance, 1, 1e-3) << c.index;
    EXPECT_NEAR(LuminanceToJND(JNDToLuminance(c.index)), c.index, 1e-9);
  }
}

}  // namespace
