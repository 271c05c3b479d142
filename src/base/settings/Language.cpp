/*
 * Finds the text of a key by asking the databases from the last added to the first, then the
 * built-in English texts, and at last the caller's default. Within a database the language's own
 * text comes before its English one, and an empty text means that the search goes on. One mutex
 * guards the list of databases and the language, which is also copied into the databases.
 */
#include "base/settings/Language.h"

#include <iterator>

#include "base/core/Error.h"
#include "base/io/FileSpec.h"
#include "base/settings/EnglishTexts.h"

namespace {

// The position is the number of the language: 1 is "ger", and 26 is "tst", in step with
// kTestLanguage. Another order would change what the numbers given to SetLanguage mean.
constexpr const char* kCodes[] = {"eng",    "ger", "fra", "spa", "ita", "dan",    "nor",
                                  "swe",    "fin", "jap", "kor", "chi", "dut",    "rus",
                                  "grc",    "por", "pol", "cro", "tha", "eng_uk", "por_br",
                                  "chi_tr", "hew", "cze", "bos", "srp", "tst"};

// Empty when there is no text, or the key is too deep to be one.
BVString Find(const BVDataBase& strings, const BVString& key, const BVString& code) {
  // English counts within the same database, so a later database with just an English text wins
  // over an earlier one that has the language.
  const BVString text = strings.GetString(key + "/" + code);
  return text.IsEmpty() ? strings.GetString(key + "/eng") : text;
}

// A translation that is meant to be empty says so.
BVString GetShown(const BVString& text) {
  // The start decides, so a text that goes on after "$EMPTY" is shown as nothing too.
  return text.Find("$EMPTY") == 0 ? BVString() : text;
}

BVString GetEnglish(const BVString& key, const BVString& defaultText) {
  const char* const text = FindEnglishText(key);
  return text ? BVString(text) : defaultText;
}

BVLanguage* NewWithFileOfHost() {
  BVLanguage* const texts = new BVLanguage;
  const BVErrorProbe probe;
  try {
    BVStringDB strings;
    strings.GetStrings().Load(BVFileSpec("Language.txt", BVFileSpec::kApplicationFolder));
    texts->AddStringDB(strings);
  } catch (const BVError&) {
    // Most hosts have none.
  }
  return texts;
}

}  // namespace

BVString BVStringDB::Lookup(const BVString& key, const BVString& defaultText, bool add) {
  const BVString text = LookupFor(language_, key, BVString());
  if (!text.IsEmpty()) return text;
  if (add) {
    for (const char* code : {"ger", "fra", "spa", "ita", "jap"}) {
      // Find takes an empty entry for a missing one, so these languages go on to the English text.
      strings_.SetString(key + "/" + code, BVString());
    }
    strings_.SetString(key + "/eng", defaultText);
  }
  return defaultText;
}

BVString BVStringDB::LookupFor(i32 language, const BVString& key,
                               const BVString& defaultText) const {
  // Comes before the search, so the test language hides texts that do exist.
  if (language == BVLanguage::kTestLanguage && key != "Application") return "-" + key + "-";
  const BVString text = Find(strings_, key, BVLanguage::GetLanguageCode(language));
  return text.IsEmpty() ? defaultText : text;
}

void BVStringDB::SetLanguage(i32 number) {
  language_ = number;
}

BVLanguage* BVLanguage::GetInstance() {
  // The first call reads the file, and other threads that call meanwhile wait for it.
  static BVLanguage* instance = NewWithFileOfHost();  // texts are asked for until the process ends
  return instance;
}

BVString BVLanguage::GetLanguageCode(i32 number) {
  return kCodes[number >= 0 && number < i32{std::size(kCodes)} ? number : 0];
}

void BVLanguage::SetLanguage(i32 number) {
  const BVLock lock(mutex_);
  language_ = number;
  // Lookup goes by the database's own number, so all of them change under the same lock that
  // GetString takes.
  for (i32 i = 0; i < databases_.GetCount(); ++i) databases_[i].SetLanguage(number);
}

i32 BVLanguage::GetLanguage() const {
  const BVLock lock(mutex_);
  return language_;
}

void BVLanguage::AddStringDB(const BVStringDB& strings) {
  const BVLock lock(mutex_);
  databases_.Add(strings);
  databases_.Last().SetLanguage(language_);
}

BVString BVLanguage::GetString(const BVString& key, const BVString& defaultText, bool add) {
  if (key.IsEmpty()) return {};
  const BVLock lock(mutex_);
  BVString text;
  // An English text ends the search as well. "$EMPTY" does so too, because it is turned into an
  // empty text after the loop.
  for (i32 i = databases_.GetCount() - 1; i >= 0 && text.IsEmpty(); --i) {
    text = databases_[i].Lookup(key, BVString(), false);
  }
  if (text.IsEmpty()) {
    text = GetEnglish(key, defaultText);
    if (add) {
      if (added_ < 0) {
        // The index stays right because databases are only appended, never removed or moved.
        added_ = databases_.GetCount();
        databases_.Add({});
      }
      // What is stored is the built-in English text where there is one, and the caller's default
      // otherwise.
      text = databases_[added_].Lookup(key, text, true);
    }
  }
  return GetShown(text);
}

BVString BVLanguage::GetStringFor(const BVString& key, const BVString& defaultText) const {
  // The lock is let go between the two calls, but the number is read once, so the answer is in one
  // language.
  return GetStringForLanguage(GetLanguage(), key, defaultText);
}

BVString BVLanguage::GetStringForLanguage(i32 language, const BVString& key,
                                          const BVString& defaultText) const {
  if (key.IsEmpty()) return {};
  const BVLock lock(mutex_);
  BVString text;
  for (i32 i = databases_.GetCount() - 1; i >= 0 && text.IsEmpty(); --i) {
    text = databases_.GetAt(i).LookupFor(language, key, BVString());
  }
  return GetShown(text.IsEmpty() ? GetEnglish(key, defaultText) : text);
}

BVString LocalizeError(const BVError& error) {
  // The key is the code plus 10000, so error 19 is looked up as "10019". Without a text the name
  // of the code is shown.
  const BVString text = Localize(BVString().FromInt(error.GetCode() + 10000), error.GetCodeName());
  BVString about = BVString(error.GetMessage()).RemovePrefix("BVFile\t");
  // Errors of files repeat the name of the code, with a number of the system.
  const i32 details = about.Find("): ");
  // Cuts after the first "): ", and just where the message starts with the code's name, so a path
  // that holds these characters stays whole.
  if (details > 0 && about.Find(error.GetCodeName()) == 0) about = about.Mid(details + 3);
  return about.IsEmpty() ? text : text + ": " + about;
}
