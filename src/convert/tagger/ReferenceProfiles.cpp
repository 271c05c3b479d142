/*
 * Supplies ICC device links and computes one only when no stored copy can be read. The public
 * functions each pass a file name and a fill function to GetLink, which looks in the application
 * folder, then in the shared folder, and calls the fill function last. A new link is described,
 * written to disk if it may be kept, and handed back through a memory buffer. Filling the
 * separation link asks for the CMY reference link, so the first request for one may create both.
 */
#include "convert/tagger/ReferenceProfiles.h"

#include "base/core/Progress.h"
#include "base/io/Stream.h"
#include "base/platform/Platform.h"
#include "base/settings/GlobalSettings.h"
#include "chart/model/PredefinedCharts.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/RGBXYZCurveTrafo.h"
#include "device/model/ColorInterpolation.h"
#include "device/profile/ICCProfileLink.h"
#include "link/OptimizeDCSIntegrityTrafo.h"
#include "math/linear/PointSet.h"

namespace {

// A grid counts nodes per input channel, so size grows quickly with the inks: over four channels,
// 17 nodes make 83521 points and 11 make 14641.
constexpr i32 kTableEntries = 256;
constexpr i32 kSeparationGrid = 17, kIntegrityGrid = 11;

// Null stands both for a file that cannot be read and for one that raises BVError while it is
// parsed, so GetLink simply goes on to its next source. Other exceptions pass through.
BVPtr<BVICCProfile> ReadOrNull(const BVFileSpec& file) {
  if (!platform::CanRead(file.GetSystemPath().CStr())) return nullptr;
  const BVErrorProbe probe;
  try {
    return BVProfileSpec(file).GetProfile();
  } catch (const BVError&) {
    return nullptr;  // a damaged one is made anew
  }
}

void Describe(BVICCDeviceProfileLink& link, const BVString& name) {
  link.SetCopyright("Copyright by " + BVGlobalSettings::GetString("ApplicationName"));
  link.SetDescription(name);
  link.SetSequenceDescription();
  link.GetHeader().creator = BVGlobalSettings::GetString("ProfileCreator", "Bnvt").ToSignature();
}

void WriteLink(BVICCDeviceProfileLink& link, const BVFileSpec& file) {
  std::string failed;
  // A result other than zero ends the attempt quietly. The caller still has the link in memory, so
  // a failed write costs only a new computation next time.
  if (platform::MakeFolders(file.GetFolder().CStr(), &failed)) return;
  try {
    link.WriteFile(file);
  } catch (const BVError&) {
    // Where nothing can be kept, each run makes its own. The log has the reason.
  }
}

// Makes the link unless there is one. What comes with the host counts for a name; whatever was made
// here, for the profile that it was made from.
template <class Fill>
BVPtr<BVICCProfile> GetLink(const BVString& installedName, const BVString& name, bool isKept,
                            BVProgress* progress, Fill fill) {
  // The bar goes to 0 and 1 even when a stored link is found and fill, which may report the steps
  // between, never runs.
  if (progress) progress->SetProgress(0);
  BVPtr<BVICCProfile> found;
  if (!installedName.IsEmpty()) {
    found = ReadOrNull(BVFileSpec("Profiles/" + installedName, BVFileSpec::kApplicationFolder));
  }
  const BVFileSpec file(BVGlobalSettings::GetString("ApplicationName") + "/" + name,
                        BVFileSpec::kSharedFolder);
  if (!found) found = ReadOrNull(file);
  if (!found) {
    const auto link = BVNew<BVICCDeviceProfileLink>();
    fill(*link);
    Describe(*link, name);
    if (isKept) WriteLink(*link, file);
    // The link goes through its serialized form so that callers get a plain BVICCProfile, as they
    // would from a file. The buffer must be rewound before Read, which has to start at the first
    // byte.
    BVBuffer data;
    link->Write(&data);
    data.Seek(0, BVStream::kFromStart);
    found = BVNew<BVICCProfile>();
    found->Read(&data);
  }
  if (progress) progress->SetProgress(1);
  return found;
}

// The profile of a document says nothing about files of its name, and leaves none behind.
template <class Fill>
BVPtr<BVICCProfile> GetLinkOf(BVProfileSpec& candidate, const BVString& key, const char* kind,
                              BVProgress* progress, Fill fill) {
  // Having a name decides two things: whether the application folder is searched and whether a new
  // link is written. With profile name "Press" and key "K1", the names tried are
  // "Press_separation.icc" and then "K1_separation.icc".
  const bool isFile = candidate.HasName();
  const BVString name = BVFileSpec::MakeFileName(candidate.GetProfile()->GetName());
  return GetLink(isFile ? name + kind : BVString(), key + kind, isFile, progress, fill);
}

// Colours all over what presses print and screens show.
BVMatrix GetSampleColors() {
  // Both charts must be in Lab before they are joined, as the result feeds a profile's inverse
  // transform. Each column is one colour.
  const BVMatrix rgb = CreatePredefinedChart(kChartRGBLarge);
  BVStandardRGBTrafo screen(kColorRGB, kColorLab, BVStandardRGBTrafo::kECIRGB18);
  return ConcatColumns(ConvertColors(kColorLab, screen.ApplyMatrix(rgb)),
                       CreatePredefinedChart(kChartLab756));
}

}  // namespace

BVPtr<BVICCProfile> GetCMYReferenceProfile() {
  const char kName[] = "CMYKToCMYReference.icc";
  return GetLink(kName, kName, true, nullptr, [](BVICCProfileLink& link) {
    const auto trafo = BVNew<BVDefaultColorTrafo>(kColorCMYK, kColorCMY);
    SetDeviceLinkLut(link, trafo.Get(), kTableEntries, kTableEntries, kSeparationGrid, false);
  });
}

// Inverts by example: the candidate separates Lab samples to CMYK, the reference link turns that
// CMYK into CMY, and the pairs are interpolated from CMY back to CMYK. Column n of both matrices
// must stay the same colour.
BVPtr<BVICCProfile> GetSeparationLink(BVProfileSpec& candidate, const BVString& key,
                                      BVProgress* progress) {
  return GetLinkOf(candidate, key, "_separation.icc", progress, [&](BVICCProfileLink& link) {
    const BVPtr<BVTrafo> separate = candidate.GetProfile()->GetInverseTrafo(0);
    const BVMatrix cmyk = separate->ApplyMatrix(GetSampleColors());
    BVMatrix cmy = GetCMYReferenceProfile()->GetForwardTrafo(0)->ApplyMatrix(cmyk);
    cmy.SetType(kColorCMY);
    const BVPtr<BVTrafo> table =
        NewColorInterpolationTrafo(cmy, cmyk, kInterpolateTable, kSeparationGrid);
    SetDeviceLinkLut(link, table.Get(), kTableEntries, kTableEntries, kSeparationGrid, false,
                     progress);
  });
}

BVPtr<BVICCProfile> GetIntegrityLink(BVProfileSpec& candidate, const BVString& key,
                                     BVProgress* progress) {
  return GetLinkOf(candidate, key, "_integrity.icc", progress, [&](BVICCProfileLink& link) {
    const auto trafo = BVNew<BVOptimizeDCSIntegrityTrafo>();
    // The profile has to be set before SetDeviceLinkLut, which samples the transform.
    trafo->SetProfile(*candidate.GetProfile());
    SetDeviceLinkLut(link, trafo.Get(), kTableEntries, kTableEntries, kIntegrityGrid, false,
                     progress);
  });
}
