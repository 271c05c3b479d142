#include "link/MCMergeTrafo.h"

#include <algorithm>

#include "color/space/Colors.h"
#include "math/trafo/PixelChannels.h"

namespace {

constexpr char kSource[] = "BVMCMergeTrafo";

bool IsEmpty(const BVVector& in, i32 first, i32 count) {
  return std::all_of(in.begin() + first, in.begin() + first + count,
                     [](double x) { return x == 0; });
}

// Converts in place the runs of pixels that have any of the extra ink. A pixel without it must come
// out the same whatever its neighbours are.
template <class Sample>
void ConvertInked(BVTrafo& link, i32 count, i32 dim, i32 extra, const BVArray<const Sample*>& src,
                  Sample* const* dst, const i32* srcSteps, const i32* dstSteps,
                  BVProgress* progress) {
  const auto hasInk = [&](i64 pixel) {
    for (i32 c = dim; c < dim + extra; ++c) {
      if (src[c][pixel * srcSteps[c]] != 0) return true;
    }
    return false;
  };
  BVArray<const Sample*> from(dim + extra);
  BVArray<Sample*> to(dim);
  for (i64 pixel = 0; pixel < count;) {
    if (!hasInk(pixel)) {
      ++pixel;
      continue;
    }
    i64 end = pixel + 1;
    while (end < count && hasInk(end)) ++end;
    for (i32 c = 0; c < dim + extra; ++c) from[c] = src[c] + pixel * srcSteps[c];
    for (i32 c = 0; c < dim; ++c) to[c] = dst[c] + pixel * dstSteps[c];
    ConvertFast(link, static_cast<i32>(end - pixel), from.GetData(), to.GetData(), srcSteps,
                dstSteps, progress);
    pixel = end;
  }
}

template <class Sample>
void ConvertMerged(const BVArray<BVPtr<BVTrafo>>& links, bool skipEmpty, i32 count,
                   const Sample* const* src, Sample* const* dst, const i32* srcSteps,
                   const i32* dstSteps, BVProgress* progress) {
  if (links.IsEmpty() || count < 1) return;
  BVTrafo& first = *links[0];
  i32 position = first.GetSrcDim();
  const i32 dim = first.GetDstDim(position);
  ConvertFast(first, count, src, dst, srcSteps, dstSteps, progress);
  for (i32 i = 1; i < links.GetCount(); ++i) {
    const i32 extra = links[i]->GetSrcDim() - dim;
    // What the links so far gave, then the channels of this one.
    BVArray<const Sample*> from(dst, dim);
    BVArray<i32> steps(dstSteps, dim);
    for (i32 c = 0; c < extra; ++c) {
      from.Add(src[position + c]);
      steps.Add(srcSteps[position + c]);
    }
    position += extra;
    if (skipEmpty) {
      ConvertInked(*links[i], count, dim, extra, from, dst, steps.GetData(), dstSteps, progress);
    } else {
      ConvertFast(*links[i], count, from.GetData(), dst, steps.GetData(), dstSteps, progress);
    }
  }
}

}  // namespace

void BVMCMergeTrafoBase::CheckTrafo(const BVTrafo* trafo) const {
  if (!trafo || GetTrafoCount() < 1) return;
  const i32 dim = GetTrafo(0)->GetDstDim(0);
  if (trafo->GetDstDim(0) != dim) BVRaise(BVError::InvalidTrafo, kSource, 153);
  if (trafo->GetSrcDim() < dim) BVRaise(BVError::InvalidTrafo, kSource, 155);
}

i32 BVMCMergeTrafoBase::GetSrcDim() const {
  const i32 count = GetTrafoCount();
  if (count < 1) return BVTrafo::GetSrcDim();
  i32 result = GetTrafo(0)->GetSrcDim();
  const i32 dim = GetTrafo(0)->GetDstDim(result);
  for (i32 i = 1; i < count; ++i) {
    const i32 extra = GetTrafo(i)->GetSrcDim() - dim;
    if (extra < 0) BVRaise(BVError::InvalidTrafo, kSource, 40);
    result += extra;
  }
  return result;
}

i32 BVMCMergeTrafoBase::GetDstDim(i32 srcDim) const {
  const i32 count = GetTrafoCount();
  return count < 1 ? BVTrafo::GetDstDim(srcDim) : GetTrafo(count - 1)->GetDstDim(srcDim);
}

u32 BVMCMergeTrafoBase::GetSrcType() const {
  const i32 count = GetTrafoCount();
  if (count < 1) return BVTrafo::GetSrcType();
  return count == 1 ? GetTrafo(0)->GetSrcType() : BVColors::GetDeviceColorType(GetSrcDim());
}

u32 BVMCMergeTrafoBase::GetDstType(u32 srcType) const {
  return GetTrafoCount() < 1 ? BVTrafo::GetDstType(srcType) : GetTrafo(0)->GetDstType(srcType);
}

BVVector BVMCMergeTrafoBase::Apply(const BVVector& in) {
  const i32 count = GetTrafoCount();
  if (count < 1) return in;
  const i32 srcDim = GetSrcDim(), dim = GetDstDim(srcDim);
  if (in.GetDim() != srcDim) BVRaise(BVError::DimMismatch, kSource, 89);
  i32 position = GetTrafo(0)->GetSrcDim();
  BVVector color = in.SubVector(0, position);
  color.SetType(GetTrafo(0)->GetSrcType());
  color = GetTrafo(0)->Apply(color);
  if (color.GetDim() != dim) BVRaise(BVError::InvalidTrafo, kSource, 99);
  for (i32 i = 1; i < count; ++i) {
    BVTrafo* trafo = GetTrafo(i);
    const i32 extra = trafo->GetSrcDim() - dim;
    if (extra < 0) BVRaise(BVError::InvalidTrafo, kSource, 107);
    if (!skipEmpty_ || !IsEmpty(in, position, extra)) {
      color = Concat(color, in.SubVector(position, extra));
      color.SetType(trafo->GetSrcType());
      color = trafo->Apply(color);
    }
    position += extra;
  }
  if (color.GetDim() != dim) BVRaise(BVError::InvalidTrafo, kSource, 133);
  return color;
}

BVTrafo* BVMCMergeLinkGenericTrafo::GetTrafo(i32 index) const {
  if (index < 0 || index >= trafos_.GetCount()) BVRaise(BVError::IndexError, kSource, 217);
  return trafos_[index].Get();
}

void BVMCMergeLinkGenericTrafo::AddTrafo(BVTrafo* trafo, bool takeOver) {
  const BVPtr<BVTrafo> held(trafo, takeOver);
  if (!held) return;
  CheckTrafo(trafo);
  trafos_.Add(held);
}

BVPtr<BVTrafo> BVMCMergeLinkGenericTrafo::CloneForThread() {
  const bool isShared = std::all_of(trafos_.begin(), trafos_.end(), [](const auto& trafo) {
    return trafo->CloneForThread() == trafo;
  });
  return isShared ? BVPtr<BVTrafo>(this, false) : nullptr;
}

void BVMCMergeLinkGenericTrafo::ConvertFast8(i32 count, const u8* const* src, u8* const* dst,
                                             const i32* srcSteps, const i32* dstSteps,
                                             BVProgress* progress) {
  ConvertMerged(trafos_, skipEmpty_, count, src, dst, srcSteps, dstSteps, progress);
}

void BVMCMergeLinkGenericTrafo::ConvertFast16(i32 count, const u16* const* src, u16* const* dst,
                                              const i32* srcSteps, const i32* dstSteps,
                                              BVProgress* progress) {
  ConvertMerged(trafos_, skipEmpty_, count, src, dst, srcSteps, dstSteps, progress);
}
