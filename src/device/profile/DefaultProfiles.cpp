/*
 * Makes profiles from formulas instead of files, derives a gray printer profile from an existing
 * one, and samples a table again with another grid. The profiles known by name are built anew at
 * each call, from a transform put into a table or from a matrix with curves. What comes out has to
 * be the same each time, since later results are kept by profile; that is why creation dates are
 * fixed or taken from the source.
 */
#include "device/profile/DefaultProfiles.h"

#include <algorithm>

#include "base/settings/GlobalSettings.h"
#include "color/cie/ICCIntent.h"
#include "color/space/ChannelTrafos.h"
#include "color/space/Colors.h"
#include "color/space/RGBXYZCurveTrafo.h"
#include "device/profile/ICCProfileAuto.h"
#include "device/profile/ICCProfileMntr.h"
#include "device/profile/ICCProfilePrtr.h"
#include "device/profile/LutStages.h"
#include "icc/profile/ProfileInks.h"

namespace {

class InkAmountCMYK2GrayTrafo : public BVDefaultColorTrafo {
 public:
  InkAmountCMYK2GrayTrafo() : BVDefaultColorTrafo(kColorCMYK, kColorGray) {}

  // The mean of the four inks: 60, 40, 40 and 100 have the sum 240 and give 60.
  BVVector Apply(const BVVector& in) override {
    return BVVector(1, kColorGray, 0.25 * in.GetSum());
  }
  // Goes past BVDefaultColorTrafo to the general version, because the usual conversion to gray is
  // not the sum in Apply.
  BVMatrix ApplyColumns(const BVMatrix& in) override { return BVTrafo::ApplyColumns(in); }
  // Apply uses no fields, so threads can share this object, and the pointer takes a further
  // reference to it.
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }
};

BVPtr<BVICCProfile> NewTableProfile(const BVPtr<BVTrafo>& trafo) {
  const BVPtr<BVICCProfileAuto> profile = BVNew<BVICCProfileAuto>();
  profile->SetTrafos(trafo.Get(), nullptr, nullptr, 2, 0, 0);
  return profile;
}

BVPtr<BVICCProfile> NewRGBProfile(BVStandardRGBTrafo::Space space) {
  const BVPtr<BVICCProfileMntr> profile = BVNew<BVICCProfileMntr>();
  const BVPtr<BVStandardRGBTrafo> model = BVNew<BVStandardRGBTrafo>(kColorRGB, kColorXYZ, space);
  SetMonitorMatrixTags(*profile, *model, 0, true);
  // Curves and matrix come from one model, so that together they describe the same colour space.
  SetTRCTags(*profile, model->GetCurves());
  return profile;
}

}  // namespace

BVString GetProfileCopyright() {
  return BVGlobalSettings::GetString("ProfileCopyright", "Copyright Brenvolt GmbH", true);
}

BVPtr<BVICCProfile> GetDefaultProfile(const BVString& name) {
  BVPtr<BVICCProfile> profile;
  if (name == "Default Lab Profile") {
    profile = NewTableProfile(BVNew<BVDefaultColorTrafo>(kColorLab, kColorLab));
    profile->SetXYZTag(FourCC("wtpt"), BVColors::GetD50White());
  } else if (name == "Adobe RGB") {
    profile = NewRGBProfile(BVStandardRGBTrafo::kAdobeRGB);
  } else if (name == "sRGB") {
    profile = NewRGBProfile(BVStandardRGBTrafo::kSRGB);
  } else if (name == "InkAmountCMYK.icc") {
    profile = NewTableProfile(BVNew<InkAmountCMYK2GrayTrafo>());
  } else {
    return nullptr;
  }
  profile->SetDescription(name);
  profile->SetCopyright(GetProfileCopyright());
  // With the time of each call it would be another profile for every job, whose transforms and
  // device links would be calculated anew.
  constexpr u16 kCreationDate[6] = {2000, 1, 1};
  // The elements not given are zero, which makes the time midnight.
  std::copy_n(kCreationDate, 6, profile->GetHeader().date);
  return profile;
}

BVPtr<BVICCProfile> MakeGrayProfile(const BVICCProfile& profile) {
  const u32 type = profile.GetColorSpace();
  // Only colour types of N channels have to be searched for their black ink; for others -1 says
  // that none was looked up.
  const i32 black = BVColors::IsNColorType(type) ? FindPressInks(profile).black : -1;
  BVTrafoList model;
  model.Append(BVNew<BVGray2AnyTrafo>(type, black));
  // The order matters: gray first becomes device values, then the profile tells their colour. The
  // absolute intent keeps the colour of the paper in it.
  model.Append(profile.GetForwardTrafo(kIntentAbsolute));
  constexpr i32 kGrid = 17;
  BVPtr<BVICCProfilePrtr> result = BVNew<BVICCProfilePrtr>();
  result->CalcPrtrTables(&model, {kGrid, kGrid, kGrid, kGrid, kGrid, kGrid, kGrid});
  result->SetCopyright(GetProfileCopyright());
  result->SetDescription(profile.GetName() + " (Gray)");
  // Of today, it would get a device link of its own at each start.
  std::ranges::copy(profile.GetHeader().date, result->GetHeader().date);
  return result;
}

void ResampleLutTag(BVICCProfile* profile, u32 signature, i32 gridSize, BVProgress* progress) {
  if (!profile) BVRaise(BVError::ArgErr, "DefaultProfiles", 2056);
  const BVPtr<BVICCLutTag> tag = GetLutTag(*profile, signature);
  if (!tag) return;
  // Comes before the comparison of sizes, so another type is an error even if its grid already has
  // the wanted size.
  if (tag->GetTypeSignature() != FourCC("mft2")) {
    BVRaise(BVError::UndefProc, "DefaultProfiles", 2065);
  }
  // Sampling again would only add rounding, so a table that fits stays as it is, curves included.
  if (tag->GetShape().gridSize == gridSize) return;
  // What lies in the table, without the black that version 4 counts on for perceptual ones.
  BVICCProfile plain = *profile;
  // Version 2.4 in the header's encoding. Only the copy gets it; the caller's profile keeps its
  // own version.
  plain.GetHeader().version = 0x02400000;
  LutStages stages;
  // The old table goes into the grid stage as a whole, with its curves. The curves of the new one
  // have nothing left to do, so two samples, a straight line, are enough for them.
  stages.grid.Append(plain.NewLutTrafo(signature));
  AddLutTag(*profile, signature, GetLutTagInputSpace(*tag, profile),
            GetLutTagOutputSpace(*tag, profile), {gridSize, 2, 2}, stages, progress);
}
