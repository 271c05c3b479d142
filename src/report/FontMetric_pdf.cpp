// The objects of a font in a PDF document.
#include "base/io/File.h"
#include "base/io/ReadAll.h"
#include "base/platform/System.h"
#include "pdf/object/Doc.h"
#include "report/FontMetric.h"
#include "report/PDFText.h"

namespace {

constexpr u64 kMaxFontSize = u64{1} << 28;

}  // namespace

// Each kind of font heeds one of the two extra arguments: alternative counts for codes of one
// byte, written for glyph indexes.
PDFObj BVFontMetric::MakePDFFont(PDFDoc* doc, bool alternative, const Written& written) const {
  return isUnicode_ ? MakeCompositeFont(doc, written) : MakeSimpleFont(doc, alternative);
}

PDFObj BVFontMetric::MakeSimpleFont(PDFDoc* doc, bool alternative) const {
  const PDFObj font = doc->ParseString("<</Type /Font /Subtype /Type1>>");
  font.DictSet("BaseFont"_pdf, doc->NewName(false, doc->InternName(GetName())));
  // A font with signs of its own keeps the encoding built into it, so no Encoding is written.
  if (!isFontSpecific_) {
    PDFObj encoding = doc->ParseString("/WinAnsiEncoding");
    if (alternative) {
      const PDFObj differences = doc->NewArray(false, alternatives_.GetCount() + 1);
      // One starting code is followed by the names, which take consecutive codes from there. This
      // matches FindCharacters, where the glyph at place k has the code kFirstAlternative + k.
      differences.ArrayAppend(doc->NewInt(false, kFirstAlternative));
      for (const BVString& glyph : alternatives_) {
        differences.ArrayAppend(doc->NewName(false, doc->InternName(glyph)));
      }
      const PDFObj names = doc->ParseString("<</Type /Encoding>>");
      names.DictSet("BaseEncoding"_pdf, encoding);
      names.DictSet("Differences"_pdf, differences);
      encoding = names;
    }
    font.DictSet("Encoding"_pdf, encoding);
  }
  return doc->AddObject(font);
}

// Which character each glyph shows, so that text can be searched and copied.
BVString BVFontMetric::MakeCharacterMap(const Written& written) const {
  constexpr i32 kMostInBlock = 100, kMostGlyphs = 0x10000;
  // There is one slot for each possible glyph index, and 0 means that no character is known yet.
  // The order of the three passes is their priority: what was written, then the characters below
  // 256, then the rest in ascending order. If glyph 1 shows both A and alpha, it maps to 0041
  // unless written says 03b1.
  BVArray<u16> shown(kMostGlyphs);
  u16* const characters = shown.GetBuffer();
  const auto add = [characters](i32 character, i32 glyph) {
    // The first of several characters counts.
    if (glyph >= 0 && glyph < kMostGlyphs && !characters[glyph]) {
      characters[glyph] = static_cast<u16>(character);
    }
  };
  for (const auto& [glyph, character] : written) add(character, glyph);
  for (i32 i = 0; i < 256; ++i) add(i, common_[i].code);
  for (const Character& other : others_) add(other.character, other.shown.code);
  BVArray<BVString> pairs;
  for (i32 i = 0; i < kMostGlyphs; ++i) {
    if (characters[i]) pairs.Add(BVString::Format("<%04x> <%04x>\n", i, characters[i]));
  }

  BVString text =
      "/CIDInit /ProcSet findresource begin\n12 dict begin\nbegincmap\n"
      "/CMapType 2 def\n/CMapName /Glyphs def\n"
      "1 begincodespacerange\n<0000> <ffff>\nendcodespacerange\n";
  // The rules for CMaps allow at most 100 pairs in a block, so 250 pairs become blocks of 100, 100
  // and 50.
  for (i32 i = 0; i < pairs.GetCount(); i += kMostInBlock) {
    const i32 left = pairs.GetCount() - i, count = left < kMostInBlock ? left : kMostInBlock;
    text += BVString::Format("%d beginbfchar\n", count);
    text += BVString::Join(pairs, "", i, count);
    text += "endbfchar\n";
  }
  return text + "endcmap\nCMapName currentdict /CMap defineresource pop\nend\nend\n";
}

// Under Identity-H each two bytes of text are the glyph's index itself, so the widths, the
// character map and the embedded program all go by the same number.
PDFObj BVFontMetric::MakeCompositeFont(PDFDoc* doc, const Written& written) const {
  const PDFObj name = doc->NewName(false, doc->InternName(GetName()));
  const PDFObj font =
      doc->AddObject(doc->ParseString("<</Type /Font /Subtype /Type0 /Encoding /Identity-H>>"));
  font.DictSet("BaseFont"_pdf, name);
  const PDFObj system =
      doc->AddObject(doc->ParseString("<</Registry (Adobe) /Ordering (Identity) /Supplement 0>>"));

  // The outlines lie beside the TTX file under the same name. TrueType is tried first; when
  // neither file exists the attempt to read one fails, so such a font can be measured but not
  // written.
  BVFileSpec spec = file_;
  spec.SetFileKind(BVFileSpec::kTrueType);
  if (!BVSystem::FileExists(spec)) spec.SetFileKind(BVFileSpec::kOpenType);
  BVFile file(spec, BVFile::kRead);
  const auto program = BVNew<BVBuffer>();
  ReadAll(&file, *program, kMaxFontSize);
  // OpenType fonts may hold outlines of another kind, which readers expect in another place.
  const bool isCFF = program->GetSize() > 4 && std::memcmp(program->GetData(), "OTTO", 4) == 0;
  const PDFObj dictionary = doc->ParseString("<</Filter /FlateDecode>>");
  dictionary.DictSet("Length"_pdf, doc->NewInt(false, -1));
  // A program that begins with OTTO has CFF outlines: it goes into FontFile3 with a subtype and
  // needs a CIDFontType0 descendant. Others go into FontFile2, with their size before compression
  // in Length1.
  if (isCFF) {
    dictionary.DictSet("Subtype"_pdf, doc->ParseString("/OpenType"));
  } else {
    dictionary.DictSet("Length1"_pdf, doc->NewInt64(false, static_cast<i64>(program->GetSize())));
  }

  // These measures are constants, the same for each embedded font, and not read from its file.
  const PDFObj descriptor = doc->AddObject(
      doc->ParseString("<</Type /FontDescriptor /Ascent 1007 /CapHeight 662 /Descent -307 /Flags 6 "
                       "/FontBBox [-568 -307 2000 1007] /FontStretch /Normal /FontWeight 400 "
                       "/ItalicAngle 0 /StemV 80 /XHeight 448>>"));
  descriptor.DictSet("FontName"_pdf, name);
  descriptor.DictSet(isCFF ? doc->InternName("FontFile3") : "FontFile2"_pdf,
                     doc->NewStream(true, {program}, dictionary));

  const PDFObj widths = doc->NewArray(false);
  for (const BVCharMetric& glyph : glyphs_) {
    // DW below covers the glyphs that are 1000 wide, so they need no entry. The others are written
    // as a code and an array with one width, as in 1 [700] 2 [500].
    if (glyph.width == 1000 || glyph.code < 0) continue;
    const PDFObj width = doc->NewArray(false, 1);
    width.ArrayAppend(doc->NewInt(false, glyph.width));
    widths.ArrayAppend(doc->NewInt(false, glyph.code));
    widths.ArrayAppend(width);
  }
  const PDFObj descendant =
      doc->AddObject(doc->ParseString(isCFF ? "<</Type /Font /Subtype /CIDFontType0 /DW 1000>>"
                                            : "<</Type /Font /Subtype /CIDFontType2 /DW 1000 "
                                              "/CIDToGIDMap /Identity>>"));
  descendant.DictSet("BaseFont"_pdf, name);
  descendant.DictSet("CIDSystemInfo"_pdf, system);
  descendant.DictSet("FontDescriptor"_pdf, descriptor);
  descendant.DictSet("W"_pdf, widths);
  const BVString map = MakeCharacterMap(written);
  const auto mapData = BVNew<BVBuffer>(map.CStr(), static_cast<u64>(map.GetLength()));
  font.DictSet(doc->InternName("ToUnicode"),
               doc->NewStream(true, {mapData}, doc->ParseString("<</Filter /FlateDecode>>")));
  const PDFObj descendants = doc->NewArray(false, 1);
  descendants.ArrayAppend(descendant);
  font.DictSet("DescendantFonts"_pdf, descendants);
  return font;
}
