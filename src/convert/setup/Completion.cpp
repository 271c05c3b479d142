/*
 * Derives settings of the current configuration from its other settings. Device link presets
 * follow from the method and from the colour type of the destination profile, the output intent's
 * texts from its mode and profile, and values that begin with a dollar sign from default profiles
 * or other keys. Results are written back into the same configuration, so the keys that are read
 * must be set before these functions run. ApplyTrivoLinkPreset serves methods known to the library
 * and two special names, while CompleteCustomTrivoLinkPresets serves "Custom" alone.
 */
#include "convert/setup/Completion.h"

#include "base/core/Error.h"
#include "color/space/Colors.h"
#include "convert/setup/Configuration.h"
#include "convert/setup/ConversionSettings.h"
#include "icc/profile/OutputConditions.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/profile/UsualProfiles.h"
#include "match/TrivoCMM.h"

namespace {

struct PresetKey {
  BVKey<const char*> key;
  u32 type;  // of the documents; 0 for n colours
};
// The order is the index that GetTrivoLinkPresetKey takes: 0 for CMYK, 1 RGB, 2 gray, 3 n colours.
constexpr PresetKey kPresetKeys[kTrivoLinkPresetKeyCount] = {{key::TrivoLinkPresetCMYK, kColorCMYK},
                                                             {key::TrivoLinkPresetRGB, kColorRGB},
                                                             {key::TrivoLinkPresetGRAY, kColorGray},
                                                             {key::TrivoLinkPresetMC, 0}};

BVString GetMethod(const BVConfiguration& configuration) {
  return configuration.Get(key::TrivoLinkMethod);
}

// Presets that save ink are offered for CMYK only.
void ChooseSaveInkPreset(BVConfiguration& configuration) {
  const BVArray<BVString> names =
      BVTrivoCMM::Get()->ListPresets(kColorCMYK, kColorCMYK, true, true);
  for (const PresetKey& preset : kPresetKeys) {
    // Keys for other documents are emptied. The CMYK key keeps a name that is in the list and
    // otherwise gets the first one.
    if (preset.type != kColorCMYK) {
      configuration.SetString(preset.key, "");
    } else if (names.Find(configuration.Get(preset.key)) < 0) {
      configuration.SetString(preset.key, names.GetAt(0));
    }
  }
}

// What presets take a press for: one that prints CMYK may have its inks in another order.
u32 GetPresetType(const BVConfiguration& configuration, const BVKeyName& key) {
  const u32 type = configuration.GetProfileColorSpace(key);
  // Only a profile of four unnamed colours has to be opened; for others the type from the profile
  // list is enough.
  if (type != kColor4CLR) return type;
  BVICCProfile press;
  press.ReadFile(
      BVProfileListMgr::GetInstance().ResolveFileSpec(BVFileSpec(configuration.GetString(key))));
  return BVTrivoCMM::GetPresetType(press);
}

struct ConditionTexts {
  BVString condition, identifier, info, registry;
};

void SetConditionTexts(BVConfiguration& configuration, const ConditionTexts& texts) {
  configuration.SetString(key::PDFXOutputCondition, texts.condition);
  configuration.SetString(key::PDFXOutputConditionIdentifier, texts.identifier);
  configuration.SetString(key::PDFXInfo, texts.info);
  configuration.SetString(key::PDFXRegistryName, texts.registry);
}

}  // namespace

BVKeyName GetTrivoLinkPresetKey(i32 index) {
  if (index < 0 || index >= kTrivoLinkPresetKeyCount) {
    BVRaise(BVError::IndexError, "BVConfiguration", __LINE__);
  }
  return kPresetKeys[index].key;
}

bool ApplyTrivoLinkPreset(BVConfiguration& configuration) {
  const BVString method = GetMethod(configuration);
  // The destination's type is part of the filter, so a method of the right name made for another
  // kind of press does not count as found.
  BVPreset::Filter filter =
      BVTrivoCMM::MakeDstTypeFilter(GetPresetType(configuration, key::DstProfile));
  BVPreset::SetFilterCondition(filter, BVPresetCondition::kEqual, key::Name, method);
  const BVPresetCategory& methods = BVTrivoCMM::Get()->GetLinkMethods();
  const i32 found = methods.FindMatchingPreset(filter);
  if (found >= 0) {
    // All four keys are overwritten, whatever presets the configuration named before.
    for (const PresetKey& preset : kPresetKeys) {
      configuration.SetString(preset.key, methods.GetPresetString(found, preset.key));
    }
  } else if (method == "SaveInk") {
    ChooseSaveInkPreset(configuration);
  } else if (method == "TACReduction") {
    // This method works without presets. Any other name that was not found, "Custom" included,
    // leaves the keys alone.
    for (const PresetKey& preset : kPresetKeys) configuration.SetString(preset.key, "");
  }
  return found >= 0;
}

void CompleteCustomTrivoLinkPresets(BVConfiguration& configuration) {
  if (GetMethod(configuration) != "Custom") return;
  // Found once ahead of the loop, since it may mean reading the profile from disk.
  const u32 destination = GetPresetType(configuration, key::DstProfile);
  for (const PresetKey& preset : kPresetKeys) {
    // A preset that is already named stays, even if it would not fit.
    if (!configuration.Get(preset.key).IsEmpty()) continue;
    u32 source = preset.type;
    if (!source) {
      // A document's output intent may bring other inks, whatever the configuration begins with.
      source = configuration.GetProfileColorSpace(key::DocumentColorSpace);
      // A configuration that begins with RGB, say, tells nothing about the number of inks, so
      // presets for seven colours are listed.
      if (!BVColors::IsNColorType(source)) source = FourCC("7CLR");
    }
    const BVArray<BVString> names =
        BVTrivoCMM::Get()->ListPresets(source, destination, false, true);
    // If nothing fits, the key is set to an empty text.
    configuration.SetString(preset.key, names.IsEmpty() ? BVString() : names.GetAt(0));
  }
}

void UpdatePDFXOutputIntent(BVConfiguration& configuration, const BVOutputConditionList& conditions,
                            bool describeCustom) {
  const i32 mode = configuration.Get(key::PDFXOutputIntent);
  if (mode == kOutputIntentKept || mode == kOutputIntentRemoved) {
    // Without an intent of its own the configuration keeps neither a profile nor any of the four
    // texts; the empty braces clear them all.
    configuration.SetString(key::PDFXOutputIntentProfile, "");
    return SetConditionTexts(configuration, {});
  }
  if (mode == kOutputIntentOfCorrection) {
    // Only the texts are set here, not the profile. A destination "Press.icc" gives the info
    // "OPTIMIZED Press.icc".
    const BVFileSpec destination(configuration.Get(key::DstProfile));
    return SetConditionTexts(configuration,
                             {"Custom", "Custom", "OPTIMIZED " + destination.GetName(), ""});
  }
  if (mode == kOutputIntentOfDestination) {
    const BVString profile =
        ConversionSettings(*configuration.GetCurrentDataBase()).GetEmbeddedProfile();
    // If the embedded profile is not known, the one already in the key stays and is the one
    // described below.
    if (!profile.IsEmpty() && profile != "$UNKNOWN") {
      configuration.SetString(key::PDFXOutputIntentProfile, profile);
    }
  }
  if (mode != kOutputIntentOfDestination && mode != kOutputIntentOfFile) return;
  // Conditions are searched by file name, so the folder of the profile plays no part.
  const BVString name = BVFileSpec(configuration.Get(key::PDFXOutputIntentProfile)).GetName();
  if (name.IsEmpty()) return;
  if (const BVOutputCondition* condition = conditions.FindByProfile(name)) {
    SetConditionTexts(configuration,
                      {condition->GetOutputCondition(), condition->GetOutputConditionIdentifier(),
                       condition->GetInfo(), condition->GetPDFXRegistryName()});
  } else if (describeCustom) {
    // Reached only for a profile of no listed condition; without `describeCustom` the earlier
    // texts stay.
    SetConditionTexts(configuration, {"Custom", "Custom", name, ""});
  }
}

void ResolveDefaultProfiles(BVConfiguration& configuration) {
  // Only values are replaced and no entries added or removed, so the count and the indexes hold
  // throughout.
  for (i32 i = 0, count = configuration.GetCurrentEntryCount(); i < count; ++i) {
    const BVString value = configuration.GetCurrentValueAt(i);
    if (value.IsEmpty() || value.GetAt(0) != '$') continue;
    const BVString name = value.Mid(1);
    if (name == "DEFAULTRGBPROFILE") {
      configuration.SetCurrentValueAt(i, GetDefaultProfileReference(kColorRGB));
    } else if (name == "DEFAULTCMYKPROFILE") {
      configuration.SetCurrentValueAt(i, GetDefaultProfileReference(kColorCMYK));
    } else if (name == "DEFAULTLABPROFILE") {
      configuration.SetCurrentValueAt(i, "Default Lab Profile");
    } else if (configuration.HasKey(name)) {
      // Copies the other key's value as it stands now and does not look at the result again. A
      // name that is neither a default profile nor a key, as in "$UNKNOWN", leaves the value
      // unchanged.
      configuration.SetCurrentValueAt(i, configuration.GetString(name));
    }
  }
}
