// Stores in files.
#include <atomic>

#include "base/core/Debug.h"
#include "base/core/Encryption.h"
#include "base/io/File.h"
#include "base/platform/Platform.h"
#include "base/platform/System.h"
#include "base/settings/DataBase.h"

namespace {

void Log(const char* what, const BVString& text, const BVFileSpec& file) {
  if (!BVDebug::IsEnabled(BVDebug::kDataBase)) return;
  BVDebug::Printf(BVDebug::kDataBase, "%s %08x %s\n", what, BVEncryption::HashString(text),
                  file.GetName().CStr());
}

// A file beside the target that takes its place once it is complete, and goes if it never is.
class NewVersion {
 public:
  explicit NewVersion(const BVFileSpec& target)
      : target_(platform::ResolveLinks(target.GetSystemPath().CStr())) {
    static std::atomic<u32> made{0};
    path_ = target_ + BVString::Format(".part%u-%u", BVSystem::GetProcessID(), ++made).CStr();
  }
  NewVersion(const NewVersion&) = delete;
  NewVersion& operator=(const NewVersion&) = delete;
  ~NewVersion() {
    if (!isComplete_) platform::RemoveFile(path_);
  }

  BVFileSpec GetFileSpec() const { return BVFileSpec(path_.c_str()); }
  void Complete() {
    const i32 error = platform::ReplaceFile(path_, target_);
    if (error) BVError::ThrowSystemError(error, target_.c_str());
    isComplete_ = true;
  }

 private:
  std::string target_, path_;
  bool isComplete_ = false;
};

}  // namespace

void BVDataBase::Load(const BVFileSpec& file) {
  BVFile stream(file);
  stream.Open(BVFile::kRead);
  const BVString text = stream.ReadString();
  Parse(text);
  Log("READ:", text, file);
}

void BVDataBase::Save(const BVFileSpec& file) const {
  if (file.GetPath().IsEmpty()) {
    BVRaise(BVError::FileInvalidDesc, "BVDataBase", __LINE__, "FileNameEmpty");
  }
  const BVString text = ToText();
  NewVersion version(file);
  BVFile stream(version.GetFileSpec());
  stream.Open(BVFile::kWrite);
  stream.WriteString(text);
  stream.Close();
  version.Complete();
  Log("WRITE: ", text, file);
}
