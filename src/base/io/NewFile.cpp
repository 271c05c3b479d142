#include "base/io/NewFile.h"

#include "base/platform/Platform.h"

BVNewFile::BVNewFile(const BVFileSpec& target)
    : BVNewFile(platform::ResolveLinks(target.GetSystemPath().CStr())) {}

// An empty name is one that no file can be opened with.
BVNewFile::BVNewFile(const std::string& target)
    : BVFile(BVFileSpec(platform::GetPlaceForNew(target).c_str()), kWrite), target_(target) {}

BVNewFile::~BVNewFile() {
  if (!isComplete_ && !target_.empty()) platform::RemoveFile(GetFileSpec().GetSystemPath().CStr());
}

void BVNewFile::Complete(bool kept) {
  Open(kWrite);  // a file that nothing was written to is empty
  Close();
  const std::string path = GetFileSpec().GetSystemPath().CStr();
  if (kept) platform::CloseToOthers(path);  // settings are not for everybody, whatever the umask
  i32 error = kept ? platform::WriteToDisk(path) : 0;
  if (!error) error = platform::ReplaceFile(path, target_);
  if (!error && kept) platform::WriteToDisk(target_);  // in case the bytes went into the old file
  if (error) BVError::ThrowSystemError(error, target_.c_str());
  isComplete_ = true;
}
