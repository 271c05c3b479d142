/*
 * Asks fresh BVLanguage objects rather than the shared instance, so a "Language.txt" of the host
 * has no say. The tests follow a key from the default through added texts to a database with
 * translations, and then check how errors are worded.
 */
#include "base/settings/Language.h"

#include <gtest/gtest.h>

namespace {

TEST(Language, FallsBackToEnglishAndKeepsTheFirstDefault) {
  BVLanguage texts;
  // The hyphens come from a database, and there is none yet, so the default is the answer.
  EXPECT_EQ(texts.GetStringForLanguage(26, "Paper", "paper"), "paper");
  EXPECT_EQ(texts.GetString("Paper", "paper", true), "paper");
  // The call before stored "paper" as the English text, which now comes before any default.
  EXPECT_EQ(texts.GetString("Paper", "another", true), "paper");
  EXPECT_EQ(texts.GetStringForLanguage(1, "Paper", "another"), "paper");
  EXPECT_EQ(texts.GetStringForLanguage(26, "Paper", "paper"), "-Paper-");
  EXPECT_EQ(texts.GetStringForLanguage(26, "Application", "Tintora"), "Tintora");

  BVStringDB german;
  german.GetStrings().SetString("Paper/ger", "Papier");
  german.GetStrings().SetString("Nothing/ger", "$EMPTY");
  texts.AddStringDB(german);
  // The language is still 0, and the new database has no English text, so the added one answers.
  EXPECT_EQ(texts.GetString("Paper", "paper"), "paper");
  texts.SetLanguage(1);
  EXPECT_EQ(texts.GetString("Paper", "paper"), "Papier");
  EXPECT_EQ(texts.GetString("Nothing", "something"), "");
  EXPECT_EQ(texts.GetString("", "something", true), "");
  // Number 99 is outside the codes and counts as "eng".
  EXPECT_EQ(texts.GetStringForLanguage(99, "Größe", "größe"), "größe");
}

// Names in the code have English texts, which a database may replace.
TEST(Language, NoKeyStandsForASentence) {
  BVLanguage texts;
  const char kKey[] = "SpotColorProcessed.AlternateShort";
  EXPECT_EQ(texts.GetString(kKey, kKey), "Alternate");
  EXPECT_EQ(texts.GetString(kKey, kKey, true), "Alternate");
  EXPECT_EQ(texts.GetStringForLanguage(1, kKey, kKey), "Alternate");
  BVStringDB german;
  german.GetStrings().SetString(BVString(kKey) + "/ger", "Alternativfarbe");
  texts.AddStringDB(german);
  EXPECT_EQ(texts.GetStringForLanguage(1, kKey, kKey), "Alternativfarbe");
  // The language was never set here, so the German text is passed over.
  EXPECT_EQ(texts.GetString(kKey, kKey), "Alternate");
}

TEST(Language, ErrorsForPeople) {
  const auto tell = [](i32 code, const char* message) {
    return LocalizeError(BVError(code, message, nullptr, 0, BVError::kNotLogged));
  };
  // The path holds "): " itself, and must not be cut there.
  EXPECT_EQ(tell(BVError::FileNotOpen, "FileNotOpen (for reading, errno=2): /a (b): c.icc"),
            "The file cannot be opened: /a (b): c.icc");
  EXPECT_EQ(tell(BVError::FormatErr, "BVFile\t/a.icc"),
            "The file is damaged, or of another format: /a.icc");
  EXPECT_EQ(tell(BVError::MemFullErr, nullptr), "Not enough memory");
  EXPECT_EQ(tell(BVError::DivZero, nullptr), "DivZero");
}

}  // namespace
