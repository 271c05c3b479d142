// Whole images through the fast path of a transform.
#include <algorithm>

#include "base/core/Progress.h"
#include "math/trafo/Trafo.h"

namespace {

// Where the channels of a run begin, and how far it is to the next pixel. Images of few channels,
// and above all single colours, allocate nothing.
template <class Sample>
class Channels {
 public:
  Channels(i32 count, i32 extra) : count_(count), step_(count + extra) {
    if (count > kInside) {
      pointersOutside_.SetSize(count);
      stepsOutside_.SetSize(count);
      pointers_ = pointersOutside_.GetBuffer();
      steps_ = stepsOutside_.GetBuffer();
    }
    std::fill(steps_, steps_ + std::max(count, 0), step_);
  }
  Channels(const Channels&) = delete;
  Channels& operator=(const Channels&) = delete;

  Sample* const* PointTo(Sample* image, i64 pixel) {
    for (i32 i = 0; i < count_; ++i) pointers_[i] = image + pixel * step_ + i;
    return pointers_;
  }
  const i32* GetSteps() const { return steps_; }

 private:
  static constexpr i32 kInside = 16;

  i32 count_, step_;
  Sample* inside_[kInside];
  i32 stepsInside_[kInside];
  BVArray<Sample*> pointersOutside_;
  BVArray<i32> stepsOutside_;
  Sample** pointers_ = inside_;
  i32* steps_ = stepsInside_;
};

// Rows have no gaps between them, so the image is one long run. It goes through in pieces of
// `runLength` pixels, each with a report before it; a single piece reports by itself.
template <class Sample, class Convert>
void ConvertImage(i64 pixels, i64 runLength, const Sample* src, Sample* dst, i32 srcDim, i32 dstDim,
                  i32 srcExtra, i32 dstExtra, BVProgress* progress, bool isSmall, Convert convert) {
  Channels<const Sample> from(srcDim, srcExtra);
  Channels<Sample> to(dstDim, dstExtra);
  for (i64 done = 0; done < pixels; done += runLength) {
    if (progress && !isSmall) progress->SetProgress(static_cast<double>(done) / pixels);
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
  const bool isSmall = std::min(width, height) < 20;
  ConvertImage(i64{width} * height, isSmall ? kLongestRun : kPixelsPerReport, src, dst, GetSrcDim(),
               GetDstDim(0), srcExtra, dstExtra, progress, isSmall,
               [this](auto... arguments) { ConvertFast8(arguments...); });
}

void BVTrafo::Convert16(i32 width, i32 height, const u16* src, u16* dst, i32 srcExtra, i32 dstExtra,
                        BVProgress* progress) {
  if (width <= 0 || height <= 0) return;
  const bool isSmall = width == 1 || height == 1;
  ConvertImage(i64{width} * height, isSmall ? kLongestRun : kPixelsPerReport, src, dst, GetSrcDim(),
               GetDstDim(0), srcExtra, dstExtra, progress, isSmall,
               [this](auto... arguments) { ConvertFast16(arguments...); });
}

void BVTrafo::ConvertFast8(i32, const u8* const*, u8* const*, const i32*, const i32*, BVProgress*) {
  BVRaise(BVError::UndefProc, "BVTrafo", __LINE__);
}

void BVTrafo::ConvertFast16(i32, const u16* const*, u16* const*, const i32*, const i32*,
                            BVProgress*) {
  BVRaise(BVError::UndefProc, "BVTrafo", __LINE__);
}
