// The warnings that conversions of documents give, each with a name. Options choose which of them a
// report gets, and which stop the job: "ReportWarnings" false silences all, "ReportWarning_NAME"
// sets the mode of one, "ReportWarning_All" adds those that are quiet by default, and
// "ReportWarning_ThrowError" makes all that are reported errors. Safe from any thread; a report
// belongs to one.
#pragma once

#include "base/settings/Report.h"

enum BVWarningMode : i32 {
  kWarningIgnored = 0,
  kWarningReported = 1,
  kWarningIsError = 2,  // reported; the job raises error 76 when the conversion is done
};

i32 GetReportWarningCount();
BVString GetReportWarningName(i32 index);  // error 7 outside the list; one name stands there twice
i32 GetDefaultReportWarningMode(const BVString& name);  // 0 for a name that is not in the list
i32 GetReportWarningMode(const BVString& name, const BVDataBase* options);  // options may be null

// Puts the name into the report's list "Warning", once, when the mode asks for it. Without a report
// nothing happens.
void ReportWarning(const BVString& name, const BVDataBase* options, BVReport* report);
void AddReportWarning(const BVString& name, BVReport* report);  // whatever the mode

// Damage in a document that a job passes over, as viewers do: the warning "DamageSkipped", and a
// line in the list "Damage" that says where it is and what was left out, such as "page 3, object
// 17: Q without q".
inline constexpr char kReportedDamage[] = "Damage";
inline constexpr i32 kMaxReportedDamage =
    1000;  // lines: a page may hold a million broken operators
void ReportDamage(const BVString& text, const BVDataBase* options, BVReport* report);
