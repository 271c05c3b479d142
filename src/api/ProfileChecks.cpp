// Checks of profiles for the host.
#include "api/Frame.h"
#include "base/core/Error.h"
#include "base/io/NewFile.h"
#include "base/settings/TestResult.h"
#include "color/space/ColorTypes.h"
#include "profiler/quality/ICCProfileTest.h"

namespace {

constexpr const char* kRepaired = "REPAIRED";

// -1 for a name that no test has.
i32 FindTest(const BVString& displayName) {
  for (i32 test = 0; test < BVICCProfileTest::GetTestCount(); ++test) {
    if (BVICCProfileTest::GetTestDisplayName(test) == displayName) return test;
  }
  return -1;
}

// A line for everything that failed or was repaired. An error that ended several tests is told
// once.
BVString ReportProblems(const BVDataBase& results) {
  BVString report;
  BVArray<BVString> errors;
  const BVDataBase* const tests = results.FindSubDataBase("Tests");
  for (i32 i = 0; tests && i < tests->GetCount(); ++i) {
    const BVDataBase* const entry = tests->GetSubDataBaseAt(i);
    if (!entry) continue;
    BVString text = entry->GetString("ResultText");
    if (text.IsEmpty()) {
      text = entry->GetString("ErrorText");
      if (!text.IsEmpty() && errors.Find(text) >= 0) continue;
      errors.Add(text);
    }
    const BVString average = entry->GetString("Values/Average");
    if (!average.IsEmpty()) {
      text = average + " off in the mean, " + entry->GetString("Values/Maximum") + " at most (" +
             entry->GetString("Values/ColorSpace") + ")";
    }
    if (text.Find(kRepaired) >= 0 || !entry->GetBool("Success", true)) {
      report += entry->GetString("Name") + ": " + text + "\n";
    }
  }
  return report.IsEmpty() ? "No problems found.\n" : report;
}

// The way to a press and back has no limits of its own. Sound tables of any program stay below
// these; damaged ones, and those with inks changed or far too much of them, do not.
void LimitRoundTrips(BVICCProfileTest& test, const BVICCHeader& header) {
  if (header.deviceClass != FourCC("prtr") || header.colorSpace != kColorCMYK) return;
  test.SetLimit("DCSIntegrityAverageLimit", 18);  // percent of ink
  test.SetLimit("DCSIntegrityMaxLimit", 45);
}

}  // namespace

int32_t BVCheckProfile(BVICCProfileRef handle, const char* options, uint32_t* repaired,
                       BVFileSpecRef report) {
  TraceCall("BVCheckProfile", "%1 %2 ... %3", handle, options, FromHandle(report));
  if (!handle) return RecordError(BVError::ArgErr, "ProfileChecks", __LINE__);
  return RunExport([&]() -> i32 {
    BVICCProfile& profile = *reinterpret_cast<BVICCProfile*>(handle);
    BVICCProfileTest test(&profile, false);
    LimitRoundTrips(test, profile.GetHeader());
    test.SetLimit("DCS2PCSAverageLimit", 3);  // CIE 1976, against the measurements in the profile
    test.SetLimit("TestFaults", 1);
    BVDataBase settings;
    settings.Parse(TextOf(options).Replace("=", " = "));  // the text form needs the blanks
    const i32 index = FindTest(settings.GetString("Test", "Standard"));
    if (index < 0) return 0;
    test.SetFix(settings.GetBool("Fix", true));
    test.SetRendering(settings.GetInt("Rendering"));
    test.RunTest(index);
    BVDataBase results;
    test.GetResults(results);
    const BVString text = ReportProblems(results);
    if (report) {
      BVNewFile file(*FromHandle(report));
      file.WriteString(text);
      file.Complete();
    }
    if (repaired) *repaired = text.Find(kRepaired) >= 0;
    return 0;
  });
}
