// ICC profiles as files of charts.
#include "base/settings/GlobalSettings.h"
#include "chart/format/ChartFormats.h"
#include "chart/model/ColorChart.h"
#include "device/build/DefaultProfiles.h"
#include "device/build/ICCProfileAuto.h"
#include "icc/tag/ICCColorTags.h"
#include "icc/tag/ICCDataTags.h"

// Reads a chart from the named colours of an ICC profile and writes one into such a profile.
// Besides the colours, both directions carry the name of the reference profile, as a description
// in the sequence identifier tag. Saving writes one description and loading takes the last, so a
// saved name comes back.
void LoadChartFromICCProfile(BVColorChart& chart, const BVFileSpec& file) {
  BVICCProfile profile;
  profile.ReadFile(file);
  if (profile.GetDeviceClass() != FourCC("nmcl")) {
    BVRaise(BVError::UndefProc, "ColorChart", __LINE__,
            "Measured data in ICC profiles are not available in this build");
  }
  if (const auto* colors = BVCast<BVNamedColor2TypeTag>(profile.FindTag(FourCC("ncl2")))) {
    // The assignment replaces the whole chart, so the file and the reference profile can only be
    // set after it.
    chart = colors->GetColorChart();
    chart.SetFileSpec(file);
  }
  // What the device values are meant for.
  if (const auto* sources = BVCast<BVICCSequenceIdentifierTag>(profile.FindTag(FourCC("psid")))) {
    const BVArray<BVICCSequenceIdentifierTag::Record> records = sources->GetRecords();
    // An empty list has no last record to ask.
    if (!records.IsEmpty()) {
      chart.SetInfoValue(BVChartInfo::kReferenceProfile, records.Last().description->GetText());
    }
  }
}

void SaveChartAsICCProfile(const BVColorChart& chart, const BVFileSpec& file) {
  // Raised before the file is touched.
  if (chart.GetData(0).IsEmpty()) {
    BVRaise(BVError::IndexError, "ColorChart", __LINE__, "No colours to write");
  }
  BVICCProfileAuto profile;
  profile.SetNamedColors(chart);
  profile.SetCopyright(GetProfileCopyright());
  profile.GetHeader().creator =
      BVGlobalSettings::GetString("ProfileCreator", "Bnvt", true).ToSignature();
  profile.SetDescription(file.GetName());
  const BVString source = chart.GetInfoValue(BVChartInfo::kReferenceProfile);
  // Without a reference the tag is left out, not written with an empty name.
  if (!source.IsEmpty()) {
    const auto tag = BVNew<BVICCSequenceIdentifierTag>();
    tag->AddDescription(source);
    profile.AddTag(tag);
  }
  profile.WriteFile(file);
}
