#include "device/profile/ProfileVersion.h"

#include <cmath>

#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/profile/FilterICCProfile.h"
#include "device/profile/ICCProfileMntr.h"
#include "device/profile/LutStages.h"
#include "icc/tag/ICC4LutTag.h"
#include "icc/trafo/ICCLutTrafos.h"
#include "icc/trafo/PCSTrafos.h"

namespace {

// All but the copyright, which has a form of its own.
void ChangeTexts(BVICCProfile& profile, bool isVersion4) {
  const u32 from = isVersion4 ? FourCC("desc") : FourCC("mluc");
  for (i32 i = profile.GetTagCount() - 1; i >= 0; --i) {
    const u32 signature = profile.GetTagAt(i)->GetSignature();
    if (profile.GetTagAt(i)->GetTypeSignature() != from || signature == FourCC("cprt")) continue;
    const BVPtr<BVICCTag> tag =
        CreateICCTag(isVersion4 ? FourCC("mluc") : FourCC("desc"), signature);
    tag->SetText(profile.GetText(signature));
    profile.AddTag(tag);
  }
}

void SampleCurves(BVICCProfile& profile) {
  constexpr i32 kSamples = 4096;
  for (const u32 signature : {FourCC("rTRC"), FourCC("gTRC"), FourCC("bTRC"), FourCC("kTRC")}) {
    const BVICCTag* const tag = profile.FindTag(signature);
    if (!tag || tag->GetTypeSignature() != FourCC("para")) continue;
    const BVCurveLinearization curve = ReadICCCurve(tag);
    const BVVector& own = curve.GetValues();
    if (own.GetDim() == 1 && std::fabs(own.Get(0) * 256 - std::round(own.Get(0) * 256)) < 0.01) {
      profile.SetCurveTag(signature, own);  // a power as older files have it
      continue;
    }
    BVVector values(kSamples);
    for (i32 i = 0; i < kSamples; ++i) values[i] = curve.Apply(i / (kSamples - 1.0));
    profile.SetCurveTag(signature, values);
  }
}

// Colours of displays are those under D50 in all versions. What white was before that stands in
// another tag now.
void AdaptWhite(BVICCProfile& profile) {
  if (profile.GetDeviceClass() != FourCC("mntr") || !profile.FindTag(FourCC("wtpt"))) return;
  if (!profile.FindTag(FourCC("chad"))) {
    SetChadTag(profile, profile.GetWhitePoint(false), BVWhiteXYZTrafo::kBradford);
  }
  profile.SetXYZTag(FourCC("wtpt"), BVColors::GetD50White());
}

void SimplifyTables(BVICCProfile& profile) {
  if (profile.GetDeviceClass() == FourCC("nmcl")) return;
  for (i32 i = profile.GetTagCount() - 1; i >= 0; --i) {
    const BVICCTag& tag = *profile.GetTagAt(i);
    if (BVCast<BVICC4LutTag>(&tag)) profile.AddTag(GetLutTag(profile, tag.GetSignature()));
  }
}

// Where one table serves for all intents, relative rendering gets it as it was: its black is 0 in
// all versions.
void KeepRelativeTable(BVICCProfile& profile, u32 perceptual, u32 relative) {
  if (!profile.FindTag(relative)) profile.CopyTag(perceptual, relative);
}

// Leads colours of the tables from one black to the other.
class BlackMover : public BVFilterICCProfile {
 public:
  BlackMover(BVICCProfile& profile, bool isVersion4)
      : pcs_(profile.GetPCS()), toVersion4_(isVersion4) {
    SetProfile(&profile, false);
  }

  void MoveTableFromDevice(u32 signature) {
    table_ = nullptr;
    FilterLutTagValues(signature, true);
  }
  void MoveTableToDevice(u32 signature) {
    if (!profile_->FindTag(signature)) return;
    table_ = profile_->NewLutTrafo(signature);
    // The points of the grid keep their places between black and white.
    SetTrafo(NewScaling().GetOrNull(), false);
    FilterLutTag(signature, true);
    FilterLutTagValues(signature, true);
  }

 protected:
  BVVector FilterColor(const BVVector& color, const BVVector& result) override {
    if (!table_)
      return ConvertColor(pcs_, toVersion4_ ? fromZero_.Apply(result) : toZero_.Apply(result));
    return table_->Apply(toVersion4_ ? toZero_.Apply(color) : color);  // its black is 0 in any case
  }

 private:
  BVPtr<BVTrafo> NewScaling() const {
    if (pcs_ == kColorXYZ) {
      if (toVersion4_) return BVNew<BVICC4ToBlackXYZScalingTrafo>();
      return BVNew<BVBlackToICC4XYZScalingTrafo>();
    }
    if (toVersion4_) return BVNew<BVICC4ToBlackLabScalingTrafo>();
    return BVNew<BVBlackToICC4LabScalingTrafo>();
  }

  u32 pcs_;
  bool toVersion4_;
  BVPtr<BVTrafo> table_;  // to the device, as it was
  BVZeroToICC4PerceptualBlackPointTrafo fromZero_;
  BVICC4ToZeroPerceptualBlackPointTrafo toZero_;
};

void MoveBlack(BVICCProfile& profile, bool isVersion4) {
  const u32 pcs = profile.GetPCS();
  if (!BVColors::IsDeviceType(profile.GetColorSpace()) || (pcs != kColorLab && pcs != kColorXYZ)) {
    return;
  }
  KeepRelativeTable(profile, FourCC("A2B0"), FourCC("A2B1"));
  KeepRelativeTable(profile, FourCC("B2A0"), FourCC("B2A1"));
  BlackMover mover(profile, isVersion4);
  for (const i32 table : {0, 2}) {
    mover.MoveTableFromDevice(kTablesFromDevice[table]);
    mover.MoveTableToDevice(kTablesToDevice[table]);
  }
}

// What version 2 does not know, and other programs would stumble over.
void RemoveNewTags(BVICCProfile& profile) {
  for (i32 i = profile.GetTagCount() - 1; i >= 0; --i) {
    const u32 type = profile.GetTagAt(i)->GetTypeSignature();
    for (const u32 known : {FourCC("mpet"), FourCC("dict"), FourCC("cicp")}) {
      if (type == known) {
        profile.RemoveTag(profile.GetTagAt(i)->GetSignature());
        break;
      }
    }
  }
}

}  // namespace

void ChangeProfileVersion(BVICCProfile& profile, u32 version) {
  const bool isVersion4 = version == BVICCProfile::kVersion4;
  if (!(isVersion4 || version == BVICCProfile::kVersion2) ||
      profile.GetHeader().IsVersion4() == isVersion4) {
    return;
  }
  if (isVersion4) {
    AdaptWhite(profile);
  } else {
    SampleCurves(profile);
    SimplifyTables(profile);
    RemoveNewTags(profile);
  }
  MoveBlack(profile, isVersion4);
  ChangeTexts(profile, isVersion4);
  profile.UpdateDescriptionTags(version);
}
