// One file on its way through a configuration. What comes of it is told in the report, and a job
// that fails leaves all files as they were.
//
// Jobs of several threads may run at once, each with a record of its own: what they share guards
// itself.
#pragma once

#include <functional>
#include <optional>

#include "base/io/File.h"
#include "color/space/InkColorSpace.h"
#include "convert/setup/ColorServer.h"
#include "convert/setup/ConversionSettings.h"
#include "icc/profile/ProfileSpec.h"
#include "math/linear/Vector.h"

class BVICCTrafoMgr;
class BVReport;
class PDFDoc;
class PDFInfo;

struct ConversionJob {
  BVColorServer& server;
  BVICCTrafoMgr& trafoCache;
  BVFileSpec input;
  BVArray<BVFileSpec> outputs;            // jobs may rename them, or make more
  i32 number = -1;                        // tells jobs apart in the names of temporary files
  const BVDataBase* overrides = nullptr;  // settings for this job alone; may be null, as the next
  BVProgress* progress = nullptr;
  BVStream* log = nullptr;
  BVReport* report = nullptr;
  BVArray<BVFileSpec> companions = {};  // files beside the outputs, such as reports
  BVArray<BVString> running = {};       // names of the configurations that led here
  BVArray<BVString> given = {};         // paths of the outputs as the host named them

  // The output that there must be; error 7 without one.
  const BVFileSpec& GetOutput() const { return outputs.GetAt(0); }
  // The same surroundings for another file.
  ConversionJob MakeStep(const BVFileSpec& stepInput, const BVFileSpec& stepOutput) const;
  // "12_REDUCED.pdf": a file that does not exist yet.
  BVFileSpec NewTemporaryFile(const char* word, u32 fileKind) const;
};

// Does what the "ConfigurationType" says; error 3 for a type that there is not. Progress runs from
// 0 to 1 and never back. What `finish` does at the end belongs to the job: when it fails, all files
// are as they were.
void ConvertFile(ConversionJob& job, const BVDataBase& configuration,
                 const std::function<void()>& finish = nullptr);
// A configuration of the server, by its name, for a step of this job. Error 9 when there is none,
// and 3 when it is running already.
BVDataBase FindConfiguration(const ConversionJob& job, const BVString& name);

// The kinds of jobs. The conversion of a document may run others inside itself.
enum class Nesting { kNone, kPreprocessing, kInkAmounts, kLayers };
void ConvertDocument(ConversionJob& job, const BVDataBase& configuration,
                     Nesting nesting = Nesting::kNone);
void RunReportJob(ConversionJob& job, const BVDataBase& configuration);
void RunRulesJob(ConversionJob& job, const BVDataBase& configuration);
void RunCommandLineJob(ConversionJob& job, const BVDataBase& configuration);
void RunProfileTaggerJob(ConversionJob& job, const BVDataBase& configuration);
void RunTwoConfigurationsJob(ConversionJob& job, const BVDataBase& configuration);

// What the steps of a document's conversion hand on to each other.
class ProcessingInfo {
 public:
  ProcessingInfo(ConversionJob& job, Nesting nesting, const BVString& passwords);
  ProcessingInfo(const ProcessingInfo&) = delete;
  ProcessingInfo& operator=(const ProcessingInfo&) = delete;
  ~ProcessingInfo();

  // The input, opened at the first call, and what it holds, found out likewise. It must be a PDF
  // file, and nobody changes the document.
  PDFDoc& GetDocument();
  PDFInfo& GetPDFInfo();
  // Whether the colours of the document are those of a press; gray and RGB are none.
  bool HasOwnInks() const;
  // The numbers of its pages where colours that overprint would hide in the result what is below.
  BVArray<i32> FindPagesThatHide();
  bool HasPDFInfo() const { return static_cast<bool>(pdfInfo_); }
  bool IsProtected() const { return isProtected_; }  // known with the rest
  // Lets go of all that it answered, but for that. Whoever asks again opens the input anew.
  void CloseDocument();
  // From now on that is what became of the input, in the colours of the result.
  void ContinueWith(const BVFileSpec& converted);

  ConversionJob& job;
  const Nesting nesting;
  BVArray<BVFileSpec> currentFiles;        // what the next step reads
  u32 checkedKind = BVFileSpec::kUnknown;  // of files that the names of all results were tried for
  bool isRasterized = false;               // these are the pages of the document, as images
  BVProfileSpec sourceProfile;             // of the document's colour space
  BVProfileSpec resultProfile;  // the same of the result; undefined where no profile tells
  u32 resultType = 0;           // of these colours, 0 where nobody knows
  bool isProof = false;         // the result shows how the press of the document prints
  // Inks become RGB or its like, which hides what is below. So do spot colours that become a
  // mixture of other inks.
  bool losesOverprint = false;
  BVInkColorSpace mixedSpots;
  bool hasNewColors = false;  // else the result takes as much ink as the input did
  BVInkColorSpace countedInks;
  BVVector inkBefore, inkAfter;  // what they take, as far as the conversion counted it
  BVFileRemover tempFiles;       // go when the job ends
  const BVString pdfPasswords;
  ConversionSettings settings;  // as they were when the work began

 private:
  BVFileSpec documentFile_;
  BVPtr<PDFDoc> document_;
  BVPtr<PDFInfo> pdfInfo_;
  std::optional<BVArray<i32>> pagesThatHide_;
  bool isProtected_ = false;
};

// Error 76 for the first warning of the report that the options turn into an error.
void RaiseReportedWarnings(BVReport* report, const BVDataBase& options);
