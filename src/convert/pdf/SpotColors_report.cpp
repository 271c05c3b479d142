// The report of spot colours: one record for each ink and what became of it.
#include <map>
#include <utility>

#include "base/core/Error.h"
#include "base/settings/ReportWarning.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "convert/pdf/SpotColors.h"
#include "convert/pdf/SpotRules.h"
#include "math/trafo/TrafoList.h"
#include "pdf/document/ColorTrafos.h"
#include "pdf/document/Forgiving.h"

namespace {

using Items = BVLib<BVSpotColorReportItem>;
// WriteReport reads this list, removes it and writes it anew under the same name.
constexpr const char* kList = "SpotColorProcessed";

// The first record for an ink and a use counts.
void Gather(const BVReport& report, Items& items) {
  for (i32 i = 0; i < report.GetListCount(kList); ++i) {
    const BVDataBase* const record = report.GetListRecord(kList, i);
    if (!record) BVRaise(BVError::PtrInvalid, "PDFColorProcessor", __LINE__);
    BVSpotColorReportItem item;
    item.ReadFromDataBase(*record);
    // The filter keeps the uses apart: records of one ink for images and for vectors both stay,
    // until JoinUses looks at them.
    const BVRuleTypeFilter<BVSpotColorReportItem> filter(item.type);
    if (!items.HasItem(item.GetName(), BVLibBase::kExactName, &filter)) items.AddItemCopy(item);
  }
}

// Values that come from the document are told as such.
void MarkAlternates(const BVSpotColorRulesLib& rules, Items& items) {
  for (i32 i = 0; i < items.GetItemCount(); ++i) {
    BVSpotColorReportItem& item = items.GetItemForWrite(i);
    // Other conversions stay as recorded; only a fixed value can turn out to have come from the
    // alternate space.
    if (item.conversion != BVSpotColorRule::kFixed) continue;
    const BVSpotColorTypeFilter filter(item.type);
    const BVSpotColorRule& rule =
        rules.GetItemByName(item.GetName(), BVLibBase::kItemIsPattern, &filter);
    if (rule.conversion == BVSpotColorRule::kFromAlternate) item.conversion = rule.conversion;
  }
}

// Two records of an ink become one for both uses if their conversion is the same; otherwise both
// stay. The earlier one survives and keeps its own colour difference and flags.
void JoinUses(Items& items) {
  std::map<std::pair<BVString, u32>, i32> alone;  // by name and conversion
  for (i32 i = 0; i < items.GetItemCount();) {
    const BVSpotColorReportItem& item = items.GetItem(i);
    const auto [other, isNew] = alone.try_emplace({item.GetName(), item.conversion}, i);
    if (isNew) {
      ++i;
      continue;
    }
    // The partner lies before `i`, so removing `i` leaves the stored places valid. `i` is not
    // advanced, because the next item moves into its place: of Red, Red, Blue the second Red goes,
    // and Blue is looked at next as item 1.
    items.GetItemForWrite(other->second).type = BVSpotColorRule::kForBoth;
    items.RemoveItem(i);
    alone.erase(other);
  }
}

// Inks that are kept, removed or taken from the alternate space give no warning. kTooFarOff counts
// as converted, since WriteReport may have set it just before. A difference equal to the limit
// still passes.
bool NeedsWarning(const BVSpotColorReportItem& item, PDFColorProcessor& processor) {
  const bool isConverted = item.conversion == BVSpotColorRule::kFixed ||
                           item.conversion == BVSpotColorRule::kFromLibrary ||
                           item.conversion == BVSpotColorRule::kTooFarOff;
  return isConverted && !(item.flags & BVSpotColorRule::kNoWarning) &&
         GetReportWarningMode("SpotColorDE", &processor.GetOptions()) != kWarningIgnored &&
         item.GetDeltaE() > processor.settings.SpotColorDEWarningLimit;
}

}  // namespace

void PDFSpotColors::CompareLook(const PDFObj& separation, const BVString& ink, bool decides) {
  // CMYK shows brilliant inks much duller than Lab does.
  constexpr double kOtherColor = 15;
  // A space that does not decide is only compared with a look that is already there; it never sets
  // one.
  if (!decides && !looks_.contains(ink)) return;
  TryPDFEntry([&] {
    const BVVector look = GetSolidLook(separation);
    // The first look stays, even when later ones differ. If it was added just now, it is compared
    // with itself and passes.
    const BVVector& first = looks_.try_emplace(ink, look).first->second;
    // CMYK that could not be brought to Lab has no common measure with a Lab colour.
    if (first.GetType() != look.GetType()) return;
    if (BVColorDifference(kDeltaE2000).CalcDelta(first, look) < kOtherColor) return;
    ambiguousInks_.insert(ink);
    processor_.Warn("SpotColorLooksDiffer");
  });
}

// In Lab, but for CMYK of an unknown press.
BVVector PDFSpotColors::GetSolidLook(const PDFObj& separation) const {
  const BVPtr<BVTrafoList> tints = NewPDFTintTrafo(separation);
  const BVVector color = tints->Apply(BVVector(1, kColor1CLR, 100));
  if (color.GetType() != kColorCMYK) return ConvertColor(kColorLab, color);
  BVProfileSpec press = processor_.GetColorMatcher()->settings.docColorSpaceProfile;
  // Without a CMYK profile for the document the CMYK values are returned as they are, so callers
  // must look at the type of the result.
  const bool isKnown = press.IsDefined() && press.GetProfile()->GetColorSpace() == kColorCMYK;
  return isKnown ? press.GetProfile()->GetForwardTrafo(kIntentRelative)->Apply(color) : color;
}

void PDFSpotColors::WriteReport(BVReport* report) {
  if (!report) return;
  BVICCColorMatcher* const matcher = processor_.GetColorMatcher();
  Items items;
  Gather(*report, items);
  // Has to come before JoinUses, which compares conversions, and while each item still has the use
  // that its rule is looked up by.
  if (matcher && matcher->settings.spotColorRules) {
    MarkAlternates(*matcher->settings.spotColorRules, items);
  }
  JoinUses(items);

  // Only now, as the items have been copied; otherwise the new records would be added to the old
  // ones.
  report->RemoveList(kList);
  const double limit = GetSpotColorDifferenceLimit(processor_.settings);
  for (i32 i = 0; i < items.GetItemCount(); ++i) {
    BVSpotColorReportItem& item = items.GetItemForWrite(i);
    if (item.GetName() == "None") continue;
    // A negative limit turns this off. With a limit of 5, a library colour that is off by 6 is
    // recorded as too far off, by 5 it is not. The limit for warnings is a separate setting.
    if (item.conversion == BVSpotColorRule::kFromLibrary && limit >= 0 &&
        !(item.flags & BVSpotColorRule::kNoWarning) && item.GetDeltaE() > limit) {
      item.conversion = BVSpotColorRule::kTooFarOff;
    }
    BVDataBase record;
    item.WriteToDataBase(record);
    if (item.conversion == BVSpotColorRule::kPreserved && matcher) {
      const BVString gradation = matcher->GetGradationName(item.GetName(), false);
      if (!gradation.IsEmpty()) record.SetString("Gradation", gradation);
    }
    // Looked up by name alone, so both records of an ink get the mark if its uses were not joined.
    if (ambiguousInks_.contains(item.GetName())) record.SetBool("LooksDiffer", true);
    report->AddRecordToList(kList, record);
    if (NeedsWarning(item, processor_)) {
      const bool isClipped = processor_.settings.SpotColorClipLimit >= 6;
      AddReportWarning(isClipped ? "SpotColorDEClipLimit" : "SpotColorDE", report);
    }
  }
  // There may be no list, for instance when no ink was recorded.
  if (BVDataBase* const list = report->GetList(kList)) list->SortBySubDataBaseValue("Name");
}
