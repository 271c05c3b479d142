// What works on whole PDF documents: opens one, has derived classes process it, and saves the
// result. Set options, passwords, log and report before a run; the report and the progress are
// lent. One thread at a time.
//
//   processor.SetOptions(options);
//   processor.Process(&input, &output, nullptr);
#pragma once

#include "base/io/XStream.h"
#include "base/settings/ConfigurationKeys.h"
#include "base/settings/Report.h"
#include "pdf/document/Info.h"

class PDFProcessor : public BVObject {
 public:
  BV_CLASS_NAME(PDFProcessor, BVObject)

  // Without an output nothing is written. Reading, pages and objects that are saved count as
  // progress, unless the option "ProcessingMode" says that something else does.
  virtual void Process(BVStream* input, BVStream* output, BVProgress* progress);
  // Begins the document, processes and ends it, the last also after an error.
  virtual void ProcessDocument(PDFDoc* doc);

  virtual void SetOptions(const BVDataBase& options);  // a copy
  virtual BVDataBase& GetOptions() { return options_; }
  virtual void SetLogStream(BVStream* stream, bool adopt = false) { log_.SetStream(stream, adopt); }
  virtual BVXStream& GetLogStream() { return log_; }
  virtual void SetPasswords(const BVString& passwords) { passwords_ = passwords; }
  // Whether the output of a protected document is protected as well, which is the default.
  void SetKeepsEncryption(bool keeps) { keepsEncryption_ = keeps; }
  virtual void SetReport(BVReport* report, u8 details = 0);

  // What the document holds, as of the first question during a run: the one asks before the
  // document is changed, the other one afterwards.
  virtual PDFInfo& GetPDFInfo() { return Analyze(info_); }
  virtual PDFInfo& GetResultPDFInfo() { return Analyze(resultInfo_); }

 protected:
  virtual void BeginDocument() {}
  virtual void ProcessContent() {}
  virtual void EndDocument() {}

  BVPtr<PDFDoc> doc_;  // only while one is processed
  BVProgress* progress_ = nullptr;
  BVXStream log_;
  BVDataBase options_;
  BVString passwords_;
  bool keepsEncryption_ = true;
  BVReport* report_ = nullptr;
  u8 reportDetails_ = 0;

 private:
  PDFInfo& Analyze(BVPtr<PDFInfo>& info);

  BVPtr<PDFInfo> info_, resultInfo_;  // go with the document
};
