// Compares what configurations make of spot colours: those of a document, or all of a library. Each
// configuration converts the source on trial, and has a section in the one report, or a table of
// measurements in the one file. A tool serves one job, on its thread.
#pragma once

#include "base/settings/DataBase.h"
#include "convert/setup/ColorServer.h"
#include "match/ICCTrafoMgr.h"
#include "report/SpotColorReport.h"

class BVSpotColorReportTool {
 public:
  enum Parts : i32 { kTable = 1, kChart = 2, kConfiguration = 4 };

  explicit BVSpotColorReportTool(BVColorServer& server) : server_(server) {}

  // "Configurations", names with tabs between them; "SpotColorReportFlags", the parts of a section;
  // "SortOrder"; "SpotColorReportSubTitle" and "SpotColorReportLogo"; "PDFPasswords" of the source.
  void ReadSettings(const BVDataBase& settings);
  void SetSourceFile(const BVFileSpec& file) { file_ = file; }
  // One of the libraries of the process, in place of a file.
  void SetSpotColorsLib(const BVPtr<BVSpotColorsLib>& library) { library_ = library; }

  // Configurations that do not convert spot colours by rules and libraries are left out. One that
  // fails has its error in its section. Where nothing is left, the report says so.
  void WriteReport(BVDocWriter& writer, BVProgress* progress);
  // The colours that the devices give. Several tables need a text file. When no configuration
  // works, the error of the first is raised; colours without values of a device are error 59.
  void WriteMeasurementData(const BVFileSpec& file, BVProgress* progress);

 private:
  struct Section {
    BVDataBase configuration;
    BVPtr<BVSpotColorReport> report;
    BVArray<BVString> unconverted;  // colours that stay as they are for want of a profile, and why
  };

  BVString GetSourceName() const { return library_ ? library_->GetName() : file_.GetName(); }
  BVArray<BVDataBase> FindConfigurations() const;
  BVArray<Section> Convert(BVProgress* progress);
  Section MakeSection(const BVDataBase& configuration, BVProgress* progress);
  BVArray<BVSpotColorReportItem> RunConversion(BVDataBase configuration, const BVFileSpec& source,
                                               const BVICCProfile* device, BVProgress* progress,
                                               BVArray<BVString>& unconverted);
  void WriteSection(BVDocWriter& writer, const Section& section) const;
  void WriteConfigurationInfo(BVDocWriter& writer, const BVDataBase& configuration) const;

  BVColorServer& server_;
  const BVPtr<BVICCTrafoMgr> trafoCache_ = BVNew<BVICCTrafoMgr>();  // for all configurations
  BVFileSpec file_;
  BVPtr<BVSpotColorsLib> library_;
  BVArray<BVString> names_;
  i32 sortOrder_ = BVSpotColorReport::kAsGiven;
  i32 parts_ = kTable;
  BVString subtitle_, passwords_;
  BVFileSpec logo_;
};

// A document that shows every colour of a library by its name, written in that colour.
void WriteSpotColorTestPDF(const BVSpotColorsLib& library, const BVFileSpec& file, u32 colorType);
