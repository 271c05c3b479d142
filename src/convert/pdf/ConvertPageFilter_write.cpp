// The writer: elements go to the output as they stand, except for colours, which are written where
// something is painted with them, and for objects, which are converted on the way.
//
// Between the lines of a path and the operator that paints it nothing else may stand. A path is
// therefore held back until it is painted, behind the colours that it needs.
#include "convert/pdf/ConvertPageFilter.h"
#include "convert/pdf/Elements.h"
#include "pdf/document/Resources.h"

namespace {

constexpr i32 kFill = PDFGraphicState::kFill, kStroke = PDFGraphicState::kStroke;

bool IsMissing(const PDFObj& object) {
  return object.GetType() == PDFObj::kNull;
}

bool HasSameColors(const PDFGraphicState& state) {
  return state.GetColorSpaceName(kFill) == state.GetColorSpaceName(kStroke) &&
         state.GetOverprint(kFill) == state.GetOverprint(kStroke) &&
         AreSamePDFValues(state.GetColorValues(kFill), state.GetColorValues(kStroke));
}

// The side whose colour or colour space the operator sets, or -1.
i32 GetColoredSide(PDFOperator op) {
  switch (op) {
    case PDFOperator::kStrokeColorSpace:
    case PDFOperator::kStrokeColor:
    case PDFOperator::kStrokeColorN:
    case PDFOperator::kStrokeCMYK:
    case PDFOperator::kStrokeRGB:
    case PDFOperator::kStrokeGray:
      return kStroke;
    case PDFOperator::kFillColorSpace:
    case PDFOperator::kFillColor:
    case PDFOperator::kFillColorN:
    case PDFOperator::kFillCMYK:
    case PDFOperator::kFillRGB:
    case PDFOperator::kFillGray:
      return kFill;
    default:
      return -1;
  }
}

// Whether a stroke lets its own fill shine through when it is painted after it, not with it.
bool IsTransparent(const PDFGraphicState& state) {
  const PDFAtom mode = state.GetBlendMode();
  return state.GetAlpha(false) != 1 || state.GetAlpha(true) != 1 ||
         !(mode == "Normal"_pdf || mode == "Compatible"_pdf) ||
         state.GetExtGStateEntry("SMask"_pdf).GetType() == PDFObj::kDict;
}

}  // namespace

void PDFConvertPageFilter::WriteElements(i32 first, i32 count) {
  for (i32 i = first; i < first + count; ++i) {
    PDFElement& element = *elements_.GetElement(i);
    if (PDFPaintElement* const paint = element.AsPaintElement(); paint && paint->IsInlineImage()) {
      EmitColor(kFill, *paint);
      WriteInlineImage(*paint);
      NoteOverprintUse(kFill);
      continue;
    }
    HandleOperator(element.GetOperator(), BVArray<PDFObj>(element.GetOperands()), false);
    WriteElement(element);
  }
  WritePath(true);
}

void PDFConvertPageFilter::WritePlain(const PDFElement& element) {
  WriteOperands(element.GetOperands());
  WriteOperator(element.GetOperator());
}

// Without the clip a path may be painted once more.
void PDFConvertPageFilter::WritePath(bool withClip) {
  for (const PDFElement* element : heldPath_) {
    const PDFOperator op = GetPDFOperator(element->GetOperator());
    const bool isClip = op == PDFOperator::kClip || op == PDFOperator::kClipEvenOdd;
    if (withClip || !isClip) WritePlain(*element);
  }
  if (withClip) heldPath_.RemoveAll();
}

void PDFConvertPageFilter::WriteElement(PDFElement& element) {
  const PDFAtom op = element.GetOperator();
  const PDFOperator code = GetPDFOperator(op);
  if (IsPDFPathOperator(op) || code == PDFOperator::kClip || code == PDFOperator::kClipEvenOdd) {
    heldPath_.Add(&element);
    return;
  }
  PDFPaintElement* const paint = element.AsPaintElement();
  if (!paint || !paint->IsPathPainting()) WritePath(true);  // a path that nobody paints
  if (paint && processor_.IsOptionSet("WriteElementIDs") && output_) {
    BVStream::Printf(output_.Get(), "%% ID: %d\n", paint->GetNumber());
  }
  if (const i32 side = GetColoredSide(code); side >= 0) return ColorChanged(side);
  switch (code) {
    case PDFOperator::kRenderingIntent:
      ResetConvertedColors();
      break;
    case PDFOperator::kSave:
      outputStates_.Add(outputState_);
      break;
    case PDFOperator::kRestore:
      outputState_ = outputStates_.Last();
      outputStates_.RemoveLast();
      break;
    case PDFOperator::kExtGState:
      SelectExtGState(element);
      break;
    case PDFOperator::kShading:
    case PDFOperator::kXObject:
      return WriteObject(element);
    case PDFOperator::kInlineImage:
      NoteOverprintUse(kFill);
      break;
    case PDFOperator::kBeginCompatibility:
      ++compatibilityDepth_;
      return WriteOperator(op);
    case PDFOperator::kEndCompatibility:
      if (compatibilityDepth_ > 0) --compatibilityDepth_;
      return WriteOperator(op);
    case PDFOperator::kOwnContent:
      return;
    default:
      if (paint && paint->IsPathPainting()) return WritePaintedPath(*paint);
      if (paint && paint->TestFlags(PDFElement::kHidden)) return WriteHiddenText(*paint);
      if (paint && paint->IsText()) EmitTextColors(*paint);
  }
  WritePlain(element);
}

void PDFConvertPageFilter::SelectExtGState(const PDFElement& element) {
  const PDFAtom name = element.GetOperands().Last().GetName();
  const PDFObj dictionary = GetResource("ExtGState"_pdf, name);
  if (IsMissing(dictionary)) {
    processor_.Warn("MissingResource");
  } else {
    for (const PDFAtom key : {"RI"_pdf, "op"_pdf, "OP"_pdf, "OPM"_pdf, "BM"_pdf}) {
      if (!dictionary.DictHas(key)) continue;
      ResetConvertedColors();
      break;
    }
    outputState_.ApplyExtGState(dictionary);
  }
  if (options_.handlePaintElements) SetResourceFlag("ExtGState"_pdf, name);
}

void PDFConvertPageFilter::EmitTextColors(const PDFPaintElement& element) {
  const u32 mode = state_.GetTextRenderMode();  // 3 is invisible, 4 to 7 clip as well
  const u32 paints = mode & 3;
  // Others may draw a form where text is painted in another way.
  const bool mayDiffer = drawnState_ && drawnState_.GetTextRenderMode() == mode;
  if (paints == 0 || paints == 2 || mayDiffer) {
    EmitColor(kFill, element);
    NoteOverprintUse(kFill);
  }
  if (paints == 1 || paints == 2 || mayDiffer) {
    EmitColor(kStroke, element);
    NoteOverprintUse(kStroke);
  }
}

void PDFConvertPageFilter::WritePaintedPath(const PDFPaintElement& element) {
  const PDFAtom op = element.GetOperator();
  const bool fills = element.FillsPath(), strokes = element.StrokesPath();
  if (fills && strokes && !HasSameColors(state_) && !IsTransparent(state_)) {
    return WriteFillThenStroke(element);
  }
  for (const i32 side : {kFill, kStroke}) {
    if (!(side == kFill ? fills : strokes)) continue;
    EmitColor(side, element);
    NoteOverprintUse(side);
  }
  WritePath(true);
  WriteOperator(op);
}

// Each side may need an overprint of its own, which only one operator at a time can have.
void PDFConvertPageFilter::WriteFillThenStroke(const PDFPaintElement& element) {
  const PDFOperator op = GetPDFOperator(element.GetOperator());
  const bool isEvenOdd =
      op == PDFOperator::kFillStrokeEvenOdd || op == PDFOperator::kCloseFillStrokeEvenOdd;
  const bool closes =
      op == PDFOperator::kCloseFillStroke || op == PDFOperator::kCloseFillStrokeEvenOdd;
  EmitColor(kFill, element);
  NoteOverprintUse(kFill);
  WritePath(false);
  WriteOperator(isEvenOdd ? "f*"_pdf : "f"_pdf);
  EmitColor(kStroke, element);
  NoteOverprintUse(kStroke);
  WritePath(true);
  WriteOperator(closes ? "s"_pdf : "S"_pdf);
  processor_.Warn("SeparateFillStroke");
}

// Shadings, images and forms

PDFObj PDFConvertPageFilter::ConvertObject(const PDFObj& object, const PDFPaintElement& element) {
  const PDFColorUse use{kUseVector, state_.GetRenderingIntent(),
                        state_.GetBlackPointCompensation()};
  const bool isConvertible =
      IsPDFBlendModeConvertible(state_.GetBlendMode(), processor_.GetOptions());
  if (element.IsShading()) return isConvertible ? processor_.ConvertShading(object, use) : object;
  if (object.GetType() != PDFObj::kStream) return object;

  // What paints in the colours of its surroundings needs them, converted or not.
  const bool isForm = element.IsForm();
  const bool isMask = element.IsImage() && object.DictGetBool("ImageMask"_pdf, false);
  if (isForm || isMask) EmitColor(kFill, element);
  if (isForm) EmitColor(kStroke, element);
  const PDFObj skips = GetPrivateValues(object, "SkipColorConversion"_pdf);
  const bool isSkipped = skips.GetType() == PDFObj::kBool && skips.GetBool();
  if (!isConvertible || isSkipped || element.TestFlags(PDFElement::kKeepColors) ||
      !IsInConvertBox(element)) {
    return object;
  }
  if (!isForm && !element.IsImage()) return object;
  const PDFObj own = processor_.GetObjectOfContent(object);
  if (isForm) return processor_.ProcessForm(own, state_, this);
  return processor_.ConvertImage(own, state_, GetResourceCategory("ColorSpace"_pdf, false));
}

void PDFConvertPageFilter::WriteObject(PDFElement& element) {
  const bool isShading = GetPDFOperator(element.GetOperator()) == PDFOperator::kShading;
  const PDFAtom category = isShading ? "Shading"_pdf : "XObject"_pdf;
  const PDFPaintElement* const paint = element.AsPaintElement();
  const BVArray<PDFObj>& operands = element.GetOperands();
  const PDFObj object =
      paint ? paint->GetObject() : GetResource(category, operands.Last().GetName());
  PDFObj converted = object;
  if (IsMissing(object)) {
    processor_.Warn("MissingResource");
  } else {
    if (paint) converted = ConvertObject(object, *paint);
    if (operands.Last().IsNull() || !PDFObj::Equals(converted, object)) {
      element.EditOperands().Last() =
          PDFObj(AddResource(converted, category, isShading ? "sh" : "im", true));
    }
  }
  WritePlain(element);
  if (!operands.Last().IsNull()) SetResourceFlag(category, operands.Last().GetName());
  if (isShading || (paint && paint->IsImage())) return NoteOverprintUse(kFill);
  if (IsMissing(converted)) return;
  const auto isNoted = [&](PDFAtom key) {
    const PDFObj note = GetPrivateValues(converted, key);
    return note.GetType() == PDFObj::kBool && note.GetBool();
  };
  if (isNoted("op"_pdf)) NoteOverprintUse(kFill);
  if (isNoted("OP"_pdf)) NoteOverprintUse(kStroke);
}

void PDFConvertPageFilter::WriteHiddenText(const PDFPaintElement& element) {
  constexpr u32 kInvisible = 3, kOnlyClips = 7;
  const u32 mode = state_.GetTextRenderMode();
  WritePlain(PDFElement("Tr"_pdf, mode >= kPDFClippingText ? kOnlyClips : kInvisible));
  WritePlain(element);
  WritePlain(PDFElement("Tr"_pdf, mode));
}
