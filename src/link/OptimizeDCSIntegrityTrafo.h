// Device values of a profile, exchanged for such as its own tables can give: the colour of the
// result comes back from the profile as it went in. Meant to be sampled into a device link from a
// profile to itself, since every colour is searched.
//
// One thread at a time; CloneForThread answers a copy.
#pragma once

#include "color/space/ColorTypeTrafo.h"

class BVFileSpec;
class BVICCProfile;
class BVInvColorTrafo;

class BVOptimizeDCSIntegrityTrafo : public BVColorTypeTrafo {
 public:
  BVOptimizeDCSIntegrityTrafo();
  ~BVOptimizeDCSIntegrityTrafo() override;

  void SetProfile(const BVICCProfile& profile);
  void SetProfileFile(const BVFileSpec& file);

  u32 GetSrcType() const override { return GetDstType(0); }
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override;  // error 20 without a profile
  BVPtr<BVTrafo> CloneForThread() override;

 private:
  BVPtr<BVTrafo> forward_, inverse_;
  BVPtr<BVInvColorTrafo> search_;  // for the colour that survives the way there and back
};
