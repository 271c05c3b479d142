/*
 * Holds the widths, codes and kerning of fonts and measures text with them. Find hands out shared
 * objects by name: it fills the registry with the standard fonts on first use, looks there, and
 * then for a file. Each source first fills glyphs_, from which the character tables are derived:
 * by FindCharacters for fonts with codes of one byte, by ParseTTX for fonts whose codes are glyph
 * indexes. Both end up in SetCharacters, which builds what GetShown searches. GetKerning relies on
 * the sorting that FindCharacters does last.
 */
#include "report/FontMetric.h"

#include <algorithm>
#include <mutex>
#include <tinyxml.h>

#include "base/io/File.h"
#include "base/io/ReadAll.h"
#include "base/io/TinyXMLWriter.h"
#include "base/platform/ModuleMgr.h"
#include "base/platform/System.h"
#include "pdf/content/StandardFonts.h"
#include "report/PDFText.h"

namespace {

constexpr char kCategory[] = "FontMetric";
constexpr u64 kMaxFileSize = u64{1} << 28;
constexpr i32 kFirstUncoded = 256;
// Widths from files are clamped to this, which keeps width * 1000 in ParseTTX within an i32: 65535
// * 1000 is about 65.5 million.
constexpr i32 kWidest = 0xFFFF;  // more is no glyph

// What looks the same, or may stand for a character that fonts lack.
constexpr u16 kAliases[][2] = {
    {'\t', ' '},    {0xA0, ' '},    {0xAD, '-'},  {0x2011, '-'},
    {0x21A, 0x162}, {0x21B, 0x163}, {0x394, 'd'},
};

// The view is valid only as long as the string is, so maps with such keys must not outlive the
// names.
std::string_view View(const BVString& text) {
  return {text.CStr(), static_cast<u32>(text.GetLength())};
}

BVString ReadText(const BVFileSpec& spec) {
  BVFile file(spec, BVFile::kRead);
  BVBuffer buffer;
  ReadAll(&file, buffer, kMaxFileSize);
  return buffer.GetString();
}

// The character that a glyph of this name shows, or 0.
u16 FindCharacter(const BVString& glyph) {
  // Built on the first call, by whichever thread comes first. Where a name occurs twice in the
  // table the first entry counts.
  static const auto characters = [] {
    std::unordered_map<std::string_view, u16> map;
    for (i32 i = 0; i < kLatinGlyphCount; ++i) {
      map.emplace(kLatinGlyphs[i].name, kLatinGlyphs[i].character);
    }
    return map;
  }();
  const auto found = characters.find(View(glyph));
  return found == characters.end() ? 0 : found->second;
}

const TiXmlElement& NeedTable(const TiXmlElement& root, const char* name) {
  const TiXmlElement* table = root.FirstChildElement(name);
  if (table) return *table;
  const BVString text = BVString("Missing ") + name + " element";
  BVRaise(BVError::FormatErr, "BVFontMetric", __LINE__, text.CStr());
}

const char* GetAttribute(const TiXmlElement& element, const char* name) {
  const char* value = element.Attribute(name);
  return value ? value : "";
}

// Text that does not start with a number gives 0. With base 16 a leading 0x is optional.
i32 ToInt(const char* text, i32 base = 10) {
  return static_cast<i32>(std::strtol(text, nullptr, base));
}

}  // namespace

BVFontMetric::BVFontMetric(const BVString& name) : BVObject(name) {}
BVFontMetric::~BVFontMetric() = default;

// Finding a font.

void BVFontMetric::RegisterStandardFonts() {
  const auto add = [](const BVPtr<BVFontMetric>& font) {
    BVObjectMgr::Get().Register(font->GetName(), kCategory, font.Get());
  };
  for (const BVStandardFont& font : kStandardFonts) {
    const auto metric = BVNew<BVFontMetric>(font.name);
    metric->SetStandardFace(font.face, font.isFixed);
    add(metric);
  }
  const auto addCoded = [&](const char* name, const BVCodedGlyph* glyphs, i32 count) {
    const auto metric = BVNew<BVFontMetric>(name);
    // Must be set before FindCharacters, which then takes the codes themselves for characters
    // instead of looking up the names.
    metric->isFontSpecific_ = true;
    for (i32 i = 0; i < count; ++i) {
      metric->glyphs_.Add({glyphs[i].code, glyphs[i].width, glyphs[i].name});
    }
    metric->FindCharacters();
    add(metric);
  };
  addCoded("Symbol", kSymbolGlyphs, kSymbolGlyphCount);
  addCoded("ZapfDingbats", kDingbatGlyphs, kDingbatGlyphCount);
}

// Glyphs without a code are numbered from 256 on, outside the range of a byte. A fixed face has
// one width throughout and no kerning. The pairs may come in any order, as FindCharacters sorts
// them.
void BVFontMetric::SetStandardFace(i32 face, bool isFixed) {
  i32 uncoded = kFirstUncoded;
  for (i32 i = 0; i < kLatinGlyphCount; ++i) {
    const BVLatinGlyph& glyph = kLatinGlyphs[i];
    glyphs_.Add({glyph.code >= 0 ? glyph.code : uncoded++,
                 isFixed ? kStandardFixedWidth : glyph.widths[face], glyph.name});
  }
  if (!isFixed) {
    const BVStandardKerns& kerns = kStandardKerns[face];
    for (u32 i = 0; i < kerns.count; ++i) {
      const BVStandardKern& kern = kerns.pairs[i];
      kerns_.Add({static_cast<u32>(kern.first << 16 | kern.second), kern.amount});
    }
  }
  FindCharacters();
}

BVFontMetric* BVFontMetric::Find(const BVString& name, bool reload, const BVString& folder,
                                 bool mustExist) {
  static std::mutex mutex;
  // Held while a file is read too, so that threads asking for the same new font wait and then find
  // it registered instead of reading it again.
  const std::lock_guard lock(mutex);
  BVObjectMgr& objects = BVObjectMgr::Get();
  if (objects.Count(BVString(), kCategory) == 0) RegisterStandardFonts();
  // The name alone is the key: a known font is returned whatever folder is given now.
  if (!reload) {
    // The registry keeps its own reference.
    if (const BVPtr<BVObject> known = objects.Find(name, kClassName)) {
      return BVCast<BVFontMetric>(known.Get());
    }
  }
  BVFileSpec file = folder.IsEmpty() ? BVFileSpec("Fonts/" + name, BVFileSpec::kApplicationFolder)
                                     : BVFileSpec(folder.GetAt(folder.GetLength() - 1) == '/'
                                                      ? folder + name
                                                      : folder + "/" + name);
  // AFM goes before TTX when both exist. The font is registered only after it was read, so a file
  // that raises an error leaves nothing registered and the next call tries again.
  for (const u32 kind : {BVFileSpec::kFontMetrics, BVFileSpec::kTTX}) {
    file.SetFileKind(kind);
    if (!BVSystem::FileExists(file)) continue;
    const auto metric = BVNew<BVFontMetric>(name);
    kind == BVFileSpec::kTTX ? metric->ReadTTX(file) : metric->ReadAFM(file);
    objects.Register(name, kCategory, metric.Get());
    return metric.Get();
  }
  if (!mustExist) return nullptr;
  const BVString text = "Font metric not found: " + name;
  BVRaise(BVError::NotFound, "BVFontMetric", __LINE__, text.CStr());
}

// Characters.

// Of a font whose texts hold bytes.
void BVFontMetric::FindCharacters() {
  // There are three ways to a code: a font-specific glyph keeps its own, a character of
  // Windows-1252 takes the code there, and the rest take the next place of the alternative
  // encoding until it is full. The euro is thus 0x80 in text, whatever code an AFM file gives its
  // glyph.
  BVArray<Character> characters;
  for (const BVCharMetric& glyph : glyphs_) {
    if (isFontSpecific_) {
      if (glyph.code >= kFirstUncoded) continue;
      characters.Add({static_cast<u16>(glyph.code), {glyph.code, glyph.width, false}});
      continue;
    }
    const u16 character = FindCharacter(glyph.name);
    if (!character) continue;
    const i32 code = ToWindows1252(character);
    if (code >= 0) {
      characters.Add({character, {code, glyph.width, false}});
    } else if (alternatives_.GetCount() < kAlternativeCount) {
      // Counted before the name is added, so that the code and the place in alternatives_ stay in
      // step; MakeSimpleFont writes the names in this order.
      const i32 alternative = kFirstAlternative + alternatives_.GetCount();
      characters.Add({character, {alternative, glyph.width, true}});
      alternatives_.Add(glyph.name);
    }
  }
  const auto find = [&](u16 character) {
    return std::find_if(characters.begin(), characters.end(),
                        [&](const Character& known) { return known.character == character; });
  };
  // A font's own glyph goes before an alias, and an alias whose model is missing is dropped.
  // 0x21A, for instance, takes the code and width of 0x162.
  for (const auto& [character, like] : kAliases) {
    const Character* const model = find(like);
    if (find(character) != characters.end() || model == characters.end()) continue;
    characters.Add({character, model->shown});
  }
  SetCharacters(characters);
  // GetKerning searches by halving, so this must follow the last pair added.
  std::sort(kerns_.GetBuffer(), kerns_.GetBuffer() + kerns_.GetCount());
}

// Splits the characters at 256: the lower ones are found by index, the others by binary search,
// which needs them sorted.
void BVFontMetric::SetCharacters(BVArray<Character> characters) {
  Character* const first = characters.GetBuffer();
  std::stable_sort(first, first + characters.GetCount());
  for (Shown& shown : common_) shown = Shown();
  others_.RemoveAll();
  for (const Character& character : characters) {
    if (character.character < 256) {
      common_[character.character] = character.shown;
    } else {
      others_.Add(character);
    }
  }
  // In a font of bytes the gaps from the space on show "?", while control characters keep -1 and
  // are left out. A Unicode font keeps -1 in its gaps; otherwise a missing "!" would share the
  // glyph of "?" and, being lower, claim it in MakeCharacterMap.
  if (isUnicode_) return;
  for (i32 c = ' '; c < 256; ++c) {
    if (common_[c].code < 0) common_[c] = common_[u8{'?'}];
  }
}

// The reference points into the font's own tables. From 256 on, a missing character gives the
// entry of "?", which is itself -1 in a font that lacks it.
const BVFontMetric::Shown& BVFontMetric::GetShown(u16 character) const {
  if (character < 256) return common_[character];
  const Character* const end = others_.end();
  const Character* found = std::lower_bound(others_.begin(), end, Character{character, {}});
  if (found != end && found->character == character) return found->shown;
  return common_[u8{'?'}];
}

i32 BVFontMetric::GetKerning(u16 first, u16 second) const {
  // "A" before "V" gives 0x00410056. The cast comes first because a u16 would be shifted as a
  // signed int.
  const u32 characters = static_cast<u32>(first) << 16 | second;
  const Kern* const end = kerns_.end();
  const Kern* found = std::lower_bound(kerns_.begin(), end, Kern{characters, 0});
  return found != end && found->characters == characters ? found->amount : 0;
}

i32 BVFontMetric::GetTextWidth(const BVString& text) const {
  const BVArray<u16> units = text.ToWide();  // which end in a 0
  return GetWideTextWidth(units.GetData(), units.GetCount() - 1);
}

i32 BVFontMetric::GetWideTextWidth(const u16* text, i32 count) const {
  // Summed in 64 bits, so that a long text does not wrap around before CheckedIntCast sees the
  // total. Kerning goes by the characters as given, not by what stands in for them.
  i64 width = 0;
  for (i32 i = 0; i < count; ++i) {
    width += GetShown(text[i]).width;
    if (i > 0 && !kerns_.IsEmpty()) width += GetKerning(text[i - 1], text[i]);
  }
  return CheckedIntCast(width);
}

i32 BVFontMetric::GetCodeOfGlyph(const BVString& name) const {
  for (const BVCharMetric& glyph : glyphs_) {
    if (glyph.name == name) return glyph.code;
  }
  return -1;
}

// Files.

void BVFontMetric::ReadAFM(const BVFileSpec& file) {
  ParseAFM(ReadText(file));
  file_ = file;
}

// MakeCompositeFont derives the path of the outlines from file_, which ParseTTX alone leaves
// unset.
void BVFontMetric::ReadTTX(const BVFileSpec& file) {
  ParseTTX(ReadText(file));
  file_ = file;
}

namespace {

// lastCode starts at 255 and numbers the glyphs marked -1: the first gets 256, the next 257. A
// code above lastCode, such as 300 at the start, raises an error, as does the key CH. Other keys,
// such as B, are passed over.
BVCharMetric ParseGlyph(const BVString& line, i32& lastCode) {
  BVCharMetric glyph;
  for (const BVString& field : line.SplitAt(';')) {
    i32 position = 0;
    const BVString key = field.NextToken(position), value = field.NextToken(position);
    if (key == "C") {
      glyph.code = value.ToInt();
      if (glyph.code == -1) glyph.code = ++lastCode;
      if (glyph.code > lastCode) BVRaise(BVError::UndefProc, "BVFontMetric", __LINE__);
    } else if (key == "CH") {
      BVRaise(BVError::UndefProc, "BVFontMetric", __LINE__);
    } else if (key == "WX") {
      glyph.width = std::clamp(value.ToInt(), 0, kWidest);
    } else if (key == "N") {
      glyph.name = value;
    }
  }
  return glyph;
}

}  // namespace

// The keys are views of the names in glyphs_, so the map holds only until that array changes.
// Glyphs whose character is unknown are left out.
BVFontMetric::CharactersByGlyph BVFontMetric::GetCharactersByGlyph() const {
  CharactersByGlyph characters;
  for (const BVCharMetric& glyph : glyphs_) {
    const u16 character =
        isFontSpecific_ ? static_cast<u16>(glyph.code) : FindCharacter(glyph.name);
    if (character) characters.emplace(View(glyph.name), character);
  }
  return characters;
}

// "KPX A V -40"; other lines say nothing about the width of texts.
void BVFontMetric::ParseKern(const BVString& line, const CharactersByGlyph& characters) {
  i32 next = 0;
  if (line.NextToken(next) != "KPX") return;
  // "KPX A V -50" is kept as 0x00410056 with -50. A pair that names a glyph without a character is
  // dropped, since no text can ask for it.
  const BVString first = line.NextToken(next), second = line.NextToken(next);
  const auto a = characters.find(View(first)), b = characters.find(View(second));
  if (a == characters.end() || b == characters.end()) return;
  const i32 amount = std::clamp(line.NextToken(next).ToInt(), -kWidest, kWidest);
  kerns_.Add({static_cast<u32>(a->second) << 16 | b->second, amount});
}

// Walks the lines with a counter: "StartCharMetrics 4" makes the next four lines glyphs, then the
// state falls back to the header, where EndCharMetrics and other unknown keys do nothing. A
// carriage return followed by a line feed yields an empty line in between, which is skipped
// without being counted.
void BVFontMetric::ParseAFM(const BVString& text) {
  enum { kHeader, kGlyphs, kKerns } state = kHeader;
  i32 linesLeft = 0, lastCode = kFirstUncoded - 1;
  CharactersByGlyph characters;
  for (i32 position = 0; position < text.GetLength();) {
    const char* const start = text.CStr() + position;
    const i32 length = static_cast<i32>(std::strcspn(start, "\r\n"));
    position += length + 1;
    if (length == 0) continue;
    const BVString line(start, length);
    i32 next = 0;
    if (state == kHeader) {
      const BVString key = line.NextToken(next);
      if (key == "EndFontMetrics") break;
      if (key == "EncodingScheme") isFontSpecific_ = line.NextToken(next) == "FontSpecific";
      if (key == "StartCharMetrics") state = kGlyphs;
      if (key == "StartKernPairs" || key == "StartKernPairs0") state = kKerns;
      linesLeft = state == kHeader ? 0 : line.NextToken(next).ToInt();
      // Kerning names glyphs, so their lines must come before it in the file. So must
      // EncodingScheme, which decides how glyphs turn into characters.
      if (state == kKerns) characters = GetCharactersByGlyph();
    } else {
      if (state == kGlyphs) glyphs_.Add(ParseGlyph(line, lastCode));
      if (state == kKerns) ParseKern(line, characters);
      --linesLeft;
    }
    if (linesLeft <= 0) state = kHeader;
  }
  FindCharacters();
}

void BVFontMetric::ParseTTX(const BVString& text) {
  BVTinyXMLWriter document;
  document.Parse(text);
  const TiXmlElement* root = document.GetRootElement();
  if (!root) BVRaise(BVError::FormatErr, "BVFontMetric", __LINE__, "Missing root element");
  // An index is the position in GlyphOrder, and texts will hold that number. The keys point into
  // the document, which lives to the end of the function.
  std::unordered_map<std::string_view, i32> indexes;  // of the glyphs, by their names
  const TiXmlElement* element = NeedTable(*root, "GlyphOrder").FirstChildElement();
  for (i32 i = 0; element; element = element->NextSiblingElement(), ++i) {
    indexes.emplace(GetAttribute(*element, "name"), i);
  }
  const auto findIndex = [&](const TiXmlElement& named) {
    const auto found = indexes.find(GetAttribute(named, "name"));
    return found == indexes.end() ? -1 : found->second;
  };
  const TiXmlElement& cmap = NeedTable(*root, "cmap");

  // Widths count in units of the font, nearly always 1000 to the text size.
  const TiXmlElement* head = root->FirstChildElement("head");
  const TiXmlElement* perEm = head ? head->FirstChildElement("unitsPerEm") : nullptr;
  // The clamp also keeps the division below away from 0. With 2000 units a width of 1400 becomes
  // (1400000 + 1000) / 2000 = 700.
  const i32 units = std::clamp(perEm ? ToInt(GetAttribute(*perEm, "value")) : 1000, 16, 16384);
  std::unordered_map<i32, i32> widths;
  element = NeedTable(*root, "hmtx").FirstChildElement();
  for (; element; element = element->NextSiblingElement()) {
    const i32 width = std::clamp(ToInt(GetAttribute(*element, "width")), 0, kWidest);
    // A glyph that GlyphOrder does not list gets the code -1 here, and MakeCompositeFont skips it.
    glyphs_.Add(
        {findIndex(*element), (width * 1000 + units / 2) / units, GetAttribute(*element, "name")});
    widths.emplace(glyphs_.Last().code, glyphs_.Last().width);
  }

  // Of several tables the last one with a character counts, and in it the first entry. Those of
  // other encodings than Unicode would claim codes that they mean other characters with.
  const auto isUnicode = [](const TiXmlElement& table) {
    const char* const platform = table.Attribute("platformID");
    const i32 encoding = ToInt(GetAttribute(table, "platEncID"));
    return !platform || std::strcmp(platform, "0") == 0 ||
           (std::strcmp(platform, "3") == 0 && (encoding == 1 || encoding == 10));
  };
  std::unordered_map<i32, i32> glyphOf;
  for (element = cmap.FirstChildElement(); element; element = element->NextSiblingElement()) {
    if (std::strncmp(element->Value(), "cmap_format_", 12) != 0 || !isUnicode(*element)) continue;
    std::unordered_map<i32, i32> table;
    const TiXmlElement* entry = element->FirstChildElement();
    for (; entry; entry = entry->NextSiblingElement()) {
      // Codes are hexadecimal with or without 0x, so "62" is the letter b.
      table.emplace(ToInt(GetAttribute(*entry, "code"), 16), findIndex(*entry));
    }
    for (const auto& [character, index] : table) glyphOf[character] = index;
  }
  BVArray<Character> characters;
  for (const auto& [character, index] : glyphOf) {
    // Texts are measured in units of 16 bits, so a character above 0xFFFF could not be asked for.
    // An entry without a code reads as 0 and is dropped here too.
    if (character <= 0 || character > 0xFFFF || index < 0) continue;
    const auto width = widths.find(index);
    characters.Add(
        {static_cast<u16>(character), {index, width == widths.end() ? 0 : width->second, false}});
  }
  // Must come before SetCharacters, which fills the gaps with "?" unless this is set.
  isUnicode_ = true;
  SetCharacters(characters);
}
