#include "base/io/NewFile.h"

#include "base/platform/Platform.h"

namespace {

// What a draft holds already may be what the new file is made from.
std::string GetPlace(const BVFileSpec& target) {
  const std::string path = target.GetSystemPath().CStr();
  const bool isWrittenThere = !target.GetDraft().IsEmpty() && platform::IsFree(path);
  return isWrittenThere ? "" : platform::ResolveLinks(path);
}

// Errors name the file that people know.
BVFileSpec GetSpec(const BVFileSpec& target, const std::string& place) {
  if (place.empty()) return target;
  BVFileSpec spec = target.GetDraft().IsEmpty() ? BVFileSpec(place.c_str()) : target;
  spec.SetDraft(platform::NewDraft(place).c_str());
  return spec;
}

}  // namespace

BVNewFile::BVNewFile(const BVFileSpec& target) : BVNewFile(target, GetPlace(target)) {}

BVNewFile::BVNewFile(const BVFileSpec& target, const std::string& place)
    : BVFile(GetSpec(target, place), kWrite), place_(place) {}

BVNewFile::~BVNewFile() {
  if (isComplete_) return;
  CloseHandle();
  platform::DropFile(GetFileSpec().GetSystemPath().CStr());
}

void BVNewFile::Complete(bool kept) {
  Open(kWrite);  // a file that nothing was written to is empty
  Close();
  const std::string path = GetFileSpec().GetSystemPath().CStr();
  if (kept) platform::CloseToOthers(path);  // settings are not for everybody, whatever the umask
  i32 error = kept ? platform::WriteToDisk(path) : 0;
  if (!error && !place_.empty()) {
    error = platform::ReplaceFile(path, place_);
    if (!error && kept) platform::WriteToDisk(place_);  // in case the bytes went into the old file
  }
  if (error) BVError::ThrowSystemError(error, GetFileSpec().GetPath().CStr());
  isComplete_ = true;
}
