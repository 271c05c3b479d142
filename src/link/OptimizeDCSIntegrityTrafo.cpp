#include "link/OptimizeDCSIntegrityTrafo.h"

#include "color/cie/ICCIntent.h"
#include "color/space/ColorTrafo.h"
#include "color/table/LinkGenericTrafo.h"
#include "device/inverse/InvColorTrafo.h"
#include "icc/profile/ICCProfile.h"
#include "math/trafo/CloneScope.h"
#include "math/trafo/TrafoList.h"

namespace {

// Its forward transform leads from colours to what becomes of them in the profile.
class BVInvColorTrafoDCSIntegrity : public BVInvColorTrafo {
 public:
  double CalcError(BVVector& residuals, BVVector& parameters) override {
    constexpr double kWeightOfDistance = 0.2;  // of several such colours the nearest
    const BVColorDifference difference(kDeltaE76);
    residuals.SetDim(2);
    residuals[0] = difference.CalcDelta(target_, ApplyForward(parameters));
    residuals[1] = kWeightOfDistance * difference.CalcDelta(target_, parameters);
    return residuals[0] + residuals[1];
  }

 protected:
  BVPtr<BVInvColorTrafo> Copy() const override { return BVNew<BVInvColorTrafoDCSIntegrity>(*this); }
};

}  // namespace

BVOptimizeDCSIntegrityTrafo::BVOptimizeDCSIntegrityTrafo() = default;
BVOptimizeDCSIntegrityTrafo::~BVOptimizeDCSIntegrityTrafo() = default;

void BVOptimizeDCSIntegrityTrafo::SetProfile(const BVICCProfile& profile) {
  const BVPtr<BVTrafo> forward = profile.GetForwardTrafo(kIntentRelative);
  const BVPtr<BVTrafo> inverse = profile.GetInverseTrafo(kIntentRelative);
  BVTrafoList loop{inverse, forward};
  const BVPtr<BVLinkGenericTrafo> table = BVNew<BVLinkGenericTrafo>();
  table->SetTrafo(&loop, -2);
  const BVPtr<BVInvColorTrafo> search = BVNew<BVInvColorTrafoDCSIntegrity>();
  search->SetRefTrafo(table.Get(), false);
  search->SetPrecision(0.05);
  search->SetStartStep(8);
  search->SetRho(0.5);
  forward_ = forward;
  inverse_ = inverse;
  search_ = search;
}

void BVOptimizeDCSIntegrityTrafo::SetProfileFile(const BVFileSpec& file) {
  BVICCProfile profile;
  profile.ReadFile(file);
  SetProfile(profile);
}

u32 BVOptimizeDCSIntegrityTrafo::GetDstType(u32 srcType) const {
  return forward_ ? forward_->GetSrcType() : srcType;
}

BVVector BVOptimizeDCSIntegrityTrafo::Apply(const BVVector& in) {
  const BVVector color = forward_->Apply(in);
  search_->SetStartVector(color);
  return inverse_->Apply(search_->Apply(color));
}

BVPtr<BVTrafo> BVOptimizeDCSIntegrityTrafo::CloneForThread() {
  if (!search_) return BVPtr<BVTrafo>(this, false);
  BVCloneScope scope;
  const BVPtr<BVTrafo> forward = scope.Clone(forward_.Get()), inverse = scope.Clone(inverse_.Get()),
                       search = scope.Clone(search_.Get());
  if (!forward || !inverse || !search) return nullptr;
  BVPtr<BVOptimizeDCSIntegrityTrafo> copy = BVNew<BVOptimizeDCSIntegrityTrafo>(*this);
  copy->forward_ = forward;
  copy->inverse_ = inverse;
  copy->search_ = BVPtr<BVInvColorTrafo>(static_cast<BVInvColorTrafo*>(search.Get()), false);
  return copy;
}
