#include "convert/job/PressCurves.h"

#include <utility>

#include "base/core/Progress.h"
#include "base/settings/Report.h"
#include "convert/job/DocumentSteps.h"
#include "convert/job/JobSettings.h"
#include "convert/setup/Configuration.h"
#include "pdf/document/PageRange.h"
#include "report/MediaWedge.h"

namespace {

// Only colours that are converted are corrected.
bool ConvertsAllInks(const ConversionSettings& job) {
  for (i32 kind = 0; kind < kObjectKindCount; ++kind) {
    const u32 type = BVConfiguration::ColorTypeOfKind(kind);
    const bool isInk = type == kColorCMYK || type == kColorGray;
    if (isInk && job.Conversion[kind] == kObjectsStay) return false;
  }
  return job.ConvertVector;
}

// Those that are converted lie on the page from the start, and the others come at the end.
BVString SelectWedges(const BVString& text, bool areConverted) {
  BVDataBase store, chosen;
  store.Parse(text);
  BVMediaWedgePlacement all, selected;
  all.ReadFromDataBase(store);
  for (const BVMediaWedge& wedge : all.GetWedges()) {
    if (wedge.IsConverted() == areConverted) selected.Add(wedge);
  }
  selected.WriteToDataBase(chosen);
  return chosen.ToText();
}

}  // namespace

bool PressCurves::TakeFrom(BVICCColorMatcher& matcher, const ConversionSettings& job) {
  BVColorMatcherSettings& colors = matcher.settings;
  const bool forImages = matcher.AppliesGradations(kUseImage),
             forVector = matcher.AppliesGradations(kUseVector);
  const bool hasCurves = (forImages || forVector) && matcher.HasGradations(),
             hasCorrection = colors.correctionDLProfile.IsDefined();
  if (!hasCurves && !hasCorrection) return false;
  if (hasCurves && (forImages != forVector || matcher.HasMadeGradations())) return false;
  if (hasCorrection && !ConvertsAllInks(job)) return false;
  if (colors.exceptionList) return false;
  isTaken_ = true;
  for (const BVProfileSpec& last :
       {colors.dstProfile, colors.dlProfile, colors.docColorSpaceProfile}) {
    if (!destination_.IsDefined()) destination_ = last;
  }
  gradations_ = colors.gradations;  // the first half reports them
  colors.configuration.SetBool(key::ApplyGradationsImages, false);
  colors.configuration.SetBool(key::ApplyGradationsVector, false);
  correction_ = std::exchange(colors.correctionDLProfile, BVProfileSpec());
  return true;
}

ConversionSettings PressCurves::GetFirstHalf(const ConversionSettings& job) {
  BVDataBase texts = job.texts;
  texts.SetString(key::MediaWedges, SelectWedges(job.MediaWedges, true));
  texts.Remove(key::Annotation);
  texts.Remove(key::AddDescriptionAnnotation);
  texts.SetInt(running::ImageQuality, 100);  // photographs are packed twice
  return ConversionSettings(texts);
}

void PressCurves::Apply(ProcessingInfo& info, const ConversionSettings& job,
                        BVProgress* progress) const {
  const BVFileSpec output = info.job.NewTemporaryFile("CURVES", BVFileSpec::kPDF);
  info.tempFiles.Add(output);
  ConversionJob step = info.job.MakeStep(info.currentFiles.GetAt(0), output);
  BVReport own;
  step.report = &own;
  BVSubProgress rest(progress, 0.5, 1);
  step.progress = progress ? &rest : nullptr;

  // The output intent shares its profile with the colours.
  const std::initializer_list<BVKeyName> copied = {key::Name,
                                                   key::DstProfile,
                                                   key::EmbedDstProfile,
                                                   key::PDFTagData,
                                                   key::PDFXOutputIntent,
                                                   key::PDFXOutputIntentProfile,
                                                   key::PDFXOutputCondition,
                                                   key::PDFXOutputConditionIdentifier,
                                                   key::PDFXRegistryName,
                                                   key::PDFXInfo,
                                                   key::ApplyGradationsImages,
                                                   key::ApplyGradationsVector,
                                                   key::PreserveText,
                                                   key::ConvertBox,
                                                   key::ShadingCompatibility};
  BVDataBase options;
  for (const BVKeyName& key : copied) {
    if (job.texts.HasKey(key)) options.SetString(key, job.texts.GetString(key));
  }
  options.SetString(key::DocumentColorSpace, job.DstProfile);
  options.SetBool(key::ConvertVector, true);
  options.SetBool(key::PreserveOverprint, true);
  options.SetInt(key::SpotColorsConversion, kSpotsStay);
  BVICCColorMatcher matcher(&info.job.trafoCache);
  ConversionSettings settings = SettleSettings(step, options, BVFileSpec::kPDF, BVProfileSpec(),
                                               BVDocumentSpotColors(), matcher);
  matcher.settings.dstProfile = destination_;
  matcher.settings.gradations = gradations_;
  matcher.settings.correctionDLProfile = correction_;
  matcher.settings.isConverted = true;

  settings.MediaWedges = SelectWedges(job.MediaWedges, false);
  settings.ImageQuality = job.ImageQuality;
  settings.texts = job.texts;  // which the document carries along, and its labels show
  // Images stay packed as they are: those of the document as it was asked for, and those of what is
  // mixed without loss, or flat ground would show steps.
  settings.texts.Remove(key::ImageCompressionMethod);
  if (job.PageRangeOption >= PDFPageRange::kOnlyListed) {
    settings.texts.Remove(key::PageRange);  // the others have left
    settings.texts.Remove(key::PageRangeOption);
  }
  ProcessingInfo half(step, info.nesting, BVString());
  half.currentFiles = info.currentFiles;
  ConvertPDF(half, output, settings, matcher, nullptr, step.progress);
  info.currentFiles = {output};
  // All else has been told.
  BVReport* const report = info.job.report;
  for (i32 i = 0; report && i < own.GetListCount("Trafo"); ++i) {
    report->AddToList("Trafo", own.GetListValue("Trafo", i));
  }
}
