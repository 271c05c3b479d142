#include "convert/job/SpotColorSettings.h"

#include <algorithm>
#include <cmath>

#include "base/core/Progress.h"
#include "color/space/Colors.h"
#include "convert/setup/Configuration.h"
#include "convert/setup/ConversionSettings.h"
#include "icc/profile/ProfileInks.h"
#include "match/ICCColorMatcher.h"
#include "measure/MeasCoTools.h"

namespace {

BVPtr<BVTrafo> NewCIEConversionTrafo(const BVString& text) {
  BVDataBase settings;
  settings.Parse(text);
  MeasCoCIEConversion tool;
  tool.SetOption("Mode", "0");
  for (i32 i = 0; i < settings.GetCount(); ++i) {
    const BVString key = settings.GetKeyAt(i);
    if (key == "Value" || key == "Mode" || key == "Observer") {
      tool.SetOption(key, settings.GetValueAt(i));
    }
  }
  return tool.CreateTrafo();
}

void AddRule(BVSpotColorRulesLib& rules, const BVString& name, u32 conversion) {
  BVSpotColorRule rule;
  rule.SetName(name);
  rule.conversion = conversion;
  rules.AddItemCopy(rule);
}

bool IsProcessInk(const BVString& name) {
  return BVInkColorSpace::IsCMYKChannelName(name) || BVInkColorSpace::IsRGBChannelName(name);
}

// Spot colours that the press prints as inks of their own go there, unless a rule says otherwise.
void AddDestinationRules(BVICCColorMatcher& matcher, BVSpotColorRulesLib& rules) {
  const BVPtr<BVICCProfile> profile = GetProfileOrNull(matcher.GetDstProfile());
  if (!profile) return;
  const BVInkColorSpace inks = matcher.GetDstInkColorSpace();
  const bool isUsual = inks.IsEqual(BVInkColorSpace::MakeCMYK()) ||
                       inks.IsEqual(BVInkColorSpace::MakeRGB()) ||
                       inks.IsEqual(BVInkColorSpace(BVString("Black")));
  const BVInkColorSpace names = GetProfileInkNames(*profile, false, true);
  for (i32 i = 0; i < names.GetChannelCount(); ++i) {
    const BVString name = names.GetChannelName(i);
    if (inks.HasChannel(name) || (isUsual && IsProcessInk(name))) continue;
    BVSpotColorRule rule;
    rule.SetName(name);
    rule.conversion = BVSpotColorRule::kFixed;
    rule.isOutputColorant = true;
    BVVector shown = BVColors::GetChannelDisplayColor(profile->GetColorSpace(), i);
    for (i32 c = 0; c < shown.GetDim(); ++c) shown[c] = std::round(shown[c]);
    rule.SetDstValue(shown);
    const i32 known = rules.FindItem(name);
    if (known < 0) {
      rules.AddItemCopy(rule);
    } else if (rules.GetItem(known).conversion == BVSpotColorRule::kPreserved) {
      rules.GetItemForWrite(known) = rule;
    }
  }
}

void SetPrintingOrder(const BVDocumentSpotColors& document, BVSpotColorRulesLib& rules) {
  for (i32 i = 0; i < rules.GetItemCount(); ++i) {
    BVSpotColorRule& rule = rules.GetItemForWrite(i);
    rule.printingOrder =
        static_cast<u32>(document.printingOrder.FindChannel(rule.GetName()));  // -1 is not set
  }
}

// Rules without a place come last.
void CompletePrintingOrder(BVSpotColorRulesLib& rules) {
  u32 last = 0;
  for (i32 i = 0; i < rules.GetItemCount(); ++i) {
    const u32 order = rules.GetItem(i).printingOrder;
    if (order != BVSpotColorRule::kNotSet && order > last) last = order;
  }
  for (i32 i = 0; i < rules.GetItemCount(); ++i) {
    if (rules.GetItem(i).printingOrder != BVSpotColorRule::kNotSet) continue;
    rules.GetItemForWrite(i).printingOrder = ++last;
  }
}

}  // namespace

void ApplySpotColorSettings(ConversionSettings& settings, BVICCColorMatcher& matcher, bool isPDF) {
  BVSpotColorsMgr::Get()->Update();
  const i32 choice = settings.SpotColorMode;
  const BVConfiguration configuration(settings.texts);
  const BVPtr<BVSpotColorRulesLib> library = BVNew<BVSpotColorRulesLib>();
  BVSpotColorRulesLib& rules = *library;
  matcher.settings.spotColorRules = library;
  rules.SetCIEConversion(NewCIEConversionTrafo(settings.CIEConversionSettings).Detach(), true);

  if (choice == kSpotsStay || choice == kSpotsStayOrBecomeInks) {
    settings.SetSpotColorMode(kSpotsByRules);
    AddRule(rules, "*", BVSpotColorRule::kPreserved);
  } else if (choice == kSpotsByOwnRules || choice == kSpotsByRulesAndLibraries) {
    configuration.GetSpotColorRules(rules);
    rules.SetReferenceProfile(GetProfileOrNull(MakeProfileSpec(settings.DstProfile)));
    if (choice == kSpotsByOwnRules && !(isPDF && rules.GetItemCount() == 0)) {
      settings.SetSpotColorMode(kSpotsByCheckedRules);
      if (!rules.HasItem("*")) AddRule(rules, "*", BVSpotColorRule::kFromAlternate);
    }
  }
  if (choice != kSpotsStay) AddDestinationRules(matcher, rules);

  for (i32 i = 0; i < rules.GetItemCount(); ++i) {
    BVSpotColorRule& rule = rules.GetItemForWrite(i);
    rule.printingOrder = static_cast<u32>(i);
    if (rule.conversion != BVSpotColorRule::kFromLibrary) continue;
    rule.optimizedDstValue = BVString();  // found anew, for this destination
    rule.optimizedCIEColor = BVVector();
    rule.deltaE2000 = BVString();
  }
  if (settings.SpotMeasurementDataApply) {
    matcher.settings.spotMeasurements = BVNew<BVSpotMeasurementsLib>();
    configuration.GetSpotMeasurements(*matcher.settings.spotMeasurements);
  }
}

void AddDocumentSpotColorRules(const BVDocumentSpotColors& document, const ConversionSettings& job,
                               BVICCColorMatcher& matcher, BVProgress* progress) {
  BVColorMatcherSettings& settings = matcher.settings;
  if (job.SpotColorMode != kSpotsByCheckedRules || !settings.spotColorRules) return;
  BVSpotColorRulesLib& rules = *settings.spotColorRules;
  if (const auto libraries = NewPreferredSpotColorLibraries(document, job)) {
    settings.spotColorsMgr = libraries;
  }
  BVInkColorSpace spots = document.inks;
  if (spots.GetChannelCount()) spots.RemoveChannels(matcher.GetDstInkColorSpace());
  spots.RemoveChannels(BVInkColorSpace(BVString("All")));
  const i32 count = spots.GetChannelCount();
  for (i32 i = 0; i < count; ++i) {
    if (progress) progress->SetProgress(double{1} * i / count);
    for (const u32 use : {BVSpotColorRule::kForImages, BVSpotColorRule::kForVectors}) {
      rules.FindRules(spots.GetChannelName(i), use, settings.spotColorsMgr.GetOrNull(),
                      job.UndefinedSpotColorHandling, job.DefaultSpotColorOption,
                      std::max(job.SpotColorClipLimit, 0.0), settings.spotMeasurements.GetOrNull());
    }
  }
  if (document.hasPrintingOrder && job.PrintingOrderFromDocument) {
    SetPrintingOrder(document, rules);
  }
  CompletePrintingOrder(rules);
}

void ReportDamagedLibraries(const BVICCColorMatcher& matcher, BVReport* report) {
  const BVSpotColorsMgr* const libraries = matcher.settings.spotColorsMgr.GetOrNull();
  for (i32 i = 0; libraries && report && i < libraries->GetLibraryCount(); ++i) {
    if (!libraries->GetLibrary(i)->IsDamaged()) continue;
    report->AddToList("ConversionInfo",
                      "Unreadable spot color library: " + libraries->GetLibraryName(i));
  }
}

BVPtr<BVSpotColorsMgr> NewPreferredSpotColorLibraries(const BVDocumentSpotColors& document,
                                                      const ConversionSettings& settings) {
  const BVPtr<BVSpotColorsMgr> libraries = BVNew<BVSpotColorsMgr>();
  const BVSpotColorsMgr& installed = *BVSpotColorsMgr::Get();
  const auto add = [&](const BVPtr<BVSpotColorsLib>& library) {
    if (library && libraries->IndexOfLibrary(library.Get()) < 0) libraries->AddLibrary(library);
  };
  for (const BVString& name : settings.PreferedSpotColorsLibs.SplitAt(';')) {
    if (name == "$SpectralData") {
      add(document.spectral);
    } else if (name == "$Alternate") {
      add(document.alternate);
    } else {
      add(installed.FindLibrary(name));
    }
  }
  if (settings.UseOtherSpotColorsLibs) {
    for (const BVPtr<BVSpotColorsLib>& library : installed.GetLibraries()) add(library);
  }
  return libraries->GetLibraryCount() ? libraries : nullptr;
}
