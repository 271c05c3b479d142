#include "convert/job/ChannelNames.h"

#include "base/settings/Key.h"
#include "base/settings/Report.h"
#include "convert/setup/ConversionSettings.h"
#include "image/ChannelResources.h"
#include "match/ICCColorMatcher.h"

namespace {

// These mean something else than a plate or a mask.
bool IsReserved(const BVString& name) {
  return name.IsEmpty() || BVInkColorSpace::IsCMYKChannelName(name) ||
         BVInkColorSpace::IsRGBChannelName(name) || name == "All" || name == "None";
}

// By the place of the channel, as those without a name are called elsewhere.
BVString MakeName(const BVInkColorSpace& taken, const BVString& old, i32 channel) {
  const BVString begin = old.IsEmpty() ? BVString("Channel") : old;
  for (i32 number = channel + 1;; ++number) {
    const BVString name = BVString::Format("%s %d", begin.CStr(), number);
    if (!taken.HasChannel(name)) return name;
  }
}

}  // namespace

void ChannelNames::MakeDistinct(BVPixMap& source) {
  const BVInkColorSpace names = source.GetChannelNames();
  const BVPhotoShopImageResource* const resources = source.GetImageResources();
  const BVArray<PhotoShopDisplayInfo> infos =
      resources ? resources->GetDisplayInfo() : BVArray<PhotoShopDisplayInfo>();
  const i32 count = names.GetChannelCount(), colors = CountColors(source);
  BVInkColorSpace distinct = names, before;
  for (i32 i = 0; i < count; ++i) {
    const BVString old = names.GetChannelName(i);
    if (i >= colors && (before.HasChannel(old) || (colors > 0 && IsReserved(old)))) {
      const BVString name = MakeName(distinct, old, i);
      distinct.SetChannelName(i, name);
      const i32 info = i - (count - infos.GetCount());
      changes_.Add({old, name, info < 0 || infos.GetAt(info).kind == PhotoShopDisplayInfo::kSpot});
    }
    before.AddChannel(distinct.GetChannelName(i));
  }
  if (changes_.IsEmpty()) return;
  oldNames_ = names;
  distinct.SetColorType(names.GetStoredColorType());
  source.SetChannelNames(distinct);
  if (!resources) return;
  oldResources_ = *resources;
  BVArray<BVString> described = distinct.GetChannelNames();
  while (described.GetCount() > resources->GetChannelNames().GetCount()) described.RemoveAt(0);
  BVPhotoShopImageResource renamed = *resources;
  renamed.SetChannelNames(described);
  source.SetImageResources(&renamed);
}

void ChannelNames::CopyRules(const ConversionSettings& options, BVICCColorMatcher& matcher) const {
  BVColorMatcherSettings& settings = matcher.settings;
  for (const Change& change : changes_) {
    const BVString key = KeyFromName(change.old);
    const bool isProcess = IsReserved(change.old);
    if (change.isInk && !isProcess && settings.gradations.HasKey(key)) {
      settings.gradations.SetString(KeyFromName(change.name), settings.gradations.GetString(key));
    }
    if (!settings.spotColorRules || settings.spotColorRules->HasItem(change.name)) continue;
    BVSpotColorRulesLib& rules = *settings.spotColorRules;
    const i32 count = rules.GetItemCount();
    if (change.isInk && !change.old.IsEmpty()) {
      rules.FindRules(change.old, BVSpotColorRule::kForImages, settings.spotColorsMgr.GetOrNull(),
                      options.UndefinedSpotColorHandling, options.DefaultSpotColorOption,
                      options.SpotColorClipLimit, settings.spotMeasurements.GetOrNull());
    }
    const BVSpotColorTypeFilter forImages(BVSpotColorRule::kForImages);
    const i32 mode = change.isInk ? i32{BVLibBase::kItemIsPattern} : i32{BVLibBase::kExactName};
    const i32 known = rules.FindItem(change.old, mode, &forImages);
    if (known < 0) continue;
    BVSpotColorRule rule = rules.GetItem(known);
    rule.SetName(change.name);
    if (rule.alias.IsEmpty()) rule.alias = change.old;
    if (rules.GetItemCount() > count) rules.RemoveItem(count);
    rules.AddItemCopy(rule);
  }
}

BVArray<BVString> ChannelNames::GetOldNames(const BVArray<BVString>& names) const {
  BVArray<BVString> old = names;
  for (i32 i = 0; i < old.GetCount(); ++i) {
    for (const Change& change : changes_) {
      if (names.GetAt(i) == change.name) old[i] = change.old;
    }
  }
  return old;
}

void ChannelNames::Restore(BVPixMap& result, BVInkColorSpace channels) const {
  if (changes_.IsEmpty()) return;
  const u32 type = channels.GetStoredColorType();
  channels.SetChannelNames(GetOldNames(channels.GetChannelNames()));
  channels.SetColorType(type);
  result.SetChannelNames(channels);
  if (!result.GetImageResources()) return;
  BVPhotoShopImageResource resources = *result.GetImageResources();
  resources.SetChannelNames(GetOldNames(resources.GetChannelNames()));
  result.SetImageResources(&resources);
}

void ChannelNames::RestoreSource(BVPixMap& source) const {
  if (changes_.IsEmpty()) return;
  source.SetChannelNames(oldNames_);
  if (source.GetImageResources()) source.SetImageResources(&oldResources_);
}

// Channels stand in lists there, such as "6CLR(Gold,Gold 5)" and "Removed spot ink: Gold 5".
BVString ChannelNames::GetOldText(const BVString& text) const {
  BVString old = text;
  for (const Change& change : changes_) {
    if (change.old.IsEmpty()) continue;  // whose place tells at least which it was
    const i32 length = change.name.GetLength();
    for (i32 at = 0; (at = old.Find(change.name, at)) >= 0; ++at) {
      const BVString before = old.Mid(0, at), behind = old.Mid(at + length);
      const BVString last = before.TrimChars().Right(1), next = behind.Mid(0, 1);
      const bool begins = last.IsEmpty() || BVString("(,:").Find(last) >= 0;
      const bool ends = next.IsEmpty() || BVString("),:").Find(next) >= 0;
      if (begins && ends) old = before + change.old + behind;
    }
  }
  return old;
}

void ChannelNames::RestoreReport(BVReport& report) const {
  for (const char* key : {"ConversionInfo", "MissingDestination", "MissingSource", "SpotColors",
                          "SpotColorProcessed", "Trafo"}) {
    BVDataBase* const list = report.GetList(key);
    for (i32 i = 0; list && i < list->GetCount(); ++i) {
      if (BVDataBase* const record = list->GetSubDataBaseAt(i)) {
        const BVString name = record->GetString("Name"), old = GetOldText(name);
        if (old == name) continue;
        record->SetString("Name", old);
        if (record->GetString("Alias") == old) record->Remove("Alias");
      } else {
        list->SetString(list->GetKeyAt(i), GetOldText(list->GetValueAt(i)));
      }
    }
  }
}
