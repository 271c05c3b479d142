/*
 * Reads a limit from the global options, with its value as default.
 */
#include "pdf/object/Limits.h"

#include "base/settings/GlobalSettings.h"

i64 PDFLimit::Get() const {
  return static_cast<i64>(BVGlobalSettings::GetDouble(option, static_cast<double>(value)));
}
