/*
 * Holds the table of configuration keys against the page in the docs, against right and wrong
 * spellings, and against the texts a switch may have. The page is rebuilt from the table and
 * compared, while the settings test begins with an empty store to see the defaults and then sets
 * one key again and again.
 */
#include "base/settings/ConfigurationKeys.h"

#include "base/io/Dump_test.h"

namespace {

// As a host would set it.
BVString GetDefaultText(const char* value) {
  const BVString text = value;
  // The quotes around a text default become blanks, which the trim takes off at both ends.
  return text == "true"    ? "1"
         : text == "false" ? "0"
         : text == "{}"    ? ""
                           : text.ReplaceChar('"', ' ').TrimChars();
}

// With TINTORA_WRITE_DUMPS=1 the table in the docs is written anew.
TEST(ConfigurationKeys, DocsListAll) {
  constexpr char kPage[] = "docs/configurations.md", kTitle[] = "## All keys\n";
  BVFile page(BVFileSpec(kPage), BVFile::kRead);
  BVString text = page.ReadString();
  const i32 start = text.Find(kTitle);
  ASSERT_GE(start, 0);
  // What stands before the title is kept from the page. All below it comes from the table, so text
  // added there by hand makes the test fail.
  text = text.Mid(0, start) + kTitle;
  for (const BVKeyGroup& group : GetConfigurationKeys()) {
    text +=
        BVString("\n### ") + group.title + "\n\n| key | default | what it does |\n|---|---|---|\n";
    for (const BVKeyRow& row : group.rows) {
      const BVString value = GetDefaultText(row.defaultValue);
      text += BVString("| ") + row.name + " | " + value + (value.IsEmpty() ? "| " : " | ") +
              row.text + " |\n";
    }
  }
  ExpectDump(text, kPage);
}

TEST(ConfigurationKeys, MisspeltOnesAreFound) {
  for (const char* known :
       {"ImageCompressionQuality", "SrcProfileLabVector", "Grad.12", "ReportWarning_SpotColorDE",
        "TR_PixelVector", "TagProfileGRAYImage", ".NeedsCheck", "_wait"}) {
    EXPECT_TRUE(IsConfigurationKey(known)) << known;
  }
  // Case counts, and the bare beginnings "Grad." and "ReportWarning_" are no keys although
  // "Grad.12" is one.
  for (const char* unknown : {"ImageCompresionQuality", "imagecompressionquality", "SrcProfile",
                              "SrcProfileXYZVector", "Grad.", "ReportWarning_", ""}) {
    EXPECT_FALSE(IsConfigurationKey(unknown)) << unknown;
  }
}

TEST(ConfigurationKeys, SwitchesAndDefaults) {
  // Switches are read more freely here than by BVDataBase::GetBool, for which "yes" and "2" are
  // false.
  const struct {
    const char* text;
    bool isOn;
  } cases[] = {{"1", true}, {"true", true}, {"True", true},   {"yes", true},
               {"2", true}, {"0", false},   {"false", false}, {"", false}};
  BVDataBase settings;
  EXPECT_TRUE(GetSetting(settings, key::OptimizeDocument));
  EXPECT_EQ(GetSetting(settings, key::PDFXOutputIntent), 2);
  EXPECT_STREQ(GetSetting(settings, key::Mode[kRGBVector]).CStr(), "Perceptual");
  for (const auto& c : cases) {
    settings.SetString(key::OptimizeDocument, c.text);
    EXPECT_EQ(GetSetting(settings, key::OptimizeDocument), c.isOn) << c.text;
  }
}

}  // namespace
