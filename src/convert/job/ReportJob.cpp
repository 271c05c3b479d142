// The job that reports on the spot colours of its input.
#include "convert/job/ResultNames.h"
#include "convert/job/SpotColorReportTool.h"
#include "report/DocWriter.h"

namespace {

constexpr char kMeasurements[] = "CGATS.17";

// Any other text leaves the kind of file as it is.
u32 GetFileKind(const BVString& format, u32 otherwise) {
  constexpr struct {
    const char* format;
    u32 kind;
  } kFormats[] = {{"", BVFileSpec::kPDF},      {"PDF", BVFileSpec::kPDF},
                  {"XML", BVFileSpec::kXML},   {"HTML", BVFileSpec::kHTML},
                  {"Text", BVFileSpec::kText}, {kMeasurements, BVFileSpec::kText},
                  {"CxF", BVFileSpec::kCxF}};
  for (const auto& known : kFormats) {
    if (format == known.format) return known.kind;
  }
  return otherwise;
}

}  // namespace

void RunReportJob(ConversionJob& job, const BVDataBase& configuration) {
  BVFileSpec output = job.GetOutput();
  const BVString format = GetSetting(configuration, key::Format);
  output.SetFileKind(GetFileKind(format, output.GetFileKind()));
  CheckResultName(job, output);
  job.outputs[0] = output;

  BVSpotColorReportTool tool(job.server);
  tool.ReadSettings(configuration);
  tool.SetSourceFile(job.input);
  if (output.GetFileKind() == BVFileSpec::kCxF || format == kMeasurements) {
    return tool.WriteMeasurementData(output, job.progress);
  }
  const BVPtr<BVDocWriter> writer = CreateDocWriter(output.GetFileKind());
  tool.WriteReport(*writer, job.progress);
  writer->WriteToFile(output);
  SignReport(output);
}
