// Flattens transparency, and where it is wanted overprinting: before the colours are converted
// where a document mixes its own (MixedColors.h), and otherwise when all on a page is in one kind
// of colour. Either way what is mixed does not differ from what stands beside it. An outside
// program does it (QRun.h): it rewrites the document, or draws its pages.
#pragma once

#include <functional>
#include <initializer_list>
#include <map>
#include <optional>

#include "convert/job/Job.h"
#include "convert/job/Preprocessing.h"
#include "convert/job/PressCurves.h"
#include "convert/job/RasterPDF.h"
#include "match/ICCColorMatcher.h"
#include "pdf/document/Info.h"
#include "pdf/document/PageRange.h"

class MixedColors;

class TransparencyReduction {
 public:
  enum Format : i32 { kAsPDF = 0, kAsImages = 1 };  // key::TR_RasterFormat

  // The matcher is that of the conversion.
  TransparencyReduction(ProcessingInfo& info, BVICCColorMatcher& matcher, BVProgress* progress);

  // Before the conversion. False, and nothing done, when there is nothing to flatten, or the job
  // only finds out about the document. Else the current file has the layers that are left alone
  // still, and pages are flattened that are mixed in the document's own colours.
  bool Begin();
  // Whether tone curves and corrections wait for what is mixed in the colours of the result. Then
  // the conversion is only the first half (PressCurves.h).
  bool HasSecondHalf() const { return !curves_.IsEmpty(); }
  // Afterwards: the current file, without those layers, is flattened, or its pages become images.
  // Error 78 when the program fails. The settings are those of the whole conversion.
  void Finish(const ConversionSettings& conversion);

 private:
  bool MakesImages() const { return rasterizes_ && settings_.TR_RasterFormat == kAsImages; }
  bool IsNeeded() const;
  void ExtractLayers();
  struct OwnPages {
    BVArray<i32> all;
    BVArray<i32> blended;  // of these, with colours that are to become the document's inks first
  };
  struct Mixture {
    bool isBlended = false, hasOverprint = false;
  };
  const Mixture& LookAtPage(i32 number);  // of the document, once for each
  OwnPages FindOwnPages(bool hasOwnMixtures);
  bool IsTrueOfMixtures(const std::function<bool(const PDFObj& page)>& test);
  bool HasInks() const;
  bool KeepsPureBlack() const;
  std::optional<ConvertedFirst> FindOwnMixtures();
  bool FlattensOverprintBefore() const;
  void FlattenInOwnColors();
  bool IsStillNeeded(const BVPtr<PDFDoc>& document, PDFInfo& converted) const;
  void DrawLayers();
  void ShowPages();
  void AddProfile(const char* option, BVProfileSpec press, u32 colorType,
                  BVArray<BVString>& arguments) const;
  void AddPressInks(BVProfileSpec press, BVArray<BVString>& arguments) const;
  i32 FindInkLimit() const;
  bool Flatten(bool losesOverprint, const BVProfileSpec& press, i32 inkLimit,
               bool isConvertedNext = false);
  BVFileSpec LeaveOutNeighbors(const BVFileSpec& file);
  void Rasterize(const PDFInfo& converted);
  BVString ChooseColorSpace(const PDFInfo& converted) const;
  PDFPageRange GetRange() const;
  void MakePDF(const BVArray<BVFileSpec>& images, const BVFileSpec& image);
  i32 GetTimeout() const;  // in seconds
  BVString RunProgram(const BVArray<BVString>& arguments,
                      std::initializer_list<const char*> faults);
  void ReportPage(const BVString& line) const;
  void ReportMarks(const BVFileSpec& before) const;
  void ReportLeftovers(bool isDrawn) const;
  void ReportResult() const;
  void SetStatus(const char* text) {
    if (progress_) progress_->SetStatusText(text);
  }
  void SetCurrentFile(const BVFileSpec& file) {
    info_.currentFiles = {file};
    info_.tempFiles.Add(file);
  }
  void AddNote(const BVString& text) const;

  ProcessingInfo& info_;
  ConversionJob& job_;
  BVICCColorMatcher& matcher_;
  const ConversionSettings& settings_;
  BVProgress* progress_;
  const bool rasterizes_;
  std::map<i32, Mixture> mixtures_;  // of pages, by their numbers
  PDFPaintEffects effects_;          // of the document
  PDFMixedNotes notes_;
  BVPtr<BVICCProfile> lightLink_;  // of documents that mix inks and light, see MixedColors
  PressCurves curves_;
  BVFileSpec layers_;  // a document of those that are left alone; unnamed without any
  bool isFlattened_ = false, hasPictures_ = false;
};
