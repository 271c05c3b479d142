#include "convert/job/SpotColorReportTool.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <string>

#include "base/core/AskHost.h"
#include "base/core/Debug.h"
#include "base/platform/System.h"
#include "base/settings/Language.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "convert/job/Job.h"
#include "convert/setup/OptionValues.h"
#include "icc/profile/ProfileInks.h"
#include "icc/profile/ProfileSpec.h"
#include "image/codec/PixMapCodec.h"
#include "report/PDFWriter.h"

namespace {

// Which of its colours a document shows first says nothing.
BVArray<BVSpotColorReportItem> OrderAsLibrary(const BVArray<BVSpotColorReportItem>& items,
                                              const BVSpotColorsLib& library) {
  BVArray<BVSpotColorReportItem> ordered;
  BVArray<bool> isTaken(items.GetCount());
  for (i32 color = 0; color < library.GetItemCount(); ++color) {
    const BVString name = library.GetItemName(color);
    for (i32 i = 0; i < items.GetCount(); ++i) {
      if (isTaken.GetAt(i) || items.GetAt(i).GetName() != name) continue;
      isTaken[i] = true;
      ordered.Add(items.GetAt(i));
      break;
    }
  }
  return ordered;
}

// Spot colours of the source that stay as they are for want of a profile, with the reason where the
// conversion tells one. Some of them have a record of what would have become of them.
std::map<std::string, BVString> FindUnconverted(const BVReport& report,
                                                const BVInkColorSpace& deviceInks) {
  std::set<std::string> processed;
  BVInkColorSpace known = deviceInks;  // inks whose names differ in case alone share a record
  for (i32 i = 0; i < report.GetListCount("SpotColorProcessed"); ++i) {
    const BVString name = report.GetListRecord("SpotColorProcessed", i)->GetString("Name");
    processed.insert(name.CStr());
    known.AddChannel(name);
  }
  std::map<std::string, BVString> unconverted;
  std::set<std::string> inks;
  for (i32 i = 0; i < report.GetListCount("SpotColors"); ++i) {
    const BVString ink = report.GetListValue("SpotColors", i);
    inks.insert(ink.CStr());
    const bool isKnown = processed.contains(ink.CStr()) || known.HasChannel(ink);
    if (!isKnown && ink != "All" && ink != "None") unconverted[ink.CStr()] = ink;
  }
  for (const char* list : {"MissingSource", "MissingDestination"}) {
    for (i32 i = 0; i < report.GetListCount(list); ++i) {
      const BVString line = report.GetListValue(list, i);  // "Gold: press.icc is not installed"
      for (i32 end = line.FindChar(':'); end >= 0; end = line.FindChar(':', end + 1)) {
        const std::string ink = line.Mid(0, end).CStr();  // which may have a colon, too
        if (inks.contains(ink)) unconverted[ink] = line;
      }
    }
  }
  return unconverted;
}

// The profile of the destination, or null.
BVPtr<BVICCProfile> FindDevice(const BVDataBase& configuration) {
  BVConfiguration keys{BVDataBase()};
  keys.SetString(key::DstProfile, GetSetting(configuration, key::DstProfile));
  keys.ResolveProfileReferences();
  BVProfileSpec device = MakeProfileSpec(keys.Get(key::DstProfile));
  const bool isThere = device.HasProfile() || BVSystem::FileExists(device);
  return isThere ? device.GetProfile() : nullptr;
}

// In cells, since some documents hold nothing but tables.
void WriteLines(BVDocWriter& writer, const BVArray<BVString>& lines) {
  const BVDocWriterStateGuard state(&writer);
  writer.SetOption("TableBorder", "0");
  writer.SetOption("CellWidths", "600");
  writer.BeginTable(1);
  for (const BVString& line : lines) writer.TextCell(line);
  writer.EndTable();
  writer.NewLine();
}

void WriteError(BVDocWriter& writer, const BVError& error) {
  WriteLines(writer, {Localize("SpotColorReportError"), LocalizeError(error),
                      Localize("SpotColorReportCheckConfig")});
}

}  // namespace

void BVSpotColorReportTool::ReadSettings(const BVDataBase& settings) {
  names_ = GetSetting(settings, key::Configurations).SplitAt('\t');
  sortOrder_ = GetSetting(settings, key::SortOrder);
  parts_ = GetSetting(settings, key::SpotColorReportFlags);
  subtitle_ = GetSetting(settings, key::SpotColorReportSubTitle);
  passwords_ = GetSetting(settings, key::PDFPasswords);
  logo_ = BVFileSpec(GetSetting(settings, key::SpotColorReportLogo));
  if (!BVSystem::FileExists(logo_)) logo_ = BVFileSpec("logo.jpg", BVFileSpec::kApplicationFolder);
}

BVArray<BVDataBase> BVSpotColorReportTool::FindConfigurations() const {
  const BVConfiguration& configurations = server_.GetConfigurations();
  const BVMutexLock lock = server_.Lock();
  BVArray<BVDataBase> found;
  for (const BVString& name : names_) {
    const i32 position = configurations.FindPresetByValue(key::Name, name, false);
    if (position < 0) continue;
    BVDataBase configuration;
    configurations.GetPresetData(position, configuration);
    if (GetSetting(configuration, key::ConfigurationType) == BVConfiguration::kConversion &&
        GetSetting(configuration, key::SpotColorsConversion) == kSpotsByRulesAndLibraries) {
      found.Add(configuration);
    }
  }
  return found;
}

BVArray<BVSpotColorReportTool::Section> BVSpotColorReportTool::Convert(BVProgress* progress) {
  const BVTimingStack timing("SpotColorReport");
  const BVArray<BVDataBase> configurations = FindConfigurations();
  const double count = configurations.GetCount();
  BVSubProgress part(progress, 0, 1);
  BVArray<Section> sections;
  for (const BVDataBase& configuration : configurations) {
    const i32 done = sections.GetCount();
    part.SetRange(done / count, (done + 1) / count);
    sections.Add(MakeSection(configuration, &part));
  }
  if (progress) progress->SetProgress(1);
  return sections;
}

BVSpotColorReportTool::Section BVSpotColorReportTool::MakeSection(const BVDataBase& configuration,
                                                                  BVProgress* progress) {
  const BVPtr<BVSpotColorReport> report = BVNew<BVSpotColorReport>();
  Section section = {configuration, report, {}};
  BVDataBase settings = configuration;
  if (!passwords_.IsEmpty()) settings.SetString(key::PDFPasswords, passwords_);
  BVFileSpec source = file_;
  BVFileRemover tempFiles;
  if (library_) {
    source = BVFileSpec::MakeTemporary("SpotColors", BVFileSpec::kPDF);
    tempFiles.Add(source);
    WriteSpotColorTestPDF(*library_, source, kColorCMYK);
    settings.SetString(key::PreferedSpotColorsLibs, library_->GetName());
  }
  try {
    const BVPtr<BVICCProfile> device = FindDevice(configuration);
    const BVArray<BVSpotColorReportItem> items =
        RunConversion(settings, source, device.GetOrNull(), progress, section.unconverted);
    report->SetItems(library_ ? OrderAsLibrary(items, *library_) : items);
    report->SetDeviceProfile(device);
  } catch (const BVError& error) {
    if (error.GetCode() == BVError::Cancel) throw;
    report->SetError(error);
  }
  report->Sort(sortOrder_);
  if (configuration.GetInt(key::ReportWarning["SpotColorDE"])) {
    report->SetDEWarningLimit(GetSetting(configuration, key::SpotColorDEWarningLimit));
  }
  return section;
}

BVArray<BVSpotColorReportItem> BVSpotColorReportTool::RunConversion(
    BVDataBase configuration, const BVFileSpec& source, const BVICCProfile* device,
    BVProgress* progress, BVArray<BVString>& unconverted) {
  configuration.SetInt(key::ProcessingMode, kModeAnalyse);
  configuration.SetString(key::DocumentConversionTrivoLink, "0");
  configuration.SetString(key::SpotColorTrafoReportMode, "1");
  BVReport report;
  const BVFileSpec output = BVFileSpec::MakeTemporary("SpotColorReport", source.DetectFileKind());
  BVFileRemover tempFiles;
  tempFiles.Add(output);
  ConversionJob job{.server = server_,
                    .trafoCache = *trafoCache_,
                    .input = source,
                    .outputs = {output},
                    .progress = progress,
                    .report = &report};
  ConvertFile(job, configuration);
  const std::map<std::string, BVString> staying =
      FindUnconverted(report, device ? GetProfileInkNames(*device, false) : BVInkColorSpace());
  if (!staying.empty()) unconverted.Add(Localize("SpotColorReportUnconverted"));
  for (const auto& [ink, line] : staying) unconverted.Add(line);
  BVArray<BVSpotColorReportItem> items;
  for (i32 i = 0; i < report.GetListCount("SpotColorProcessed"); ++i) {
    BVSpotColorReportItem item;
    item.ReadFromDataBase(*report.GetListRecord("SpotColorProcessed", i));
    if (!staying.contains(item.GetName().CStr())) items.Add(item);
  }
  return items;
}

void BVSpotColorReportTool::WriteReport(BVDocWriter& writer, BVProgress* progress) {
  constexpr double kConverted = 0.8;  // thousands of colours take their time to be written, too
  BVSubProgress conversion(progress, 0, kConverted);
  const BVArray<Section> sections = Convert(&conversion);
  BVSpotColorReport::BeginReport(
      writer, Localize("SpotColorReportTitle", "Spot Color Report"), subtitle_, logo_,
      GetSourceName() + " - " + BVSystem::GetCurrentDate().ToDateString());
  if (sections.IsEmpty()) WriteLines(writer, {Localize("SpotColorReportNoConfiguration")});
  const double length = (1 - kConverted) / std::max(sections.GetCount(), 1);
  for (i32 i = 0; i < sections.GetCount(); ++i) {
    const BVHostScope scope(progress, kConverted + i * length, kConverted + (i + 1) * length);
    WriteSection(writer, sections.GetAt(i));
  }
  writer.End();
  if (progress) progress->SetProgress(1);
}

void BVSpotColorReportTool::WriteSection(BVDocWriter& writer, const Section& section) const {
  if (parts_ & kConfiguration) {
    constexpr i32 kRoom = 200;  // in points, with the first colours below it
    writer.NewPage(kRoom);
    writer.Text("\n");
    WriteConfigurationInfo(writer, section.configuration);
  }
  const BVSpotColorReport& report = *section.report;
  if (report.GetError().GetCode()) return WriteError(writer, report.GetError());
  if (!section.unconverted.IsEmpty()) WriteLines(writer, section.unconverted);
  if (report.IsEmpty()) {
    if (section.unconverted.IsEmpty()) WriteLines(writer, {Localize("SpotColorReportNoColors")});
    return;
  }
  if (parts_ & kTable) report.WriteTableSection(writer);
  if (!(parts_ & kChart)) return;
  report.WriteChart(writer, GetSetting(section.configuration, key::Name));
}

void BVSpotColorReportTool::WriteConfigurationInfo(BVDocWriter& writer,
                                                   const BVDataBase& configuration) const {
  const BVDocWriterStateGuard state(&writer);
  writer.SetOption("Bold", "1");
  writer.SetOption("TableBorder", "0");
  writer.SetOption("CellAlign", "Left Left");
  writer.SetOption("HTML.CellWidths", "130 1000");
  writer.SetOption("PDF.CellWidths", "100 500");
  BVString profile = BVFileSpec(GetSetting(configuration, key::DstProfile)).GetName();
  if (profile.IsEmpty()) {
    profile = Localize("Unknown");
  } else if (GetSetting(configuration, key::CorrectionMode) == 1) {
    profile += " (" + Localize("with correction") + ")";
  }
  const BVString rows[][2] = {{"Configuration", GetSetting(configuration, key::Name)},
                              {"Destination profile", profile},
                              {"SpotColorsSource", GetSourceName()}};
  writer.BeginTable(2);
  for (const auto& [label, value] : rows) {
    writer.TextCell(Localize(label) + ":");
    writer.TextCell(value);
  }
  writer.EndTable();
  writer.StyledText("\n", "LineHeight", "0.5");
}

void BVSpotColorReportTool::WriteMeasurementData(const BVFileSpec& file, BVProgress* progress) {
  const BVArray<Section> sections = Convert(progress);
  const auto fail = [](const char* key) {
    BVRaise(BVError::NoMeasurementData, "BVSpotColorReport", __LINE__, Localize(key).CStr());
  };
  if (sections.IsEmpty()) fail("SpotColorReportNoConfiguration");
  BVArray<BVColorChart> charts;
  const BVError* error = nullptr;  // the first one
  for (const Section& section : sections) {
    if (section.report->GetError().GetCode()) {
      if (!error) error = &section.report->GetError();
      continue;
    }
    BVColorChart chart = section.report->GetLabChart();
    if (!chart.GetDataCount() || !chart.GetDataAt(0).GetCols()) continue;
    if (charts.IsEmpty()) {
      chart.SetInfoValue("ORIGINATOR", kWriterName);
      chart.SetInfoValue("FILE_DESCRIPTOR", file.GetBaseName());
    }
    chart.SetInfoValue("TABLE_DESCRIPTOR", GetSetting(section.configuration, key::Name));
    charts.Add(chart);
  }
  if (charts.GetCount() > 1) return SaveChartsAsCGATS(charts, file);
  if (charts.GetCount() == 1) return charts[0].SaveFile(file);
  if (error) throw BVError(*error);
  fail("SpotColorReportNoValues");
}

void WriteSpotColorTestPDF(const BVSpotColorsLib& library, const BVFileSpec& file, u32 colorType) {
  BVPDFWriter writer;
  writer.Begin();
  for (i32 i = 0; i < library.GetItemCount(); ++i) {
    const BVString name = library.GetItemName(i), space = "CS" + BVString().FromInt(i);
    BVVector color = ConvertColor(colorType, library.GetItem(i).GetColor());
    for (i32 channel = 0; channel < color.GetDim(); ++channel) {
      color[channel] = std::floor(color[channel] + 0.5);
    }
    if (i > 0) writer.Text(", ");
    writer.SetColorOption("SpotColor." + name, color);
    writer.AddDeviceNColorSpace(space, BVInkColorSpace(name));
    writer.SetOption("ColorSpace", space);
    writer.SetOption("Color", "1 ");
    writer.Text(name);
  }
  writer.Text("\n");
  writer.End();
  writer.WriteToFile(file);
}
