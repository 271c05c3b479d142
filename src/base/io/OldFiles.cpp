/*
 * Clears folders in two ways: by total size, where the files unused for longest go, and by age,
 * where leftovers with known names go after a day. LimitFolder gathers the files with CollectFiles
 * and sorts them by last use. The two functions for forgotten files share DeleteIfOld and differ
 * in the test for names they pass to it. Deleting drafts also keeps a process-wide list of folders
 * already seen, guarded by a mutex.
 */
#include "base/io/OldFiles.h"

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <set>

#include "base/core/Mutex.h"
#include "base/platform/Platform.h"
#include "base/settings/GlobalSettings.h"

namespace {

struct OldFile {
  std::string path;
  i64 used;
  u64 size;
};

// A depth of 1 takes the files of the folder itself, 2 those one level below as well. A folder
// that cannot be listed adds nothing.
void CollectFiles(const std::string& folder, i32 depth, std::vector<OldFile>& files) {
  std::vector<platform::FolderEntry> entries;
  if (platform::ListFolder(folder, &entries) != 0) return;
  for (const platform::FolderEntry& entry : entries) {
    const platform::FileStatus& status = entry.status;
    const std::string path = folder + "/" + entry.name;
    if (!status.isFolder) {
      // The later of the two times counts, since a file system may be set not to record reads.
      files.push_back({path, std::max(status.used, status.modified), status.size});
    } else if (depth > 1) {
      CollectFiles(path, depth - 1, files);
    }
  }
}

namespace fs = std::filesystem;

// Looks at names first: a folder may hold a hundred thousand files of others.
template <class Test>
void DeleteIfOld(const BVFileSpec& folder, Test&& isMeant) {
  constexpr i64 kDay = 24 * 60 * 60;
  const i64 now = std::time(nullptr);
  const std::string path = folder.GetSystemPath().CStr();
  std::error_code error;
  // These forms report through `error` instead of throwing, so a folder that is missing or
  // unreadable just ends the loop.
  for (fs::directory_iterator entry(path.empty() ? "." : path, error), end; !error && entry != end;
       entry.increment(error)) {
    platform::FileStatus status;
    std::error_code ignored;
    if (isMeant(*entry) && platform::GetStatus(entry->path(), &status) == 0 &&
        now - status.modified > kDay) {
      // Takes a folder with its contents. Its age is that of the folder itself, not of the files
      // in it.
      fs::remove_all(entry->path(), ignored);
    }
  }
}

// A folder with such a name does not count, as it would be deleted with all that is in it.
bool IsDraft(const fs::directory_entry& entry) {
  std::error_code error;
  return platform::IsNameOfDraft(entry.path().filename()) && !entry.is_directory(error);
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
  // The sum goes on growing past deleted files, so once the limit is passed, all older ones go,
  // however small. With files of 100 bytes and a limit of 399, three stay and the fourth, at 400,
  // goes.
  u64 sum = 0;
  for (const OldFile& file : files) {
    sum += file.size;
    if (sum > limit) platform::RemoveFile(file.path);
  }
}

void DeleteForgottenFiles(const BVFileSpec& folder) {
  if (BVGlobalSettings::GetBool("KeepTempFiles")) return;
  const auto isTemporary = [](const fs::directory_entry& entry) {
    return entry.path().filename().string().rfind("_BVTMPF_", 0) == 0 || IsDraft(entry);
  };
  DeleteIfOld(BVFileSpec("", BVFileSpec::kTemporaryFolder), isTemporary);
  // Programs that convert no files, and `qrun` when it is run by hand, have theirs one folder
  // higher.
  DeleteIfOld(BVFileSpec(platform::GetPrivateTempFolder().c_str()), isTemporary);
  DeleteForgottenDrafts(folder);
}

void DeleteForgottenDrafts(const BVFileSpec& folder) {
  static BVMutex* const mutex = new BVMutex;  // outlives the exit of the program
  static auto* const seen = new std::set<BVString>;
  constexpr size_t kMostFolders = 1000;  // servers have one for each job
  {
    // The lock covers the list alone and is released before the disk is searched, so a slow folder
    // does not hold up other threads.
    const BVLock lock(*mutex);
    // Keeps the list from growing without end. The price is that folders seen before are searched
    // once more.
    if (seen->size() >= kMostFolders) seen->clear();
    if (!seen->insert(folder.GetPath()).second) return;
  }
  if (!BVGlobalSettings::GetBool("KeepTempFiles")) DeleteIfOld(folder, IsDraft);
}
