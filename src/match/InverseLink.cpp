#include "match/InverseLink.h"

#include <algorithm>
#include <vector>

#include "base/core/AskHost.h"
#include "base/core/Mutex.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/profile/ICCProfileLink.h"
#include "match/ICCTrafoMgr.h"
#include "math/fit/Minimize.h"
#include "math/linear/Matrix.h"
#include "math/trafo/CloneScope.h"

namespace {

constexpr i32 kInks = 4;

// Searches for the inks that become the wanted ones, or else show nearly their colour.
class InverseTrafo : public BVTrafo, private BVErrorFunc {
 public:
  InverseTrafo(const BVPtr<BVTrafo>& conversion, const BVPtr<BVTrafo>& print)
      : conversion_(conversion), print_(print) {}

  i32 GetSrcDim() const override { return kInks; }
  i32 GetDstDim(i32) const override { return kInks; }
  u32 GetSrcType() const override { return kColorCMYK; }
  u32 GetDstType(u32) const override { return kColorCMYK; }
  BVVector Apply(const BVVector& in) override {
    AskHost();
    wanted_ = in;
    wantedColor_ = ConvertColor(kColorLab, print_->Apply(in));
    BVMinimizeNewton search;
    search.SetStartStep(10);
    search.SetPrecision(3);
    BVVector inks = in;
    search.Minimize(*this, inks);
    return inks;
  }
  BVPtr<BVTrafo> CloneForThread() override {
    BVCloneScope scope;
    const BVPtr<BVTrafo> conversion = scope.Clone(conversion_.Get()),
                         print = scope.Clone(print_.Get());
    return conversion && print ? BVNew<InverseTrafo>(conversion, print) : nullptr;
  }

 private:
  double CalcError(BVVector& residuals, BVVector& inks) override {
    // In units of Lab for a percent. Many mixtures are nearly black, but only those like the wanted
    // one keep its balance when something transparent makes them lighter.
    constexpr double kResult = 0.08, kBalance = 0.02;
    for (i32 i = 0; i < kInks; ++i) inks[i] = std::clamp(inks[i], 0.0, 100.0);
    const BVVector result = conversion_->Apply(inks),
                   color = ConvertColor(kColorLab, print_->Apply(result));
    residuals = BVVector(3 + 2 * kInks);
    for (i32 i = 0; i < 3; ++i) residuals[i] = color[i] - wantedColor_[i];
    for (i32 i = 0; i < kInks; ++i) {
      residuals[3 + i] = kResult * (result[i] - wanted_[i]);
      residuals[3 + kInks + i] = kBalance * (inks[i] - wanted_[i]);
    }
    return residuals.Length();
  }

  const BVPtr<BVTrafo> conversion_, print_;
  BVVector wanted_, wantedColor_;
};

// Other jobs apply the conversion at the same time. Where there is no copy, they cannot.
BVPtr<BVTrafo> GetOwnCopy(const BVPtr<BVTrafo>& conversion) {
  const BVPtr<BVTrafo> copy = conversion->CloneForThread();
  return copy ? copy : conversion;
}

}  // namespace

// Several that ask for it at once may calculate it each: nobody waits for others, whose hosts are
// asked meanwhile.
class BVInverseLink::Kept : public BVObject {
 public:
  BV_CLASS_NAME(Kept, BVObject)

  explicit Kept(const BVPtr<BVTrafo>& conversion) : conversion_(conversion) {}

  BVPtr<BVICCProfile> GetProfile(InverseTrafo inverse) {
    constexpr i32 kGrid = 13, kStraight = 2;
    if (const BVPtr<BVICCProfile> known = FindProfile()) return known;
    const BVPtr<BVICCProfileLink> link = BVNew<BVICCProfileLink>();
    SetDeviceLinkLut(*link, &inverse, kStraight, kStraight, kGrid, false);
    const BVLock lock(mutex_);
    if (!profile_) profile_ = link;
    return profile_;
  }

 private:
  BVPtr<BVICCProfile> FindProfile() {
    const BVLock lock(mutex_);
    return profile_;
  }

  const BVPtr<BVTrafo> conversion_;  // stays, since its address is the key
  BVMutex mutex_;
  BVPtr<BVICCProfile> profile_ BV_GUARDED_BY(mutex_);
};

BVInverseLink::BVInverseLink(const BVPtr<BVTrafo>& conversion, const BVPtr<BVICCProfile>& press)
    : shared_(conversion),
      conversion_(GetOwnCopy(conversion)),
      print_(press->GetForwardTrafo(kIntentRelative)) {}

double BVInverseLink::CalcError(const BVMatrix& colors) const {
  const BVMatrix back = InverseTrafo(conversion_, print_).ApplyMatrix(colors);
  const BVVector errors = BVColorDifference(kDeltaE2000)
                              .CalcDeltas(print_->ApplyMatrix(colors),
                                          print_->ApplyMatrix(conversion_->ApplyMatrix(back)));
  std::vector<double> sorted(errors.begin(), errors.end());
  std::sort(sorted.begin(), sorted.end());
  return sorted[sorted.size() * 19 / 20];
}

BVPtr<BVICCProfile> BVInverseLink::GetProfile(BVICCTrafoMgr& cache) const {
  const void* const address = shared_.Get();
  const BVPtr<BVObject> kept =
      cache.Keep(BVString::Format("inverse %p", address), BVNew<Kept>(shared_));
  return BVCast<Kept>(kept.Get())->GetProfile(InverseTrafo(conversion_, print_));
}
