#include "convert/job/Job.h"

#include <algorithm>
#include <atomic>
#include <string>

#include "base/core/Error.h"
#include "base/platform/Platform.h"
#include "base/platform/System.h"
#include "base/settings/ReportWarning.h"
#include "pdf/document/Info.h"

namespace {

// Whether two paths lead to one file that exists.
bool IsSameFile(const BVFileSpec& a, const BVFileSpec& b) {
  platform::FileStatus first, second;
  return !platform::GetStatus(a.GetSystemPath().CStr(), &first) &&
         !platform::GetStatus(b.GetSystemPath().CStr(), &second) && first.device == second.device &&
         first.inode == second.inode;
}

bool IsUsersDocument(const ConversionJob& job, const BVFileSpec& file) {
  return IsSameFile(file, job.input) || IsSameFile(file, job.original);
}

// Lets a conversion replace the document that it reads. Until all is done its output stands beside
// it under another name, so that a job that fails, even at the very end, leaves the document as it
// was.
class InPlaceOutput {
 public:
  explicit InPlaceOutput(ConversionJob& job) : job_(job) {
    static std::atomic<u32> made{0};
    const BVString mark = BVString::Format("_part%u_%u", BVSystem::GetProcessID(), ++made);
    for (i32 i = 0; i < job.outputs.GetCount(); ++i) {
      BVFileSpec& file = job.outputs[i];
      if (!IsUsersDocument(job, file)) continue;
      BVFileSpec known;  // the kind of a document without an extension stands in it
      known.SetFileKind(file.DetectFileKind());
      const BVString name = file.GetName(), base = file.GetBaseName();
      file.SetName(base + mark + name.Mid(base.GetLength()));
      if (!file.GetFileKind()) file.SetType(known.GetType());
      mark_ = mark;
    }
  }

  // The conversion may have changed the kind and the number of its outputs, but not this mark.
  void Complete() {
    for (i32 i = 0; !mark_.IsEmpty() && i < job_.outputs.GetCount(); ++i) {
      const BVFileSpec file = job_.outputs.GetAt(i);
      BVFileSpec place = file;
      place.SetName(file.GetName().Replace(mark_, ""));
      if (BVSystem::FileExists(file)) Move(file, place);  // an analysis writes nothing
      job_.outputs[i] = place;
    }
  }

 private:
  void Move(const BVFileSpec& file, const BVFileSpec& place) const {
    const std::string to = platform::ResolveLinks(place.GetSystemPath().CStr());
    const std::string beside = to + ".new" + mark_.CStr();  // a link may lead to another disk
    i32 error = platform::MoveFile(file.GetSystemPath().CStr(), beside);
    if (!error && (error = platform::ReplaceFile(beside, to))) platform::RemoveFile(beside);
    if (error) BVError::ThrowSystemError(error, to.c_str());
  }

  ConversionJob& job_;
  BVString mark_;
};

void Dispatch(ConversionJob& job, const BVDataBase& configuration, i32 type) {
  switch (type) {
    case BVConfiguration::kConversion: {
      InPlaceOutput output(job);
      ConvertDocument(job, configuration);
      return output.Complete();
    }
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
        if (!BVSystem::FileExists(file) || IsUsersDocument(job_, file) || IsUntouched(file)) {
          continue;
        }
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

// Pictures may have got another format than the one that was asked for, and its name.
void ReportOutput(const ConversionJob& job) {
  BVArray<BVString> names;
  for (const BVFileSpec& file : job.outputs) {
    if (BVSystem::FileExists(file)) names.Add(file.GetName());
  }
  if (!names.IsEmpty()) job.report->SetValue("OutputFile", BVString::Join(names, ", "));
}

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
  if (report) ReportOutput(job);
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
