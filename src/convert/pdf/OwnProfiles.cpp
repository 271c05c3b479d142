#include "convert/pdf/OwnProfiles.h"

#include <algorithm>
#include <cmath>

#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/space/ColorTrafo.h"
#include "icc/profile/ProfileDamage.h"
#include "icc/profile/ProfileIdentity.h"
#include "icc/trafo/ConcatProfiles.h"
#include "math/trafo/TrafoList.h"
#include "pdf/document/CalProfiles.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Limits.h"

namespace {

// From gray of one gamma to that of another.
class GammaTrafo : public BVTrafo {
 public:
  explicit GammaTrafo(double exponent) : exponent_(exponent) {}

  i32 GetSrcDim() const override { return 1; }
  u32 GetSrcType() const override { return kColorGray; }
  BVVector Apply(const BVVector& in) override {
    const double light = std::clamp(1 - in.Get(0) / 100, 0., 1.);
    return BVVector(1, kColorGray, 100 * (1 - std::pow(light, exponent_)));
  }

 private:
  const double exponent_;
};

}  // namespace

PDFOwnProfiles::PDFOwnProfiles(const PDFDoc& document)
    : most_(kPDFFreeOwnProfiles +
            static_cast<i64>(document.GetInputSize()) / kPDFBytesOfOwnProfile) {}

BVPtr<BVTrafo> PDFOwnProfiles::FindWay(BVPtr<BVICCProfile>& profile) {
  const u32 type = profile->GetColorSpace();
  if (type != kColorRGB && type != kColorGray) return nullptr;  // others would lose pure inks
  const BVMatrix looks = ConvertColors(
      kColorLab,
      profile->GetForwardTrafo(kIntentRelative)->ApplyMatrix(MakeGridPatches(type, 3), nullptr));
  const Known* nearest = nullptr;
  double least = 0;
  for (const Known& known : known_) {
    if (known.profile->GetColorSpace() != type) continue;
    const double distance = (known.looks - looks).GetNorm();
    if (nearest && distance >= least) continue;
    nearest = &known;
    least = distance;
  }
  if (nearest && least == 0 &&
      IsSameProfile(nearest->profile.Get(), profile.Get(), kSameContents)) {
    return nullptr;  // what converts it is there
  }
  if (!nearest || count_ < most_) {
    ++count_;
    if (HasAllTrafos(*profile, true)) known_.Add({profile, looks});
    return nullptr;
  }
  const BVPtr<BVTrafoList> way = BVNew<BVTrafoList>();
  const BVICCProfile* const profiles[] = {profile.Get(), nearest->profile.Get()};
  const u32 intents[] = {kIntentRelative, kIntentRelative};
  ConcatProfiles(*way, 2, profiles, intents);
  profile = nearest->profile;
  return way;
}

BVPtr<BVTrafo> PDFOwnProfiles::FindGrayWay(const PDFObj& space, BVPtr<BVICCProfile>& profile) {
  const PDFObj& entry = space.ArrayAt(1).DictGet("Gamma"_pdf);
  const double gamma = entry.IsNull() ? 1 : entry.GetReal();
  auto known = grays_.lower_bound(gamma);
  const bool isThere = known != grays_.end() && known->first == gamma;
  if (!isThere && (static_cast<i64>(grays_.size()) < most_ || !(gamma > 0))) {
    profile = NewCalGrayProfile(space);
    if (gamma > 0) grays_[gamma] = profile;
    return nullptr;
  }
  if (known == grays_.end()) --known;
  profile = known->second;
  return isThere ? BVPtr<BVTrafo>() : BVNew<GammaTrafo>(gamma / known->first);
}
