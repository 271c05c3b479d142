/*
 * Decides ink by ink whether the spot inks of a colour space are kept, removed or converted, by
 * reading and completing the rule library of the colour matcher. Missing rules are written first,
 * by definition from the settings or by a default conversion; the queries then look them up by ink
 * name. Most lookups are narrowed by filter_ to the use given at construction, while defining
 * rules and comparing uses take images and vectors together. GetConverted, IsFromAlternate and
 * SetFixedValue raise an error for an ink without a rule, so they must come after that first step.
 * SetFixedValue finally replaces an ink's rule by one with measured-out destination values.
 */
#include "convert/pdf/SpotRules.h"

#include "base/core/Error.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

constexpr u32 kUses[] = {BVSpotColorRule::kForImages, BVSpotColorRule::kForVectors};
// By pattern, one rule can serve many inks. Rules are looked up by exact name instead wherever one
// is about to be overwritten, or the change would reach the other inks it matches.
constexpr i32 kByPattern = BVLibBase::kItemIsPattern;
constexpr u32 kUnused = 8;  // a conversion that neither converts an ink nor removes it

BVICCColorMatcher& NeedMatcher(PDFColorProcessor& processor) {
  BVICCColorMatcher* const matcher = processor.GetColorMatcher();
  if (!matcher || !matcher->settings.spotColorRules) {
    BVRaise(BVError::PtrInvalid, "PDFColorProcessor", __LINE__, "no rules for spot colours");
  }
  return *matcher;
}

// Describes the device that colours are converted for, or leads to it as a link; null for none.
BVPtr<BVICCProfile> FindOutputProfile(const BVColorMatcherSettings& settings) {
  // The order is a priority: the first defined entry wins, and later ones aren't tried even if it
  // yields no profile.
  for (BVProfileSpec spec :
       {settings.dstProfile, settings.dlProfile, settings.docColorSpaceProfile}) {
    if (spec.IsDefined()) return spec.GetProfile();
  }
  return nullptr;
}

}  // namespace

double GetSpotColorDifferenceLimit(const ConversionSettings& settings) {
  return settings.SpotColorDEPreserve ? settings.SpotColorDEWarningLimit : -1;
}

void AddSpotColorRecord(BVReport& report, const BVSpotColorReportItem& item) {
  BVDataBase record;
  item.WriteToDataBase(record);
  report.AddRecordToList("SpotColorProcessed", record);
}

// The order of the members matters: NeedMatcher raises its error before rules_ dereferences the
// rule library.
PDFSpotRules::PDFSpotRules(PDFColorProcessor& processor, u32 use)
    : processor_(processor),
      matcher_(NeedMatcher(processor)),
      rules_(*matcher_.settings.spotColorRules),
      filter_(use) {}

const BVSpotColorRule& PDFSpotRules::GetRule(const BVString& ink) const {
  return rules_.GetItemByName(ink, kByPattern, &filter_);
}

// With ConvertSpotColorAll on, no rule is written; the rule found for "All", or else the handling
// of undefined inks, only decides whether the alternate colour is used. With it off, "All" gets a
// preserving rule for both uses, and kSpotsByAlternate becomes kSpotsByCheckedRules. Mode 0 stays
// 0 either way.
i32 PDFSpotRules::TreatAll(i32 mode) {
  const BVString all = "All";
  if (processor_.settings.ConvertSpotColorAll) {
    if (!mode) return mode;
    const i32 known = rules_.FindItem(all, kByPattern, &filter_);
    const bool isFromAlternate =
        known >= 0
            ? rules_.GetItem(known).conversion == BVSpotColorRule::kFromAlternate
            : processor_.settings.UndefinedSpotColorHandling == BVSpotColorRulesLib::kUseAlternate;
    return isFromAlternate ? i32{kSpotsByAlternate} : mode;
  }
  if (mode == kSpotsByRules) return mode;
  for (const u32 use : kUses) {
    const BVSpotColorTypeFilter filter(use);
    // An exact match is needed, since setting a pattern rule to preserved would also keep the
    // other inks that it covers.
    const i32 known = rules_.FindItem(all, BVLibBase::kExactName, &filter);
    if (known >= 0) {
      rules_.GetItemForWrite(known).conversion = BVSpotColorRule::kPreserved;
      continue;
    }
    BVSpotColorRule rule;
    rule.SetName(all);
    rule.type = use;
    rule.conversion = BVSpotColorRule::kPreserved;
    rules_.AddItemCopy(rule);
  }
  return mode == kSpotsByAlternate ? i32{kSpotsByCheckedRules} : mode;
}

void PDFSpotRules::AddMissing(const BVInkColorSpace& inks,
                              BVSpotColorRule::Conversions conversion) {
  for (const BVString& ink : inks.GetChannelNames()) {
    if (rules_.HasItem(ink, kByPattern, &filter_)) continue;
    BVSpotColorRule rule;
    rule.SetName(ink);
    rule.conversion = conversion;
    rules_.AddItemCopy(rule);
  }
}

// Renames in the caller's colour space: None, Gold, None, None becomes None, Gold, None_2, None_3.
// Lookups by name would otherwise give all of them the same rule.
void PDFSpotRules::NumberNoneInks(BVInkColorSpace& inks) {
  const BVString none = "None";
  i32 count = 0;
  for (i32 i = 0; i < inks.GetChannelCount(); ++i) {
    if (!(inks.GetChannelName(i) == none)) continue;
    if (++count > 1) inks.SetChannelName(i, BVString::Format("None_%d", count));
    const BVString name = inks.GetChannelName(i);
    // A rule for all inks doesn't mean those that print nothing.
    if (rules_.HasItem(name, BVLibBase::kExactName, &filter_)) continue;
    BVSpotColorRule rule;
    const bool isRGB = matcher_.GetDstInkColorSpace().IsRGBBased(true);
    rule.conversion = isRGB ? BVSpotColorRule::kRemoved : BVSpotColorRule::kPreserved;
    // Later ones take over the rule of the first "None", be it from the library or just made here,
    // so that they are treated alike. The name is set after the copy, which overwrites it.
    const i32 first = count > 1 ? rules_.FindItem(none, BVLibBase::kExactName, &filter_) : -1;
    if (first >= 0) rule = rules_.GetItem(first);
    rule.SetName(name);
    rules_.AddItemCopy(rule);
  }
}

void PDFSpotRules::DefineForUse(const BVString& ink, u32 use) {
  const ConversionSettings& settings = processor_.settings;
  rules_.FindRules(ink, use, matcher_.settings.spotColorsMgr.GetOrNull(),
                   settings.UndefinedSpotColorHandling, settings.DefaultSpotColorOption,
                   settings.SpotColorClipLimit, matcher_.settings.spotMeasurements.GetOrNull());
}

// Covers both uses whatever filter_ says, because DependOnUse needs a rule for each of them.
void PDFSpotRules::Define(const BVInkColorSpace& inks) {
  for (const BVString& ink : inks.GetChannelNames()) {
    for (const u32 use : kUses) DefineForUse(ink, use);
  }
}

// The document has no ink of that name, so that no rule of it may stay.
bool PDFSpotRules::FindKnownRule(const BVString& ink, BVSpotColorRule& rule) const {
  // The count tells whether the search appended a rule: with 12 before and 13 after, the new one
  // sits at index 12 and is removed again. If a rule was there already, the count stays 12 and
  // nothing goes.
  const i32 count = rules_.GetItemCount();
  const BVErrorProbe probe;
  try {
    rules_.FindRules(ink, BVSpotColorRule::kForImages, matcher_.settings.spotColorsMgr.GetOrNull(),
                     BVSpotColorRulesLib::kRefuse, 0, -1,
                     matcher_.settings.spotMeasurements.GetOrNull());
  } catch (const BVError& error) {
    if (error.GetCode() != BVError::SpotColorNotFound) throw;
    return false;
  }
  // Copied out before the removal, as the item itself may be gone afterwards.
  rule = rules_.GetItemByName(ink, kByPattern);
  if (rules_.GetItemCount() > count) rules_.RemoveItem(count);
  return true;
}

bool PDFSpotRules::IsAmbiguous(const BVString& ink) {
  DefineForUse(ink, BVSpotColorRule::kForImages);
  const BVSpotColorTypeFilter forImages(BVSpotColorRule::kForImages);
  // A copy, because FindKnownRule adds and removes items of the same library while this rule is
  // still compared.
  const BVSpotColorRule rule = rules_.GetItemByName(ink, kByPattern, &forImages);
  for (const BVString& reading : {ink.MacRomanToUTF8(), ink.Latin1ToUTF8()}) {
    // A plain ASCII name reads the same in both character sets, so it is never ambiguous.
    if (reading == ink) continue;
    BVSpotColorRule other;
    if (!FindKnownRule(reading, other)) continue;
    const auto isBoth = [&](u32 conversion) {
      return rule.conversion == conversion && other.conversion == conversion;
    };
    // With equal names, the hashes can differ only by what the rules do. Two rules that both
    // preserve, or both use the alternate colour, count as the same whatever else they hold.
    other.SetName(rule.GetName());
    if (!isBoth(BVSpotColorRule::kPreserved) && !isBoth(BVSpotColorRule::kFromAlternate) &&
        other.GetHash() != rule.GetHash()) {
      return true;
    }
  }
  return false;
}

// One ink that is treated differently for images and vectors is enough. Define must have run
// before, since both rules are fetched without a check.
bool PDFSpotRules::DependOnUse(const BVInkColorSpace& inks) const {
  const BVSpotColorTypeFilter forImages(BVSpotColorRule::kForImages),
      forVectors(BVSpotColorRule::kForVectors);
  for (const BVString& ink : inks.GetChannelNames()) {
    const BVSpotColorRule &a = rules_.GetItemByName(ink, kByPattern, &forImages),
                          &b = rules_.GetItemByName(ink, kByPattern, &forVectors);
    if (a.conversion != b.conversion || a.option != b.option ||
        a.activeChannels != b.activeChannels || a.printingOrder != b.printingOrder ||
        !(a.alias == b.alias) || !(a.library == b.library) || !(a.dstValue == b.dstValue)) {
      return true;
    }
  }
  return false;
}

// Only library colours can be too far off. A difference equal to the limit still passes: with a
// limit of 3, 3.0 is converted and 3.1 is not. The limit of -1 switches the test off.
bool PDFSpotRules::IsTooFarOff(const BVSpotColorRule& rule) const {
  const double limit = GetSpotColorDifferenceLimit(processor_.settings);
  return rule.conversion == BVSpotColorRule::kFromLibrary && limit >= 0 &&
         !(rule.flags & BVSpotColorRule::kNoWarning) && rule.GetDeltaE() > limit;
}

// The record bears the name of the ink, since a rule found by pattern may have another one.
// Callers check that there is a report.
void PDFSpotRules::AddRecord(const BVSpotColorRule& rule, const BVString& ink,
                             u32 conversion) const {
  BVSpotColorReportItem item(rule);
  item.SetName(ink);
  item.conversion = conversion;
  AddSpotColorRecord(*processor_.GetReport(), item);
}

void PDFSpotRules::Report(const BVInkColorSpace& inks) const {
  if (!processor_.GetReport()) return;
  for (const BVString& ink : inks.GetChannelNames()) {
    if (ink == "None" || ink.Find("None_") >= 0) continue;
    const i32 known = rules_.FindItem(ink, kByPattern, &filter_);
    if (known < 0) continue;
    const BVSpotColorRule& rule = rules_.GetItem(known);
    // Tested first, so that an ink kept for its colour difference is recorded with that reason.
    // Inks that are converted normally get no record here.
    if (IsTooFarOff(rule)) {
      AddRecord(rule, ink, BVSpotColorRule::kTooFarOff);
    } else if (rule.conversion == BVSpotColorRule::kPreserved ||
               rule.conversion == BVSpotColorRule::kRemoved) {
      AddRecord(rule, ink, rule.conversion);
    }
  }
}

BVInkColorSpace PDFSpotRules::GetConverted(const BVInkColorSpace& inks) const {
  BVInkColorSpace converted;
  for (const BVString& ink : inks.GetChannelNames()) {
    const BVSpotColorRule& rule = GetRule(ink);
    // Leaves out library colours that are too far off, in step with Report, which records them as
    // such.
    if (rule.conversion != BVSpotColorRule::kPreserved && rule.conversion != kUnused &&
        !IsTooFarOff(rule)) {
      converted.AddChannel(ink);
    }
  }
  return converted;
}

BVInkColorSpace PDFSpotRules::GetRemoved(const BVInkColorSpace& inks) const {
  BVInkColorSpace removed;
  for (const BVString& ink : inks.GetChannelNames()) {
    // Unlike GetConverted, an ink without a rule is no error here; it just isn't removed.
    const i32 known = rules_.FindItem(ink, kByPattern, &filter_);
    if (known >= 0 && rules_.GetItem(known).conversion == BVSpotColorRule::kRemoved) {
      removed.AddChannel(ink);
    }
  }
  return removed;
}

bool PDFSpotRules::IsFromAlternate(const BVString& ink) const {
  return GetRule(ink).conversion == BVSpotColorRule::kFromAlternate;
}

// If only a pattern covers the ink, a new rule is added beside it, and the pattern stays as it is
// for other inks.
void PDFSpotRules::SetRule(const BVString& ink, const BVSpotColorRule& rule) {
  const i32 known = rules_.FindItem(ink, BVLibBase::kExactName, &filter_);
  if (known < 0) {
    rules_.AddItemCopy(rule);
  } else {
    rules_.GetItemForWrite(known) = rule;
  }
}

// The tints must not be empty: the last one becomes the ink's destination value, and all of them
// its tint curve.
void PDFSpotRules::SetFixedValue(const BVString& ink, const BVArray<BVVector>& tints) {
  const BVPtr<BVICCProfile> output = FindOutputProfile(matcher_.settings);
  const bool isLink = output && output->GetDeviceClass() == FourCC("link");
  u32 type = rules_.GetDstColorType();
  // In a device link the PCS field holds the colour space that the link leads to, so it is read in
  // place of the device's own. If type stays 0, the tints are taken over unconverted.
  if (!type && output) type = isLink ? output->GetPCS() : output->GetColorSpace();

  BVSpotColorRule fixed = GetRule(ink);
  fixed.SetName(ink);
  // Without a profile on their way colours are still CMYK, of which other inks know nothing.
  if (tints.Last().GetType() == kColorCMYK && BVColors::IsNColorType(type) &&
      !matcher_.GetDstInkColorSpace().IsCMYKBased(true)) {
    fixed.conversion = BVSpotColorRule::kPreserved;
    if (processor_.GetReport()) AddRecord(fixed, ink, fixed.conversion);
    return SetRule(ink, fixed);
  }
  const BVVector value = type ? ConvertColor(type, tints.Last()) : tints.Last();
  fixed.SetDstValue(value);
  // One column for each tint: five CMYK tints for an RGB destination give a matrix of 3 by 5.
  BVMatrix converted(value.GetDim(), tints.GetCount(), value.GetType());
  for (i32 i = 0; i < tints.GetCount(); ++i) {
    converted.SetColumn(i, type ? ConvertColor(type, tints.GetAt(i)) : tints.GetAt(i));
  }
  fixed.dstTints = BVInkTints(converted);
  if (processor_.GetReport()) {
    BVSpotColorReportItem item(fixed);
    BVPtr<BVTrafo> toColor(rules_.GetCheckTrafo(), false);
    // A link is no help here, as it leads to another device space and not to a measurable colour.
    if (!toColor && output && !isLink) toColor = output->GetForwardTrafo(kIntentAbsolute);
    // The transform is applied only if it starts from the type of the value; otherwise the value
    // is converted to Lab directly.
    const bool isKnown = toColor && toColor->GetSrcType() == value.GetType();
    item.targetCIEColor = ConvertColor(kColorLab, isKnown ? toColor->Apply(value) : value);
    AddSpotColorRecord(*processor_.GetReport(), item);
  }
  // Set after the report item was made, which thus still shows the conversion the ink had before.
  // From here on IsFromAlternate answers false for it.
  fixed.conversion = BVSpotColorRule::kFixed;
  SetRule(ink, fixed);
}
