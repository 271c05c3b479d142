// The chain of filters that each paint element goes through before it is written.
#include <utility>

#include "color/space/Colors.h"
#include "convert/pdf/ConvertPageFilter.h"
#include "convert/pdf/Elements.h"
#include "convert/pdf/Leftovers.h"
#include "convert/pdf/SpotColors.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/object/StreamFilters.h"

namespace {

constexpr i32 kFill = PDFGraphicState::kFill, kStroke = PDFGraphicState::kStroke;

// An operator that is not written. In the place of an element that goes it spares the list from
// moving all others.
constexpr PDFAtom kNothing = "_BVOP"_pdf;

// A space with red, green and blue as its process inks, and further ones behind them.
bool HasRGBProcess(const PDFObj& space) {
  constexpr i32 kAttributes = 4, kProcessInks = 3;
  if (GetPDFColorSpaceFamily(space) != "DeviceN"_pdf || space.ArraySize() != kAttributes + 1) {
    return false;
  }
  const PDFObj attributes = space.ArrayAt(kAttributes);
  if (attributes.GetType() != PDFObj::kDict) return false;
  const PDFObj process = attributes.DictGet("Process"_pdf);
  if (process.GetType() != PDFObj::kDict ||
      GetPDFColorSpaceType(process.DictGet("ColorSpace"_pdf)) != kColorRGB) {
    return false;
  }
  const PDFObj components = process.DictGet("Components"_pdf), names = space.ArrayAt(1);
  if (components.GetType() != PDFObj::kArray || components.ArraySize() != kProcessInks ||
      names.ArraySize() < kProcessInks) {
    return false;
  }
  for (i32 i = 0; i < kProcessInks; ++i) {
    if (components.ArrayAt(i).GetName() != names.ArrayAt(i).GetName()) return false;
  }
  return true;
}

}  // namespace

bool PDFConvertPageFilter::FilterElement(i32 index) {
  const PDFElementList& elements = elements_;
  const bool isText = GetPaintElement(index).IsText();
  const BVPtr<PDFElement> text(isText ? elements_.GetElement(index) : nullptr, false);
  const bool isTaken = RunFilters(index);
  if (isText && index < elements.GetCount() && elements.GetElement(index) == text.GetOrNull()) {
    KeepPlaceOfText(index);
  }
  return isTaken;
}

bool PDFConvertPageFilter::RunFilters(i32 index) {
  if (std::as_const(elements_).IsPaintingAt(index, true)) {
    if (settings_.ClipElements && ClipElement(index)) return true;
    if (settings_.HandleClippedImages) ReportClippedImage(index);
    if (PreserveText(index) || CheckBlendMode(index) || CheckConvertBox(index)) return true;
  }
  return HandleLayers(index) || RemoveSpotColorElement(index) ||
         (settings_.HandleBlackOrWhiteSMask && HandleBlackOrWhiteSMask(index)) ||
         (settings_.HandleCompositePaint && HandleCompositePaint(index)) ||
         (settings_.HandleRGBSpot && HandleRGBSpot(index));
}

const PDFPaintElement& PDFConvertPageFilter::GetPaintElement(i32 index) const {
  return *elements_.GetElement(index)->AsPaintElement(true);
}

void PDFConvertPageFilter::RemoveElement(i32 index) {
  const PDFPaintElement& element = GetPaintElement(index);
  if (element.IsPathPainting()) {
    elements_.GetElement(index)->SetOperator("n"_pdf);
  } else if (element.IsText()) {
    RemoveText(index);
  } else {
    elements_.SetElement(index, BVNew<PDFElement>(kNothing));
  }
}

// The line that the operator begins and the spacing that it sets stay, and so does the place in the
// list, in case that later text needs the room. Text that clips goes on doing so.
void PDFConvertPageFilter::RemoveText(i32 index) {
  const BVPtr<PDFElement> text(elements_.GetElement(index), false);
  const PDFPaintElement& element = GetPaintElement(index);
  if (element.GetGraphicState().GetTextRenderMode() >= kPDFClippingText) {
    return text->SetFlags(PDFElement::kHidden);
  }
  const bool setsSpacing = text->GetOperator() == "\""_pdf;
  const bool beginsLine = setsSpacing || text->GetOperator() == "'"_pdf;
  if (setsSpacing) {
    const BVArray<PDFObj> operands = text->GetOperands();
    elements_.InsertElement(index++, BVNew<PDFElement>("Tw"_pdf, operands.GetAt(0)));
    elements_.InsertElement(index++, BVNew<PDFElement>("Tc"_pdf, operands.GetAt(1)));
    text->SetOperator("'"_pdf);
    text->EditOperands() = BVArray<PDFObj>(&operands.GetAt(2), 1);
  }
  const BVPtr<PDFElement> place = BVNew<PDFElement>(beginsLine ? "T*"_pdf : kNothing);
  elements_.SetElement(index, place);
  if (beginsLine || element.GetTextPosition().IsExact()) removedTexts_.RemoveAll();
  removedTexts_.Add({place, text});
}

// Text whose predecessors on the line are gone would move to their place. They come back, and are
// not seen.
void PDFConvertPageFilter::KeepPlaceOfText(i32 index) {
  const PDFPaintElement& element = GetPaintElement(index);
  const bool follows = !element.GetTextPosition().IsExact() &&
                       (element.GetOperator() == "Tj"_pdf || element.GetOperator() == "TJ"_pdf);
  for (i32 i = index - 1; follows && i >= 0 && !removedTexts_.IsEmpty(); --i) {
    const RemovedText& removed = std::as_const(removedTexts_).Last();
    if (!(removed.place == std::as_const(elements_).GetElement(i))) continue;
    removed.text->SetFlags(PDFElement::kHidden);
    elements_.SetElement(i, removed.text);
    removedTexts_.RemoveLast();
  }
  removedTexts_.RemoveAll();
}

bool PDFConvertPageFilter::KeepColors(i32 index, const char* reason) {
  processor_.GetLeftovers().AddKept(GetPaintElement(index), reason);
  elements_.GetElement(index)->SetFlags(PDFElement::kKeepColors);
  return true;
}

bool PDFConvertPageFilter::ClipElement(i32 index) {
  const PDFPaintElement& element = GetPaintElement(index);
  const auto isOutside = [&] {
    PDFRect box = clipBox_.IsSet() ? element.GetBBox(true) : PDFRect();
    if (!box.IsSet()) return false;
    box.Intersect(clipBox_);
    return box.GetWidth() <= 0 || box.GetHeight() <= 0;
  };
  const auto isLeftOut = [&] {
    return !settings_.KeepElements.IsEmpty() && element.GetNumber() >= 0 &&
           !keptElements_.Matches(element.GetNumber(), -1);
  };
  const bool isRemoved = isOutside() || isLeftOut() ||
                         (settings_.RemoveForms && element.IsForm()) ||
                         (settings_.RemoveImages && element.IsImage() && !element.IsInlineImage());
  if (isRemoved) RemoveElement(index);
  return isRemoved;
}

bool PDFConvertPageFilter::PreserveText(i32 index) {
  return settings_.PreserveText && GetPaintElement(index).IsText() && KeepColors(index, "text");
}

bool PDFConvertPageFilter::CheckBlendMode(i32 index) {
  return !settings_.ConvertTransparencies &&
         !IsPDFBlendModeConvertible(
             Read(PDFFormNotes::kBlendMode, GetPaintElement(index).GetGraphicState())
                 .GetBlendMode(),
             settings_) &&
         KeepColors(index, "blend mode");
}

bool PDFConvertPageFilter::CheckConvertBox(i32 index) {
  return !IsInConvertBox(GetPaintElement(index)) && KeepColors(index, "outside of the box");
}

// Spot colours

// The colour spaces that it paints with itself. What forms paint with is for their own elements to
// say.
BVArray<PDFObj> PDFConvertPageFilter::GetPaintSpaces(const PDFPaintElement& element) {
  BVArray<PDFObj> spaces;
  if (element.IsForm()) return spaces;
  for (const i32 side : {kFill, kStroke}) {
    const PDFObj space = GetPDFPaintSpace(element, side);
    if (!space.IsNull()) spaces.Add(space);
  }
  return spaces;
}

BVInkColorSpace PDFConvertPageFilter::GetInks(const PDFPaintElement& element) {
  BVInkColorSpace inks;
  for (const PDFObj& space : GetPaintSpaces(element)) inks.AddChannels(GetPDFInkColorSpace(space));
  return inks;
}

// Each side that it paints must be of such inks; those of device spaces are never removed.
bool PDFConvertPageFilter::RemoveSpotColorElement(i32 index) {
  const BVICCColorMatcher* const matcher = processor_.GetColorMatcher();
  if (!matcher || !matcher->settings.spotColorRules) return false;
  const PDFPaintElement& element = GetPaintElement(index);
  BVArray<BVString> first;
  for (const PDFObj& space : GetPaintSpaces(element)) {
    if (!HasPDFNamedInks(space)) return false;
    first = GetPDFInkNames(space, 1);
    if (first.IsEmpty()) return false;
  }
  if (first.IsEmpty()) return false;
  PDFSpotColors& spotColors = processor_.GetSpotColors();
  const u32 use = element.IsImage() && !IsImageMask(element) ? kUseImage : kUseVector;
  // Most inks stay: then the others need not be joined for each object of a page.
  if (!spotColors.IsRemoved(first[0], use)) return false;
  const BVInkColorSpace inks = GetInks(element);
  for (const BVString& ink : inks.GetChannelNames()) {
    if (!spotColors.IsRemoved(ink, use)) return false;
  }
  RemoveElement(index);
  spotColors.ReportRules(inks, use);
  return true;
}

// Such an element is painted twice, as the inks behind red, green and blue need a pass of their
// own.
bool PDFConvertPageFilter::HandleRGBSpot(i32 index) {
  const PDFPaintElement& element = GetPaintElement(index);
  if (!HasRGBProcess(element.GetPaintColorSpace(kFill)) &&
      !HasRGBProcess(element.GetPaintColorSpace(kStroke))) {
    return false;
  }
  PDFElementList copy;
  if (element.IsText()) {
    // Behind another text nobody knows where this one began.
    const PDFTextPosition& position = element.GetTextPosition();
    if (!position.IsExact()) return false;
    const PDFMatrix m = position.GetMatrix();
    const PDFObj values[] = {m.a, m.b, m.c, m.d, m.e, m.f};
    copy.AppendOperator("Tm"_pdf, BVArray<PDFObj>(values, 6));
  }
  if (element.GetPath()) element.GetPath()->AppendToElementList(copy);
  copy.Append(BVNew<PDFPaintElement>(element));
  for (i32 i = 0; i < copy.GetCount(); ++i) {
    elements_.InsertElement(index + 1 + i, BVPtr<PDFElement>(copy.GetElement(i), false));
  }
  return true;
}
