/*
 * Walks a folder tree depth first, and compares file entries for sorting. Iterate clears the state
 * of the last walk, notes the start folder and lets Walk::Enter call itself for the folders below.
 * Each entry goes through HandleEntry to OnEntry, which may call Stop; the walk asks for that flag
 * between entries. The sorting class works on indexes into a list that belongs to the caller.
 */
#include "base/io/IterateDir.h"

#include <set>
#include <utility>

#include "base/core/Numbers.h"
#include "base/platform/Platform.h"

BVIterateDir::~BVIterateDir() = default;

// Lives for one call of Iterate, so the same walker can visit the same folders again in the next.
struct BVIterateDir::Walk {
  BVIterateDir& walker;
  std::set<std::pair<u64, u64>> entered;  // device and inode

  // Returns the error of listing this folder, or 0 after a stop. The call for a folder below drops
  // that result, so an unreadable one inside does not end the walk or reach GetError.
  i32 Enter(const BVString& folder, i32 depth) {
    std::vector<platform::FolderEntry> entries;
    const i32 error = platform::ListFolder(folder.IsEmpty() ? "." : folder.CStr(), &entries);
    const i32 length = folder.GetLength();
    // Adds a slash only where one is missing: "a" and "a/" both give "a/b", and an empty folder
    // gives plain "b".
    const char* const slash = length > 0 && folder.GetAt(length - 1) != '/' ? "/" : "";
    for (const platform::FolderEntry& entry : entries) {
      if (walker.IsStopped()) return 0;
      if (platform::IsNameOfDraft(entry.name)) continue;  // somebody is writing it
      const platform::FileStatus& status = entry.status;
      BVFileInfo info(folder + slash + entry.name.c_str());
      info.SetIsFile(!status.isFolder);
      info.SetSize(status.isFolder ? 0 : status.size);
      info.SetState(status.state);
      info.SetCreationDate(BVDate::FromTime(status.created));
      info.SetModificationDate(BVDate::FromTime(status.modified));
      walker.HandleEntry(info);
      // The order matters: a folder beyond the depth is not noted as entered, so a link nearer to
      // the start can still lead into it. Device and inode are the same whichever path leads
      // there.
      if (status.isFolder && depth > 1 && !walker.IsStopped() &&
          entered.emplace(status.device, status.inode).second) {
        Enter(info.GetPath(), depth - 1);
      }
    }
    return error;
  }
};

void BVIterateDir::Iterate(const BVFileSpec& folder, i32 depth, bool throwOnError) {
  stopRequested_ = false;
  error_ = 0;
  if (depth < 1) return;
  Walk walk{*this, {}};
  platform::FileStatus status;
  // Without this a link back to the start folder would walk it a second time. A failure here is
  // left to Enter, which reports it.
  if (platform::GetStatus(folder.GetSystemPath().CStr(), &status) == 0) {
    walk.entered.emplace(status.device, status.inode);
  }
  error_ = static_cast<u32>(walk.Enter(folder.GetSystemPath(), depth));
  // The error is stored before the raise, so GetError has the errno after an exception too.
  if (error_ && throwOnError) BVRaise(BVError::NotFound, "BVIterateDir", __LINE__);
}

void BVIterateDirGetFiles::OnEntry(const BVFileInfo& entry) {
  if (entry.IsFile()) {
    files_.Add(entry);
  } else {
    folders_.Add(entry);
  }
}

namespace {

bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

// Runs of digits count as numbers, the longer one being greater, zeros in front included.
i32 CompareNatural(const char* a, const char* b, bool ignoreCase) {
  const auto fold = [ignoreCase](char c) {
    return ignoreCase && c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
  };
  while (*a && *b) {
    if (IsDigit(*a) && IsDigit(*b)) {
      // The first difference counts only when both runs are equally long. For 10 and 2 it is
      // negative, but 10 has a digit left when 2 has ended, so 10 is greater.
      i32 order = 0;
      for (; IsDigit(*a) && IsDigit(*b); ++a, ++b) {
        if (order == 0) order = *a - *b;
      }
      if (IsDigit(*a) != IsDigit(*b)) return IsDigit(*a) ? 1 : -1;
      if (order != 0) return order;
    } else {
      // Signed on every platform, so bytes from 128 up are negative and come before ASCII.
      const i32 order = static_cast<signed char>(fold(*a)) - static_cast<signed char>(fold(*b));
      if (order != 0) return order;
      ++a, ++b;
    }
  }
  return (*a != 0) - (*b != 0);  // the shorter name first
}

}  // namespace

// When sorting by date, the other three settings have no effect.
i32 BVSortFileInfoClass::Compare(i32 a, i32 b) const {
  const BVArray<BVFileInfo>& files = *files_;
  const BVFileInfo &x = files.GetAt(a), &y = files.GetAt(b);
  if (byDate_) return BVDate::Compare(x.GetModificationDate(), y.GetModificationDate());
  const BVString keyX = nameOnly_ ? x.GetName() : x.GetPath();
  const BVString keyY = nameOnly_ ? y.GetName() : y.GetPath();
  if (naturalOrder_) return CompareNatural(keyX.CStr(), keyY.CStr(), ignoreCase_);
  return ignoreCase_ ? keyX.CompareNoCase(keyY) : keyX.Compare(keyY);
}

void BVSortFileInfoClass::Swap(i32 a, i32 b) {
  if (a != b) std::swap(files_->ElementAt(a), files_->ElementAt(b));
}
