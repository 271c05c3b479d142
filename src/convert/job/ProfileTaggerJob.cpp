#include "base/settings/Report.h"
#include "convert/job/Job.h"
#include "convert/setup/Passwords.h"
#include "convert/tagger/ProfileTagger.h"
#include "report/PDFWriter.h"

void RunProfileTaggerJob(ConversionJob& job, const BVDataBase& configuration) {
  const BVFileSpec output = job.GetOutput();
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
  if (!GetSetting(configuration, key::WritePDFReport)) return;

  BVFileSpec file = output;
  file.SetName(output.GetBaseName() + "_REPORT_");
  file.SetFileKind(BVFileSpec::kPDF);
  job.companions.Add(file);
  const BVPtr<BVPDFWriter> writer = BVNew<BVPDFWriter>();
  writer->Begin();
  tagger.WriteReport(report, *writer);
  writer->End();
  writer->WriteToFile(file);
}
