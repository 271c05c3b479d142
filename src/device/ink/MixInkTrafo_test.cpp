/*
 * Checks the ink models against an invented press whose properties are known, so that expected
 * values can be worked out by hand. Single inks and pairs come first; then a fit has to recover
 * the press from a chart that the press itself computed. Last, an extra ink is printed over the
 * press, and amounts are searched for between given corners. Each test builds its own press, so a
 * changed order or opacity does not reach the next one.
 */
#include "base/core/Error_test.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/ink/InkSearch.h"
#include "device/ink/SubtractiveInkTrafo.h"

namespace {

// Three flat bands: elements 0 to 11 are blue, 12 to 20 green, 21 to 35 red. One element therefore
// tells the value of its whole band, as 0, 17 and 35 do below.
BVVector MakeSpectrum(double blue, double green, double red) {
  BVVector spectrum(36, kColorReflectance);
  for (i32 i = 0; i < 36; ++i) spectrum[i] = i < 12 ? blue : i < 21 ? green : red;
  return spectrum;
}

// A press with known properties.
BVSubtractiveInkTrafo MakePress() {
  // The inks have to be added in the order of the CMYK channels, since ink i prints channel i.
  BVSubtractiveInkTrafo press;
  press.SetSubstrate(MakeSpectrum(0.82, 0.85, 0.86));
  press.AddInk(MakeSpectrum(0.55, 0.35, 0.04));
  press.AddInk(MakeSpectrum(0.25, 0.04, 0.75));
  press.AddInk(MakeSpectrum(0.05, 0.75, 0.82));
  press.AddInk(MakeSpectrum(0.02, 0.02, 0.02));
  return press;
}

TEST(MixInkTrafo, PaperAndSolids) {
  BVSubtractiveInkTrafo press = MakePress();
  EXPECT_EQ(press.GetSrcType(), kColorCMYK);
  EXPECT_EQ(press.GetDstType(0), kColorReflectance);
  EXPECT_LT(MaxDistance(press.Apply(BVColors::GetCMYKWhite()), press.GetSubstrate()), 1e-12);
  EXPECT_LT(MaxDistance(press.Apply(BVVector()), press.GetSubstrate()), 1e-12);
  // Only channel 1 prints, so its solid colour has to come back unchanged through the whole chain.
  const BVVector magenta = press.Apply(BVVector(4, kColorCMYK, 0, 100));
  EXPECT_LT(MaxDistance(magenta, press.GetInkColor(1)), 1e-9);
  EXPECT_ERROR(BVError::IndexError, press.Apply(BVVector(5, BVColors::GetNColorType(5))));
  EXPECT_ERROR(BVError::ArgErr, press.AddInk(BVVector(3)));
}

TEST(MixInkTrafo, ToneScales) {
  BVMixInkTrafo ink;
  const BVVector gray = MakeSpectrum(0.04, 0.04, 0.04);
  ink.AddInk(gray);
  // With the default gamma of 2, half a tone lies midway between the square roots: (1 + 0.2) / 2 =
  // 0.6, and 0.6 squared is 0.36. The correction of 0.2 makes the tone darker: 0.3136 is 0.56
  // squared, which is what a tone of 0.55 would give.
  const struct {
    u32 curve;
    double correction, tone, reflectance;
  } cases[] = {{BVInkRecord::kYuleNielsen, 0, 0.5, 0.36},
               {BVInkRecord::kAutomatic, 0.2, 0.5, 0.3136},
               {BVInkRecord::kXYZ, 0, 0.5, 0.36},
               {BVInkRecord::kLab, 0, 0, 1},
               {BVInkRecord::kLcs, 0, 1, 0.04}};
  for (const auto& c : cases) {
    ink.SetInkMode(0, c.curve);
    ink.SetCurveCorrection(0, c.correction);
    EXPECT_NEAR(ink.GetToneColor(0, c.tone)[17], c.reflectance, 1e-3) << c.curve;
  }
  // 6 is no curve type. Setting it passes; the error comes when a tone colour is asked for.
  ink.SetInkMode(-1, 6);
  EXPECT_ERROR(BVError::ArgErr, ink.GetToneColor(0, 0.5));
}

TEST(MixInkTrafo, Overprints) {
  BVMixInkTrafo model;
  const BVVector white = model.GetSubstrate(), none(1);
  // In the first band the transparent ink gives 0.5 * 0.2 = 0.1; in the last, the opaque one shows
  // its own 0.8 whatever lies below.
  const BVVector a = MakeSpectrum(0.5, 0.5, 0.5), b = MakeSpectrum(0.2, 0.4, 0.8);
  // A transparent ink filters, an opaque one hides.
  EXPECT_NEAR(model.CalcMix(a, b, white, 0, b, none)[0], 0.1, 1e-12);
  EXPECT_NEAR(model.CalcMix(a, b, white, 1, b, none)[35], 0.8, 1e-12);
  EXPECT_GT(model.CalcMix(a, b, white, 0, b, BVVector::Of(0.5))[0], 0.1);
  const auto xyz = [](double y) { return BVVector(3, kColorXYZ, 0, y, 0); };
  // A transparent ink that halves the light of the paper also halves the black, 10 to 5; an opaque
  // one keeps its 50. 27.5 is midway between 5 and 50, hence 0.5.
  const struct { double overBlack, opacity; } cases[] = {{50, 1}, {5, 0}, {27.5, 0.5}};
  for (const auto& c : cases) {
    EXPECT_NEAR(CalcInkOpacity(xyz(50), xyz(100), xyz(10), xyz(c.overBlack)), c.opacity, 1e-9);
  }
}

TEST(SubtractiveInkTrafo, FitFindsThePress) {
  BVSubtractiveInkTrafo press = MakePress();
  press.SetInkOrder({3, 1, 0, 2});  // the darkest first
  // This sets all inks, so black can go back to 0 only after it.
  press.SetInkOpacity(-1, 0.15);
  press.SetInkOpacity(3, 0);
  const BVMatrix device = MakeGridPatches(kColorCMYK, 3), measured = press.ApplyMatrix(device);
  const auto getError = [&](u32 flags) {
    BVSubtractiveInkTrafo fitted;
    fitted.Fit(device, measured, flags);
    const BVVector errors =
        BVColorDifference(kDeltaE76).CalcDeltas(measured, fitted.ApplyMatrix(device));
    return errors.GetMean();
  };
  const double without = getError(BVSubtractiveInkTrafo::kFitToneCurves);
  const double with =
      getError(BVSubtractiveInkTrafo::kFitToneCurves | BVSubtractiveInkTrafo::kFitOpacity |
               BVSubtractiveInkTrafo::kFitScatter | BVSubtractiveInkTrafo::kFitOrder);
  EXPECT_LT(with, 0.7 * without);
  EXPECT_LT(with, 1.5);

  // Flags of 0 read just paper and solids, so the opacities are 0 until CalcOpacities. It counts
  // three inks, as black is not measured over itself.
  BVSubtractiveInkTrafo measuredOpacity;
  measuredOpacity.Fit(device, measured, 0);
  EXPECT_EQ(measuredOpacity.CalcOpacities(device, measured, -1), 3);
  EXPECT_NEAR(measuredOpacity.GetInkOpacity(1), 0.15, 0.05);
}

TEST(SubtractiveInkTrafo, DumpNamesTheOrder) {
  BVSubtractiveInkTrafo press = MakePress();
  // The natural order is stored as an empty one, which Dump writes as a dash.
  press.SetInkOrder({0, 1, 2, 3});
  BVString text;
  press.Dump(text);
  EXPECT_GT(text.Find("Ink Order: -\n"), 0);
  press.SetInkOrder({3, 0, 1, 2});
  press.Dump(text);
  EXPECT_GT(text.Find("Ink Order: 3 / 0 / 1 / 2\n"), 0);
}

TEST(MergeInk2ColorTrafo, PrintsExtraInksOverTheBase) {
  BVSubtractiveInkTrafo press = MakePress();
  BVMergeInk2ColorTrafo merged;
  merged.SetSubstrate(press.GetSubstrate());
  // The inks of the base are added too, so that the extra one gets index 4, the number of its
  // channel.
  for (i32 i = 0; i < 4; ++i) merged.AddInk(press.GetInkColor(i));
  merged.AddInk(MakeSpectrum(0.03, 0.3, 0.8));  // orange
  merged.SetBaseTrafo(&press, false);
  BVVector color(5, BVColors::GetNColorType(5), 30, 20, 10, 5);
  EXPECT_LT(MaxDistance(merged.Apply(color), press.Apply(BVVector(4, kColorCMYK, 30, 20, 10, 5))),
            1e-9);
  color[4] = 50;
  const BVVector before = merged.Apply(color);
  EXPECT_LT(before.GetSum(), press.Apply(BVVector(4, kColorCMYK, 30, 20, 10, 5)).GetSum());
  // The new ink gets the tone scale of black: half of it is as far between paper and solid.
  merged.CalcToneCurve(nullptr, -1, -1);
  const BVColorDifference difference(kDeltaAuto);
  // Where the half tone lies on the way from paper, 0, to solid, 1, judged by its colour
  // differences to both.
  const auto getPlace = [&](BVTrafo& trafo, i32 channel) {
    BVVector tint(trafo.GetSrcDim(), trafo.GetSrcType()), solid = tint;
    const BVVector paper = trafo.Apply(tint);
    tint[channel] = 50;
    solid[channel] = 100;
    const double a = difference.CalcDelta(paper, trafo.Apply(tint));
    return a / (a + difference.CalcDelta(trafo.Apply(solid), trafo.Apply(tint)));
  };
  EXPECT_NEAR(getPlace(merged, 4), getPlace(press, 3), 0.02);
}

TEST(InkSearch, CornersMixAsFarAsTheyReach) {
  BVSubtractiveInkTrafo press = MakePress();
  const BVVector paper(4, kColorCMYK), cyan(4, kColorCMYK, 100), green(4, kColorCMYK, 100, 0, 100);
  const struct {
    BVVector target, mix;
  } cases[] = {
      {BVVector(4, kColorCMYK, 35), BVVector(4, kColorCMYK, 35)},
      {BVVector(4, kColorCMYK, 100, 0, 0, 60), cyan},  // darker than both
  };
  for (const auto& [target, mix] : cases) {
    const BVVector found = FindCornerMix(&press, press.Apply(target), kDeltaE76, paper, cyan);
    EXPECT_LT(Distance(found, mix), 0.5) << found.ToText("%.2f", " ").CStr();
  }
  // This is 0.4 paper + 0.3 cyan + 0.3 green: cyan 30 + 30 = 60, yellow 30.
  const BVVector between(4, kColorCMYK, 60, 0, 30);
  const BVVector found = FindCornerMix(&press, press.Apply(between), kDeltaE76, paper, cyan, green);
  EXPECT_LT(Distance(found, between), 1) << found.ToText("%.2f", " ").CStr();
}

}  // namespace
