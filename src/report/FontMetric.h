// What the PDF writer knows of a font: how wide its glyphs are, which characters it has and how
// they are written, and its objects in a document. The 14 standard fonts are built in. Any other
// font is read when it is first asked for, from an AFM file or from a TTX file (the XML form of a
// TrueType or OpenType font, which lies beside it), and kept as long as the process runs. Finding
// one is safe from any thread, and a font that was found does not change.
//
// Widths are thousandths of the text size.
#pragma once

#include <string_view>
#include <unordered_map>

#include "base/core/Templates.h"
#include "base/io/FileSpec.h"

class PDFDoc;
class PDFObj;

// A glyph, with its code in the font's own encoding; those that have none there count from 256. In
// a font from a TTX file it is the glyph's index.
struct BVCharMetric {
  using BVRelocatable = BVCharMetric;

  i32 code = -1;
  i32 width = 0;
  BVString name;
};

class BVFontMetric : public BVObject {
 public:
  BV_CLASS_NAME(BVFontMetric, BVObject)

  // How a character is written in text.
  struct Shown {
    i32 code = -1;  // of a byte, or the index of a glyph; -1 leaves the character out
    i32 width = 0;
    bool isAlternative = false;  // the code belongs to the font's alternative encoding
  };

  explicit BVFontMetric(const BVString& name);  // knows no glyph until it reads a file
  ~BVFontMetric() override;

  // The font of that name, lent for good. Files are looked for in the folder or, without one, in
  // "Fonts" among the resources. Without a font null, or error 9 when it must exist.
  static BVFontMetric* Find(const BVString& name, bool reload = false,
                            const BVString& folder = BVString(), bool mustExist = false);

  // Errors: 1 for codes that the format of AFM files allows but nobody uses, 19 for a TTX file that
  // lacks a table.
  void ReadAFM(const BVFileSpec& file);
  void ReadTTX(const BVFileSpec& file);
  void ParseAFM(const BVString& text);
  void ParseTTX(const BVString& text);

  bool IsUnicode() const { return isUnicode_; }  // texts hold indexes of glyphs, in two bytes
  // What the font lacks becomes "?", where it has that.
  const Shown& GetShown(u16 character) const;
  i32 GetKerning(u16 first, u16 second) const;
  i32 GetTextWidth(const BVString& text) const;  // with kerning
  i32 GetWideTextWidth(const u16* text, i32 count) const;
  i32 GetCodeOfGlyph(const BVString& name) const;  // -1 when there is none

  // The font's objects in a document; answers the reference to its dictionary. A standard font is
  // only named there, one from a TTX file is embedded whole. Where a glyph shows several
  // characters, `written` tells the one that searches and copies of the text are to find.
  using Written = std::unordered_map<i32, u16>;  // by the codes of glyphs
  PDFObj MakePDFFont(PDFDoc* doc, bool alternative, const Written& written = {}) const;

 private:
  struct Character {
    u16 character;
    Shown shown;
    bool operator<(const Character& other) const { return character < other.character; }
  };
  struct Kern {
    u32 characters;  // the first one in the upper half
    i32 amount;
    bool operator<(const Kern& other) const { return characters < other.characters; }
  };

  using CharactersByGlyph = std::unordered_map<std::string_view, u16>;  // by the glyphs' names

  static void RegisterStandardFonts();
  CharactersByGlyph GetCharactersByGlyph() const;
  void ParseKern(const BVString& line, const CharactersByGlyph& characters);
  void SetStandardFace(i32 face, bool isFixed);
  void FindCharacters();
  void SetCharacters(BVArray<Character> characters);
  PDFObj MakeSimpleFont(PDFDoc* doc, bool alternative) const;
  PDFObj MakeCompositeFont(PDFDoc* doc, const Written& written) const;
  BVString MakeCharacterMap(const Written& written) const;

  BVFileSpec file_;  // empty for a built-in font
  bool isUnicode_ = false;
  bool isFontSpecific_ = false;  // no letters, but signs with codes of their own
  BVArray<BVCharMetric> glyphs_;
  BVArray<BVString> alternatives_;  // glyphs of the alternative encoding, from its first code on
  Shown common_[256];               // of the first characters
  BVArray<Character> others_;       // sorted
  BVArray<Kern> kerns_;             // sorted
};
