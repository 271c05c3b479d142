/*
 * Loads a category's presets from built-in data and a shared file, and saves them back together
 * with what other programs have written meanwhile. Load merges the sources and notes in seen_ a
 * number for each preset's content, here and in the file; TakeOverFrom compares with these to tell
 * which side has changed. A save locks the file, reads it again if its state has moved, takes over
 * foreign changes, turns the presets into lines, and appends the new ones or writes the file
 * whole. file_, lines_ and fileState_ describe the same moment of the file and must change
 * together. Nothing is taken over before the first Load, as there are no numbers to compare with.
 */
#include "base/settings/PresetCategory.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <mutex>
#include <string_view>
#include <unordered_set>

#include "base/core/Debug.h"
#include "base/core/Error.h"
#include "base/core/Mutex.h"
#include "base/io/NewFile.h"
#include "base/platform/Locks.h"
#include "base/platform/Platform.h"
#include "base/platform/System.h"
#include "base/settings/DataBaseText.h"
#include "base/settings/GlobalSettings.h"

namespace {

constexpr u32 kLongestWait = 10000;  // milliseconds, for another program that saves

// Links are resolved so that several paths to one file give the same state and the same lock name.
std::string GetPlace(const BVFileSpec& file) {
  return platform::ResolveLinks(file.GetSystemPath().CStr());
}

// A file that cannot be read now holds what others have saved all the same.
bool MayExist(const BVFileSpec& file) {
  // A save therefore tries to load such a file and fails there, instead of taking it for missing
  // and writing over it.
  return !platform::IsFree(GetPlace(file));
}

// The callers take 0 for an unknown state, which never counts as equal to an earlier one.
u64 GetState(const BVFileSpec& file) {
  return platform::GetState(GetPlace(file));
}

// Of those who read or write it. One file may have several paths.
BVString GetLockName(const BVFileSpec& file) {
  return ("PRESETS_" + GetPlace(file)).c_str();
}

// The file that was read last, while anybody shares it.
struct SharedFile {
  // No path is kept beside the store: the state alone decides whether it fits the file that is
  // asked for.
  BVMutex mutex;
  i32 users BV_GUARDED_BY(mutex) = 0;
  u64 state BV_GUARDED_BY(mutex) = 0;
  BVDataBase store BV_GUARDED_BY(mutex);
};

SharedFile& GetSharedFile() {
  static SharedFile* file = new SharedFile;  // outlives every category
  return *file;
}

void LoadShared(BVDataBase& store, const BVFileSpec& file) {
  SharedFile& shared = GetSharedFile();
  const BVLock lock(shared.mutex);
  // The state is taken before the file is read. If somebody writes in between, the store is kept
  // under the older state, and the next caller reads again instead of getting a stale copy. The
  // lock is held during the read, so that categories loading at the same time wait and then find
  // the result.
  const u64 state = GetState(file);
  if (state && state == shared.state) {
    store = shared.store;
    return;
  }
  store.Load(file);
  // Without a BVSharedPresetFiles alive nobody would free the copy, so none is kept.
  if (!shared.users) return;
  shared.store = store;
  shared.state = state;
}

// Answers whether the file could be read.
bool TryToLoad(BVDataBase& store, const BVFileSpec& file) {
  try {
    LoadShared(store, file);
    return true;
  } catch (const BVError& error) {
    BVDebug::Write(BVDebug::kError, "Preset file " + file.GetPath() + ": " + error.GetText());
    return false;
  }
}

// The time in milliseconds, but never the same twice.
u32 GetUniqueTicks() {
  // Each call takes the clock or one more than the last answer, whichever is greater. With 500 as
  // the last answer and the clock still at 500, two calls get 501 and 502. When another thread was
  // quicker, the exchange fails, loads its number into `before`, and the loop tries again.
  static std::atomic<u32> last{0};
  u32 before = last, ticks;
  do {
    ticks = std::max(BVSystem::GetTicks(), before + 1);
  } while (!last.compare_exchange_weak(before, ticks));
  return ticks;
}

// Quicker than the text form, which a start with hundreds of configurations would notice.
u64 GetNumberOf(const BVDataBase* preset) {
  // Each part is mixed in and multiplied before the next, so the order of entries counts too. Null
  // and an empty store both give 0. std::hash may differ between programs, so these numbers are
  // for comparing within this run and must not be written to a file.
  u64 number = 0;
  const auto add = [&number](u64 part) { number = (number ^ part) * 0x9E3779B97F4A7C15; };
  const auto addText = [&add](const BVString& text) {
    add(std::hash<std::string_view>()({text.CStr(), static_cast<size_t>(text.GetLength())}));
  };
  for (i32 i = 0; preset && i < preset->GetCount(); ++i) {
    addText(preset->GetKeyAt(i));
    addText(preset->GetValueAt(i));
    add(GetNumberOf(preset->GetSubDataBaseAt(i)));
  }
  return number;
}

// An info store counts as well, since it is not among the entries that IsMadeFrom compares.
bool IsFlat(const BVDataBase& preset) {
  for (i32 i = 0; i < preset.GetCount(); ++i) {
    if (preset.GetSubDataBaseAt(i)) return false;
  }
  return !preset.GetInfoDataBase();
}

}  // namespace

BVSharedPresetFiles::BVSharedPresetFiles() {
  SharedFile& shared = GetSharedFile();
  const BVLock lock(shared.mutex);
  ++shared.users;
}

BVSharedPresetFiles::~BVSharedPresetFiles() {
  SharedFile& shared = GetSharedFile();
  const BVLock lock(shared.mutex);
  // Several may live at once, and the last one frees the copy. State 0 makes the next LoadShared
  // read the file.
  if (--shared.users) return;
  shared.store = BVDataBase();
  shared.state = 0;
}

bool BVPresetCategory::Seen::IsMadeFrom(const BVString& presetValue,
                                        const BVDataBase* preset) const {
  // Compares shared entries instead of contents, which needs no walk through the settings. Empty
  // lines answer false, and that is how SaveToPresetFile has all lines made anew.
  return !lines.IsEmpty() && settings && preset && preset->SharesEntries(*settings) &&
         !preset->GetInfoDataBase() && value == presetValue;
}

BVPresetCategory::~BVPresetCategory() {
  // Save catches a BVError itself, so none leaves the destructor. A derived class is already gone
  // by now, so a take-over from here asks this class's own HasSameForPeople.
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
    // Only the name is taken from the global option; the folder comes from `specialFolder`.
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
  // Taken before the read, so that a write in between leaves an older state here and TakeOver
  // looks at the file again.
  seenState_ = presetFile_.HasName() ? GetState(presetFile_) : 0;
  if (presetFile_.HasName() && MayExist(presetFile_) && TryToLoad(saved, presetFile_)) {
    fileDate_ = BVSystem::GetFileDate(presetFile_);
  }
  presets_.Clear();
  // The built-in presets go in twice: first to stand in front, last to win over the file. Built-in
  // A with x=1 and a saved A with x=2, y=3 give A with x=1, y=3.
  for (const BVDataBase* source : {&builtIn, &saved, &builtIn}) {
    presets_.Merge(source->FindSubDataBase(name_));
  }
  isLoaded_ = true;
  // First both numbers are set to the file's content, then SetUnchanged puts the merged content
  // into `here`. Without the second step, a preset with built-in values mixed in would count as
  // changed here, and newer versions from the file would be refused.
  SetSeen(saved.FindSubDataBase(name_));
  SetUnchanged();  // with what is built in, presets may be others than in the file
  BVDebug::Printf(BVDebug::kPreset, "LOADPRESET: %s, %s, %d, %d, %d",
                  defaultData_ ? "DB" : defaultFile_.GetName().CStr(), name_.CStr(),
                  presets_.GetCount(), builtIn.GetCount(), saved.GetCount());
}

bool BVPresetCategory::Save(u32 prune) {
  // Cleared first, so that the reason for an earlier failure does not outlast a save that works.
  problem_ = BVString();
  try {
    SaveToPresetFile(prune);
    return true;
  } catch (const BVError& error) {
    problem_ = error.GetMessage();
    BVDebug::Write(BVDebug::kError, "Presets " + name_ + " are not saved: " + error.GetText());
    return false;
  }
}

void BVPresetCategory::SetSeen(const BVDataBase* inFile) {
  seen_.clear();
  for (i32 i = 0; inFile && i < inFile->GetCount(); ++i) {
    const u64 number = GetNumberOf(inFile->GetSubDataBaseAt(i));
    seen_[inFile->GetKeyAt(i)] = {number, number};
  }
}

void BVPresetCategory::SetUnchanged() {
  const BVDataBase& presets = GetPresets();
  for (i32 i = 0; i < presets.GetCount(); ++i) {
    const auto seen = seen_.find(presets.GetKeyAt(i));
    if (seen != seen_.end()) seen->second.here = GetNumberOf(presets.GetSubDataBaseAt(i));
  }
}

bool BVPresetCategory::HasChanged() const {
  for (i32 i = 0; i < presets_.GetCount(); ++i) {
    const auto seen = seen_.find(presets_.GetKeyAt(i));
    const BVDataBase* const preset = presets_.GetSubDataBaseAt(i);
    // A preset without an entry in seen_ is not known from the file and counts as changed.
    if (seen == seen_.end() || seen->second.here != GetNumberOf(preset)) return true;
  }
  // Finds the removed ones: with A and B in seen_ and only A left here, 2 is not 1.
  return seen_.size() != static_cast<size_t>(presets_.GetCount());
}

// Compares three versions of each preset: the file's, ours, and the numbers noted earlier. With 5
// noted for both sides and 7 in the file now, ours is replaced if it is still 5 and kept if it is
// 6. A preset that is on both sides but not in seen_ stays ours. One that is gone from the file is
// not removed here.
void BVPresetCategory::TakeOverFrom(const BVDataBase* inFile) {
  if (!isLoaded_ || !inFile) return;
  BVDataBase& presets = GetPresets();
  for (i32 i = 0; i < inFile->GetCount(); ++i) {
    const BVString name = inFile->GetKeyAt(i);
    BVDataBase* const theirs = inFile->GetSubDataBaseAt(i);
    if (!theirs) continue;
    const auto seen = seen_.find(name);
    const bool isKnown = seen != seen_.end();
    // The file still has what was seen before, so a preset that was removed here does not come
    // back.
    if (isKnown && seen->second.inFile == GetNumberOf(theirs)) continue;
    const i32 index = presets.FindKey(name);
    if (index < 0) {
      if (!HasSameForPeople(*theirs)) presets.Append(name, {}, BVPtr<BVDataBase>(theirs, false));
    } else if (isKnown && seen->second.here == GetNumberOf(presets.GetSubDataBaseAt(index))) {
      presets.SetSubDataBaseAt(index, theirs);
    }
  }
}

void BVPresetCategory::TakeOver() {
  if (!isLoaded_ || !presetFile_.HasName()) return;
  u64 state = GetState(presetFile_);
  // This first look goes without the lock, so that a call with nothing new stays cheap. The state
  // is taken again below, since it may move during the wait for the lock.
  if (!state || state == seenState_) return;
  const BVSemaphoreLock programs(GetLockName(presetFile_), 1, kLongestWait, false);
  state = GetState(presetFile_);
  BVDataBase file;
  // seenState_ is left alone on failure, so the next call tries again.
  if (!TryToLoad(file, presetFile_)) return;
  seenState_ = state;
  const BVDataBase* const inFile = file.FindSubDataBase(name_);
  TakeOverFrom(inFile);
  const BVDataBase& presets = GetPresets();
  for (i32 i = 0; inFile && i < inFile->GetCount(); ++i) {
    const BVString name = inFile->GetKeyAt(i);
    const u64 number = GetNumberOf(inFile->GetSubDataBaseAt(i));
    Seen& seen = seen_[name];
    if (seen.inFile == number) continue;
    const i32 index = presets.FindKey(name);
    // A preset taken over gets the new number on both sides. With 5 noted, 7 in the file and our
    // own 6 kept, the entry becomes 5 and 7: ours still counts as changed, and this version of the
    // file is not offered again. The new entry has no lines, so the next save makes them anew.
    const bool isTaken = index >= 0 && GetNumberOf(presets.GetSubDataBaseAt(index)) == number;
    seen = {isTaken ? number : seen.here, number};
  }
}

void BVPresetCategory::SaveToPresetFile(u32 prune) {
  // With only a default file, the save goes to a file of the same name in the data folder. With
  // neither there is nothing to write, and Save answers true.
  if (!presetFile_.HasName() && defaultFile_.HasName()) {
    presetFile_ = BVFileSpec(defaultFile_.GetName(), BVFileSpec::kDataFolder);
  }
  if (!presetFile_.HasName()) return;

  // One mutex for all categories of this program, taken before the lock between programs. Keep
  // that order.
  static std::mutex* mutex = new std::mutex;  // outlives every category
  const std::lock_guard lock(*mutex);
  const BVSemaphoreLock programs(GetLockName(presetFile_), 1, kLongestWait, false);
  const u64 state = GetState(presetFile_);
  // The file is not as the last save left it, so file_ and lines_ no longer describe it. Load may
  // raise here, which ends the save before anything is written.
  if (!state || state != fileState_) {
    BVDataBase file;
    if (MayExist(presetFile_)) file.Load(presetFile_);
    TakeOverFrom(file.FindSubDataBase(name_));
    file_ = file;
    // An empty store keeps the category's place among the others; Write puts the lines there.
    file_.SetSubDataBase(name_, BVNew<BVDataBase>().Get());
    lines_.RemoveAll();
    for (auto& [name, preset] : seen_)
      preset.lines = BVString();  // the line ends may be others now
  }
  // Unknown until the write is done: if something raises below, the next save reads the file
  // again.
  fileState_ = 0;
  const BVDataBase presets = GetPresetsToSave(prune);
  BVDebug::Printf(BVDebug::kPreset, "SAVEPRESET: %s, %s, %d, %d", presetFile_.GetName().CStr(),
                  name_.CStr(), presets_.GetCount(), presets.GetCount());
  std::map<BVString, Seen> seen = MakeLines(presets);
  BVArray<BVString> lines;
  // The map is sorted by name, so the lines are gathered in the order of the presets.
  for (i32 i = 0; i < presets.GetCount(); ++i) lines.Add(seen.at(presets.GetKeyAt(i)).lines);
  // Programs that come through a link, from data folders of their own, do not wait for each other.
  const bool isAlone =
      programs.IsHeld() && GetPlace(presetFile_) == presetFile_.GetSystemPath().CStr();
  // State 0 rules out appending. This also covers a wait that ended without the lock.
  Write(lines, isAlone ? state : 0);
  lines_ = lines;
  // Only now, after the write has worked, do the new numbers and lines count. Presets that were
  // pruned have no entry in them.
  seen_.swap(seen);
  fileState_ = seenState_ = GetState(presetFile_);
  fileDate_ = BVSystem::GetFileDate(presetFile_);
}

// With hundreds of configurations the whole file takes ten times as long as one more.
void BVPresetCategory::Write(const BVArray<BVString>& lines, u64 state) const {
  const i32 index = file_.FindKey(name_), known = lines_.GetCount();
  // Appending will do when the old lines are the beginning of the new ones. From A, B to A, B, C
  // only C is added; A, C means writing the whole file. Without known lines it is written whole
  // too.
  if (known && known <= lines.GetCount() &&
      std::equal(lines_.begin(), lines_.end(), lines.begin())) {
    const BVArray<BVString> added(lines.begin() + known, lines.GetCount() - known);
    const bool isLast = index == file_.GetCount() - 1;
    if (added.IsEmpty()) return;
    // Text at the end of the file belongs to its last category, so any other has to be written
    // whole. The same happens when appending is refused.
    if (state && isLast && AppendToDataBaseFile(presetFile_, state, added)) return;
  }
  BVNewFile output(presetFile_);
  WriteDataBaseText(output, file_, index, lines);
  output.Complete(true);
}

// Each key once. One with a "/" is a path.
BVDataBase BVPresetCategory::GetPresetsToSave(u32 prune) const {
  BVDataBase presets = presets_;
  std::unordered_set<std::string> keys;
  for (i32 i = 0; i < presets_.GetCount(); ++i) {
    const BVString key = presets_.GetKeyAt(i);
    // Merge is needed only for a repeated key or a path. At the first of these the whole copy is
    // rebuilt from presets_, so there is no need to look further.
    if (key.FindChar('/') < 0 && keys.insert(key.CStr()).second) continue;
    presets.Clear();
    presets.Merge(&presets_);
    break;
  }
  PrunePresets(presets, prune);
  return presets;
}

// What is written for each preset. Only those with another content than before are put into words.
std::map<BVString, BVPresetCategory::Seen> BVPresetCategory::MakeLines(
    const BVDataBase& presets) const {
  std::map<BVString, Seen> seen;
  for (i32 i = 0; i < presets.GetCount(); ++i) {
    const BVString key = presets.GetKeyAt(i), value = presets.GetValueAt(i);
    const BVDataBase* const below = presets.GetSubDataBaseAt(i);
    Seen& now = seen[key];
    const auto before = seen_.find(key);
    if (before != seen_.end() && before->second.IsMadeFrom(value, below)) {
      now = before->second;
      // The content is what the file holds, so both numbers agree again.
      now.here = now.inFile;
      continue;
    }
    BVDataBase clean;  // each key once, here too
    clean.Merge(below);
    now.lines = MakeDataBaseLines(file_, key, value, below ? &clean : nullptr);
    now.here = now.inFile = GetNumberOf(&clean);
    // Kept for IsMadeFrom. Where stores lie below, it stays null, and the lines are made anew at
    // each save.
    if (below && IsFlat(*below)) now.settings = BVNew<BVDataBase>(*below);
    now.value = value;
  }
  return seen;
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
        // Modes are compared as whole values, not as flags, and an unknown one removes nothing.
        return mode == kPruneAll;
    }
  };
  // Backwards, so that a removal does not shift the presets still to be tested. One without
  // settings stays, even with kPruneAll.
  for (i32 i = presets.GetCount() - 1; i >= 0; --i) {
    const BVDataBase* preset = presets.GetSubDataBaseAt(i);
    if (preset && isPruned(*preset)) presets.RemoveAt(i);
  }
}

BVString BVPresetCategory::MakeUniqueKey(const BVString& name) {
  // The replacements come last, so they cover the date's text as well as the name: "a/b=c" starts
  // the key as "a_b_c - ".
  const BVString key = name + " - " + BVSystem::GetCurrentDate().ToString() +
                       BVString::Format("%u", GetUniqueTicks());
  return key.ReplaceChar('/', '_').ReplaceChar('=', '_');  // both mean something in the file
}
