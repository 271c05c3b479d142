/*
 * Adds up the inks of each colour first, then sends only those above the limit through the link
 * and clamps what comes back. Apply does so for one colour in percent. The fast paths for 8 and 16
 * bits share a template that works in blocks and gets the call of the link as a lambda.
 */
#include "match/BelowLimitTrafo.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "color/space/InkLimitTrafo.h"

BVVector BelowLimitTrafo::Apply(const BVVector& in) {
  constexpr double kRounding = 0.001;
  // With a limit of 300, a sum of 300.0005 still counts as within it and comes back unchanged.
  if (in.GetSum() <= limit_ + kRounding) return in;
  return ClampInkTotal(BVUseRefTrafo::Apply(in), limit_, false, BVVector());
}

namespace {

// The two overloads let ConvertPixels choose the clamp by its sample type.
void Clamp(u8* pixel, i32 channels, u32 limit) {
  ClampInkTotal8(pixel, channels, limit);
}

void Clamp(u16* pixel, i32 channels, u32 limit) {
  ClampInkTotal16(pixel, channels, limit);
}

template <class Sample, class Convert>
void ConvertPixels(i32 channels, double percent, i32 count, const Sample* const* srcChannels,
                   Sample* const* dstChannels, const i32* srcSteps, const i32* dstSteps,
                   const Convert& convert) {
  constexpr i32 kBlock = 512;
  // Inks that make up the limit may have been rounded up.
  const u32 limit =
      static_cast<u32>(percent / 100 * std::numeric_limits<Sample>::max() + 0.5 * channels);
  // Both buffers hold interleaved pixels: channel i begins at sample i, and its next value follows
  // after as many samples as there are channels.
  BVArray<Sample> given(kBlock * channels), linked(kBlock * channels);
  BVArray<const Sample*> from;
  BVArray<Sample*> to;
  BVArray<i32> steps;
  for (i32 i = 0; i < channels; ++i) {
    from.Add(given.GetBuffer() + i);
    to.Add(linked.GetBuffer() + i);
    steps.Add(channels);
  }
  // The sum is taken in u32, as it can exceed the sample type. For 300 %, 4 channels and 8 bits
  // the limit is 765 + 2 = 767.
  const auto isAbove = [&](const Sample* pixel) {
    return std::accumulate(pixel, pixel + channels, u32{0}) > limit;
  };
  // In 64 bits, since adding a block to a count near the highest i32 would overflow.
  for (i64 first = 0; first < count; first += kBlock) {
    const i32 size = static_cast<i32>(std::min<i64>(kBlock, count - first));
    bool isAnyAbove = false;
    Sample* pixel = given.GetBuffer();
    for (i64 p = first; p < first + size; ++p, pixel += channels) {
      for (i32 i = 0; i < channels; ++i) pixel[i] = srcChannels[i][p * srcSteps[i]];
      isAnyAbove |= isAbove(pixel);
    }
    // The link gets the whole block, also pixels within the limit, whose results are dropped
    // below. When none is above, the call is saved.
    if (isAnyAbove) convert(size, from.GetData(), to.GetData(), steps.GetData());
    pixel = given.GetBuffer();
    Sample* link = linked.GetBuffer();
    for (i64 p = first; p < first + size; ++p, pixel += channels, link += channels) {
      // Without a call of the link, `linked` holds nothing of this block and must not be read.
      const bool isLinked = isAnyAbove && isAbove(pixel);
      if (isLinked) Clamp(link, channels, limit);
      for (i32 i = 0; i < channels; ++i) {
        dstChannels[i][p * dstSteps[i]] = (isLinked ? link : pixel)[i];
      }
    }
  }
}

}  // namespace

void BelowLimitTrafo::ConvertFast8(i32 count, const u8* const* srcChannels, u8* const* dstChannels,
                                   const i32* srcSteps, const i32* dstSteps, BVProgress* progress) {
  ConvertPixels(GetSrcDim(), limit_, count, srcChannels, dstChannels, srcSteps, dstSteps,
                [&](i32 size, auto src, auto dst, auto steps) {
                  ref_->ConvertFast8(size, src, dst, steps, steps, progress);
                });
}

void BelowLimitTrafo::ConvertFast16(i32 count, const u16* const* srcChannels,
                                    u16* const* dstChannels, const i32* srcSteps,
                                    const i32* dstSteps, BVProgress* progress) {
  ConvertPixels(GetSrcDim(), limit_, count, srcChannels, dstChannels, srcSteps, dstSteps,
                [&](i32 size, auto src, auto dst, auto steps) {
                  ref_->ConvertFast16(size, src, dst, steps, steps, progress);
                });
}
