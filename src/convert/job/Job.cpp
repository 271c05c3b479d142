#include "convert/job/Job.h"

#include <algorithm>

#include "base/core/Error.h"
#include "base/platform/Platform.h"
#include "base/platform/System.h"
#include "base/settings/ReportWarning.h"
#include "pdf/document/Info.h"

namespace {

void Dispatch(ConversionJob& job, const BVDataBase& configuration, i32 type) {
  switch (type) {
    case BVConfiguration::kConversion:
      return ConvertDocument(job, configuration);
    case BVConfiguration::kReportJob:
      return RunReportJob(job, configuration);
    case BVConfiguration::kRulesJob:
      return RunRulesJob(job, configuration);
    case BVConfiguration::kCommandLine:
      return RunCommandLineJob(job, configuration);
    case BVConfiguration::kProfileTagger:
      return RunProfileTaggerJob(job, configuration);
    case BVConfiguration::kTwoConversions:
      return RunTwoConfigurationsJob(job, configuration);
    default:
      BVRaise(BVError::ArgErr, "ColorServer", __LINE__);
  }
}

// Takes away what a failed job has written. Other files of these names are the user's, and so is
// the input.
class OutputRemover {
 public:
  explicit OutputRemover(const ConversionJob& job) : job_(job) {
    for (const BVFileSpec& file : job.outputs) before_.Add({file, GetState(file)});
  }

  void DeleteOutputs() const {
    for (const BVFileSpec& file : job_.outputs) {
      try {
        if (file == job_.input || !BVSystem::FileExists(file) || IsUntouched(file)) continue;
        if (BVDate::Compare(BVSystem::GetFileDate(file), start_) >= 0) BVSystem::DeleteFile(file);
      } catch (const BVError&) {
        // The error that brought us here is the one to tell.
      }
    }
  }

 private:
  struct Output {
    BVFileSpec file;
    u64 state;
  };

  // Finer than the dates of files, which count seconds. 0 for no file.
  static u64 GetState(const BVFileSpec& file) {
    platform::FileStatus status;
    return platform::GetStatus(file.GetSystemPath().CStr(), &status) ? 0 : status.state;
  }
  bool IsUntouched(const BVFileSpec& file) const {
    return std::any_of(before_.begin(), before_.end(), [&](const Output& output) {
      return output.file == file && output.state == GetState(file);
    });
  }

  const ConversionJob& job_;
  const BVDate start_ = BVSystem::GetCurrentDate();
  BVArray<Output> before_;
};

}  // namespace

ConversionJob ConversionJob::MakeStep(const BVFileSpec& stepInput,
                                      const BVFileSpec& stepOutput) const {
  ConversionJob step = *this;
  step.input = stepInput;
  step.outputs = {stepOutput};
  step.overrides = nullptr;
  return step;
}

BVFileSpec ConversionJob::NewTemporaryFile(const char* word, u32 fileKind) const {
  return BVFileSpec(BVString::Format("%d_%s", number, word), fileKind, true, true);
}

void ConvertFile(ConversionJob& job, const BVDataBase& configuration) {
  BVReport* const report = job.report;
  if (report) report->SetValue("File", job.input.GetName());
  const OutputRemover remover(job);
  const u32 start = BVSystem::GetTicks();
  try {
    const i32 type = configuration.GetInt("ConfigurationType");
    if (report) report->SetValue("Configuration", configuration.GetString("Name"));
    if (report && type) report->SetValue("ConfigurationType", BVString().FromInt(type));
    Dispatch(job, configuration, type);
  } catch (const BVError& error) {
    remover.DeleteOutputs();
    if (report) report->SetValue("Error", error.GetText());
    throw;
  } catch (...) {  // no memory, or an exception of the host's progress function
    remover.DeleteOutputs();
    throw;
  }
  if (report) report->SetValue("_Time", BVString::Format("%u ms", BVSystem::GetTicksSince(start)));
}

void RunConfiguration(ConversionJob& job, const BVString& key) {
  BVMutexLock lock = job.server.Lock();
  const BVConfiguration& configurations = job.server.GetConfigurations();
  const i32 found = configurations.FindPreset(key);
  if (found < 0) {
    const BVError error(BVError::NotFound, ("Configuration not found: \"" + key + "\"").CStr(), "",
                        0);
    if (job.report) job.report->SetValue("File", job.input.GetName());
    if (job.report) job.report->SetValue("Error", error.GetText());
    throw error;
  }
  BVDataBase configuration;
  configurations.GetPresetData(found, configuration);
  lock.Unlock();
  ConvertFile(job, configuration);
}

ProcessingInfo::ProcessingInfo(ConversionJob& job, Nesting nesting, const BVString& passwords)
    : job(job), nesting(nesting), currentFiles{job.input}, pdfPasswords(passwords) {}

ProcessingInfo::~ProcessingInfo() = default;

PDFInfo& ProcessingInfo::GetPDFInfo() {
  if (!pdfInfo_) {
    if (!job.input.HasName()) BVRaise(BVError::GeneralErr, "ProcessingInfo", __LINE__);
    const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
    document->SetPasswords(pdfPasswords);
    document->Open(BVNew<BVFile>(job.input, BVFile::kRead));
    pdfInfo_ = BVNew<PDFInfo>();
    pdfInfo_->Analyze(document);
  }
  return *pdfInfo_;
}

void RaiseReportedWarnings(BVReport* report, const BVDataBase& options) {
  for (i32 i = 0; report && i < report->GetListCount("Warning"); ++i) {
    const BVString name = report->GetListValue("Warning", i);
    if (GetReportWarningMode(name, &options) != kWarningIsError) continue;
    report->RemoveListEntry("Warning", i);
    BVRaise(BVError::WarningErr, "ColorServer", __LINE__, name.CStr());
  }
}
