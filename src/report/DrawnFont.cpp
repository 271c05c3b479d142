/*
 * Builds Type 3 fonts out of bitmaps. NewGlyph turns the rows of one glyph into a content stream,
 * and NewFont gathers such streams with their codes, names and widths into a font dictionary.
 * NewDrawnFont numbers the given characters itself and gives them one width, while DrawNamedFonts
 * swaps Type 1 fonts in a resource dictionary for drawn ones with the codes and widths that
 * BVFontMetric has for Helvetica, so that strings in those codes need no change.
 */
#include "report/DrawnFont.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/core/ForeignText.h"
#include "base/core/String.h"
#include "pdf/object/Doc.h"
#include "report/BitmapFont.h"
#include "report/FontMetric.h"

namespace {

constexpr i32 kPixel = 39;   // thousandths of the text size, so that capitals are as high
constexpr i32 kDescent = 6;  // rows below the line
constexpr char kTypeface[] = "Helvetica";

// The stream that draws a glyph in the colour of the text.
PDFObj NewGlyph(PDFDoc* doc, const u16* rows, i32 width) {
  // The rows joined by OR show which columns hold ink; the highest bit is the left column. In a
  // blank glyph ink is 0, which ends the search for the left edge at once, and the stream then
  // sets just the width.
  u16 ink = 0;
  for (i32 y = 0; y < kBitmapHeight; ++y) ink |= rows[y];
  i32 left = 0, count = 0;
  while (ink && !(ink >> (kBitmapWidth - 1 - left) & 1)) ++left;
  for (i32 x = left; x < kBitmapWidth; ++x) {
    if (ink >> (kBitmapWidth - 1 - x) & 1) count = x - left + 1;
  }
  BVString text = BVString::Format("%d 0 0 %d %d %d d1\n", width, -kDescent * kPixel, width,
                                   (kBitmapHeight - kDescent) * kPixel);
  if (count > 0) {
    constexpr double kRoom = 0.92;  // of the width, for narrow letters
    // Narrow letters are squeezed sideways only: 8 columns in a width of 222 get 0.92 * 222 / 8 =
    // 25.53 each instead of 39, while a row stays 39 high.
    const double pixel = std::min<double>(kPixel, kRoom * width / count);
    // The offset centres the ink, not the bitmap: with width 600, left 2 and count 10 it is (600 -
    // 390) / 2 - 78 = 27, so the ink runs from 105 to 495. The decode array [1 0] makes the set
    // bits the painted ones.
    text += BVString::Format("%.2f 0 0 %d %.2f %d cm\nBI/IM true/W %d/H %d/BPC 1/D[1 0]/F/AHx ID\n",
                             kBitmapWidth * pixel, kBitmapHeight * kPixel,
                             (width - count * pixel) / 2 - left * pixel, -kDescent * kPixel,
                             kBitmapWidth, kBitmapHeight);
    for (i32 y = 0; y < kBitmapHeight; ++y) text += BVString::Format("%04x", rows[y]);
    text += ">\nEI\n";
  }
  const auto data = BVNew<BVBuffer>(text.CStr(), static_cast<u64>(text.GetLength()));
  return doc->NewStream(true, {data}, doc->ParseString("<</Length -1/Filter/FlateDecode>>"));
}

constexpr i32 kLastCode = 0xFF;

struct DrawnGlyph {
  const BVBitmapGlyph* glyph;
  i32 width;
};

PDFObj NewFont(PDFDoc* doc, const std::map<i32, DrawnGlyph>& glyphsByCode) {
  const PDFObj font = doc->ParseString(
      "<</Type/Font/Subtype/Type3/FontMatrix[0.001 0 0 0.001 0 0]/FontBBox[0 0 0 0]"
      "/Resources<<>>>>");
  const PDFObj glyphs = doc->NewDict(false), names = doc->NewArray(false),
               widths = doc->NewArray(false);
  // Widths needs an entry for each code from FirstChar to LastChar, so a code without a glyph gets
  // 0 there but neither a name nor a stream.
  for (i32 code = kFirstDrawnCode; code <= kLastCode; ++code) {
    const auto drawn = glyphsByCode.find(code);
    const i32 width = drawn == glyphsByCode.end() ? 0 : drawn->second.width;
    widths.ArrayAppend(doc->NewInt(false, width));
    if (drawn == glyphsByCode.end()) continue;
    const BVBitmapGlyph& glyph = *drawn->second.glyph;
    const PDFAtom name = doc->InternName(BVString::Format("uni%04X", glyph.character).CStr());
    names.ArrayAppend(doc->NewInt(false, code));
    names.ArrayAppend(doc->NewName(false, name));
    glyphs.DictSet(name, NewGlyph(doc, glyph.rows, width));
  }
  const PDFObj encoding = doc->ParseString("<</Type/Encoding>>");
  encoding.DictSet("Differences"_pdf, names);
  font.DictSet("Encoding"_pdf, encoding);
  font.DictSet(doc->InternName("CharProcs"), glyphs);
  font.DictSet(doc->InternName("FirstChar"), doc->NewInt(false, kFirstDrawnCode));
  font.DictSet(doc->InternName("LastChar"), doc->NewInt(false, kLastCode));
  font.DictSet(doc->InternName("Widths"), widths);
  return doc->AddObject(font);
}

// With the codes that the writer gives the characters in one of its two encodings.
PDFObj NewFontLikeNamed(PDFDoc* doc, const BVArray<u16>& text, bool isAlternative) {
  const BVFontMetric& metric = *BVFontMetric::Find(kTypeface, false, "", true);
  // Codes that the text needs in this encoding and that no glyph has taken yet. A -1 among them
  // does no harm, since NewFont starts at kFirstDrawnCode.
  std::set<i32> missing;
  for (const u16 character : text) {
    const BVFontMetric::Shown& shown = metric.GetShown(character);
    if (shown.isAlternative == isAlternative) missing.insert(shown.code);
  }
  std::map<i32, DrawnGlyph> glyphs;
  for (i32 i = 0; i < kBitmapGlyphCount; ++i) {
    const BVFontMetric::Shown& shown = metric.GetShown(kBitmapGlyphs[i].character);
    // Of several characters that look alike the first one counts.
    if (shown.isAlternative == isAlternative && missing.erase(shown.code)) {
      glyphs[shown.code] = {&kBitmapGlyphs[i], shown.width};
    }
  }
  return NewFont(doc, glyphs);
}

}  // namespace

PDFObj NewDrawnFont(PDFDoc* doc, const std::vector<u16>& characters, i32 width) {
  std::map<i32, DrawnGlyph> glyphs;
  for (const u16 character : characters) {
    // The map grows by one each turn, so codes follow the order of the list: the third character
    // gets 0x22. More than kMostDrawnCodes would run past kLastCode, where NewFont no longer
    // looks.
    const i32 code = kFirstDrawnCode + static_cast<i32>(glyphs.size());
    glyphs[code] = {FindBitmapGlyph(character), width};
  }
  return NewFont(doc, glyphs);
}

void DrawNamedFonts(PDFDoc* doc, const PDFObj& resources, const BVString& text) {
  const PDFObj fonts = resources.DictGet("Font"_pdf);
  if (fonts.GetType() != PDFObj::kDict) return;
  const BVArray<u16> characters = NameToUTF8(text).ToWide();
  // One font for each encoding, made when first needed and shared by the names that use it.
  PDFObj drawn[2];
  for (i32 i = 0; i < fonts.DictSize(); ++i) {
    const PDFAtom name = fonts.DictKeyAt(i);
    const PDFObj font = fonts.DictGet(name);
    if (!font.DictGet("Subtype"_pdf).IsName(doc->InternName("Type1"))) continue;
    // MakeSimpleFont writes a dictionary here for the alternative encoding and a plain name
    // otherwise.
    const bool isAlternative = font.DictGet("Encoding"_pdf).GetType() == PDFObj::kDict;
    PDFObj& with = drawn[isAlternative];
    if (with.IsNull()) with = NewFontLikeNamed(doc, characters, isAlternative);
    fonts.DictSet(name, with);
  }
}
