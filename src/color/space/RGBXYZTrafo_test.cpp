/*
 * Checks the RGB model against known numbers and against its own rules. The matrix helper has to
 * reproduce the sRGB matrix, and the model has to hit its black and white, survive round trips and
 * pick types and limits as asked. The last test reads one model into two others, by conversion and
 * from a chart, and compares them at a colour that is no corner.
 */
#include "color/space/RGBXYZTrafo.h"

#include "base/core/Error_test.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"

namespace {

BVVector XYZ(double x, double y, double z) {
  return BVVector(3, kColorXYZ, x, y, z);
}
BVVector RGB(double r, double g, double b) {
  return BVVector(3, kColorRGB, r, g, b);
}

// The matrix of sRGB under D65, as IEC 61966-2-1 prints it, follows from the chromaticities of its
// primaries.
TEST(RGBXYZ, MatrixOfSRGBFromChromaticities) {
  // The Y of 30 is arbitrary, since scaling to the white replaces it; only the chromaticities
  // count.
  BVVector red(3, kColorYxy, 30, 0.64, 0.33), green(3, kColorYxy, 30, 0.3, 0.6),
      blue(3, kColorYxy, 30, 0.15, 0.06);
  CalcRGB2XYZMatrix(red, green, blue, BVVector(3, kColorYxy, 100, 0.3127, 0.3290));
  EXPECT_EQ(red.GetType(), kColorYxy);
  EXPECT_LT(MaxDistance(ConvertColor(kColorXYZ, red), XYZ(41.24, 21.26, 1.93)), 0.005);
  EXPECT_LT(MaxDistance(ConvertColor(kColorXYZ, green), XYZ(35.76, 71.52, 11.92)), 0.005);
  EXPECT_LT(MaxDistance(ConvertColor(kColorXYZ, blue), XYZ(18.05, 7.22, 95.05)), 0.007);
  // Red given twice makes two equal columns, and such a matrix has no inverse.
  EXPECT_ERROR(BVError::SingularMatrixErr, CalcRGB2XYZMatrix(red, red, blue, green));
}

TEST(RGBXYZMatrixTrafo, BlackAndWhiteStayApart) {
  BVRGBXYZMatrixTrafo trafo;
  const BVVector black = XYZ(0.3, 0.2, 0.5), white = XYZ(90, 95, 100);
  // White is set first, because a white set after the black would scale that black as well.
  trafo.SetWhitePoint(white);
  trafo.SetBlackPoint(black);
  EXPECT_LT(MaxDistance(trafo.Apply(RGB(255, 255, 255)), white), 1e-12);
  EXPECT_LT(MaxDistance(trafo.Apply(RGB(0, 0, 0)), black), 1e-13);
  // A gray that is not dark has the tint of white.
  const BVVector gray = trafo.Apply(RGB(60, 60, 60));
  EXPECT_LT(MaxDistance(gray / gray.GetSum(), white / white.GetSum()), 1e-14);
  // With both types 0, the inner Apply gives XYZ and the outer one RGB again. Clipping is off at
  // first, so values below 0 and above 255 have to come back too.
  for (const BVVector& color : {RGB(0, 0, 0), RGB(3, 1, 0), RGB(255, 3, 90), RGB(-5, 260, 40)}) {
    EXPECT_LT(MaxDistance(trafo.Apply(trafo.Apply(color)), color), 1e-11);
  }
  trafo.SetWhitePoint(white * 2);
  // A doubled white has twice the sum, which takes the black to (0.6, 0.4, 1).
  EXPECT_LT(MaxDistance(trafo.GetBlackPoint(), black * 2), 1e-13);
  trafo.AdaptWhitePoint(white, BVWhiteXYZTrafo::kBradford);
  EXPECT_LT(MaxDistance(trafo.Apply(RGB(255, 255, 255)), white), 1e-11);
}

TEST(RGBXYZMatrixTrafo, TypesAndLimits) {
  BVRGBXYZMatrixTrafo trafo(kColorRGB, kColorXYZ);
  EXPECT_EQ(trafo.Convert(0, BVVector(3, kColorLab, 50, 0, 0)).GetType(), kColorRGB);
  EXPECT_EQ(trafo.Convert(0, RGB(1, 2, 3)).GetType(), kColorXYZ);
  const BVVector white = trafo.Apply(RGB(255, 255, 255)), lab = trafo.Convert(kColorLab, white);
  EXPECT_NEAR(lab.Get(0), 100, 1e-9);
  trafo.SetClipRGB(true);
  EXPECT_EQ(trafo.Apply(RGB(300, 255, 256)), white);
  // Without clipping, this would need about 382 in each channel.
  EXPECT_EQ(trafo.XYZ2RGB(white * 1.5), RGB(255, 255, 255));
  trafo.SetClipRGB(false);
  trafo.SetClipXYZ(true);
  // 900 is about 3.5 times 255, which would take a white with Y = 100 to about 353.
  EXPECT_EQ(trafo.Apply(RGB(900, 900, 900)), XYZ(200, 200, 200));
  BVRGBXYZBaseTrafo empty;
  EXPECT_ERROR(BVError::UndefProc, empty.Apply(RGB(1, 1, 1)));
}

// Both ways to read a device find its corners again; the black that the primaries hold at first
// leaves a trace.
TEST(RGBXYZMatrixTrafo, LearnsFromTransformsAndMeasurements) {
  BVRGBXYZMatrixTrafo device;
  device.SetPrimaries(XYZ(50, 25, 1), XYZ(30, 70, 9), XYZ(14, 8, 70));
  device.SetBlackPoint(XYZ(0.4, 0.5, 0.9));
  BVRGBXYZMatrixTrafo learned, measured;
  learned.SetFromTrafo(device);
  BVMatrix rgb(3, 7, kColorRGB);
  // The chart misses three of the corners by up to 5 levels; its gray and its yellow must not be
  // taken for a corner.
  const BVVector patches[] = {RGB(120, 120, 120), RGB(255, 2, 0), RGB(0, 255, 0),  RGB(0, 0, 250),
                              RGB(255, 250, 255), RGB(0, 0, 0),   RGB(255, 255, 0)};
  for (i32 i = 0; i < 7; ++i) rgb.SetColumn(i, patches[i]);
  measured.SetFromMeasurements(rgb, device.ConvertMatrix(kColorXYZ, rgb));
  const BVVector color = RGB(200, 90, 30), expected = device.Apply(color);
  EXPECT_LT(MaxDistance(learned.Apply(color), expected), 0.01);
  // Patches beside the corners are taken for the corners themselves, so this limit is wider than
  // the one above.
  EXPECT_LT(MaxDistance(measured.Apply(color), expected), 2.5);
}

}  // namespace
