// Stores in files.
#include "base/core/Debug.h"
#include "base/core/Encryption.h"
#include "base/io/NewFile.h"
#include "base/settings/DataBase.h"

namespace {

void Log(const char* what, const BVString& text, const BVFileSpec& file) {
  // Returns early so that the text is not hashed for nothing. The log gets the hash, not the
  // contents.
  if (!BVDebug::IsEnabled(BVDebug::kDataBase)) return;
  BVDebug::Printf(BVDebug::kDataBase, "%s %08x %s\n", what, BVEncryption::HashString(text),
                  file.GetName().CStr());
}

}  // namespace

bool BVDataBase::Load(const BVFileSpec& file) {
  BVFile stream(file);
  // Opening and reading come before Parse replaces the entries, so a missing file leaves the store
  // as it was.
  stream.Open(BVFile::kRead);
  const BVString text = stream.ReadString();
  const bool isWhole = Parse(text);
  Log("READ:", text, file);
  return isWhole;
}

void BVDataBase::Save(const BVFileSpec& file) const {
  if (file.GetPath().IsEmpty()) {
    BVRaise(BVError::FileInvalidDesc, "BVDataBase", __LINE__, "FileNameEmpty");
  }
  // The text is complete before the new file is begun.
  const BVString text = ToText();
  BVNewFile stream(file);
  stream.WriteString(text);
  stream.Complete(true);  // stores in files are settings
  Log("WRITE: ", text, file);
}
