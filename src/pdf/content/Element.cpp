/*
 * Works out from an element's operator, object and graphics state which sides it paints, in which
 * colour space, and what area it covers. The tests for paths, text, images and forms are the base;
 * the answers on colours, the boxes and the descriptions build on them. The area is computed on
 * the first request and kept without the clip, which is applied to a copy. Plain elements only
 * hold operator and operands and an estimate of their memory.
 */
#include "pdf/content/Element.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

constexpr char kSource[] = "PDFGraphics";

// The state gives a single value, not a set of bits, so the value for both has to be accepted for
// either side.
bool PaintsText(const PDFGraphicState& state, PDFGraphicState::TextPainting side) {
  const u32 painting = state.GetTextPainting();
  return painting == side || painting == PDFGraphicState::kFillsAndStrokesText;
}

PDFRect GetUnitSquare() {
  return PDFRect(0, 0, 1, 1);
}

// By a circle around each point, in the units of the matrix. Viewers show also what has no width.
PDFRect Grow(const PDFRect& box, const PDFMatrix& matrix, double radius) {
  constexpr double kHairline = 0.01;
  // A box that is not set must stay so; growing it would invent an area around nothing.
  if (!box.IsSet()) return box;
  // A circle under a matrix becomes an ellipse that reaches hypot(a, c) times the radius to each
  // side in x, and hypot(b, d) times in y. With a = 2, c = 0 and radius 3 that is 6. A box of no
  // width gets at least 0.005 on each side, so a vertical line is 0.01 wide.
  const double x = std::max(std::hypot(matrix.a, matrix.c) * std::abs(radius),
                            box.GetWidth() < kHairline ? kHairline / 2 : 0);
  const double y = std::max(std::hypot(matrix.b, matrix.d) * std::abs(radius),
                            box.GetHeight() < kHairline ? kHairline / 2 : 0);
  return PDFRect(box.GetLeft() - x, box.GetBottom() - y, box.GetWidth() + 2 * x,
                 box.GetHeight() + 2 * y);
}

}  // namespace

// The stack of operands has room to spare; an element keeps no more than it needs.
PDFElement::PDFElement(PDFAtom op, const BVArray<PDFObj>& operands)
    : operator_(op),
      operands_(operands.GetCapacity() == operands.GetCount()
                    ? operands
                    : BVArray<PDFObj>(operands.GetData(), operands.GetCount())) {
  // The operands come on top of the 200 bytes that each element starts with.
  u64 size = 0;
  for (const PDFObj& operand : operands_) size += operand.CalcSize();
  AddSize(size);
}

PDFElement::~PDFElement() = default;

void PDFElement::AddSize(u64 bytes) {
  // The sum is formed in 64 bits and then capped: 4294967000 plus 1000 gives 4294967295, where 32
  // bits would wrap to 704.
  size_ = static_cast<u32>(std::min<u64>(size_ + bytes, std::numeric_limits<u32>::max()));
}

PDFPaintElement* PDFElement::AsPaintElement(bool insist) {
  if (insist) BVRaise(BVError::PtrInvalid, kSource, __LINE__, "this element paints nothing");
  return nullptr;
}

BVString PDFElement::GetDescription() const {
  return PDFNameToString(operator_);
}

PDFPaintElement::~PDFPaintElement() = default;

PDFPaintElement* PDFPaintElement::AsPaintElement(bool insist) {
  return this;
}

// An image in object 12 that is used as Im1 reads "Image [12,Im1]". Inline images have no name
// operand; they leave through the base class before the last operand is read.
BVString PDFPaintElement::GetDescription() const {
  if (GetOperator() == "Tj"_pdf || GetOperator() == "TJ"_pdf) return "Text";
  BVString text;
  if (IsShading()) {
    text = BVString("Shading Type ") + object_.DictGet("ShadingType"_pdf).ToString();
  } else if (GetOperator() == "Do"_pdf) {
    text = IsImage() ? "Image" : IsForm() ? "Form" : "";
  } else {
    return PDFElement::GetDescription();
  }
  text += " [";
  text += DescribeObject();
  text += ",";
  const PDFObj& name = GetOperands().Last();
  text += name.IsNull() ? BVString("unnamed") : PDFNameToString(name.GetName());
  return text + "]";
}

BVString PDFPaintElement::DescribeObject() const {
  return object_.IsRef() ? BVString::Format("%u", object_.GetObjNum()) : BVString("direct object");
}

// Operators that fill and stroke are listed here and in StrokesPath; n is in neither.
bool PDFPaintElement::FillsPath() const {
  switch (GetPDFOperator(GetOperator())) {
    case PDFOperator::kFill:
    case PDFOperator::kFillOld:
    case PDFOperator::kFillEvenOdd:
    case PDFOperator::kFillStroke:
    case PDFOperator::kFillStrokeEvenOdd:
    case PDFOperator::kCloseFillStroke:
    case PDFOperator::kCloseFillStrokeEvenOdd:
      return true;
    default:
      return false;
  }
}

bool PDFPaintElement::StrokesPath() const {
  switch (GetPDFOperator(GetOperator())) {
    case PDFOperator::kStroke:
    case PDFOperator::kCloseStroke:
    case PDFOperator::kFillStroke:
    case PDFOperator::kFillStrokeEvenOdd:
    case PDFOperator::kCloseFillStroke:
    case PDFOperator::kCloseFillStrokeEvenOdd:
      return true;
    default:
      return false;
  }
}

bool PDFPaintElement::IsXObject(PDFAtom subtype) const {
  const PDFObj::Type type = object_.GetType();
  return GetOperator() == "Do"_pdf && (type == PDFObj::kStream || type == PDFObj::kDict) &&
         object_.DictGet("Subtype"_pdf).IsName(subtype);
}

bool PDFPaintElement::IsImage() const {
  return IsInlineImage() || IsXObject("Image"_pdf);
}

bool PDFPaintElement::IsForm() const {
  return IsXObject("Form"_pdf);
}

// For text the render mode in the state decides, so invisible text does not fill. Everything else
// goes by operator and object.
bool PDFPaintElement::Fills() const {
  if (IsText()) return PaintsText(state_, PDFGraphicState::kFillsText);
  return FillsPath() || IsShading() || IsImage() || IsForm();
}

bool PDFPaintElement::Strokes() const {
  if (IsText()) return PaintsText(state_, PDFGraphicState::kStrokesText);
  return StrokesPath() || IsForm();
}

PDFObj PDFPaintElement::GetPaintColorSpace(i32 side) const {
  if (side == PDFGraphicState::kFill) {
    // The order matters. IsImage is also true for inline images, which keep their colour space
    // under another key, and Fills is true for images and shadings, which would then get the
    // colour space of the state.
    if (IsInlineImage()) return object_.DictGet("_BV_INLINECOLORSPACE"_pdf);
    if (IsImage() || IsShading()) return object_.DictGet("ColorSpace"_pdf);
    if (Fills()) return state_.GetColorSpace(side);
  } else if (side == PDFGraphicState::kStroke && Strokes()) {
    return state_.GetColorSpace(side);
  }
  return PDFObj();
}

PDFRect PDFPaintElement::ComputeBBox() const {
  const PDFMatrix ctm = state_ ? state_.GetCTM() : PDFMatrix();
  if (IsPathPainting()) {
    // A stroke reaches half its width to each side of the path: width 4 under a scale of 2 adds 2
    // * 2 = 4 all round.
    return Grow(path_->GetBBox(ctm), ctm, state_ && StrokesPath() ? state_.GetLineWidth() / 2 : 0);
  }
  // Images fill the unit square, which the matrix brings to the page: 200 0 0 100 50 50 gives a
  // box of 200 by 100 at (50, 50).
  if (IsImage()) return Grow(PDFPath(GetUnitSquare()).GetBBox(ctm), ctm, 0);
  if (!IsShading() && !IsForm()) return PDFRect();
  const PDFRect box(object_.DictGet("BBox"_pdf));
  if (!box.IsSet()) return PDFRect();
  // A form's box is in its own units, so its matrix applies before that of the page; a shading has
  // only the latter. Going through a path takes in all corners when the matrix rotates.
  const PDFMatrix own = IsForm() ? ReadPDFMatrix(object_.DictGet("Matrix"_pdf)) : PDFMatrix();
  return PDFPath(box).GetBBox(own * ctm);
}

PDFRect PDFPaintElement::GetBBox(bool withClip) const {
  if (!box_.IsSet()) box_ = ComputeBBox();
  if (!withClip || !state_) return box_;
  const PDFRect clip = state_.GetClippingPath().GetBBox();
  // What is painted is not known, as for text, but it cannot reach beyond the clip.
  if (!box_.IsSet()) return clip;
  // The copy keeps the stored box unclipped for calls that ask without the clip.
  PDFRect box = box_;
  box.Intersect(clip);
  return box;
}
