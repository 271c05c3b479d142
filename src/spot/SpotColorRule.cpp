#include "spot/SpotColorRule.h"

#include "base/core/Encryption.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "spot/SpotColorOptimizer.h"
#include "spot/SpotColorsMgr.h"

namespace {

BVVector ParseNumbers(const BVString& text) {
  BVVector value;
  value.FromText(text);
  value.SetType(value.GetDim() ? kClassDevice : 0);
  return value;
}

BVString ToNumbers(const BVVector& value) {
  BVString text;
  for (const double x : value) text += BVString::Format("%.1f ", x);
  return text;
}

// One list for reading and writing.
template <class Rule, class Text, class Number, class Color>
void VisitFields(Rule& rule, Text text, Number number, Color color) {
  number("Conversion", rule.conversion, i32{BVSpotColorRule::kFromLibrary});
  number("Flags", rule.flags, 0);
  number("Option", rule.option, 0);
  number("Option2", rule.option2, 0);
  text("Library", rule.library);
  text("Alias", rule.alias);
  text("DstValue", rule.dstValue);
  text("OptimizedDstValue", rule.optimizedDstValue);
  color("OptimizedCIEColor", rule.optimizedCIEColor);
  color("TargetCIEColor", rule.targetCIEColor);
  text("IterationMeasurement", rule.iterationMeasurement);
  number("Type", rule.type, -1);
  number("ActiveChannels", rule.activeChannels, -1);
  text("DeltaE2000", rule.deltaE2000);
  number("PrintingOrder", rule.printingOrder, -1);
  text("ImportSource", rule.importSource);
  text("SavedStates", rule.savedStates);
}

}  // namespace

BVVector BVSpotColorRule::GetDstDCSVector() const {
  return ParseNumbers(dstValue);
}

BVVector BVSpotColorRule::GetOptimizedDCSVector() const {
  return ParseNumbers(optimizedDstValue);
}

void BVSpotColorRule::SetDstValue(const BVVector& value) {
  dstValue = ToNumbers(value);
  dstTints = {};
}

void BVSpotColorRule::SetOptimizedDstValue(const BVVector& value) {
  optimizedDstValue = ToNumbers(value);
}

void BVSpotColorRule::ReadFromDataBase(const BVDataBase& record) {
  SetName(record.GetString("Name"));
  dstTints = {};
  VisitFields(
      *this, [&](const char* key, BVString& value) { value = record.GetString(key); },
      [&](const char* key, auto& value, i32 standard) {
        value = static_cast<std::remove_reference_t<decltype(value)>>(record.GetInt(key, standard));
      },
      [&](const char* key, BVVector& value) {
        value = BVColors::ParseColor(0, record.GetString(key));
      });
  clipLimit = record.GetDouble("ClipLimit", -1);
  isOutputColorant = record.GetBool("IsOutputColorant");
}

void BVSpotColorRule::WriteToDataBase(BVDataBase& record) const {
  record.SetString("Name", GetName());
  VisitFields(
      *this,
      [&](const char* key, const BVString& value) { record.SetStringIfNotDefault(key, value, ""); },
      [&](const char* key, auto value, i32 standard) {
        record.SetIntIfNotDefault(key, static_cast<i32>(value), standard);
      },
      [&](const char* key, const BVVector& value) {
        record.SetStringIfNotDefault(key, ColorToRecordText(value), "");
      });
  record.SetDoubleIfNotDefault("ClipLimit", clipLimit, -1);
  record.SetBoolIfNotDefault("IsOutputColorant", isOutputColorant, false);
}

i32 BVSpotColorRule::GetHash() const {
  BVString text = GetName() + "|" + dstValue + "|" + alias + "|" + library;
  for (const u32 value :
       {activeChannels, static_cast<u32>(option), conversion, printingOrder, type}) {
    text += BVString::Format("|%u", value);
  }
  if (conversion == kFromLab) text += "|" + ColorToRecordText(targetCIEColor);
  const BVMatrix tints = dstTints.GetTints();
  for (i32 i = 0; i < tints.GetCols(); ++i) text += "|" + ToNumbers(tints.GetColumn(i));
  return BVEncryption::HashString(text + BVString::Format("|%g", clipLimit));
}

bool operator==(const BVSpotColorRule& a, const BVSpotColorRule& b) {
  return BVInkColorSpace::ChannelNamesMatch(a.GetName(), b.GetName()) &&
         a.conversion == b.conversion && a.option == b.option &&
         a.activeChannels == b.activeChannels && a.printingOrder == b.printingOrder &&
         a.alias == b.alias && a.library == b.library && a.dstValue == b.dstValue &&
         BVSpotColorTypeFilter(a.type).Accept(b);
}

void BVSpotColorRulesLib::SetReferenceProfile(const BVPtr<BVICCProfile>& profile) {
  checkTrafo_ = profile ? profile->GetForwardTrafo(kIntentAbsolute) : nullptr;
  reference_ = profile;
}

void BVSpotColorRulesLib::SolveRule(BVSpotColorRule& rule, const BVSpotColor& color,
                                    const BVLib<BVSpotMeasurement>* measurements) const {
  BVSpotColorSolver(reference_.GetOrNull(), kIntentAbsolute, spotTrafo_.GetOrNull(), measurements)
      .Solve(rule, color);
}

void BVSpotColorRulesLib::FindRules(const BVString& name, u32 use, BVSpotColorsMgr* libraries,
                                    i32 undefined, i32 defaultOption, double clipLimit,
                                    const BVLib<BVSpotMeasurement>* measurements) {
  const BVSpotColorTypeFilter filter(use);
  const i32 known = FindItem(name, kItemIsPattern, &filter);
  if (known >= 0) {
    const BVSpotColorRule& rule = GetItem(known);
    // How far off the colour is on this device; a pattern stands for many colours.
    const bool isUnsolved = rule.conversion == BVSpotColorRule::kFromLibrary && reference_ &&
                            rule.deltaE2000.IsEmpty() && FindItem(name, 0, &filter) == known;
    if (rule.option != 0 && rule.clipLimit != -1 && !isUnsolved) return;
    BVSpotColorRule& open = GetItemForWrite(known);
    if (open.option == 0) open.option = defaultOption;
    if (open.clipLimit == -1) open.clipLimit = clipLimit;
    const BVPtr<BVSpotColor> color = isUnsolved ? FindRuleColor(open, name, libraries) : nullptr;
    if (color) SolveRule(open, *color, measurements);
    return;
  }

  BVSpotColorRule rule;
  rule.SetName(name);
  rule.type = HasItem(name) ? use : u32{BVSpotColorRule::kForBoth};
  rule.option = defaultOption;
  rule.clipLimit = clipLimit;
  BVString library;
  const BVPtr<BVSpotColor> color =
      libraries ? libraries->FindSpotColor(name, "", &library) : nullptr;
  if (color) {
    rule.conversion =
        color->IsMarker() ? BVSpotColorRule::kPreserved : BVSpotColorRule::kFromLibrary;
    if (!color->IsMarker()) {
      rule.library = library;
      SolveRule(rule, *color, measurements);
    }
  } else {
    switch (undefined) {
      case kUseAlternate:
        rule.conversion = BVSpotColorRule::kFromAlternate;
        break;
      case kPreserve:
        rule.conversion = BVSpotColorRule::kPreserved;
        break;
      case kRemove:
        rule.conversion = BVSpotColorRule::kRemoved;
        break;
      default:
        BVRaise(BVError::SpotColorNotFound, "BVSpotColorRulesLib", __LINE__, name.CStr());
    }
  }
  AddItemCopy(rule);
}

void BVPrintingOrder::WriteToDataBase(BVDataBase* record) const {
  if (!record) BVRaise(BVError::ArgErr, "BVPrintingOrder", __LINE__);
  record->SetIntIfNotDefault("DefaultPrintingOrder", defaultOrder, 0);
  record->SetStringIfNotDefault("PrintingOrder", BVString::Join(names, ";"), "");
}

void RenumberRules(BVSpotColorRulesLib& rules) {
  i32 groups = 0;
  for (i32 i = 0; i < rules.GetItemCount(); ++i) {
    const i32 first = rules.FindItem(rules.GetItemName(i));
    rules.GetItemForWrite(i).group = first < i ? rules.GetItem(first).group : ++groups;
  }
}

BVPtr<BVSpotColor> FindRuleColor(const BVSpotColorRule& rule, const BVString& ink,
                                 const BVSpotColorsMgr* libraries) {
  if (rule.conversion != BVSpotColorRule::kFromLibrary) return nullptr;
  if (!libraries) libraries = BVSpotColorsMgr::Get();
  return libraries->FindSpotColor(rule.alias.IsEmpty() ? ink : rule.alias, rule.library);
}

void CollectInkSpotColors(const BVInkColorSpace& inks, BVSpotColorsMgr* libraries,
                          const BVSpotColorRulesLib& rules, u32 use, BVArray<BVSpotColor>& colors,
                          BVArray<BVSpotColorRule>& inkRules) {
  const BVSpotColorTypeFilter filter(use);
  for (const BVString& ink : inks.GetChannelNames()) {
    BVSpotColorRule rule = rules.GetItemByName(ink, BVLibBase::kItemIsPattern, &filter);
    rule.SetName(ink);
    BVSpotColor color(ink);
    if (rule.conversion == BVSpotColorRule::kFromLibrary) {
      const BVPtr<BVSpotColor> found = FindRuleColor(rule, ink, libraries);
      if (!found) BVRaise(BVError::SpotColorNotFound, "BVSpotColorRule", __LINE__, ink.CStr());
      color = *found;
    } else if (rule.targetCIEColor.GetDim()) {
      color.SetColor(rule.targetCIEColor);
    }
    colors.Add(color);
    inkRules.Add(rule);
  }
}
