#include "convert/job/MatcherSettings.h"

#include <map>

#include "base/core/Error.h"
#include "base/platform/System.h"
#include "base/settings/Key.h"
#include "base/settings/ReportWarning.h"
#include "color/space/Colors.h"
#include "convert/setup/Configuration.h"
#include "convert/setup/ConversionSettings.h"
#include "icc/profile/ProfileInks.h"
#include "icc/profile/ProfileListMgr.h"
#include "icc/profile/UsualProfiles.h"
#include "match/GradationsMgr.h"
#include "match/ICCColorMatcher.h"

namespace {

constexpr char kDocument[] = "$DOCUMENTCOLORSPACE";

u32 GetColorSpace(BVProfileSpec& profile) {
  const BVPtr<BVICCProfile> read = profile.IsDefined() ? profile.GetProfile() : nullptr;
  return read ? read->GetColorSpace() : 0;
}

class Setup {
 public:
  Setup(const ConversionSettings& job, BVICCColorMatcher& matcher)
      : job_(job), matcher_(matcher), settings_(matcher.settings) {}

  void Run(BVProfileSpec& outputIntent, BVReport* report);

 private:
  // The kind whose settings count for this one; `conversion` gets its "Conversion".
  i32 GetDecidingKind(i32 kind, i32& conversion) const;
  u32 FindDocumentType() const;
  bool FitsDocument(BVProfileSpec& outputIntent, u32 documentType) const;
  BVProfileSpec FindProfile(const BVString& source);
  void SetKind(i32 kind);
  void SetNColorDocument(u32 type);
  void SetGradations();

  const ConversionSettings& job_;
  BVICCColorMatcher& matcher_;
  BVColorMatcherSettings& settings_;
  BVProfileSpec document_;
  std::map<BVString, BVProfileSpec> profiles_;
};

i32 Setup::GetDecidingKind(i32 kind, i32& conversion) const {
  conversion = job_.Conversion[kind];
  const bool isLikeImages = conversion == 4 || job_.ConvertVectorLikeImages;
  if (kind % 2 == 0 || !job_.ConvertVector || !isLikeImages) return kind;
  conversion = job_.Conversion[kind - 1];
  return kind - 1;
}

// Of the first kind that is converted from the document's own colour space.
u32 Setup::FindDocumentType() const {
  for (i32 kind = 0; kind < kObjectKindCount; ++kind) {
    i32 conversion = 0;
    const i32 deciding = GetDecidingKind(kind, conversion);
    if (conversion && job_.SrcProfile[deciding] == kDocument) {
      return BVConfiguration::ColorTypeOfKind(kind);
    }
  }
  return 0;
}

// Inks can stand for other inks, but not for a screen.
bool Setup::FitsDocument(BVProfileSpec& outputIntent, u32 documentType) const {
  const u32 type = GetColorSpace(outputIntent);
  if (!documentType || !type || type == documentType) return true;
  if ((type == kColorRGB) != (documentType == kColorRGB)) return false;
  return documentType != kColorCMYK || !BVColors::IsNColorType(type) ||
         GetProfileInkNames(*outputIntent.GetProfile(), false).IsCMYKBased(true);
}

// The very same one for pictures and text that name the same: those of the library have no file by
// which anybody could tell.
BVProfileSpec Setup::FindProfile(const BVString& source) {
  if (source == kDocument) return document_;
  const auto [known, isNew] = profiles_.try_emplace(source);
  if (isNew) known->second = MakeProfileSpec(source);
  return known->second;
}

void Setup::SetKind(i32 kind) {
  const u32 type = BVConfiguration::ColorTypeOfKind(kind);
  i32 conversion = 0;
  const i32 deciding = GetDecidingKind(kind, conversion);
  if (kind % 2 && !job_.ConvertVector) conversion = 0;

  BVColorSpaceEntry& entry = matcher_.GetColorSpaceEntry(BVConfiguration::PartOfKind(kind), type);
  BVString source = job_.SrcProfile[deciding];
  if (source.IsEmpty() && type == kColorLab) source = GetDefaultProfileReference(type);
  if (IsMissingDefaultProfile(source)) {
    entry.missingProfile = source;
  } else {
    entry.profile = FindProfile(source);
  }
  entry.intent = BVConfiguration::IntentCodeFromName(job_.Mode[deciding]);
  if (type != kColorLab) {
    entry.appliesEmbedded = job_.ApplyEmbedded[deciding];
  }
  entry.usesTrivoCMM = job_.TrivoCMM[deciding];
  entry.convertsToDocument = conversion == 1;
  if (type == kColorGray) {
    entry.grayMode = conversion == kGrayAsBlackInk ? BVColorSpaceEntry::kBlackInk
                     : conversion == 5             ? BVColorSpaceEntry::kGrayOutput
                                                   : BVColorSpaceEntry::kGray;
  }
  entry.converts = conversion != 0;
}

void Setup::SetNColorDocument(u32 type) {
  for (const u32 use : {kUseImage, kUseVector}) {
    BVColorSpaceEntry& entry = matcher_.GetColorSpaceEntry(use, type);
    entry.converts = true;
    if (!document_.IsDefined()) continue;
    entry.profile = document_;
    entry.convertsToDocument = true;
    entry.intent = 0;
  }
  BVProfileSpec& described = document_.IsDefined() ? document_ : settings_.dlProfile;
  const BVPtr<BVICCProfile> profile = described.IsDefined() ? described.GetProfile() : nullptr;
  if (profile && profile->FindTag(FourCC("clrt"))) {
    settings_.docInks = GetProfileInkNames(*profile, false, true);
  }
}

void Setup::Run(BVProfileSpec& outputIntent, BVReport* report) {
  const i32 documentConversion = job_.DocumentConversion;
  const u32 documentType = FindDocumentType();
  settings_.configuration = job_.texts;

  document_ = MakeProfileSpec(job_.DocumentColorSpace);
  if (outputIntent.IsDefined() && job_.PreferOISrc) {
    if (FitsDocument(outputIntent, documentType)) {
      document_ = outputIntent;
    } else {
      AddReportWarning("OutputIntentWrongColorSpace", report);
    }
  }
  const bool hasLink = documentConversion == 6;
  if (hasLink) settings_.dlProfile = MakeProfileSpec(job_.DLProfile);
  // Loaded before it is copied: colours that are in its space already have the very same profile.
  if (document_.IsDefined()) document_.GetProfile();
  settings_.docColorSpaceProfile = document_;
  settings_.docColorType =
      document_.IsDefined() ? GetColorSpace(document_) : GetColorSpace(settings_.dlProfile);
  settings_.docInks = BVInkColorSpace();
  settings_.documentConversionIntent =
      BVConfiguration::IntentCodeFromName(job_.DocumentConversionMode);
  for (i32 kind = 0; kind < kObjectKindCount; ++kind) SetKind(kind);

  const bool prefersIntent = outputIntent.IsDefined() && job_.PreferOIDst;
  settings_.dstProfile = prefersIntent ? outputIntent : MakeProfileSpec(job_.DstProfile);
  if (settings_.dstProfile.IsSame(document_)) settings_.dstProfile = document_;  // read already
  settings_.embedDstProfile = job_.EmbedDstProfile;
  settings_.documentConversion = documentConversion != 0;
  settings_.documentConversionTrivoLink = !hasLink && job_.DocumentConversionTrivoLink;
  if (job_.CorrectionMode == 1) {
    settings_.correctionDLProfile = MakeProfileSpec(job_.CorrectionDLProfile);
  }
  settings_.blackPointCompensation = job_.BlackPointCompensation;
  settings_.usePDFRenderingIntents = !job_.IgnorePDFRenderingIntents;
  if (BVColors::IsNColorType(settings_.docColorType)) SetNColorDocument(settings_.docColorType);
  SetGradations();
}

void Setup::SetGradations() {
  BVDataBase& gradations = settings_.gradations;
  const BVConfiguration keys(job_.texts);
  bool hasActive = false;
  for (i32 i = 0, count = keys.GetGradationCount(); i < count; ++i) {
    const bool isActive = keys.IsGradationActive(i);
    gradations.SetString(KeyFromName(keys.GetGradationName(i)),
                         isActive ? keys.GetGradationProfile(i) : BVString());
    hasActive |= isActive;
  }
  if (hasActive) BVGradationsMgr::Get()->Update();
  // A file with a curve for each ink takes the place of the single ones.
  const BVString path = job_.GradationsFile;
  if (path.IsEmpty() || !job_.ApplyGradationsFile) return;
  const BVFileSpec imported("Gradations/" + BVFileSpec(path).GetName(), BVFileSpec::kDataFolder);
  BVFileSpec file = BVProfileListMgr::GetInstance().ResolveFileSpec(BVFileSpec(path));
  if (!BVSystem::FileExists(file) && BVSystem::FileExists(imported)) file = imported;
  BVDataBase curves;
  BVGradationsMgr::Get()->LoadGradationFile(file, &curves);
  if (!curves.GetCount()) {
    BVRaise(BVError::NotFound, "MatcherSettings", __LINE__, ("No gradations: " + path).CStr());
  }
  gradations.Merge(&curves);
}

}  // namespace

void ConfigureColorMatcher(const ConversionSettings& settings, BVProfileSpec outputIntent,
                           BVICCColorMatcher& matcher, BVReport* report) {
  Setup(settings, matcher).Run(outputIntent, report);
}
