#include "qrun/SpaceNames.h"

#include <algorithm>
#include <string_view>

#include "base/io/ByteReader.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageContents.h"
#include "pdf/object/Doc.h"
#include "pdf/object/ObjEnum.h"
#include "pdf/object/Syntax.h"

namespace {

constexpr PDFAtom kShortNames[] = {"G"_pdf, "RGB"_pdf, "CMYK"_pdf};

// What is damaged ends there.
const auto kIgnoreDamage = [](const BVString&, const PDFObj&) {};

bool IsShortName(const PDFObj& value) {
  return !value.IsKeyword() && std::any_of(std::begin(kShortNames), std::end(kShortNames),
                                           [&](PDFAtom name) { return value.IsName(name); });
}

BVString MakeLongName(PDFAtom name) {
  return BVString("_BVSPACE_") + name.CStr();
}

// Contents that no page lists, such as those of notes, are among them.
class Contents : public ObjEnum {
 public:
  bool Visit(const PDFObj& value) override {
    const PDFObj& own = value.Resolve();
    if (own.GetOwnType() == PDFObj::kStream) {
      const bool isForm = own.DictGet("Subtype"_pdf).IsName("Form"_pdf);
      if (isForm || own.DictGet("PatternType"_pdf).IsIntValue(1)) streams.Add(own);
    } else if (own.GetOwnType() == PDFObj::kDict) {
      const PDFObj glyphs = own.DictGet(own.GetOwner()->InternName("CharProcs"));
      for (i32 i = 0; glyphs.GetType() == PDFObj::kDict && i < glyphs.DictSize(); ++i) {
        const PDFObj& glyph = glyphs.DictValueAt(i).Resolve();
        if (glyph.GetOwnType() == PDFObj::kStream) streams.Add(glyph);
      }
    }
    return true;
  }

  BVArray<PDFObj> streams;
};

// Behind the data of an inline image, which may hold anything. Operators follow, in shorter words
// than data that are written as text.
size_t FindImageEnd(std::string_view text, size_t start) {
  constexpr size_t kLookAhead = 16;
  const auto isText = [](char c) { return IsPDFBlank(c) || (c > ' ' && c <= '~'); };
  for (size_t end = start; (end = text.find("EI", end)) != text.npos; end += 2) {
    const std::string_view rest = text.substr(end + 2, kLookAhead);
    const bool isShort =
        rest.size() < kLookAhead || std::any_of(rest.begin() + 2, rest.end(), IsPDFBlank);
    if (isShort && (rest.empty() || IsPDFBlank(rest[0])) &&
        std::all_of(rest.begin(), rest.end(), isText)) {
      return end + 2;
    }
  }
  return text.size();
}

// The same bytes but for the names. Null when it has none of them.
BVPtr<BVBuffer> Rename(PDFDoc& document, BVStream* content) {
  struct Token {
    PDFObj value;
    size_t start = 0, end = 0;  // with the blanks before it
  };
  const BVPtr<BVBuffer> old = BVNew<BVBuffer>(), renamed = BVNew<BVBuffer>();
  BVStream::Copy(content, old.Get(), 0, 1 << 16);
  const std::string_view text(reinterpret_cast<const char*>(old->GetData()), old->GetSize());
  const auto write = [&renamed](std::string_view bytes) {
    BVStream::WriteBytes(renamed.Get(), bytes.data(), bytes.size());
  };
  BVByteReader reader(old.Get());
  reader.Seek(0, BVStream::kFromStart);
  size_t copied = 0;
  Token last;
  for (bool found = true; found;) {
    Token token{{}, last.end, 0};
    TryPDFEntry([&] { token.value = document.ParseObject(reader, &found); });
    token.end = reader.Tell();
    if (token.value.IsKeyword("ID"_pdf)) {
      token.end = FindImageEnd(text, token.end);
      reader.Seek(static_cast<i64>(token.end), BVStream::kFromStart);
    }
    const bool isSelected = token.value.IsKeyword("cs"_pdf) || token.value.IsKeyword("CS"_pdf);
    if (isSelected && IsShortName(last.value)) {
      write(text.substr(copied, last.start - copied));
      write((" /" + MakeLongName(last.value.GetName()) + " ").CStr());
      copied = last.end;
    }
    last = token;
  }
  if (copied == 0) return nullptr;
  write(text.substr(copied));
  return renamed;
}

}  // namespace

bool HasShortSpaceName(const PDFObj& spaces) {
  return spaces.GetType() == PDFObj::kDict &&
         std::any_of(std::begin(kShortNames), std::end(kShortNames),
                     [&spaces](PDFAtom name) { return spaces.DictHas(name); });
}

void RenameSpaces(PDFDoc& document, const BVArray<PDFObj>& pages, const BVArray<PDFObj>& spaces) {
  for (const PDFObj& some : spaces) {
    for (const PDFAtom name : kShortNames) {
      const PDFObj space = some.DictGet(name);
      if (!space.IsNull()) some.DictSet(document.InternName(MakeLongName(name)), space);
    }
  }
  Contents contents;
  document.ClearVisitMarks();
  TryPDFEntry([&] { document.EnumerateObjects(document.GetRoot(), contents, true); });
  ForEachGoodEntry(contents.streams, [&](const PDFObj& stream) {
    const BVPtr<BVBuffer> renamed =
        Rename(document, OpenPDFContentStream(stream, kIgnoreDamage).Get());
    if (!renamed) return;
    for (const char* key : {"Filter", "DecodeParms"}) stream.DictRemove(document.InternName(key));
    stream.SetStreamData(renamed, false);
  });
  ForEachGoodEntry(pages, [&](const PDFObj& page) {
    const BVPtr<BVBuffer> renamed =
        Rename(document, OpenPDFPageContents(page.DictGet("Contents"_pdf), kIgnoreDamage).Get());
    if (renamed) {
      page.DictSet("Contents"_pdf, NewPDFContentStream(&document, renamed->GetString()));
    }
  });
}
