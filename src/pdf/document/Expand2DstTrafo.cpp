/*
 * Lets an inner transform work on pixels that have more, fewer or otherwise ordered channels than
 * it expects. The constructor matches channels by name and notes where each input comes from,
 * which outputs are kept and which source channels pass through. The result holds the kept outputs
 * first and the passing channels after them. Apply does this for one colour by copying values,
 * while ConvertFast8 and ConvertFast16 share ConvertPixels, which gives the inner transform
 * pointers and steps into the caller's own memory.
 */
#include "pdf/document/Expand2DstTrafo.h"

#include <limits>

#include "color/space/Colors.h"
#include "math/trafo/CloneScope.h"

namespace {

// The first channel of that name that no other input has taken, or the first one at all.
i32 TakeChannel(BVInkColorSpace& left, const BVInkColorSpace& all, const BVString& name) {
  const i32 channel = left.FindChannel(name);
  if (channel < 0) return all.FindChannel(name);
  // Blanking the name marks the channel as taken. If two inputs and two source channels are called
  // Black, they pair up in order; a third input of that name gets the first channel again.
  left.SetChannelName(channel, BVString());
  return channel;
}

}  // namespace

Expand2DstTrafo::Expand2DstTrafo(const BVInkColorSpace& input, const BVInkColorSpace& passing,
                                 const BVInkColorSpace& kept, const BVInkColorSpace& innerInput,
                                 const BVInkColorSpace& innerOutput, BVPtr<BVTrafo> inner)
    : inner_(static_cast<BVPtr<BVTrafo>&&>(inner)), srcType_(input.GetColorType()) {
  BVInkColorSpace left = input;
  const BVInkColorSpace rgb = BVInkColorSpace::MakeRGB();
  for (const BVString& name : innerInput.GetChannelNames()) {
    inputs_.Add({TakeChannel(left, input, name), rgb.HasChannel(name)});
  }
  i32 keptCount = 0;
  for (const BVString& name : innerOutput.GetChannelNames()) {
    isKept_.Add(kept.HasChannel(name));
    keptCount += isKept_.Last();
  }
  // Passing channels keep the order of the source, whatever their order in the list of names.
  for (i32 i = 0; i < input.GetChannelCount(); ++i) {
    if (passing.HasChannel(input.GetChannelName(i))) passing_.Add(i);
  }
  dstType_ = BVColors::GetNCLRColorType(keptCount + passing_.GetCount());
  // With passing channels the result stays a general N-channel type. RGB or CMYK is chosen only if
  // the kept names are just those of that space and the inner transform delivers them in full.
  if (!passing_.IsEmpty()) return;
  const i32 keptChannels = kept.GetChannelCount();
  if (keptCount == 3 && keptChannels == 3 && kept.IsRGBBased(true)) dstType_ = kColorRGB;
  if (keptCount == 4 && keptChannels == 4 && kept.IsCMYKBased(true)) dstType_ = kColorCMYK;
}

i32 Expand2DstTrafo::GetSrcDim() const {
  return BVColors::GetChannelCount(srcType_);
}

i32 Expand2DstTrafo::GetDstDim(i32) const {
  return BVColors::GetChannelCount(dstType_);
}

BVVector Expand2DstTrafo::Apply(const BVVector& in) {
  // Without an inner transform the colour comes back unchanged, passing or not.
  if (!inner_) return in;
  const i32 inputCount = inputs_.GetCount();
  BVVector innerIn(inputCount, BVColors::GetNCLRColorType(inputCount));
  for (i32 i = 0; i < inputCount; ++i) {
    const Input& input = inputs_.GetAt(i);
    innerIn[i] = input.channel >= 0 ? in.Get(input.channel) : input.isRGB ? 255 : 0;
  }
  const BVVector converted = inner_->Apply(innerIn);

  BVVector out(GetDstDim(0), dstType_);
  i32 count = 0;
  for (i32 i = 0; i < converted.GetDim(); ++i) {
    if (isKept_.GetAt(i)) out[count++] = converted.Get(i);
  }
  // The type of the inner result fits only if no output was dropped and no channel added.
  const bool isConverted = passing_.IsEmpty() && count == converted.GetDim();
  for (const i32 channel : passing_) out[count++] = in.Get(channel);
  if (isConverted && out.GetDim() == count) out.SetType(converted.GetType());
  return out;
}

u32 Expand2DstTrafo::GetParam(u32 index) {
  // Whether threads may share this object depends on the inner transform. Its answer is stored
  // here, unless it has none.
  if (index == kSharedByThreads && inner_) {
    const u32 value = inner_->GetParam(index);
    if (value != kNotSet) SetParam(index, value);
  }
  return BVTrafo::GetParam(index);
}

// The inner transform reads and writes the channels where they are.
template <class Sample, class Convert>
void Expand2DstTrafo::ConvertPixels(i32 count, const Sample* const* srcChannels,
                                    Sample* const* dstChannels, const i32* srcSteps,
                                    const i32* dstSteps, const Convert& convert) {
  const i32 inputCount = inputs_.GetCount(), outputCount = isKept_.GetCount();
  // The tables were built from names, so their sizes must match the inner transform before it gets
  // the pointers; otherwise it would read or write beyond them.
  if (inner_->GetSrcDim() != inputCount || inner_->GetDstDim(inputCount) != outputCount) {
    BVRaise(BVError::DimMismatch, ClassName(), __LINE__);
  }
  // Has to precede the reading of the first samples below, which don't exist for an empty row.
  if (count < 1) return;
  // A missing channel points to one of these with a step of 0, so the same sample is read for each
  // pixel. Full light is 255 for 8 bits and 65535 for 16.
  static constexpr Sample kNoInk = 0, kFullLight = std::numeric_limits<Sample>::max();
  BVArray<const Sample*> src;
  BVArray<Sample*> dst;
  BVArray<i32> fromSteps, toSteps;
  for (const Input& input : inputs_) {
    const bool isThere = input.channel >= 0;
    src.Add(isThere ? srcChannels[input.channel] : input.isRGB ? &kFullLight : &kNoInk);
    fromSteps.Add(isThere ? srcSteps[input.channel] : 0);
  }
  BVArray<Sample> dropped;
  i32 next = 0;
  for (const u8 isKept : isKept_) {
    // The dropped outputs share one row of scratch samples, since nobody reads them. It is sized
    // once, so pointers to it that were handed out before stay valid.
    if (!isKept && dropped.IsEmpty()) dropped.SetSizeUninitialized(count);
    dst.Add(isKept ? dstChannels[next] : dropped.GetBuffer());
    toSteps.Add(isKept ? dstSteps[next++] : 1);
  }
  // A single pixel may be converted in place: then the first samples are gone afterwards.
  BVArray<Sample> first;
  for (const i32 channel : passing_) first.Add(*srcChannels[channel]);

  convert(src.GetData(), dst.GetData(), fromSteps.GetData(), toSteps.GetData());

  // Here next stands behind the kept channels, where the passing ones begin.
  for (i32 i = 0; i < passing_.GetCount(); ++i, ++next) {
    const i32 channel = passing_.GetAt(i);
    const Sample* from = srcChannels[channel];
    Sample* to = dstChannels[next];
    const i64 fromStep = srcSteps[channel], toStep = dstSteps[next];
    *to = first.GetAt(i);
    // Starts at 1, as the first sample was saved before the conversion. The others are read from
    // the source only now, so with several pixels the output must not overlie the passing
    // channels. The 64-bit steps keep the offsets from overflowing.
    for (i64 p = 1; p < count; ++p) to[p * toStep] = from[p * fromStep];
  }
}

void Expand2DstTrafo::ConvertFast8(i32 count, const u8* const* srcChannels, u8* const* dstChannels,
                                   const i32* srcSteps, const i32* dstSteps, BVProgress* progress) {
  ConvertPixels(count, srcChannels, dstChannels, srcSteps, dstSteps,
                [&](auto src, auto dst, auto fromSteps, auto toSteps) {
                  inner_->ConvertFast8(count, src, dst, fromSteps, toSteps, progress);
                });
}

void Expand2DstTrafo::ConvertFast16(i32 count, const u16* const* srcChannels,
                                    u16* const* dstChannels, const i32* srcSteps,
                                    const i32* dstSteps, BVProgress* progress) {
  ConvertPixels(count, srcChannels, dstChannels, srcSteps, dstSteps,
                [&](auto src, auto dst, auto fromSteps, auto toSteps) {
                  inner_->ConvertFast16(count, src, dst, fromSteps, toSteps, progress);
                });
}

BVPtr<BVTrafo> Expand2DstTrafo::CloneForThread() {
  if (!inner_) return BVPtr<BVTrafo>(this, false);
  BVPtr<BVTrafo> inner = BVCloneScope().Clone(inner_.Get());
  // A failed clone of the inner transform is passed on as null.
  if (!inner) return nullptr;
  // An inner transform that answers itself can be shared, and so can this object, whose own tables
  // stay the same during conversion. Otherwise a copy takes over the tables and gets the cloned
  // inner transform.
  if (inner == inner_) return BVPtr<BVTrafo>(this, false);
  const BVPtr<Expand2DstTrafo> clone = BVNew<Expand2DstTrafo>(*this);
  clone->inner_ = static_cast<BVPtr<BVTrafo>&&>(inner);
  return clone;
}
