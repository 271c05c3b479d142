/*
 * Writes a profile in the form that the kind of the file calls for. SaveProfile picks one of three
 * ways, and the one for whole profiles also changes the caller's object, which keeps the new
 * description. A display is told of the file last.
 */
#include "device/profile/SaveProfile.h"

#include "base/io/NewFile.h"
#include "base/settings/DataBase.h"
#include "color/cie/ICCIntent.h"
#include "color/curve/LinearizationTools.h"
#include "device/profile/ProfileVersion.h"
#include "icc/display/MonitorMgr.h"
#include "icc/profile/ICCProfile.h"
#include "icc/profile/ProfileSettings.h"

namespace {

void WriteMeasurements(const BVICCProfile& profile, const BVFileSpec& file) {
  const BVString text = profile.GetText(FourCC("targ"));
  const BVPtr<BVNewFile> target = BVNew<BVNewFile>(file);
  BVStream::WriteBytes(target.GetOrNull(), text.CStr(), static_cast<u32>(text.GetLength()));
  target->Complete();
}

void GiveToDisplay(const BVICCProfile& profile, const BVFileSpec& file) {
  if (profile.GetHeader().deviceClass != FourCC("mntr")) return;
  const BVString monitor = GetProfileSettings(profile)->GetString("MntrID");
  if (!monitor.IsEmpty()) SetMonitorProfile(file, monitor.ToInt());
}

}  // namespace

void SaveProfile(BVICCProfile& profile, const BVFileSpec& file, u32 version) {
  if (file.GetFileKind() == BVFileSpec::kText) {
    WriteMeasurements(profile, file);
  } else if (file.GetFileKind() == BVFileSpec::kCurves) {
    const BVPtr<BVTrafo> trafo = profile.GetForwardTrafo(kIntentPerceptual);
    NewLinearizationFromTrafo(trafo.GetOrNull())->SaveCurves(file);  // error 20 without channels
  } else {
    // Set before the copy is made, so that the file carries it too.
    profile.SetDescription(file.GetName());
    BVICCProfile written = profile;  // only the file gets that version
    ChangeProfileVersion(written, version);
    written.WriteFile(file, version, true, true);
    // Follows the writing, as the display is given the file and not the object in memory.
    GiveToDisplay(profile, file);
  }
}
