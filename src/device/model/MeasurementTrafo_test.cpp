/*
 * Writes the colours of a simulated press into a CMYK profile as chart text and checks the
 * transform made from it against the press itself. The profile gets no tables, so the results have
 * to come from the measurements.
 */
#include "device/model/MeasurementTrafo.h"

#include "base/core/Error_test.h"
#include "chart/generate/PatchSetGenerator.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "device/model/Press_test.h"
#include "icc/profile/ICCProfile.h"

namespace {

// Each column becomes one line: a number counted from 1, four ink amounts, and Lab to four
// decimals.
BVString MakeChart(const BVMatrix& device, const BVMatrix& colors) {
  BVString text = BVString::Format(
      "CGATS.17\nNUMBER_OF_FIELDS 8\nBEGIN_DATA_FORMAT\nSAMPLE_ID CMYK_C CMYK_M CMYK_Y CMYK_K "
      "LAB_L LAB_A LAB_B\nEND_DATA_FORMAT\nNUMBER_OF_SETS %d\nBEGIN_DATA\n",
      device.GetCols());
  for (i32 i = 0; i < device.GetCols(); ++i) {
    text += BVString::Format("%d %g %g %g %g %.4f %.4f %.4f\n", i + 1, device.Get(0, i),
                             device.Get(1, i), device.Get(2, i), device.Get(3, i), colors.Get(0, i),
                             colors.Get(1, i), colors.Get(2, i));
  }
  return text + "END_DATA\n";
}

TEST(MeasurementTrafo, SeesTheDeviceThatWasMeasured) {
  BVICCProfile profile;
  profile.GetHeader().deviceClass = FourCC("prtr");
  profile.GetHeader().colorSpace = FourCC("CMYK");
  profile.GetHeader().pcs = FourCC("Lab ");
  // Neither measurements nor tables.
  EXPECT_ERROR(BVError::MissingICCTag, NewMeasurementTrafo(profile, kIntentAbsolute, 0));

  TestPress press;
  const BVMatrix device = BVPatchSetGenerator().MakeProfilingPatches(kColorCMYK, 800, 800);
  profile.SetTextTag(FourCC("targ"), MakeChart(device, press.ApplyMatrix(device)));
  const BVPtr<BVTrafo> absolute = NewMeasurementTrafo(profile, kIntentAbsolute, 0);
  // Random patches mostly lie between those of the chart, so this judges the interpolation rather
  // than the stored values.
  const BVMatrix patches = MakeRandomPatches(kColorCMYK, 200, 0, 3);
  const BVVector errors =
      BVColorDifference(kDeltaE2000)
          .CalcDeltas(press.ApplyMatrix(patches), absolute->ApplyMatrix(patches));
  EXPECT_LT(errors.GetMean(), 1.2);

  const BVVector paper = BVColors::GetWhite(kColorCMYK);
  // The press gives its bare paper 0.85 of D50 white, and 116 times the cube root of 0.85, less
  // 16, is about 93.9.
  EXPECT_NEAR(absolute->Apply(paper)[0], 93.9, 0.2);
  // The same paper is now the white itself, hence L 100.
  EXPECT_NEAR(NewMeasurementTrafo(profile, kIntentRelative, 0)->Apply(paper)[0], 100, 0.1);
}

}  // namespace
