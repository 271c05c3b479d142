// Whole images through the fast path of a transform.
#include <algorithm>

#include "base/core/Progress.h"
#include "math/trafo/PixelChannels.h"
#include "math/trafo/Trafo.h"

namespace {

// Rows have no gaps between them, so the image is one long run. It goes through in pieces of
// `runLength` pixels, each with a report before it; a single piece reports by itself.
template <class Sample, class Convert>
void ConvertImage(i64 pixels, i64 runLength, const Sample* src, Sample* dst, i32 srcDim, i32 dstDim,
                  i32 srcExtra, i32 dstExtra, BVProgress* progress, bool isSmall, Convert convert) {
  // `from` and `to` provide the channel pointers and steps for the fast path; the extra samples
  // only widen the distance between pixels.
  BVPixelChannels<const Sample> from(srcDim, srcExtra);
  BVPixelChannels<Sample> to(dstDim, dstExtra);
  for (i64 done = 0; done < pixels; done += runLength) {
    // Reports come before the work and stay below 1: for 100000 pixels they are 0 and 0.65535.
    if (progress && !isSmall) progress->SetProgress(static_cast<double>(done) / pixels);
    // A run is at most 2^30 pixels long, so its length fits the 32-bit count of the fast path.
    const i32 count = static_cast<i32>(std::min(runLength, pixels - done));
    convert(count, from.PointTo(src, done), to.PointTo(dst, done), from.GetSteps(), to.GetSteps(),
            isSmall ? progress : nullptr);
  }
}

constexpr i64 kLongestRun = 1 << 30;
constexpr i64 kPixelsPerReport = 65535;

}  // namespace

void BVTrafo::Convert8(i32 width, i32 height, const u8* src, u8* dst, i32 srcExtra, i32 dstExtra,
                       BVProgress* progress) {
  if (width <= 0 || height <= 0) return;
  // One narrow side is enough: 19 by 10000 goes through as a single run, with the progress handed
  // to the fast path.
  const bool isSmall = std::min(width, height) < 20;
  // The size is multiplied in 64 bits, as 65536 by 65536 would not fit 32. No source dimension is
  // given by the caller, so the result's is asked for with 0.
  ConvertImage(i64{width} * height, isSmall ? kLongestRun : kPixelsPerReport, src, dst, GetSrcDim(),
               GetDstDim(0), srcExtra, dstExtra, progress, isSmall,
               [this](auto... arguments) { ConvertFast8(arguments...); });
}

void BVTrafo::Convert16(i32 width, i32 height, const u16* src, u16* dst, i32 srcExtra, i32 dstExtra,
                        BVProgress* progress) {
  if (width <= 0 || height <= 0) return;
  // Only a single row or column counts as small here, so 19 by 10000 is split into pieces, unlike
  // with 8 bits.
  const bool isSmall = width == 1 || height == 1;
  ConvertImage(i64{width} * height, isSmall ? kLongestRun : kPixelsPerReport, src, dst, GetSrcDim(),
               GetDstDim(0), srcExtra, dstExtra, progress, isSmall,
               [this](auto... arguments) { ConvertFast16(arguments...); });
}

// Reached when a class has no 8-bit path of its own, since the call from Convert8 is virtual.
void BVTrafo::ConvertFast8(i32, const u8* const*, u8* const*, const i32*, const i32*, BVProgress*) {
  BVRaise(BVError::UndefProc, "BVTrafo", __LINE__);
}

void BVTrafo::ConvertFast16(i32, const u16* const*, u16* const*, const i32*, const i32*,
                            BVProgress*) {
  BVRaise(BVError::UndefProc, "BVTrafo", __LINE__);
}
