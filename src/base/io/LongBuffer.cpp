/*
 * Holds a stream in memory until a write would end beyond kMaxMemory, then copies it into a
 * temporary file. The class hands its calls to `data_`, so replacing that one pointer redirects
 * them all.
 */
#include "base/io/LongBuffer.h"

#include "base/io/File.h"
#include "base/platform/Platform.h"

namespace {

// The file is opened first and its name removed after that. The open handle keeps the bytes
// reachable, and the system frees them when it closes.
class NamelessFile : public BVFile {
 public:
  NamelessFile() : BVFile(BVFileSpec::MakeTemporary("LONG", BVFileSpec::kBinary), kReadWrite) {
    Open(kReadWrite, false);
    platform::RemoveFile(GetFileSpec().GetSystemPath().CStr());
  }
};

}  // namespace

BVLongBuffer::BVLongBuffer() : data_(BVNew<BVBuffer>()) {}

BVLongBuffer::~BVLongBuffer() = default;

u64 BVLongBuffer::Write(const void* buffer, u64 size) {
  if (isInMemory_ && data_->Tell() + size > kMaxMemory) MoveToFile();
  return data_->Write(buffer, size);
}

// Where no file can be made, memory has to do.
void BVLongBuffer::MoveToFile() {
  // Set before the attempt, so a failed one is not repeated at each further write.
  isInMemory_ = false;
  const BVPtr<NamelessFile> file = BVNew<NamelessFile>();
  if (!file->IsOpen()) return;
  const u64 position = data_->Tell();
  // Everything is copied from the start, then the old position is set again, so the write that
  // caused the move lands where it would have in memory.
  data_->Seek(0, kFromStart);
  Copy(data_.Get(), file.Get(), 0, 1 << 16);
  file->Seek(static_cast<i64>(position), kFromStart);
  data_ = file;
}
