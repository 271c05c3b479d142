// Presets of one kind with a home: built-in ones, and a preset file that several categories share,
// each under its name. New presets are added to the file where that will do, else it is written
// whole. Several programs may do that: a save takes over the presets that others have saved since,
// but for those that were changed here.
#pragma once

#include <map>

#include "base/settings/Preset.h"

// Categories that are loaded while one of these lives read a file once for all of them, unless
// somebody writes to it meanwhile: with hundreds of configurations that is most of a start.
class BVSharedPresetFiles {
 public:
  BVSharedPresetFiles();
  BVSharedPresetFiles(const BVSharedPresetFiles&) = delete;
  BVSharedPresetFiles& operator=(const BVSharedPresetFiles&) = delete;
  ~BVSharedPresetFiles();
};

class BVPresetCategory : public BVPreset {
 public:
  // Which presets a save leaves out.
  enum Prune : u32 {
    kPruneNothing = 0,
    kPruneReadOnly = 1,  // "ReadOnly" is a number but 0
    kPruneWritable = 2,
    kPruneAll = 3,
    kPruneModified = 4,  // "Modified" is true
  };

  explicit BVPresetCategory(bool saveOnDestroy = false) : saveOnDestroy_(saveOnDestroy) {}
  ~BVPresetCategory() override;  // a save that fails here is logged

  void Save(const BVFileSpec& file) const override;  // a file with this category alone

  // Takes the built-in presets and reads the file, if one is to be used. Without a file name the
  // global option "BVPresetFileName" names it.
  void Init(const BVString& name, const BVDataBase& defaultData, bool useFile,
            const BVString& fileName = BVString(), u32 specialFolder = BVFileSpec::kDataFolder);
  // The built-in presets come first, and their values win over the file's. A file that cannot be
  // read is logged and counts as far as it was read.
  void Load();
  // Writes the category into the preset file and leaves the others there as they are. Answers
  // whether that worked: a file that does not read whole stays untouched, since saving would lose
  // what was not read.
  bool Save(u32 prune);
  // Takes over what other programs have saved since, but for presets that were changed here.
  // Without that it is a look at the file.
  void TakeOver();
  // Why the last save failed; empty when it worked.
  const BVString& GetProblem() const { return problem_; }
  // The presets count as unchanged from here on.
  void SetUnchanged();
  // Whether they were changed since, or since they were last read or written.
  bool HasChanged() const;
  static void PrunePresets(BVDataBase& presets, u32 mode);
  // A key that no other preset has, for one that people know by its name.
  static BVString MakeUniqueKey(const BVString& name);

  void SetName(const BVString& name) { name_ = name; }
  const BVString& GetName() const { return name_; }
  void SetSaveOnDestroy(bool save) { saveOnDestroy_ = save; }
  BVFileSpec GetPresetFileSpec() const { return presetFile_; }
  void SetPresetFileSpec(const BVFileSpec& file) { presetFile_ = file; }
  void SetDefaultFileSpec(const BVFileSpec& file) { defaultFile_ = file; }
  const BVDate& GetFileDate() const { return fileDate_; }  // of the file as last read or written

 protected:
  // Whether people would take a preset of another program for one that is here already, so that
  // only this one is kept.
  virtual bool HasSameForPeople(const BVDataBase& preset) const { return false; }

 private:
  struct Seen {
    // Numbers of a preset's content, here and in the file, when they were last read or written.
    u64 here = 0, inFile = 0;
    // What a save has written for it, with the value and the settings that this was made from.
    // Those are null where stores lie below them, which may change unseen.
    BVString lines = {};
    BVString value = {};
    BVPtr<BVDataBase> settings = {};

    bool IsMadeFrom(const BVString& presetValue, const BVDataBase* preset) const;
  };

  void SaveToPresetFile(u32 prune);
  void TakeOverFrom(const BVDataBase* inFile);
  void SetSeen(const BVDataBase* inFile);
  BVDataBase GetPresetsToSave(u32 prune) const;
  std::map<BVString, Seen> MakeLines(const BVDataBase& presets) const;
  void Write(const BVArray<BVString>& lines, u64 state) const;

  BVString name_;
  bool saveOnDestroy_;
  BVFileSpec defaultFile_;  // built-in presets, read when none were given to Init
  BVFileSpec presetFile_;
  BVDate fileDate_;
  BVString problem_;
  bool isLoaded_ = false;
  BVPtr<BVDataBase> defaultData_;
  std::map<BVString, Seen> seen_;
  u64 seenState_ = 0;  // of the file
  // The file as it was in that state: the lines of this category's presets, and all the others.
  // State 0 is unknown.
  u64 fileState_ = 0;
  BVArray<BVString> lines_;
  BVDataBase file_;
};
