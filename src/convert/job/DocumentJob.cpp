// The conversion of a document, an image or a measurement under one configuration.
#include <set>
#include <string>

#include "base/core/Error.h"
#include "base/platform/System.h"
#include "base/settings/ReportWarning.h"
#include "chart/model/ColorChart.h"
#include "color/space/Colors.h"
#include "convert/job/DocumentSteps.h"
#include "convert/job/JobSetup.h"
#include "convert/pdf/Leftovers.h"
#include "convert/pdf/PagePaint.h"
#include "convert/pdf/SpotRules.h"
#include "convert/setup/OptionValues.h"
#include "convert/setup/Passwords.h"
#include "icc/profile/ProfileDamage.h"
#include "match/ICCColorMatcher.h"
#include "pdf/document/Info.h"
#include "pdf/document/OutputIntents.h"
#include "pdf/document/PageRange.h"

namespace {

class DocumentJob {
 public:
  DocumentJob(ConversionJob& job, const BVDataBase& configuration, Nesting nesting);

  bool RunByOutputIntents(const BVDataBase& configuration) {
    return ConvertByOutputIntents(job_, info_.GetDocument(), configuration, info_.nesting);
  }
  void Run();

 private:
  void CheckRequest();
  void PrepareColors();
  void ReduceTransparency();
  void SetElementDefaults(const char* value);
  void Convert();
  void ConvertImages();
  void ConvertMeasurement();
  void Deliver();
  bool EndsInLight() const;
  void ReportLostOverprint();
  void ReportFindings();
  bool Finds(const char* key) const { return job_.report->GetValue(key).ToBool(); }
  void Warn(const char* name) { ReportWarning(name, &options_, job_.report); }

  ConversionJob& job_;
  ProcessingInfo info_;
  u32 kind_;
  const bool isPDF_;
  BVConfiguration keys_;  // a copy for this file alone
  BVICCColorMatcher matcher_;
  BVDataBase options_;
  BVPtr<BVPixMapProcessor> imageProcessor_;
  BVSubProgress halfProgress_;
  BVProgress* progress_;
  bool isDelivered_ = true;  // not only an analysis
  bool countsInk_ = false;
};

bool IsImage(u32 kind) {
  return kind == BVFileSpec::kPhotoshop || kind == BVFileSpec::kJPEG || kind == BVFileSpec::kTIFF ||
         kind == BVFileSpec::kJPEG2000 || kind == BVFileSpec::kPPM;
}

DocumentJob::DocumentJob(ConversionJob& job, const BVDataBase& configuration, Nesting nesting)
    : job_(job),
      info_(job, nesting, RevealPasswords(GetSetting(configuration, key::PDFPasswords))),
      kind_(job.input.DetectFileKind()),
      isPDF_(kind_ == BVFileSpec::kPDF),
      matcher_(&job.trafoCache),
      halfProgress_(job.progress, 0.5, 1),
      progress_(job.progress) {
  matcher_.SetRequesterName(BVString().FromInt(job.number));
  keys_.SelectPreset("copy");
  keys_.SetCurrentData(configuration);
  keys_.RemoveKey(key::ReadOnly);  // the copy is there to be changed
}

// What could only end in a file that no program opens.
void DocumentJob::CheckRequest() {
  if (!isPDF_ || keys_.Get(key::ProcessingMode) != kModeConvert) return;
  const BVFileSpec& output = job_.GetOutput();
  const bool mayBecomeImages = keys_.Get(key::TR_Reduce) && keys_.Get(key::TR_Rasterize);
  if (IsImage(output.GetFileKind()) && output.GetFileKind() != job_.input.GetFileKind() &&
      !mayBecomeImages) {
    BVRaise(BVError::FormatErr, "ColorServer", __LINE__,
            ("A PDF document does not become an image: " + job_.input.GetName()).CStr());
  }
  const i32 option = keys_.Get(key::PageRangeOption);
  if (option != PDFPageRange::kOnlyListed && option != PDFPageRange::kRemoveListed) return;
  i32 kept = 0;
  PDFPageRange(keys_.Get(key::PageRange), option)
      .GetSelectedPagesText(info_.GetPDFInfo().GetPages().GetCount(), &kept);
  if (!kept) BVRaise(BVError::SyntaxError, "ColorServer", __LINE__, "PageRange keeps no page");
}

// Profiles that the document refers to may lie beside it; nothing else is read from there.
BVProfileSpec ReadOutputProfile(PDFDoc& document, const BVFileSpec& file) {
  struct Access {
    ~Access() { document.SetExternalDataFolder(BVString()); }
    PDFDoc& document;
  };
  const Access access{document};
  document.SetExternalDataFolder(file.GetFolder());
  return GetPDFXOutputProfile(&document, true, nullptr);
}

void DocumentJob::PrepareColors() {
  BVProfileSpec outputIntent;
  BVDocumentSpotColors spotColors;
  if (isPDF_) {
    outputIntent = ReadOutputProfile(info_.GetDocument(), job_.input);
    if (outputIntent.HasProfile() && !HasAllTrafos(*outputIntent.GetProfile(), true)) {
      outputIntent = BVProfileSpec();
      Warn("EmbeddedProfileCorrupt");
    }
    spotColors = GetDocumentSpotColors(info_.GetPDFInfo());
  }
  SetupColorMatcher(job_, keys_, kind_, outputIntent, spotColors, matcher_);
  CheckRequest();
  keys_.GetCurrentData(info_.settings);
  info_.sourceProfile = matcher_.settings.docColorSpaceProfile;
  info_.usesSourceProfile =
      info_.sourceProfile.IsDefined() && !(outputIntent.IsDefined() && keys_.Get(key::PreferOISrc));
  info_.losesOverprint = isPDF_ && info_.GetPDFInfo().HasOverprint() &&
                         keys_.Get(key::Conversion[kCMYKVector]) > 0 && EndsInLight();
}

bool DocumentJob::EndsInLight() const {
  BVProfileSpec output = matcher_.settings.dstProfile;
  if (!output.IsDefined()) output = info_.sourceProfile;
  try {
    return output.IsDefined() && !BVColors::IsInkType(output.GetProfile()->GetColorSpace());
  } catch (const BVError&) {
    return false;  // colours that need the profile will tell
  }
}

// Where nothing was flattened. White needs no line of its own on these pages.
void DocumentJob::ReportLostOverprint() {
  if (!info_.losesOverprint || info_.nesting != Nesting::kNone ||
      job_.report->GetValue("TransparencyReductionDone") == "1") {
    return;
  }
  constexpr char kList[] = "PagesToCheck";
  BVReport& report = *job_.report;
  const BVArray<i32> pages =
      FindPDFPages(info_.GetPDFInfo().GetPages(), &PDFPagePaint::printsOverOthers);
  std::set<std::string> white;
  for (const i32 page : pages) {
    white.insert("Page " + std::to_string(page) + ": " + PDFLeftovers::kHiddenWhite);
  }
  for (i32 i = report.GetListCount(kList) - 1; i >= 0; --i) {
    if (white.contains(report.GetListValue(kList, i).CStr())) report.RemoveListEntry(kList, i);
  }
  for (const i32 page : pages) {
    report.AddToList(
        kList, BVString::Format("Page %d: colors that overprint hide what is below them", page));
    Warn("OverprintHidesColors");
  }
}

void DocumentJob::SetElementDefaults(const char* value) {
  for (const BVKeyName& key :
       {key::HandleCompositePaint, key::OptimizeElements, key::DuplicateImages}) {
    keys_.SetDefault(key, value);
  }
}

void DocumentJob::ReduceTransparency() {
  ::ReduceTransparency(info_, keys_, progress_);
  MatchOutputsToFiles(info_);
  kind_ = info_.currentFiles.GetAt(0).GetFileKind();
  if (info_.isRasterized) {
    // Spot colours are channels of images now, and rules by their names find them no more.
    if (keys_.Get(running::SpotColorMode) == kSpotsByAlternate) {
      keys_.SetInt(running::SpotColorMode, kSpotsByCheckedRules);
      keys_.SetString(key::DefaultSpotColorOption, "1");
      if (matcher_.settings.spotColorRules) {
        BVSpotColorRule rule;
        rule.SetName("*");
        rule.conversion = BVSpotColorRule::kFromAlternate;
        matcher_.settings.spotColorRules->AddItemCopy(rule);
      }
    }
    keys_.SetDefault(key::OptimizeCalcInkAmount, "1");
  } else if (keys_.Get(key::TR_PreserveOverprintEffects)) {
    SetElementDefaults("1");
  }
  const i32 range = keys_.Get(key::PageRangeOption);
  const bool hasNewPages = info_.currentFiles.GetAt(0) != job_.input;
  if (hasNewPages && info_.IsProtected()) {
    const char* const note =
        "The result is not protected: its pages were drawn by another program.";
    BVStream::Printf(job_.log, "%s\n", note);
    if (job_.report) job_.report->AddToList("InternalInfo", note);
  }
  if (hasNewPages && (range == PDFPageRange::kOnlyListed || range == PDFPageRange::kRemoveListed)) {
    keys_.SetString(key::PageRangeOption, "0");  // the other pages are gone already
  }
}

void DocumentJob::Convert() {
  if (kind_ == BVFileSpec::kPDF) {
    const BVFileSpec output = job_.GetOutput();
    ConvertPDF(info_, output, options_, matcher_, imageProcessor_.GetOrNull(), progress_);
    if (isDelivered_) info_.currentFiles = {output};
  } else if (IsImage(kind_)) {
    ConvertImages();
  } else if (kind_ == BVFileSpec::kText) {
    ConvertMeasurement();
  } else {
    BVRaise(BVError::FormatErr, "ColorServer", __LINE__, job_.input.GetName().CStr());
  }
}

void DocumentJob::ConvertImages() {
  const i32 count = job_.outputs.GetCount();
  BVSubProgress progress(progress_, 0, 1);
  for (i32 i = 0; i < count; ++i) {
    progress.SetRange(double{1} * i / count, double{1} * (i + 1) / count);
    BVFileSpec output = job_.outputs.GetAt(i);
    ConvertImage(info_, info_.currentFiles.GetAt(i), output, options_, matcher_,
                 imageProcessor_.GetOrNull(), &progress, countsInk_);
    job_.outputs[i] = output;
  }
  if (isDelivered_) info_.currentFiles = job_.outputs;
}

void DocumentJob::ConvertMeasurement() {
  BVColorChart chart(info_.currentFiles.GetAt(0));
  BVMatrix colors = chart.GetData(kClassDevice);
  if (colors.IsEmpty()) colors = chart.GetData(kClassCIE);
  if (const BVPtr<BVTrafo> trafo = matcher_.GetTrafo(kUseImage, colors.GetType())) {
    chart.SetData(trafo->ApplyMatrix(colors, progress_), BVColorChart::kReplaceClass);
  }
  if (!isDelivered_) return;
  chart.SaveFile(job_.GetOutput());
  info_.currentFiles = job_.outputs;
}

void DocumentJob::Deliver() {
  const BVArray<BVFileSpec>& files = info_.currentFiles;
  if (files.GetCount() != job_.outputs.GetCount()) {
    BVRaise(BVError::GeneralErr, "ColorServer", __LINE__);
  }
  for (i32 i = 0; i < files.GetCount(); ++i) {
    const BVFileSpec &file = files.GetAt(i), &output = job_.outputs.GetAt(i);
    if (file.GetFileKind() != output.GetFileKind()) {
      BVRaise(BVError::GeneralErr, "ColorServer", __LINE__);
    }
    if (file == output) continue;
    if (progress_) progress_->SetStatusText("Copying...");
    BVSystem::CopyFile(file, output);
    if (progress_) progress_->SetStatusText("");
  }
}

void DocumentJob::ReportFindings() {
  if (GetSetting(options_, key::TestWarnings)) {
    for (i32 i = 0; i < GetReportWarningCount(); ++i) Warn(GetReportWarningName(i).CStr());
  }
  if (info_.nesting != Nesting::kPreprocessing) {
    if (Finds("NEW.HasTransparency")) Warn("HasTransparencyAfterConversion");
    if (Finds("NEW.HasOverprint")) Warn("HasOverprintAfterConversion");
  }
  if (info_.HasPDFInfo() && info_.GetPDFInfo().GetPrintingOrder().GetChannelCount()) {
    Warn("HasPrintingOrder");
  }
  if (Finds("HasTransparency")) Warn("HasTransparency");
  if (Finds("HasOverprint")) Warn("HasOverprint");
  if (!keys_.Get(key::TR_Reduce)) return;
  BVReport& report = *job_.report;
  if (report.GetValue("TransparencyReductionDone") != "1") {
    report.SetValue("TransparencyReduction", "TransparencyReductioNotNeeded");
    return;
  }
  report.SetValue("TransparencyReduction", "TransparencyReductioDone");
  const BVPresetCategory& presets = job_.server.GetTransparencyPresets();
  const i32 preset = presets.FindPreset(keys_.Get(key::TR_Preset));
  report.SetValue("TransparencyReductionPreset", keys_.Get(key::TR_Rasterize) ? "TR_Info_Rasterize"
                                                 : preset < 0
                                                     ? ""
                                                     : presets.GetPresetString(preset, "Name"));
}

void DocumentJob::Run() {
  PrepareColors();
  const i32 mode = keys_.Get(key::ProcessingMode);
  isDelivered_ = mode == kModeConvert;
  if (mode == kModeAnalyse && job_.progress) progress_ = &halfProgress_;
  if (info_.nesting == Nesting::kNone && info_.HasPDFInfo()) {
    const bool withDetails = keys_.Get(key::ReportDetails) > 0;
    info_.GetPDFInfo().WriteSummary(job_.report, withDetails ? u32{PDFInfo::kWithDetails} : 0);
  }
  if (isPDF_ && keys_.Get(key::TR_Reduce)) {
    ReduceTransparency();
  } else {
    SetElementDefaults(keys_.Get(key::PreserveOverprint) ? "1" : "0");
  }
  keys_.GetCurrentData(options_);
  options_.SetString(key::ApplicationVersion, job_.server.GetApplicationVersion());
  options_.SetString(key::JobName, job_.input.GetName());
  if (!info_.reducedFile.HasName()) {
    imageProcessor_ =
        NewPixMapProcessor(job_.server.GetSharpenPresets(), options_, kind_, job_.log, job_.report);
  }
  countsInk_ = keys_.Get(key::CalcInkAmount);
  Convert();
  if (const i32 pause = GetSetting(options_, key::Wait); pause > 0) {
    if (progress_) progress_->SetStatusText("WAITING...");
    BVSystem::Sleep(pause);
    if (progress_) progress_->SetStatusText("");
  }
  if (isDelivered_) Deliver();
  if (job_.report) {
    ReportPages(keys_.Get(key::PageRange), keys_.Get(key::PageRangeOption),
                info_.HasPDFInfo() ? info_.GetPDFInfo().GetPages().GetCount() : 1, *job_.report);
    ReportLostOverprint();
    ReportFindings();
    RaiseReportedWarnings(job_.report, options_);
  }
  if (isDelivered_ && GetSetting(options_, key::Verify)) VerifyOutput(info_, options_);
  if (isDelivered_ && countsInk_) CalcInkSaving(info_, options_, progress_);
}

}  // namespace

void ConvertDocument(ConversionJob& job, const BVDataBase& configuration, Nesting nesting) {
  DocumentJob work(job, configuration, nesting);
  const bool asksIntents =
      job.input.DetectFileKind() == BVFileSpec::kPDF && GetSetting(configuration, key::PreferOISrc);
  if (!asksIntents || !work.RunByOutputIntents(configuration)) work.Run();
}

void ReportPages(const BVString& range, i32 option, i32 pageCount, BVReport& report) {
  if (option < PDFPageRange::kListed || option > PDFPageRange::kRemoveListed) return;
  const PDFPageRange pages(range, option);
  i32 converted = 0;
  report.SetValue("ConvertedPages", pages.GetSelectedPagesText(pageCount, &converted));
  if (pageCount && !converted) AddReportWarning("NoPagesConverted", &report);
  if (option >= PDFPageRange::kOnlyListed) {
    report.SetValue("RemovedPages", pages.GetRemovedPagesText(pageCount));
  }
}

void MatchOutputsToFiles(ProcessingInfo& info) {
  const BVArray<BVFileSpec>& files = info.currentFiles;
  const u32 kind = files.GetAt(0).GetFileKind();
  BVFileSpec output = info.job.GetOutput();
  BVArray<BVFileSpec> outputs;
  for (i32 i = 0; i < files.GetCount(); ++i) {
    BVFileSpec numbered = output;
    if (files.GetCount() > 1) {
      numbered.SetBaseName(output.GetBaseName() + BVString::Format("_%d", i + 1));
    }
    numbered.SetFileKind(kind);
    outputs.Add(numbered);
  }
  info.job.outputs = outputs;
}
