#include "convert/job/PendingOutputs.h"

#include <atomic>
#include <string>

#include "base/core/Error.h"
#include "base/platform/Platform.h"
#include "base/platform/System.h"

namespace {

// Names may be 255 bytes long. Marks, numbers and extensions need their place.
constexpr size_t kMaxBaseLength = 150;

}  // namespace

PendingOutputs::PendingOutputs(ConversionJob& job) : job_(job) {
  for (i32 i = 0; i < job.outputs.GetCount(); ++i) Add(job.outputs[i]);
}

PendingOutputs::~PendingOutputs() {
  if (names_.IsEmpty()) return;
  for (const BVArray<BVFileSpec>* files : {&job_.outputs, &job_.companions}) {
    for (const BVFileSpec& file : *files) {
      if (!(GetPlace(file) == file)) platform::RemoveFile(file.GetSystemPath().CStr());
    }
  }
}

void PendingOutputs::Add(BVFileSpec& file) {
  if (!file.HasName()) return;
  platform::FileStatus status;
  const bool exists = !platform::GetStatus(file.GetSystemPath().CStr(), &status);
  if (exists && (status.isSpecial || status.isFolder)) return;
  static std::atomic<u32> made{0};
  const BVString name = file.GetName(), base = file.GetBaseName();
  // Hidden from programs that wait for files in this folder. Without an extension the dot would
  // begin one.
  const BVString pending = BVString(name == base ? "" : ".") +
                           platform::ShortenName(base.CStr(), kMaxBaseLength).c_str() +
                           BVString::Format("_part%u_%u", BVSystem::GetProcessID(), ++made);
  BVFileSpec beside = file;
  beside.SetName(pending + name.Mid(base.GetLength()));
  if (!BVSystem::CanWriteFile(beside)) return;
  if (!beside.GetFileKind()) {
    // Without an extension a document stays what it is; with an unknown one, what was there.
    BVFileSpec known;
    known.SetFileKind((name == base ? job_.input : file).DetectFileKind());
    beside.SetType(known.GetType());
  }
  names_.Add({pending, base});
  file = beside;
}

BVFileSpec PendingOutputs::GetPlace(const BVFileSpec& file) const {
  BVFileSpec place = file;
  for (const Name& name : names_) {
    if (file.GetName().Find(name.pending) == 0) {
      place.SetName(name.proper + file.GetName().Mid(name.pending.GetLength()));
    }
  }
  return place;
}

void PendingOutputs::Complete() {
  for (BVArray<BVFileSpec>* files : {&job_.outputs, &job_.companions}) {
    for (i32 i = 0; i < files->GetCount(); ++i) {
      const BVFileSpec file = files->GetAt(i), place = GetPlace(file);
      if (place == file) continue;
      if (BVSystem::FileExists(file)) {
        const std::string to = platform::ResolveLinks(place.GetSystemPath().CStr());
        const i32 error = platform::ReplaceFile(file.GetSystemPath().CStr(), to);
        if (error) BVError::ThrowSystemError(error, to.c_str());
      }
      (*files)[i] = place;
    }
  }
}
