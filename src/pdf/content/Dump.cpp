// Page content as text for people, who compare it between runs: the forms here stay as they are.
#include <algorithm>

#include "base/io/Filter.h"
#include "math/linear/Matrix.h"
#include "pdf/content/ElementList.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/object/Doc.h"

namespace {

// Texts that clip hold elements with clips of their own, and each level multiplies the text.
constexpr i32 kMaxClipNesting = 2, kMaxClipSteps = 100;
// Counts the clip dumps that are under way on this thread. They nest because a clip dumps its text
// elements, those dump their graphics states, and a state dumps its clip again. At 0 and 1 the
// steps are written out, at 2 just their number.
thread_local i32 clipNesting = 0;

// Raises the nesting for the lifetime of the object, so that it drops again on each way out of the
// dump, an exception included.
struct ClipLevel {
  ClipLevel() { ++clipNesting; }
  ~ClipLevel() { --clipNesting; }
};

void PutValue(BVStream& out, double value) {
  out.PutDouble(value);
}
void PutValue(BVStream& out, u32 value) {
  out.PutInt(static_cast<i32>(value));
}
void PutValue(BVStream& out, PDFAtom name) {
  out.PutString(PDFNameToString(name));
}
void PutValue(BVStream& out, bool value) {
  out.PutText(value ? "true" : "false");
}

// The type of the value picks the PutValue overload and with it the written form. Equality is
// exact, also for doubles, and an equal value leaves no line at all.
template <class T>
void PutChanged(BVStream& out, const char* label, const T& value, const T& reference) {
  if (value == reference) return;
  out.PutText(label);
  PutValue(out, value);
  out.PutText("\n");
}

using Side = PDFGraphicStateData::Side;

// The names decide whether there is a line. The description follows only when the colour space is
// more than a name: DeviceRGB set by name gives "cs:   DeviceRGB" and nothing behind it.
void PutColorSpace(BVStream& out, const char* label, const Side& side, const Side& reference) {
  if (side.colorSpaceName == reference.colorSpaceName) return;
  out.PutText(label).PutString(PDFNameToString(side.colorSpaceName));
  if (side.colorSpace.GetType() != PDFObj::kName) {
    out.PutText(" - ").PutString(DescribePDFColorSpace(side.colorSpace));
  }
  out.PutText("\n");
}

void PutColor(BVStream& out, const char* label, const Side& side, const Side& reference) {
  const BVArray<PDFObj>&color = side.color, &other = reference.color;
  // The counts must be compared first: this form of std::equal takes no end for the second array
  // and would read past a shorter one.
  if (color.GetCount() == other.GetCount() &&
      std::equal(color.begin(), color.end(), other.begin(), PDFObj::Equals)) {
    return;
  }
  out.PutText(label).PutText("[");
  for (i32 i = 0; i < color.GetCount(); ++i) {
    if (i > 0) out.PutText(", ");
    const PDFObj::Type type = color[i].GetType();
    // Numbers get two decimals, so 1 0 0.5 becomes [1.00, 0.00, 0.50]. A name can stand among
    // them; a value of another type leaves its place between the commas empty.
    if (type == PDFObj::kInt || type == PDFObj::kReal) {
      BVStream::Printf(&out, "%.2f", color[i].GetReal());
    } else if (type == PDFObj::kName) {
      PutValue(out, color[i].GetName());
    }
  }
  out.PutText("]\n");
}

void PutDash(BVStream& out, const PDFGraphicStateData& state,
             const PDFGraphicStateData& reference) {
  const BVArray<double>&lengths = state.dashArray, &others = reference.dashArray;
  // With both ends given, std::equal also finds arrays of different length unequal, so no count is
  // compared here.
  if (state.dashPhase == reference.dashPhase &&
      std::equal(lengths.begin(), lengths.end(), others.begin(), others.end())) {
    return;
  }
  out.PutText("[");
  for (i32 i = 0; i < lengths.GetCount(); ++i) out.PutText(i ? " " : "").PutDouble(lengths[i]);
  out.PutText("] ").PutDouble(state.dashPhase).PutText("\n");
}

// Writes a value as it would stand in a PDF, a string with its parentheses for example. The empty
// document serves only as the writer.
BVString GetSyntax(const PDFObj& value) {
  PDFDoc writer;
  return writer.ObjectToString(value);
}

}  // namespace

// Writes only what differs from the reference, or from a newly made state when that is null. The
// flags choose the groups; transformation, overprint mode, rendering intent and clip are compared
// whatever the flags say.
void PDFGraphicState::Dump(BVStream* stream, bool fill, bool stroke, bool showFillOverprint,
                           bool text, const PDFGraphicState* reference) const {
  if (!stream) return;
  BVStream& out = *stream;
  if (!data_) {
    out.PutText("empty gs\n");
    return;
  }
  // Must live as long as the function, since `other` may refer to data inside it.
  const PDFGraphicState initial;
  const Data &own = Get(), &other = (reference ? reference : &initial)->Get();
  const Data::Side &fillSide = own.sides[kFill], &strokeSide = own.sides[kStroke];
  const Data::Side &otherFill = other.sides[kFill], &otherStroke = other.sides[kStroke];
  if (fill) PutColorSpace(out, "cs:   ", fillSide, otherFill);
  if (stroke) PutColorSpace(out, "CS:   ", strokeSide, otherStroke);
  if (fill) PutColor(out, "sc:   ", fillSide, otherFill);
  if (stroke) PutColor(out, "SC:   ", strokeSide, otherStroke);
  if (!(own.ctm == other.ctm)) {
    out.PutText("cm:   ").PutString(own.ctm.ToMatrix().WriteText()).PutText("\n");
  }
  if (fill || showFillOverprint) {
    PutChanged(out, "op:   ", fillSide.overprint, otherFill.overprint);
  }
  if (stroke) PutChanged(out, "OP:   ", strokeSide.overprint, otherStroke.overprint);
  PutChanged(out, "OPM:  ", own.overprintMode, other.overprintMode);
  PutChanged(out, "RI:   ", own.renderingIntent, other.renderingIntent);
  if (stroke) {
    PutChanged(out, "line width:   ", own.lineWidth, other.lineWidth);
    PutChanged(out, "line cap:   ", own.lineCap, other.lineCap);
    PutChanged(out, "line join:   ", own.lineJoin, other.lineJoin);
    PutChanged(out, "miter limit:   ", own.miterLimit, other.miterLimit);
    PutDash(out, own, other);
    // Naming u32 selects the numeric form, whatever type the field has.
    PutChanged<u32>(out, "stroke adjustment:   ", own.strokeAdjustment, other.strokeAdjustment);
  }
  if (text) {
    PutChanged(out, "text render mode:   ", own.textRenderMode, other.textRenderMode);
    PutChanged(out, "char space:   ", own.charSpacing, other.charSpacing);
    PutChanged(out, "word space:   ", own.wordSpacing, other.wordSpacing);
    PutChanged(out, "text scale:   ", own.horizontalScaling, other.horizontalScaling);
    PutChanged(out, "text leading:   ", own.leading, other.leading);
    PutChanged(out, "font:   ", own.font, other.font);
    PutChanged(out, "font size:   ", own.fontSize, other.fontSize);
    PutChanged(out, "text rise:   ", own.textRise, other.textRise);
  }
  // A state without a clip still gets this line when the reference has one; it then says that the
  // path is empty.
  if (!PDFClippingPath::IsEqual(own.clippingPath, other.clippingPath)) {
    out.PutText("CLIP: ");
    own.clippingPath.Dump(stream);
  }
  // This one is not compared: it is written whenever it is set, even if the reference holds the
  // same, and no line break is added here.
  if (!own.extGState.IsNull()) PDFDoc().WriteObject(stream, own.extGState, true, 0, 0);
}

// Both passes take each paint element, whether or not it leaves colour, so the count matches the
// lines that follow. The number before each is its index in the whole list: with q in place 0, the
// first painting element can be 1. An empty place raises the error before anything is written.
void PDFElementList::Dump(BVStream* stream) const {
  if (!stream) return;
  i32 painting = 0;
  for (i32 i = 0; i < GetCount(); ++i) painting += IsPaintingAt(i, false);
  stream->PutText("Number of Elements: ").PutInt(GetCount());
  stream->PutText("\nNumber of paint elements: ").PutInt(painting);
  stream->PutText("\nPaint element list:\n");
  for (i32 i = 0; i < GetCount(); ++i) {
    const PDFPaintElement* const element = GetElement(i)->AsPaintElement();
    if (!element) continue;
    stream->PutInt(i).PutText(": \t");
    element->Dump(stream);
  }
}

// First a line on what is painted, by operator, then the state as far as it matters for that. The
// branches set which sides the state shows; an operator that matches none shows neither side.
void PDFPaintElement::Dump(BVStream* stream) const {
  if (!stream) return;
  BVStream& out = *stream;
  bool fill = false, stroke = false, showFillOverprint = false;
  const PDFAtom op = GetOperator();
  if (op == "Do"_pdf) {
    fill = showFillOverprint = true;
    stroke = !IsImage();
    if (IsImage()) {
      out.PutText("Image[").PutString(DescribeObject()).PutText("] ");
      out.PutInt(object_.DictGetInt("Width"_pdf, 0)).PutText("x");
      out.PutInt(object_.DictGetInt("Height"_pdf, 0)).PutText(", ");
      out.PutString(DescribePDFColorSpace(object_.DictGet("ColorSpace"_pdf)));
    } else {
      out.PutString(object_.DictGet("Subtype"_pdf).ToString());
      out.PutText("[").PutString(DescribeObject()).PutText("] ");
    }
    out.PutText("\n");
  } else if (op == "sh"_pdf) {
    fill = true;
    out.PutText("Shading[").PutString(DescribeObject()).PutText("] Type ");
    out.PutString(object_.DictGet("ShadingType"_pdf).ToString()).PutText(", ");
    out.PutString(DescribePDFColorSpace(object_.DictGet("ColorSpace"_pdf))).PutText("\n");
  } else if (IsPathPainting()) {
    // An operator that does neither shows both sides. f gives fill only, S stroke only, B both; n
    // neither strokes nor fills, so both conditions hold through their first half.
    fill = !StrokesPath() || FillsPath();
    stroke = !FillsPath() || StrokesPath();
    out.PutText("Paint operator: ").PutText(op.CStr()).PutText("\n");
    if (path_) {
      out.PutText("Path: ");
      path_->Dump(stream);
    }
  } else if (IsText()) {
    fill = Fills();
    stroke = Strokes();
    out.PutText("Text operator: ");
    // The string is the last operand, also for the operator that has two spacings before it. The
    // array of TJ is no string and is left out, so only the operator appears.
    const PDFObj& shown = GetOperands().Last();
    if (shown.GetType() == PDFObj::kString) out.PutString(GetSyntax(shown)).PutText(" ");
    out.PutText(op.CStr()).PutText("\n");
  }
  state_.Dump(stream, fill, stroke, showFillOverprint, true);
}

void PDFClippingPath::Dump(BVStream* stream) const {
  if (!stream) return;
  if (IsEmpty()) {
    stream->PutText("empty cliping path\n");
    return;
  }
  // The last condition also protects the code below: a step that is not held has neither path nor
  // text, so the else branch would follow a null pointer, and there is no chain behind it to walk.
  if (clipNesting >= kMaxClipNesting || GetCount() > kMaxClipSteps || !GetLast()->IsHeld()) {
    stream->PutInt(GetCount()).PutText(" steps\n");
    return;
  }
  const ClipLevel level;
  // The chain runs from the newest step to the oldest. Filling the array from its end turns that
  // round, so with three steps the last one lands in place 2 and the output follows the order in
  // which they clipped.
  BVArray<const PDFClipEntry*> steps(GetCount());
  const PDFClipEntry* step = GetLast();
  for (i32 i = GetCount(); i > 0; step = step->GetPrevious()) steps[--i] = step;
  // Only the content of a step goes through the indented stream; its label goes straight to the
  // outer one, which gives "W* ", a tab and then the path.
  BVPrefixStream indented(stream, false, "\t");
  for (const PDFClipEntry* entry : steps) {
    if (entry->GetPath()) {
      stream->PutText(entry->IsEvenOdd() ? "W* " : "W ");
      entry->GetPath()->Dump(&indented);
    } else {
      stream->PutText("Text clipping");
      entry->GetText()->Dump(&indented);
    }
  }
}

// Segments of one subpath share a line, and an empty line stands before the next subpath and after
// the last. An empty path gets its own words, as the loop then writes nothing.
void PDFPath::Dump(BVStream* stream) const {
  if (!stream) return;
  if (IsEmpty()) stream->PutText("empty path\n");
  for (i32 i = 0; i < segments_.GetCount(); ++i) {
    const PDFPathSegment& segment = segments_[i];
    if (i > 0) stream->PutText(BeginsSubPath(i) ? "\n\n" : " ");
    // The kind is a single character; the array makes it a terminated string with a space, such as
    // "r " for a rectangle.
    const char kind[] = {segment.kind, ' ', 0};
    stream->PutText(kind).PutString(BVVector(segment.GetCount(), 0, segment.values).ToText());
  }
  if (!IsEmpty()) stream->PutText("\n\n");
}
