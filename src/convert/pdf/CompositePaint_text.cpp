// Text and paths, which are painted in colours of the content.
#include <algorithm>

#include "convert/pdf/Combinations.h"
#include "convert/pdf/CompositePaint.h"
#include "convert/pdf/ConvertPageFilter.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/ColorTrafos.h"

namespace {

constexpr i32 kFill = PDFGraphicState::kFill, kStroke = PDFGraphicState::kStroke;

using Result = PDFCompositePaint;

// One property of two objects, with the reason to report if it differs.
struct Comparison {
  bool isSame;
  Result::Reason reason;
};

// Answers the reason of the first entry that differs, so the order in a list decides what is
// reported. The comparisons are all evaluated before the call, hence none may depend on an earlier
// one having held. Callers use the answer as a condition, for which kNoReason has to be zero.
Result::Reason FindDifference(std::initializer_list<Comparison> comparisons) {
  for (const Comparison& comparison : comparisons) {
    if (!comparison.isSame) return comparison.reason;
  }
  return Result::kNoReason;
}

bool HasSameNumbers(const BVArray<double>& a, const BVArray<double>& b) {
  // Passing both ends makes lists of different length unequal instead of reading past the shorter
  // one.
  return std::equal(a.begin(), a.end(), b.begin(), b.end());
}

// A colour of an Indexed space in its base.
BVArray<PDFObj> GetIndexedColor(const PDFObj& space, const PDFObj& index) {
  const BVArray<u8> palette = GetPDFIndexedLookup(space);
  const i32 channels = GetPDFColorSpaceComponentCount(space.ArrayAt(1));
  // An index out of range takes the nearest entry. The inner maximum keeps the upper bound from
  // falling below the lower one, which std::clamp does not allow.
  const i32 entry = std::clamp(index.GetInt(), 0, std::max(0, space.ArrayAt(2).GetInt()));
  BVArray<PDFObj> values;
  // Entries lie one after the other with one byte per channel. For entry 1 of a CMYK palette these
  // are bytes 4 to 7, and 00 ff 00 00 becomes 0 1 0 0.
  for (i32 i = 0; i < channels; ++i) values.Add(palette.GetAt(entry * channels + i) / 255.);
  return values;
}

}  // namespace

// Numbers are compared exactly, without tolerance. The phase comes before the array, so a line
// with "[1] 1 d" above a solid one is reported as a different phase.
PDFCompositePaint::Reason PDFPaintPair::CompareLines() const {
  const PDFGraphicState &a = stateBelow_, &b = stateAbove_;
  return FindDifference(
      {{a.GetLineWidth() == b.GetLineWidth(), Result::kLineWidth},
       {a.GetLineCap() == b.GetLineCap(), Result::kLineCap},
       {a.GetLineJoin() == b.GetLineJoin(), Result::kLineJoin},
       {a.GetMiterLimit() == b.GetMiterLimit(), Result::kMiterLimit},
       {a.GetDashPhase() == b.GetDashPhase(), Result::kDashPhase},
       {a.GetStrokeAdjustment() == b.GetStrokeAdjustment(), Result::kStrokeAdjustment},
       {HasSameNumbers(a.GetDashArray(), b.GetDashArray()), Result::kDashArray}});
}

PDFCompositePaint::Reason PDFPaintPair::CompareText() const {
  const PDFGraphicState &a = stateBelow_, &b = stateAbove_;
  const PDFAtom op = above_.GetOperator();
  // The two remaining operators that show text first go to the next line, and that distance is the
  // leading. For Tj and TJ it has no effect and may differ. Looking at the upper operator is
  // enough, as CompareShapes has found both equal.
  const bool beginsLine = op != "Tj"_pdf && op != "TJ"_pdf;
  const BVArray<PDFObj>&own = below_.GetOperands(), &other = above_.GetOperands();
  const bool isSameText =
      std::equal(own.begin(), own.end(), other.begin(), other.end(),
                 [](const PDFObj& x, const PDFObj& y) { return PDFObj::Compare(x, y, 1); });
  const Reason reason =
      FindDifference({{isSameText, Result::kText},
                      {PDFTextPosition::IsEqual(below_.GetTextPosition(), above_.GetTextPosition()),
                       Result::kTextPosition}});
  // Without differs_ the parameters of the text state are not compared, just the text and its
  // position.
  if (reason || !differs_) return reason;
  return FindDifference(
      {{a.GetCharSpacing() == b.GetCharSpacing(), Result::kCharSpacing},
       {a.GetWordSpacing() == b.GetWordSpacing(), Result::kWordSpacing},
       {PDFObj::IsSame(a.GetFontObject(), b.GetFontObject()), Result::kFont},
       {a.GetFontSize() == b.GetFontSize(), Result::kFontSize},
       {!beginsLine || a.GetLeading() == b.GetLeading(), Result::kLeading},
       {a.GetTextRenderMode() == b.GetTextRenderMode(), Result::kTextRenderMode},
       {a.GetTextRise() == b.GetTextRise(), Result::kTextRise},
       {a.GetHorizontalScaling() == b.GetHorizontalScaling(), Result::kHorizontalScaling}});
}

// Too few operands count on zeros.
PDFPaintPair::Color PDFPaintPair::GetColor(const PDFGraphicState& state, i32 side) const {
  // The answer has a value for each channel of its inks, at the same index. The other methods rely
  // on this when they look up a value by the channel of its ink.
  const PDFObj space = state.GetColorSpace(side);
  const bool isIndexed = GetPDFColorSpaceFamily(space) == "Indexed"_pdf;
  Color color{combinations_.GetPlainSpace(space), state.GetColorValues(side), {}};
  if (isIndexed) {
    // An Indexed colour without operand takes entry 0.
    color.values = GetIndexedColor(space, color.values.IsEmpty() ? PDFObj(0) : color.values[0]);
  }
  color.inks = GetPDFInkColorSpace(color.space);
  while (color.values.GetCount() < color.inks.GetChannelCount()) color.values.Add(PDFObj(0.0));

  // Overprint mode 1 spares zeros if the colour is given directly in DeviceCMYK. A colour from a
  // palette paints its zeros, even when the base is DeviceCMYK.
  const bool sparesZeros = state.GetOverprintMode() && state.GetOverprint(side) && !isIndexed &&
                           color.space.IsName("DeviceCMYK"_pdf);
  // Runs backwards, because a removal shifts the channels behind it. 0.2 0 0.5 0 loses channel 3,
  // then channel 1, and leaves Cyan 0.2 and Yellow 0.5. Four zeros leave no channel at all, which
  // callers have to expect.
  for (i32 i = color.inks.GetChannelCount() - 1; sparesZeros && i >= 0; --i) {
    if (color.values[i].GetReal() != 0) continue;
    color.inks.RemoveChannel(i);
    color.values.RemoveAt(i);
  }
  return color;
}

// A colour without channels counts as no ink too.
bool PDFPaintPair::PutsNoInk(const Color& color) {
  constexpr double kTolerance = 0.01;  // in percent, or in steps of RGB
  for (i32 i = 0; i < color.inks.GetChannelCount(); ++i) {
    const double value = color.values.GetAt(i).GetReal();
    const bool isLight = BVInkColorSpace::IsRGBChannelName(color.inks.GetChannelName(i));
    // Channels of RGB are light, so 1 means nothing printed there, while for an ink 0 does. An ink
    // value of 0.00005 is 0.005 percent and still counts as none; a light of 0.999 is 0.255 steps
    // away from white and does not.
    if ((isLight ? (1 - value) * 255 : value * 100) > kTolerance) return false;
  }
  return true;
}

// GetColor drops spared channels from the inks but leaves the space at DeviceCMYK. Taking that
// space as it is would bring the dropped inks back with zeros that erase.
PDFObj PDFPaintPair::GetSpace(const Color& color) const {
  return color.space.IsName("DeviceCMYK"_pdf) ? combinations_.GetCMYKPart(color.inks) : color.space;
}

// Sets the colour that shows both.
void PDFPaintPair::MergeColors(const Side& side, PDFGraphicState& state) const {
  const Color &below = side.below, &above = side.above;
  const auto set = [&](const PDFObj& space, const BVArray<PDFObj>& values) {
    state.SetColorSpace(side.side, filter_.AddSourceSpace(space), space);
    state.SetColorValues(side.side, values);
  };
  // Occurs for a stroke without overprint whose fill overprints, as CombineTextOrPaths has refused
  // the reverse. Such a stroke hides the lower one, so its colour is taken over unchanged.
  if (!stateAbove_.GetOverprint(side.side)) {
    return set(stateAbove_.GetColorSpace(side.side), stateAbove_.GetColorValues(side.side));
  }
  // The upper colour spared all its zeros and adds nothing, so the lower colour stays in the
  // state.
  if (!above.inks.GetChannelCount()) return;
  Color merged{PDFObj(), {}, below.inks};
  merged.inks.AddChannels(above.inks);
  if (below.space.IsName("DeviceCMYK"_pdf) && above.space.IsName("DeviceCMYK"_pdf)) {
    // Two process colours need no space with further inks. If 0.2 0 0.5 0 lies below and 0 0.3 0 1
    // above spares its zeros, the result is 0.2 0.3 0.5 1.
    merged.inks = merged.inks.Intersect(BVInkColorSpace::MakeCMYK());
    merged.space = combinations_.GetCMYKPart(merged.inks);
  } else if (above.inks.Contains(below.inks)) {
    // With a single side CombineColors has returned before this, so it concerns objects with fill
    // and stroke of which just one is covered by its upper colour.
    merged.inks = above.inks;
    merged.space = GetSpace(above);
  } else if (below.inks.Contains(above.inks)) {
    // Painting CMYK over something already merged from Gold and CMYK ends here and needs no
    // further space.
    merged.space = GetSpace(below);
  } else {
    merged.space = combinations_.MergeColorSpaces(GetSpace(below), GetSpace(above));
  }
  // The values have to follow the order of merged.inks, which is that of the components of
  // merged.space. An ink that both have takes the upper value: Cyan 0 and Magenta 0.6 over 0.6 0.2
  // 0.4 0.1 give 0 0.6 0.4 0.1.
  for (const BVString& ink : merged.inks.GetChannelNames()) {
    const i32 channel = above.inks.FindChannel(ink);
    merged.values.Add(channel >= 0 ? above.values.GetAt(channel)
                                   : below.values.GetAt(below.inks.FindChannel(ink)));
  }
  // What one of them has painted with zero knocks out, whatever the mode of the new object says.
  const bool hasZero = std::any_of(merged.values.begin(), merged.values.end(),
                                   [](const PDFObj& value) { return value.GetReal() == 0; });
  const bool sparesZeros = state.GetOverprint(side.side) && state.GetOverprintMode();
  // The state is that of the lower object, and its mode 1 would spare the zeros of a colour in
  // DeviceCMYK. In 0 0.6 0.4 0.1 the zero of Cyan has to erase, so the same inks are given through
  // another space, to which that exception doesn't apply.
  if (hasZero && sparesZeros && merged.space.IsName("DeviceCMYK"_pdf)) {
    merged.space = filter_.GetProcessor().GetColorSpaces().GetNamedCMYK();
  }
  set(merged.space, merged.values);
}

// The operator comes first, as the comparisons after it assume two objects of one kind. Paths are
// read for anything but text. The place is checked last and gives the reason if all else agrees.
PDFCompositePaint::Reason PDFPaintPair::CompareShapes(bool strokes) const {
  const bool isText = above_.IsText();
  if (above_.GetOperator() != below_.GetOperator()) return Result::kOperator;
  if (!isText && !PDFPath::IsEqual(*below_.GetPath(), *above_.GetPath())) return Result::kPath;
  Reason reason = strokes && differs_ ? CompareLines() : Result::kNoReason;
  if (!reason && isText) reason = CompareText();
  return reason ? reason : CheckPlace();
}

PDFCompositePaint PDFPaintPair::CombineTextOrPaths() {
  const auto fail = [](Reason reason) { return Result{Result::kFailed, reason, nullptr}; };
  // It does not matter which of the two objects is asked, since CompareShapes refuses other
  // operators and, where the states differ, other text render modes.
  const bool fills = below_.Fills(), strokes = above_.Strokes();
  if (const Reason reason = CompareShapes(strokes)) return fail(reason);
  // The fill goes before the stroke, and CombineColors relies on this order.
  std::vector<i32> used;
  if (fills) used.push_back(kFill);
  if (strokes) used.push_back(kStroke);
  for (const i32 side : used) {
    for (const PDFGraphicState* state : {&stateBelow_, &stateAbove_}) {
      // A pattern has no single colour that could be split into inks. This is checked ahead of
      // overprint, so such a pair is refused even if the upper object would hide the lower one.
      if (GetPDFColorSpaceFamily(state->GetColorSpace(side)) == "Pattern"_pdf) {
        return fail(Result::kPattern);
      }
    }
  }
  if (CheckTransparency(fills, strokes)) return fail(Result::kTransparency);
  for (const i32 side : used) {
    for (const PDFGraphicState* state : {&stateBelow_, &stateAbove_}) {
      // An object in None leaves no mark, so it can neither hide the other nor add to it. One such
      // side is enough to leave both as they are.
      if (IsPDFNoneColorSpace(GetPDFBaseColorSpace(state->GetColorSpace(side)))) {
        return {Result::kNotNeeded, Result::kNoInk, nullptr};
      }
    }
  }
  const bool fillOverprints = fills && stateAbove_.GetOverprint(kFill);
  const bool strokeOverprints = strokes && stateAbove_.GetOverprint(kStroke);
  // The upper fill hides the lower one, but the lower stroke still shows through the upper one.
  // Neither removing the lower object nor merging all its colours would be right.
  if (fills && !fillOverprints && strokeOverprints) return fail(Result::kMixedOverprint);
  // Nothing of the upper object lets the lower one through, so no colours need to be compared.
  if (!fillOverprints && !strokeOverprints) {
    return {Result::kRemoved, Result::kNoOverprint, nullptr};
  }
  std::vector<Side> sides;
  for (const i32 side : used) {
    sides.push_back({side, GetColor(stateBelow_, side), GetColor(stateAbove_, side)});
  }
  return CombineColors(sides);
}

// Expects one or two sides, which holds because the caller has returned if neither side
// overprints. Cases in which the lower object can go or has no ink come before those that need a
// merged colour, so obstacles to merging don't prevent a removal.
PDFCompositePaint PDFPaintPair::CombineColors(const std::vector<Side>& sides) const {
  const BVInkColorSpace allInks("All");
  const auto all = [&sides](auto&& holds) {
    return std::all_of(sides.begin(), sides.end(), holds);
  };
  const auto canMerge = [](const Side& side) {
    return PDFCombinations::CanMerge(side.below.space, side.above.space);
  };
  const auto isCovered = [](const Side& side) {
    // Without the count, a lower colour that spared all its zeros would pass as covered, since an
    // empty set is contained in any other. It is left to the check for no ink below.
    return side.below.inks.GetChannelCount() && side.above.inks.Contains(side.below.inks);
  };
  if (!all(canMerge)) return {Result::kFailed, Result::kColorSpace, nullptr};
  if (all(isCovered)) return {Result::kRemoved, Result::kSameInks, nullptr};
  // All paints on every plate, so whatever inks lie below are covered.
  if (all([&](const Side& side) { return side.above.inks.IsEqual(allInks); })) {
    return {Result::kRemoved, Result::kOverAll, nullptr};
  }
  if (all([](const Side& side) { return PutsNoInk(side.below); })) {
    return {Result::kNotNeeded, Result::kNoInk, nullptr};
  }
  // The result would need the lower tint on every plate except those of the upper inks, and no
  // list of inks can express that.
  if (!all([&](const Side& side) { return !side.below.inks.IsEqual(allInks); })) {
    return {Result::kFailed, Result::kBelowAll, nullptr};
  }
  // This is asked after the removals, because just a merged object has to render both colours in
  // the same way.
  if (!AreRenderedAlike()) return {Result::kFailed, Result::kRendering, nullptr};
  // The new object overprints as the lower one does, where the upper one would have hidden more.
  // And inks of the upper fill that its stroke spares would be missing below the new stroke.
  const bool hidesMore = !all([this](const Side& side) {
    return stateAbove_.GetOverprint(side.side) || !stateBelow_.GetOverprint(side.side);
  });
  const Side &first = sides.front(), &last = sides.back();
  // If Gold fill and stroke lie below a Blue fill with a Black stroke, the upper line leaves Blue
  // visible on its inner half. The new line would have Gold and Black and would erase Blue there.
  // With one side, first and last are the same and this is false.
  const bool fillShows =
      stateAbove_.GetOverprint(last.side) && !last.above.inks.Contains(first.above.inks);
  if (hidesMore || fillShows) return {Result::kFailed, Result::kMixedOverprint, nullptr};

  // The new object takes the place of the lower one, so it keeps that state, including its
  // overprint, and receives just the merged colours.
  PDFGraphicState state = stateBelow_;
  for (const Side& side : sides) MergeColors(side, state);
  // Works on a copy, so below_ stays unchanged and the caller can exchange it for the result.
  const BVPtr<PDFPaintElement> element = BVNew<PDFPaintElement>(below_);
  element->SetGraphicState(state);
  return {Result::kCombined, Result::kNoReason, element};
}
