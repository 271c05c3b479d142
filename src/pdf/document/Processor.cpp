/*
 * Runs a job on one document: opens the input even if it is damaged, lets the hooks of a derived
 * class work on it, saves it if there is an output, and reports what could not be read. Document,
 * progress and analysed infos are members for the length of a run only; scoped guards clear them
 * on each way out, exceptions included.
 */
#include "pdf/document/Processor.h"

#include <optional>

#include "base/core/AskHost.h"
#include "base/core/Progress.h"
#include "base/settings/ReportWarning.h"

namespace {

// Sets a value for as long as it lives, and then an empty one.
template <class T>
class Scoped {
 public:
  explicit Scoped(T& place, const T& value = T()) : place_(place) { place_ = value; }
  Scoped(const Scoped&) = delete;
  Scoped& operator=(const Scoped&) = delete;
  ~Scoped() { place_ = T(); }

 private:
  T& place_;
};

}  // namespace

void PDFProcessor::SetOptions(const BVDataBase& options) {
  const BVDataBase copy = options;  // may be our own
  options_.Clear();
  options_.Merge(&copy);
}

void PDFProcessor::SetReport(BVReport* report, u8 details) {
  report_ = report;
  reportDetails_ = details;
}

void PDFProcessor::Process(BVStream* input, BVStream* output, BVProgress* progress) {
  if (!input) BVRaise(BVError::ArgErr, "PDFProcessor", 80);
  const Scoped<BVProgress*> scope(progress_, progress);
  // Reading goes on to the end of the job, but then it tells little.
  constexpr double kRead = 0.05, kProcessed = 0.6;
  BVSubProgress reading(progress, 0, kRead);
  BVPtr<BVStream> source(input, false);
  // In any mode but 0 this is null: the input is not wrapped, and no part of the progress is given
  // to processing or saving.
  BVProgress* const told = GetSetting(options_, key::ProcessingMode) == 0 ? progress : nullptr;
  if (told) {
    const BVPtr<BVProgressFilter> filter = BVNew<BVProgressFilter>(&reading);
    filter->SetStream(input);
    source = filter;
  }
  const BVPtr<PDFDoc> doc = BVNew<PDFDoc>();
  doc->SetPasswords(passwords_);
  if (doc->OpenForgiving(source)) ReportWarning("DocumentRepaired", &options_, report_);
  std::optional<BVHostScope> step;
  if (told) step.emplace(told, kRead, kProcessed);
  ProcessDocument(doc.Get());
  step.reset();
  if (told) step.emplace(told, kProcessed, 1);
  if (output) doc->Save(output, PDFDoc::kKeepChangedMarks, !keepsEncryption_);
  for (const u32 number : doc->GetDamagedObjects()) {
    const BVString text = BVString::Format("object %u: parts of it cannot be read", number);
    ReportDamage(text, &options_, report_);
  }
}

void PDFProcessor::ProcessDocument(PDFDoc* doc) {
  if (!doc) BVRaise(BVError::ArgErr, "PDFProcessor", 114);
  const Scoped<BVPtr<PDFDoc>> scope(doc_, BVPtr<PDFDoc>(doc, false));
  // Without a value these guards empty both infos on entry as well, so Analyze cannot return those
  // of an earlier document.
  const Scoped info(info_), resultInfo(resultInfo_);
  try {
    BeginDocument();
    ProcessContent();
  } catch (...) {
    // BeginDocument may have thrown halfway, so an EndDocument must cope with a document that was
    // only partly begun.
    try {
      EndDocument();
    } catch (const BVError&) {
      // The first error says what went wrong.
    }
    throw;
  }
  EndDocument();
}

PDFInfo& PDFProcessor::Analyze(BVPtr<PDFInfo>& info) {
  if (!info) {
    const BVPtr<PDFInfo> found = BVNew<PDFInfo>();
    found->Analyze(doc_);
    info = found;  // whole, or not at all
  }
  return *info;
}
