#include "convert/job/JobSettings.h"

#include "base/core/Error.h"
#include "convert/job/MatcherSettings.h"
#include "convert/setup/Import.h"
#include "convert/setup/OptionValues.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/profile/ProfileSettings.h"
#include "match/ICCColorMatcher.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/Info.h"
#include "pdf/document/LayerRules.h"
#include "pdf/document/PageRange.h"

namespace {

void RemoveUnknownProfiles(BVConfiguration& configuration) {
  for (i32 i = 0; i < configuration.GetCurrentEntryCount(); ++i) {
    if (configuration.GetCurrentValueAt(i) == "$UNKNOWN") configuration.SetCurrentValueAt(i, "");
  }
}

void ApplyTransparencyPreset(const BVPresetCategory& presets, BVConfiguration& configuration) {
  const BVString name = configuration.Get(key::TR_Preset);
  const i32 found = name == "Custom" ? -1 : presets.FindPreset(name);
  for (i32 i = 0; found >= 0 && i < presets.GetPresetEntryCount(found); ++i) {
    const BVString key = presets.GetPresetKeyAt(found, i);
    if (key != key::Name) configuration.SetString(key, presets.GetPresetValueAt(found, i));
  }
}

void Override(const BVDataBase& settings, BVConfiguration& configuration) {
  for (i32 i = 0; i < settings.GetCount(); ++i) {
    configuration.SetString(settings.GetKeyAt(i), settings.GetValueAt(i));
  }
}

// A correction brings documents into the colour space of another press: that of its device link.
void SetCorrectionDstProfile(BVConfiguration& configuration) {
  BVString path;
  BVProfileListMgr& profiles = BVProfileListMgr::GetInstance();
  const BVMutexLock hold = profiles.Hold();
  const BVString link = configuration.Get(key::CorrectionDLProfile);
  const i32 index = link.IsEmpty() ? -1 : profiles.FindByName(link);
  const BVPtr<BVDataBase> settings = index < 0 ? nullptr : profiles.GetSettings(index);
  const BVString destination = settings ? settings->GetString("DstProfile") : BVString();
  const i32 found = destination.IsEmpty() ? -1 : profiles.FindByName(destination);
  if (found >= 0) {
    path = profiles.GetFileSpec(found).GetPath();
  } else if (index >= 0) {
    // It may have moved, or the link tells of it in another way.
    BVICCProfileBasic profile;
    profile.ReadFile(profiles.GetFileSpec(index));
    bool isInstalled = false;
    path = GetDeviceLinkProfile(profile, true, false, &isInstalled);
    if (!isInstalled) path = BVString();
  }
  configuration.SetString(key::CorrectionDstProfile, path);
}

void ApplyOutputIntentProfile(BVConfiguration& configuration) {
  const i32 mode = configuration.Get(key::PDFXOutputIntent);
  if (mode != kOutputIntentOfDestination && mode != kOutputIntentOfCorrection) return;
  const ConversionSettings chosen(*configuration.GetCurrentDataBase());
  configuration.SetInt(running::OutputIntent, kOutputIntentOfFile);
  configuration.SetString(key::PDFXOutputIntentProfile, mode == kOutputIntentOfCorrection
                                                            ? chosen.CorrectionDstProfile
                                                            : chosen.GetEmbeddedProfile());
}

// Negative numbers name steps from the best quality down.
void MapImageCompressionQuality(BVConfiguration& configuration) {
  constexpr i32 kQualities[] = {100, 90, 50, 30};
  const BVString text = configuration.GetString(key::ImageCompressionQuality);
  const i32 stored = text.IsEmpty() ? key::ImageCompressionQuality.defaultValue : text.ToInt();
  if (stored >= 0) return;
  configuration.SetInt(running::ImageQuality,
                       stored < -4 ? running::ImageQuality.defaultValue : kQualities[-stored - 1]);
}

BVPtr<BVLibBase> ReadLayerRules(const BVString& text) {
  BVDataBase store;
  ParseSetting(key::PDFLayerRules, text, store);
  const BVPtr<PDFLayerRulesLib> rules = BVNew<PDFLayerRulesLib>();
  rules->ReadFromDataBase(store);
  return rules;
}

ConversionSettings ReadSettings(const ConversionJob& job, const BVDataBase& configuration,
                                bool hasOutputIntent) {
  BVConfiguration keys(configuration);
  const i32 intentMode = keys.Get(key::PDFXOutputIntent);
  RemoveUnknownProfiles(keys);
  ApplyTransparencyPreset(job.server.GetTransparencyPresets(), keys);
  BVDataBase options;
  ParseSetting(key::AdditionalOptions, keys.Get(key::AdditionalOptions), options);
  Override(options, keys);
  keys.SetString(key::AdditionalOptions, "");
  if (job.overrides) Override(*job.overrides, keys);

  keys.ResolveProfileReferences();
  SetCorrectionDstProfile(keys);
  ApplyOutputIntentProfile(keys);
  MapImageCompressionQuality(keys);
  if (hasOutputIntent && keys.Get(key::PreferOIDst) && intentMode == kOutputIntentOfDestination) {
    keys.SetInt(running::OutputIntent, kOutputIntentKept);
  }
  if (keys.Get(key::TR_Reduce)) {
    keys.SetString(key::PreserveOverprint, "1");
    keys.SetString(key::ConvertTransparencies, "1");
  }
  keys.SetDefault(key::HandlePaintElements, "1");
  return ConversionSettings(*keys.GetCurrentDataBase());
}

}  // namespace

ConversionSettings SettleSettings(const ConversionJob& job, const BVDataBase& configuration,
                                  u32 fileKind, const BVProfileSpec& outputIntent,
                                  const BVDocumentSpotColors& spotColors,
                                  BVICCColorMatcher& matcher) {
  const bool isPDF = fileKind == BVFileSpec::kPDF;
  ConversionSettings settings = ReadSettings(job, configuration, outputIntent.IsDefined());
  if (isPDF && !PDFPageRange(settings.PageRange, settings.PageRangeOption).IsValid()) {
    BVRaise(BVError::SyntaxError, "ColorServer", __LINE__, "InvalidPageRange");
  }
  ConfigureColorMatcher(settings, outputIntent, matcher, job.report);
  ApplySpotColorSettings(settings, matcher, isPDF);
  BVSubProgress progress(job.progress, 0, 0.5);
  const bool hasProgress = job.progress && settings.ProcessingMode == kModeAnalyse;
  AddDocumentSpotColorRules(spotColors, settings, matcher, hasProgress ? &progress : nullptr);
  ReportDamagedLibraries(matcher, job.report);
  if (settings.texts.HasKey(key::ExceptionList)) {
    BVDataBase exceptions;
    ParseSetting(key::ExceptionList, settings.ExceptionList, exceptions);
    const BVPtr<BVExceptionList> list = BVNew<BVExceptionList>();
    list->ReadFromDataBase(&exceptions);
    if (!list->GetRules().IsEmpty()) matcher.settings.exceptionList = list;
  }
  if (settings.texts.HasKey(key::PDFLayerRules)) {
    matcher.settings.layerRules = ReadLayerRules(settings.PDFLayerRules);
  }
  return settings;
}

BVDocumentSpotColors GetDocumentSpotColors(const PDFInfo& info) {
  BVDocumentSpotColors colors;
  colors.inks = info.GetInkColorSpace();
  colors.hasPrintingOrder = true;
  colors.printingOrder = info.GetPrintingOrder();
  const BVInkColorSpace& spectral = info.GetSpectralDataNames();
  for (i32 i = 0; i < spectral.GetChannelCount(); ++i) {
    if (!colors.spectral) colors.spectral = BVNew<BVSpotColorsLib>();
    colors.spectral->SetName("$SpectralData");
    TryPDFEntry([&] {
      AddSpotColorsFromCxF(*colors.spectral, spectral.GetChannelName(i), info.GetSpectralData()[i]);
    });
  }
  for (i32 i = 0; i < colors.inks.GetChannelCount(); ++i) {
    const BVString ink = colors.inks.GetChannelName(i);
    const BVVector lab =
        info.FindColorSpacesWithColorant(ink, kColorLab, PDFInfo::kAllSources, false);
    if (lab.GetType() != kColorLab) continue;
    if (!colors.alternate) colors.alternate = BVNew<BVSpotColorsLib>();
    colors.alternate->SetName("$Alternate");
    BVSpotColor color(ink);
    color.SetColor(lab);
    colors.alternate->AddItemCopy(color);
  }
  return colors;
}
