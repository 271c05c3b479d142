// Brings stored configurations up to date.
#include "convert/setup/Configuration.h"
#include "icc/profile/UsualProfiles.h"

void BVConfiguration::UpgradeToVersion2() {
  if (Get(key::Version) >= 2) return;
  SetString(key::Version, "2");

  // The settings of CMYK images once were those of the document.
  const auto move = [this](const BVKeyName& from, const BVKeyName& to) {
    SetString(to, GetString(from));
  };
  move(key::SrcProfile[kCMYKImage], key::DocumentColorSpace);
  SetString(key::SrcProfile[kCMYKImage], "$DOCUMENTCOLORSPACE");
  move(key::CMYKConversion, key::DocumentConversion);
  move(key::Mode[kCMYKImage], key::DocumentConversionMode);
  move(key::ICCBasedCMYKMode, key::Mode[kCMYKImage]);
  move(key::CMYKDLProfile, key::DLProfile);

  if (Get(key::Conversion[kGrayImage]) == 5) {
    SetString(key::Conversion[kGrayImage], "2");
    SetString(key::TrivoCMM[kGrayImage], "1");
    SetString(key::Conversion[kGrayVector], "2");
    SetString(key::TrivoCMM[kGrayVector], "1");
  }
  const char* const convertsVector = Get(key::Conversion[kCMYKVector]) ? "1" : "0";
  SetString(key::ConvertVector, convertsVector);
  SetString(key::ConvertVectorLikeImages, convertsVector);
  if (Get(key::Conversion[kRGBImage])) {
    SetString(key::Conversion[kLabImage], "1");
    SetString(key::Conversion[kLabVector], "1");
    SetString(key::Mode[kLabImage], "Perceptual");
    SetString(key::Mode[kLabVector], "Perceptual");
    const BVString lab = GetDefaultProfileReference(kColorLab);
    SetString(key::SrcProfile[kLabImage], lab);
    SetString(key::SrcProfile[kLabVector], lab);
  }
  CopyImageSettingsToVector();
}

void BVConfiguration::CopyImageSettingsToVector() {
  if (GetString(key::ConvertVectorLikeImages).ToInt() != 1) return;
  for (i32 kind = 0; kind < kObjectKindCount; kind += 2) {
    const auto copy = [&](const auto& keys) { CopyKey(keys[kind], keys[kind + 1]); };
    copy(key::Conversion);
    copy(key::SrcProfile);
    copy(key::Mode);
    copy(key::ApplyEmbedded);
    copy(key::TrivoCMM);
  }
}

void BVConfiguration::CompleteConfiguration() {
  SetString(key::Version, "5");
  if (GetConfigurationType() != kConversion) return;
  SetDefault(key::ConvertSpotColorAll, "0");
  SetDefault(key::ConvertTransparencies, "1");

  const BVString neutral = GetDefaultGradationProfile();
  const auto addGradation = [&](const char* ink) {
    if (FindGradation(ink) < 0) AddGradationUnique(ink, neutral, false);
  };
  if (!Get(key::ApplyGradationsFile)) {
    for (const char* ink : {"Cyan", "Magenta", "Yellow", "Black"}) addGradation(ink);
  }
  addGradation("$AllSpotColors");
  const BVArray<BVString> tokens{"UseCyanGradation", "UseMagentaGradation", "UseYellowGradation",
                                 "UseBlackGradation"};
  for (i32 i = 0, count = GetGradationCount(); i < count; ++i) {
    const BVString profile = GetGradationProfile(i);
    // Hosts once stored what their users read.
    const BVString proper = profile.IsEmpty() ? neutral : CanonicalName(profile, tokens);
    if (proper != profile) SetGradationProfile(i, proper);
  }

  SetDefault(key::ApplyGradationsImages, "1");
  SetDefault(key::ApplyGradationsVector, "1");
  const BVArray<BVString> iccIntents{"Perceptual", "Relative Colorimetric", "Saturation",
                                     "Absolute Colorimetric"};
  for (i32 kind = 0; kind < kObjectKindCount; ++kind) {
    const BVString mode = GetString(key::Mode[kind]);
    const bool isPossible = Get(key::TrivoCMM[kind]) || iccIntents.Find(mode) >= 0;
    if (mode.IsEmpty() || !isPossible) SetString(key::Mode[kind], key::Mode[kind].defaultValue);
  }
  SetDefault(key::DefaultSpotColorOption, "1");
  ResolveProfileReferences();
  NormalizeGradationProfiles();
}
