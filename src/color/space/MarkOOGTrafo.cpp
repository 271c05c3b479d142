/*
 * Sends each colour through one transform and back through the other, and replaces the result by a
 * mark when the round trip ends too far from the start. Limit, difference method and mark are read
 * on first use or on cloning, whichever comes first, and guarded by an atomic flag.
 */
#include "color/space/MarkOOGTrafo.h"

#include <mutex>

#include "base/settings/GlobalSettings.h"
#include "color/cie/ColorDifference.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/trafo/CloneScope.h"

BVMarkOOGTrafo::BVMarkOOGTrafo(BVPtr<BVTrafo> trafo, BVPtr<BVTrafo> back)
    : trafo_(trafo), back_(back) {}

u32 BVMarkOOGTrafo::GetSrcType() const {
  return trafo_ ? trafo_->GetSrcType() : 0;
}

u32 BVMarkOOGTrafo::GetDstType(u32 srcType) const {
  return trafo_ ? trafo_->GetDstType(0) : srcType;
}

BVVector BVMarkOOGTrafo::Apply(const BVVector& in) {
  const BVVector result = trafo_->Apply(in), back = back_->Apply(result);
  if (!hasOptions_.load(std::memory_order_acquire)) ReadOptions();
  // A difference equal to the limit still passes.
  const bool isLost = BVColorDifference(method_).CalcDelta(in, back) > limit_;
  return isLost ? ConvertColor(result.GetType(), mark_) : result;
}

void BVMarkOOGTrafo::ReadOptions() {
  static std::mutex mutex;
  const std::lock_guard lock(mutex);
  // Another thread may have read the options while this one waited for the mutex, which all
  // objects share.
  if (hasOptions_.load(std::memory_order_relaxed)) return;
  limit_ = BVGlobalSettings::GetDouble("OOGLimit", 5, true);
  method_ = BVColorDifference::GetMethodFromName(
      BVGlobalSettings::GetString("OOGMethod", "dE76", true).CStr());
  mark_ =
      BVColors::ParseColor(kColorRGB, BVGlobalSettings::GetString("OOGColor", "255 0 255", true));
  // A setting that cannot be parsed falls back to magenta.
  if (mark_.GetDim() == 0) mark_ = BVVector(3, kColorRGB, 255, 0, 255);
  // Stored last: a thread that sees the flag with acquire also sees the three values written
  // before it.
  hasOptions_.store(true, std::memory_order_release);
}

BVPtr<BVTrafo> BVMarkOOGTrafo::CloneForThread() {
  if (!trafo_ || !back_) return nullptr;
  if (!hasOptions_.load(std::memory_order_acquire)) ReadOptions();
  BVCloneScope scope;
  const BVPtr<BVTrafo> trafo = scope.Clone(trafo_.Get()), back = scope.Clone(back_.Get());
  if (!trafo || !back) return nullptr;
  if (trafo == trafo_ && back == back_) return BVPtr<BVTrafo>(this, false);
  BVPtr<BVMarkOOGTrafo> clone = BVNew<BVMarkOOGTrafo>(trafo, back);
  // The clone takes over the options instead of reading them itself, so it judges like this object
  // even if the settings have changed since.
  clone->limit_ = limit_;
  clone->method_ = method_;
  clone->mark_ = mark_;
  clone->hasOptions_ = true;
  return clone;
}
