// Where the samples of an image stand: in memory, in a file that the system pages in and out, or in
// a block that the caller owns. All three are one run of bytes at a fixed address.
#pragma once

#include "base/core/Templates.h"

class BVPixMapData : public BVObject {
 public:
  BV_CLASS_NAME(BVPixMapData, BVObject)

  // The samples begin as zeros. Beyond `memoryLimit` megabytes they stand in a temporary file; a
  // limit of -1 uses one only when memory is short.
  static BVPtr<BVPixMapData> New(u64 size, i32 memoryLimit);
  // A block that outlives the object.
  static BVPtr<BVPixMapData> NewForBlock(u8* data, u64 size);

  BVPixMapData(const BVPixMapData&) = delete;
  BVPixMapData& operator=(const BVPixMapData&) = delete;

  u8* GetBytes() const { return bytes_; }
  u64 GetSize() const { return size_; }
  // Somebody is done with that many bytes.
  virtual void Unlock(u64 size) {}

 protected:
  BVPixMapData(u8* bytes, u64 size) : bytes_(bytes), size_(size) {}

 private:
  u8* bytes_;
  u64 size_;
};

// The file has no name, so that it goes with the object or with the process, and all its room on
// the disk is taken at the beginning: a full disk is error 17 there, and none later.
class BVPixMapDataFile : public BVPixMapData {
 public:
  BV_CLASS_NAME(BVPixMapDataFile, BVPixMapData)

  explicit BVPixMapDataFile(u64 size);
  ~BVPixMapDataFile() override;

  // How many bytes may stay in this process after they were used.
  void SetCacheSize(u64 size) { cacheSize_ = size; }
  void Unlock(u64 size) override;

 private:
  u64 cacheSize_ = u64{256} << 20;
  u64 used_ = 0;
};
