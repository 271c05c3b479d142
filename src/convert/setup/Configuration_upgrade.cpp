// Brings stored configurations up to date.
#include "convert/setup/Configuration.h"
#include "convert/setup/ProfileChoice.h"

void BVConfiguration::UpgradeToVersion2() {
  if (GetInt("Version") >= 2) return;
  SetString("Version", "2");

  // The settings of CMYK images once were those of the document.
  const auto move = [this](const char* from, const char* to) { SetString(to, GetString(from)); };
  move("SrcProfileCMYKImage", "DocumentColorSpace");
  SetString("SrcProfileCMYKImage", "$DOCUMENTCOLORSPACE");
  move("CMYKConversion", "DocumentConversion");
  move("ModeCMYKImage", "DocumentConversionMode");
  move("ICCBasedCMYKMode", "ModeCMYKImage");
  move("CMYKDLProfile", "DLProfile");

  if (GetInt("ConversionGrayImage") == 5) {
    SetString("ConversionGrayImage", "2");
    SetString("TrivoCMMGrayImage", "1");
    SetString("ConversionGrayVector", "2");
    SetString("TrivoCMMGrayVector", "1");
  }
  const char* const convertsVector = GetInt("ConversionCMYKVector") ? "1" : "0";
  SetString("ConvertVector", convertsVector);
  SetString("ConvertVectorLikeImages", convertsVector);
  if (GetInt("ConversionRGBImage")) {
    SetString("ConversionLabImage", "1");
    SetString("ConversionLabVector", "1");
    SetString("ModeLabImage", "Perceptual");
    SetString("ModeLabVector", "Perceptual");
    const BVString lab = GetDefaultProfileReference(kColorLab);
    SetString("SrcProfileLabImage", lab);
    SetString("SrcProfileLabVector", lab);
  }
  CopyImageSettingsToVector();
}

void BVConfiguration::CopyImageSettingsToVector() {
  if (GetInt("ConvertVectorLikeImages") != 1) return;
  for (i32 kind = 0; kind < kKindCount; kind += 2) {
    for (const char* prefix : {"Conversion", "SrcProfile", "Mode", "ApplyEmbedded", "TrivoCMM"}) {
      CopyKey(GetKindKey(prefix, kind), GetKindKey(prefix, kind + 1));
    }
  }
}

void BVConfiguration::CompleteConfiguration() {
  SetString("Version", "5");
  if (GetConfigurationType() != kConversion) return;
  SetDefault("ConvertSpotColorAll", "0");
  SetDefault("ConvertTransparencies", "1");

  const BVString neutral = GetDefaultGradationProfile();
  const auto addGradation = [&](const char* ink) {
    if (FindGradation(ink) < 0) AddGradationUnique(ink, neutral, false);
  };
  if (!GetInt("ApplyGradationsFile")) {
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

  SetDefault("ApplyGradationsImages", "1");
  SetDefault("ApplyGradationsVector", "1");
  const BVArray<BVString> iccIntents{"Perceptual", "Relative Colorimetric", "Saturation",
                                     "Absolute Colorimetric"};
  for (i32 kind = 0; kind < kKindCount; ++kind) {
    const BVString mode = GetString(ModeKey(kind));
    const bool isPossible = GetInt(TrivoCMMKey(kind)) || iccIntents.Find(mode) >= 0;
    if (mode.IsEmpty() || !isPossible) SetString(ModeKey(kind), "Perceptual");
  }
  SetDefault("DefaultSpotColorOption", "1");
  ResolveProfileReferences();
  NormalizeGradationProfiles();
}
