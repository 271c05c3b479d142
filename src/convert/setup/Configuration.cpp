/*
 * Gives typed access to settings that are stored as text. Gradations are lists with semicolons
 * under numbered keys, and spot colour rules, printing order and measurements are whole stores
 * written out as one text. Profile references are matched against the list of installed profiles,
 * which stays locked while an index into it is in use. The methods work on the current
 * configuration; the two that take a position can read another one.
 */
#include "convert/setup/Configuration.h"

#include "base/core/Encryption.h"
#include "base/core/Error.h"
#include "base/platform/System.h"
#include "base/settings/Language.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/InkColorSpace.h"
#include "device/profile/DefaultProfiles.h"
#include "icc/profile/ProfileInks.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/profile/ProfileSpec.h"
#include "match/GradationsMgr.h"
#include "spot/SpotColorRule.h"

namespace {

struct Space {
  u32 type;
  const char* name;  // in keys
};
// The index is the number of the space, from which ObjectKindOf computes its kinds, so the order
// must not change.
constexpr Space kSpaces[] = {
    {kColorCMYK, "CMYK"}, {kColorRGB, "RGB"}, {kColorGray, "Gray"}, {kColorLab, "Lab"}};

// What configurations call the intents; all other names are those of the intents themselves.
struct IntentName {
  const char* name;
  i32 code;
};
// An empty text means perceptual. IntentCodeFromName searches this table before it tries numbers
// and the intents' own names.
constexpr IntentName kIntentNames[] = {
    {"", kIntentPerceptual},
    {"Relative Colorimetric", kIntentRelative},
    {"Saturation", kIntentSaturation},
    {"Absolute Colorimetric", kIntentAbsolute},
    {"Default Compression", kIntentPerceptualCompression},
    {"Blackpoint Compensation", kIntentBlackCompensation},
    {"Absolute Compression", kIntentAbsoluteCompression},
    {"Dynamic Compression", kIntentGamutCompression},
    {"Minimal Compression", kIntentMinimumCompression},
};

// Takes digits with at most one minus in front. "-12" has length 3 and two digits, which equals 3
// - 1; "1-2" also has two digits but would need three; "-" alone is too short.
bool IsDecimal(const BVString& text) {
  const i32 start = text.GetAt(0) == '-' ? 1 : 0;
  return text.GetLength() > start &&
         text.FilterChars("0123456789").GetLength() == text.GetLength() - start;
}

BVArray<BVString> SplitList(const BVString& text, char separator) {
  BVArray<BVString> fields = text.SplitAt(separator);
  const i32 length = text.GetLength();
  // A separator at the end opens one more, empty field, which is added here: "a;b;" has three
  // fields. An empty text has one.
  if (length == 0 || text.GetAt(length - 1) == separator) fields.Add(BVString());
  return fields;
}

// The keys that name profiles.
constexpr BVKeyName kReferenceKeys[] = {key::SrcProfile[kCMYKImage],
                                        key::SrcProfile[kRGBImage],
                                        key::SrcProfile[kGrayImage],
                                        key::SrcProfile[kLabImage],
                                        key::SrcProfile[kCMYKVector],
                                        key::SrcProfile[kRGBVector],
                                        key::SrcProfile[kGrayVector],
                                        key::SrcProfile[kLabVector],
                                        key::DLProfile,
                                        key::CorrectionDLProfile,
                                        key::DocumentColorSpace,
                                        key::DstProfile,
                                        key::PDFXOutputIntentProfile,
                                        key::CMYKTransparencyCS,
                                        key::RGBTransparencyCS,
                                        key::GrayTransparencyCS,
                                        key::DefaultTransparencyCS,
                                        key::PageTransparencyCS,
                                        key::TR_PageTransparencyCS,
                                        BVKeyName("TagProfileRGBImage"),
                                        BVKeyName("TagProfileRGBVector"),
                                        BVKeyName("TagProfileCMYKImage"),
                                        BVKeyName("TagProfileCMYKVector")};
// Those that say what a configuration converts, in the order in which files are listed; the last
// two count with a correction only.
constexpr BVKeyName kFileKeys[] = {key::DocumentColorSpace,
                                   key::DLProfile,
                                   key::SrcProfile[kRGBImage],
                                   key::SrcProfile[kCMYKImage],
                                   key::SrcProfile[kGrayImage],
                                   key::SrcProfile[kLabImage],
                                   key::SrcProfile[kRGBVector],
                                   key::SrcProfile[kCMYKVector],
                                   key::SrcProfile[kGrayVector],
                                   key::SrcProfile[kLabVector],
                                   key::DstProfile,
                                   key::PDFXOutputIntentProfile,
                                   key::CorrectionDLProfile,
                                   key::CorrectionDstProfile};
// The number of keys ahead of CorrectionDLProfile. A key inserted before the last two must raise
// it, or GetProfileFileNames stops too early.
constexpr i32 kFileKeysWithoutCorrection = 12;

// The highest number that AddGradationUnique puts behind a name.
constexpr i32 kMaxNameVariants = 99;

void AddOnce(BVArray<BVString>& names, const BVString& name) {
  if (names.Find(name) < 0) names.Add(name);
}

}  // namespace

// Fields count from 0, so index 1 of "a;b;c" is "b".
BVString GetListField(const BVString& text, i32 index, char separator) {
  return SplitList(text, separator).GetAt(index);
}

// Splits, replaces one field and joins again, so the others keep their places, empty ones too:
// "a;b;" with "1" at index 2 becomes "a;b;1".
BVString SetListField(const BVString& text, i32 index, char separator, const BVString& value) {
  BVArray<BVString> fields = SplitList(text, separator);
  fields.ElementAt(index) = value;
  return BVString::Join(fields, BVTextRef(&separator, 1));
}

BVConfiguration::BVConfiguration(const BVDataBase& configuration) {
  // Makes an entry current first, so that the data has a place to go.
  SelectPreset("copy");
  SetCurrentData(configuration);
  // Comes last because the copied data may bring the mark along; the copy is meant to be changed.
  RemoveKey(key::ReadOnly);
}

void ParseSetting(const BVKeyName& key, const BVString& text, BVDataBase& store) {
  try {
    store.Parse(text);
  } catch (const BVError& error) {
    // Raises the same code again, but with the key in front of the message, so that one can tell
    // which setting could not be parsed.
    BVRaise(error.GetCode(), "BVConfiguration", __LINE__,
            (BVString(key) + ": " + error.GetMessage()).CStr());
  }
}

BVProfileSpec MakeProfileSpec(const BVString& reference) {
  // Built-in profiles go by a name and not by a path, so they are tried before the text is taken
  // for a file.
  if (const BVPtr<BVICCProfile> builtIn = GetDefaultProfile(reference)) {
    return BVProfileSpec(builtIn);
  }
  return BVProfileSpec(BVFileSpec(reference));
}

// An undefined profile and one that raises an error both come back as null, so callers cannot tell
// the two apart.
BVPtr<BVICCProfile> GetProfileOrNull(BVProfileSpec profile) {
  const BVErrorProbe probe;
  try {
    return profile.IsDefined() ? profile.GetProfile() : nullptr;
  } catch (const BVError&) {
    return nullptr;
  }
}

// Turns a text in one of these languages back into its key, so that a name stored under one
// language is recognised under another. The languages are tried in this order and the first match
// wins; a text that matches nothing comes back unchanged.
BVString CanonicalName(const BVString& text, const BVArray<BVString>& keys) {
  constexpr i32 kLanguages[] = {0, 1, 3, 4, 9};  // English, German, Spanish, Italian, Japanese
  for (const i32 language : kLanguages) {
    for (const BVString& key : keys) {
      if (BVLanguage::GetInstance()->GetStringForLanguage(language, key, key) == text) return key;
    }
  }
  return text;
}

u32 BVConfiguration::ColorTypeOfSpace(i32 space) {
  return space >= 0 && space < kSpaceCount ? kSpaces[space].type : 0;
}

// Numbers the kinds in pairs, two for each space, the odd one for part 1. Lab is space 3, so its
// part 1 gives 2 * 3 + 1 = 7. A colour type that is not in the table ends at space 0 and counts as
// CMYK.
i32 BVConfiguration::ObjectKindOf(u32 colorType, u32 part) {
  i32 space = kSpaceCount - 1;
  while (space > 0 && kSpaces[space].type != colorType) --space;
  return 2 * space + (part == 1);
}

u32 BVConfiguration::ColorTypeOfKind(i32 kind) {
  // Halving drops the part again: 7 / 2 is 3, Lab. The check for negative kinds is needed because
  // -1 / 2 is 0 in C++ and would answer CMYK.
  return kind >= 0 ? ColorTypeOfSpace(kind / 2) : 0;
}

void BVConfiguration::CheckKeys() const {
  const BVString name = Get(key::Name);
  const BVDataBase& settings = *GetCurrentDataBase();
  for (i32 i = 0; i < settings.GetCount(); ++i) CheckConfigurationKey(settings.GetKeyAt(i), name);
}

i32 BVConfiguration::GetConfigurationType(i32 position) const {
  // A negative position stands for the current configuration.
  return position < 0 ? Get(key::ConfigurationType)
                      : GetPresetString(position, key::ConfigurationType).ToInt();
}

void BVConfiguration::CopyKey(const BVKeyName& from, const BVKeyName& to) {
  if (HasKey(from)) {
    SetString(to, GetString(from));
  } else {
    // A missing source removes the target as well, so that no old value is left in it.
    RemoveKey(to);
  }
}

i32 BVConfiguration::IntentCodeFromName(const BVString& text) {
  for (const IntentName& intent : kIntentNames) {
    if (text == intent.name) return intent.code;
  }
  // A number is taken as the code itself and is not compared with the known intents.
  if (IsDecimal(text)) return text.ToInt();
  const i32 code = RenderingIntentName(text.CStr());
  if (code < 0) BVRaise(BVError::NotFound, "BVConfiguration", __LINE__, text.CStr());
  return code;
}

// Gradations

i32 BVConfiguration::GetGradationCount() const {
  // Counts up to the first gap: with keys for 0, 1 and 3 the answer is 2 and the last one goes
  // unseen. Numbers must therefore stay without gaps.
  i32 count = 0;
  while (HasKey(GradationKey(count))) ++count;
  return count;
}

// The fields are 0 for the name, 1 for the profile and 2 for whether it is active. A text with too
// few of them raises an index error that shows the key and the text.
BVString BVConfiguration::GetGradationField(i32 index, i32 field) const {
  const BVString key = GradationKey(index), text = GetString(key);
  const BVArray<BVString> fields = SplitList(text, ';');
  if (field >= fields.GetCount()) {
    BVRaise(BVError::IndexError, "BVConfiguration", __LINE__,
            (key + " is no gradation: \"" + text + "\"").CStr());
  }
  return fields.GetAt(field);
}

void BVConfiguration::SetGradationField(i32 index, i32 field, const BVString& value) {
  const BVString key = GradationKey(index);
  SetString(key, SetListField(GetString(key), field, ';', value));
}

void BVConfiguration::SetGradationProfile(i32 index, const BVString& profile) {
  SetGradationField(index, 1, profile);
}

void BVConfiguration::SetGradationActive(i32 index, bool active) {
  SetGradationField(index, 2, active ? "1" : "0");
}

i32 BVConfiguration::FindGradation(const BVString& name) const {
  for (i32 i = 0, count = GetGradationCount(); i < count; ++i) {
    if (GetGradationName(i) == name) return i;
  }
  return -1;
}

BVArray<BVString> BVConfiguration::GetGradationProfiles() const {
  BVArray<BVString> profiles;
  // Entry i belongs to gradation i, so empty and repeated profiles are kept.
  for (i32 i = 0, count = GetGradationCount(); i < count; ++i) profiles.Add(GetGradationProfile(i));
  return profiles;
}

// Changes the gradation of that name or appends a new one. Neither name nor profile may contain a
// semicolon, which would shift the fields after it.
void BVConfiguration::SetGradation(const BVString& name, const BVString& profile, bool active) {
  const i32 index = FindGradation(name);
  if (index >= 0) {
    SetGradationProfile(index, profile);
    SetGradationActive(index, active);
  } else {
    // The count is also the first free number. With two gradations present, "A" with "B.icc",
    // active, is stored as "A;B.icc;1" under number 2.
    SetString(GradationKey(GetGradationCount()), name + ";" + profile + (active ? ";1" : ";0"));
  }
}

void BVConfiguration::AddGradationUnique(const BVString& name, const BVString& profile,
                                         bool active) {
  // Tries the plain name, then " (2)" up to " (99)"; with "A" and "A (2)" taken the new one is "A
  // (3)". If all are taken, nothing is added.
  for (i32 i = 1; i <= kMaxNameVariants; ++i) {
    const BVString candidate = i == 1 ? name : name + BVString::Format(" (%d)", i);
    if (FindGradation(candidate) >= 0) continue;
    // The candidate is known to be free, so SetGradation appends and does not overwrite.
    return SetGradation(candidate, profile.IsEmpty() ? GetDefaultGradationProfile() : profile,
                        active);
  }
}

// Prefers the neutral gradation under its name in the user's language, then the first one there
// is. The result is empty if there are no gradations at all.
BVString BVConfiguration::GetDefaultGradationProfile() {
  const char* const key = "Neutral Gradation.icc";
  const BVString neutral = BVLanguage::GetInstance()->GetStringFor(key, key);
  const BVGradationsMgr& gradations = *BVGradationsMgr::Get();
  if (gradations.FindGradation(neutral) >= 0) return neutral;
  return gradations.GetGradationCount() ? gradations.GetGradationName(0) : BVString();
}

void BVConfiguration::NormalizeGradationProfiles() {
  const BVGradationsMgr& gradations = *BVGradationsMgr::Get();
  for (i32 i = 0, count = GetGradationCount(); i < count; ++i) {
    const BVString profile = GetGradationProfile(i);
    i32 found = gradations.FindGradation(profile);
    // The reference may be a path, perhaps from another machine, so its bare file name is tried
    // next.
    if (found < 0) found = gradations.FindGradation(BVFileSpec(profile).GetName());
    // Writes only where the name differs, and leaves a reference that was not found as it is.
    if (found >= 0 && gradations.GetGradationName(found) != profile) {
      SetGradationProfile(i, gradations.GetGradationName(found));
    }
  }
}

// Profiles

BVArray<BVString> BVConfiguration::GetProfileFileNames() const {
  BVArray<BVString> names;
  const bool hasCorrection = Get(key::CorrectionMode) == 1;
  i32 index = 0;
  for (const BVKeyName& key : kFileKeys) {
    // The index runs from 0, so 12 is the first correction key, and without a correction the loop
    // ends there.
    if (index++ >= kFileKeysWithoutCorrection && !hasCorrection) break;
    const BVString value = GetString(key);
    // Names are not compared, so a file used under two keys is listed twice.
    if (!value.IsEmpty()) names.Add(BVFileSpec(value).GetName());
  }
  return names;
}

// Points a reference at a profile of this machine. One that is listed or is an absolute path to an
// existing file stays; otherwise a listed profile of the same file name takes its place. If there
// is none either, the reference is left unchanged, apart from the Lab default below.
void BVConfiguration::ResolveProfileReference(const BVKeyName& key) {
  const BVString value = GetString(key);
  if (value.IsEmpty()) return;
  BVProfileListMgr& profiles = BVProfileListMgr::GetInstance();
  // Held to the end, because the index found below is only good while the list does not change.
  const BVMutexLock hold = profiles.Hold();
  const BVFileSpec file(value);
  if (profiles.FindByFileSpec(file) >= 0) return;
  if (BVFileSpec::IsAbsolutePath(value) && BVSystem::FileExists(file)) return;
  const i32 index = profiles.FindByName(file.GetName());
  if (index >= 0) {
    SetString(key, profiles.GetFileSpec(index).GetPath());
  } else if (file.GetName() == "Default Lab.icc") {
    // This file name stands for a built-in profile, which is referred to by its own name and needs
    // no file.
    SetString(key, "Default Lab Profile");
  }
}

void BVConfiguration::ResolveProfileReferences() {
  for (const BVKeyName& key : kReferenceKeys) ResolveProfileReference(key);
}

u32 BVConfiguration::GetProfileColorSpace(const BVKeyName& key) const {
  BVInkColorSpace inks;
  return GetProfileInkColorSpace(key, inks);
}

// Answers the colour type, or 0 if no profile is named or its file does not exist. `inks` is
// filled only for n-colour profiles read from a file; in the other cases the caller's object stays
// untouched.
u32 BVConfiguration::GetProfileInkColorSpace(const BVKeyName& key, BVInkColorSpace& inks) const {
  BVFileSpec file(GetString(key));
  if (!file.HasName()) return 0;
  if (const BVPtr<BVICCProfile> builtIn = GetDefaultProfile(file.GetPath())) {
    return builtIn->GetColorSpace();
  }
  {
    BVProfileListMgr& profiles = BVProfileListMgr::GetInstance();
    // Covers the lookup only. The lock ends with this block, so other threads need not wait while
    // the file is read below.
    const BVMutexLock hold = profiles.Hold();
    const i32 index = profiles.FindByName(file.GetName());
    if (index >= 0) {
      const u32 type = profiles.GetHeader(index).colorSpace;
      // The header in the list settles the usual types without opening the file. Only n-colour
      // profiles must be read, for the names of their inks.
      if (!BVColors::IsNColorType(type)) return type;
      // From here on the file is the one in the list, which may lie in another folder than the
      // reference says.
      file = profiles.GetFileSpec(index);
    }
  }
  if (!BVSystem::FileExists(file)) return 0;
  BVICCProfileBasic profile;
  profile.ReadFile(file);
  const u32 type = profile.GetColorSpace();
  if (BVColors::IsNColorType(type)) {
    inks = GetProfileInkNames(profile, false);
    // The inks read from the profile do not replace its type, so the type is set on them here.
    inks.SetColorType(type);
  }
  return type;
}

// Adds to `names` without clearing it, so calls for several positions gather one list without
// duplicates. A negative position adds nothing.
void BVConfiguration::GetUsedTrivoLinkPresets(i32 position, BVArray<BVString>& names,
                                              bool onlySaveInk) const {
  if (position < 0) return;
  const BVString method =
      GetPresetString(position, key::TrivoLinkMethod, key::TrivoLinkMethod.defaultValue);
  if (!onlySaveInk && method == "Custom") {
    // With "Custom" each of the four keys can name a preset of its own; one that is not set goes
    // into the list as it is read.
    for (const BVKeyName& key : {key::TrivoLinkPresetCMYK, key::TrivoLinkPresetRGB,
                                 key::TrivoLinkPresetGRAY, key::TrivoLinkPresetMC}) {
      AddOnce(names, GetPresetString(position, key));
    }
  }
  // Only the CMYK key counts here, as ChooseSaveInkPreset in Completion.cpp empties the other
  // three.
  if (method == "SaveInk") AddOnce(names, GetPresetString(position, key::TrivoLinkPresetCMYK));
}

// Lists

void BVConfiguration::GetSpotColorRules(BVSpotColorRulesLib& rules) const {
  rules.RemoveAllItems();
  BVString text;
  if (HasKey(key::SpotColorRules)) {
    text = Get(key::SpotColorRules);
    BVEncryption::DecodeString(text);  // one that was never packed stays as it is
  } else {
    text = Get(key::SpotColorsMgr);  // where they stood once
  }
  BVDataBase store;
  ParseSetting(key::SpotColorRules, text, store);
  // The same path that SetSpotColorRules writes to. Without it the library stays empty, as it was
  // cleared above.
  if (const BVDataBase* library = store.FindSubDataBase("0/Lib")) {
    rules.ReadFromDataBase(*library, BVSpotColorRulesLib::kAddDifferent, 0);
  }
  RenumberRules(rules);
  // Reading and renumbering are no changes by the user, so the flag is reset after both.
  rules.SetModified(false);
}

void BVConfiguration::SetSpotColorRules(BVSpotColorRulesLib* rules) {
  if (rules) {
    BVDataBase store;
    rules->WriteToDataBase(*store.GetSubDataBase("0/Lib", true));
    BVString text = store.ToText();
    // The counterpart of DecodeString in GetSpotColorRules; the two must stay a pair.
    BVEncryption::EncodeString(text);
    SetString(key::SpotColorRules, text);
  } else {
    RemoveKey(key::SpotColorRules);
  }
  // Needed in both cases: GetSpotColorRules falls back to this key, so rules that were just
  // removed would otherwise give way to the ones stored here.
  RemoveKey(key::SpotColorsMgr);
}

// Null stores an empty text and does not remove the key, whose absence makes
// NormalizeConfiguration in ColorServer.cpp derive an order from the rules.
void BVConfiguration::SetPrintingOrder(const BVPrintingOrder* order) {
  BVDataBase store;
  if (order) order->WriteToDataBase(&store);
  SetString(key::PrintingOrder, order ? store.ToText() : BVString());
}

void BVConfiguration::GetSpotMeasurements(BVSpotMeasurementsLib& measurements) const {
  BVDataBase store;
  ParseSetting(key::SpotMeasurementData, Get(key::SpotMeasurementData), store);
  // Cleared only after the text has been parsed, so an error above leaves the caller's
  // measurements as they were.
  measurements.RemoveAllItems();
  measurements.ReadFromDataBase(store, 0, 0);
}
