// Objects that are painted over an earlier one in the same place: see CompositePaint.h.
#include <utility>

#include "convert/pdf/CompositePaint.h"
#include "convert/pdf/ConvertPageFilter.h"

namespace {

constexpr i32 kFill = PDFGraphicState::kFill, kStroke = PDFGraphicState::kStroke;

using Result = PDFCompositePaint;

// What was combined before leaves its operators behind, and the search for the object below must
// not take longer with each of them. A path may be as long as it likes.
constexpr i32 kMaxDistance = 300;

bool IsLayerOfItsOwn(const PDFPaintElement& element) {
  return element.GetOperator() == "Do"_pdf && !element.GetObject().DictGet("OC"_pdf).IsNull();
}

}  // namespace

bool PDFConvertPageFilter::BuildsPath(const PDFElement& element) {
  const PDFOperator op = GetPDFOperator(element.GetOperator());
  return IsPDFPathOperator(element.GetOperator()) || op == PDFOperator::kClip ||
         op == PDFOperator::kClipEvenOdd;
}

bool PDFConvertPageFilter::HandleCompositePaint(i32 index) {
  if (!std::as_const(elements_).IsPaintingAt(index, true)) return false;
  const i32 earlier = FindPaintingBelow(index);
  if (earlier < 0) return false;
  // The list may lose both.
  const auto hold = [this](i32 place) {
    return BVPtr<PDFPaintElement>(elements_.GetElement(place)->AsPaintElement(true), false);
  };
  const BVPtr<PDFPaintElement> below = hold(earlier), above = hold(index);
  const bool isPair = !below->TestFlags(PDFElement::kKeepColors) && IsOnSameLayer(earlier, index);
  Result result = isPair ? PDFPaintPair(*this, *below, *above).Combine()
                         : Result{Result::kFailed, Result::kOtherKind, nullptr};
  if (result.outcome != Result::kFailed && result.reason != Result::kNoOverprint &&
      (HasInheritedColor(*below) || HasInheritedColor(*above))) {
    result = {Result::kFailed, Result::kColorSpace, nullptr};
  }
  ReportCompositePaint(*below, *above, result);
  if (result.outcome == Result::kRemoved || result.outcome == Result::kCombined) {
    // Both have the same style, which only one of them may have from whoever draws the form.
    Read(PDFFormNotes::kRendering | (below->Strokes() ? i32{PDFFormNotes::kLineStyle} : 0) |
             (below->IsText() ? i32{PDFFormNotes::kTextStyle} : 0),
         below->GetGraphicState());
  }
  if (result.outcome == Result::kRemoved) {
    const bool canGo = below->IsPathPainting() || below->IsImage();
    // What does not overprint takes away inks that the object above leaves as they are.
    const bool isNeeded = result.reason == Result::kSameInks && !PDFPaintPair::Overprints(*below) &&
                          MayCoverInks(earlier);
    if (canGo && !isNeeded) RemoveElement(earlier);
    return true;
  }
  if (result.outcome != Result::kCombined) return false;
  RemoveElement(index);
  elements_.SetElement(earlier, result.element);
  if (below->IsPathPainting() || below->IsText()) {
    SurroundWithColors(earlier, below->GetGraphicState());
  }
  return true;
}

i32 PDFConvertPageFilter::FindPaintingBelow(i32 index) const {
  for (i32 i = index - 1, distance = 0; i >= 0 && distance < kMaxDistance; --i) {
    if (elements_.IsPaintingAt(i, true)) return i;
    if (!BuildsPath(*elements_.GetElement(i))) ++distance;
  }
  return -1;
}

// How many elements no later object will be compared with. The two last objects stay, with the
// marks of their layers, unless they are out of reach.
i32 PDFConvertPageFilter::CountUncoveredElements() const {
  i32 i = elements_.GetCount() - 1;
  for (i32 objects = 0, distance = 0; i >= 0 && distance <= kMaxDistance; --i) {
    if (elements_.IsPaintingAt(i, true) && ++objects == 2) return i;
    if (!BuildsPath(*elements_.GetElement(i))) ++distance;
  }
  return i + 1;
}

// Whoever hides one layer wants to see the others.
bool PDFConvertPageFilter::IsOnSameLayer(i32 below, i32 above) const {
  if (IsLayerOfItsOwn(GetPaintElement(below)) || IsLayerOfItsOwn(GetPaintElement(above))) {
    return false;
  }
  if (doc_->GetRoot().DictGet("OCProperties"_pdf).IsNull()) return true;
  i32 ended = 0;  // behind the lower object, and not begun there
  i32 i = above - 1;
  for (i32 inner = 0; i >= 0 && (i > below || ended); --i) {
    const PDFElement& element = *elements_.GetElement(i);
    const PDFAtom op = element.GetOperator();
    if (op == "EMC"_pdf) {
      ++(i > below ? ended : inner);
    } else if (op == "BMC"_pdf || op == "BDC"_pdf) {
      const BVArray<PDFObj>& operands = element.GetOperands();
      const bool isLayer = !operands.IsEmpty() && operands[0].IsName("OC"_pdf);
      if (inner) {
        --inner;
      } else if (ended) {
        --ended;
        if (isLayer && i < below) return false;
      } else if (isLayer) {
        return false;
      }
    }
  }
  return !ended;
}

bool PDFConvertPageFilter::HasInheritedColor(const PDFPaintElement& element) const {
  if (!element.IsText() && !element.IsPathPainting()) return false;
  const PDFGraphicState& state = element.GetGraphicState();
  return (element.Fills() && IsInheritedColor(kFill, state)) ||
         (element.Strokes() && IsInheritedColor(kStroke, state));
}

// Whether there may be anything below an element.
bool PDFConvertPageFilter::MayCoverInks(i32 index) const {
  return !isPage_ || hasWritten_ || elements_.FindPreviousPainting(index, true) >= 0;
}

void PDFConvertPageFilter::ReportCompositePaint(const PDFPaintElement& below,
                                                const PDFPaintElement& above,
                                                const PDFCompositePaint& result) {
  static constexpr struct {
    const char *counter, *title;
  } kOutcomes[] = {{"_CompositePaint.NotNeeded", "NOTNEEDED: "},
                   {"_CompositePaint.Failed", "FAILED: "},
                   {"_CompositePaint.Removed", "REMOVED: "},
                   {"_CompositePaint.Combined", "COMBINED: "}};
  const bool isDone = result.outcome == Result::kRemoved || result.outcome == Result::kCombined;
  if (!report_ || (!isDone && !PDFPaintPair::Overprints(above))) return;
  report_->IncrementValue(kOutcomes[result.outcome].counter);
  if (result.element) {
    report_->IncrementValue(below.IsText()           ? "CombinedText"
                            : below.IsPathPainting() ? "CombinedPaths"
                            : below.IsShading()      ? "CombinedShadings"
                                                     : "CombinedImages");
  }
  if (settings_.ReportCompositePaint) {
    BVString line = kOutcomes[result.outcome].title + below.GetDescription();
    if (result.outcome != Result::kRemoved) line += " + " + above.GetDescription();
    if (result.element) line += " --> " + result.element->GetDescription();
    if (result.reason) line += BVString::Format(" [%u]", u32{result.reason});
    report_->AddToList("HandleCompositePaintLog", line, true);
  }
  if (result.outcome == Result::kFailed) processor_.Warn("CompositePaintFailed");
}

// The writer takes colours from operators, which must not stand within a path. Text has no
// graphics state of its own to save: the colours that followed it are set again.
void PDFConvertPageFilter::SurroundWithColors(i32 index, const PDFGraphicState& colorsAfter) {
  const BVPtr<PDFElement> held(elements_.GetElement(index), false);
  const PDFPaintElement& element = *held->AsPaintElement(true);
  if (element.IsText()) {
    InsertColors(index + 1, element, colorsAfter);
    InsertColors(index, element, element.GetGraphicState());
    return;
  }
  const PDFElementList& elements = elements_;
  const bool isRestored =
      index + 1 < elements.GetCount() && elements.GetElement(index + 1)->GetOperator() == "Q"_pdf;
  if (!isRestored) elements_.InsertElement(index + 1, BVNew<PDFElement>("Q"_pdf));
  while (index > 0 && BuildsPath(*elements.GetElement(index - 1))) --index;
  if (!isRestored) elements_.InsertElement(index++, BVNew<PDFElement>("q"_pdf));
  InsertColors(index, element, element.GetGraphicState());
}

// For the sides that the element paints.
void PDFConvertPageFilter::InsertColors(i32 index, const PDFPaintElement& element,
                                        const PDFGraphicState& colors) {
  for (const i32 side : {kFill, kStroke}) {
    const bool isFill = side == kFill;
    if (!(isFill ? element.Fills() : element.Strokes())) continue;
    const PDFAtom name = AddSourceSpace(colors.GetColorSpace(side));
    elements_.InsertElement(index++, BVNew<PDFElement>(isFill ? "cs"_pdf : "CS"_pdf, PDFObj(name)));
    elements_.InsertElement(
        index++, BVNew<PDFElement>(isFill ? "scn"_pdf : "SCN"_pdf, colors.GetColorValues(side)));
  }
}
