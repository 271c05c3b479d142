/*
 * A table names each choice with its form and default, and the record is kept in step with it. The
 * constructor enters all defaults, so that every key exists from the start. Reading then walks the
 * table and not the store: it replaces the choices that the store has, each brought to one
 * spelling, and passes over keys that the table lacks.
 */
#include "convert/setup/QuickSetupSettings.h"

namespace {

enum Form { kNumber, kSwitch, kText, kProfile };
struct Choice {
  const char* key;
  Form form;
  const char* value;  // the default
};
// The digit after QS is the type that GetKey inserts, so "Mode" is read from "QS3Mode" for type 3.
// A new choice has to be entered here, or ReadFromDataBase passes it over.
constexpr Choice kChoices[] = {
    {"QuickSetupType", kNumber, "0"},
    {"QSCreateQueue", kSwitch, "true"},
    {"QS0DocumentColorSpaceProfile", kProfile, ""},
    {"QS0PreferOI", kSwitch, "true"},
    {"QS1Mode", kNumber, "0"},
    {"QS1DocumentColorSpaceProfile", kProfile, ""},
    {"QS1DLProfile", kProfile, ""},
    {"QS1DstProfile", kProfile, ""},
    {"QS1PreferOI", kSwitch, "true"},
    {"QS1RenderingIntent", kText, ""},
    {"QS1TrivoLinkMethod", kText, ""},
    {"QS2Mode", kNumber, "0"},
    {"QS2DocumentColorSpaceProfile", kProfile, ""},
    {"QS2DLProfile", kProfile, ""},
    {"QS2DstProfile", kProfile, ""},
    {"QS2PreferOI", kSwitch, "true"},
    {"QS2RenderingIntent", kText, ""},
    {"QS2TrivoLinkMethod", kText, ""},
    {"QS3Mode", kNumber, "0"},
    {"QS3DocumentColorSpaceProfile", kProfile, ""},
    {"QS3DLProfile", kProfile, ""},
    {"QS3PreferOI", kSwitch, "true"},
    {"QS3TrivoLinkMethod", kText, ""},
    {"QS3CalcInkAmount", kSwitch, "false"},
    {"QS4DocumentColorSpaceProfile", kProfile, ""},
    {"QS4PreferOI", kSwitch, "true"},
    {"QS4Normalize", kSwitch, "false"},
    {"QS4GradationsMode", kNumber, "2"},
    {"QS4GradationsFile", kText, ""},
    {"QS4CyanGradation", kText, ""},
    {"QS4MagentaGradation", kText, ""},
    {"QS4YellowGradation", kText, ""},
    {"QS4BlackGradation", kText, ""},
    {"QS5Mode", kNumber, "0"},
    {"QS5DocumentColorSpaceProfile", kProfile, ""},
    {"QS5DLProfile", kProfile, ""},
    {"QS5PreferOI", kSwitch, "true"},
    {"QS5TAC", kText, ""},
    {"QS6ConfigurationType", kNumber, "0"},
    {"QS7DstProfile", kProfile, ""},
    {"QS9DocumentColorSpaceProfile", kProfile, ""},
    {"QS9DstProfile", kProfile, ""},
    {"QS9MediaWedge", kProfile, ""},
    {"QS9PreferOI", kSwitch, "true"},
};

BVString Normalize(Form form, const BVString& text) {
  switch (form) {
    case kNumber:
      return BVString().FromInt(text.ToInt());
    case kSwitch:
      // Anything else turns the switch off, so "yes" and an empty text both become "false".
      return text == "1" || text.CompareNoCase("true") == 0 ? "true" : "false";
    case kText:
      return text;
    case kProfile:
      return BVFileSpec(text).GetPath();
  }
  return text;
}

}  // namespace

BVQuickSetupSettings::BVQuickSetupSettings() {
  for (const Choice& choice : kChoices) values_.SetString(choice.key, choice.value);
}

void BVQuickSetupSettings::ReadFromDataBase(const BVDataBase& store) {
  for (const Choice& choice : kChoices) {
    // A missing key keeps its value, but a key with an empty text does not: an empty QS1PreferOI
    // becomes "false", although its default is "true".
    if (!store.HasKey(choice.key)) continue;
    values_.SetString(choice.key, Normalize(choice.form, store.GetString(choice.key)));
  }
}
