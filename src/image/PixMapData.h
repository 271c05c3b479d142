// Where the samples of an image stand: in memory, in a file that the system pages in and out, or in
// a block that the caller owns. All three are one run of bytes at a fixed address.
#pragma once

#include <atomic>
#include <memory>

#include "base/core/Templates.h"

namespace platform {
struct MappedFile;
}

class BVPixMapData : public BVObject {
 public:
  BV_CLASS_NAME(BVPixMapData, BVObject)

  // The samples begin as zeros. Beyond `memoryLimit` megabytes they stand in a temporary file, and
  // also when memory is short; -1 stands for 256.
  static BVPtr<BVPixMapData> New(u64 size, i32 memoryLimit);
  // A block that outlives the object.
  static BVPtr<BVPixMapData> NewForBlock(u8* data, u64 size);

  BVPixMapData(const BVPixMapData&) = delete;
  BVPixMapData& operator=(const BVPixMapData&) = delete;

  u8* GetBytes() const { return bytes_; }
  u64 GetSize() const { return size_; }
  // To be called before something is written below `end`, and when somebody is done with so many
  // bytes.
  virtual void Reserve(u64 end) {}
  virtual void Unlock(u64 size) {}
  // Bytes that nobody reads any more, and that need take neither memory nor room on the disk.
  virtual void Forget(u64 begin, u64 end) {}

 protected:
  BVPixMapData(u8* bytes, u64 size) : bytes_(bytes), size_(size) {}

 private:
  u8* bytes_;
  u64 size_;
};

// The file has no name, so that it goes with the object or with the process. It takes room on the
// disk as the image is written. What finds none stands in memory; more than a gigabyte is error 17.
class BVPixMapDataFile : public BVPixMapData {
 public:
  BV_CLASS_NAME(BVPixMapDataFile, BVPixMapData)

  explicit BVPixMapDataFile(u64 size);
  ~BVPixMapDataFile() override;

  // How many bytes may stay in this process after they were used.
  void SetCacheSize(u64 size) { cacheSize_ = size; }
  void Reserve(u64 end) override;
  void Unlock(u64 size) override;
  void Forget(u64 begin, u64 end) override;

 private:
  explicit BVPixMapDataFile(const platform::MappedFile& file);

  const std::unique_ptr<platform::MappedFile> file_;
  u64 reserved_ = 0;
  u64 inFile_;  // what lies behind is memory
  u64 cacheSize_ = u64{256} << 20;
  std::atomic<u64> used_ = 0;
};
