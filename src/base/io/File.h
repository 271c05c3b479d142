// Files as streams. A file made with a mode opens itself on first use; it closes with the object.
// Whoever writes a file closes it: only Close can report that the last bytes did not get through.
#pragma once

#include <cstdio>
#include <memory>

#include "base/io/FileSpec.h"
#include "base/io/Stream.h"

class BVFile : public BVStream {
 public:
  BV_CLASS_NAME(BVFile, BVStream)

  enum Mode : u32 {
    kClosed = 0,
    kRead = 1,
    kWrite = 2,      // made or emptied
    kReadWrite = 3,  // made when missing, else left as it is
  };

  BVFile();
  explicit BVFile(const BVFileSpec& spec, u32 mode = kClosed);
  BVFile(const BVFile&) = delete;
  BVFile& operator=(const BVFile&) = delete;
  ~BVFile() override;  // writes a failure to the log, no more

  BVString GetName() const override;
  u64 Read(void* buffer, u64 size) override;
  u64 Write(const void* buffer, u64 size) override;  // all of it, or error 17
  void Seek(i64 offset, u32 origin) override;
  u64 Tell() override;
  bool CanSeek() override { return true; }

  virtual void SetFileSpec(const BVFileSpec& spec) { spec_ = spec; }  // an open file stays open
  virtual BVFileSpec GetFileSpec() const { return spec_; }
  // Does nothing when the file is open. Without `throwOnFailure` ask IsOpen.
  virtual void Open(u32 mode, bool throwOnFailure = true);
  // Error 17 when something that was written did not reach the file. The file is closed either way.
  virtual void Close();
  virtual u64 GetLength();
  virtual bool IsOpen() const { return handle_ != nullptr; }
  virtual u32 GetMode() const { return mode_; }
  // From here to the end, or `maximum` bytes if that is not 0 and less. Error 51 above 2 GB.
  virtual BVString ReadString(u64 maximum = 0);
  virtual BVArray<u8> ReadBytes(u64 maximum = 0);
  virtual void WriteString(const BVString& text);

 protected:
  enum class Last : u8 { kNothing, kRead, kWrite };

  // Opens the file in its mode, unless that is the given one; error 12 without a handle.
  void OpenForUse(u32 exceptIn = kClosed);
  void TurnTo(Last operation);
  // Closes the handle and keeps the mode. Answers an errno.
  i32 CloseHandle();
  std::FILE* GetHandle() const { return handle_; }  // null while the file is closed
  void SetHandle(std::FILE* handle) { handle_ = handle; }

 private:
  struct Window;

  i32 CountToRead(u64 maximum);

  std::FILE* handle_ = nullptr;
  std::unique_ptr<Window> window_;  // on a file that is only read
  BVFileSpec spec_;
  u32 mode_ = kClosed;
  Last last_ = Last::kNothing;
  bool isWritten_ = false;
};

// A log file: always written at its end, and closed as often as asked, so that nothing is lost when
// the process dies. A write that fails is lost without a word.
class BVFlushFileStream : public BVFile {
 public:
  BV_CLASS_NAME(BVFlushFileStream, BVFile)

  enum Flush : u32 { kKeepOpen = 0, kCloseAfterLine = 1, kCloseAfterWrite = 2 };

  BVFlushFileStream(const BVFileSpec& spec, u32 flush) : BVFile(spec), flush_(flush) {}
  u64 Write(const void* buffer, u64 size) override;

 private:
  u32 flush_;
};

// Reads a temporary file up to a limit, and deletes it in the end unless the process-wide setting
// "KeepTempFiles" is true.
class BVTempFile : public BVFile {
 public:
  BV_CLASS_NAME(BVTempFile, BVFile)

  static constexpr u64 kNoLimit = ~u64{0};

  explicit BVTempFile(const BVFileSpec& spec, u32 mode = kRead, u64 limit = kNoLimit)
      : BVFile(spec, mode), limit_(limit) {}
  ~BVTempFile() override;

  u64 Read(void* buffer, u64 size) override;
  void Seek(i64 offset, u32 origin) override;
  void Open(u32 mode, bool throwOnFailure = true) override;
  void Close() override;

 private:
  u64 limit_;
  u64 resumeAt_ = 0;  // where to go on when the file opens again
  bool endReached_ = false;
};

// Deletes the files on its list when it goes, unless "KeepTempFiles" is true.
class BVFileRemover : public BVObject {
 public:
  ~BVFileRemover() override;
  void Add(const BVFileSpec& file) { files_.Add(file); }
  BVArray<BVFileSpec>& GetFiles() { return files_; }
  void DeleteFiles();  // now, whatever the setting says, the last one first

 private:
  BVArray<BVFileSpec> files_;
};
