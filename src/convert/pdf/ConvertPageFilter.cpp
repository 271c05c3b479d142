// The life of a page filter: elements come in, and leave in batches.
#include "convert/pdf/ConvertPageFilter.h"

#include <algorithm>
#include <utility>

#include "pdf/document/Forgiving.h"
#include "pdf/document/Resources.h"

namespace {

constexpr char kConvertBoxLayer[] = "ConvertBox";
constexpr u64 kBatchBytes = 32 << 20;  // of elements that are held at a time, as far as can be

// "x y width height"; an empty text gives no rectangle.
PDFRect ReadRectangle(const BVString& text) {
  const BVArray<BVString> words = text.Split();
  if (words.IsEmpty()) return PDFRect();
  double values[4] = {};
  for (i32 i = 0; i < 4 && i < words.GetCount(); ++i) values[i] = words[i].ToDouble();
  return PDFRect(values[0], values[1], values[2], values[3]);
}

}  // namespace

PDFConvertPageFilter::PDFConvertPageFilter(const PDFObj& content, PDFColorProcessor& processor,
                                           const PDFGraphicState& state, PDFPageFilter* parent)
    : PDFPageFilter(content, state, parent),
      processor_(processor),
      settings_(processor.settings),
      clipBox_(ReadRectangle(settings_.ClipElements ? settings_.ClipBox : BVString())),
      keptElements_(settings_.KeepElements, PDFPageRange::kListed),
      ownResources_(processor.GetDoc()->NewDict(false)),
      nextFlushCount_(settings_.MaxElementCount),
      nextFlushSize_(kBatchBytes) {
  SetUpConvertBox();
  SetUpLayerRules();
}

PDFConvertPageFilter::~PDFConvertPageFilter() = default;

void PDFConvertPageFilter::OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) {
  HandleOperator(op, operands, true);
  if (settings_.MaxElementCount < 1 ||
      (elements_.GetCount() <= nextFlushCount_ && elements_.GetSize() <= nextFlushSize_)) {
    return;
  }
  if (const i32 count = CountFinishedElements(); count > 0) FlushElements(false, count);
  // Content without a place to cut would have each element search all of it.
  nextFlushCount_ =
      std::max(settings_.MaxElementCount, elements_.GetCount() + elements_.GetCount() / 8);
  nextFlushSize_ = std::max(kBatchBytes, elements_.GetSize() + elements_.GetSize() / 8);
}

void PDFConvertPageFilter::ElementAdded() {
  if (settings_.NewMethod) return;
  const i32 index = elements_.GetCount() - 1;
  if (isPage_) {
    elements_.GetElement(index)->AsPaintElement(true)->SetNumber(processor_.TakeElementNumber());
  }
  // An element that cannot be judged stays as it is.
  processor_.PassOverDamage(content_, [&] { FilterElement(index); });
}

// How many elements nothing that comes can change any more. Those that a later object may be
// combined with stay, and so does a line of text that lacks some of its texts. A path stays with
// what paints it.
i32 PDFConvertPageFilter::CountFinishedElements() {
  if (!IsInText()) removedTexts_.RemoveAll();
  if (!removedTexts_.IsEmpty()) return 0;
  i32 count = settings_.HandleCompositePaint ? CountUncoveredElements() : elements_.GetCount();
  while (count > 0 && BuildsPath(*std::as_const(elements_).GetElement(count - 1))) --count;
  return count;
}

void PDFConvertPageFilter::End() {
  FlushElements(true, elements_.GetCount());
  WritePath(true);  // one that nobody paints
  RemoveUnusedOverprint();
  FinishContent();
  ReplaceResources();
  notes_.resources = GetBorrowedNames();
  processor_.EditFormNotes(content_) = notes_;
}

// Batches

void PDFConvertPageFilter::FlushElements(bool isLast, i32 count) {
  if (settings_.OptimizeElements) {
    count -= static_cast<i32>(OptimizeElements(0, count, isLast));
  }
  if (settings_.ReportPaintElements) ReportPaintElements(0, count);

  SwapPosition(batchPosition_);
  if (settings_.NewMethod) {
    count = FilterPendingElements(count);
  } else {
    ConvertInlineImages(0, count);
  }
  WriteElements(0, count);
  hasWritten_ = true;
  elements_.RemoveElements(0, count);
  SwapPosition(batchPosition_);
}

// The layer of an element depends on the marked content around it.
i32 PDFConvertPageFilter::FilterPendingElements(i32 count) {
  const PDFElementList& elements = elements_;
  const BVArray<PDFObj> markedContent = markedContent_;
  for (i32 i = 0; i < count; ++i) {
    if (!elements.GetElement(i)->AsPaintElement()) {
      FollowMarkedContent(*elements.GetElement(i));
      continue;
    }
    const i32 oldCount = elements.GetCount();
    processor_.PassOverDamage(content_, [&] { FilterElement(i); });
    const i32 added = elements.GetCount() - oldCount;
    count += added;
    i += added;
  }
  markedContent_ = markedContent;
  ConvertInlineImages(0, count);
  return count;
}

void PDFConvertPageFilter::FollowMarkedContent(const PDFElement& element) {
  const PDFAtom op = element.GetOperator();
  if (op == "BMC"_pdf || op == "BDC"_pdf || op == "EMC"_pdf) {
    HandleOperator(op, element.GetOperands(), false);
  }
}

void PDFConvertPageFilter::ReportPaintElements(i32 first, i32 count) {
  if (!report_) return;
  for (i32 i = first; i < first + count; ++i) {
    const PDFPaintElement* const element = std::as_const(elements_).GetElement(i)->AsPaintElement();
    if (!element) continue;
    BVBuffer text;
    TryPDFEntry([&] { element->Dump(&text); });
    report_->AddToList("_PaintElement", text.GetString().TrimChars(), true);
  }
}

// The end of a content

// Without one of the keys the other one would count for both sides.
void PDFConvertPageFilter::RemoveUnusedOverprint() {
  if (!settings_.RemoveUnusedOverprint) return;
  const bool fills = GetPrivateValues(content_, "op"_pdf).IsBoolValue(true);
  const bool strokes = GetPrivateValues(content_, "OP"_pdf).IsBoolValue(true);
  const PDFObj states = ownResources_.DictGet("ExtGState"_pdf);
  if ((fills && strokes) || states.IsNull()) return;
  for (i32 i = 0; i < states.DictSize(); ++i) {
    PDFObj state = states.DictValueAt(i);
    const PDFObj stroke = state.DictGet("OP"_pdf), fill = state.DictGet("op"_pdf);
    if (stroke.IsNull() && fill.IsNull()) continue;
    state = state.Resolve().Clone();
    state.DictSet("op"_pdf, fills ? (fill.IsNull() ? stroke : fill) : PDFObj(false));
    if (!stroke.IsNull() && !strokes) state.DictSet("OP"_pdf, false);
    states.DictSetValueAt(i, state);
  }
}

// A frame around the area that was converted, which viewers can hide.
void PDFConvertPageFilter::FinishContent() {
  if (!output_ || !isPage_ || !convertBox_.IsSet() || !settings_.PaintConvertBox) {
    return;
  }
  // The page may have set a matrix of its own, and not taken it back.
  if (state_.GetCTM().GetArea() == 0) return;
  const PDFMatrix m = state_.GetCTM().MakeInverse();
  const BVString matrix =
      m == PDFMatrix() ? BVString()
                       : BVString::Format("%f %f %f %f %f %f cm\n", m.a, m.b, m.c, m.d, m.e, m.f);
  BeginLayer(kConvertBoxLayer);
  const BVString frame =
      BVString::Format("%.2f %.2f %.2f %.2f re\n", convertBox_.GetLeft(), convertBox_.GetBottom(),
                       convertBox_.GetWidth(), convertBox_.GetHeight());
  output_->PutText(("q\n" + matrix + "2 w\n0 g\n" + frame + "s\nQ\n").CStr());
  EndLayer(kConvertBoxLayer);
}

void PDFConvertPageFilter::BeginLayer(const BVString& name) {
  const PDFAtom atom = doc_->InternName(name);
  if (openLayers_.Find(atom) >= 0) return;
  UseResource("Properties"_pdf, atom, processor_.GetLayers().GetLayer(atom, name), "oc");
  WriteLayerBegin(atom);
  openLayers_.Add(atom);
}

void PDFConvertPageFilter::WriteLayerBegin(PDFAtom name) {
  BVArray<PDFObj> operands;
  operands.Add("OC"_pdf);
  operands.Add(name);
  WriteOperands(operands);
  WriteOperator("BDC"_pdf);
}

// Marked content nests, so that the layers inside end as well, and begin again.
void PDFConvertPageFilter::EndLayer(const BVString& name) {
  const i32 index = openLayers_.Find(doc_->InternName(name));
  if (index < 0) return;
  for (i32 i = index; i < openLayers_.GetCount(); ++i) WriteOperator("EMC"_pdf);
  openLayers_.RemoveAt(index);
  for (i32 i = index; i < openLayers_.GetCount(); ++i) WriteLayerBegin(openLayers_[i]);
}
