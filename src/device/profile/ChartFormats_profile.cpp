// ICC profiles as files of charts.
#include "base/settings/GlobalSettings.h"
#include "chart/format/FormatRegistry.h"
#include "chart/model/ColorChart.h"
#include "device/profile/DefaultProfiles.h"
#include "device/profile/ICCProfileAuto.h"
#include "icc/profile/ProfileMeasurements.h"
#include "icc/tag/ICCColorTags.h"
#include "icc/tag/ICCDataTags.h"

namespace {

// A table of named colours replaces the whole chart, so it has to be read before anything is set
// on it. Without the tag the chart stays as it came.
void ReadNamedColors(BVColorChart& chart, const BVICCProfile& profile) {
  if (const auto* colors = BVCast<BVNamedColor2TypeTag>(profile.FindTag(FourCC("ncl2")))) {
    chart = colors->GetColorChart();
  }
  // What the device values are meant for.
  if (const auto* sources = BVCast<BVICCSequenceIdentifierTag>(profile.FindTag(FourCC("psid")))) {
    const BVArray<BVICCSequenceIdentifierTag::Record> records = sources->GetRecords();
    if (!records.IsEmpty()) {
      // With several records the last one counts. SaveChartAsICCProfile writes a single one, which
      // therefore comes back from here.
      chart.SetInfoValue(BVChartInfo::kReferenceProfile, records.Last().description->GetText());
    }
  }
}

void ReadMeasurements(BVColorChart& chart, const BVICCProfile& profile, const BVFileSpec& file) {
  BVChartInfo info;
  // Both calls ask for the same order, since a column of device values and the same column of
  // colours must belong to one patch.
  const BVMatrix device = GetProfileMeasurementData(profile, kMeasurementsNewFirst, &info);
  const BVMatrix cie = GetProfileMeasurementData(profile, kMeasurementsNewFirst | kMeasurementsCIE);
  chart.CopyInfo(info);
  if (profile.GetDeviceClass() == FourCC("mntr") || profile.GetDeviceClass() == FourCC("prtr")) {
    // Set after CopyInfo, so that for monitors and printers the name of this file wins over a
    // reference among the copied entries.
    chart.SetInfoValue(BVChartInfo::kReferenceProfile, file.GetName());
  }
  if (!device.IsEmpty()) chart.SetData(device, BVColorChart::kReplaceType);
  if (!cie.IsEmpty()) chart.SetData(cie, BVColorChart::kReplaceType);
  if (!device.IsEmpty() || !cie.IsEmpty()) chart.DeriveChannelInfo();
}

// A document that nobody can read does not keep the chart from what else the profile has.
void ReadEmbeddedCxF(BVColorChart& chart, const BVICCProfile& profile) {
  const BVString text = GetEmbeddedCxF(profile);
  if (text.IsEmpty()) return;
  try {
    BVColorChart document;
    document.ReadText(text, BVFileSpec::kCxF);
    // The text is parsed into a chart of its own and checked first. If it fails or has no data,
    // the caller's chart is still untouched.
    if (document.GetDataCount() == 0) return;
    // The document may have another number of colours, two in the table and one in the document
    // for example, so old and new data are not mixed.
    chart.RemoveAllData();
    for (const BVMatrix& data : document.GetAllData()) {
      chart.SetData(data, BVColorChart::kReplaceType);
    }
    chart.CopyInfo(document.GetInfo());
  } catch (const BVError& error) {
    // Cancelling is no matter of a damaged document and has to reach the caller.
    if (error.GetCode() == BVError::Cancel) throw;
  }
}

void LoadChartFromICCProfile(BVColorChart& chart, const BVFileSpec& file) {
  BVICCProfile profile;
  profile.ReadFile(file);
  const bool isNamed = profile.GetDeviceClass() == FourCC("nmcl");
  if (isNamed) {
    ReadNamedColors(chart, profile);
  } else {
    ReadMeasurements(chart, profile, file);
  }
  // Comes after the readers, as ReadNamedColors assigns a whole chart and would overwrite it.
  chart.SetFileSpec(file);
  // Of named colours it may have the spectra.
  if (isNamed || chart.GetDataCount() == 0) ReadEmbeddedCxF(chart, profile);
}

// Of named colours.
void SaveChartAsICCProfile(const BVColorChart& chart, const BVFileSpec& file) {
  // Checked before anything is written, so that a chart without colours leaves no file behind.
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
  // ReadNamedColors takes the reference back from this tag. Without a reference there is no tag,
  // and the chart that is read gets no entry from it.
  if (!source.IsEmpty()) {
    const auto tag = BVNew<BVICCSequenceIdentifierTag>();
    tag->AddDescription(source);
    profile.AddTag(tag);
  }
  profile.WriteFile(file);
}

BVString ReadEmbeddedCxFText(const BVFileSpec& file) {
  BVICCProfileBasic profile;
  profile.ReadFile(file);
  return GetEmbeddedCxF(profile);
}

// The three functions are handed over while this constant is constructed; nothing else here calls
// them.
const ChartFormat kProfiles({BVFileSpec::kProfile}, LoadChartFromICCProfile, SaveChartAsICCProfile,
                            ReadEmbeddedCxFText);

}  // namespace
