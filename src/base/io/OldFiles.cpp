#include "base/io/OldFiles.h"

#include <algorithm>
#include <ctime>
#include <filesystem>

#include "base/platform/Platform.h"
#include "base/settings/GlobalSettings.h"

namespace {

struct OldFile {
  std::string path;
  i64 used;
  u64 size;
};

void CollectFiles(const std::string& folder, i32 depth, std::vector<OldFile>& files) {
  std::vector<platform::FolderEntry> entries;
  if (platform::ListFolder(folder, &entries) != 0) return;
  for (const platform::FolderEntry& entry : entries) {
    const platform::FileStatus& status = entry.status;
    const std::string path = folder + "/" + entry.name;
    if (!status.isFolder) {
      files.push_back({path, std::max(status.used, status.modified), status.size});
    } else if (depth > 1) {
      CollectFiles(path, depth - 1, files);
    }
  }
}

template <class Test>
void DeleteIfOld(const BVFileSpec& spec, Test&& isMeant) {
  constexpr i64 kDay = 24 * 60 * 60;
  const std::string folder = spec.GetSystemPath().CStr();
  std::vector<platform::FolderEntry> entries;
  platform::ListFolder(folder, &entries);
  const i64 now = std::time(nullptr);
  for (const platform::FolderEntry& entry : entries) {
    const bool isOld = now - entry.status.modified > kDay;
    std::error_code error;
    if (isOld && isMeant(entry)) std::filesystem::remove_all(folder + "/" + entry.name, error);
  }
}

// "Presets.txt.part4711-2"
bool IsUnfinished(const platform::FolderEntry& entry) {
  const std::string& name = entry.name;
  const size_t ending = name.rfind(".part"), hyphen = name.rfind('-');
  const auto areDigits = [&name](size_t begin, size_t end) {
    return begin < end && name.find_first_not_of("0123456789", begin) >= end;
  };
  return !entry.status.isFolder && ending != std::string::npos && hyphen != std::string::npos &&
         hyphen > ending && areDigits(ending + 5, hyphen) && areDigits(hyphen + 1, name.size());
}

}  // namespace

void MarkFileUsed(const BVFileSpec& file) {
  platform::MarkUsed(file.GetSystemPath().CStr());
}

void LimitFolder(const BVFileSpec& folder, u64 limit) {
  std::vector<OldFile> files;
  CollectFiles(folder.GetSystemPath().CStr(), 2, files);
  std::sort(files.begin(), files.end(),
            [](const OldFile& a, const OldFile& b) { return a.used > b.used; });
  u64 sum = 0;
  for (const OldFile& file : files) {
    sum += file.size;
    if (sum > limit) platform::RemoveFile(file.path);
  }
}

void DeleteForgottenFiles(const BVFileSpec& folder) {
  if (BVGlobalSettings::GetBool("KeepTempFiles")) return;
  const auto isTemporary = [](const platform::FolderEntry& entry) {
    return entry.name.rfind("_BVTMPF_", 0) == 0;
  };
  DeleteIfOld(BVFileSpec("", BVFileSpec::kTemporaryFolder), isTemporary);
  // Programs that convert no files, and `qrun` when it is run by hand, have theirs one folder
  // higher.
  DeleteIfOld(BVFileSpec(platform::GetPrivateTempFolder().c_str()), isTemporary);
  DeleteIfOld(folder, IsUnfinished);
}
