#include "pdf/content/TextWidths.h"

#include <algorithm>

#include "pdf/content/StandardFonts.h"
#include "pdf/document/Forgiving.h"
#include "pdf/object/Doc.h"

namespace {

constexpr double kThousandth = .001;
constexpr double kAscent = 1.1, kDescent = .4;  // accents and tails stand out of the line

}  // namespace

void PDFTextWidths::Widths::Read(const PDFObj& runs) {
  constexpr i32 kGlyphs = 1 << 16;
  for (i32 i = 0; i + 1 < runs.ArraySize();) {
    const PDFObj& next = runs.ArrayAt(i + 1);
    const bool isList = next.GetType() == PDFObj::kArray;
    const i32 first = std::clamp(runs.ArrayAt(i).GetInt(), 0, kGlyphs);
    const i32 end = isList ? first + std::min(next.ArraySize(), kGlyphs - first)
                           : std::clamp(next.GetInt(), -1, kGlyphs - 1) + 1;
    Set(first, end, isList ? next : runs.ArrayAt(i + 2));
    i += isList ? 2 : 3;
  }
}

// Glyphs that had widths get other ones.
void PDFTextWidths::Widths::Set(i32 first, i32 end, const PDFObj& widths) {
  if (first >= end) return;
  Split(first);
  Split(end);
  runs_.erase(runs_.lower_bound(first), runs_.lower_bound(end));
  runs_.emplace(first, Run{first, end, widths});
}

// So that no run goes on from the glyph before.
void PDFTextWidths::Widths::Split(i32 glyph) {
  const auto next = runs_.lower_bound(glyph);
  if (next == runs_.begin()) return;
  Run& before = std::prev(next)->second;
  if (before.end <= glyph) return;
  runs_.emplace(glyph, before);
  before.end = glyph;
}

double PDFTextWidths::Widths::Find(i32 glyph, double unit, double usual) const {
  const auto next = runs_.upper_bound(glyph);
  if (next == runs_.begin()) return usual;
  const Run& run = std::prev(next)->second;
  if (glyph >= run.end) return usual;
  const bool isList = run.widths.GetType() == PDFObj::kArray;
  const PDFObj& width = isList ? run.widths.ArrayAt(glyph - run.listed) : run.widths;
  return width.IsNumber() ? width.GetReal() * unit : usual;
}

void PDFTextWidths::ReadFont(const PDFObj& font, Font& known) {
  if (!font.GetOwner()) return;
  const PDFObj descendants = font.DictGet("DescendantFonts"_pdf);
  if (descendants.GetType() == PDFObj::kArray) {
    const PDFObj encoding = font.DictGet("Encoding"_pdf), glyphs = descendants.ArrayAt(0);
    const BVString name =
        encoding.GetType() == PDFObj::kName ? PDFNameToString(encoding.GetName()) : BVString();
    known.isVertical = name == "V" || name.Right(2) == "-V";
    known.bytesPerGlyph = 2;
    const PDFObj usual = glyphs.DictGet("DW"_pdf), runs = glyphs.DictGet("W"_pdf);
    known.usual = usual.IsNumber() ? usual.GetReal() * kThousandth : 1;
    // Other encodings choose glyphs by tables of their own.
    if (name.Mid(0, 8) != "Identity" || runs.GetType() != PDFObj::kArray) return;
    const auto [place, isNew] = lists_.try_emplace({runs.AsArray(), 0}, List{runs, {}});
    known.widths = &place->second.widths;
    if (isNew) place->second.widths.Read(runs);
    return;
  }
  PDFDoc& document = *font.GetOwner();
  const PDFObj widths = font.DictGet(document.InternName("Widths"));
  if (IsFontOfDrawings(font)) {
    known.unit = ReadPDFMatrix(font.DictGet(document.InternName("FontMatrix"))).a;
  }
  if (widths.GetType() != PDFObj::kArray) return ReadStandardFont(font, known);
  constexpr i32 kCodes = 256;
  const i32 first = std::clamp(font.DictGetInt(document.InternName("FirstChar"), 0), 0, kCodes);
  const auto [place, isNew] = lists_.try_emplace({widths.AsArray(), first}, List{widths, {}});
  known.widths = &place->second.widths;
  const i32 end = first + std::min(widths.ArraySize(), kCodes - first);
  if (isNew) place->second.widths.Set(first, end, widths);
}

// Those that each viewer brings need not tell their widths, and many programs don't. Without them
// every letter would seem to run into the logo beside it.
void PDFTextWidths::ReadStandardFont(const PDFObj& font, Font& known) {
  constexpr i32 kFirst = ' ', kEnd = 127;  // alike in all encodings but for quotes
  // A dictionary may give them other glyphs.
  if (font.DictGet("Encoding"_pdf).GetType() == PDFObj::kDict) return;
  PDFDoc& document = *font.GetOwner();
  const PDFObj name = font.DictGet("BaseFont"_pdf);
  const auto standard = std::find_if(
      std::begin(kStandardFonts), std::end(kStandardFonts),
      [&](const BVStandardFont& own) { return name.IsName(document.InternName(own.name)); });
  if (standard == std::end(kStandardFonts)) return;
  const i32 number = static_cast<i32>(standard - std::begin(kStandardFonts));
  const auto [place, isNew] = lists_.try_emplace({nullptr, number}, List{});
  known.widths = &place->second.widths;
  if (!isNew) return;
  const PDFObj widths = PDFObj::NewArray(kEnd - kFirst);
  for (i32 code = kFirst; code < kEnd; ++code) {
    const BVLatinGlyph* const glyph =
        std::find_if(kLatinGlyphs, kLatinGlyphs + kLatinGlyphCount,
                     [code](const BVLatinGlyph& own) { return own.code == code; });
    widths.ArrayAppend(standard->isFixed ? kStandardFixedWidth : glyph->widths[standard->face]);
  }
  place->second.widths.Set(kFirst, kEnd, widths);
}

const PDFTextWidths::Font& PDFTextWidths::GetFont(const PDFObj& font) {
  const auto [place, isNew] = fonts_.try_emplace(font.GetSameHash());
  if (isNew) {
    place->second.font = font;
    TryPDFEntry([&, &known = place->second] { ReadFont(font, known); });
  }
  return place->second;
}

PDFRect PDFTextWidths::FindBox(const PDFPaintElement& text, double& behind) {
  const PDFGraphicState& state = text.GetGraphicState();
  const Font& font = GetFont(state.GetFontObject());
  if (font.isVertical || text.GetOperands().IsEmpty()) return PDFRect();
  const double size = state.GetFontSize();
  double length = 0, least = 0, most = 0;  // it may go back and forth
  const auto add = [&](const PDFObj& part) {
    if (part.IsNumber()) length -= part.GetReal() * kThousandth * size;
    if (part.GetType() != PDFObj::kString) return;
    const BVArray<u8>& bytes = part.GetStringBytes();
    for (i32 i = 0; i + font.bytesPerGlyph <= bytes.GetCount(); i += font.bytesPerGlyph) {
      least = std::min(least, length);
      const i32 code = font.bytesPerGlyph == 2 ? bytes[i] << 8 | bytes[i + 1] : bytes[i];
      const double width =
          font.widths ? font.widths->Find(code, font.unit, font.usual) : font.usual;
      length += width * size + state.GetCharSpacing();
      if (code == ' ' && font.bytesPerGlyph == 1) length += state.GetWordSpacing();
      most = std::max(most, length);
    }
  };
  const PDFObj& shown = text.GetOperands().Last();
  if (shown.GetType() == PDFObj::kArray) {
    for (i32 i = 0; i < shown.ArraySize(); ++i) add(shown.ArrayAt(i));
  } else {
    add(shown);
  }
  const double scale = state.GetHorizontalScaling() / 100;
  const auto [left, right] = std::minmax({scale * least, scale * most});
  const PDFRect box(behind + left - .2 * size, state.GetTextRise() - kDescent * size,
                    right - left + .4 * size, (kAscent + kDescent) * size);
  behind += scale * length;
  return PDFPath(box).GetBBox(text.GetTextPosition().GetMatrix() * state.GetCTM());
}
