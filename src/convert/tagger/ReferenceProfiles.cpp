#include "convert/tagger/ReferenceProfiles.h"

#include "base/core/Progress.h"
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

constexpr i32 kTableEntries = 256;
constexpr i32 kSeparationGrid = 17, kIntegrityGrid = 11;

bool Exists(const BVFileSpec& file) {
  return platform::CanRead(file.GetSystemPath().CStr());
}

// Where a link is, or is to be written.
BVFileSpec FindPlace(const BVString& name) {
  const BVFileSpec installed("Profiles/" + name, BVFileSpec::kApplicationFolder);
  if (Exists(installed)) return installed;
  return BVFileSpec(BVGlobalSettings::GetString("ApplicationName") + "/" + name,
                    BVFileSpec::kSharedFolder);
}

void WriteLink(BVICCDeviceProfileLink& link, const BVFileSpec& file) {
  const BVString application = BVGlobalSettings::GetString("ApplicationName");
  link.SetCopyright("Copyright by " + application);
  link.SetDescription(file.GetName());
  link.SetSequenceDescription();
  link.GetHeader().creator = BVGlobalSettings::GetString("ProfileCreator", "Bnvt").ToSignature();
  std::string failed;
  if (const i32 error = platform::MakeFolders(file.GetFolder().CStr(), &failed)) {
    BVError::ThrowSystemError(error, failed.c_str());
  }
  link.WriteFile(file);
}

// Makes the link unless there is one.
template <class Fill>
BVFileSpec GetLink(const BVString& name, BVProgress* progress, Fill fill) {
  if (progress) progress->SetProgress(0);
  const BVFileSpec file = FindPlace(name);
  if (!Exists(file)) {
    const auto link = BVNew<BVICCDeviceProfileLink>();
    fill(*link);
    WriteLink(*link, file);
  }
  if (progress) progress->SetProgress(1);
  return file;
}

// Colours all over what presses print and screens show.
BVMatrix GetSampleColors() {
  const BVMatrix rgb = CreatePredefinedChart(kChartRGBLarge);
  BVStandardRGBTrafo screen(kColorRGB, kColorLab, BVStandardRGBTrafo::kECIRGB18);
  return ConcatColumns(ConvertColors(kColorLab, screen.ApplyMatrix(rgb)),
                       CreatePredefinedChart(kChartLab756));
}

}  // namespace

BVFileSpec GetCMYReferenceProfile() {
  return GetLink("CMYKToCMYReference.icc", nullptr, [](BVICCProfileLink& link) {
    const auto trafo = BVNew<BVDefaultColorTrafo>(kColorCMYK, kColorCMY);
    SetDeviceLinkLut(link, trafo.Get(), kTableEntries, kTableEntries, kSeparationGrid, false);
  });
}

BVFileSpec GetSeparationLink(BVProfileSpec& candidate, const BVString& key, BVProgress* progress) {
  return GetLink(key + "_separation.icc", progress, [&](BVICCProfileLink& link) {
    const BVPtr<BVTrafo> separate = candidate.GetProfile()->GetInverseTrafo(0);
    const BVMatrix cmyk = separate->ApplyMatrix(GetSampleColors());
    BVMatrix cmy =
        BVProfileSpec(GetCMYReferenceProfile()).GetProfile()->GetForwardTrafo(0)->ApplyMatrix(cmyk);
    cmy.SetType(kColorCMY);
    const BVPtr<BVTrafo> table =
        NewColorInterpolationTrafo(cmy, cmyk, kInterpolateTable, kSeparationGrid);
    SetDeviceLinkLut(link, table.Get(), kTableEntries, kTableEntries, kSeparationGrid, false,
                     progress);
  });
}

BVFileSpec GetIntegrityLink(BVProfileSpec& candidate, const BVString& key, BVProgress* progress) {
  return GetLink(key + "_integrity.icc", progress, [&](BVICCProfileLink& link) {
    const auto trafo = BVNew<BVOptimizeDCSIntegrityTrafo>();
    trafo->SetProfile(*candidate.GetProfile());
    SetDeviceLinkLut(link, trafo.Get(), kTableEntries, kTableEntries, kIntegrityGrid, false,
                     progress);
  });
}
