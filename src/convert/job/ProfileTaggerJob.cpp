#include "base/settings/Report.h"
#include "convert/job/ResultNames.h"
#include "convert/setup/Passwords.h"
#include "convert/tagger/ProfileTagger.h"
#include "report/PDFWriter.h"

void RunProfileTaggerJob(ConversionJob& job, const BVDataBase& configuration) {
  // Only the profile changes, so the format stays, whatever the host calls the result.
  BVFileSpec output = job.GetOutput();
  const u32 kind = job.input.DetectFileKind();
  if (output.GetFileKind() && output.GetFileKind() != kind) {
    output.SetFileKind(kind);
    CheckResultName(job, output);
    job.outputs[0] = output;
  }
  const bool writesReport = GetSetting(configuration, key::WritePDFReport);
  BVFileSpec reportFile = output;
  reportFile.SetName(output.GetBaseName() + "_REPORT_");
  reportFile.SetFileKind(BVFileSpec::kPDF);
  if (writesReport) CheckResultName(job, reportFile);
  BVDataBase settings;
  ParseSetting(key::ProfileTaggerSettings, GetSetting(configuration, key::ProfileTaggerSettings),
               settings);
  settings.SetString(key::ApplicationVersion, job.server.GetApplicationVersion());
  settings.SetString("AnnotationsLabel", "ProfileTagger");
  BVProfileTagger tagger;
  tagger.SetSettings(&settings);
  tagger.SetPasswords(RevealPasswords(GetSetting(configuration, key::PDFPasswords)));
  tagger.PrepareCandidates();
  if (job.progress) job.progress->SetProgress(0);
  BVReport own;
  BVReport& report = job.report ? *job.report : own;
  tagger.ProcessFile(job.input, output, job.log, job.progress, &report);
  if (!writesReport) return;

  job.companions.Add(reportFile);
  const BVPtr<BVPDFWriter> writer = BVNew<BVPDFWriter>();
  writer->Begin();
  tagger.WriteReport(report, *writer);
  writer->End();
  writer->WriteToFile(reportFile);
}
