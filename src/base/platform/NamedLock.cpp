#include <algorithm>
#include <cctype>
#include <cerrno>
#include <fcntl.h>
#include <memory>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/core/Numbers.h"
#include "base/platform/Locks.h"
#include "base/platform/Platform.h"
#include "base/platform/Ticks.h"
#include "base/platform/WaitObject.h"

namespace {

// Any text can be a name, at any length; the number at the end tells apart what looks alike.
std::string FileNameOf(const std::string& name) {
  u64 hash = 14695981039346656037u;  // FNV-1a
  for (const char c : name) hash = (hash ^ static_cast<u8>(c)) * 1099511628211u;
  std::string file = name.substr(0, 80);
  for (char& c : file) {
    if (!std::isalnum(static_cast<u8>(c))) c = '_';
  }
  char number[24];
  FormatText(number, sizeof number, "-%016llx", static_cast<unsigned long long>(hash));
  return file + number;
}

class NamedLock : public BVWaitObject {
 public:
  NamedLock(std::string path, int file)
      : path_(std::move(path)), file_(file), threads_(BVThreads::NewSemaphore(1)) {}

  ~NamedLock() override {
    // Only a holder removes the file, and whoever waited for it looks whether it is still there.
    if (flock(file_, LOCK_EX | LOCK_NB) == 0 && IsCurrent()) unlink(path_.c_str());
    close(file_);
  }

  bool Wait(u32 milliseconds) override {
    const u32 start = GetTicks();
    // The kernel does not keep the threads that share this file apart.
    if (!threads_->Wait(milliseconds)) return false;
    const bool isEndless = milliseconds == kWaitForever;
    for (i32 pause = 1;;) {
      if (flock(file_, isEndless ? LOCK_EX : LOCK_EX | LOCK_NB) == 0) {
        if (IsCurrent() || !Reopen()) return true;
      } else if (errno != EINTR && errno != EWOULDBLOCK) {
        return true;  // a file system without locks; the threads at least take turns
      } else if (!isEndless) {
        if (GetTicksSince(start) >= milliseconds) {
          threads_->Release();
          return false;
        }
        SleepTicks(pause);
        pause = std::min(2 * pause, 10);
      }
    }
  }

  void Release() override {
    flock(file_, LOCK_UN);
    threads_->Release();
  }

 private:
  // Whether the file that we have open is the one that the next process will find.
  bool IsCurrent() const {
    struct stat ours, found;
    return fstat(file_, &ours) == 0 && stat(path_.c_str(), &found) == 0 &&
           ours.st_dev == found.st_dev && ours.st_ino == found.st_ino;
  }

  bool Reopen() {
    const int file = open(path_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600);
    if (file < 0) return false;
    close(file_);
    file_ = file;
    return true;
  }

  const std::string path_;
  int file_;
  const std::unique_ptr<BVWaitObject> threads_;
};

int OpenLockFile(const std::string& folder, const std::string& name, std::string* path) {
  if (folder.empty()) return -1;
  *path = folder + "/Brenvolt/locks";
  if (platform::MakeFolders(*path) != 0) return -1;
  *path += "/" + name;
  return open(path->c_str(), O_RDWR | O_CREAT | O_CLOEXEC | O_NOFOLLOW, 0600);
}

}  // namespace

BVWaitObject* OpenNamedLock(const std::string& name) {
  // What such locks guard lies in the data folder too, so that processes which share the one share
  // the other.
  const std::string fileName = FileNameOf(name);
  std::string path;
  int file = OpenLockFile(platform::GetDataFolder(), fileName, &path);
  if (file < 0) file = OpenLockFile(platform::GetPrivateTempFolder(), fileName, &path);
  return file < 0 ? nullptr : new NamedLock(path, file);
}
