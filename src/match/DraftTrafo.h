// What converts the colours of a document with many colour spaces of its own. Most of them colour a
// line of text or a rectangle, and a whole device link for each would take longer than all else.
//
// So a space begins with tables whose points are computed when a colour needs them. When many
// pixels come, the whole link is asked for. It has the same values, and none of the two is ever
// seen beside the other. Any thread may convert.
#pragma once

#include <atomic>

#include "base/core/Mutex.h"
#include "match/ICCTrafoMgr.h"

class BVDraftTrafo : public BVTrafo {
 public:
  BV_CLASS_NAME(BVDraftTrafo, BVTrafo)

  // `draft` must be fast and serve any number of threads; the request is that for it.
  BVDraftTrafo(const BVPtr<BVTrafo>& draft, const BVTrafoRequest& request);

  i32 GetSrcDim() const override { return draft_->GetSrcDim(); }
  i32 GetDstDim(i32 srcDim) const override { return draft_->GetDstDim(srcDim); }
  u32 GetSrcType() const override { return draft_->GetSrcType(); }
  u32 GetDstType(u32 srcType) const override { return draft_->GetDstType(srcType); }
  u32 GetParam(u32 index) override { return draft_->GetParam(index); }
  BVVector Apply(const BVVector& in) override { return draft_->Apply(in); }
  BVMatrix ApplyColumns(const BVMatrix& in) override { return draft_->ApplyColumns(in); }
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  bool HasFast8() const override { return true; }
  void ConvertFast8(i32 count, const u8* const* src, u8* const* dst, const i32* srcSteps,
                    const i32* dstSteps, BVProgress* progress = nullptr) override;
  bool HasFast16() const override { return true; }
  void ConvertFast16(i32 count, const u16* const* src, u16* const* dst, const i32* srcSteps,
                     const i32* dstSteps, BVProgress* progress = nullptr) override;

 private:
  BVTrafo& ChooseForPixels(i32 count, BVProgress* progress);

  const BVPtr<BVTrafo> draft_;
  BVTrafoRequest request_;
  BVDataBase options_;
  std::atomic<i64> pixels_ = 0;  // so far
  std::atomic<BVTrafo*> whole_ = nullptr;
  BVMutex mutex_;
  BVPtr<BVTrafo> wholeOwner_ BV_GUARDED_BY(mutex_);
};
