#include "convert/job/MatcherSetup.h"

#include "base/core/Error.h"
#include "base/platform/System.h"
#include "base/settings/Key.h"
#include "base/settings/ReportWarning.h"
#include "color/space/Colors.h"
#include "convert/setup/Configuration.h"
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
  Setup(const BVConfiguration& keys, BVICCColorMatcher& matcher)
      : keys_(keys), matcher_(matcher), settings_(matcher.settings) {}

  void Run(BVProfileSpec& outputIntent, BVReport* report);

 private:
  // Other numbers than 1 do not count here.
  bool IsOn(const BVKey<bool>& key) const {
    const BVString value = keys_.GetString(key);
    return value == "1" || value.CompareNoCase("true") == 0;
  }
  // The kind whose settings count for this one; `conversion` gets its "Conversion".
  i32 GetDecidingKind(i32 kind, i32& conversion) const;
  u32 FindDocumentType() const;
  bool FitsDocument(BVProfileSpec& outputIntent, u32 documentType) const;
  void SetKind(i32 kind);
  void SetNColorDocument(u32 type);
  void SetGradations();

  const BVConfiguration& keys_;
  BVICCColorMatcher& matcher_;
  BVColorMatcherSettings& settings_;
  BVProfileSpec document_;
};

i32 Setup::GetDecidingKind(i32 kind, i32& conversion) const {
  conversion = keys_.Get(key::Conversion[kind]);
  const bool isLikeImages = conversion == 4 || IsOn(key::ConvertVectorLikeImages);
  if (kind % 2 == 0 || !IsOn(key::ConvertVector) || !isLikeImages) return kind;
  conversion = keys_.Get(key::Conversion[kind - 1]);
  return kind - 1;
}

// Of the first kind that is converted from the document's own colour space.
u32 Setup::FindDocumentType() const {
  for (i32 kind = 0; kind < kObjectKindCount; ++kind) {
    i32 conversion = 0;
    const i32 deciding = GetDecidingKind(kind, conversion);
    if (conversion && keys_.Get(key::SrcProfile[deciding]) == kDocument) {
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

void Setup::SetKind(i32 kind) {
  const u32 type = BVConfiguration::ColorTypeOfKind(kind);
  i32 conversion = 0;
  const i32 deciding = GetDecidingKind(kind, conversion);
  if (kind % 2 && !IsOn(key::ConvertVector)) conversion = 0;

  BVColorSpaceEntry& entry = matcher_.GetColorSpaceEntry(BVConfiguration::PartOfKind(kind), type);
  BVString source = keys_.Get(key::SrcProfile[deciding]);
  if (source.IsEmpty() && type == kColorLab) source = GetDefaultProfileReference(type);
  if (IsMissingDefaultProfile(source)) {
    entry.missingProfile = source;
  } else {
    entry.profile = source == kDocument ? document_ : MakeProfileSpec(source);
  }
  entry.intent = BVConfiguration::IntentCodeFromName(keys_.Get(key::Mode[deciding]));
  if (type != kColorLab) {
    entry.appliesEmbedded = keys_.Get(key::ApplyEmbedded[deciding]);
  }
  entry.usesTrivoCMM = keys_.Get(key::TrivoCMM[deciding]);
  entry.convertsToDocument = conversion == 1;
  if (type == kColorGray) {
    entry.grayMode = conversion == 3   ? BVColorSpaceEntry::kBlackInk
                     : conversion == 5 ? BVColorSpaceEntry::kGrayOutput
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
  const i32 documentConversion = keys_.Get(key::DocumentConversion);
  const u32 documentType = FindDocumentType();
  keys_.GetCurrentData(settings_.configuration);

  document_ = MakeProfileSpec(keys_.Get(key::DocumentColorSpace));
  if (outputIntent.IsDefined() && keys_.Get(key::PreferOISrc)) {
    if (FitsDocument(outputIntent, documentType)) {
      document_ = outputIntent;
    } else {
      AddReportWarning("OutputIntentWrongColorSpace", report);
    }
  }
  const bool hasLink = documentConversion == 6;
  if (hasLink) settings_.dlProfile = MakeProfileSpec(keys_.Get(key::DLProfile));
  // Loaded before it is copied: colours that are in its space already have the very same profile.
  if (document_.IsDefined()) document_.GetProfile();
  settings_.docColorSpaceProfile = document_;
  settings_.docColorType =
      document_.IsDefined() ? GetColorSpace(document_) : GetColorSpace(settings_.dlProfile);
  settings_.documentConversionIntent =
      BVConfiguration::IntentCodeFromName(keys_.Get(key::DocumentConversionMode));
  for (i32 kind = 0; kind < kObjectKindCount; ++kind) SetKind(kind);

  const bool prefersIntent = outputIntent.IsDefined() && keys_.Get(key::PreferOIDst);
  settings_.dstProfile = prefersIntent ? outputIntent : MakeProfileSpec(keys_.Get(key::DstProfile));
  if (settings_.dstProfile.IsSame(document_)) settings_.dstProfile = document_;  // read already
  settings_.embedDstProfile = keys_.Get(key::EmbedDstProfile);
  settings_.documentConversion = documentConversion != 0;
  settings_.documentConversionTrivoLink = !hasLink && keys_.Get(key::DocumentConversionTrivoLink);
  if (keys_.Get(key::CorrectionMode) == 1) {
    settings_.correctionDLProfile = MakeProfileSpec(keys_.Get(key::CorrectionDLProfile));
  }
  settings_.blackPointCompensation = keys_.Get(key::BlackPointCompensation);
  settings_.usePDFRenderingIntents = !keys_.Get(key::IgnorePDFRenderingIntents);
  if (BVColors::IsNColorType(settings_.docColorType)) SetNColorDocument(settings_.docColorType);
  SetGradations();
}

void Setup::SetGradations() {
  BVDataBase& gradations = settings_.gradations;
  bool hasActive = false;
  for (i32 i = 0, count = keys_.GetGradationCount(); i < count; ++i) {
    const bool isActive = keys_.IsGradationActive(i);
    gradations.SetString(KeyFromName(keys_.GetGradationName(i)),
                         isActive ? keys_.GetGradationProfile(i) : BVString());
    hasActive |= isActive;
  }
  if (hasActive) BVGradationsMgr::Get()->Update();
  // A file with a curve for each ink takes the place of the single ones.
  const BVString path = keys_.Get(key::GradationsFile);
  if (path.IsEmpty() || !keys_.Get(key::ApplyGradationsFile)) return;
  const BVFileSpec imported("Gradations/" + BVFileSpec(path).GetName(), BVFileSpec::kDataFolder);
  BVFileSpec file = BVProfileListMgr::GetInstance().ResolveFileSpec(BVFileSpec(path));
  if (!BVSystem::FileExists(file) && BVSystem::FileExists(imported)) file = imported;
  BVDataBase curves;
  BVGradationsMgr::Get()->LoadGradationFile(file, &curves);
  if (!curves.GetCount()) {
    BVRaise(BVError::NotFound, "MatcherSetup", __LINE__, ("No gradations: " + path).CStr());
  }
  gradations.Merge(&curves);
}

}  // namespace

void ConfigureColorMatcher(const BVConfiguration& configuration, BVProfileSpec outputIntent,
                           BVICCColorMatcher& matcher, BVReport* report) {
  Setup(configuration, matcher).Run(outputIntent, report);
}
