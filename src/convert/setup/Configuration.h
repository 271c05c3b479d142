// The configurations of a colour server. Each is a preset that says how files are converted: a flat
// set of keys with texts, which hosts store, change and send to each other. ConfigurationKeys.h
// lists them. Every function works on the current configuration, unless it is given a position.
//
// A conversion treats eight kinds of objects apart: four colour spaces, each in images and in
// vector content, which is everything else. There is no lock: the store belongs to one thread at a
// time.
#pragma once

#include "base/settings/ConfigurationKeys.h"
#include "base/settings/PresetCategory.h"
#include "color/space/ColorTypes.h"

class BVInkColorSpace;
class BVPrintingOrder;
class BVICCProfile;
class BVProfileSpec;
class BVSpotColorRulesLib;
class BVSpotMeasurementsLib;

// Parses a value that is the text of a store. The error for a broken one tells which it is.
void ParseSetting(const BVKeyName& key, const BVString& text, BVDataBase& store);

class BVConfiguration : public BVPresetCategory {
 public:
  using BVPresetCategory::BVPresetCategory;
  // A copy of one configuration, to work with: it may be changed.
  explicit BVConfiguration(const BVDataBase& configuration);

  // key::ConfigurationType
  enum Types : i32 {
    kConversion = 0,
    kReportJob = 1,
    kRulesJob = 2,
    kCommandLine = 3,
    kProfileTagger = 4,
    kStatistics = 6,  // can be set up and kept, but no job here runs it
    kTwoConversions = 7,
  };

  // Kinds of objects. The part is a BVColorUse: 0 for images, 1 for vector content.
  static constexpr i32 kSpaceCount = 4;
  static u32 ColorTypeOfSpace(i32 space);            // 0 outside the four
  static i32 ObjectKindOf(u32 colorType, u32 part);  // other types count as CMYK
  static u32 ColorTypeOfKind(i32 kind);              // 0 outside the eight
  static u32 PartOfKind(i32 kind) { return static_cast<u32>(kind % 2); }

  // Values. A bare text is no key, since the compiler could not tell when it is misspelt.
  template <class T>
  auto Get(const BVKey<T>& key) const {
    return GetSetting(FindCurrentStore(), key);
  }
  using BVPresetCategory::GetString, BVPresetCategory::SetString, BVPresetCategory::HasKey;
  template <i32 size>
  void GetString(const char (&)[size]) const = delete;
  template <i32 size>
  void SetString(const char (&)[size], const BVString&) = delete;
  template <i32 size>
  void HasKey(const char (&)[size]) const = delete;
  void SetInt(const BVKeyName& key, i32 value) { SetString(key, BVString().FromInt(value)); }
  void SetDefault(const BVKeyName& key, const BVString& value) {
    if (!HasKey(key)) SetString(key, value);
  }
  void CheckKeys() const;  // the log names those that no code reads
  i32 GetConfigurationType(i32 position = -1) const;
  void CopyKey(const BVKeyName& from, const BVKeyName& to);  // removes `to` when `from` is missing
  bool IsReadOnly() const { return Get(key::ReadOnly); }
  // The intent of a name or of a number as text; error 9 for any other text.
  static i32 IntentCodeFromName(const BVString& text);

  // Gradations: tone curves for inks. One named "$AllSpotColors" is for all spot colours. Field
  // functions raise error 7 for a gradation that was not stored whole.
  static BVString GradationKey(i32 index) { return key::Gradation[BVString().FromInt(index)]; }
  i32 GetGradationCount() const;
  BVString GetGradationName(i32 index) const { return GetGradationField(index, 0); }
  BVString GetGradationProfile(i32 index) const { return GetGradationField(index, 1); }
  bool IsGradationActive(i32 index) const { return GetGradationField(index, 2) == "1"; }
  i32 FindGradation(const BVString& name) const;  // -1 when there is none
  BVArray<BVString> GetGradationProfiles() const;
  void SetGradation(const BVString& name, const BVString& profile, bool active);
  void SetGradationProfile(i32 index, const BVString& profile);
  void SetGradationActive(i32 index, bool active);
  // Under the name or, when it is taken, under one with a number; without a profile the default.
  void AddGradationUnique(const BVString& name, const BVString& profile, bool active);
  static BVString GetDefaultGradationProfile();
  void NormalizeGradationProfiles();  // to the names that the gradations have in the list of them

  // Profiles. Keys name them by a path, a file name, a name of a built-in profile, or a "$" word.
  BVArray<BVString> GetProfileFileNames() const;
  void ResolveProfileReferences();  // a file that stands elsewhere now is found by its name
  u32 GetProfileColorSpace(const BVKeyName& key) const;  // 0 when there is no such profile
  // Also sets the names of the inks, for a profile of n colours.
  u32 GetProfileInkColorSpace(const BVKeyName& key, BVInkColorSpace& inks) const;

  // Adds the names of the link presets that a configuration uses, each once.
  void GetUsedTrivoLinkPresets(i32 position, BVArray<BVString>& names, bool onlySaveInk) const;

  // Lists inside a configuration. Those that are read replace what the library holds.
  void GetSpotColorRules(BVSpotColorRulesLib& rules) const;
  void SetSpotColorRules(BVSpotColorRulesLib* rules);  // null removes them
  void SetPrintingOrder(const BVPrintingOrder* order);
  void GetSpotMeasurements(BVSpotMeasurementsLib& measurements) const;

  // Configurations outlive the program that wrote them. These bring the current one up to date: one
  // of the first form, and one that lacks keys.
  void UpgradeToVersion2();
  void CompleteConfiguration();

 protected:
  bool HasSameForPeople(const BVDataBase& preset) const override {
    return FindPresetByValue(key::Name, GetSetting(preset, key::Name), false) >= 0;
  }

 private:
  BVString GetGradationField(i32 index, i32 field) const;
  void SetGradationField(i32 index, i32 field, const BVString& value);
  void ResolveProfileReference(const BVKeyName& key);
  void CopyImageSettingsToVector();
};

// A list in one text. A field outside the list is error 7.
BVString GetListField(const BVString& text, i32 index, char separator = ';');
BVString SetListField(const BVString& text, i32 index, char separator, const BVString& value);

// The profile that a key names: a built-in one, or that of a file.
BVProfileSpec MakeProfileSpec(const BVString& reference);
// Null where there is none, and where it cannot be read: for what does without, as whoever converts
// by the profile tells of the error.
BVPtr<BVICCProfile> GetProfileOrNull(BVProfileSpec profile);

// A key whose text in one of five languages this is, or the text itself.
BVString CanonicalName(const BVString& text, const BVArray<BVString>& keys);
