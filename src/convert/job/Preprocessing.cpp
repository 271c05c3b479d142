#include "convert/job/Preprocessing.h"

#include "base/core/Error.h"
#include "base/settings/Report.h"
#include "color/space/ColorTypes.h"
#include "convert/job/NestedConversion.h"
#include "convert/setup/ProfileChoice.h"
#include "icc/profile/OutputConditions.h"

namespace {

// Builds the configuration of the preparation from that of the job.
class Builder {
 public:
  Builder(ProcessingInfo& info, const BVConfiguration& source, bool willBeRasterized)
      : info_(info),
        source_(source),
        willBeRasterized_(willBeRasterized),
        target_(MakeNestedSettings(info, Nesting::kPreprocessing, Extent::kFlattened)) {}

  BVDataBase Build();

 private:
  void Set(const char* key, const BVString& value) { target_.SetString(key, value); }
  void Copy(std::initializer_list<const char*> keys) {
    for (const char* key : keys) Copy(key, key);
  }
  void Copy(const char* from, const char* to) {
    if (source_.HasKey(from)) target_.SetString(to, source_.GetString(from));
  }
  void SetDocument();
  BVString GetSource(const char* key, u32 type) const;
  void SetProfiles();
  void SetTransparency();
  void CopyImageSettings();
  void CopyOwnOptions();

  ProcessingInfo& info_;
  const BVConfiguration& source_;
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
    Set("PDFXOutputIntent", "0");
    documentPath_ = profile.IsDefined() ? "OUTPUTINTENT" : "";
  }
  if (profile.IsDefined()) documentType_ = profile.GetProfile()->GetColorSpace();
}

BVString Builder::GetSource(const char* key, u32 type) const {
  const BVString value = source_.GetString(key);
  if (value.IsEmpty()) return GetDefaultProfileReference(type);
  if (value != "$DOCUMENTCOLORSPACE") return value;
  return documentType_ == type ? documentPath_ : BVString();
}

void Builder::SetProfiles() {
  BVString images[2] = {GetSource("SrcProfileCMYKImage", kColorCMYK),
                        GetSource("SrcProfileRGBImage", kColorRGB)};
  BVString vectors[2] = {GetSource("SrcProfileCMYKVector", kColorCMYK),
                         GetSource("SrcProfileRGBVector", kColorRGB)};
  BVString blending[2];
  const bool keepsDocument = source_.GetBool("DontSetTransparencyCSToOutputIntent");
  if (documentType_ == kColorCMYK || documentType_ == kColorRGB) {
    const i32 own = documentType_ == kColorRGB, other = 1 - own;
    blending[own] = keepsDocument ? BVString() : documentPath_;
    blending[other] = images[other];
    images[own] = vectors[own] = BVString();  // the document's own colours need no profile
  }
  Set("CMYKTransparencyCS", blending[0]);
  Set("RGBTransparencyCS", blending[1]);
  if (!keepsDocument) Set("SetTransparencyCS", "true");
  Set("TagProfileCMYKImage", images[0]);
  Set("TagProfileRGBImage", images[1]);
  Set("TagProfileCMYKVector", vectors[0]);
  Set("TagProfileRGBVector", vectors[1]);
}

void Builder::SetTransparency() {
  const BVString page = source_.GetString("TR_PageTransparencyCS");
  if (!page.IsEmpty()) {
    Set("PageTransparencyCS", page == "$DOCUMENTCOLORSPACE" ? documentPath_ : page);
    Copy("TR_OverwritePageTransparencyCS", "OverwritePageTransparencyCS");
    Set("SetTransparencyCS", "true");
  }
  if (!willBeRasterized_ && source_.GetBool("TR_SetPageTransparencyCSToDocumentCS")) {
    Set("PageTransparencyCS", documentPath_);
    Set("OverwritePageTransparencyCS", "1");
    Set("SetTransparencyCS", "true");
  }
  const auto enable = [this](const char* from, const char* to) {
    if (!source_.GetBool(from)) return;
    Set(to, "1");
    Set("SetTransparencyCS", "true");
  };
  enable("TR_SetPageGroupIsolated", "SetPageGroupIsolated");
  enable("TR_AddDeviceBackground", "AddDeviceBackground");
  Copy({"ChangeSoftMaskTransparencyCS"});
}

void Builder::CopyImageSettings() {
  if (source_.GetBool("RescaleActive")) {
    Copy({"RescaleActive", "RescaleDPI", "RescaleMinDPI", "RescaleMode"});
  }
  if (source_.GetString("SharpenPreset", "NoSharpen") != "NoSharpen") {
    Copy({"SharpenPreset", "SharpenActive", "SharpenAllScaledImages", "SharpenMinSize",
          "SharpenRange", "SharpenFactor", "SharpenThreshold"});
  }
}

void Builder::CopyOwnOptions() {
  constexpr char kPrefix[] = "TR_PreprocessingOption.";
  BVDataBase options;
  source_.GetCurrentData(options);
  for (i32 i = 0; i < options.GetCount(); ++i) {
    const BVString key = options.GetKeyAt(i);
    if (key.Find(kPrefix) == 0) target_.SetString(key.RemovePrefix(kPrefix), options.GetValueAt(i));
  }
}

BVDataBase Builder::Build() {
  Set("ImageCompressionMethod", "ZIP");
  SetDocument();
  SetProfiles();
  Copy({"ApplyEmbeddedCMYKImage", "ApplyEmbeddedCMYKVector", "ApplyEmbeddedRGBImage",
        "ApplyEmbeddedRGBVector"});
  SetTransparency();
  CopyImageSettings();
  Set("HidePages", "true");
  Set("SkipPrepareSpotColors", "true");
  Copy({"DocumentColorSpace", "PreferOISrc"});
  if (!willBeRasterized_ && source_.GetBool("TR_PreserveOverprintEffects", "1")) {
    Copy({"PreserveOverprint", "HandleCompositePaint", "ReportPaintElements", "OptimizeElements",
          "DuplicateImages", "MaxElementCount"});
  }
  Set("FixBlackAlternate", "1");
  CopyOwnOptions();
  Set("TR_Preprocessing", "true");
  return target_;
}

}  // namespace

void PreprocessForTransparencyReduction(ProcessingInfo& info, const BVConfiguration& configuration,
                                        bool willBeRasterized) {
  const BVDataBase options = Builder(info, configuration, willBeRasterized).Build();
  BVReport own;
  const BVFileSpec prepared = RunNestedConversion(
      info, Nesting::kPreprocessing, info.currentFiles.GetAt(0), options, nullptr, &own);
  info.currentFiles = {prepared};
  info.reducedFile = prepared;

  BVReport* const report = info.job.report;
  if (!report) return;
  for (i32 i = 0; i < own.GetListCount("Warning"); ++i) {
    const BVString warning = own.GetListValue("Warning", i);
    if (warning != "NoPagesConverted") report->AddToList("Warning", warning);
  }
  report->AddToList("InternalInfo",
                    "Preprocessed for transparency reduction (" + prepared.GetName() + ").");
  report->Merge(&own, "PREPROCESS.");
}
