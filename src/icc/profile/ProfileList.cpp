#include "icc/profile/ProfileList.h"

#include <cerrno>
#include <string>
#include <unordered_map>

#include "base/core/Error.h"
#include "base/io/IterateDir.h"
#include "base/platform/Platform.h"
#include "base/platform/System.h"
#include "base/settings/DataBase.h"
#include "color/space/Colors.h"
#include "icc/profile/ICCProfileBasic.h"

namespace {

constexpr i32 kSharedDepth = 2;  // the system's packages have folders of their own

bool IsSame(u32 wanted, u32 value) {
  return wanted == 0 || wanted == value;
}

class ProfileWalker : public BVIterateDir {
 public:
  explicit ProfileWalker(const BVProfileFilter& filter) : filter_(filter) {}

  void OnEntry(const BVFileInfo& entry) override {
    if (entry.IsFile() && entry.GetFileKind() == BVFileSpec::kProfile && IsWanted(entry)) {
      files.Add(entry);
    }
  }

  BVArray<BVFileInfo> files;

 private:
  bool IsWanted(const BVFileInfo& file) const {
    if (filter_.IsEmpty()) return true;
    const BVErrorProbe probe;
    try {
      BVICCProfileBasic profile;
      profile.ReadFile(file, BVICCProfileBasic::kHeader);
      return filter_.Accepts(profile.GetHeader());
    } catch (const BVError&) {
      return false;
    }
  }

  const BVProfileFilter& filter_;
};

}  // namespace

bool BVProfileFilter::IsEmpty() const {
  return !(deviceClass | colorSpace | pcs | creator | manufacturer | model);
}

bool BVProfileFilter::Accepts(const BVICCHeader& header) const {
  return IsSame(deviceClass, header.deviceClass) &&
         BVColors::IsTypeOfClass(header.colorSpace, colorSpace) &&
         BVColors::IsTypeOfClass(header.pcs, pcs) && IsSame(creator, header.creator) &&
         IsSame(manufacturer, header.manufacturer) && IsSame(model, header.model);
}

BVProfileList::~BVProfileList() = default;

i32 BVProfileList::FindByName(const BVString& name) const {
  for (i32 i = 0; i < files_.GetCount(); ++i) {
    if (files_.GetAt(i).GetName() == name) return i;
  }
  return -1;
}

i32 BVProfileList::FindByPath(const BVString& path, bool caseSensitive) const {
  for (i32 i = 0; i < files_.GetCount(); ++i) {
    const BVString& listed = files_.GetAt(i).GetPath();
    if (caseSensitive ? listed == path : listed.CompareNoCase(path) == 0) return i;
  }
  return -1;
}

i32 BVProfileList::FindById(const BVString& id) const {
  for (i32 i = 0; i < files_.GetCount(); ++i) {
    if (files_.GetAt(i).GetDescription() == id) return i;
  }
  return -1;
}

bool BVProfileList::IsSameFiles(const BVProfileList& other) const {
  if (files_.GetCount() != other.files_.GetCount()) return false;
  for (i32 i = 0; i < files_.GetCount(); ++i) {
    if (!files_.GetAt(i).IsEqual(other.files_.GetAt(i))) return false;
  }
  return true;
}

void BVProfileList::Add(const BVFileInfo& file, bool allowDuplicate) {
  if (!allowDuplicate) return Add({file});
  files_.Add(file);
  files_.Last().SetDescription(BVSystem::NewUuidString());
}

void BVProfileList::Add(const BVArray<BVFileInfo>& files) {
  std::unordered_map<std::string, i32> places;
  for (i32 i = 0; i < files_.GetCount(); ++i) {
    places.emplace(files_.GetAt(i).GetName().CStr(), i);
  }
  for (const BVFileInfo& file : files) {
    const auto [place, isNew] = places.emplace(file.GetName().CStr(), files_.GetCount());
    if (isNew) {
      Add(file, true);
    } else if (file.GetPath() < files_.GetAt(place->second).GetPath()) {
      files_[place->second] = file;
      files_[place->second].SetDescription(BVSystem::NewUuidString());
    }
  }
}

void BVProfileList::ScanFolder(const BVFileSpec& folder, const BVProfileFilter& filter, i32 depth) {
  ProfileWalker walker(filter);
  walker.Iterate(folder, depth + 1);
  Add(walker.files);
}

void BVProfileList::ScanSystemFolder(const BVProfileFilter& filter) {
  const BVFileSpec own = BVSystem::GetColorDirectory();
  if (own.HasName()) {
    ProfileWalker walker(filter);
    walker.Iterate(own, 1);
    // A user who never installed a profile has no such folder.
    const i32 error = static_cast<i32>(walker.GetError());
    if (error && error != ENOENT) BVError::ThrowSystemError(error, "GetColorDirectory");
    Add(walker.files);
  }
  for (const std::string& shared : platform::GetSharedProfileFolders()) {
    ScanFolder(BVFileSpec(shared.c_str()), filter, kSharedDepth);
  }
}

void BVProfileList::SetFromPaths(const BVDataBase& settings) {
  RemoveAll();
  files_.Reserve(settings.GetCount());
  for (i32 i = 0; i < settings.GetCount(); ++i) files_.Add(BVFileInfo(settings.GetValueAt(i)));
}

void BVProfileList::SetAt(i32 index, const BVFileSpec& file) {
  BVFileInfo info(file);
  info.SetDescription(BVSystem::NewUuidString());
  files_.ElementAt(index) = info;
}
