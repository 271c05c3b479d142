/*
 * Fills the stores that conversions draw on and keeps them up to date. InitPresetStores loads the
 * sharpening and transparency presets before the configurations, because NormalizeConfiguration
 * looks preset names up in them. Work on the whole store goes through ForEachConfiguration, which
 * moves the store's current position; the helpers it runs act on whichever configuration is
 * current. Saving protects the passwords in the store first and then writes the file. No function
 * here takes the mutex; callers do that through Lock.
 */
#include "convert/setup/ColorServer.h"

#include "base/core/Debug.h"
#include "base/core/Error.h"
#include "base/platform/Thread.h"
#include "convert/setup/Completion.h"
#include "convert/setup/OptionValues.h"
#include "convert/setup/Passwords.h"
#include "icc/profile/OutputConditions.h"
#include "icc/profile/ProfileListMgr.h"
#include "pdf/filter/FilterChain.h"
#include "spot/SpotColorRule.h"

namespace {

// A key and its text for each column. Some texts end in a tab, as they always have.
struct PresetRow {
  const char* name;
  // Paired with the keys by index. A row may be shorter than the list of keys but not longer,
  // since keys[i] is read for each value.
  BVArray<BVString> values;
};

// Writes each row below block and name, such as "SharpenPresets/NoSharpen", and creates that entry
// if need be.
void AddPresets(const char* block, const BVArray<BVString>& keys,
                std::initializer_list<PresetRow> rows, BVDataBase& presets) {
  for (const PresetRow& row : rows) {
    BVDataBase& preset = *presets.GetSubDataBase(BVString(block) + "/" + row.name, true);
    for (i32 i = 0; i < row.values.GetCount(); ++i) preset.SetString(keys[i], row.values[i]);
  }
}

constexpr char kSharpen[] = "SharpenPresets", kTransparency[] = "TR_Presets";

// The colour spaces that are sharpened are a sum: 2 CMYK, 4 RGB, 8 gray, 16 Lab, 32 n colours.
void MakeSharpenPresets(BVDataBase& presets) {
  // The order here is the order of the columns in the rows below; a new key needs its value at the
  // same place in each row.
  const BVArray<BVString> keys{
      "Name",          "SharpenMinSize",   "SharpenRange",  "SharpenRangeUnit",
      "SharpenFactor", "SharpenThreshold", "SharpenActive", "SharpenAllScaledImages"};
  // In SharpenActive, 12 is 4 + 8, so RGB and gray, and 62 is 2 + 4 + 8 + 16 + 32, so all five
  // kinds.
  AddPresets(
      kSharpen, keys,
      {{"NoSharpen", {"NoSharpen", "100", "0", "1", "0", "0", "0\t", "0\t"}},
       {"ModerateSharpenAll", {"ModerateSharpenAll", "100", "0.3", "1", "80", "8", "62\t", "0\t"}},
       {"StrongSharpenRGBGray",
        {"StrongSharpenRGBGray", "100", "0.3", "1", "150", "4", "12", "0\t"}},
       {"SharpenScaledImages", {"SharpenScaledImages", "100", "0.3", "1", "80", "8", "0", "1"}},
       {"Custom", {"Custom", "100", "1.0", "1", "100.0", "0.0", "62\t"}}},
      presets);
  // The row "Custom" ends after seven values and so sets no SharpenAllScaledImages; it gets this
  // key instead.
  presets.SetString(BVString(kSharpen) + "/Custom/SharpenScaledImagesOnly", "0\t");
}

void MakeTransparencyPresets(BVDataBase& presets) {
  const BVArray<BVString> keys{"Name",
                               "TR_PixelVector",
                               "TR_VectorResolution",
                               "TR_ShadingResolution",
                               "TR_ConvertText2Path",
                               "TR_ConvertContour2Path",
                               "TR_TrimComplexAreas",
                               "TR_PreserveOverprinting"};
  // The first text of a row is its place in the store, the second its Name value. Unlike in the
  // sharpening rows the two differ, except for "Custom".
  AddPresets(
      kTransparency, keys,
      {{"Default", {"High resolution for printing", "100", "2400", "300", "0", "0", "1", "1"}},
       {"DissolveOverprinting",
        {"Dissolve overprinting", "100", "2400", "300", "0", "0", "1", "0"}},
       {"RasterizeAllGraphicsAndText",
        {"Rasterize all graphics and text", "0", "2400", "300", "0", "0", "1", "1"}},
       {"ResolutionForProofPrinting",
        {"Resolution for proof printing", "75", "720", "360", "0", "1", "1", "0"}},
       {"Custom", {"Custom", "100", "2400", "300", "0", "0", "1", "1"}}},
      presets);
}

// Calls `work` with each configuration as the current one; the first is current then. One that
// fails is marked, and keeps nobody from using the others.
template <class Work>
void ForEachConfiguration(BVConfiguration& configurations, Work&& work) {
  // Counted once, so `work` must neither add nor remove configurations.
  const i32 count = configurations.GetPresetCount();
  for (i32 i = 0; i < count; ++i) {
    configurations.GetPresetDataBase(i);  // a file may name one without settings
    configurations.SetCurrentPosition(i);
    // Inside the loop, so that an error ends the work on one configuration and the loop goes on
    // with the next.
    try {
      work();
    } catch (const BVError& error) {
      BVDebug::Printf(BVDebug::kError, "Configuration \"%s\" is broken: %s",
                      configurations.Get(key::Name).CStr(), error.GetText());
      configurations.SetString(key::NeedsCheck, "1", true);
    }
  }
  if (count) configurations.SetCurrentPosition(0);
}

// Derives an order from the spot colour rules: their names as they come, each once, so rules for
// A, B, A give A, B. Without rules the key stays missing and the next normalisation tries again.
void TakeOverPrintingOrder(BVConfiguration& configurations) {
  BVSpotColorRulesLib rules;
  configurations.GetSpotColorRules(rules);
  BVPrintingOrder order;
  for (i32 i = 0; i < rules.GetItemCount(); ++i) {
    const BVString name = rules.GetItemName(i);
    if (order.names.Find(name) < 0) order.names.Add(name);
  }
  if (order.names.GetCount()) configurations.SetPrintingOrder(&order);
}

}  // namespace

BVColorServer::BVColorServer() : mutex_(BVThreads::NewMutex()) {}

BVColorServer::~BVColorServer() {
  // The handle belongs to this object, so no lock taken from Lock may outlive it.
  BVThreads::CloseHandle(mutex_);
}

void BVColorServer::InitPresetStores(const BVString& presetFile, bool useFile) {
  RegisterPDFFilters();
  RegisterJPXFilters();
  BVDataBase builtIn;
  MakeSharpenPresets(builtIn);
  MakeTransparencyPresets(builtIn);
  // Must come before the configurations: a sharpening preset that is not found here is replaced by
  // "Custom", and a transparency preset is dropped.
  sharpenPresets_.Init(kSharpen, builtIn, useFile);
  transparencyPresets_.Init(kTransparency, builtIn, useFile);

  const BVDataBase none;
  configurations_.Init("ConfigPresets2", none, useFile, presetFile);
  // Only when the newer block holds nothing is the older one read and upgraded.
  if (!configurations_.GetPresetCount()) {
    configurations_.Init("ConfigPresets", none, useFile, presetFile);
    ForEachConfiguration(configurations_, [this] {
      // The upgrade runs without the read-only mark, which is put back afterwards.
      const bool isReadOnly = configurations_.IsReadOnly();
      configurations_.RemoveKey(key::ReadOnly);
      configurations_.UpgradeToVersion2();
      if (isReadOnly) configurations_.SetString(key::ReadOnly, "1");
    });
    // Set even if the older block was empty too, so the store goes by the newer name from here on.
    configurations_.SetName("ConfigPresets2");
  }
  ForEachConfiguration(configurations_, [this] {
    configurations_.CheckKeys();
    // Read-only configurations have their keys checked as well, but are not normalised or sorted.
    if (configurations_.IsReadOnly()) return;
    NormalizeConfiguration(configurations_);
    BVDataBase sorted;
    configurations_.GetCurrentData(sorted);
    sorted.SortByKey();
    configurations_.SetCurrentData(sorted);
  });
  // Bringing the store up to date shall not count as a change to it.
  configurations_.SetUnchanged();
  // This can come last: normalisation updates output intents only in the modes that clear them,
  // and those return before the conditions are searched.
  GetOutputConditions().LoadStandardConditions();
}

void BVColorServer::NormalizeConfiguration(BVConfiguration& configurations) {
  if (configurations.GetConfigurationType() != BVConfiguration::kConversion) return;
  configurations.CompleteConfiguration();

  const BVString sharpen = configurations.Get(key::SharpenPreset);
  // Mapped before the lookup, or this name would turn into "Custom" unless a preset bears it.
  if (sharpen == "NoSharpening") {
    configurations.SetString(key::SharpenPreset, "NoSharpen");
  } else if (sharpenPresets_.FindPreset(sharpen) < 0) {
    configurations.SetString(key::SharpenPreset, "Custom");
  }
  if (transparencyPresets_.FindPreset(configurations.Get(key::TR_Preset)) < 0) {
    configurations.RemoveKey(key::TR_Preset);
  }
  const i32 intent = configurations.Get(key::PDFXOutputIntent);
  // In these two modes the update only clears texts, so descriptions in the other modes stay as
  // they are.
  if (intent == kOutputIntentKept || intent == kOutputIntentRemoved) {
    UpdatePDFXOutputIntent(configurations, GetOutputConditions(), false);
  }
  ApplyTrivoLinkPreset(configurations);
  // The single library becomes the list only where there is no list yet.
  if (!configurations.HasKey(key::PreferedSpotColorsLibs) &&
      configurations.HasKey(key::PreferedSpotColorsLib)) {
    configurations.CopyKey(key::PreferedSpotColorsLib, key::PreferedSpotColorsLibs);
  }
  if (!configurations.HasKey(key::PrintingOrder)) TakeOverPrintingOrder(configurations);
}

void BVColorServer::UpdateLegacySpotColorLibKeys() {
  // ForEachConfiguration ends at position 0, so the caller's position is kept here and restored
  // below.
  const i32 current = configurations_.GetCurrentPosition();
  ForEachConfiguration(configurations_, [this] {
    if (configurations_.IsReadOnly() ||
        configurations_.GetConfigurationType() != BVConfiguration::kConversion) {
      return;
    }
    for (const BVString& name : configurations_.Get(key::PreferedSpotColorsLibs).SplitAt(';')) {
      if (name == "$SpectralData" || name == "$Alternate") continue;
      // Leaves the lambda with the first real library: "$SpectralData;Inks;More" gives "Inks". The
      // removal below is reached only if the list names none.
      return configurations_.SetString(key::PreferedSpotColorsLib, name);
    }
    configurations_.RemoveKey(key::PreferedSpotColorsLib);
  });
  if (current >= 0) configurations_.SetCurrentPosition(current);
}

bool BVColorServer::SaveConfigurations() {
  // One password text that cannot be protected stops everything before Save, so the file is not
  // written.
  try {
    const BVDataBase& presets = configurations_.GetPresets();
    for (i32 i = 0; i < presets.GetCount(); ++i) {
      BVDataBase* const preset = presets.GetSubDataBaseAt(i);
      if (!preset || !preset->HasKey(key::PDFPasswords)) continue;
      // Replaces the text in the store itself and not in a copy for the file, so later readers in
      // memory meet the protected form too.
      preset->SetString(key::PDFPasswords,
                        ProtectPasswords(GetSetting(*preset, key::PDFPasswords)));
    }
  } catch (const BVError&) {
    return false;  // logged when it was raised
  }
  return configurations_.Save(BVPresetCategory::kPruneNothing);
}

void SetProfileFolders(const BVString& resourcesFolder) {
  BVFileSpec resources;
  resources.SetPath(resourcesFolder.IsEmpty() ? BVString() : resourcesFolder + "/", "Profiles");
  BVProfileListMgr& profiles = BVProfileListMgr::GetInstance();
  profiles.SetFolders({resources, BVFileSpec("Standard-Profiles/", BVFileSpec::kSharedFolder)});
  // The folders have just changed, so what was listed before no longer counts.
  profiles.SetNeedsUpdate();
}
