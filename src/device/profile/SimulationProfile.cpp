// Printer profiles that stand for another device, or for the way through a device link.
#include "base/core/Progress.h"
#include "base/io/FileSpec.h"
#include "base/platform/System.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/Colors.h"
#include "color/space/RGBXYZCurveTrafo.h"
#include "device/profile/DefaultProfiles.h"
#include "device/profile/ICCProfilePrtr.h"
#include "device/profile/LutStages.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/profile/ProfileSettings.h"

namespace {

BVPtr<BVTrafo> NewConverter(u32 from, u32 to) {
  return BVNew<BVDefaultColorTrafo>(from, to);
}

// Without tables, with the black and white of `device`.
BVPtr<BVICCProfilePrtr> NewSimulation(u32 colorSpace, const BVICCProfile& device) {
  const BVPtr<BVICCProfilePrtr> profile = BVNew<BVICCProfilePrtr>();
  profile->GetHeader().colorSpace = colorSpace;
  profile->GetHeader().pcs = kColorLab;
  profile->SetXYZTag(FourCC("bkpt"), device.CalcPCSBlack(kIntentPerceptual, kIntentAbsolute));
  profile->SetXYZTag(FourCC("wtpt"), device.GetWhitePoint(true));
  profile->SetCopyright(GetProfileCopyright());
  return profile;
}

// `fill` appends to a list the way between device and Lab, for an intent. The first table ends at
// step `firstStep` of `steps`.
template <class Fill>
void AddTables(BVICCProfile& profile, BVSubProgress& progress, i32 firstStep, i32 steps,
               Fill fill) {
  const u32 space = profile.GetColorSpace();
  i32 step = firstStep;
  for (const bool forward : {true, false}) {
    for (const i32 intent : {kIntentPerceptual, kIntentRelative, kIntentSaturation}) {
      // Set before the work, as it marks where the part of the next table ends: with a first step
      // of 1 out of 6, the six tables end at 1/6, 2/6 and so on up to 1.
      progress.StepTo(static_cast<double>(step++) / steps);
      i32 gridSize = intent == kIntentSaturation ? 17 : 33;
      // The number of points grows with the power of the channels: 17 points for three inputs are
      // 4913 colours, but for four they would be 83521, so 11 with 14641 must do. Tables from Lab
      // have three inputs at any rate and can afford 33, or 35937 colours.
      if (forward) gridSize = BVColors::GetChannelCount(space) < 4 ? 17 : 11;
      // New for each table, since AddLutTag leaves the lists working on scaled values.
      LutStages stages;
      fill(stages.grid, forward, intent);
      // The intents count from 0, so adding one to the signature raises its last character: A2B0 +
      // 1 is A2B1.
      const u32 signature = (forward ? FourCC("A2B0") : FourCC("B2A0")) + static_cast<u32>(intent);
      AddLutTag(profile, signature, forward ? space : u32{kColorLab},
                forward ? u32{kColorLab} : space, {gridSize, 256, 256}, stages, &progress);
    }
  }
}

// The link gives the name of the profile, which is then looked up among the installed ones. If the
// file is not there, an error is raised, so callers never get null.
BVPtr<BVICCProfile> ReadLinkedProfile(const BVICCProfile& link, bool destination) {
  bool isFound = false;
  const BVFileSpec named(GetDeviceLinkProfile(link, destination, false, &isFound));
  const BVFileSpec file = BVProfileListMgr::GetInstance().ResolveFileSpec(named);
  if (!BVSystem::FileExists(file)) {
    BVRaise(BVError::ArgErr, "DefaultProfiles", destination ? 1353 : 1346,
            "A profile that the device link was made of is not installed");
  }
  BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  profile->ReadFile(file);
  return profile;
}

BVPtr<BVICCProfile> SimulateLink(const BVICCProfile& link, BVSubProgress& progress) {
  // Both profiles are read before any table is computed, so a missing one ends the work early.
  const BVPtr<BVICCProfile> source = ReadLinkedProfile(link, false),
                            destination = ReadLinkedProfile(link, true);
  const u32 space = source->GetColorSpace();
  BVPtr<BVICCProfilePrtr> result = NewSimulation(space, *destination);
  AddTables(*result, progress, 1, 6, [&](BVTrafoList& chain, bool forward, i32 intent) {
    if (forward) {
      chain.Append(NewConverter(space, space));
      // The link is asked for the same intent in all three tables; `intent` chooses only among the
      // tables of the destination. The result tells how colours of the source look once the link
      // has sent them to the destination.
      chain.Append(link.GetForwardTrafo(kIntentPerceptual));
      chain.Append(destination->GetForwardTrafo(intent));
      chain.Append(NewConverter(destination->GetPCS(), kColorLab));
    } else {
      // The way back does not invert the link: it is that of the source profile alone.
      chain.Append(NewConverter(kColorLab, source->GetPCS()));
      // Scanners and cameras have no way back.
      const bool isInput = source->GetDeviceClass() == FourCC("scnr");
      if (!isInput) chain.Append(source->GetInverseTrafo(intent));
      // For a scanner this step does the whole way from the connection space to the device by
      // plain conversion. Otherwise the inverse table has already arrived at the device, and the
      // types on both sides are the same.
      chain.Append(NewConverter(isInput ? source->GetPCS() : space, space));
    }
  });
  return result;
}

// Makes an RGB profile that shows what the device can print. Its forward tables read RGB as a wide
// working space, and its tables back send a colour through the inks of the device and return the
// RGB of the printed result, so the inks themselves stay inside.
BVPtr<BVICCProfile> SimulateDevice(const BVICCProfile& device, BVSubProgress& progress) {
  BVPtr<BVICCProfilePrtr> result = NewSimulation(kColorRGB, device);
  const BVPtr<BVTrafo> print = device.GetForwardTrafo(kIntentRelative);
  const BVVector white = BVColors::GetD50White(), noBlack = BVColors::GetXYZBlack(),
                 black = device.CalcPCSBlack(kIntentPerceptual, kIntentRelative);
  // Moves one black to another while D50 white stays in place. The points must be set before
  // Update, which prepares the transform from them.
  const auto newCompensation = [&white](const BVVector& from, const BVVector& to) {
    BVPtr<BVXYZTrafoBase> trafo = BVXYZTrafoBase::Create(kIntentBlackCompensation, 0);
    trafo->SetBlackAndWhite(from, white, to, white);
    trafo->Update();
    return trafo;
  };
  // A working space wide enough for all that printers show.
  constexpr i32 kSpace = BVStandardRGBTrafo::kBetaRGB;
  AddTables(*result, progress, 2, 7, [&](BVTrafoList& chain, bool forward, i32 intent) {
    if (forward) {
      chain.Append(BVNew<BVStandardRGBTrafo>(kColorRGB, kColorXYZ, kSpace));
      // In the relative table RGB 0, 0, 0 gets the black that the device really prints; in the
      // other two it stays at 0.
      if (intent == kIntentRelative) chain.Append(newCompensation(noBlack, black));
      chain.Append(NewConverter(kColorXYZ, kColorLab));
    } else {
      chain.Append(NewConverter(kColorLab, device.GetPCS()));
      chain.Append(device.GetInverseTrafo(intent));
      // Always the relative way, whatever intent chose the inks, as it tells what those inks look
      // like on the paper.
      chain.Append(print);
      // The reverse of the step in the relative forward table: the darkest print becomes 0, so
      // that it lands on RGB black and the whole range of RGB is used.
      chain.Append(newCompensation(black, noBlack));
      chain.Append(BVNew<BVStandardRGBTrafo>(kColorXYZ, kColorRGB, kSpace));
    }
  });
  progress.StepTo(1);
  // A simulated link returns without such a table.
  result->CalcGamutTag(17, &progress);
  return result;
}

}  // namespace

BVPtr<BVICCProfile> MakeSimulationProfile(const BVICCProfile& profile, BVProgress* progress) {
  // Starts as an empty part; AddTables moves its end forward before each table. Any class but a
  // link is treated as a device.
  BVSubProgress part(progress, 0, 0);
  return profile.GetDeviceClass() == FourCC("link") ? SimulateLink(profile, part)
                                                    : SimulateDevice(profile, part);
}
