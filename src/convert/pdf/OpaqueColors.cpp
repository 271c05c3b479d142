/*
 * Rewrites the contents of a page so that only opaque paint in the wanted colours stays, while
 * other paint that hides what is below turns white and the rest goes. LeaveOpaqueColors runs a
 * Remover over the contents; it follows the graphics state, judges each object by GetPart and
 * writes what is left of it to a new stream. Each form that has not yet been met under the same
 * conditions gets a Remover of its own, and the one of the page keeps the replacements that they
 * share. While writing, they gather a box around what kept its colour. It is stored in the page
 * itself, where GetPDFOpaqueBox finds it later.
 */
#include "convert/pdf/OpaqueColors.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "color/space/ColorTypes.h"
#include "convert/pdf/Elements.h"
#include "pdf/content/PaintScan.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageContents.h"
#include "pdf/object/Doc.h"
#include "pdf/object/StreamFilters.h"
#include "pdf/object/Vectors.h"
#include "pdf/shading/FunctionTrafo.h"

namespace {

constexpr i32 kMaxFormDepth = 30;
constexpr char kOpaqueBox[] = "OpaqueBox";  // an entry of pages in documents that nobody keeps
constexpr i32 kFill = PDFGraphicState::kFill, kStroke = PDFGraphicState::kStroke;

// What is damaged ends there.
const auto kIgnoreDamage = [](const BVString&, const PDFObj&) {};

// A missing space and one with named inks have no type here, so they fail every test for a wanted
// colour.
bool IsOfType(const PDFObj& space, u32 type) {
  const PDFObj base = GetPDFBaseColorSpace(space);
  return !base.IsNull() && !HasPDFNamedInks(base) && GetPDFColorSpaceType(base) == type;
}

// Its number does not tell how much black it takes.
bool IsMeasuredGray(const PDFObj& space) {
  return IsOfType(space, kColorGray) &&
         GetPDFColorSpaceFamily(GetPDFBaseColorSpace(space)) != "DeviceGray"_pdf;
}

// Only an alpha of exactly 1 will do, with no soft mask in force: the entry is missing or says
// None.
bool IsOpaque(const PDFGraphicState& state, i32 side) {
  const PDFObj& mask = state.GetExtGStateEntry("SMask"_pdf);
  return state.GetAlpha(side == kStroke) == 1 && (mask.IsNull() || mask.IsName("None"_pdf));
}

// Compatible is an old name for Normal in PDF.
bool IsNormal(const PDFGraphicState& state) {
  const PDFAtom mode = state.GetBlendMode();
  return mode == "Normal"_pdf || mode == "Compatible"_pdf;
}

// Rounding may add a point to what an object covers, and a pointed corner far more to its outline.
PDFRect FindCoveredBox(const PDFPaintElement& element) {
  // A box that is not set goes back as it is, since a margin would make it look known. NoteColors
  // relies on that.
  const PDFRect box = element.GetBBox(true);
  if (!box.IsSet()) return box;
  double margin = 1;
  if (element.StrokesPath()) {
    const PDFGraphicState& state = element.GetGraphicState();
    const PDFMatrix& matrix = state.GetCTM();
    const double scale = std::max(std::hypot(matrix.a, matrix.c), std::hypot(matrix.b, matrix.d));
    // A mitred corner reaches at most half the line width times the miter limit from its point.
    // Square caps reach 1.41 half widths even with a limit of 1, hence the minimum of 2. The scale
    // is the farthest that a unit step moves anything along x or y. A width of 4, a limit of 10
    // and a scale of 2 give 1 + 2 * 10 * 2 = 41.
    margin += std::abs(state.GetLineWidth() / 2) * std::max(state.GetMiterLimit(), 2.) * scale;
  }
  return PDFRect(box.GetLeft() - margin, box.GetBottom() - margin, box.GetWidth() + 2 * margin,
                 box.GetHeight() + 2 * margin);
}

// The operator that paints these sides alone.
PDFAtom LeaveSides(PDFAtom op, bool fills, bool strokes) {
  // Looks up the operator and takes the column of the side that stays. With the stroke alone, b*
  // becomes s, which still closes the path; with the fill alone it becomes f*, as filling closes
  // open parts anyway. An f whose fill goes becomes n even if strokes is true, because it never
  // had a stroke.
  static constexpr PDFAtom kNone = "n"_pdf;
  static constexpr struct {
    PDFAtom both, fill, stroke;
  } kOperators[] = {
      {"B"_pdf, "f"_pdf, "S"_pdf},   {"B*"_pdf, "f*"_pdf, "S"_pdf}, {"b"_pdf, "f"_pdf, "s"_pdf},
      {"b*"_pdf, "f*"_pdf, "s"_pdf}, {"f"_pdf, "f"_pdf, kNone},     {"F"_pdf, "f"_pdf, kNone},
      {"f*"_pdf, "f*"_pdf, kNone},   {"S"_pdf, kNone, "S"_pdf},     {"s"_pdf, kNone, "s"_pdf}};
  for (const auto& row : kOperators) {
    // If both sides stay, no row applies and the operator comes back unchanged, as does one that
    // is not in the table, such as n.
    if (row.both == op && !(fills && strokes))
      return fills ? row.fill : strokes ? row.stroke : kNone;
  }
  return op;
}

// Samples the function at 17 even steps over the domain, which is 0 to 1 if not given, and wants
// red, green and blue closer together than 1/512, just under half a step of 8 bits. Only axial and
// radial shadings qualify, whose functions take a single number. One that cannot be read counts as
// coloured.
bool IsNeutralShading(const PDFObj& shading) {
  constexpr i32 kSteps = 16, kCount = 3;
  constexpr double kRounding = 1. / 512;
  const PDFObj type = shading.DictGet("ShadingType"_pdf), domain = shading.DictGet("Domain"_pdf);
  if (!IsOfType(shading.DictGet("ColorSpace"_pdf), kColorRGB)) return false;
  if (!type.IsIntValue(2) && !type.IsIntValue(3)) return false;
  bool isNeutral = true;
  const bool isRead = TryPDFEntry([&] {
    const PDFShadingFunctions functions(shading.DictGet("Function"_pdf), kCount);
    const double first = domain.IsNull() ? 0 : domain.ArrayAt(0).GetReal(),
                 last = domain.IsNull() ? 1 : domain.ArrayAt(1).GetReal();
    for (i32 i = 0; i <= kSteps && isNeutral; ++i) {
      const BVVector color = functions.Apply(BVVector::Of(first + (last - first) * i / kSteps));
      isNeutral = color.GetDim() == kCount && color.GetMax() - color.GetMin() < kRounding;
    }
  });
  return isRead && isNeutral;
}

// Inks that overprint spare those of their own group alone, which thus only loses its space.
void LeaveGroup(const PDFObj& content, OpaqueColors colors) {
  const PDFObj group = content.DictGet("Group"_pdf);
  // With any other choice SelectState drops overprint, so nothing depends on the group and it can
  // go as a whole.
  if (colors != OpaqueColors::kAny || group.GetType() != PDFObj::kDict) {
    return content.DictRemove("Group"_pdf);
  }
  const PDFObj own = group.Resolve().Clone();  // others may share it
  own.DictRemove("CS"_pdf);
  content.DictSet("Group"_pdf, own);
}

// One scan of one content, of the page or of a form, that writes while it reads. Pending clip,
// boxes and resource names belong to each content alone. The maps of replacements and the neutral
// shadings are used through GetPage() only, so those of nested scans stay empty.
class Remover : public PDFPaintScan {
 public:
  // kRGBAndMeasured is split into kRGB and a flag, so colors_ never holds it and GetPart needs no
  // case for it. A nested scan is handed kRGB and must take the flag from its parent.
  // takesMeasured_ has to stay declared before colors_, which reads it.
  Remover(const PDFObj& content, const PDFGraphicState& state, OpaqueColors colors,
          bool keepsGroups, Remover* parent = nullptr)
      : PDFPaintScan(content, state, parent),
        takesMeasured_(parent ? parent->takesMeasured_ : colors == OpaqueColors::kRGBAndMeasured),
        colors_(takesMeasured_ ? OpaqueColors::kRGB : colors),
        keepsGroups_(keepsGroups),
        drawnBy_(parent),
        depth_(parent ? parent->depth_ + 1 : 0) {}

  // Whether anything is left in its colour, and a box around that. It is not set where nobody
  // knows.
  bool HasColors() const { return hasColors_; }
  // One object with an unknown place makes the whole box unknown, however many others are known.
  PDFRect GetBox() const { return isBoxKnown_ ? box_ : PDFRect(); }

 protected:
  // A form starts with the state of the place that draws it, as its contents may paint in the
  // colour set there. Only the page starts with the defaults.
  void Begin() override {
    state_ = initialState_;
    if (!drawnBy_) state_.SetDefaults();
  }

  void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) override {
    // A painting operator ends the current path, so it is copied before HandleOperator sees the
    // operator.
    const BVPtr<PDFPath> path = IsPDFPaintOperator(op) ? path_.CopyTight() : nullptr;
    // This has to come before PaintPath and ShowText: their NoteColors needs the elementBox_ that
    // OnPaint sets.
    HandleOperator(op, operands, true);
    if (path) return PaintPath(op, *path);
    // Path operators are held back, because PaintPath may write the path once, twice or not at
    // all.
    if (IsPDFPathOperator(op)) return;
    if (IsPDFTextShowOperator(op)) return ShowText(op, operands);
    switch (GetPDFOperator(op)) {
      case PDFOperator::kXObject:  // ElementAdded has written what is left of these
      case PDFOperator::kShading:
      case PDFOperator::kInlineImage:
        return;
      case PDFOperator::kClip:
      case PDFOperator::kClipEvenOdd:
        // Written only with the next painting operator, since W must stand between a path and the
        // operator that ends it.
        clip_ = op;
        return;
      case PDFOperator::kExtGState:
        return SelectState(operands);
      default:
        // Colours, matrices, q, Q and the like are copied, so that what stays finds the same state
        // as before.
        Write(op, operands);
    }
  }

  void OnPaint(const PDFPaintElement& element) override {
    elementBox_ = FindCoveredBox(element);
    if (element.IsForm()) {
      // A form is drawn with the fill alpha, so one that is not opaque goes with all that is in
      // it.
      if (IsOpaque(state_, kFill)) DrawForm(element.GetObject());
    } else if (element.IsShading()) {
      const Part part = GetShadingPart(kFill, element.GetObject());
      if (part == kItself) {
        NoteColors();
        Write("sh"_pdf, element.GetOperands());
      }
      if (part == kWhite) FillClip();
    } else if (element.IsImage()) {
      DrawImage(element);
    }
  }

 private:
  using FormKey = std::tuple<u64, i32, i32, bool>;
  enum Part : i32 { kNothing, kWhite, kItself };  // what is left of an object

  Remover& GetPage() { return drawnBy_ ? drawnBy_->GetPage() : *this; }
  bool LeavesGray() const {
    return colors_ == OpaqueColors::kGray || colors_ == OpaqueColors::kGrayAndNeutral;
  }

  // Decides in this order: what is not opaque goes; what has a wanted colour stays, even if it is
  // blended; of the rest, what hides things below turns white. With kRGB, a cyan fill becomes
  // white, but under Multiply or with overprint it goes, because red below it would still show.
  Part GetPart(i32 side, const PDFObj& space, bool isBlack = false) const {
    if (!IsOpaque(state_, side)) return kNothing;
    if (colors_ == OpaqueColors::kAny) return kItself;
    // Gray with a profile counts only with this flag. For kGray and kGrayAndNeutral it is not
    // wanted, unless the caller found it to be black.
    const bool isMeasured = takesMeasured_ && (IsMeasuredGray(space) || IsOfType(space, kColorLab));
    const bool isWanted = colors_ == OpaqueColors::kRGB ? IsOfType(space, kColorRGB)
                          : colors_ == OpaqueColors::kLab
                              ? IsOfType(space, kColorLab)
                              : IsOfType(space, kColorGray) && !IsMeasuredGray(space);
    if (isBlack || isMeasured || isWanted) return kItself;
    return IsNormal(state_) && !state_.GetOverprint(side) ? kWhite : kNothing;
  }

  Part GetShadingPart(i32 side, const PDFObj& shading) {
    const bool isNeutral =
        colors_ == OpaqueColors::kGrayAndNeutral && GetPage().neutralShadings_.Contains(shading);
    return GetPart(side, shading.DictGet("ColorSpace"_pdf), isNeutral);
  }

  // Of paths and text.
  Part GetPart(i32 side) {
    // A pattern leaves its name as the last value, while plain colours have numbers only.
    const BVArray<PDFObj>& color = state_.GetColorValues(side);
    if (color.IsEmpty() || color.Last().GetType() != PDFObj::kName) {
      const PDFObj& space = state_.GetColorSpace(side);
      const bool isNeutral =
          colors_ == OpaqueColors::kGrayAndNeutral && IsPDFNeutralRGB(space, color);
      // Zero in a measured gray is black whatever the profile says, so it may stay as gray; 0.5
      // may not. In an Indexed space the number is a place in the palette, so 0 tells nothing.
      const bool isBlack = LeavesGray() && color.GetCount() == 1 && color[0].IsNumber() &&
                           color[0].GetReal() <= 0 &&
                           GetPDFColorSpaceFamily(space) != "Indexed"_pdf && IsMeasuredGray(space);
      return GetPart(side, space, isNeutral || isBlack);
    }
    // Shading patterns are dictionaries and tiling patterns are streams. The latter are judged
    // with no space at all, so they stay themselves only with kAny and otherwise turn white or go.
    const PDFObj pattern = GetResource("Pattern"_pdf, color.Last().GetName());
    return pattern.GetType() != PDFObj::kDict
               ? GetPart(side, PDFObj())
               : GetShadingPart(side, pattern.DictGet("Shading"_pdf));
  }

  // Of the element that was painted last.
  void NoteColors() {
    hasColors_ = true;
    if (!elementBox_.IsSet()) isBoxKnown_ = false;
    box_.Union(elementBox_);
  }

  void Write(PDFAtom op, const BVArray<PDFObj>& operands) {
    WriteOperands(operands);
    WriteOperator(op);
  }

  void WritePath(const PDFPath& path) {
    for (const PDFPathSegment& segment : path.GetSegments()) {
      const BVPtr<PDFElement> element = segment.ToElement();
      Write(element->GetOperator(), element->GetOperands());
    }
  }

  // First what it paints, and then what it clips.
  void PaintPath(PDFAtom op, const PDFPath& path) {
    // Take B with a red fill and a black stroke for kRGB: the fill stays, the stroke becomes
    // white, and B is written after "1 G". Were the stroke to overprint, f would be written
    // instead.
    const Part fill = GetPart(kFill), stroke = GetPart(kStroke);
    const PDFAtom painting = LeaveSides(op, fill != kNothing, stroke != kNothing);
    // Asks for the sides that keep their colour, white aside. LeaveSides is needed again because
    // the stroke colour may be a wanted one while the operator only fills.
    if (LeaveSides(op, fill == kItself, stroke == kItself) != "n"_pdf) NoteColors();
    if (painting != "n"_pdf) {
      // The white must not last beyond this path, as later objects rely on the colours copied from
      // the page.
      WriteOperator("q"_pdf);
      if (fill == kWhite) Write("g"_pdf, {PDFObj(1)});
      if (stroke == kWhite) Write("G"_pdf, {PDFObj(1)});
      WritePath(path);
      WriteOperator(painting);
      WriteOperator("Q"_pdf);
    }
    // Painting has ended the path, so the clip needs it once more. This comes after Q, which would
    // undo the clip. The exchange empties clip_, or the next path would clip too.
    if (!clip_) return;
    WritePath(path);
    WriteOperator(std::exchange(clip_, PDFAtom()));
    WriteOperator("n"_pdf);
  }

  // Text that goes leaves its room. Glyphs that are drawings may have any colours.
  void ShowText(PDFAtom op, const BVArray<PDFObj>& operands) {
    constexpr i32 kInvisible = 3, kOnlyClips = 7;
    // Modes 4 to 7 are 0 to 3 with clipping added. Mode 5 gives 1, a stroke, so only the stroke
    // colour matters; if the text goes, it is shown in mode 7 and still clips.
    const u32 mode = state_.GetTextRenderMode(), painting = mode % kPDFClippingText;
    const bool stays =
        (colors_ == OpaqueColors::kAny || !IsFontOfDrawings(state_.GetFontObject())) &&
        (painting == 1 || GetPart(kFill) == kItself) &&
        (painting == 0 || GetPart(kStroke) == kItself);
    // Unlike paths, text never turns white: a side that would be white makes it go as well.
    if (stays) NoteColors();
    if (!stays) Write("Tr"_pdf, {PDFObj(mode < kPDFClippingText ? kInvisible : kOnlyClips)});
    Write(op, operands);
    // Sets back the mode of the page, as later text may not set one of its own.
    if (!stays) Write("Tr"_pdf, {PDFObj(mode)});
  }

  // Puts the object into the resources of this content under a new name when it is first used, and
  // draws it by that name from then on. Names are kept per content because each looks them up in
  // its own resources.
  void Draw(const PDFObj& object, PDFAtom category, PDFAtom op) {
    PDFAtom& name = names_[object.GetSameHash()];
    if (!name) {
      const PDFObj objects = GetResourceCategory(category, true);
      name = NewResourceName(objects, "P");
      objects.DictSet(name, object);
    }
    Write(op, {PDFObj(name)});
  }

  void SelectState(const BVArray<PDFObj>& operands) {
    // An operator without a usable name or state is dropped and not copied.
    if (operands.IsEmpty() || operands.Last().GetType() != PDFObj::kName) return;
    const PDFObj state = GetResource("ExtGState"_pdf, operands.Last().GetName());
    if (state.GetType() != PDFObj::kDict) return;
    PDFObj& plain = GetPage().states_[state.GetSameHash()];
    if (plain.IsNull()) {
      plain = state.Resolve().Clone();
      // GetPart has to judge by the blend mode and soft mask of the page, so only the written
      // state loses them. What stays is thus painted plainly: red under Multiply comes out as red.
      // An alpha may remain, as objects that it makes transparent are not written.
      for (const char* key : {"BM", "SMask", "TR", "TR2"}) {
        plain.DictRemove(doc_->InternName(key));
      }
      for (const char* key : {"OP", "op"}) {
        if (colors_ != OpaqueColors::kAny) plain.DictRemove(doc_->InternName(key));
      }
    }
    Draw(plain, "ExtGState"_pdf, "gs"_pdf);
  }

  void DrawForm(const PDFObj& form) {
    // Contents nested this deep draw no further forms, which bounds the recursion.
    if (depth_ == kMaxFormDepth) return;
    // The same form may end up different, as it can paint in the colour of whoever draws it: drawn
    // in red it stays, in cyan it turns white. So the key holds what becomes of both sides and
    // whether blending is normal. The references stay valid while nested scans add forms, as a
    // std::map does not move its entries.
    auto& [drawn, hasColors] = GetPage().forms_[FormKey(form.GetSameHash(), GetPart(kFill),
                                                        GetPart(kStroke), IsNormal(state_))];
    if (drawn.IsNull()) {
      drawn = doc_->Duplicate(form);
      const BVPtr<BVBuffer> content = BVNew<BVBuffer>();
      // New resources go into the copy, while the stream is read from the form itself.
      Remover remover(drawn, state_, colors_, keepsGroups_, this);
      // If this breaks off, what was written up to then becomes the form.
      TryPDFEntry(
          [&] { remover.Run(OpenPDFContentStream(form, kIgnoreDamage).Get(), content.Get()); });
      hasColors = remover.HasColors();
      drawn.SetStreamData(content, false);
      if (!keepsGroups_) LeaveGroup(drawn, colors_);
    }
    // The box of the whole form is added, not that of what is coloured within it. A form without
    // colours is still drawn, for its white.
    if (hasColors) NoteColors();
    Draw(drawn, "XObject"_pdf, "Do"_pdf);
  }

  // All that the clipping path leaves.
  void FillClip() {
    // A shading from white to white that extends both ways covers the whole clip, so nobody has to
    // know how large that is.
    PDFObj& white = GetPage().white_;
    if (white.IsNull()) {
      white = doc_->ParseString(
          "<</ShadingType 2/ColorSpace/DeviceGray/Coords[0 0 1 0]/Extend[true true]"
          "/Function<</FunctionType 2/Domain[0 1]/N 1/C0[1]/C1[1]>>>>");
    }
    Draw(white, "Shading"_pdf, "sh"_pdf);
  }

  void DrawImage(const PDFPaintElement& element) {
    const bool isStencil = IsImageMask(element);
    // A stencil is painted in the current fill colour, other images in their own space.
    const Part part =
        isStencil ? GetPart(kFill) : GetPart(kFill, element.GetPaintColorSpace(kFill));
    if (part == kNothing) return;
    if (part == kItself) NoteColors();
    // A stencil only needs another fill colour to be white; an image needs other samples.
    if (part == kWhite && !isStencil) return DrawWhite(element.GetObject());
    WriteOperator("q"_pdf);
    if (part == kWhite) Write("g"_pdf, {PDFObj(1)});
    element.IsInlineImage() ? WriteInlineImage(element) : Write("Do"_pdf, element.GetOperands());
    WriteOperator("Q"_pdf);
  }

  // One pixel under the mask of the image.
  void DrawWhite(const PDFObj& image) {
    // The soft mask comes before Mask, as in PDF. A Mask that is an array names colours of the
    // samples, which one white pixel does not have, so it is left out and white covers the whole
    // image. A mask with a Matte is left out, too.
    PDFAtom key = "SMask"_pdf;
    if (image.DictGet(key).GetType() != PDFObj::kStream) key = "Mask"_pdf;
    PDFObj mask = image.DictGet(key);
    if (mask.GetType() != PDFObj::kStream || !mask.DictGet("Matte"_pdf).IsNull()) mask = PDFObj();
    // Images with the same mask share one pixel, as do all those without. Its size does not
    // matter: an image fills the unit square, which the matrix stretches.
    PDFObj& white = GetPage().images_[mask.GetSameHash()];
    if (white.IsNull()) {
      const u8 sample = 255;
      white = NewPDFStreamObject(doc_, &sample, 1, false);
      white.DictSet("Subtype"_pdf, "Image"_pdf);
      white.DictSet("Width"_pdf, 1);
      white.DictSet("Height"_pdf, 1);
      white.DictSet("BitsPerComponent"_pdf, 8);
      white.DictSet("ColorSpace"_pdf, "DeviceGray"_pdf);
      white.DictSet(key, mask);
    }
    Draw(white, "XObject"_pdf, "Do"_pdf);
  }

  const bool takesMeasured_;  // and RGB
  const OpaqueColors colors_;
  const bool keepsGroups_;
  Remover* const drawnBy_;
  const i32 depth_;
  PDFAtom clip_;  // "W" or "W*", until the path ends
  // The box of the last painted element, and one around those that kept a colour.
  PDFRect elementBox_, box_;
  bool hasColors_ = false, isBoxKnown_ = true;
  std::map<u64, PDFAtom> names_;  // of the resources that this content got
  // What is drawn in the place of others, for the whole page.
  std::map<FormKey, std::pair<PDFObj, bool>> forms_;  // true for those that have colours left
  // Found by the state and by the mask that they were made from.
  std::map<u64, PDFObj> states_, images_;
  PDFObj white_;
  PDFNeutralShadings neutralShadings_;
};

}  // namespace

bool IsPDFNeutralRGB(const PDFObj& space, const BVArray<PDFObj>& values) {
  constexpr i32 kCount = 3;
  // The count comes first, as the values are read by index. The comparison is exact: 0 0 .1 has a
  // hue.
  if (values.GetCount() != kCount || !IsOfType(space, kColorRGB)) return false;
  return values[0].GetReal() == values[1].GetReal() && values[1].GetReal() == values[2].GetReal();
}

bool PDFNeutralShadings::Contains(const PDFObj& shading) {
  // The entry is made empty and filled at once, so that the samples are taken only the first time
  // a shading is met.
  const auto [known, isNew] = known_.try_emplace(shading.GetSameHash());
  if (isNew) known->second = {shading, IsNeutralShading(shading)};
  return known->second.second;
}

PDFRect GetPDFOpaqueBox(PDFDoc& document, const PDFObj& page) {
  PDFRect box;
  // If the entry cannot be read, the box stays not set.
  TryPDFEntry([&] { box = PDFRect(page.DictGet(document.InternName(kOpaqueBox))); });
  return box;
}

void LeaveOpaqueColors(PDFDoc& document, const PDFObj& page, OpaqueColors colors,
                       bool keepsGroups) {
  BVBuffer content;
  Remover remover(page, PDFGraphicState(), colors, keepsGroups);
  TryPDFEntry([&] {
    remover.Run(OpenPDFPageContents(page.DictGet("Contents"_pdf), kIgnoreDamage).Get(), &content);
  });
  // An empty box says that nothing is left; one that is not set says that nobody knows where it
  // is, and is stored as null.
  const PDFRect box = remover.HasColors() ? remover.GetBox() : PDFRect(0, 0, 0, 0);
  const BVVector corners(4, 0, box.GetLeft(), box.GetBottom(), box.GetRight(), box.GetTop());
  page.DictSet(document.InternName(kOpaqueBox),
               box.IsSet() ? VectorToPDFArray(document, corners) : PDFObj());
  // Only now, as the scan reads the old contents. If it broke off, the part written until then is
  // used.
  page.DictSet("Contents"_pdf, NewPDFContentStream(&document, content.GetString()));
  if (!keepsGroups) LeaveGroup(page, colors);
  // Annotations are drawn apart from the contents, so their colours would not have been sorted
  // out.
  page.DictRemove("Annots"_pdf);
}
