/*
 * Runs the exported calls for tone curves against invented measurements whose right answers follow
 * from simple power laws. Host callbacks hand out the patches one index at a time, and the tests
 * then push single values through the curves and compare. Calls on one handle build on each other,
 * so the order of the checks matters: each calculation replaces the curves, and the slope limit
 * works on what the last one left. The final test writes the curves of a device link to a file and
 * loads them again.
 */
#include <cmath>
#include <gtest/gtest.h>
#include <vector>

#include "base/io/FileSpec.h"
#include "base/platform/Platform_test.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"
#include "icc/profile/ICCProfile.h"
#include "icc/trafo/LutWriter.h"
#include "TintoraProfiler.h"

namespace {

// A host's table of gray patches and their densities.
struct Samples {
  std::vector<double> values;
  // An index is never -1, so by default no patch fails. The counter shows how far a reader got
  // before it stopped.
  int fails = -1, asked = 0;
};

int32_t GetSample(int32_t index, double* values, void* user) {
  auto& samples = *static_cast<Samples*>(user);
  // Counted before the failure is returned, so the failing patch is included in the number.
  ++samples.asked;
  if (index == samples.fails) return 1;
  values[0] = samples.values[static_cast<size_t>(index)];
  return 0;
}

// The set keeps a pointer to samples, not a copy. A test can therefore change the samples later,
// and they must outlive the set.
BVVectorDataSet MakeSet(uint32_t type, Samples& samples) {
  BVVectorDataSet set;
  EXPECT_EQ(BVInitVectorDataSet(&set, type, GetSample, &samples), &set);
  return set;
}

TEST(Linearizations, FromMeasurementsOfTheHost) {
  Samples tints, colors, reference;
  for (int i = 0; i <= 10; ++i) {
    tints.values.push_back(10 * i);
    // The device prints the square of the tint: a tint of 50 measures 25, and 70 measures 49.
    colors.values.push_back(100 * std::pow(i / 10.0, 2));
    reference.values.push_back(100 * std::pow(i / 10.0, 1.5));
  }
  const BVVectorDataSet device = MakeSet(kColorGray, tints), measured = MakeSet(kColorGray, colors);
  const BVVectorDataSet aim = MakeSet(kColorGray, reference);
  BVTrafoRef curves = BVNewBVLinearizationRef(), other = BVNewBVTrafoRef();
  // New curves start as CMYK. The first calculation turns them to gray, the type of the device
  // set.
  EXPECT_EQ(BVGetTrafoSrcType(curves), kColorCMYK);
  const double middle = 49, full = 100, limit = 80;
  double result = 0;
  EXPECT_EQ(BVCalcLinearization(curves, 11, &device, &measured, nullptr), 0);
  EXPECT_EQ(BVGetTrafoSrcType(curves), kColorGray);
  EXPECT_EQ(BVDoTrafo(curves, &middle, &result), 0);
  // The curve undoes the square: 49 is asked for, 100 * sqrt(0.49) = 70 is the tint that measures
  // 49.
  EXPECT_NEAR(result, 70, 0.5);
  EXPECT_EQ(BVCalcLinearization(curves, 11, &device, &measured, &limit), 0);
  EXPECT_EQ(BVDoTrafo(curves, &full, &result), 0);
  // With a limit of 80 the full tone ends at 80 rather than 100.
  EXPECT_NEAR(result, 80, 0.01);
  const BVVectorDataSet unknown = MakeSet(0x12345678, tints);
  EXPECT_EQ(BVCalcLinearization(curves, 11, &unknown, &measured, nullptr), 10);
  // The refused call left the curves at the type they had.
  EXPECT_EQ(BVGetTrafoSrcType(curves), kColorGray);
  EXPECT_EQ(BVCalcReferenceLinearization(curves, 11, &device, &measured, 11, &device, &aim), 0);
  EXPECT_EQ(BVDoTrafo(curves, &middle, &result), 0);
  // The aim at 49 is 100 * 0.49^1.5 = 34.3. The device reaches that at 100 * sqrt(0.343) = 58.6,
  // which is the same as 0.49^0.75.
  EXPECT_NEAR(result, 100 * std::pow(0.49, 0.75), 0.5);
  EXPECT_EQ(BVLimitSlope(curves, 1, 1), 0);
  EXPECT_EQ(BVDoTrafo(curves, &middle, &result), 0);
  // A slope held between 1 and 1 leaves only the identity, whatever curve was there before.
  EXPECT_NEAR(result, 49, 0.5);

  // This handle is valid but holds a plain transform, not a linearization.
  EXPECT_EQ(BVCalcLinearization(other, 11, &device, &measured, nullptr), 3);
  EXPECT_EQ(BVCalcLinearization(curves, 1, &device, &measured, nullptr), 3);
  EXPECT_EQ(BVCalcReferenceLinearization(curves, 11, &device, &measured, 1, &device, &aim), 3);
  EXPECT_EQ(BVCalcReferenceLinearization(curves, 11, &device, &measured, 11, &device, nullptr), 3);
  EXPECT_EQ(BVLimitSlope(other, 0, 1), 3);
  tints.asked = 0;
  tints.fails = 3;
  // The error of the callback ends the reading at once: indices 0 to 3 were asked, which makes
  // four calls, and the other seven patches were not.
  EXPECT_EQ(BVCalcLinearization(curves, 11, &device, &measured, nullptr), 23);
  EXPECT_EQ(tints.asked, 4);
  BVFreeBVLinearizationRef(curves);
  BVFreeBVTrafoRef(other);
}

// Patches of a press whose grays are bluish: its magenta and yellow are weak.
int32_t GetInks(int32_t index, double* values, void*) {
  // The index is read as three digits in base 4, cyan lowest, so 64 patches cover all combinations
  // of four steps. Index 27 has the digits 3, 2, 1 and gives 100, 66.7 and 33.3.
  for (int i = 0; i < 3; ++i, index /= 4) values[i] = index % 4 / 3.0 * 100;
  return 0;
}
int32_t GetColor(int32_t index, double* values, void*) {
  double inks[3];
  GetInks(index, inks, nullptr);
  const double paper[] = {82, 85, 70}, strength[] = {0.95, 0.8, 0.8};
  // Each ink darkens just one of X, Y and Z. Full cyan leaves 82 * 0.05 = 4.1 of X, while full
  // magenta leaves 85 * 0.2 = 17 of Y.
  for (int i = 0; i < 3; ++i) values[i] = paper[i] * (1 - 0.01 * inks[i] * strength[i]);
  return 0;
}

TEST(Linearizations, GrayBalance) {
  BVVectorDataSet device, measured;
  BVInitVectorDataSet(&device, kColorCMY, GetInks, nullptr);
  BVInitVectorDataSet(&measured, kColorXYZ, GetColor, nullptr);
  // Both exports have the same signature and must pass the same checks, including those for
  // refused arguments.
  for (const auto calculate : {BVCalcGrayBalance, BVAdjustGrayBalance}) {
    BVTrafoRef curves = BVNewBVLinearizationRef(), other = BVNewBVTrafoRef();
    EXPECT_EQ(calculate(curves, 64, &device, &measured), 0);
    EXPECT_EQ(BVGetTrafoSrcType(curves), kColorCMY);
    double gray[] = {50, 50, 50};
    // Source and result are the same array here, so the conversion has to work in place.
    EXPECT_EQ(BVDoTrafo(curves, gray, gray), 0);
    // Magenta and yellow must be raised above cyan by more than 4 to make up for their weaker
    // inks.
    EXPECT_GT(gray[1], gray[0] + 4);
    EXPECT_GT(gray[2], gray[0] + 4);
    EXPECT_EQ(calculate(curves, 1, &device, &measured), 3);
    EXPECT_EQ(calculate(curves, 64, &device, nullptr), 3);
    EXPECT_EQ(calculate(other, 64, &device, &measured), 3);
    BVFreeBVLinearizationRef(curves);
    BVFreeBVTrafoRef(other);
  }
}

using CurveFiles = TestFolder;

TEST_F(CurveFiles, HoldTheCurvesOfALink) {
  BVICCProfile link;
  link.GetHeader().deviceClass = FourCC("link");
  link.GetHeader().colorSpace = link.GetHeader().pcs = kColorRGB;
  const BVPtr<BVICCLutTag> table = BVNew<BVICCLutTag>(FourCC("A2B0"));
  SetLutShape(*table, {3, 3, 2, 256, 256});
  InitLut(*table, kColorRGB, kColorRGB);
  BVColorLinearization gradation(kColorRGB);
  // Only the middle channel is bent, so a mix-up of channels would show: 0.5 becomes 0.25 there
  // and stays 0.5 in the first one.
  gradation.GetCurve(1).SetGamma(2);
  WriteLutOutput(*table, &gradation, kColorRGB, kColorRGB);
  link.AddTag(table);

  // The handle only borrows the profile on the stack, so it is not freed.
  const auto handle = reinterpret_cast<BVICCProfileRef>(&link);
  BVFileSpecRef file = BVName2FileSpec(BVNewFileSpecRef(), (folder + "link.acv").c_str());
  EXPECT_EQ(BVWriteProfile(handle, file, 0), 0);
  BVColorLinearization curves;
  curves.LoadCurves(BVFileSpec((folder + "link.acv").c_str()));
  ASSERT_EQ(curves.GetChannelCount(), 3);
  EXPECT_NEAR(curves.GetCurve(0).Apply(0.5), 0.5, 0.005);
  EXPECT_NEAR(curves.GetCurve(1).Apply(0.5), 0.25, 0.005);

  // From a device to other colours there are no curves.
  BVICCProfile display;
  display.SetXYZTag(FourCC("rXYZ"), BVVector(3, kColorXYZ, 43.6, 22.3, 1.4));
  display.SetXYZTag(FourCC("gXYZ"), BVVector(3, kColorXYZ, 38.5, 71.7, 9.7));
  display.SetXYZTag(FourCC("bXYZ"), BVVector(3, kColorXYZ, 14.3, 6.1, 71.4));
  for (const u32 tag : {FourCC("rTRC"), FourCC("gTRC"), FourCC("bTRC")}) {
    display.SetCurveTag(tag, BVVector::Of(2.2));
  }
  BVName2FileSpec(file, (folder + "display.acv").c_str());
  // Refused as an argument error, and no empty file may stay behind.
  EXPECT_EQ(BVWriteProfile(reinterpret_cast<BVICCProfileRef>(&display), file, 0), 3);
  EXPECT_FALSE(Exists("display.acv"));
  BVFreeFileSpecRef(file);
}

}  // namespace
