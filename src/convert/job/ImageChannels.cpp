#include "convert/job/ImageChannels.h"

#include "base/core/Error.h"
#include "base/settings/Key.h"
#include "base/settings/ReportWarning.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "convert/job/SpotColorSettings.h"
#include "convert/setup/ConversionSettings.h"
#include "icc/profile/ProfileInks.h"
#include "image/ChannelResources.h"
#include "image/codec/PixMapTiff.h"
#include "match/ICCColorMatcher.h"
#include "pdf/document/Info.h"

namespace {

constexpr char kRemoved[] = "Removed alpha channel: ";

void AddChannelRule(const BVString& name, bool isRemoved, BVSpotColorRulesLib& rules,
                    BVReport* report) {
  BVSpotColorRule rule;
  rule.SetName(name);
  rule.conversion = isRemoved ? BVSpotColorRule::kRemoved : BVSpotColorRule::kPreserved;
  rules.AddItemCopy(rule);
  if (isRemoved && report) report->AddToList("ConversionInfo", kRemoved + name);
}

// The profile of process inks in the image, or null.
BVPtr<BVICCProfile> FindPress(BVICCColorMatcher& matcher, const BVPtr<BVICCProfile>& embedded) {
  const BVColorSpaceEntry* const entry = matcher.FindColorSpaceEntry(kUseImage, kColorCMYK);
  if (!entry) return nullptr;
  if (embedded && entry->appliesEmbedded && embedded->GetColorSpace() == kColorCMYK) {
    return embedded;
  }
  BVProfileSpec assigned = entry->profile;
  const BVPtr<BVICCProfile> profile = assigned.IsDefined() ? assigned.GetProfile() : nullptr;
  return profile && profile->GetDeviceClass() != FourCC("link") ? profile : nullptr;
}

// From process inks of the image to what they look like in print; null without a profile.
BVPtr<BVTrafo> NewPrintTrafo(BVICCColorMatcher& matcher, const BVPtr<BVICCProfile>& embedded) {
  const BVPtr<BVICCProfile> press = FindPress(matcher, embedded);
  if (!press || press->GetColorSpace() != kColorCMYK) return nullptr;
  // On a screen the paper is white, as it is for the other colours.
  BVProfileSpec destination = matcher.GetDstProfile();
  const bool isScreen =
      destination.IsDefined() && destination.GetProfile()->GetColorSpace() == kColorRGB;
  return press->GetForwardTrafo(isScreen ? kIntentRelative : kIntentAbsolute);
}

// An ink that no library knows is converted by the colour in which the image shows it.
void UseShownColor(const BVString& name, const PhotoShopDisplayInfo& info,
                   const BVPtr<BVICCProfile>& embedded, BVICCColorMatcher& matcher) {
  BVSpotColorRulesLib& rules = *matcher.settings.spotColorRules;
  const i32 found = rules.FindItem(name, BVSpotColorRulesLib::kItemIsPattern);
  if (found < 0 || rules.GetItem(found).conversion != BVSpotColorRule::kFromAlternate) return;
  BVVector color = info.GetColor();
  if (!color.GetDim()) {
    BVRaise(BVError::NotFound, "ImageChannels", __LINE__,
            ("Invalid spot color definition in image resource: " + name).CStr());
  }
  if (color.GetType() == kColorCMYK) {
    if (const BVPtr<BVTrafo> print = NewPrintTrafo(matcher, embedded)) color = print->Apply(color);
  }
  BVSpotColorRule rule = rules.GetItem(found);
  rule.conversion = BVSpotColorRule::kFromLab;
  rule.targetCIEColor = ConvertColor(kColorLab, color);
  if (rules.HasItem(name)) {
    rules.GetItemForWrite(found) = rule;
  } else {
    rule.SetName(name);
    rules.AddItemCopy(rule);
  }
}

}  // namespace

void AddImageChannelRules(const BVPixMap& image, const ConversionSettings& options,
                          bool removesTransparency, const BVPtr<BVICCProfile>& embedded,
                          BVICCColorMatcher& matcher, BVReport* report) {
  const BVPhotoShopImageResource* const resources = image.GetImageResources();
  BVColorMatcherSettings& settings = matcher.settings;
  if (!resources || !settings.spotColorRules) return;
  BVSpotColorRulesLib& rules = *settings.spotColorRules;
  const BVArray<BVString> names = resources->GetChannelNames();
  const BVArray<PhotoShopDisplayInfo> infos = resources->GetDisplayInfo();
  const bool removesMasks = options.RemoveMaskChannels;
  const i32 count = names.GetCount() < infos.GetCount() ? names.GetCount() : infos.GetCount();
  for (i32 i = 0; i < count; ++i) {
    const BVString& name = names.GetAt(i);
    const bool isSpot = infos.GetAt(i).kind == PhotoShopDisplayInfo::kSpot;
    if (!isSpot) {
      if (!rules.HasItem(name)) {
        AddChannelRule(name, removesMasks || (i == 0 && removesTransparency), rules, report);
      }
      // A mask has no gradation, whatever all inks get.
      const BVString key = KeyFromName(name);
      if (!settings.gradations.HasKey(key)) settings.gradations.SetString(key, "");
    }
    if (BVInkColorSpace::IsCMYKChannelName(name)) continue;
    rules.FindRules(name, BVSpotColorRule::kForImages, settings.spotColorsMgr.GetOrNull(),
                    options.UndefinedSpotColorHandling, options.DefaultSpotColorOption,
                    options.SpotColorClipLimit, settings.spotMeasurements.GetOrNull());
    if (isSpot) UseShownColor(name, infos.GetAt(i), embedded, matcher);
  }
  ReportDamagedLibraries(matcher, report);
}

u32 GetColorTypeBesideMasks(const BVPixMap& image, const ConversionSettings& options,
                            bool removesTransparency, const BVICCColorMatcher& matcher,
                            BVInkColorSpace& kept) {
  const BVInkColorSpace channels = image.GetChannelNames();
  const u32 type = channels.IsCMYKBased(false)  ? kColorCMYK
                   : channels.IsRGBBased(false) ? kColorRGB
                   : IsLabBased(channels)       ? kColorLab
                   : IsGrayBased(channels)      ? kColorGray
                                                : 0;
  const BVPhotoShopImageResource* const resources = image.GetImageResources();
  if (!type || !resources) return 0;
  const BVSpotColorRulesLib* const rules = matcher.settings.spotColorRules.GetOrNull();
  const BVArray<PhotoShopDisplayInfo> infos = resources->GetDisplayInfo();
  const bool removesMasks = options.RemoveMaskChannels;
  const i32 colors = BVColors::GetChannelCount(type);
  if (infos.GetCount() != channels.GetChannelCount() - colors) return 0;
  kept = BVInkColorSpace();
  for (i32 i = 0; i < infos.GetCount(); ++i) {
    const bool isSpot = infos.GetAt(i).kind == PhotoShopDisplayInfo::kSpot;
    if (isSpot && type != kColorLab) return 0;
    const BVString name = channels.GetChannelName(colors + i);
    bool isRemoved = !isSpot && (removesMasks || (i == 0 && removesTransparency));
    const i32 rule = rules ? rules->FindItem(name, isSpot ? BVLibBase::kItemIsPattern : 0) : -1;
    if (isSpot) {
      // Beside Lab, an ink can stay an ink or go, as no press tells what it looks like on others.
      isRemoved = rule >= 0 && rules->GetItem(rule).conversion != BVSpotColorRule::kPreserved;
    } else if (rule >= 0) {
      const u32 conversion = rules->GetItem(rule).conversion;
      if (conversion != BVSpotColorRule::kPreserved && conversion != BVSpotColorRule::kRemoved) {
        return 0;
      }
      isRemoved = conversion == BVSpotColorRule::kRemoved;
    }
    if (!isRemoved) kept.AddChannel(name);
  }
  return type;
}

void RemoveAlphaChannelsFromSpotReport(BVReport& report) {
  const auto removeFirst = [&](const char* list, const BVString& name, auto&& getName) {
    for (i32 i = 0; i < report.GetListCount(list); ++i) {
      if (getName(i) == name) return report.RemoveListEntry(list, i);
    }
  };
  for (i32 i = 0; i < report.GetListCount("ConversionInfo"); ++i) {
    const BVString entry = report.GetListValue("ConversionInfo", i);
    if (entry.Find(kRemoved) != 0) continue;
    const BVString name = entry.RemovePrefix(kRemoved);
    removeFirst("SpotColorProcessed", name, [&](i32 k) {
      const BVDataBase* const record = report.GetListRecord("SpotColorProcessed", k);
      return record ? record->GetString("Name") : BVString();
    });
    removeFirst("SpotColors", name, [&](i32 k) { return report.GetListValue("SpotColors", k); });
  }
}

void SetTiffChannelInfoFromDocument(const BVDataBase& options, const PDFInfo& document,
                                    const BVPtr<BVICCProfile>& press, BVPixMapTiff& image,
                                    BVReport* report) {
  const BVInkColorSpace printed =
      press ? GetProfileInkNames(*press, false, true) : BVInkColorSpace();
  BVInkColorSpace wanted = document.GetInkColorSpace(), present = image.GetInkColorSpace();
  wanted.AddChannels(printed);
  wanted.RemoveChannels(BVInkColorSpace::MakeCMYK());
  present.RemoveChannels(BVInkColorSpace::MakeCMYK());
  if (!wanted.Contains(present)) {
    return ReportWarning("NumberOfTIFFChannelsMismatch", &options, report);
  }
  BVArray<PhotoShopDisplayInfo> infos;
  for (i32 i = 0; i < present.GetChannelCount(); ++i) {
    const BVString ink = present.GetChannelName(i);
    BVVector color =
        document.FindColorSpacesWithColorant(ink, kColorLab, PDFInfo::kAllSources, false);
    const i32 channel = printed.FindChannel(ink);
    if (!color.GetDim() && channel >= 0) color = GetProfileInkColor(*press, channel, false);
    PhotoShopDisplayInfo info;
    // Process inks stay such: only the profile of the image tells what they look like.
    const bool isPrinted = color.GetType() == kColorCMYK;
    info.color = PhotoShopColorFromColor(isPrinted ? color : ConvertColor(kColorLab, color));
    info.kind = PhotoShopDisplayInfo::kSpot;
    infos.Add(info);
  }
  BVPhotoShopImageResource resources;
  if (image.GetImageResources()) resources = *image.GetImageResources();
  resources.SetChannelNames(present.GetChannelNames());
  resources.SetDisplayInfo(infos);
  image.SetImageResources(&resources);
}
