/*
 * Passes work on to a held transform, or feeds it a reference vector. BVUseRefTrafo asks the held
 * one for everything and falls back to the identity, though its fast paths raise an error without
 * one. BVSetRefVectorTrafo returns its input unchanged and stores it in the held transform, so it
 * must be applied before that one uses the vector.
 */
#include "math/trafo/RefTrafo.h"

#include <typeinfo>

#include "math/trafo/CloneScope.h"

void BVRefTrafo::SetRefTrafo(BVTrafo* trafo, bool takeOver) {
  ref_.Set(trafo, takeOver);
  // This has to follow the exchange: SetParam is virtual, and a forwarding class clears the
  // parameters of the transform held by then.
  SetParam(kAllParams, kNotSet);
}

i32 BVUseRefTrafo::GetSrcDim() const {
  return ref_ ? ref_->GetSrcDim() : 0;
}

i32 BVUseRefTrafo::GetDstDim(i32 srcDim) const {
  return ref_ ? ref_->GetDstDim(srcDim) : srcDim;
}

u32 BVUseRefTrafo::GetSrcType() const {
  return ref_ ? ref_->GetSrcType() : 0;
}

u32 BVUseRefTrafo::GetDstType(u32 srcType) const {
  return ref_ ? ref_->GetDstType(srcType) : srcType;
}

BVVector BVUseRefTrafo::Apply(const BVVector& in) {
  return ref_ ? ref_->Apply(in) : in;
}

u32 BVUseRefTrafo::GetParam(u32 index) {
  return ref_ ? ref_->GetParam(index) : BVTrafo::GetParam(index);
}

void BVUseRefTrafo::SetParam(u32 index, u32 value) {
  if (ref_) {
    ref_->SetParam(index, value);
  } else if (index < kParamCount || index == kAllParams) {
    // Without a held transform, an index out of range is ignored.
    BVTrafo::SetParam(index, value);
  }
}

bool BVUseRefTrafo::HasFast8() const {
  return ref_ && ref_->HasFast8();
}

void BVUseRefTrafo::ConvertFast8(i32 count, const u8* const* srcChannels, u8* const* dstChannels,
                                 const i32* srcSteps, const i32* dstSteps, BVProgress* progress) {
  if (!ref_) BVRaise(BVError::UndefProc, "BVUseRefTrafo", __LINE__);
  ref_->ConvertFast8(count, srcChannels, dstChannels, srcSteps, dstSteps, progress);
}

bool BVUseRefTrafo::HasFast16() const {
  return ref_ && ref_->HasFast16();
}

void BVUseRefTrafo::ConvertFast16(i32 count, const u16* const* srcChannels, u16* const* dstChannels,
                                  const i32* srcSteps, const i32* dstSteps, BVProgress* progress) {
  if (!ref_) BVRaise(BVError::UndefProc, "BVUseRefTrafo", __LINE__);
  ref_->ConvertFast16(count, srcChannels, dstChannels, srcSteps, dstSteps, progress);
}

BVPtr<BVTrafo> BVUseRefTrafo::CloneForThread() {
  if (!ref_) return BVPtr<BVTrafo>(this, false);
  // The temporary scope lives until the call is done, so copies made deeper down share it, or the
  // outer scope if there is one.
  BVPtr<BVTrafo> clone = BVCloneScope().Clone(ref_.Get());
  // The held transform may be shared between threads, so this one may be too.
  if (clone == ref_) return BVPtr<BVTrafo>(this, false);
  // A copy of this class alone would lose what a derived one adds.
  if (!clone || typeid(*this) != typeid(BVUseRefTrafo)) return nullptr;
  return BVNew<BVUseRefTrafo>(clone);
}

BVVector BVSetRefVectorTrafo::Apply(const BVVector& in) {
  // Any other kind of transform has no reference vector, and the colour just passes.
  if (BVRefTrafo* target = BVCast<BVRefTrafo>(ref_.GetOrNull())) target->SetRefVector(in);
  return in;
}

u32 BVSetRefVectorTrafo::GetParam(u32 index) {
  if (index == kLinkCurve && BVTrafo::GetParam(index) == kNotSet) {
    // Decided at the first question and then kept: 0 with a held transform, which gets 0 as well,
    // and 1 without.
    SetParam(index, ref_ ? 0 : 1);
    if (ref_) ref_->SetParam(index, 0);
  }
  return BVTrafo::GetParam(index);
}

BVPtr<BVTrafo> BVSetRefVectorTrafo::CloneForThread() {
  // Apply writes nothing in this case, so threads can share the object.
  if (!BVCast<BVRefTrafo>(ref_.GetOrNull())) return BVPtr<BVTrafo>(this, false);
  BVPtr<BVTrafo> clone = BVCloneScope().Clone(ref_.Get());
  // Two threads must not hand their colours to one and the same transform.
  if (!clone || clone == ref_) return nullptr;
  return BVNew<BVSetRefVectorTrafo>(clone);
}
