#include "base/settings/PresetCategory.h"

#include <algorithm>
#include <atomic>
#include <mutex>

#include "base/core/Debug.h"
#include "base/core/Error.h"
#include "base/platform/System.h"
#include "base/settings/GlobalSettings.h"

namespace {

// Answers whether the file was read whole.
bool TryToLoad(BVDataBase& store, const BVFileSpec& file) {
  try {
    store.Load(file);
    return true;
  } catch (const BVError& error) {
    BVDebug::Write(BVDebug::kError, "Preset file " + file.GetPath() + ": " + error.GetText());
    return false;
  }
}

// The time in milliseconds, but never the same twice.
u32 GetUniqueTicks() {
  static std::atomic<u32> last{0};
  u32 before = last, ticks;
  do {
    ticks = std::max(BVSystem::GetTicks(), before + 1);
  } while (!last.compare_exchange_weak(before, ticks));
  return ticks;
}

}  // namespace

BVPresetCategory::~BVPresetCategory() {
  if (saveOnDestroy_) Save(kPruneReadOnly);
}

void BVPresetCategory::Save(const BVFileSpec& file) const {
  BVDataBase store;
  store.SetSubDataBase(name_, BVNew<BVDataBase>(presets_).Get());
  store.Save(file);
}

void BVPresetCategory::Init(const BVString& name, const BVDataBase& defaultData, bool useFile,
                            const BVString& fileName, u32 specialFolder) {
  name_ = name;
  defaultData_ = BVNew<BVDataBase>(defaultData);
  defaultFile_ = {};
  presetFile_ = {};
  if (useFile) {
    const BVString file =
        fileName.IsEmpty()
            ? BVFileSpec(BVGlobalSettings::GetString("BVPresetFileName", "BVPresets.txt", true))
                  .GetName()
            : fileName;
    presetFile_ = BVFileSpec(file, specialFolder);
  }
  Load();
}

void BVPresetCategory::Load() {
  BVDataBase builtIn, saved;
  if (defaultData_) {
    builtIn = *defaultData_;
  } else if (defaultFile_.HasName() && BVSystem::FileExists(defaultFile_)) {
    TryToLoad(builtIn, defaultFile_);
  }
  if (presetFile_.HasName() && BVSystem::FileExists(presetFile_)) {
    TryToLoad(saved, presetFile_);
    fileDate_ = BVSystem::GetFileDate(presetFile_);
  }
  presets_.Clear();
  for (const BVDataBase* source : {&builtIn, &saved, &builtIn}) {
    presets_.Merge(source->FindSubDataBase(name_));
  }
  isLoaded_ = true;
  BVDebug::Printf(BVDebug::kPreset, "LOADPRESET: %s, %s, %d, %d, %d",
                  defaultData_ ? "DB" : defaultFile_.GetName().CStr(), name_.CStr(),
                  presets_.GetCount(), builtIn.GetCount(), saved.GetCount());
}

bool BVPresetCategory::Save(u32 prune) {
  try {
    SaveToPresetFile(prune);
    return true;
  } catch (const BVError& error) {
    BVDebug::Write(BVDebug::kError, "Presets " + name_ + " are not saved: " + error.GetText());
    return false;
  }
}

void BVPresetCategory::SaveToPresetFile(u32 prune) {
  if (!presetFile_.HasName() && defaultFile_.HasName()) {
    presetFile_ = BVFileSpec(defaultFile_.GetName(), BVFileSpec::kDataFolder);
  }
  if (!presetFile_.HasName()) return;

  static std::mutex* mutex = new std::mutex;  // outlives every category
  const std::lock_guard lock(*mutex);
  BVDataBase file;
  if (BVSystem::FileExists(presetFile_)) file.Load(presetFile_);
  BVPtr<BVDataBase> pruned = BVNew<BVDataBase>();
  pruned->Merge(&presets_);
  PrunePresets(*pruned, prune);
  BVDebug::Printf(BVDebug::kPreset, "SAVEPRESET: %s, %s, %d, %d", presetFile_.GetName().CStr(),
                  name_.CStr(), presets_.GetCount(), pruned->GetCount());
  file.SetSubDataBase(name_, pruned.Get());
  file.Save(presetFile_);
  fileDate_ = BVSystem::GetFileDate(presetFile_);
}

void BVPresetCategory::PrunePresets(BVDataBase& presets, u32 mode) {
  auto isPruned = [mode](const BVDataBase& preset) {
    switch (mode) {
      case kPruneReadOnly:
        return preset.GetInt("ReadOnly") != 0;
      case kPruneWritable:
        return preset.GetInt("ReadOnly") == 0;
      case kPruneModified:
        return preset.GetBool("Modified");
      default:
        return mode == kPruneAll;
    }
  };
  for (i32 i = presets.GetCount() - 1; i >= 0; --i) {
    const BVDataBase* preset = presets.GetSubDataBaseAt(i);
    if (preset && isPruned(*preset)) presets.RemoveAt(i);
  }
}

BVString BVPresetCategory::MakeUniqueKey(const BVString& name) {
  const BVString key = name + " - " + BVSystem::GetCurrentDate().ToString() +
                       BVString::Format("%u", GetUniqueTicks());
  return key.ReplaceChar('/', '_').ReplaceChar('=', '_');  // both mean something in the file
}
