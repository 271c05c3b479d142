#include "convert/job/Preprocessing.h"

#include "base/core/Error.h"
#include "base/settings/Report.h"
#include "color/space/Colors.h"
#include "convert/job/NestedConversion.h"
#include "convert/setup/OptionValues.h"
#include "convert/setup/ProfileChoice.h"
#include "icc/profile/OutputConditions.h"
#include "icc/profile/UsualProfiles.h"
#include "pdf/document/PageRange.h"

namespace {

// Builds the configuration of the preparation from that of the job.
class Builder {
 public:
  Builder(ProcessingInfo& info, bool willBeRasterized)
      : info_(info),
        source_(info.settings),
        willBeRasterized_(willBeRasterized),
        target_(MakeNestedSettings(info, Nesting::kPreprocessing, Extent::kFlattened)) {}

  BVDataBase Build();

 private:
  void Set(const BVKeyName& key, const BVString& value) { target_.SetString(key, value); }
  void Copy(std::initializer_list<BVKeyName> keys) {
    for (const BVKeyName& key : keys) Copy(key, key);
  }
  void Copy(const BVKeyName& from, const BVKeyName& to) {
    if (source_.texts.HasKey(from)) target_.SetString(to, source_.texts.GetString(from));
  }
  void SetDocument();
  BVString GetSource(BVString value, u32 type) const;
  void SetProfiles();
  void SetTransparency();
  void CopyImageSettings();
  void CopyOwnOptions();

  ProcessingInfo& info_;
  const ConversionSettings& source_;
  const bool willBeRasterized_;
  BVDataBase target_;
  BVString documentPath_;
  u32 documentType_ = 0;
};

void Builder::SetDocument() {
  BVProfileSpec& profile = info_.sourceProfile;
  if (profile.IsDefined() && info_.usesSourceProfile) {
    SetPDFXOutputIntentFromProfile(target_, profile, GetOutputConditions());
    documentPath_ = profile.GetPath();
  } else {
    Set(key::PDFXOutputIntent, "0");
    documentPath_ = profile.IsDefined() ? "OUTPUTINTENT" : "";
  }
  if (profile.IsDefined()) documentType_ = profile.GetProfile()->GetColorSpace();
}

BVString Builder::GetSource(BVString value, u32 type) const {
  if (value.IsEmpty()) value = GetDefaultProfileReference(type);
  if (IsMissingDefaultProfile(value)) return BVString();
  if (value != "$DOCUMENTCOLORSPACE") return value;
  return documentType_ == type ? documentPath_ : BVString();
}

void Builder::SetProfiles() {
  BVString images[2] = {GetSource(source_.SrcProfile[kCMYKImage], kColorCMYK),
                        GetSource(source_.SrcProfile[kRGBImage], kColorRGB)};
  BVString vectors[2] = {GetSource(source_.SrcProfile[kCMYKVector], kColorCMYK),
                         GetSource(source_.SrcProfile[kRGBVector], kColorRGB)};
  BVString blending[2];
  const bool keepsDocument = source_.DontSetTransparencyCSToOutputIntent;
  if (documentType_ == kColorCMYK || documentType_ == kColorRGB) {
    const i32 own = documentType_ == kColorRGB, other = 1 - own;
    blending[own] = keepsDocument ? BVString() : documentPath_;
    blending[other] = images[other];
    images[own] = vectors[own] = BVString();  // the document's own colours need no profile
  } else if (BVColors::IsNColorType(documentType_)) {
    images[1] = vectors[1] = BVString();  // pages of RGB are drawn in RGB, and converted afterwards
  }
  Set(key::CMYKTransparencyCS, blending[0]);
  Set(key::RGBTransparencyCS, blending[1]);
  if (!keepsDocument) Set(key::SetTransparencyCS, "true");
  target_.SetString(key::TagProfile["CMYKImage"], images[0]);
  target_.SetString(key::TagProfile["RGBImage"], images[1]);
  target_.SetString(key::TagProfile["CMYKVector"], vectors[0]);
  target_.SetString(key::TagProfile["RGBVector"], vectors[1]);
}

void Builder::SetTransparency() {
  const BVString page = source_.TR_PageTransparencyCS;
  if (!page.IsEmpty()) {
    Set(key::PageTransparencyCS, page == "$DOCUMENTCOLORSPACE" ? documentPath_ : page);
    Copy(key::TR_OverwritePageTransparencyCS, key::OverwritePageTransparencyCS);
    Set(key::SetTransparencyCS, "true");
  }
  if (!willBeRasterized_ && source_.TR_SetPageTransparencyCSToDocumentCS) {
    Set(key::PageTransparencyCS, documentPath_);
    Set(key::OverwritePageTransparencyCS, "1");
    Set(key::SetTransparencyCS, "true");
  }
  const auto enable = [this](bool isWanted, const BVKeyName& to) {
    if (!isWanted) return;
    Set(to, "1");
    Set(key::SetTransparencyCS, "true");
  };
  enable(source_.TR_SetPageGroupIsolated, key::SetPageGroupIsolated);
  enable(source_.TR_AddDeviceBackground, key::AddDeviceBackground);
  Copy({key::ChangeSoftMaskTransparencyCS});
}

void Builder::CopyImageSettings() {
  if (source_.RescaleActive) {
    Copy({key::RescaleActive, key::RescaleDPI, key::RescaleMinDPI, key::RescaleMode});
  }
  if (source_.SharpenPreset != "NoSharpen") {
    Copy({key::SharpenPreset, key::SharpenActive, key::SharpenAllScaledImages, key::SharpenMinSize,
          key::SharpenRange, key::SharpenFactor, key::SharpenThreshold});
  }
}

void Builder::CopyOwnOptions() {
  const BVString prefix = key::PreprocessingOption;
  const BVDataBase& options = source_.texts;
  for (i32 i = 0; i < options.GetCount(); ++i) {
    const BVString key = options.GetKeyAt(i);
    if (key.Find(prefix) == 0) target_.SetString(key.RemovePrefix(prefix), options.GetValueAt(i));
  }
}

BVDataBase Builder::Build() {
  Set(key::ImageCompressionMethod, "ZIP");
  SetDocument();
  SetProfiles();
  Copy({key::ApplyEmbedded[kCMYKImage], key::ApplyEmbedded[kCMYKVector],
        key::ApplyEmbedded[kRGBImage], key::ApplyEmbedded[kRGBVector]});
  SetTransparency();
  CopyImageSettings();
  Set(key::HidePages, "true");
  Set(key::SkipPrepareSpotColors, "true");
  Copy({key::DocumentColorSpace, key::PreferOISrc});
  if (!willBeRasterized_ && source_.TR_PreserveOverprintEffects) {
    Copy({key::PreserveOverprint, key::HandleCompositePaint, key::ReportPaintElements,
          key::OptimizeElements, key::DuplicateImages, key::MaxElementCount});
  }
  Set(key::FixBlackAlternate, "1");
  CopyOwnOptions();
  Set(key::TR_Preprocessing, "true");
  return target_;
}

// What the job does not find out again.
void PassWarnings(const BVReport& own, BVReport& report) {
  for (i32 i = 0; i < own.GetListCount("Warning"); ++i) {
    const BVString warning = own.GetListValue("Warning", i);
    if (warning != "NoPagesConverted") report.AddToList("Warning", warning);
  }
}

}  // namespace

void PreprocessForTransparencyReduction(ProcessingInfo& info, bool willBeRasterized) {
  const BVDataBase options = Builder(info, willBeRasterized).Build();
  BVReport own;
  const BVFileSpec prepared = RunNestedConversion(
      info, Nesting::kPreprocessing, info.currentFiles.GetAt(0), options, nullptr, &own);
  info.currentFiles = {prepared};
  info.reducedFile = prepared;

  BVReport* const report = info.job.report;
  if (!report) return;
  PassWarnings(own, *report);
  report->AddToList("InternalInfo",
                    "Preprocessed for transparency reduction (" + prepared.GetName() + ").");
  report->Merge(&own, "PREPROCESS.");
}

BVFileSpec PreprocessAlike(ProcessingInfo& info, const BVFileSpec& file, bool willBeRasterized) {
  return RunNestedConversion(info, Nesting::kPreprocessing, file,
                             Builder(info, willBeRasterized).Build(), nullptr, nullptr);
}

void ConvertPages(ProcessingInfo& info, const BVArray<i32>& pages, PageColors colors) {
  const BVDataBase& chosen = info.settings.texts;
  BVDataBase options = MakeNestedSettings(info, Nesting::kPreprocessing, Extent::kAll);
  const auto copy = [&](const BVKeyName& key) {
    if (chosen.HasKey(key)) options.SetString(key, chosen.GetString(key));
  };
  for (i32 kind = 0; kind < kObjectKindCount; ++kind) {
    copy(key::Conversion[kind]);
    // Straight to the destination would pass over the document's colours.
    if (info.settings.Conversion[kind] == kObjectsStraight && colors != PageColors::kDestination) {
      options.SetInt(key::Conversion[kind], kObjectsToDocument);
    }
    copy(key::SrcProfile[kind]);
    copy(key::Mode[kind]);
    copy(key::ApplyEmbedded[kind]);
    copy(key::TrivoCMM[kind]);
  }
  const auto leave = [&](std::initializer_list<i32> kinds) {
    for (const i32 kind : kinds) options.SetInt(key::Conversion[kind], kObjectsStay);
  };
  // Gray may go the way of CMYK, which is that of the document already.
  const bool isGray = colors == PageColors::kDocumentGray;
  if (isGray) leave({kLabImage, kLabVector});
  if (isGray || colors == PageColors::kDocumentAndRGB) leave({kRGBImage, kRGBVector});
  const std::initializer_list<BVKeyName> others = {
      key::DocumentColorSpace,     key::PreferOISrc,
      key::ConvertVector,          key::ConvertVectorLikeImages,
      key::BlackPointCompensation, key::IgnorePDFRenderingIntents,
      key::PreservePureBlack,      key::TrivoLinkMethod,
      key::TrivoLinkPresetCMYK,    key::TrivoLinkPresetRGB,
      key::TrivoLinkPresetGRAY,    key::TrivoLinkPresetMC,
      key::ExceptionList};
  for (const BVKeyName& key : others) copy(key);
  const std::initializer_list<BVKeyName> ofDestination = {
      key::DstProfile, key::DocumentConversion, key::DocumentConversionMode,
      key::DocumentConversionTrivoLink, key::CompareOutputConditions};
  if (colors == PageColors::kDestination) {
    for (const BVKeyName& key : ofDestination) copy(key);
  }
  options.SetString(key::PDFXOutputIntent, "0");
  options.SetString(key::SpotColorsConversion, "0");
  options.SetString(key::PreserveOverprint, "1");
  options.SetString(key::ImageCompressionMethod, "ZIP");
  options.SetInt(key::PageRangeOption, PDFPageRange::kListed);
  options.SetString(key::PageRange,
                    BVString::IntArrayToString(pages).TrimChars().ReplaceChar(' ', ','));
  BVReport own;
  info.currentFiles = {RunNestedConversion(info, Nesting::kPreprocessing,
                                           info.currentFiles.GetAt(0), options, nullptr, &own)};
  if (info.job.report) PassWarnings(own, *info.job.report);
}
