#include "pdf/content/TextWidths.h"

#include <algorithm>

#include "pdf/document/Forgiving.h"
#include "pdf/object/Doc.h"

namespace {

constexpr double kThousandth = .001, kUnknown = .8;
constexpr double kAscent = 1.1, kDescent = .4;  // accents and tails stand out of the line

// "W" of a font whose glyphs have numbers: runs of widths, and one width for many.
void ReadRuns(const PDFObj& runs, std::map<i32, double>& widths) {
  constexpr i32 kMost = 1 << 16;
  for (i32 i = 0; i + 1 < runs.ArraySize();) {
    const i32 first = runs.ArrayAt(i).GetInt();
    const PDFObj& next = runs.ArrayAt(i + 1);
    if (next.GetType() == PDFObj::kArray) {
      for (i32 k = 0; k < std::min(next.ArraySize(), kMost); ++k) {
        widths[first + k] = next.ArrayAt(k).GetReal() * kThousandth;
      }
      i += 2;
    } else {
      const i32 last = std::min(next.GetInt(), kMost);
      const double width = runs.ArrayAt(i + 2).GetReal() * kThousandth;
      for (i32 glyph = std::max(first, 0); glyph <= last; ++glyph) widths[glyph] = width;
      i += 3;
    }
  }
}

}  // namespace

PDFTextWidths::Font PDFTextWidths::ReadFont(const PDFObj& font) {
  Font known;
  known.usual = kUnknown;
  if (!font.GetOwner()) return known;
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
    return known;
  }
  PDFDoc& document = *font.GetOwner();
  const PDFObj widths = font.DictGet(document.InternName("Widths")),
               matrix = font.DictGet(document.InternName("FontMatrix"));
  const double unit = IsFontOfDrawings(font) ? ReadPDFMatrix(matrix).a : kThousandth;
  const i32 first = font.DictGetInt(document.InternName("FirstChar"), 0);
  for (i32 i = 0; widths.GetType() == PDFObj::kArray && i < std::min(widths.ArraySize(), 256);
       ++i) {
    known.widths[first + i] = widths.ArrayAt(i).GetReal() * unit;
  }
  return known;
}

const PDFTextWidths::Font& PDFTextWidths::GetFont(const PDFObj& font) {
  const auto [place, isNew] = fonts_.try_emplace(font.GetSameHash());
  if (isNew) TryPDFEntry([&, &known = place->second] { known = ReadFont(font); });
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
