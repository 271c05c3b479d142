#include "base/io/NewFile.h"

#include <atomic>

#include "base/platform/Platform.h"
#include "base/platform/System.h"

namespace {

BVFileSpec GetPlaceBeside(const std::string& target) {
  if (target.empty()) return BVFileSpec();  // which no file can be opened with
  static std::atomic<u32> made{0};
  const BVString ending = BVString::Format(".part%u-%u", BVSystem::GetProcessID(), ++made);
  return BVFileSpec((target + ending.CStr()).c_str());
}

}  // namespace

BVNewFile::BVNewFile(const BVFileSpec& target)
    : BVNewFile(platform::ResolveLinks(target.GetSystemPath().CStr())) {}

BVNewFile::BVNewFile(const std::string& target)
    : BVFile(GetPlaceBeside(target), kWrite), target_(target) {}

BVNewFile::~BVNewFile() {
  if (!isComplete_ && !target_.empty()) platform::RemoveFile(GetFileSpec().GetSystemPath().CStr());
}

void BVNewFile::Complete(bool kept) {
  Open(kWrite);  // a file that nothing was written to is empty
  Close();
  const std::string path = GetFileSpec().GetSystemPath().CStr();
  i32 error = kept ? platform::WriteToDisk(path) : 0;
  if (!error) error = platform::ReplaceFile(path, target_);
  if (error) BVError::ThrowSystemError(error, target_.c_str());
  isComplete_ = true;
}
