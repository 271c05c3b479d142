#include "device/model/ChartFit.h"

#include <random>

#include "base/core/Error_test.h"
#include "chart/generate/PatchSetGenerator.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/space/RGBXYZCurveTrafo.h"
#include "device/model/Press_test.h"
#include "device/profile/ICCProfileInput.h"

namespace {

BVMatrix AddNoise(BVMatrix lab, double amount) {
  std::mt19937 dice(3);
  const auto next = [&dice] { return dice() / 4294967295.0 - 0.5; };
  for (i32 row = 0; row < 3; ++row) {
    for (i32 i = 0; i < lab.GetCols(); ++i)
      lab.At(row, i) += 2 * amount * (next() + next() + next());
  }
  return lab;
}

double GetError(BVTrafo& device, BVTrafo& model) {
  const BVMatrix unseen = MakeRandomPatches(device.GetSrcType(), 300, kFourInksAtMost, 3);
  return BVColorDifference(kDeltaE2000)
      .CalcDeltas(ConvertColors(kColorLab, device.ApplyMatrix(unseen)),
                  ConvertColors(kColorLab, model.ApplyMatrix(unseen)))
      .GetMean();
}

TEST(ChartFit, PressesAreKnownBetterThanTheirPatches) {
  const struct {
    i32 inks, patches;
    double noise, error;
  } kCases[] = {{3, 200, 0, 0.1},  {3, 200, 1, 0.55},  {4, 40, 0, 2.1},
                {4, 500, 0, 0.55}, {4, 500, 1, 0.95},  {4, 3000, 1, 0.5},
                {6, 1000, 0, 0.5}, {6, 1000, 1, 0.95}, {7, 60, 0, 3.1}};
  for (const auto& [inks, patches, noise, error] : kCases) {
    TestPress press(inks);
    const BVMatrix device =
        BVPatchSetGenerator().MakeProfilingPatches(press.GetSrcType(), patches, patches);
    const BVPtr<BVTrafo> model = NewPrinterFit(device, AddNoise(press.ApplyMatrix(device), noise));
    EXPECT_LT(GetError(press, *model), error)
        << inks << " inks, " << patches << " patches, noise " << noise;
  }
}

// Through the table of a profile as well: its curves spread dark colours, which a scanner without
// gamma has close together.
TEST(ChartFit, ScannersAndCameras) {
  BVRGBXYZCurveTrafo scanner(kColorRGB, kColorXYZ);
  const struct {
    double gamma, step;  // of red, or a fixed curve, and from each channel to the next
    i32 patches;
    double noise, error;
  } kCases[] = {{1, 0, 250, 0, 0.15},
                {1, 0, 250, 1, 0.4},
                {2.2, 0, 250, 0, 0.15},
                {2.2, 0, 24, 0, 0.3},
                {2.2, 0, 24, 0.5, 0.7},
                {1.9, 0.3, 250, 0, 0.1},
                {1.9, 0.3, 250, 1, 0.4},
                {1.9, 0.3, 24, 0, 0.3},
                {BVCurveLinearization::kDecodeTransfer, 0, 24, 0, 0.1},
                {BVCurveLinearization::kDecodeTransfer, 0, 250, 1, 0.4},
                {BVCurveLinearization::kLightnessToLuminance, 0, 24, 0, 0.1}};
  for (const auto& [gamma, step, patches, noise, error] : kCases) {
    BVColorLinearization curves(kColorRGB);
    for (i32 i = 0; i < 3; ++i) curves.GetCurve(i).SetGamma(gamma + i * step);
    scanner.SetCurves(curves);
    const BVMatrix rgb = MakeRandomPatches(kColorRGB, patches, 0, 8);
    const BVMatrix lab = AddNoise(ConvertColors(kColorLab, scanner.ApplyMatrix(rgb)), noise);
    const BVString name = BVString::Format("%g %g, %d patches", gamma, step, patches);
    EXPECT_LT(GetError(scanner, *NewLightFit(rgb, lab)), error) << name.CStr();
    BVICCProfileInput profile;
    profile.CalcInputTablesFromData(rgb, lab, 0, 17, 0);
    EXPECT_LT(GetError(scanner, *profile.GetForwardTrafo(3)), error + 0.05) << name.CStr();
  }
}

// Its solids tell nothing about the tones of a display.
TEST(ChartFit, DisplaysKnownByTheirSolidsHaveTheUsualGamma) {
  BVRGBXYZCurveTrafo display(kColorRGB, kColorXYZ);
  BVColorLinearization curves(kColorRGB);
  curves.SetGamma(2.2);
  display.SetCurves(curves);
  const BVMatrix rgb = MakeGridPatches(kColorRGB, 2);
  const BVMatrix lab = ConvertColors(kColorLab, display.ApplyMatrix(rgb));
  EXPECT_LT(GetError(display, *NewLightFit(rgb, lab)), 0.1);
}

}  // namespace
