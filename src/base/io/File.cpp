/*
 * Reads and writes files through a stdio handle, except that regular files opened only for reading
 * go through a window with its own position. Operations open the file on first use with the mode
 * given at construction, and CloseHandle is the one place where a handle ends. Failures become
 * errors with path and errno. The temporary file builds on this: it closes its handle at a set
 * limit, remembers the place and resumes there. The log stream opens and closes by itself and
 * swallows failures.
 */
#include "base/io/File.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <sys/stat.h>
#include <unistd.h>

#include "base/core/Debug.h"
#include "base/platform/Platform.h"
#include "base/platform/System.h"
#include "base/settings/GlobalSettings.h"

namespace {

[[noreturn]] void Raise(i32 code, i32 line, const char* text = nullptr) {
  BVRaise(code, "BVFile", line, text);
}

bool KeepsTempFiles() {
  return BVGlobalSettings::GetBool("KeepTempFiles");
}

void DeleteIfThere(const BVFileSpec& file) {
  try {
    if (BVSystem::FileExists(file)) BVSystem::DeleteFile(file);
  } catch (const BVError&) {  // logged when it was raised; there is nobody to tell
  }
}

}  // namespace

// A part of the file, and where the next byte is read. Whoever reads here and there asks the system
// only for what lies outside; stdio would do so after each positioning.
struct BVFile::Window {
  // A small file gets at least one byte more than its length: 10000 bytes make (2 + 1) * 4096 =
  // 12288. Thus one read can take it whole.
  explicit Window(u64 length)
      : room_(length < kSmall ? (length / kPage + 1) * kPage : kUsual), bytes_(new u8[room_]) {}

  // Answers an errno, and in `done` how many bytes came.
  i32 Read(int file, u8* buffer, u64 count, u64& done);

  u64 position = 0;

 private:
  // Small files are held whole.
  static constexpr u64 kSmall = 60000, kUsual = 1 << 14, kPage = 1 << 12;

  // The subtraction is unsigned, so a position before the window wraps to a huge number and counts
  // as outside. With a start of 8192, a size of 16384 and position 10000, 14576 bytes are held.
  u64 CountHeld() const { return position - start_ < size_ ? start_ + size_ - position : 0; }

  const u64 room_;
  const std::unique_ptr<u8[]> bytes_;
  u64 start_ = 0, size_ = 0;
};

// Each round copies what the window holds, reads a large rest directly, or refills the window and
// tries again. Bytes that came before a failure stay counted in `done`.
i32 BVFile::Window::Read(int file, u8* buffer, u64 count, u64& done) {
  const auto readAt = [file](u64 place, u8* to, u64 size) {
    ssize_t came;
    // pread leaves the handle's own position alone; a call interrupted by a signal is repeated.
    do came = pread(file, to, size, static_cast<off_t>(place));
    while (came < 0 && errno == EINTR);
    return came;
  };
  while (done < count) {
    const u64 left = count - done;
    u64 came = std::min(left, CountHeld());
    if (came > 0) {
      std::memcpy(buffer + done, bytes_.get() + (position - start_), came);
    } else if (left >= room_) {  // straight to its place
      const ssize_t read = readAt(position, buffer + done, left);
      if (read < 0) return errno;
      came = static_cast<u64>(read);
    } else {
      // Refills begin at a page: with 16384 bytes of room, position 20000 loads from 16384. Near
      // the beginning the window starts at 0, which suits reading backwards.
      start_ = position < room_ ? 0 : position / kPage * kPage;
      // If the read fails, the window must not pass off old bytes as those of the new place.
      size_ = 0;
      const ssize_t read = readAt(start_, bytes_.get(), room_);
      if (read < 0) return errno;
      size_ = static_cast<u64>(read);
      if (CountHeld() > 0) continue;
    }
    if (came == 0) break;  // the end of the file
    done += came;
    position += came;
  }
  return 0;
}

BVFile::BVFile() = default;

BVFile::BVFile(const BVFileSpec& spec, u32 mode) : spec_(spec), mode_(mode) {}

// A destructor cannot raise, so lost data is only logged; call Close to learn of it.
BVFile::~BVFile() {
  if (const i32 error = CloseHandle()) {
    BVDebug::Printf(BVDebug::kError, "Closing lost data (errno=%d): %s", error,
                    spec_.GetPath().CStr());
  }
}

BVString BVFile::GetName() const {
  return "BVFile\t" + spec_.GetPath();
}

void BVFile::Open(u32 mode, bool throwOnFailure) {
  // An open file stays as it is, even if another mode is asked for.
  if (handle_) return;
  const BVString path = spec_.GetSystemPath();
  if (path.IsEmpty()) {
    if (throwOnFailure) Raise(BVError::FileInvalidDesc, __LINE__, "FileNameEmpty");
    return;
  }
  if (mode >= kRead && mode <= kReadWrite) {
    const auto way = static_cast<platform::OpenMode>(mode - kRead);
    const i32 error = platform::OpenFile(path.CStr(), way, &handle_);
    if (error && throwOnFailure) {
      const char* const purpose = mode == kRead ? "reading" : "writing";
      Raise(BVError::FileNotOpen, __LINE__,
            (BVString::Format("FileNotOpen (for %s, errno=%d): ", purpose, error) +
             spec_.GetPath() + platform::ExplainError(error).c_str())
                .CStr());
    }
  }
  // Kept also after a quiet failure, so that the next operation tries to open again.
  mode_ = mode;
  last_ = Last::kNothing;
  struct stat status;
  if (mode != kRead || !handle_ || fstat(fileno(handle_), &status) != 0) return;
  // Pipes and devices have no places to go to.
  if (S_ISREG(status.st_mode)) window_ = std::make_unique<Window>(static_cast<u64>(status.st_size));
}

void BVFile::Close() {
  const i32 error = CloseHandle();
  mode_ = kClosed;
  if (!error) return;
  Raise(BVError::FileWriteFailed, __LINE__,
        (BVString::Format("FileWriteFailed (at the end, errno=%d): ", error) + spec_.GetPath() +
         platform::ExplainError(error).c_str())
            .CStr());
}

i32 BVFile::CloseHandle() {
  window_ = nullptr;
  if (!handle_) return 0;
  // An error that a write met stays with the handle; closing alone would not report it.
  const bool wasLost = isWritten_ && std::ferror(handle_) != 0;
  // Cleared so that an old errno is not blamed on the closing.
  errno = 0;
  const bool isClosed = std::fclose(handle_) == 0;
  // Only a written file can lose data. If an earlier write failed but closing set no errno, EIO
  // stands in.
  const i32 error = !isWritten_ || (isClosed && !wasLost) ? 0 : errno ? errno : EIO;
  handle_ = nullptr;
  isWritten_ = false;
  return error;
}

// Opens late, with the remembered mode. A mode equal to `exceptIn` is refused with an error, and
// so is any use after Close, which leaves kClosed. CloseHandle alone keeps the mode, so the file
// can open again.
void BVFile::OpenForUse(u32 exceptIn) {
  if (!handle_ && mode_ != kClosed && mode_ != exceptIn) Open(mode_);
  if (!handle_) Raise(BVError::FileNotOpen, __LINE__);
}

// Between reading and writing the file must be positioned anew, or the bytes end up elsewhere.
void BVFile::TurnTo(Last operation) {
  // The seek moves nothing; it only meets stdio's rule for changing direction.
  if (last_ != operation && last_ != Last::kNothing) fseeko(handle_, 0, SEEK_CUR);
  last_ = operation;
}

u64 BVFile::Read(void* buffer, u64 size) {
  if (!buffer) Raise(BVError::ArgErr, __LINE__);
  OpenForUse(kWrite);  // opening would empty the file
  i32 error = 0;
  u64 done = 0;
  if (window_) {
    error = window_->Read(fileno(handle_), static_cast<u8*>(buffer), size, done);
  } else {
    TurnTo(Last::kRead);
    done = fread_unlocked(buffer, 1, size, handle_);
    if (done < size && ferror_unlocked(handle_)) {
      error = errno;
      // Left standing, the mark would look like a lost write when the handle closes.
      clearerr_unlocked(handle_);
    }
  }
  if (error) {
    Raise(BVError::FileReadFailed, __LINE__,
          (BVString::Format("FileReadFailed (errno=%d): ", error) + spec_.GetPath() +
           platform::ExplainError(error).c_str())
              .CStr());
  }
  return done;
}

u64 BVFile::Write(const void* buffer, u64 size) {
  if (!buffer) Raise(BVError::ArgErr, __LINE__);
  OpenForUse(kRead);
  TurnTo(Last::kWrite);
  // Set before writing, so that a failed attempt also counts when closing.
  isWritten_ = true;
  const u64 done = fwrite_unlocked(buffer, 1, size, handle_);
  if (done < size) {
    const i32 error = errno;
    const BVString place =
        BVString::Format("FileWriteFailed (%lld/%lld, errno=%d): ", static_cast<long long>(done),
                         static_cast<long long>(size), error);
    Raise(BVError::FileWriteFailed, __LINE__,
          (place + spec_.GetPath() + platform::ExplainError(error).c_str()).CStr());
  }
  return done;
}

void BVFile::Seek(i64 offset, u32 origin) {
  OpenForUse();
  if (origin > kFromHere) Raise(BVError::ArgErr, __LINE__);
  // Offsets from the end count backwards: 10 in a file of 100 bytes is place 90, which is then
  // sought from the start.
  if (origin == kFromEnd) offset = static_cast<i64>(GetLength()) - offset;
  if (window_) {
    if (origin == kFromHere) offset += static_cast<i64>(window_->position);
    if (offset < 0) Raise(BVError::FileSeekFailed, __LINE__);
    // A place behind the end is allowed; reading there gives 0 bytes.
    window_->position = static_cast<u64>(offset);
    return;
  }
  if (fseeko(handle_, offset, origin == kFromHere ? SEEK_CUR : SEEK_SET) != 0) {
    Raise(BVError::FileSeekFailed, __LINE__);
  }
  last_ = Last::kNothing;
}

u64 BVFile::Tell() {
  OpenForUse();
  if (window_) return window_->position;
  const i64 position = ftello(handle_);
  if (position < 0) Raise(BVError::FilePosFailed, __LINE__);
  return static_cast<u64>(position);
}

u64 BVFile::GetLength() {
  OpenForUse();
  struct stat status;
  // Bytes still in stdio's buffer are unknown to fstat, so they are flushed first. Pipes and
  // devices have no length and raise the error.
  if ((last_ == Last::kWrite && std::fflush(handle_) != 0) ||
      fstat(fileno(handle_), &status) != 0 || !S_ISREG(status.st_mode)) {
    Raise(BVError::FileLengthFailed, __LINE__);
  }
  return static_cast<u64>(status.st_size);
}

// A maximum of 0 means all that is left. The result must fit an i32, as the sizes of strings and
// arrays do.
i32 BVFile::CountToRead(u64 maximum) {
  const u64 length = GetLength(), position = Tell();
  u64 count = position < length ? length - position : 0;
  if (maximum != 0 && maximum < count) count = maximum;
  if (count > INT32_MAX) Raise(BVError::OutOfRange, __LINE__);
  return static_cast<i32>(count);
}

BVString BVFile::ReadString(u64 maximum) {
  BVString text;
  if (const i32 count = CountToRead(maximum)) {
    const u64 done = Read(text.NewText(count), static_cast<u64>(count));
    // The file may have become shorter since it was measured.
    if (done < static_cast<u64>(count)) text.SetLength(static_cast<i32>(done));
  }
  return text;
}

BVArray<u8> BVFile::ReadBytes(u64 maximum) {
  BVArray<u8> bytes;
  if (const i32 count = CountToRead(maximum)) {
    bytes.SetSizeUninitialized(count);
    bytes.SetSize(static_cast<i32>(Read(bytes.GetBuffer(), static_cast<u64>(count))));
  }
  return bytes;
}

void BVFile::WriteString(const BVString& text) {
  Write(text.CStr(), static_cast<u64>(text.GetLength()));
}

// This goes around BVFile's own functions: a log that cannot be written must not raise errors,
// which would be logged and hide the last error that mattered.
u64 BVFlushFileStream::Write(const void* buffer, u64 size) {
  if (!buffer || size == 0) return size;
  if (!IsOpen()) {
    std::FILE* handle = nullptr;
    const BVString path = GetFileSpec().GetSystemPath();
    if (platform::OpenFile(path.CStr(), platform::OpenMode::kAppend, &handle) != 0) return size;
    SetHandle(handle);
  }
  const bool isDone = std::fwrite(buffer, 1, size, GetHandle()) == size;
  const bool isLineEnd = static_cast<const char*>(buffer)[size - 1] == '\n';
  // After a failure the handle is dropped too, so the next write starts with a fresh one,
  // appending.
  if (!isDone || flush_ == kCloseAfterWrite || (flush_ == kCloseAfterLine && isLineEnd)) {
    CloseHandle();
  }
  return size;
}

BVTempFile::~BVTempFile() {
  // Closed before the file is deleted, and before the base destructor, which then finds no handle.
  CloseHandle();
  if (!KeepsTempFiles()) DeleteIfThere(GetFileSpec());
}

void BVTempFile::Open(u32 mode, bool throwOnFailure) {
  const bool wasOpen = IsOpen();
  endReached_ = false;
  BVFile::Open(mode, throwOnFailure);
  // Continues where the handle was closed at the limit.
  if (!wasOpen && IsOpen() && resumeAt_ != 0) {
    BVFile::Seek(static_cast<i64>(resumeAt_), kFromStart);
  }
}

void BVTempFile::Close() {
  resumeAt_ = 0;
  endReached_ = false;
  BVFile::Close();
}

// With a limit of 100 and position 90, a request for 50 gives 10 bytes and closes the handle.
// Later reads give 0 until a Seek or Open clears the mark.
u64 BVTempFile::Read(void* buffer, u64 size) {
  if (endReached_) return 0;
  if (limit_ == kNoLimit) return BVFile::Read(buffer, size);
  const u64 position = Tell();
  const u64 left = position < limit_ ? limit_ - position : 0;
  const u64 done = BVFile::Read(buffer, size < left ? size : left);
  if (position + done >= limit_) {
    endReached_ = true;
    resumeAt_ = position + done;
    CloseHandle();
  }
  return done;
}

void BVTempFile::Seek(i64 offset, u32 origin) {
  // The limit takes the place of the file's end.
  if (limit_ != kNoLimit && origin == kFromEnd) {
    offset = static_cast<i64>(limit_) - offset;
    origin = kFromStart;
  }
  // Rewinding a closed file needs no handle; the next use opens it at the start.
  if (!IsOpen() && origin == kFromStart && offset == 0) {
    resumeAt_ = 0;
    endReached_ = limit_ == 0;
    return;
  }
  BVFile::Seek(offset, origin);  // opens the file where it was left, which clears endReached_
}

BVFileRemover::~BVFileRemover() {
  if (!KeepsTempFiles()) DeleteFiles();
}

void BVFileRemover::DeleteFiles() {
  // The last one added goes first, and a file that cannot be deleted does not stop the others.
  for (i32 i = files_.GetCount() - 1; i >= 0; --i) DeleteIfThere(files_.GetAt(i));
  files_.RemoveAll();
}
