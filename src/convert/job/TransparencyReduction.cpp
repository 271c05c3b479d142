// Flattens transparency, and where it is wanted overprinting, before the colours are converted. An
// outside program does it (QRun.h): it rewrites the document, or renders its pages.
#include <algorithm>

#include "base/core/Error.h"
#include "base/io/NewFile.h"
#include "base/platform/System.h"
#include "base/settings/ReportWarning.h"
#include "color/space/Colors.h"
#include "convert/job/DocumentSteps.h"
#include "convert/job/NestedConversion.h"
#include "convert/job/PageRGB.h"
#include "convert/job/PDFRasterizer.h"
#include "convert/job/Preprocessing.h"
#include "convert/job/QRun.h"
#include "convert/job/RasterPDF.h"
#include "convert/pdf/OpaqueColors.h"
#include "convert/pdf/PagePaint.h"
#include "convert/setup/Configuration.h"
#include "convert/setup/OptionValues.h"
#include "icc/profile/ProfileInks.h"
#include "icc/profile/UsualProfiles.h"
#include "image/codec/PixMapCodecs.h"
#include "image/codec/PixMapTiff.h"
#include "pdf/document/Info.h"
#include "pdf/document/PageContents.h"
#include "pdf/document/PageForms.h"
#include "pdf/document/PageRange.h"
#include "pdf/document/PageTree.h"

namespace {

bool Contains(const BVString& text, std::initializer_list<const char*> words) {
  for (const char* word : words) {
    if (text.Find(word) >= 0) return true;
  }
  return false;
}

BVPtr<PDFDoc> Open(const BVFileSpec& file, const PDFDoc* partner = nullptr,
                   const BVString& passwords = BVString()) {
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  document->SetPasswords(passwords);
  if (partner) document->SetNameContext(BVPtr<PDFNameContext>(partner->GetNameContext(), false));
  document->OpenAndRepair(BVNew<BVFile>(file, BVFile::kRead), PDFDoc::kByXrefOrScan);
  return document;
}

void Save(PDFDoc& document, const BVFileSpec& file) {
  BVNewFile output(file);
  document.Save(&output, PDFDoc::kKeepChangedMarks, true);
  output.Complete();
}

void CheckWritten(const BVFileSpec& file) {
  if (BVSystem::FileExists(file)) return;
  BVRaise(BVError::FlatteningFailed, "TransparencyReduction", __LINE__, file.GetName().CStr());
}

// Images are looked at without the document, which tells how its pages are turned.
void TurnImages(const BVFileSpec& document, const BVArray<BVFileSpec>& images) {
  constexpr i32 kOrientations[] = {1, 6, 3, 8};
  const BVPtr<PDFDoc> source = Open(document);
  const BVArray<PDFObj> pages = GetPDFPages(source.Get());
  for (i32 i = 0; i < images.GetCount() && i < pages.GetCount(); ++i) {
    if (!images[i].HasName()) continue;
    const i32 quarters = GetPDFPageTurns(pages[i]);
    if (!quarters) continue;
    const BVPtr<BVPixMap> image = NewPixMapForFile(images[i]);
    if (!image) BVRaise(BVError::PtrInvalid, "TransparencyReduction", __LINE__);
    if (BVPixMapTiff* const tiff = BVCast<BVPixMapTiff>(image.Get())) {
      tiff->SetKeepExtraChannels(true);
    }
    image->Read(images[i]);
    image->SetOrientation(kOrientations[quarters]);
    image->TurnUpright();
    image->Write(images[i]);
  }
}

// Among other inks, or alone.
bool PrintsCMYK(BVProfileSpec& press) {
  return GetProfileInkNames(*press.GetProfile(), false).Contains(BVInkColorSpace::MakeCMYK());
}

enum Formats : i32 { kAsPDF = 0, kAsImages = 1 };

class Reduction {
 public:
  Reduction(ProcessingInfo& info, BVProgress* progress)
      : info_(info),
        job_(info.job),
        settings_(info.settings),
        progress_(progress),
        rasterizes_(settings_.TR_Rasterize) {}

  void Run();

 private:
  bool IsNeeded() const;
  bool IsStillNeeded() const;
  bool MustPreprocess() const;
  bool HasManyInks() const;
  bool IsFor(u32 colorType) const;
  bool HasCMYK() const { return IsFor(kColorCMYK); }
  bool RasterizesInParts() const;
  bool KeepsRGB() const;
  bool KeepsPartsInRGB() const;
  bool HidesColorsInInks() const;
  bool MustDrawRGBApart() const;
  BVArray<i32> FindPagesInInks() const;
  BVPtr<BVICCProfile> FindProfileOfInks() const;
  PageRGB ChooseRGB(const BVArray<PDFPagePaint>& pages) const;
  bool HasWidePages() const;
  bool IsDrawnInRGB(const PDFPagePaint& paint, PageRGB& rgb) const;
  bool NeedsBlack(const PDFPagePaint& paint, bool isDrawnInRGB) const;
  void ConvertToInks();
  void ConvertToCMYK(const PDFPageRange& range);
  void ContinueOnOtherPress();
  void ConvertGrayBesideRGB(const BVArray<i32>& pages);
  void KeepPartsInLab();
  void RemoveProtection();
  bool ExtractLayers(const BVFileSpec& source, BVFileSpec& layers) const;
  void DrawLayers(const BVFileSpec& layers);
  void AddPageLists(BVArray<BVString>& arguments);
  void Flatten();
  BVFileSpec LeaveOutAnnotations(const BVFileSpec& file);
  void Rasterize();
  void RasterizeInParts(BVArray<BVString> arguments);
  BVString ChooseColorSpace() const;
  PDFPageRange GetRange() const;
  i32 CountPages() const;
  void MakePDF(const BVArray<BVFileSpec>& images, const BVFileSpec& image);
  void RunProgram(const BVArray<BVString>& arguments, std::initializer_list<const char*> faults);
  void SetStatus(const char* text) {
    if (progress_) progress_->SetStatusText(text);
  }
  void SetCurrentFile(const BVFileSpec& file) {
    info_.currentFiles = {file};
    info_.tempFiles.Add(file);
  }
  void AddNote(const BVString& text) const {
    if (job_.report) job_.report->AddToList("InternalInfo", text);
  }

  ProcessingInfo& info_;
  ConversionJob& job_;
  const ConversionSettings& settings_;
  BVProgress* progress_;
  const bool rasterizes_;
  bool drawsOnlyRGB_ = false;
  bool drawsRGBApart_ = false;  // and inks as well
  // The document with its RGB, where that became inks that cannot tell it all; else unnamed.
  BVFileSpec rgbSource_;
  // What pages paint in Lab alone, and the same in inks. The numbers are those of the prepared
  // document.
  BVFileSpec lab_, labInInks_;
  BVArray<i32> labPages_;
};

bool Reduction::IsNeeded() const {
  const PDFInfo& document = info_.GetPDFInfo();
  if (document.HasTransparency() || settings_.TR_ReduceAlways) return true;
  if (!document.HasOverprint()) return false;
  if (rasterizes_ || !settings_.TR_PreserveOverprinting) return true;
  // Whatever the options say: the result would hide what is below.
  return info_.losesOverprint &&
         !FindPDFPages(info_.GetPagePaints(), &PDFPagePaint::printsOverOthers).IsEmpty();
}

bool Reduction::HasManyInks() const {
  return info_.sourceProfile.IsDefined() &&
         BVColors::IsNColorType(info_.sourceProfile.GetProfile()->GetColorSpace());
}

bool Reduction::IsFor(u32 colorType) const {
  return info_.sourceProfile.IsDefined() &&
         info_.sourceProfile.GetProfile()->GetColorSpace() == colorType;
}

// Each page becomes a picture in the colours that it has. Files of images have the same ones.
bool Reduction::RasterizesInParts() const {
  return rasterizes_ && settings_.TR_RasterFormat == kAsPDF && settings_.TR_ColorSpace.IsEmpty() &&
         (HasManyInks() || HasCMYK());
}

// A page that its own group mixes in RGB is drawn in RGB: inks would only take colours away.
bool Reduction::KeepsRGB() const {
  return settings_.Conversion[kRGBImage] > 0 && HasCMYK();
}

// Whether RGB that nothing is mixed with goes its own way, as on a page that is not flattened.
bool Reduction::KeepsPartsInRGB() const {
  return settings_.Conversion[kRGBImage] > 0 && info_.losesRGB &&
         (HasCMYK() || IsFor(kColorRGB) || rgbSource_.HasName());
}

// Whether RGB that goes straight to its destination becomes inks of a press with more than four on
// its way. Gray and Lab with a profile become inks for any press, which only another one prints.
bool Reduction::HidesColorsInInks() const {
  const bool hasManyInks = HasManyInks();
  if (settings_.Conversion[kRGBImage] != kObjectsStraight || !info_.losesRGB || drawsOnlyRGB_ ||
      !(hasManyInks || HasCMYK()) || (rasterizes_ && !settings_.TR_ColorSpace.IsEmpty())) {
    return false;
  }
  const bool isInParts = !rasterizes_ || RasterizesInParts();
  const BVArray<PDFPagePaint>& paints = info_.GetPagePaints();
  return std::any_of(paints.begin(), paints.end(), [&](const PDFPagePaint& paint) {
    return (paint.hasOtherColors || !isInParts) &&
           ((hasManyInks && paint.hasRGB) || (info_.endsInRGB && paint.hasMeasuredColors));
  });
}

// Files of images for a press of CMYK and more inks, or from any press straight to another one: a
// single one in RGB would tell neither black nor colours that only a wider RGB holds.
bool Reduction::MustDrawRGBApart() const {
  if (!rasterizes_ || settings_.TR_RasterFormat != kAsImages ||
      !settings_.TR_ColorSpace.IsEmpty() ||
      !PrintsCMYK(info_.otherPress.IsDefined() ? info_.otherPress : info_.sourceProfile)) {
    return false;
  }
  const BVArray<PDFPagePaint>& paints = info_.GetPagePaints();
  return std::any_of(paints.begin(), paints.end(), [this](const PDFPagePaint& paint) {
    return NeedsBlack(paint, true) || !paint.profileSpaces.IsEmpty();
  });
}

// What the inks in a document for a screen are made for; null where nobody knows.
BVPtr<BVICCProfile> Reduction::FindProfileOfInks() const {
  BVString source = settings_.SrcProfile[kCMYKImage];
  if (source.IsEmpty()) source = GetDefaultProfileReference(kColorCMYK);
  if (!IsFor(kColorRGB) || source == "$DOCUMENTCOLORSPACE" || IsMissingDefaultProfile(source)) {
    return nullptr;
  }
  BVProfileSpec spec = MakeProfileSpec(source);
  const BVPtr<BVICCProfile> profile = spec.IsDefined() ? spec.GetProfile() : nullptr;
  return profile && profile->GetColorSpace() == kColorCMYK ? profile : nullptr;
}

PageRGB Reduction::ChooseRGB(const BVArray<PDFPagePaint>& pages) const {
  const BVString source = settings_.SrcProfile[kRGBImage];
  BVProfileSpec spec = IsFor(kColorRGB)                  ? info_.sourceProfile
                       : source == "$DOCUMENTCOLORSPACE" ? BVProfileSpec()
                                                         : MakeProfileSpec(source);
  PageRGB rgb(spec.IsDefined() ? spec.GetProfile() : nullptr);
  if (settings_.ApplyEmbedded[kRGBImage] && !IsFor(kColorRGB)) rgb.Widen(pages);
  return rgb;
}

// Whether a page that its group mixes in RGB has colours that would shrink in there.
bool Reduction::HasWidePages() const {
  if (!KeepsRGB()) return false;
  const BVArray<PDFPagePaint>& paints = info_.GetPagePaints();
  PageRGB rgb = ChooseRGB(paints);
  return std::any_of(paints.begin(), paints.end(), [&rgb](const PDFPagePaint& paint) {
    return paint.isMixedInRGB && !paint.hasOtherColors && rgb.IsWide(paint);
  });
}

// On its way through CMYK a page is only that if it is mixed there, or if that looks much the same
// and the document names no press: three pictures would be needed to keep its RGB. For a screen all
// pages are, unless they have plates that stay, or inks that overprint.
bool Reduction::IsDrawnInRGB(const PDFPagePaint& paint, PageRGB& rgb) const {
  if (IsFor(kColorRGB)) {
    const bool hasPlates = paint.hasNamedInks && settings_.SpotColorMode != kSpotsByAlternate;
    return !hasPlates && !paint.printsOverOthers;
  }
  if (paint.hasOtherColors || HasManyInks()) return !paint.hasOtherColors;
  const bool looksAlike = info_.endsInRGB || (!paint.hasGray && !paint.hasGlows);
  const bool mayBeMixedInRGB =
      info_.losesRGB && info_.usesSourceProfile && paint.hasRGB && looksAlike;
  return KeepsRGB() && (paint.isMixedInRGB || mayBeMixedInRGB) && rgb.Holds(paint);
}

// Gray is printed with black alone, and so may be neutral text, where the page is no picture. One
// in inks has black for gray as well.
bool Reduction::NeedsBlack(const PDFPagePaint& paint, bool isDrawnInRGB) const {
  return (info_.printsNeutralBlack && paint.hasNeutralRGB) ||
         (paint.hasGray && (isDrawnInRGB || IsFor(kColorRGB)));
}

// The program mixes gray with a profile and Lab of all four inks, and in a picture nothing tells
// black text from photographs. RGB that would lose colours stays as it is, and so do pages that
// their own group mixes in RGB.
void Reduction::ConvertToCMYK(const PDFPageRange& range) {
  if (!HasCMYK()) return;
  const BVArray<PDFPagePaint>& paints = info_.GetPagePaints();
  BVArray<i32> whole, partly, inRGB;
  for (i32 i = 0; i < paints.GetCount(); ++i) {
    const PDFPagePaint& page = paints.GetAt(i);
    if (!range.Contains(i + 1, paints.GetCount())) continue;
    if (page.isMixedInRGB) {
      if (page.hasMeasuredColors) inRGB.Add(i + 1);
    } else if (settings_.PreservePureBlack && page.hasRGB && !info_.losesRGB) {
      whole.Add(i + 1);
    } else if (page.hasMeasuredColors) {
      partly.Add(i + 1);
    }
  }
  if (!whole.IsEmpty()) ConvertPages(info_, whole, PageColors::kDocument);
  if (!partly.IsEmpty()) ConvertPages(info_, partly, PageColors::kDocumentAndRGB);
  ConvertGrayBesideRGB(inRGB);
}

// Gray with a profile becomes that without one, which a press prints with black alone. Other inks
// have no place on pages that are drawn in RGB.
void Reduction::ConvertGrayBesideRGB(const BVArray<i32>& pages) {
  if (pages.IsEmpty()) return;
  const BVArray<BVFileSpec> files = info_.currentFiles;
  ConvertPages(info_, pages, PageColors::kDocumentGray);
  const BVPtr<PDFDoc> document = Open(info_.currentFiles.GetAt(0));
  const BVArray<PDFObj> converted = GetPDFPages(document.Get());
  for (const i32 page : pages) {
    if (!info_.GetPagePaints().GetAt(page - 1).hasOtherColors &&
        LookAtPDFPagePaint(converted.GetAt(page - 1)).hasOtherColors) {
      info_.currentFiles = files;
      return;
    }
  }
}

// All that cannot be drawn in RGB. Gray with a profile cannot become that without one where the
// press has no black, or only two inks: it would be lighter than on pages that are not flattened.
BVArray<i32> Reduction::FindPagesInInks() const {
  const BVArray<PDFPagePaint>& paints = info_.GetPagePaints();
  const bool losesRGB =
      settings_.Conversion[kRGBImage] == kObjectsStraight && !info_.otherPress.IsDefined();
  const bool losesGray = !losesRGB && !PrintsCMYK(info_.sourceProfile);
  BVArray<i32> found;
  for (i32 i = 0; i < paints.GetCount(); ++i) {
    const PDFPagePaint& paint = paints.GetAt(i);
    const bool isBetterInInks = losesGray && paint.hasMeasuredColors && !paint.hasGlows;
    if (paint.hasOtherColors || isBetterInInks) found.Add(i + 1);
  }
  return found;
}

// Lab that nothing is mixed with goes its own way to another press, too. The pages have inks for it
// from then on, so that documents of their own must tell.
void Reduction::KeepPartsInLab() {
  const BVArray<PDFPagePaint>& paints = info_.GetPagePaints();
  if (!HasCMYK() || !KeepsPartsInRGB() || info_.endsInRGB ||
      settings_.Conversion[kLabImage] != kObjectsStraight ||
      FindPDFPages(paints, &PDFPagePaint::hasLab).IsEmpty()) {
    return;
  }
  const BVArray<BVFileSpec> files = info_.currentFiles;
  const BVPtr<PDFDoc> document = Open(files.GetAt(0), nullptr, info_.pdfPasswords);
  SeparatePDFPages(document.Get());
  const BVArray<PDFObj> pages = GetPDFPages(document.Get());
  const PDFPageRange range(settings_.PageRange, settings_.PageRangeOption);
  BVArray<i32> mixedInInks;
  i32 number = 0;
  for (i32 i = 0; i < pages.GetCount(); ++i) {
    const PDFObj& page = pages[i];
    if (!range.IsRemoved(i + 1, pages.GetCount())) ++number;
    if (range.Contains(i + 1, pages.GetCount()) && paints.GetAt(i).hasLab) {
      LeaveOpaqueColors(*document, page, OpaqueColors::kLab);
      labPages_.Add(number);
      if (!paints.GetAt(i).isMixedInRGB) mixedInInks.Add(number);
    } else {
      for (const PDFAtom key : {"Contents"_pdf, "Annots"_pdf}) page.DictRemove(key);
      page.DictSet("Resources"_pdf, PDFObj::NewDict());
    }
  }
  RemovePDFPages(document.Get(), range);
  if (labPages_.IsEmpty()) return;
  document->RemoveUnusedObjects(true);
  lab_ = job_.NewTemporaryFile("LAB", BVFileSpec::kPDF);
  info_.tempFiles.Add(lab_);
  Save(*document, lab_);
  info_.currentFiles = {lab_};
  if (!mixedInInks.IsEmpty()) ConvertPages(info_, mixedInInks, PageColors::kDocumentAndRGB);
  labInInks_ = std::exchange(info_.currentFiles, files).GetAt(0);
}

// The program mixes RGB as it is and, of all other colours, inks: those of a press with more than
// four need to be there before. Pages of RGB alone are left as they are.
void Reduction::ConvertToInks() {
  const BVArray<PDFPagePaint>& paints = info_.GetPagePaints();
  const PDFPageRange range(settings_.PageRange, settings_.PageRangeOption);
  if (!HasManyInks()) return ConvertToCMYK(range);
  const BVArray<i32> others = FindPagesInInks();
  BVArray<i32> converted, inRGB;
  drawsOnlyRGB_ = others.IsEmpty();
  drawsRGBApart_ = drawsOnlyRGB_ && MustDrawRGBApart();
  const bool isInParts = !rasterizes_ || RasterizesInParts();
  const bool drawsRGB = isInParts || drawsRGBApart_;
  for (i32 page = 1; page <= paints.GetCount(); ++page) {
    if (!range.Contains(page, paints.GetCount())) continue;
    if (isInParts ? others.Find(page) >= 0 : !drawsOnlyRGB_) {
      converted.Add(page);
    } else if (drawsRGB && paints.GetAt(page - 1).hasMeasuredColors) {
      inRGB.Add(page);
    }
  }
  if (!converted.IsEmpty()) {
    const bool isOther = info_.otherPress.IsDefined();
    ConvertPages(info_, converted, isOther ? PageColors::kDestination : PageColors::kDocument);
    if (isOther) ContinueOnOtherPress();
  }
  ConvertGrayBesideRGB(inRGB);
}

// The press of the document has no part in what follows.
void Reduction::ContinueOnOtherPress() {
  constexpr char kDocument[] = "$DOCUMENTCOLORSPACE";
  BVDataBase texts = settings_.texts;
  texts.SetString(key::DocumentColorSpace, settings_.DstProfile);
  texts.SetInt(key::DocumentConversion, 0);
  texts.SetInt(key::PreferOISrc, 0);
  for (const i32 kind : {kCMYKImage, kCMYKVector}) {
    texts.SetString(key::SrcProfile[kind], kDocument);
  }
  info_.settings = ConversionSettings(texts);
  info_.sourceProfile = std::exchange(info_.otherPress, BVProfileSpec());
  info_.usesSourceProfile = info_.isOnOtherPress = true;
}

// Preparing the document may have taken away what was to be flattened.
bool Reduction::IsStillNeeded() const {
  if (!job_.report || settings_.TR_ReduceAlways) return true;
  return job_.report->GetValue("PREPROCESS.NEW.HasOverprint").ToBool() ||
         job_.report->GetValue("PREPROCESS.NEW.HasTransparency").ToBool();
}

// Pages and layers that leave the document must have done so before it is drawn.
bool Reduction::MustPreprocess() const {
  return settings_.TR_Preprocess || settings_.PageRangeOption >= PDFPageRange::kOnlyListed ||
         MakeNestedSettings(info_, Nesting::kPreprocessing, Extent::kFlattened)
             .HasKey(key::PDFLayerRules);
}

// The program that draws pages knows no passwords.
void Reduction::RemoveProtection() {
  const BVPtr<PDFDoc> document = Open(info_.currentFiles.GetAt(0), nullptr, info_.pdfPasswords);
  document->CheckReadable();
  const BVFileSpec open = job_.NewTemporaryFile("OPEN", BVFileSpec::kPDF);
  info_.tempFiles.Add(open);
  Save(*document, open);
  info_.currentFiles = {open};
}

void Reduction::Run() {
  const BVFileSpec source = info_.currentFiles.GetAt(0);
  if (!IsNeeded()) return;
  if (!rasterizes_ && info_.GetPDFInfo().HasSpotColorSpaces()) {
    ReportWarning("TransparencyReductionWithSpotColors", &settings_.texts, job_.report);
  }
  if (settings_.ProcessingMode > 0) return;
  bool isFlat = false;
  if (MustPreprocess()) {
    SetStatus("Preprocessing...");
    KeepPartsInLab();
    ConvertToInks();
    if (HidesColorsInInks()) rgbSource_ = PreprocessAlike(info_, source, rasterizes_);
    PreprocessForTransparencyReduction(info_, rasterizes_);
    SetStatus("");
    isFlat = !IsStillNeeded();
  } else if (info_.IsProtected()) {
    RemoveProtection();
  }
  BVFileSpec layers;
  const bool hasLayers = ExtractLayers(source, layers);
  if (!isFlat) {
    if (rasterizes_) {
      Rasterize();
    } else {
      Flatten();
    }
    if (job_.report) job_.report->SetValue("TransparencyReductionDone", "1");
    SetStatus("");
  }
  if (hasLayers) DrawLayers(layers);
}

// Layers with a rule are left alone: a document of them alone is drawn over the result.
bool Reduction::ExtractLayers(const BVFileSpec& source, BVFileSpec& layers) const {
  BVDataBase settings = MakeNestedSettings(info_, Nesting::kLayers, Extent::kLeftAlone);
  if (!settings.HasKey(key::PDFLayerRules)) return false;
  settings.SetString(key::OptimizeElements, "1");
  layers = RunNestedConversion(info_, Nesting::kLayers, source, settings, nullptr, nullptr);
  return true;
}

void Reduction::DrawLayers(const BVFileSpec& layers) {
  const BVFileSpec flattened = info_.currentFiles.GetAt(0);
  if (flattened.GetFileKind() != BVFileSpec::kPDF) {
    BVRaise(BVError::UnexpectedErr, "TransparencyReduction", __LINE__,
            "Layers can only be kept in a PDF document");
  }
  const BVPtr<PDFDoc> result = Open(flattened), source = Open(layers, result.Get());
  const BVArray<PDFObj> pages = GetPDFPages(result.Get()), drawn = GetPDFPages(source.Get());
  for (i32 i = 0; i < pages.GetCount(); ++i) {
    EnclosePDFPageContents(result.Get(), pages[i]);
    MergePDFPageAsForm(source.Get(), drawn.GetAt(i), result.Get(), pages[i]);
  }
  const BVFileSpec merged = job_.NewTemporaryFile("MERGED", BVFileSpec::kPDF);
  Save(*result, merged);
  SetCurrentFile(merged);
}

void Reduction::RunProgram(const BVArray<BVString>& arguments,
                           std::initializer_list<const char*> faults) {
  constexpr i32 kDefaultTimeout = 1800;
  const i32 timeout = settings_.TR_Timeout;
  BVString output;
  RunQRun(arguments, timeout ? timeout : kDefaultTimeout, progress_, &output);
  if (Contains(output, faults)) {
    BVRaise(BVError::FlatteningFailed, "TransparencyReduction", __LINE__);
  }
}

// By the numbers that pages have in the prepared document.
void Reduction::AddPageLists(BVArray<BVString>& arguments) {
  const bool hasColors = HasManyInks() || HasCMYK() || IsFor(kColorRGB);
  if (!info_.losesOverprint && !hasColors) return;
  PDFInfo prepared;
  prepared.Analyze(Open(info_.currentFiles.GetAt(0)));
  const auto add = [&](const char* option, const BVArray<i32>& pages) {
    if (!pages.IsEmpty()) arguments.Add(option + BVString::IntArrayToString(pages).TrimChars());
  };
  const bool hidesInks = info_.losesOverprint && prepared.HasOverprint();
  if (!hidesInks && !hasColors) return;
  const BVArray<PDFPagePaint> pages = LookAtPDFPages(prepared.GetPages());
  if (hidesInks) add("--OverprintPages=", FindPDFPages(pages, &PDFPagePaint::printsOverOthers));
  if (!hasColors) return;
  const BVPtr<PDFDoc> own = rgbSource_.HasName() ? Open(rgbSource_) : nullptr;
  const BVArray<PDFPagePaint> ownPages = own ? LookAtPDFPages(GetPDFPages(own.Get())) : pages;
  PageRGB rgb = ChooseRGB(ownPages);
  const bool drawsInGray = HasManyInks() && !drawsRGBApart_;
  const bool tellsMeasured = own && info_.endsInRGB;
  BVArray<i32> inRGB, inGray, partlyRGB, wide, black, inksInRGB;
  for (i32 i = 0; i < pages.GetCount(); ++i) {
    const PDFPagePaint &page = pages.GetAt(i), &before = ownPages.GetAt(i);
    const bool isDrawnInRGB = IsDrawnInRGB(page, rgb);
    // Half of a gray is one, too, and printed as that.
    if (isDrawnInRGB && drawsInGray && page.hasGray && !page.hasRGB && !page.hasMeasuredColors) {
      inGray.Add(i + 1);
      continue;
    }
    if (NeedsBlack(page, isDrawnInRGB) || NeedsBlack(before, isDrawnInRGB)) black.Add(i + 1);
    if (isDrawnInRGB) {
      inRGB.Add(i + 1);
      if (rgb.IsWide(page)) wide.Add(i + 1);
      continue;
    }
    if (page.hasInksInRGB) inksInRGB.Add(i + 1);
    if (KeepsPartsInRGB() && (before.hasRGB || (tellsMeasured && before.hasMeasuredColors)) &&
        (rgb.Holds(before) || IsFor(kColorRGB))) {
      partlyRGB.Add(i + 1);
    }
  }
  add("--GrayPages=", inGray);
  add("--RGBPages=", inRGB);
  add("--PartlyRGBPages=", partlyRGB);
  if (rgbSource_.HasName()) arguments.Add("--RGBSource=" + rgbSource_.GetSystemPath());
  if (tellsMeasured) arguments.Add("--MeasuredInRGB=true");
  add("--WidePages=", wide);
  add("--BlackPages=", black);
  add("--InksInRGBPages=", inksInRGB);
  if (!labPages_.IsEmpty()) {
    add("--LabPages=", labPages_);
    arguments.Add("--Lab=" + lab_.GetSystemPath());
    arguments.Add("--LabInInks=" + labInInks_.GetSystemPath());
  }
  if (info_.printsNeutralBlack) arguments.Add("--NeutralIsBlack=true");
  const auto addProfile = [&](const char* option, const BVPtr<BVICCProfile>& profile) {
    const BVFileSpec file = job_.NewTemporaryFile("DRAWN", BVFileSpec::kProfile);
    info_.tempFiles.Add(file);
    profile->WriteFile(file);
    arguments.Add(option + file.GetSystemPath());
  };
  if (inRGB.GetCount() + inGray.GetCount() < pages.GetCount()) {
    if (const BVPtr<BVICCProfile> inks = FindProfileOfInks()) addProfile("--InkProfile=", inks);
  }
  if (!rgb.GetProfile() || (inRGB.IsEmpty() && partlyRGB.IsEmpty())) return;
  info_.rgbProfile = rgb.GetProfile();
  addProfile("--RGBProfile=", rgb.GetUsualProfile());
  if (rgb.GetProfile() != rgb.GetUsualProfile()) addProfile("--WideRGBProfile=", rgb.GetProfile());
}

void Reduction::Flatten() {
  SetStatus("Transparency reduction...");
  const BVFileSpec reduced = job_.NewTemporaryFile("REDUCED", BVFileSpec::kPDF);
  BVArray<BVString> arguments;
  const BVDataBase& options = settings_.texts;
  for (i32 i = 0; i < options.GetCount(); ++i) {
    const BVString key = options.GetKeyAt(i);
    // Behind a further "-" there are options of the program that no configuration may set.
    if (key.Find("TR_") != 0 || key.Find("TR_-") == 0) continue;
    arguments.Add("-" + key.Mid(3) + "=" + options.GetValueAt(i));
  }
  if (!options.HasKey(key::TR_Optimization)) arguments.Add("-Optimization=None");
  if (!options.HasKey(key::TR_Compression)) arguments.Add("-Compression=ZIP");
  AddPageLists(arguments);
  for (const char* argument : {"--KfpProfile=BVTR1.kfpx", "--Decalibrate=0", "--reduce"}) {
    arguments.Add(argument);
  }
  arguments.Add(info_.currentFiles.GetAt(0).GetSystemPath());
  arguments.Add(reduced.GetSystemPath());
  info_.tempFiles.Add(reduced);
  RunProgram(arguments, {"Exception:", "Error:", "PDF ENGINE ERROR:"});
  CheckWritten(reduced);
  info_.currentFiles = {reduced};
}

BVString Reduction::ChooseColorSpace() const {
  const BVString wanted = settings_.TR_ColorSpace;
  if (!wanted.IsEmpty() || !info_.sourceProfile.IsDefined()) return wanted;
  if (drawsOnlyRGB_) return drawsRGBApart_ ? "" : "RGB";
  const u32 type = info_.sourceProfile.GetProfile()->GetColorSpace();
  if (type != kColorRGB && type != kColorGray) return wanted;
  if (info_.GetPDFInfo().GetInkColorSpace().GetChannelCount()) {
    AddReportWarning("RasterizeToRGBGray", job_.report);
  }
  return type == kColorRGB ? "RGB" : "GRAY";
}

// Of the pages that are converted. Those that were to leave the document have done so.
PDFPageRange Reduction::GetRange() const {
  const i32 option = settings_.PageRangeOption;
  return option < PDFPageRange::kOnlyListed ? PDFPageRange(settings_.PageRange, option)
                                            : PDFPageRange();
}

// Those that the range leaves in the document, once it has been prepared.
i32 Reduction::CountPages() const {
  const i32 pages = info_.GetPDFInfo().GetPages().GetCount();
  const i32 option = settings_.PageRangeOption;
  if (option < PDFPageRange::kOnlyListed) return pages;
  i32 count = 0;
  PDFPageRange(settings_.PageRange, option).GetSelectedPagesText(pages, &count);
  return count;
}

// Those that the document keeps beside the images of its pages are not to be drawn.
BVFileSpec Reduction::LeaveOutAnnotations(const BVFileSpec& file) {
  const BVPtr<PDFDoc> document = Open(file);
  bool isChanged = false;
  for (const PDFObj& page : GetPDFPages(document.Get())) {
    isChanged |= RemovePDFAnnotations(document.Get(), page, false);
  }
  if (!isChanged) return file;
  const BVFileSpec drawn = job_.NewTemporaryFile("DRAWN", BVFileSpec::kPDF);
  info_.tempFiles.Add(drawn);
  Save(*document, drawn);
  return drawn;
}

void Reduction::Rasterize() {
  SetStatus("Rasterizing...");
  const BVFileSpec image = job_.NewTemporaryFile("RASTERIZED", BVFileSpec::kTIFF);
  const BVString colorSpace = ChooseColorSpace();
  BVArray<BVString> arguments{
      "--RasterResolution=" + settings_.TR_RasterResolution,
      BVString("--RasterSmooth=") + (settings_.TR_RasterSmooth ? "true" : "false")};
  const i32 format = settings_.TR_RasterFormat;
  if (RasterizesInParts()) return RasterizeInParts(arguments);
  BVArray<BVFileSpec> rgbImages, labImages;
  if (format == kAsImages && colorSpace.IsEmpty() &&
      (KeepsPartsInRGB() || drawsRGBApart_ || HasWidePages())) {
    const auto add = [&](const char* option, const char* word) {
      const BVFileSpec image = job_.NewTemporaryFile(word, BVFileSpec::kTIFF);
      const BVArray<BVFileSpec> pages = NumberPageImages(image, CountPages());
      for (const BVFileSpec& page : pages) info_.tempFiles.Add(page);
      arguments.Add(option + image.GetSystemPath());
      return pages;
    };
    rgbImages = add("--RGBImages=", "RGB");
    if (!labPages_.IsEmpty()) labImages = add("--LabImages=", "LAB");
  }
  if (format == kAsImages && colorSpace.IsEmpty() &&
      (HasCMYK() || drawsRGBApart_ || rgbSource_.HasName())) {
    AddPageLists(arguments);
  }
  if (!colorSpace.IsEmpty()) arguments.Add("--ColorSpace=" + colorSpace);
  arguments.Add("--SimulateOverprint=true");
  arguments.Add("--SimulationProfile=OUTPUTINTENT");
  arguments.Add("--Format=2");
  arguments.Add("--Page=-1");
  arguments.Add("--saveasimage");
  const BVFileSpec& source = info_.currentFiles.GetAt(0);
  arguments.Add((format == kAsPDF ? LeaveOutAnnotations(source) : source).GetSystemPath());
  arguments.Add(image.GetSystemPath());
  const BVArray<BVFileSpec> images = NumberPageImages(image, CountPages());
  for (const BVFileSpec& page : images) info_.tempFiles.Add(page);
  RunProgram(arguments, {"Exception:", "Error:"});
  for (const BVFileSpec& page : images) CheckWritten(page);

  if (format == kAsPDF) {
    MakePDF(images, image);
  } else if (format == kAsImages && images.GetCount()) {
    AddNote("Rasterized (" + images[0].GetName() + (images.GetCount() > 1 ? ", ...)." : ")."));
    info_.isRasterized = true;
    const auto keep = [](const BVArray<BVFileSpec>& pages, BVArray<BVFileSpec>& drawn) {
      for (const BVFileSpec& page : pages) {
        drawn.Add(BVSystem::FileExists(page) ? page : BVFileSpec());
      }
    };
    keep(rgbImages, info_.rgbImages);
    keep(labImages, info_.labImages);
    for (const BVArray<BVFileSpec>& some : {images, info_.rgbImages, info_.labImages}) {
      if (!some.IsEmpty()) TurnImages(info_.currentFiles.GetAt(0), some);
    }
    info_.currentFiles = images;
    const PDFPageRange range = GetRange();
    bool isIgnored = false;
    for (i32 page = 1; images.GetCount() > 1 && page <= images.GetCount(); ++page) {
      isIgnored |= !range.Contains(page, images.GetCount());
    }
    if (!isIgnored) return;
    ReportWarning("PageRangeIgnored", &settings_.texts, job_.report);
  }
}

// Each page in the colours that it has.
void Reduction::RasterizeInParts(BVArray<BVString> arguments) {
  const BVFileSpec file = job_.NewTemporaryFile("RASTERIZED", BVFileSpec::kPDF);
  const i32 count = CountPages();
  const PDFPageRange range = GetRange();
  BVArray<i32> pages;
  for (i32 page = 1; page <= count; ++page) {
    if (range.Contains(page, count)) pages.Add(page);
  }
  arguments.Add("--Pages=" + BVString::IntArrayToString(pages).TrimChars());
  AddPageLists(arguments);
  arguments.Add("--reduce");
  arguments.Add(info_.currentFiles.GetAt(0).GetSystemPath());
  arguments.Add(file.GetSystemPath());
  SetCurrentFile(file);
  RunProgram(arguments, {"Exception:", "Error:"});
  CheckWritten(file);
  AddNote("Rasterized (" + file.GetName() + ").");
  info_.isRasterized = true;
}

void Reduction::MakePDF(const BVArray<BVFileSpec>& images, const BVFileSpec& image) {
  BVFileSpec file = image;
  file.SetFileKind(BVFileSpec::kPDF);
  RasterPDF document(info_.currentFiles.GetAt(0));
  const i32 count = document.GetPages().GetCount();
  const PDFPageRange range = GetRange();
  for (i32 i = 0; i < count; ++i) {
    if (range.Contains(i + 1, count)) document.ReplacePage(i, images.GetAt(i));
  }
  document.SaveTo(file);
  AddNote("Rasterized (" + file.GetName() + ").");
  info_.isRasterized = true;
  SetCurrentFile(file);
}

}  // namespace

void ReduceTransparency(ProcessingInfo& info, BVProgress* progress) {
  Reduction(info, progress).Run();
}
