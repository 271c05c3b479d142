#include "image/PixMapData.h"

#include <cstdlib>

#include "base/io/FileSpec.h"
#include "base/platform/Platform.h"

namespace {

class MemoryData : public BVPixMapData {
 public:
  MemoryData(void* bytes, u64 size) : BVPixMapData(static_cast<u8*>(bytes), size) {}
  ~MemoryData() override { std::free(GetBytes()); }
};

class BlockData : public BVPixMapData {
 public:
  BlockData(u8* bytes, u64 size) : BVPixMapData(bytes, size) {}
};

u8* MapFile(u64 size) {
  const BVFileSpec file("PIXELS", BVFileSpec::kBinary, true, true);
  void* bytes = nullptr;
  if (platform::MapNewFile(file.GetPath().CStr(), size, &bytes) != 0) {
    BVRaise(BVError::FileWriteFailed, "BVPixMapDataFile", __LINE__, "No room for a large image");
  }
  return static_cast<u8*>(bytes);
}

}  // namespace

BVPtr<BVPixMapData> BVPixMapData::New(u64 size, i32 memoryLimit) {
  if (memoryLimit < 0 || size <= static_cast<u64>(memoryLimit) << 20) {
    if (void* bytes = std::calloc(size ? size : 1, 1)) return BVNew<MemoryData>(bytes, size);
  }
  return BVNew<BVPixMapDataFile>(size);
}

BVPtr<BVPixMapData> BVPixMapData::NewForBlock(u8* data, u64 size) {
  return BVNew<BlockData>(data, size);
}

BVPixMapDataFile::BVPixMapDataFile(u64 size) : BVPixMapData(MapFile(size), size) {}

BVPixMapDataFile::~BVPixMapDataFile() {
  platform::UnmapFile(GetBytes(), GetSize());
}

void BVPixMapDataFile::Unlock(u64 size) {
  used_ += size;
  if (used_ <= cacheSize_) return;
  platform::DropPages(GetBytes(), GetSize());
  used_ = 0;
}
