// The texts that people read: the code asks for the text of a key. That is the English text itself,
// or a name whose text stands in EnglishTexts.cpp. String databases may hold other texts; without
// them, or without one in the language that is set, the English text counts. "Language.txt" beside
// the host's program is such a database. Keys, defaults and answers are UTF-8. Any thread may ask.
#pragma once

#include "base/core/Mutex.h"
#include "base/settings/DataBase.h"

// One database: the text of a key in a language stands at the key, "/" and the language's code.
class BVStringDB {
 public:
  // With `add` a missing key is stored with its default as the English text, for translators.
  BVString Lookup(const BVString& key, const BVString& defaultText, bool add);
  BVString LookupFor(i32 language, const BVString& key, const BVString& defaultText) const;
  void SetLanguage(i32 number);
  i32 GetLanguage() const { return language_; }
  BVDataBase& GetStrings() { return strings_; }

 private:
  BVString languageCode_ = "eng";
  i32 language_ = 0;
  BVDataBase strings_;
};

class BVLanguage {
 public:
  static constexpr i32 kTestLanguage = 26;  // shows each key between hyphens, to find what is fixed

  static BVLanguage* GetInstance();
  static BVString GetLanguageCode(i32 number);  // of three letters or more; "eng" when unknown

  void SetLanguage(i32 number);
  i32 GetLanguage() const;
  void AddStringDB(const BVStringDB& strings);  // takes the language; asked before the others

  // The first default that was added under a key is the one that later calls get.
  BVString GetString(const BVString& key, const BVString& defaultText, bool add = false);
  BVString GetStringFor(const BVString& key, const BVString& defaultText) const;
  BVString GetStringForLanguage(i32 language, const BVString& key,
                                const BVString& defaultText) const;

 private:
  mutable BVMutex mutex_;
  i32 language_ BV_GUARDED_BY(mutex_) = 0;
  BVArray<BVStringDB> databases_ BV_GUARDED_BY(mutex_);
  i32 added_ BV_GUARDED_BY(mutex_) = -1;  // the database that takes added keys
};

// The text for people, in the language that is set.
inline BVString Localize(const BVString& key, const BVString& text) {
  return BVLanguage::GetInstance()->GetString(key, text);
}
inline BVString Localize(const BVString& key) {
  return Localize(key, key);
}
// Error codes have texts of their own for people, before what the error is about.
BVString LocalizeError(const BVError& error);
