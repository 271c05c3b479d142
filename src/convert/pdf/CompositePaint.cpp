// What all pairs have in common, and shadings.
#include "convert/pdf/CompositePaint.h"

#include <cmath>

#include "convert/pdf/Combinations.h"
#include "convert/pdf/ConvertPageFilter.h"
#include "convert/pdf/Shadings.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/shading/MergeShadings.h"

namespace {

constexpr i32 kFill = PDFGraphicState::kFill, kStroke = PDFGraphicState::kStroke;

bool IsImageObject(const PDFPaintElement& element) {
  return element.IsImage() && !element.IsInlineImage();
}

bool IsNone(const PDFObj& softMask) {
  return softMask.IsNull() || softMask.IsName("None"_pdf);
}

}  // namespace

bool IsSamePDFPlacement(const PDFMatrix& a, const PDFMatrix& b, const PDFRect& box) {
  constexpr double kTolerance = 0.001;
  if (a == b) return true;
  for (const double x : {box.GetLeft(), box.GetRight()}) {
    for (const double y : {box.GetBottom(), box.GetTop()}) {
      double xa = x, ya = y, xb = x, yb = y;
      a.Apply(xa, ya);
      b.Apply(xb, yb);
      if (!(std::abs(xa - xb) <= kTolerance && std::abs(ya - yb) <= kTolerance)) return false;
    }
  }
  return true;
}

PDFPaintPair::PDFPaintPair(PDFConvertPageFilter& filter, const PDFPaintElement& below,
                           const PDFPaintElement& above)
    : filter_(filter),
      combinations_(filter.GetProcessor().GetCombinations()),
      below_(below),
      above_(above),
      stateBelow_(below.GetGraphicState()),
      stateAbove_(above.GetGraphicState()),
      differs_(PDFGraphicState::IsDifferent(stateBelow_, stateAbove_)) {}

bool PDFPaintPair::Overprints(const PDFPaintElement& element) {
  const PDFGraphicState& state = element.GetGraphicState();
  if (element.IsText()) return state.GetOverprint(kFill) || state.GetOverprint(kStroke);
  if (element.FillsPath() || element.IsImage() || element.IsShading()) {
    return state.GetOverprint(kFill);
  }
  return element.StrokesPath() && state.GetOverprint(kStroke);
}

PDFCompositePaint PDFPaintPair::Combine() {
  if ((below_.IsPathPainting() && above_.IsPathPainting()) ||
      (below_.IsText() && above_.IsText())) {
    return CombineTextOrPaths();
  }
  if (IsImageObject(below_) && IsImageObject(above_)) return CombineImages();
  if (below_.IsShading() && above_.IsShading()) return CombineShadings();
  return {Result::kFailed, Result::kOtherKind, nullptr};
}

PDFCompositePaint::Reason PDFPaintPair::CheckPlace() const {
  if (!differs_) return Result::kNoReason;
  if (!PDFClippingPath::IsEqual(stateBelow_.GetClippingPath(), stateAbove_.GetClippingPath())) {
    return Result::kClip;
  }
  const PDFRect box =
      below_.GetPath() ? below_.GetPath()->GetBBox(PDFMatrix()) : PDFRect(0, 0, 1, 1);
  return IsSamePDFPlacement(stateBelow_.GetCTM(), stateAbove_.GetCTM(), box) ? Result::kNoReason
                                                                             : Result::kPlacement;
}

PDFCompositePaint::Reason PDFPaintPair::CheckTransparency(bool fills, bool strokes) const {
  constexpr i32 kRead = PDFFormNotes::kFillAlpha | PDFFormNotes::kStrokeAlpha |
                        PDFFormNotes::kBlendMode | PDFFormNotes::kSoftMask;
  for (const PDFGraphicState* state : {&stateBelow_, &stateAbove_}) {
    filter_.Read(kRead, *state);
    if (state->GetBlendMode() != "Normal"_pdf || (fills && state->GetAlpha(false) != 1) ||
        (strokes && state->GetAlpha(true) != 1) || !IsNone(state->GetExtGStateEntry("SMask"_pdf))) {
      return Result::kTransparency;
    }
  }
  return Result::kNoReason;
}

// One object has one of each for all of its inks.
bool PDFPaintPair::AreRenderedAlike() const {
  const auto haveSame = [this](const char* name) {
    const PDFAtom key = filter_.GetProcessor().GetDoc()->InternName(name);
    return PDFObj::Equals(stateBelow_.GetExtGStateEntry(key), stateAbove_.GetExtGStateEntry(key));
  };
  return !differs_ ||
         (stateBelow_.GetRenderingIntent() == stateAbove_.GetRenderingIntent() &&
          stateBelow_.GetBlackPointCompensation() == stateAbove_.GetBlackPointCompensation() &&
          haveSame("TR") && haveSame("TR2"));
}

PDFCompositePaint PDFPaintPair::CompareInks(const PDFObj& below, const PDFObj& above) const {
  if (!PDFCombinations::CanMerge(below, above)) {
    return {Result::kFailed, Result::kColorSpace, nullptr};
  }
  const BVInkColorSpace all("All"), inksBelow = GetPDFInkColorSpace(below),
                                    inksAbove = GetPDFInkColorSpace(above);
  if (inksBelow.GetChannelCount() && inksAbove.Contains(inksBelow)) {
    return {Result::kRemoved, Result::kSameInks, nullptr};
  }
  if (inksAbove.IsEqual(all)) return {Result::kRemoved, Result::kOverAll, nullptr};
  if (inksBelow.IsEqual(all)) return {Result::kFailed, Result::kBelowAll, nullptr};
  if (!AreRenderedAlike()) return {Result::kFailed, Result::kRendering, nullptr};
  return {Result::kCombined, Result::kNoReason, nullptr};
}

// The name of a resource is found when the element is written.
PDFCompositePaint PDFPaintPair::ReplaceObject(const PDFObj& object) const {
  const BVPtr<PDFPaintElement> element = BVNew<PDFPaintElement>(above_);
  element->SetObject(object);
  element->EditOperands().Last() = PDFObj();
  return {Result::kCombined, Result::kNoReason, element};
}

PDFCompositePaint PDFPaintPair::CombineShadings() {
  Reason reason = CheckPlace();
  if (!reason) reason = CheckTransparency(true, false);
  if (reason) return {Result::kFailed, reason, nullptr};
  if (!stateAbove_.GetOverprint(kFill)) return {Result::kRemoved, Result::kNoOverprint, nullptr};

  const PDFObj below = below_.GetObject(), above = above_.GetObject();
  const PDFObj spaceBelow = below.DictGet("ColorSpace"_pdf),
               spaceAbove = above.DictGet("ColorSpace"_pdf);
  if (IsPDFNoneColorSpace(spaceBelow) || IsPDFNoneColorSpace(spaceAbove)) {
    return {Result::kNotNeeded, Result::kNoInk, nullptr};
  }
  const Result inks = CompareInks(spaceBelow, spaceAbove);
  if (inks.outcome != Result::kCombined) return inks;
  const auto haveSame = [&](PDFAtom key) {
    return PDFObj::Compare(below.DictGet(key), above.DictGet(key), 1);
  };
  if (!haveSame("BBox"_pdf)) return {Result::kFailed, Result::kShadingBox, nullptr};
  if (!haveSame("ShadingType"_pdf)) return {Result::kFailed, Result::kShadingType, nullptr};

  PDFObj merged = combinations_.Find(below, above);
  if (merged.IsNull()) {
    if (PDFObj::Equals(spaceBelow, spaceAbove)) {
      return {Result::kRemoved, Result::kSameInks, nullptr};
    }
    for (const PDFObj& space : {spaceBelow, spaceAbove}) {
      if (GetPDFColorSpaceFamily(space) != "Indexed"_pdf) continue;
      return {Result::kFailed, Result::kIndexedShading, nullptr};
    }
    // Inks that both have are those of the upper one.
    merged = MergePDFShadings(filter_.GetProcessor().GetDoc(), above, below,
                              combinations_.MergeColorSpaces(spaceBelow, spaceAbove));
    if (merged.IsNull()) return {Result::kFailed, Result::kShadingGeometry, nullptr};
    combinations_.Record(below, above, merged);
  }
  return ReplaceObject(merged);
}
