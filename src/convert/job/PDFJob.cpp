// The conversion of a PDF document.
#include "base/core/Debug.h"
#include "base/io/NewFile.h"
#include "convert/job/DocumentSteps.h"
#include "convert/pdf/ColorProcessor.h"
#include "pdf/document/InkAmounts.h"

void ConvertPDF(ProcessingInfo& info, const BVFileSpec& output, const ConversionSettings& settings,
                BVICCColorMatcher& matcher, BVPixMapProcessor* imageProcessor,
                BVProgress* progress) {
  const BVTimingStack timing("PDF conversion");
  info.hasNewColors = true;
  BVPtr<BVInkAmountCalculator> before, after;
  if (settings.CalcInkAmount && settings.OptimizeCalcInkAmount) {
    before = BVNew<BVInkAmountCalculator>();
    after = BVNew<BVInkAmountCalculator>();
  }
  // What is flattened afterwards is no result yet.
  const bool isResult = info.nesting == Nesting::kNone && output == info.job.GetOutput();
  const bool hasDetails = isResult || info.nesting == Nesting::kPreprocessing;
  BVFile input(info.currentFiles.GetAt(0), BVFile::kRead);
  PDFColorProcessor processor;  // lets go of the document, and so of its file, at its end
  processor.SetPasswords(info.pdfPasswords);
  processor.SetColorMatcher(&matcher);
  processor.SetSettings(settings);
  processor.SetLogStream(info.job.log);
  processor.SetReport(info.job.report, hasDetails);
  processor.SetPixMapProcessor(imageProcessor);
  processor.SetInkAmountCalculators(before, after);
  processor.SetKeepsEncryption(isResult);
  processor.isLast = info.nesting == Nesting::kNone;

  // What is read tells how far the work is, and small documents are read at once.
  BVSubProgress reading(progress, 0, 0.95);
  if (progress) progress = &reading;
  if (settings.ProcessingMode != kModeConvert) {
    processor.Process(&input, nullptr, progress);
  } else {
    BVNewFile result(output);
    processor.Process(&input, &result, progress);
    result.Complete();
  }
  if (before) {
    info.inkBefore = before->GetInkAmounts();
    info.inkAfter = after->GetInkAmounts();
  }
}
