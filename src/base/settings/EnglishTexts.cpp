/*
 * Maps message keys to English wording with a fixed table and one search through it. The search
 * starts at the top, compares whole keys and hands out a pointer to the text of the row that
 * matches. Markers such as %1 and %2 come back unfilled, so the caller has to put the values in.
 * Nothing here changes at run time, so lookups from several threads need no lock.
 */
#include "base/settings/EnglishTexts.h"

namespace {

// The compiler counts the rows, so a new one needs no other change. Keys must stay unique, since a
// second row with the same key would never be reached. Texts may repeat: "10034" and "10048" share
// one, so a text does not lead back to its key.
constexpr struct {
  // Both point to literals, which last as long as the process. No row leaves either of them null,
  // so the search uses them without a test.
  const char *key, *text;
} kTexts[] = {
    // Reports on spot colors
    {"SpotColorReportTitle", "Spot Color Report"},
    {"SpotColorsSource", "Spot colors of"},
    {"SpotColorProcessed.Preserved", "Preserved"},
    {"SpotColorProcessed.AlternateShort", "Alternate"},
    {"SpotColorProcessed.OutputColorant", "Output colorant"},
    {"SpotColorProcessed.Manual", "Manual"},
    {"SpotColorProcessed.eNoConversionDeltaE", "Not converted"},
    {"$SpectralData", "Spectral data of the document"},
    {"$Alternate", "Alternate color of the document"},
    {"SpotColorReportNoConfiguration",
     "None of the chosen configurations has rules for spot colors. Nothing to report."},
    {"SpotColorReportNoColors", "This configuration finds no spot colors to convert."},
    {"SpotColorReportUnconverted", "These spot colors stay as they are:"},
    {"SpotColorReportNoValues",
     "No spot color has values that the profile of the device could give a color for."},
    {"SpotColorReportError", "The spot colors could not be converted:"},
    {"SpotColorReportCheckConfig", "Please check the settings of this configuration."},
    // Errors that reports tell: their codes, and 10000
    {"10001", "This is not supported"},
    {"10002", "An unexpected error"},
    {"10003", "A wrong argument"},
    {"10004", "Not enough memory"},
    {"10007", "A position that does not exist"},
    {"10008", "The file ends too early"},
    {"10009", "Not found"},
    {"10010", "Data of the wrong type"},
    {"10012", "The file cannot be opened"},
    {"10016", "The file cannot be read"},
    {"10017", "The file cannot be written"},
    {"10018", "Access to the file is denied"},
    {"10019", "The file is damaged, or of another format"},
    {"10020", "Something is missing"},
    {"10028", "The measurements cannot be used"},
    {"10031", "The profile is damaged"},
    {"10032", "The profile lacks data"},
    {"10033", "The profile holds no measurements"},
    {"10034", "The profile cannot convert these colors"},
    {"10035", "The conversion cannot be set up"},
    {"10036", "The profile is of another class"},
    {"10037", "The name of the file is not valid"},
    {"10042", "An error"},
    {"10048", "The profile cannot convert these colors"},
    {"10052", "A syntax error"},
    {"10059", "There are no measurements"},
    {"10062", "The PDF document cannot be processed"},
    {"10063", "The file needs a newer version"},
    {"10064", "Packed data are damaged"},
    {"10068", "The system reports an error"},
    {"10072", "An error"},
    {"10075", "This is not supported"},
    {"10076", "A warning that counts as an error"},
    {"10078", "The transparency could not be flattened"},
    {"10079", "Unknown spot color"},
    {"10080", "Unknown library of spot colors"},
    {"10082", "The assigned profile was not found"},
    {"10085", "Unknown destination profile"},
    // The profile tagger
    {"dSettingLabel", "Setting:"},
    {"Occurences", "Occurrences"},
    {"ProfileNotTested", "The profile %1 was not tested. %2"},
    {"ImageNotTested", "Image %1 was not tested. %2"},
    {"ImageProfileDamaged", "The profile of image %1 is damaged, and does not count."},
    {"ImageRowsMissing", "Image %1 lacks the data of %2 rows. They count as white."},
    // What a set-up by a device link tells
    {"UnknownSourceProfile", "The device link does not name its source profile."},
    {"SourceProfileNotFound", "The source profile \"%1\" of the device link is not installed."},
    {"SourceProfileSelected", "\"%1\" is used instead."},
    {"PleaseSelectDocumentColorSpace", "Please select the color space of the document."},
    {"UnknownDestProfile", "The device link does not name its destination profile."},
    {"DestProfileNotFound", "The destination profile \"%1\" of the device link is not installed."},
    {"PleaseSelectDestProfile", "Please select the destination profile."},
};

}  // namespace

// The pointer belongs to the table and must not be freed. An error code is looked up as text with
// 10000 added: 7 becomes "10007" and gives "A position that does not exist".
const char* FindEnglishText(const BVString& key) {
  for (const auto& [known, text] : kTexts) {
    if (key == known) return text;
  }
  // A code without a row, such as "10005", ends here. Null differs from an empty text, so a caller
  // can tell that it needs a fallback.
  return nullptr;
}
