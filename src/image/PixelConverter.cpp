/*
 * Takes a run of closely packed pixels through a transform, or copies it when there is none. The
 * constructor settles the channel counts, the type of the result and whether the transform has a
 * fast way for the sample size, and Convert picks its path from these. The fast path spreads
 * pieces over threads, each worker with its own clone; the other one makes matrices of colours on
 * the calling thread.
 */
#include "image/PixelConverter.h"

#include <algorithm>
#include <cstring>

#include "base/platform/Parallel.h"
#include "color/space/Colors.h"
#include "image/PixMap.h"
#include "image/PixMapColors.h"

namespace {

constexpr i32 kRunLength = 1 << 14;  // pixels that one thread takes at a time

}  // namespace

BVPixelConverter::BVPixelConverter(BVTrafo* trafo, u32 colorType, u32 dataType)
    : trafo_(trafo, false), srcType_(colorType), dstType_(colorType), dataType_(dataType) {
  srcChannels_ = dstChannels_ = BVColors::GetChannelCount(colorType);
  if (!trafo) return;
  dstChannels_ = trafo->GetDstDim(srcChannels_);
  if (const u32 type = trafo->GetDstType(srcType_)) dstType_ = type;
  // A source dimension of 0 passes with any number of channels.
  if (BVColors::GetChannelCount(dstType_) != dstChannels_ ||
      (trafo->GetSrcDim() && trafo->GetSrcDim() != srcChannels_)) {
    BVRaise(BVError::DimMismatch, "BVPixMap", __LINE__,
            "The transform does not fit the channels of the image");
  }
  isFast_ = dataType_ == BVPixMap::k8Bits ? trafo->HasFast8() : trafo->HasFast16();
}

// As many as have something to do.
void BVPixelConverter::MakeClones(i64 pixels) {
  if (clones_.IsEmpty()) clones_.Add(trafo_);
  // Rounded up: 16385 pixels are two pieces.
  const i64 pieces = (pixels + kRunLength - 1) / kRunLength;
  const i32 count = static_cast<i32>(std::min<i64>(pieces, GetWorkerCount()));
  // The list outlives the call, so a later call adds just what is lacking. Where the transform
  // gives no clone the list stays short, and Convert hands its length to ParallelFor as the number
  // of workers.
  while (clones_.GetCount() < count) {
    const BVPtr<BVTrafo> clone = trafo_->CloneForThread();
    if (!clone) return;
    clones_.Add(clone);
  }
}

void BVPixelConverter::Convert(i64 pixels, const u8* src, u8* dst,
                               const std::function<void(i64)>& report) {
  if (pixels <= 0) return;  // also without buffers
  const i64 srcSize = i64{srcChannels_} * dataType_, dstSize = i64{dstChannels_} * dataType_;
  const auto tell = [&report](i64 done) {
    if (report) report(done);
  };
  if (!trafo_) {
    constexpr i64 kCopied = 1 << 20;
    for (i64 done = 0; done < pixels; done += kCopied) {
      tell(done);
      // srcSize serves both sides, since without a transform the constructor leaves the two
      // channel counts equal.
      std::memcpy(dst + done * srcSize, src + done * srcSize,
                  static_cast<u64>(std::min(kCopied, pixels - done) * srcSize));
    }
  } else if (isFast_) {
    MakeClones(pixels);
    ParallelFor(
        pixels, kRunLength, clones_.GetCount(),
        [&](i64 first, i64 end, i32 worker) {
          ConvertRun(*clones_.GetAt(worker), static_cast<i32>(end - first), src + first * srcSize,
                     dst + first * dstSize);
        },
        tell);
  } else {
    // Steps of 65536 pixels bound the size of the matrices, however large the image is.
    for (i64 done = 0; done < pixels; done += 4 * kRunLength) {
      tell(done);
      const i32 count = static_cast<i32>(std::min<i64>(4 * kRunLength, pixels - done));
      const BVMatrix colors = PixelsToColors(src + done * srcSize, count, srcType_, dataType_);
      ColorsToPixels(trafo_->ApplyMatrix(colors), dstType_, dataType_, dst + done * dstSize);
    }
  }
}

void BVPixelConverter::ConvertRun(BVTrafo& trafo, i32 count, const u8* src, u8* dst) const {
  if (dataType_ == BVPixMap::k8Bits) {
    trafo.Convert8(count, 1, src, dst, 0, 0);
  } else {
    trafo.Convert16(count, 1, reinterpret_cast<const u16*>(src), reinterpret_cast<u16*>(dst), 0, 0);
  }
}
