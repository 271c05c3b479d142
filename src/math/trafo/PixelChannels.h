// What code for pixels of 8 and of 16 bits shares: the fast path of a transform by the size of the
// samples, and what these paths take, which is where the channels of a run of interleaved pixels
// begin and how far it is to the next pixel. Pixels of few channels, and above all single colours,
// allocate nothing.
#pragma once

#include <algorithm>

#include "base/core/Array.h"
#include "math/trafo/Trafo.h"

inline void ConvertFast(BVTrafo& trafo, i32 count, const u8* const* src, u8* const* dst,
                        const i32* srcSteps, const i32* dstSteps, BVProgress* progress) {
  trafo.ConvertFast8(count, src, dst, srcSteps, dstSteps, progress);
}
inline void ConvertFast(BVTrafo& trafo, i32 count, const u16* const* src, u16* const* dst,
                        const i32* srcSteps, const i32* dstSteps, BVProgress* progress) {
  trafo.ConvertFast16(count, src, dst, srcSteps, dstSteps, progress);
}

template <class Sample>
class BVPixelChannels {
 public:
  BVPixelChannels(i32 count, i32 extra) : count_(count), step_(count + extra) {
    if (count > kInside) {
      pointersOutside_.SetSize(count);
      stepsOutside_.SetSize(count);
      pointers_ = pointersOutside_.GetBuffer();
      steps_ = stepsOutside_.GetBuffer();
    }
    std::fill(steps_, steps_ + std::max(count, 0), step_);
  }
  BVPixelChannels(const BVPixelChannels&) = delete;
  BVPixelChannels& operator=(const BVPixelChannels&) = delete;

  Sample* const* PointTo(Sample* image, i64 pixel) {
    for (i32 i = 0; i < count_; ++i) pointers_[i] = image + pixel * step_ + i;
    return pointers_;
  }
  // The same pixel of a run that the caller describes.
  Sample* const* PointTo(Sample* const* run, const i32* steps, i64 pixel) {
    for (i32 i = 0; i < count_; ++i) pointers_[i] = run[i] + pixel * steps[i];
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
