// Takes runs of pixels of one format through a transform, on all cores where that allows it. The
// transform is held. One thread at a time.
#pragma once

#include <functional>

#include "math/trafo/Trafo.h"

class BVPixelConverter {
 public:
  // Samples as in BVPixMap. Without a transform they stay as they are; one that does not fit the
  // channels of the colour type is error 23.
  BVPixelConverter(BVTrafo* trafo, u32 colorType, u32 dataType);

  u32 GetDstType() const { return dstType_; }
  i32 GetSrcChannels() const { return srcChannels_; }
  i32 GetDstChannels() const { return dstChannels_; }

  // `report` gets the number of pixels that are done, on the calling thread.
  void Convert(i64 pixels, const u8* src, u8* dst,
               const std::function<void(i64)>& report = nullptr);

 private:
  void MakeClones(i64 pixels);
  void ConvertRun(BVTrafo& trafo, i32 count, const u8* src, u8* dst) const;

  BVPtr<BVTrafo> trafo_;
  u32 srcType_, dstType_, dataType_;
  i32 srcChannels_, dstChannels_;
  bool isFast_ = false;
  BVArray<BVPtr<BVTrafo>> clones_;  // one for each thread, the transform itself first
};
