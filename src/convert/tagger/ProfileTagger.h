// Finds out for which press the images of a file were separated, and tags them with its profile.
// The settings bring the profiles to choose from; docs/tagger.md tells what they and the decisions
// are. The tagger also writes the report about a run.
//
//   BVProfileTagger tagger;
//   tagger.SetSettings(&settings);
//   tagger.PrepareCandidates();
//   tagger.ProcessFile(input, output, log, progress, &report);
//   tagger.WriteReport(report, writer);
//
// One thread at a time. What one file has taught about the profiles helps with the next one.
#pragma once

#include "convert/tagger/ImageCorrelation.h"
#include "icc/profile/ProfileSpec.h"
#include "report/DocWriter.h"

class BVReport;

// How well the profiles of a tagger fit an image.
struct TaggerImageTest {
  // The last one is for an image whose own profile nobody can compare with the others.
  enum Failure : i32 {
    kNoProfile = -1,
    kUselessImage = -2,
    kSparseImage = -3,
    kUnratedProfile = -4
  };

  i32 best = kNoProfile;             // the position of the profile, or why there is none
  double bestQuality = 0;            // qualities are percentages
  double totalInk = -1, black = -1;  // of the colour with the most ink; -1 when nobody looked
  BVArray<double> qualities;         // of each profile; -1 for one that cannot be used
};

class BVProfileTagger : public BVDocWriterCallback {
 public:
  BVProfileTagger();
  ~BVProfileTagger() override;

  // Settings. Null leaves neither settings nor profiles.
  void SetSettings(const BVDataBase* settings);
  const BVDataBase& GetSettings() const { return settings_; }
  void SetPasswords(const BVString& passwords) {
    passwords_ = passwords;
  }                                  // of protected documents
  BVString GetSettingsText() const;  // "v1/50/2/25"
  BVFileSpec GetDefaultProfile() const;
  const BVArray<BVProfileSpec>& GetCandidates() const { return candidates_; }
  BVProfileSpec& GetCandidate(i32 index) { return candidates_[index]; }
  // Computes beforehand what takes long to find out about a profile. One that cannot be used is
  // left out from then on, and the report about each file names it.
  void PrepareCandidates(BVProgress* progress = nullptr);

  // Tests. Samples are what GetImageSamples answers. Images that would fit any press are left out,
  // unless all are wanted. The log may be null.
  TaggerImageTest FindBestProfile(const BVMatrix& samples, BVStream* log, bool testsAll = false,
                                  BVProgress* progress = nullptr);
  TaggerImageTest FindBestProfileForImage(const BVPixMap* image, BVStream* log,
                                          bool testsAll = false, BVProgress* progress = nullptr);
  // 0 for a profile of other channels than the samples have.
  double CalcQuality(const BVMatrix& samples, BVProfileSpec& profile,
                     BVProgress* progress = nullptr);
  BVVector GetProfileMaxInk(BVProfileSpec& profile) {
    return correlation_->GetProfileMaxInk(profile);
  }
  // Whether a profile is so much better that it takes the place of the old one; that has the
  // quality 0 when there is none.
  bool IsImprovement(double newQuality, double oldQuality) const;

  // Tags a PDF, TIFF, JPEG or Photoshop file; others are error 1. With the setting "AnalyzeMode"
  // nothing is written. The report is emptied first; it may be null, like the log and the progress.
  void ProcessFile(const BVFileSpec& input, const BVFileSpec& output, BVStream* log,
                   BVProgress* progress, BVReport* report);
  // What the options say about the output intent that a PDF document is to get: a profile file, or
  // one that the document has in the stream of that number.
  void SetOutputIntent(BVDataBase& options, BVProfileSpec profile, BVReport* report) const;
  void SetOutputIntentFromEmbedded(BVDataBase& options, u32 objectNumber,
                                   const BVICCProfile* profile, BVReport* report) const;

  // The report. For a PDF writer the tagger draws the head of each page, and must live as long.
  void WriteReport(BVReport& report, BVDocWriter& writer);
  void OnBeginPage(BVDocWriter* writer, i32 page) override;
  // By the "AnnotType" of an image: 0 good, 1 acceptable, 2 poor, 3 improved, else not rated.
  static BVVector GetAnnotationColor(i32 type);

 private:
  void LoadOutputConditions();
  template <class Use>
  bool TryCandidate(i32 index, BVStream* log, Use use);
  void ReportFailures(BVReport& report) const;
  i32 RateSuitability(const BVMatrix& samples, BVStream* log) const;
  void WriteSettingsToReport(BVReport& report) const;
  void PrepareOutputIntent(bool hasOutputIntent, BVReport* report);
  void ProcessDocument(const BVFileSpec& input, const BVFileSpec& output, BVStream* log,
                       BVProgress* progress, BVReport* report);
  void ProcessImage(const BVFileSpec& input, const BVFileSpec& output, BVStream* log,
                    BVProgress* progress, BVReport* report);

  BVPtr<BVImageCorrelation> correlation_;
  BVArray<BVProfileSpec> candidates_;  // in memory from the first use on
  BVArray<BVString> failures_;         // why one cannot be used; else empty
  BVString passwords_;
  BVDataBase settings_;          // and the options of the last document
  BVDataBase outputConditions_;  // by the names of profile files
};
