/*
 * Decides whether a named warning is ignored, reported or treated as an error, and adds those not
 * ignored to the list "Warning" of a report. The table gives defaults, which the options of a job
 * can replace one by one or override together. ReportWarning and ReportDamage ask for the mode
 * first; AddReportWarning adds without asking. An error is added like any other warning here, and
 * nothing in these functions raises it.
 */
#include "base/settings/ReportWarning.h"

#include "base/settings/ConfigurationKeys.h"

namespace {

struct Warning {
  const char* name;
  // The default when the options say nothing: 1 is reported, 0 needs ReportWarning_All as well.
  i32 mode;
};

// The position is the number that hosts use, so new warnings belong at the end and none may be
// moved or taken out.
constexpr Warning kWarnings[] = {
    {"RasterizeToRGBGray", 1},
    {"OutputIntentWrongColorSpace", 1},
    {"NoPagesConverted", 1},
    {"EmbeddedProfileIgnored", 1},
    {"PageRangeIgnored", 1},
    {"SkippedFaxDecode", 1},
    {"TransparencyColorSpacesDoesntMatch", 1},
    {"SpotColorNameAmbiguity", 1},
    {"SpotColorNameEncoding", 1},
    {"EmbeddedProfileCorrupt", 1},
    {"RGBWithSpot", 1},
    {"ImageNoColorConversion", 1},
    {"LargeTIFF", 1},
    {"HasTransparency", 0},
    {"HasOverprint", 0},
    {"HasTransparencyAfterConversion", 0},
    {"HasOverprintAfterConversion", 0},
    {"TooFewArgumentsForSetcolor", 0},
    {"JPXImageNotHandled", 0},
    {"GradationAppliedOnTaggedData", 0},
    {"ExpandedDimDoesntMatch", 0},
    {"TransparencyReductionWithSpotColors", 0},
    {"NumberOfTIFFChannelsMismatch", 0},
    {"CantMergeSpotColors", 0},
    {"PerformanceWarning", 0},
    {"CompositePaintFailed", 0},
    {"PageRemovalNotComplete", 0},
    {"EmbeddedProfileMissing", 0},
    {"SeparateFillStroke", 0},
    {"OverprintProblem", 0},
    {"MissingResource", 0},
    {"TooFewArgumentsForSetcolor", 0},  // twice: hosts know the warnings by their numbers
    {"BoundingBoxAmbiguity", 0},
    {"BoundingBoxUnknown", 0},
    {"SpotColorDEClipLimit", 0},
    {"SpotColorDE", 0},
    {"FilesNotEqual", 0},
    {"DamagedImage", 1},
    {"ColorsNotConverted", 1},
    {"TransferFunctions", 1},
    {"TransparencyMixedInOtherColors", 0},
    {"DamageSkipped", 1},
    {"DocumentRepaired", 1},
    {"PureBlackNotPreserved", 1},
    {"OverprintHidesColors", 1},
    {"NoInkSaving", 1},
    {"FlatteningProblem", 1},
    {"SpotColorLooksDiffer", 1},
};
constexpr i32 kWarningCount = sizeof kWarnings / sizeof *kWarnings;

}  // namespace

i32 GetReportWarningCount() {
  return kWarningCount;
}

BVString GetReportWarningName(i32 index) {
  if (index < 0 || index >= kWarningCount) BVRaise(BVError::IndexError, "BVReportTools", 1783);
  return kWarnings[index].name;
}

i32 GetDefaultReportWarningMode(const BVString& name) {
  for (const Warning& warning : kWarnings) {
    if (name == warning.name) return warning.mode;
  }
  // A name that is not in the table is ignored unless the options give it a mode.
  return kWarningIgnored;
}

i32 GetReportWarningMode(const BVString& name, const BVDataBase* options) {
  // Stands in for missing options, so that the settings below give their defaults.
  const BVDataBase none;
  if (!options) options = &none;
  const i32 mode = options->GetInt(key::ReportWarning[name], GetDefaultReportWarningMode(name));
  // Turning off ReportWarnings beats the rest, even a warning that is set to be an error.
  if (!GetSetting(*options, key::ReportWarnings)) return kWarningIgnored;
  // HasOverprint has 0 and stops here by default; with ReportWarning_All it goes on and is
  // reported, or is an error if ReportWarning_ThrowError is set.
  if (mode < 1 && !GetSetting(*options, key::ReportWarning_All)) return kWarningIgnored;
  const bool isError =
      mode == kWarningIsError || GetSetting(*options, key::ReportWarning_ThrowError);
  return isError ? kWarningIsError : kWarningReported;
}

void ReportWarning(const BVString& name, const BVDataBase* options, BVReport* report) {
  if (report && GetReportWarningMode(name, options) != kWarningIgnored) {
    AddReportWarning(name, report);
  }
}

void AddReportWarning(const BVString& name, BVReport* report) {
  // Duplicates are not allowed, so a warning stands in the list once however often it occurs.
  if (report) report->AddToList("Warning", name);
}

void ReportDamage(const BVString& text, const BVDataBase* options, BVReport* report) {
  if (!report || GetReportWarningMode("DamageSkipped", options) == kWarningIgnored) return;
  AddReportWarning("DamageSkipped", report);
  // The limit keeps a badly damaged file from filling the report. The warning above is added in
  // any case, and a text that is in the list already takes no further place.
  if (report->GetListCount(kReportedDamage) < kMaxReportedDamage) {
    report->AddToList(kReportedDamage, text);
  }
}
