#include "match/DraftTrafo.h"

#include "base/core/AskHost.h"
#include "base/core/Progress.h"

namespace {

// For pixels that several threads convert, of which none has the job's progress. The one that it
// was called on asks the host, whether it builds the link or waits for it.
class HostProgress : public BVProgress {
 public:
  void SetProgress(double) override { AskHost(); }
};

}  // namespace

BVDraftTrafo::BVDraftTrafo(const BVPtr<BVTrafo>& draft, const BVTrafoRequest& request)
    : draft_(draft), request_(request) {
  if (request.chain.options) options_ = *request.chain.options;
  request_.chain.options = request.chain.options ? &options_ : nullptr;
  request_.chain.report = nullptr;  // it was told already
  request_.chain.progress = nullptr;
  request_.hasManyPixels = true;
  request_.custom[2] = "Pixels";
}

BVTrafo& BVDraftTrafo::ChooseForPixels(i32 count, BVProgress* progress) {
  if (BVTrafo* const whole = whole_) return *whole;
  constexpr i64 kFewPixels = 10000;
  if ((pixels_ += count) <= kFewPixels) return *draft_;
  // Of several threads one builds it; see there.
  BVTrafoRequest request = request_;
  HostProgress host;
  request.chain.progress = progress ? progress : &host;
  const BVPtr<BVTrafo> whole = BVICCTrafoMgr::Get()->GetTrafo(request);
  const BVLock lock(mutex_);
  if (!wholeOwner_) {
    wholeOwner_ = whole;
    whole_ = whole.Get();
  }
  return *wholeOwner_;
}

void BVDraftTrafo::ConvertFast8(i32 count, const u8* const* src, u8* const* dst,
                                const i32* srcSteps, const i32* dstSteps, BVProgress* progress) {
  ChooseForPixels(count, progress).ConvertFast8(count, src, dst, srcSteps, dstSteps, progress);
}

void BVDraftTrafo::ConvertFast16(i32 count, const u16* const* src, u16* const* dst,
                                 const i32* srcSteps, const i32* dstSteps, BVProgress* progress) {
  ChooseForPixels(count, progress).ConvertFast16(count, src, dst, srcSteps, dstSteps, progress);
}
