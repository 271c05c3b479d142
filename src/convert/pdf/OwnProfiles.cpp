#include "convert/pdf/OwnProfiles.h"

#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/space/ColorTrafo.h"
#include "icc/profile/ProfileDamage.h"
#include "icc/profile/ProfileIdentity.h"
#include "icc/trafo/ConcatProfiles.h"
#include "math/trafo/TrafoList.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Limits.h"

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
