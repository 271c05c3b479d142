// The samples of an image as a stream, row after row. Any image that can be read works, also one
// that is open for streaming; such a one only goes forward.
#pragma once

#include "base/io/Stream.h"
#include "image/PixMap.h"

class BVPixMapStream : public BVStreamImplemented {
 public:
  explicit BVPixMapStream(const BVPtr<BVPixMap>& image) : image_(image) {}

  u64 Read(void* buffer, u64 size) override;
  void Seek(i64 offset, u32 origin) override;
  u64 Tell() override { return position_; }
  bool CanSeek() override { return image_->HasPixels(); }

 private:
  BVPtr<BVPixMap> image_;
  u64 position_ = 0;
};
