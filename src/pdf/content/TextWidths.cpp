#include "pdf/content/TextWidths.h"

#include <algorithm>

#include "pdf/document/Forgiving.h"
#include "pdf/object/Doc.h"

namespace {

constexpr double kThousandth = .001;
constexpr double kAscent = 1.1, kDescent = .4;  // accents and tails stand out of the line

// "W" of a font whose glyphs have numbers: runs of widths, and one width for many.
void ReadRuns(const PDFObj& runs, std::map<i32, double>& widths) {
  constexpr i32 kGlyphs = 1 << 16;
  // A few bytes may tell of all glyphs, again and again.
  for (i32 i = 0, left = 2 * kGlyphs; i + 1 < runs.ArraySize() && left > 0;) {
    const PDFObj& next = runs.ArrayAt(i + 1);
    const bool isList = next.GetType() == PDFObj::kArray;
    const i32 first = std::clamp(runs.ArrayAt(i).GetInt(), 0, kGlyphs);
    const i32 end = isList ? first + std::min(next.ArraySize(), kGlyphs - first)
                           : std::clamp(next.GetInt(), -1, kGlyphs - 1) + 1;
    for (i32 glyph = first; glyph < end; ++glyph) {
      const PDFObj& width = isList ? next.ArrayAt(glyph - first) : runs.ArrayAt(i + 2);
      widths[glyph] = width.GetReal() * kThousandth;
    }
    left -= std::max(end - first, 0);
    i += isList ? 2 : 3;
  }
}

}  // namespace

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
    if (name.Mid(0, 8) == "Identity" && runs.GetType() == PDFObj::kArray)
      ReadRuns(runs, known.widths);
    return;
  }
  PDFDoc& document = *font.GetOwner();
  const PDFObj widths = font.DictGet(document.InternName("Widths")),
               matrix = font.DictGet(document.InternName("FontMatrix"));
  const double unit = IsFontOfDrawings(font) ? ReadPDFMatrix(matrix).a : kThousandth;
  constexpr i32 kCodes = 256;
  const i32 first = std::clamp(font.DictGetInt(document.InternName("FirstChar"), 0), 0, kCodes);
  const i32 count = widths.GetType() == PDFObj::kArray ? widths.ArraySize() : 0;
  for (i32 i = 0; i < std::min(count, kCodes - first); ++i) {
    known.widths[first + i] = widths.ArrayAt(i).GetReal() * unit;
  }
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
  double length = 0;
  const auto add = [&](const PDFObj& part) {
    if (part.IsNumber()) length -= part.GetReal() * kThousandth * size;
    if (part.GetType() != PDFObj::kString) return;
    const BVArray<u8>& bytes = part.GetStringBytes();
    for (i32 i = 0; i + font.bytesPerGlyph <= bytes.GetCount(); i += font.bytesPerGlyph) {
      const i32 code = font.bytesPerGlyph == 2 ? bytes[i] << 8 | bytes[i + 1] : bytes[i];
      const auto width = font.widths.find(code);
      length +=
          (width == font.widths.end() ? font.usual : width->second) * size + state.GetCharSpacing();
      if (code == ' ' && font.bytesPerGlyph == 1) length += state.GetWordSpacing();
    }
  };
  const PDFObj& shown = text.GetOperands().Last();
  if (shown.GetType() == PDFObj::kArray) {
    for (i32 i = 0; i < shown.ArraySize(); ++i) add(shown.ArrayAt(i));
  } else {
    add(shown);
  }
  length *= state.GetHorizontalScaling() / 100;
  const double begin = behind, bottom = state.GetTextRise() - kDescent * size;
  behind += length;
  const PDFRect box(begin - .2 * size, bottom, length + .4 * size, (kAscent + kDescent) * size);
  return PDFPath(box).GetBBox(text.GetTextPosition().GetMatrix() * state.GetCTM());
}
