// Tests of what the tables of a profile do: there and back, against measurements, against another
// profile, and how steep they are.
#include <algorithm>

#include "base/settings/TestResult.h"
#include "chart/model/ColorSet.h"
#include "chart/model/PredefinedCharts.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/gamut/Gamut.h"
#include "device/model/ColorInterpolation.h"
#include "icc/profile/ProfileMeasurements.h"
#include "math/fit/CheckPoints.h"
#include "math/grid/GridPoints.h"
#include "math/linear/PointSet.h"
#include "math/linear/Statistics.h"
#include "profiler/quality/ICCProfileTest.h"
#include "profiler/quality/TestText.h"

namespace {

// Device values and colours of the patches that the profile was made from; both empty unless they
// belong together.
struct Measurements {
  // Reads the same source twice, once for the device values and once for the colours. Different
  // numbers of columns mean that patches cannot be paired, and then both are dropped.
  explicit Measurements(const BVICCProfile& profile)
      : device(GetProfileMeasurementData(profile, kMeasurementsFromCxF)),
        colors(GetProfileMeasurementData(profile, kMeasurementsFromCxF | kMeasurementsCIE)) {
    if (device.GetCols() != colors.GetCols()) device = colors = BVMatrix();
  }
  bool IsEmpty() const { return device.GetCols() == 0; }

  // One column for each patch: column i of one belongs to column i of the other, and whatever
  // removes columns has to do it in both.
  BVMatrix device, colors;
};

// Lets device colours through, so that tests of links compare them in their own units.
BVMatrix ToLab(const BVMatrix& colors) {
  return BVColors::IsCIEType(colors.GetType()) ? ConvertColors(kColorLab, colors) : colors;
}

}  // namespace

bool BVICCProfileTest::TestIntegrityDCS() {
  const BVString key = BeginResult(kTestIntegrityDCS, intent_);
  ClearColorValues();
  return Guard(key, false, [&] {
    const BVPtr<BVTrafo> forward = GetForward(*profile_, intent_),
                         inverse = GetInverse(*profile_, intent_);
    // From device values to colours and back to device values, which is the round trip judged
    // here.
    const auto thereAndBack = [&](const BVMatrix& colors) {
      return inverse->ApplyMatrix(forward->ApplyMatrix(colors));
    };
    BVMatrix colors = GetTestColors();
    // Many values of four inks have one colour: the profile first chooses its own.
    if (colors.GetRows() > 3) colors = thereAndBack(colors);
    // With four inks the starting values have already made one trip. If 50 40 40 0 first came back
    // as 20 10 10 30, the second trip is measured against the latter, and the exchange of gray for
    // black is no error.
    return EvaluateDistances(colors, thereAndBack(colors), key, "DCSIntegrityAverageLimit",
                             "DCSIntegrityMaxLimit");
  });
}

bool BVICCProfileTest::TestIntegrityPCS() {
  const BVString key = BeginResult(kTestIntegrityPCS, intent_);
  ClearColorValues();
  return Guard(key, false, [&] {
    const BVPtr<BVTrafo> forward = GetForward(*profile_, intent_),
                         inverse = GetInverse(*profile_, intent_);
    // Starting with colours that the forward table yields keeps them within reach of the device.
    // Colours from outside would be moved by the inverse table and show the size of the gamut
    // instead of its precision.
    const BVMatrix colors = forward->ApplyMatrix(GetTestColors());
    const BVMatrix again = forward->ApplyMatrix(inverse->ApplyMatrix(colors));
    return EvaluateDistances(ToLab(colors), ToLab(again), key, "PCSIntegrityAverageLimit",
                             "PCSIntegrityMaxLimit");
  });
}

// Eyes adapt to the white of a display, and its profile tells what they see then.
bool BVICCProfileTest::TestPrecisionDCS2PCS() {
  const Measurements measured(*profile_);
  // Returns before BeginResult, so a profile without measurements gets no entry here and passes.
  // TestPrecisionPCS2DCS writes a failed entry in the same case.
  if (measured.IsEmpty()) return true;
  const bool isDisplay = profile_->GetDeviceClass() == FourCC("mntr");
  const i32 intent = isDisplay ? kIntentRelative : kIntentAbsolute;
  const BVString key = BeginResult(kTestPrecisionDCS2PCS, intent);
  ClearColorValues();
  return Guard(key, false, [&] {
    const BVMatrix colors = GetForward(*profile_, intent)->ApplyMatrix(measured.device);
    BVMatrix expected = ToLab(measured.colors);
    if (isDisplay) {
      // The lightest patch, with the greatest L* in row 0, is taken for the white of the display.
      // The chart therefore has to contain that white.
      const BVVector white = expected.GetColumn(expected.GetRow(0).GetMaxIndex());
      // Moves the measured colours from that white to D50, to which the relative intent refers.
      // Without it a bluish display white would count as an error in every light patch.
      expected = ToLab(BVWhiteXYZTrafo(white, BVColors::GetD50White(), BVWhiteXYZTrafo::kBradford)
                           .ApplyMatrix(expected));
    }
    return EvaluateDistances(expected, ConvertColors(kColorLab, colors), key, "DCS2PCSAverageLimit",
                             "DCS2PCSMaxLimit");
  });
}

bool BVICCProfileTest::TestPrecisionPCS2DCS() {
  const BVString key = BeginResult(kTestPrecisionPCS2DCS, kIntentAbsolute);
  ClearColorValues();
  const Measurements measured(*profile_);
  if (measured.IsEmpty()) {
    BVTestResult::SetSuccess(results_, key, false);
    BVTestResult::SetErrorText(results_, key,
                               GetTestText("ICCTestNoMeasData", "No measurement data found."));
    return false;
  }
  const BVMatrix colors = ConvertColors(kColorLab, measured.colors);
  // A model of the device made from the measurements alone. It tells which colours the profile's
  // device values would really give, so the forward table of the profile has no part in the
  // verdict.
  const BVPtr<BVTrafo> press =
      NewColorInterpolationTrafo(measured.device, colors, kInterpolatePoints);
  // The measured colours are what is asked for, and the device has shown that it can reach them. A
  // distance thus comes from the inverse table or from the model.
  const BVMatrix device = GetInverse(*profile_, kIntentAbsolute)->ApplyMatrix(colors);
  return EvaluateDistances(colors, ConvertColors(kColorLab, press->ApplyMatrix(device)), key,
                           "PCS2DCSPrecisionAverageLimit", "PCS2DCSPrecisionMaxLimit");
}

bool BVICCProfileTest::CompareProfiles(i32 test, i32 intent) {
  constexpr double kNoLimit = 1000000;
  const BVString key = BeginResult(test, intent);
  const bool isForward = test == kTestCompareDCS2PCS;
  // Limits are looked up from the special to the general: "CompareProfilesDCS2PCS1AverageLimit"
  // first, then "CompareProfilesAverageLimit", and at last no limit.
  const BVString name = BVString("CompareProfiles") + (isForward ? "DCS2PCS" : "PCS2DCS") +
                        BVString().FromInt(intent);
  const auto getLimit = [&](const char* kind) {
    return options_.GetDouble(name + kind,
                              options_.GetDouble(BVString("CompareProfiles") + kind, kNoLimit));
  };
  ClearColorValues();
  return Guard(key, false, [&] {
    // Raised within Guard, so that a missing reference ends as a failed test and not as an error
    // for the caller.
    if (!reference_) {
      BVRaise(BVError::PtrInvalid, "ICCProfileTest", __LINE__, "no profile to compare with");
    }
    // Forward tables take device values of the tested profile's space, inverse ones take Lab. Both
    // profiles get the same colours, or the columns could not be compared.
    const BVMatrix colors = isForward ? GetTestColors() : CreatePredefinedChart(kChartLabRandom);
    const auto convert = [&](const BVICCProfile& profile) {
      const BVPtr<BVTrafo> trafo =
          isForward ? GetForward(profile, intent) : GetInverse(profile, intent);
      return ToLab(trafo->ApplyMatrix(colors));
    };
    const BVMatrix own = convert(*profile_);
    // The reference stands for what is expected, the tested profile for what came out.
    return EvaluateDistances(convert(*reference_), own, key, getLimit("AverageLimit"),
                             getLimit("MaxLimit"));
  });
}

bool BVICCProfileTest::CompareAllTables() {
  // The colorimetric tables are compared with the absolute intent, so that a difference between
  // the paper whites counts too.
  constexpr struct {
    u32 tag;
    i32 test, intent;
  } kTables[] = {
      {FourCC("A2B0"), kTestCompareDCS2PCS, kIntentPerceptual},
      {FourCC("A2B1"), kTestCompareDCS2PCS, kIntentAbsolute},
      {FourCC("A2B2"), kTestCompareDCS2PCS, kIntentSaturation},
      {FourCC("B2A0"), kTestComparePCS2DCS, kIntentPerceptual},
      {FourCC("B2A1"), kTestComparePCS2DCS, kIntentAbsolute},
      {FourCC("B2A2"), kTestComparePCS2DCS, kIntentSaturation},
  };
  bool passed = true;
  for (const auto& table : kTables) {
    // Goes on after a failure, so that each table present gets its entry. Tables that the profile
    // lacks are passed over, and a profile with none of them passes.
    if (profile_->FindTag(table.tag)) passed &= CompareProfiles(table.test, table.intent);
  }
  return passed;
}

// For every colour of a grid the steepest way to a neighbour.
bool BVICCProfileTest::TestSlope(i32 test) {
  const BVString key = BeginResult(test, intent_);
  ClearColorValues();
  Guard(key, false, [&] {
    const BVPtr<BVTrafo> trafo =
        test == kTestSlopeDCS2PCS ? GetForward(*profile_, intent_) : GetInverse(*profile_, intent_);
    // The same number of points for each channel makes the index of a patch a number with that
    // base, on which the steps below rely.
    const i32 channels = trafo->GetSrcDim(), points = CalcGridPoints(channels, 0);
    const BVMatrix grid = MakeGridPatches(trafo->GetSrcType(), points);
    const BVMatrix from = ToLab(grid), to = ToLab(trafo->ApplyMatrix(grid));
    const i32 count = from.GetCols();
    BVMatrix slopes(from.GetRows(), count, kColorGray);
    RunningStatistics statistics;
    for (i32 i = 0; i < count; ++i) {
      const BVVector a = from.GetColumn(i), b = to.GetColumn(i);
      double slope = 0;
      // The step is the distance in the index between neighbours along one channel. With 5 points
      // and 3 channels it is 1, 5 and 25, and patch 37 has the places 2, 2 and 1.
      for (i32 step = 1; step < count; step *= points) {
        const i32 place = i / step % points;  // on the line of the grid along one channel
        // At the ends of a line the missing neighbour is replaced by the patch itself. Its
        // distance is 0, so the test for distances above 0 leaves it out and also prevents a
        // division by zero.
        for (const i32 other : {place > 0 ? i - step : i, place < points - 1 ? i + step : i}) {
          const double distance = Distance(a, from.GetColumn(other));
          if (distance > 0) slope = std::max(slope, Distance(b, to.GetColumn(other)) / distance);
        }
      }
      // Only the stored slopes are multiplied by 10; the statistics, and with them the texts, get
      // the plain ones.
      slopes.At(0, i) = 10 * slope;
      statistics.Add(slope);
    }
    SetColorValues(from, slopes);
    const auto tell = [&](const char* kind, const BVString& text) {
      // Each number gets a result of its own, named after the key, such as the key followed by "
      // (Max)". The test only reports: it sets no Success and returns true.
      const BVString name = key + " " + GetTestText((BVString("ICCTest") + kind).CStr(), kind);
      BVTestResult::SetResultText(results_, name, text);
    };
    tell("(Max)", BVString::Format("%f", statistics.GetMax()));
    tell("(MaxId)", BVString::Format("%d", statistics.GetMaxIndex()));
    tell("(Average)", BVString::Format("%f", statistics.GetMean()));
    return true;
  });
  return true;
}

bool BVICCProfileTest::TestGamutVolume() {
  const BVString key = BeginResult(kTestGamutVolume, intent_);
  ClearColorValues();
  // An error leaves its text in the entry but no Success, and the result stays true: a volume is
  // information, not a verdict.
  try {
    // Fewer than three channels span no body, and without a CIE space there is nothing to measure
    // it in. The entry then stays without a text.
    if (BVColors::GetChannelCount(profile_->GetColorSpace()) < 3 ||
        !BVColors::IsCIEType(profile_->GetPCS())) {
      return true;
    }
    // The order matters: the inverse table brings each colour to device values, and the forward
    // one tells what these look like in absolute terms. The volume is thus that of the colours
    // this intent makes use of.
    BVTrafoList chain({GetInverse(*profile_, intent_), GetForward(*profile_, kIntentAbsolute)});
    BVTestResult::SetResultText(results_, key, BVString::Format("%.0f", CalcGamutVolume(&chain)));
  } catch (const BVError& error) {
    BVTestResult::SetErrorText(results_, key, error.GetText());
  }
  return true;
}

bool BVICCProfileTest::TestConformance() {
  constexpr const char* kLinkTypes[] = {"DeviceLink",         "DirectLink",
                                        "OptimizeDeviceLink", "MergeDeviceLink",
                                        "InkLimitDeviceLink", "LinearizationDeviceLink"};
  const BVString type = settings_->GetString("ProfileType");
  const u32 deviceClass = profile_->GetDeviceClass();
  // A type that is neither a printer nor one of the links asks for the class the profile has, and
  // so passes. An entry is written on failure only.
  u32 wanted = type == "Printer" ? FourCC("prtr") : deviceClass;
  for (const char* linkType : kLinkTypes) {
    if (type == linkType) wanted = FourCC("link");
  }
  if (wanted == deviceClass) return true;
  BVTestResult::SetSuccess(results_, GetTestDisplayName(kTestConformance) + " ProfileType", false);
  return false;
}

// Paper, solids and their overprints must come out as they were measured.
bool BVICCProfileTest::TestA2BCornerColors() {
  constexpr double kSamePatch = 0.1, kAtLimit = 0.01;
  constexpr double kTolerance = 0.5;  // profiles take single patches for less than the whole chart
  const BVString name = GetTestText("Colorants A2B", "Colorants A2B");
  // Not const, as the two calls below work on its matrices, and on both at once to keep the
  // patches paired.
  Measurements measured(*profile_);
  if (measured.IsEmpty()) return true;
  ClearColorValues();
  CheckPointsByInterpolation(measured.device, measured.colors, kSamePatch);
  // Comes before the count, so that paper measured many times is checked once.
  RemoveDuplicateColumns(measured.device, measured.colors, kSamePatch);
  return Guard(name, true, [&] {
    const BVPtr<BVTrafo> forward = GetForward(*profile_, kIntentAbsolute);
    i32 checked = 0, failed = 0;
    for (i32 i = 0; i < measured.device.GetCols(); ++i) {
      const BVVector device = measured.device.GetColumn(i);
      // Takes patches with every channel within 0.01 of an end: 0 100 100 0 is checked, 0 50 0 0
      // is not.
      if (!(GetColorFlags(device, kAtLimit) & BVColorFlags::AllAtLimits)) continue;
      ++checked;
      // The comparison adds 1 for a miss and 0 otherwise; a distance of exactly 0.5 still passes.
      failed += MaxDistance(ConvertColor(kColorLab, forward->Apply(device)),
                            ConvertColor(kColorLab, measured.colors.GetColumn(i))) > kTolerance;
    }
    // When no patch is at the limits nothing has failed, and the result is a success with "0
    // checked". Otherwise the text reads like "14 checked, 2 failed".
    BVTestResult::SetSuccess(results_, name, failed == 0);
    BVString text = BVString::Format("%d ", checked) + GetTestText("checked", "checked");
    if (failed > 0) {
      text += BVString::Format(", %d ", failed) + GetTestText("failed", "failed");
    }
    BVTestResult::SetResultText(results_, name, text);
    return failed == 0;
  });
}
