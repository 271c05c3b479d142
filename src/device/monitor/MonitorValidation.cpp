/*
 * Works out what a display profile aimed at and sets new readings against what the profile
 * predicts. Settings stored in the profile take precedence over its tags, which fill what the
 * settings leave open. For the colour errors the readings are brought to a white of D50, so
 * brightness and tint of the white do not count there; those are reported beside the aim, from the
 * readings as they are. The findings go as keys into the caller's database.
 */
#include "device/monitor/MonitorValidation.h"

#include <cmath>

#include "base/core/Date.h"
#include "base/platform/System.h"
#include "base/settings/DataBase.h"
#include "chart/model/ColorChart.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/Spectra.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/curve/CurveLinearization.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileSettings.h"
#include "icc/tag/ICCNumberTags.h"

namespace {

BVString GetSetting(const BVDataBase& settings, const char* key, const char* otherwise) {
  const BVString value = settings.GetString(key);
  return value.IsEmpty() ? settings.GetString(otherwise) : value;
}

// A white as text: a temperature, or XYZ. Anything else leaves the white that is there.
void ReadWhite(const BVString& text, BVVector& white) {
  if (text.IsEmpty() || text == "Native") return;
  BVVector numbers;
  numbers.FromText(text);
  // A lone number such as 6500 is a temperature; "48.21 50 41.245" is XYZ and needs a positive Y,
  // since the aim is later scaled by it.
  if (numbers.GetDim() == 1) {
    white = CalcWhiteFromTemperature(numbers[0], GetObserver2Table());
  } else if (numbers.GetDim() >= 3 && numbers[1] > 0) {
    white = ConvertColor(kColorXYZ, BVColors::ParseColor(kColorXYZ, text, true));
  }
}

}  // namespace

MonitorAim ReadCalibrationTarget(const BVICCProfile& profile) {
  const BVPtr<BVDataBase> settings = GetProfileSettings(profile);
  MonitorAim aim;
  aim.white = profile.GetLuminance();
  double luminance = aim.white[1];
  ReadWhite(GetSetting(*settings, "Whitepoint", "MntrWhite"), aim.white);
  // MntrLuminance counts only beside the key Luminance, and then wins: 100 and 90 give 90, while
  // 90 alone leaves the luminance of the tag.
  if (settings->HasKey("Luminance")) {
    const double stored =
        settings->GetDouble("MntrLuminance", settings->GetDouble("Luminance", luminance));
    if (stored > 0) luminance = stored;
  }
  // A white from the settings may have any scale: a Y of 50 with a luminance of 120 is multiplied
  // by 2.4. The black below needs this final white.
  if (luminance > 0 && aim.white[1] > 0) aim.white *= luminance / aim.white[1];

  aim.black = profile.GetBlackPointTag(false);
  const BVVector d50 = BVColors::GetD50White();
  // The tag's black refers to D50 and is moved to the aim's white: with Y 120 against 100, a Y of
  // 0.5 becomes 0.6.
  for (i32 i = 0; i < 3; ++i) aim.black[i] *= aim.white[i] / d50[i];

  const BVString gamma = GetSetting(*settings, "Gamma", "MntrCurve");
  // Without a setting the exponent is read at half drive: a red curve giving 0.2176 at 0.5 has log
  // 0.2176 / log 0.5 = 2.2.
  aim.gamma = gamma.IsEmpty()
                  ? std::log(profile.GetTRCTag(FourCC("rTRC")).Apply(0.5)) / std::log(0.5)
                  : gamma.ToDouble();
  aim.adaptation = settings->GetInt("ChromaticAdaptation", BVWhiteXYZTrafo::kBradford);
  return aim;
}

namespace {

BVString ListNumbers(const BVVector& numbers) {
  return numbers.ToText("%.1f", " ");
}

BVVector CalcDistances(const BVMatrix& a, const BVMatrix& b) {
  BVVector distances(a.GetCols());
  for (i32 i = 0; i < a.GetCols(); ++i) distances[i] = Distance(a.GetColumn(i), b.GetColumn(i));
  return distances;
}

bool IsGray(const BVVector& rgb) {
  // Grays darker than 32 are left out of the gray averages. The first channel can stand for the
  // level, as the others differ by 0.1 at most.
  return rgb[0] >= 32 && rgb.GetMax() - rgb.GetMin() <= 0.1;
}

}  // namespace

void ValidateMonitorProfile(const BVICCProfile& profile, const BVMatrix& rgbPoints,
                            const BVMatrix& xyzPoints, BVDataBase& results) {
  const BVPtr<BVTrafo> trafo = profile.GetForwardTrafo(kIntentAbsolute);
  const BVMatrix predicted = ConvertColors(kColorXYZ, trafo->ApplyMatrix(rgbPoints));
  const MonitorAim aim = ReadCalibrationTarget(profile);

  const BVMatrix measured = ConvertColors(kColorXYZ, xyzPoints);
  BVMatrix adapted = measured;
  const BVICCTag* tag = profile.FindTag(FourCC("chad"));
  // Without that tag adapted stays as measured, and only the scaling below brings it to D50.
  if (const auto* adaptation = BVCast<BVChromaticAdaptationTag>(tag)) {
    adapted = Multiply(adaptation->GetMatrix(), measured);
    adapted.SetType(kColorXYZ);
  }
  BVVector black, white;
  CalcBlackAndWhitePoint(rgbPoints, adapted, black, white, 0);
  adapted = BVNew<BVWhiteXYZTrafo>(white, BVColors::GetD50White(), BVWhiteXYZTrafo::kScaleXYZ)
                ->ApplyMatrix(adapted);

  results.SetString("Date", BVSystem::GetCurrentDate().ToISOString());
  // black and white are overwritten here with those of the plain readings; the luminances and
  // temperatures below depend on it.
  CalcBlackAndWhitePoint(rgbPoints, measured, black, white, 0);
  const auto getTemperature = [](const BVVector& color) {
    return ConvertColor(kColorKelvin, color)[0];
  };
  results.SetDouble("ReferenceLuminance", aim.white[1]);
  results.SetDouble("Luminance", white[1]);
  results.SetDouble("ReferenceTemperature", getTemperature(aim.white));
  results.SetDouble("Temperature", getTemperature(white));
  results.SetDouble("ReferenceBlackLuminance", aim.black[1]);
  results.SetDouble("BlackLuminance", black[1]);

  const BVVector deltaXYZ = CalcDistances(predicted, adapted);
  const BVVector deltaE =
      CalcDistances(ConvertColors(kColorLab, predicted), ConvertColors(kColorLab, adapted));
  results.SetString("DeltaXYZ", ListNumbers(deltaXYZ));
  results.SetString("DeltaE", ListNumbers(deltaE));
  results.SetDouble("AverageDeltaXYZ", deltaXYZ.GetMean());
  results.SetDouble("MaximumDeltaXYZ", deltaXYZ.GetMax());
  results.SetDouble("AverageDeltaE", deltaE.GetMean());
  results.SetDouble("MaximumDeltaE", deltaE.GetMax());
  BVVector ofGrays;
  for (i32 i = 0; i < rgbPoints.GetCols(); ++i) {
    if (IsGray(rgbPoints.GetColumn(i))) ofGrays.InsertAt(ofGrays.GetDim(), deltaE[i]);
  }
  results.SetDouble("AverageGrayDeltaE", ofGrays.GetMean());
  results.SetDouble("MaximumGrayDeltaE", ofGrays.GetMax());
  results.SetString("Data", BVColorChart(rgbPoints, xyzPoints).WriteIT8());
}
