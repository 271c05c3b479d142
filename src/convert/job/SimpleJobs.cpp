// Jobs that run others, or an outside program.
#include "base/core/Error.h"
#include "base/platform/System.h"
#include "base/settings/ReportWarning.h"
#include "convert/job/Job.h"
#include "convert/job/PDFRasterizer.h"
#include "convert/setup/Rules.h"

namespace {

// The key of the configuration with that name.
BVString FindConfiguration(const ConversionJob& job, const BVString& name) {
  const BVConfiguration& configurations = job.server.GetConfigurations();
  const i32 found = configurations.FindPresetByValue("Name", name, false);
  if (found < 0) BVRaise(BVError::NotFound, "ColorServer", __LINE__, name.CStr());
  return configurations.GetPresetName(found);
}

}  // namespace

// Each rule converts what the one before it has made.
void RunRulesJob(ConversionJob& job, const BVDataBase& configuration) {
  BVDataBase store;
  store.Parse(configuration.GetString("Rules"));
  BVType2RulesLib rules;
  rules.ReadFromDataBase(store);
  BVFileRemover tempFiles;
  BVFileSpec input = job.input;
  for (i32 i = 0; i < rules.GetItemCount(); ++i) {
    const BVString key = FindConfiguration(job, rules.GetItemName(i));
    ConversionJob step = job;
    step.input = input;
    if (!job.original.HasName()) step.original = job.input;
    step.overrides = nullptr;
    const bool isLast = i + 1 == rules.GetItemCount();
    if (!isLast) {
      const BVString word = BVString().FromInt(i);
      step.outputs = {job.NewTemporaryFile(word.CStr(), job.input.GetFileKind())};
      tempFiles.Add(step.outputs[0]);
    }
    RunConfiguration(step, key);
    if (isLast) {
      job.outputs = step.outputs;
    } else if (step.outputs.GetCount() > 1) {
      BVRaise(BVError::UndefProc, "ColorServer", __LINE__, "A step in between made several files");
    } else {
      input = step.outputs.GetAt(0);
      tempFiles.Add(input);
    }
  }
}

void RunCommandLineJob(ConversionJob& job, const BVDataBase& configuration) {
  const BVString output = job.GetOutput().GetPath();
  // The places are filled after the line is taken apart, so that a file's name is one argument
  // whatever it holds.
  BVArray<BVString> arguments = BVSystem::SplitCommandLine(configuration.GetString("CommandLine"));
  for (i32 i = 0; i < arguments.GetCount(); ++i) {
    arguments[i] = arguments[i].Replace("$Input", job.input.GetPath()).Replace("$Output", output);
  }
  BVSystem::RunProcess(arguments, BVFileSpec(), job.log, -1, 0, job.progress);
}

void RunTwoConfigurationsJob(ConversionJob& job, const BVDataBase& configuration) {
  BVFileSpec results[2];
  const BVString keys[2] = {FindConfiguration(job, configuration.GetString("Configuration1")),
                            FindConfiguration(job, configuration.GetString("Configuration2"))};
  BVFileRemover unfinished;
  for (i32 i = 0; i < 2; ++i) {
    results[i] = job.GetOutput();
    results[i].SetBaseName(results[i].GetBaseName() + BVString::Format("_%d", i + 1));
    ConversionJob step = job.MakeStep(job.input, results[i]);
    BVReport report;
    step.report = &report;
    RunConfiguration(step, keys[i]);
    results[i] = step.outputs.GetAt(0);
    unfinished.Add(results[i]);
  }
  const bool isEqual = ComparePDFRenderings(results[0], results[1]);
  unfinished.GetFiles() = {};
  const i32 removal = configuration.GetInt("RemoveOutputFiles");
  if (removal == 2 || (removal == 1 && isEqual)) {
    for (const BVFileSpec& file : results) BVSystem::DeleteFile(file);
  }
  if (!isEqual) ReportWarning("FilesNotEqual", &configuration, job.report);
  RaiseReportedWarnings(job.report, configuration);
}
