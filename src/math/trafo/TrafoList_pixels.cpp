// The fast path of a chain, made of those of its entries.
#include <algorithm>

#include "math/trafo/PixelChannels.h"
#include "math/trafo/TrafoList.h"

namespace {

// What stands between two entries stays in the cache: pixels go through the whole chain in pieces.
constexpr i32 kPieceSamples = 4096;
// Both limits hold at once: with 4 samples for each pixel a piece has 1024 pixels, with 300 it has
// 4096 / 300 = 13.
constexpr i32 kPiecePixels = 1024;

// Needs at least one entry. The first reads the caller's source and the last writes the caller's
// destination; what lies between alternates between two buffers on the stack.
template <class Sample>
void ConvertChain(const BVArray<BVPtr<BVTrafo>>& trafos, i32 count, const Sample* const* src,
                  Sample* const* dst, const i32* srcSteps, const i32* dstSteps) {
  const i32 last = trafos.GetCount() - 1, srcDim = trafos[0]->GetSrcDim();
  // Finds the widest pixel at any stage, at least 1 because it becomes a divisor. A chain 3, 5,
  // 300, 4, 2 gives 300.
  i32 dim = srcDim, pixelSize = std::max(dim, 1);
  for (const BVPtr<BVTrafo>& trafo : trafos) {
    dim = trafo->GetDstDim(dim);
    pixelSize = std::max(pixelSize, dim);
  }
  // A wider pixel would make the piece size 0, and the loop below would never advance.
  if (pixelSize > kPieceSamples) BVRaise(BVError::DimMismatch, "BVTrafoList", __LINE__);

  Sample buffers[2][kPieceSamples];
  // Every stage uses the layout of the widest pixel, so one set of steps serves them all and a
  // piece fits its buffer.
  BVPixelChannels<Sample> between[] = {{pixelSize, 0}, {pixelSize, 0}};
  BVPixelChannels<const Sample> in(srcDim, 0);
  BVPixelChannels<Sample> out(dim, 0);
  const i32 pieceSize = std::min(kPieceSamples / pixelSize, kPiecePixels);
  // Counts in 64 bits, as adding a piece near the end of a very long run could overflow 32.
  for (i64 done = 0; done < count; done += pieceSize) {
    const i32 pixels = static_cast<i32>(std::min<i64>(pieceSize, count - done));
    const Sample* const* from = in.PointTo(src, srcSteps, done);
    const i32* fromSteps = srcSteps;
    for (i32 i = 0; i < last; ++i) {
      // Entry 0 writes buffer 0, entry 1 reads it and writes buffer 1, entry 2 writes buffer 0
      // again: no entry reads the buffer that it writes.
      BVPixelChannels<Sample>& next = between[i & 1];
      Sample* const* to = next.PointTo(buffers[i & 1], 0);
      // Entries get no progress, since each sees only a piece and would report its own share as
      // that of the whole run.
      ConvertFast(*trafos[i], pixels, from, to, fromSteps, next.GetSteps(), nullptr);
      from = to;
      fromSteps = next.GetSteps();
    }
    ConvertFast(*trafos[last], pixels, from, out.PointTo(dst, dstSteps, done), fromSteps, dstSteps,
                nullptr);
  }
}

}  // namespace

bool BVTrafoList::HasFast8() const {
  for (const BVPtr<BVTrafo>& trafo : trafos_) {
    if (trafo && !trafo->HasFast8()) return false;
  }
  return true;
}

bool BVTrafoList::HasFast16() const {
  for (const BVPtr<BVTrafo>& trafo : trafos_) {
    if (trafo && !trafo->HasFast16()) return false;
  }
  return true;
}

void BVTrafoList::ConvertFast8(i32 count, const u8* const* srcChannels, u8* const* dstChannels,
                               const i32* srcSteps, const i32* dstSteps, BVProgress* progress) {
  // A single entry needs no buffers: it works on the caller's arrays directly and is the only case
  // in which progress is passed on.
  if (trafos_.GetCount() == 1) {
    GetFirst()->ConvertFast8(count, srcChannels, dstChannels, srcSteps, dstSteps, progress);
  } else if (!trafos_.IsEmpty()) {
    ConvertChain(trafos_, count, srcChannels, dstChannels, srcSteps, dstSteps);
  }
}

void BVTrafoList::ConvertFast16(i32 count, const u16* const* srcChannels, u16* const* dstChannels,
                                const i32* srcSteps, const i32* dstSteps, BVProgress* progress) {
  if (trafos_.GetCount() == 1) {
    GetFirst()->ConvertFast16(count, srcChannels, dstChannels, srcSteps, dstSteps, progress);
  } else if (!trafos_.IsEmpty()) {
    ConvertChain(trafos_, count, srcChannels, dstChannels, srcSteps, dstSteps);
  }
}
