// What the tests have in common: their entries, colours to test with, and comparisons.
#include "base/settings/TestResult.h"
#include "chart/model/ColorSet.h"
#include "chart/model/PredefinedCharts.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/linear/PointSet.h"
#include "math/linear/Statistics.h"
#include "profiler/quality/ICCProfileTest.h"
#include "profiler/quality/TestText.h"

namespace {

struct IntentText {
  const char *name, *key, *text;
};
// The position is the number of the intent, so the order must stay. The name becomes part of the
// keys of results, while key and text serve the words shown to people.
constexpr IntentText kIntents[] = {
    {"Perceptual", "ICCTestResultNamePerceptual", "perceptual"},
    {"RelativeColorimetric", "ICCTestResultNameRelativeColorimetric", "relative colorimetric"},
    {"Saturation", "ICCTestResultNameSaturation", "saturation"},
    {"AbsoluteColorimetric", "ICCTestResultNameAbsoluteColorimetric", "absolute colorimetric"},
};

// What the profile lacks, for people who know no error codes.
BVString DescribeError(const BVError& error) {
  // Each phrase ends with a comma because RecordError puts the error's own text behind it. Other
  // errors get no phrase and speak for themselves.
  switch (error.GetCode()) {
    case BVError::MissingICCTag:
    case BVError::MissingICCTagData:
      return GetTestText("ICCTestMissingTable", "a table or a curve is missing") + ", ";
    case BVError::InvalidICCTag:
    case BVError::IndexError:
      return GetTestText("ICCTestDamagedTable", "a table or a curve is damaged") + ", ";
    default:
      return "";
  }
}

}  // namespace

// Opens an entry, in place of that of an earlier run, and answers its key.
BVString BVICCProfileTest::BeginResult(i32 test, i32 intent) {
  // Guards the index into kIntents. Links come with -1, and a profile may be tested with intents
  // beyond the four.
  const bool isKnown = intent >= 0 && intent <= 3;
  const BVString number = BVString().FromInt(intent);
  // Test and intent together make the key, as in "WhitePointPCS2DCSPerceptual"; an intent outside
  // the table gives its number instead. Later calls find the entry by this key, so it must be
  // built here alone.
  const BVString key = GetTestName(test) + (isKnown ? BVString(kIntents[intent].name) : number);
  BVString title = GetTestDisplayName(test);
  if (isKnown) {
    title += " " + GetTestText(kIntents[intent].key, kIntents[intent].text);
  } else if (intent > 0) {
    title += " " + number;
  }
  NewEntry(key, GetTestName(test), title)
      .SetString("RI", isKnown ? BVString(kIntents[intent].text) : number);
  return key;
}

// Sets the tag and the name before the entry goes into results_; BeginResult adds the intent
// through the reference it gets back.
BVDataBase& BVICCProfileTest::NewEntry(const BVString& key, const BVString& tag,
                                       const BVString& title) {
  const BVPtr<BVDataBase> entry = BVNew<BVDataBase>();
  entry->SetString("TagName", tag);
  entry->SetString("Name", title);
  BVTestResult::SetTestData(results_, key, entry.Get());
  return *entry;
}

void BVICCProfileTest::RecordError(const BVString& key, const BVError& error) {
  BVTestResult::SetSuccess(results_, key, false);
  BVTestResult::SetErrorText(results_, key, DescribeError(error) + error.GetText());
}

// Keeps the pairs of colours of the latest test beside the entries. Tests clear them at their
// start, so that colours of an earlier one are not taken for theirs.
void BVICCProfileTest::SetColorValues(const BVMatrix& expected, const BVMatrix& tested) {
  expected_ = expected;
  tested_ = tested;
}

// Compares the colours column by column. Both limits are inclusive, so identical colours pass with
// limits of 0. The unrounded numbers decide: a mean of 1.04 fails a limit of 1, although the text
// shows 1.0.
bool BVICCProfileTest::EvaluateDistances(const BVMatrix& expected, const BVMatrix& tested,
                                         const BVString& key, double averageLimit,
                                         double maximumLimit) {
  RunningStatistics distances;
  CalcDistanceStatistics(distances, expected, tested);
  const double mean = distances.GetMean(), maximum = distances.GetMax();
  const bool passed = mean <= averageLimit && maximum <= maximumLimit;
  // Without an entry only the recording is left out; the verdict and the colours are still
  // delivered.
  if (BVDataBase* const entry = BVTestResult::GetTest(results_, key)) {
    const BVString type = BVColors::GetTypeName(expected.GetType());
    entry->SetString("Values/Average", BVString::Format("%.2f", mean));
    entry->SetString("Values/Maximum", BVString::Format("%.2f", maximum));
    entry->SetString("Values/ColorSpace", type);
    entry->SetString("ResultText",
                     BVString::Format("%.1f/%.1f (Avg/Max %s)", mean, maximum, type.CStr()));
    entry->SetBool("Success", passed);
  }
  SetColorValues(expected, tested);
  return passed;
}

bool BVICCProfileTest::EvaluateDistances(const BVMatrix& expected, const BVMatrix& tested,
                                         const BVString& key, const char* averageOption,
                                         const char* maximumOption) {
  // Far beyond any distance of colours, so an option that nobody set lets the test pass and merely
  // report.
  constexpr double kNoLimit = 1000000;
  return EvaluateDistances(expected, tested, key, options_.GetDouble(averageOption, kNoLimit),
                           options_.GetDouble(maximumOption, kNoLimit));
}

BVMatrix BVICCProfileTest::GetTestColors() const {
  // The colours must have the channels of the profile, so its colour space chooses the chart.
  // Other spaces get random patches with corners.
  const u32 type = profile_->GetColorSpace();
  switch (type) {
    case kColorCMY:
      return CreatePredefinedChart(kChartCMYLarge);
    case kColorCMYK:
      return CreatePredefinedChart(kChartIT8_7_4);
    case kColorGray:
      return CreatePredefinedChart(kChartECIGray);
    case kColorRGB:
      return CreatePredefinedChart(kChartRGBLarge);
    default:
      break;
  }
  // Rows are channels. From four channels on, random patches alone cover the space thinly, so the
  // chart of CMYK is converted and put behind them.
  const BVMatrix colors = MakeRandomPatches(type, 5000, kWithCorners, 0);
  return colors.GetRows() < 4
             ? colors
             : ConcatColumns(colors, ConvertColors(type, CreatePredefinedChart(kChartIT8_7_4)));
}

// Answers the colour as text.
BVString BVICCProfileTest::SetColorResult(const BVString& key, const BVVector& color,
                                          const BVString& more) {
  // The entry is used without a check for null, so BeginResult must have made it under this key.
  // The addition goes only into the text for people, not into the stored colour.
  const BVString text = BVColors::ColorToString(color),
                 type = BVColors::GetTypeName(color.GetType());
  BVDataBase& entry = *BVTestResult::GetTest(results_, key);
  entry.SetString("ColorValues/Vector", text);
  entry.SetString("ColorValues/ColorSpace", type);
  entry.SetString("ResultText", text + " (" + type + ")" + more);
  return text;
}

BVPtr<BVTrafo> BVICCProfileTest::GetForward(const BVICCProfile& profile, i32 intent) const {
  const BVPtr<BVTrafo> trafo = profile.GetForwardTrafo(intent);
  trafo.Get();  // a profile without it is an error here
  return trafo;
}

// Checks in the same way as GetForward, so callers can use the result at once. They mostly call it
// within Guard, which then deals with the error.
BVPtr<BVTrafo> BVICCProfileTest::GetInverse(const BVICCProfile& profile, i32 intent) const {
  const BVPtr<BVTrafo> trafo = profile.GetInverseTrafo(intent);
  trafo.Get();
  return trafo;
}
