/*
 * Carries colours from one ink space to another by copying channels, without calculating any
 * colour. The constructor looks up the name of each destination channel in the source once, and
 * the conversions of single colours, matrices and 8 or 16 bit pixels then only follow that table.
 * Several destination channels may read one source channel, and source channels that no name asks
 * for are dropped.
 */
#include "color/space/ChangeInkColorSpaceTrafo.h"

#include <algorithm>
#include <limits>

BVChangeInkColorSpaceTrafo::BVChangeInkColorSpaceTrafo(const BVInkColorSpace& src,
                                                       const BVInkColorSpace& dst,
                                                       BVSameNames sameNames)
    : src_(src), dst_(dst), map_(dst.GetChannelCount()), isLight_(dst.GetChannelCount()) {
  for (i32 i = 0; i < dst.GetChannelCount(); ++i) {
    const BVString name = dst.GetChannelName(i);
    // With cyan, magenta, yellow and black as source and black and orange as destination, the map
    // becomes 3, -1. The choice of first or last matters only where the source repeats a name.
    map_[i] =
        sameNames == BVSameNames::kTakeLast ? src.FindLastChannel(name) : src.FindChannel(name);
    isLight_[i] = BVInkColorSpace::IsRGBChannelName(name);
  }
}

BVVector BVChangeInkColorSpaceTrafo::Apply(const BVVector& in) {
  const i32 *map = map_.GetData(), dim = map_.GetCount();
  BVVector out(dim, dst_.GetColorType());
  for (i32 i = 0; i < dim; ++i) {
    out[i] = map[i] >= 0 ? in.Get(map[i]) : isLight_.GetData()[i] ? 255.0 : 0.0;
  }
  return out;
}

BVMatrix BVChangeInkColorSpaceTrafo::ApplyColumns(const BVMatrix& in) {
  const i32 *map = map_.GetData(), dim = map_.GetCount(), count = in.GetCols();
  BVMatrix out(dim, count, dst_.GetColorType());
  // Without columns there is no element for the check of the channel number below to read.
  if (out.IsEmpty()) return out;
  double* row = out.GetBuffer();
  for (i32 i = 0; i < dim; ++i, row += count) {
    if (map[i] >= 0) {
      in.Get(map[i], 0);  // error 7 when the colours have fewer channels
      // The matrix lies row by row, one row per channel, so a whole channel is copied at once. The
      // offset is 64 bit, as channel times columns may exceed 32.
      std::copy_n(in.GetData() + i64{map[i]} * count, count, row);
    } else {
      std::fill_n(row, count, isLight_.GetData()[i] ? 255.0 : 0.0);
    }
  }
  return out;
}

template <class Sample>
void BVChangeInkColorSpaceTrafo::ConvertPixels(i32 count, const Sample* const* srcChannels,
                                               Sample* const* dstChannels, const i32* srcSteps,
                                               const i32* dstSteps) const {
  // Up to this many channels are kept on the stack; only beyond it is memory allocated for the
  // call.
  constexpr i32 kInside = 36;
  const i32 *map = map_.GetData(), dim = map_.GetCount();
  // A missing channel is read from a constant, so that the loop over pixels decides nothing.
  static constexpr Sample kNoInk = 0, kFullLight = std::numeric_limits<Sample>::max();
  struct Channel {
    const Sample* src;
    Sample* dst;
    i64 srcStep, dstStep;
    Sample value;
  };
  Channel inside[kInside];
  BVArray<Channel> outside;
  Channel* channels = inside;
  if (dim > kInside) {
    outside.SetSize(dim);
    channels = outside.GetBuffer();
  }
  for (i32 i = 0; i < dim; ++i) {
    const bool isThere = map[i] >= 0;
    // The map is tested first, as -1 must not index the source pointers. Full light is the largest
    // sample, 255 or 65535, while Apply uses 255 for it.
    channels[i].src = isThere ? srcChannels[map[i]] : isLight_.GetData()[i] ? &kFullLight : &kNoInk;
    // A step of 0 keeps the pointer on the constant for every pixel.
    channels[i].srcStep = isThere ? srcSteps[map[i]] : 0;
    channels[i].dst = dstChannels[i];
    channels[i].dstStep = dstSteps[i];
  }
  Channel* const end = channels + dim;
  for (i32 pixel = 0; pixel < count; ++pixel) {
    // All are read before one is written: both sides may be one buffer.
    for (Channel* c = channels; c < end; ++c) {
      c->value = *c->src;
      c->src += c->srcStep;
    }
    for (Channel* c = channels; c < end; ++c) {
      *c->dst = c->value;
      c->dst += c->dstStep;
    }
  }
}

void BVChangeInkColorSpaceTrafo::ConvertFast8(i32 count, const u8* const* srcChannels,
                                              u8* const* dstChannels, const i32* srcSteps,
                                              const i32* dstSteps, BVProgress* progress) {
  ConvertPixels(count, srcChannels, dstChannels, srcSteps, dstSteps);
}

void BVChangeInkColorSpaceTrafo::ConvertFast16(i32 count, const u16* const* srcChannels,
                                               u16* const* dstChannels, const i32* srcSteps,
                                               const i32* dstSteps, BVProgress* progress) {
  ConvertPixels(count, srcChannels, dstChannels, srcSteps, dstSteps);
}
