// PDF syntax: tokens, values, and the streams behind dictionaries.
#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "base/core/Numbers.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Limits.h"
#include "pdf/object/Syntax.h"

namespace {

bool IsDigit(i32 byte) {
  return byte >= '0' && byte <= '9';
}

i32 GetHexDigit(i32 byte) {
  if (IsDigit(byte)) return byte - '0';
  const i32 lower = byte | 0x20;
  return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
}

// The bytes of one token. Nearly all tokens are only looked at, where the input holds them; others
// are collected here, and few of these need a block of memory.
class TokenText {
 public:
  TokenText() = default;
  TokenText(const TokenText&) = delete;
  TokenText& operator=(const TokenText&) = delete;

  void Put(i32 byte) {
    if (size_ == capacity_) Grow();
    room_[size_++] = static_cast<u8>(byte);
    data_ = room_;
  }
  // All bytes of the token, which stay where they are.
  void Show(const u8* begin, const u8* end) {
    data_ = begin;
    size_ = static_cast<i32>(end - begin);
  }
  void Clear() { size_ = 0; }
  const u8* GetData() const { return data_; }
  i32 GetSize() const { return size_; }
  BVTextRef GetText() const { return BVTextRef(reinterpret_cast<const char*>(data_), size_); }
  bool Is(BVTextRef text) const { return GetText() == text; }

 private:
  void Grow() {
    const bool isFirst = block_.IsEmpty();
    block_.SetSizeUninitialized(CheckedIntCast(i64{2} * capacity_));
    if (isFirst) std::memcpy(block_.GetBuffer(), inside_, sizeof inside_);
    room_ = block_.GetBuffer();
    capacity_ = block_.GetCount();
  }

  const u8* data_ = inside_;
  u8* room_ = inside_;
  i32 size_ = 0, capacity_ = sizeof inside_;
  u8 inside_[256];
  BVArray<u8> block_;
};

// Goes to the next byte that is neither blank nor part of a comment, and answers it, or -1.
i32 SkipBlanks(BVByteReader& input) {
  i32 byte;
  while ((byte = input.Peek()) >= 0) {
    if (byte == '%') {
      while (byte >= 0 && byte != '\n' && byte != '\r') byte = input.Get();
    } else if (IsPDFBlank(byte)) {
      input.Get();
    } else {
      break;
    }
  }
  return byte;
}

// What stands behind a backslash: a letter or digits for one byte, or a line end, which is none.
void ReadEscape(BVByteReader& input, TokenText& text) {
  const i32 byte = input.Get();
  switch (byte) {
    case 'n':
      return text.Put('\n');
    case 'r':
      return text.Put('\r');
    case 't':
      return text.Put('\t');
    case 'b':
      return text.Put('\b');
    case 'f':
      return text.Put('\f');
    case '\r':
      if (input.Peek() == '\n') input.Get();
      return;
    case '\n':
    case -1:
      return;
    default:
      break;
  }
  if (byte < '0' || byte > '7') return text.Put(byte);
  i32 code = byte - '0';
  for (i32 i = 0; i < 2 && input.Peek() >= '0' && input.Peek() <= '7'; ++i) {
    code = 8 * code + input.Get() - '0';
  }
  text.Put(code & 0xFF);
}

// A string in parentheses, behind the first one. A string that the input cuts off ends there.
void ReadLiteral(BVByteReader& input, TokenText& text) {
  const u8* end;
  const u8 *const begin = input.GetHeld(end), *at = begin;
  while (at < end && *at != ')' && *at != '(' && *at != '\\' && *at != '\r') ++at;
  if (at < end && *at == ')') {
    text.Show(begin, at);
    return input.SkipTo(at + 1);
  }
  for (i32 depth = 0, byte; (byte = input.Get()) >= 0;) {
    if (byte == '(') ++depth;
    if (byte == ')' && --depth < 0) return;
    if (byte == '\\') {
      ReadEscape(input, text);
    } else if (byte == '\r') {  // every line end is a line feed
      if (input.Peek() == '\n') input.Get();
      text.Put('\n');
    } else {
      text.Put(byte);
    }
  }
}

// A string of digits, behind "<". False when a second "<" follows: this begins a dictionary.
bool ReadHex(BVByteReader& input, TokenText& text) {
  i32 first = -1;
  for (i32 byte; (byte = input.Get()) >= 0;) {
    if (byte == '>') {
      if (first >= 0) text.Put(first << 4);
      return true;
    }
    if (byte == '<' && first < 0 && text.GetSize() == 0) return false;
    const i32 digit = GetHexDigit(byte);
    if (digit < 0) continue;
    if (first < 0) {
      first = digit;
    } else {
      text.Put(first << 4 | digit);
      first = -1;
    }
  }
  return true;
}

void ReadRegular(BVByteReader& input, TokenText& text) {
  const u8* end;
  const u8 *const begin = input.GetHeld(end), *at = begin;
  while (at < end && IsPDFRegular(*at)) ++at;
  if (at < end) {
    text.Show(begin, at);
    return input.SkipTo(at);
  }
  for (i32 byte; IsPDFRegular(byte = input.Peek()); input.Get()) text.Put(byte);
}

// A "#" stands for itself unless two digits follow: old files have it in their names.
void UnescapeName(TokenText& text) {
  const i32 size = text.GetSize();
  if (!std::memchr(text.GetData(), '#', static_cast<size_t>(size))) return;
  const BVArray<u8> data(text.GetData(), size);
  text.Clear();
  for (i32 i = 0; i < size; ++i) {
    const i32 high = data[i] == '#' && i + 2 < size ? GetHexDigit(data[i + 1]) : -1;
    const i32 low = high >= 0 ? GetHexDigit(data[i + 2]) : -1;
    text.Put(low >= 0 ? high << 4 | low : data[i]);
    if (low >= 0) i += 2;
  }
}

// Reads an optional sign, digits and at most one point; either run of digits may be missing. Whole
// numbers that 64 bits cannot hold become reals.
bool ParseNumber(const TokenText& text, PDFObj& value) {
  constexpr double kPowers[] = {1,   1e1, 1e2,  1e3,  1e4,  1e5,  1e6,  1e7,
                                1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14, 1e15};
  const u8 *at = text.GetData(), *const end = at + text.GetSize(), *point = nullptr;
  const bool isNegative = *at == '-';
  if (isNegative || *at == '+') ++at;
  const u8* const start = at;
  i64 all = 0, digits = 0;  // the latter without the zeros that end a fraction
  i32 decimals = 0;
  bool allFit = true, fits = true;
  for (; at < end; ++at) {
    if (*at == '.' && !point) {
      point = at;
      continue;
    }
    if (!IsDigit(*at)) return false;
    allFit = allFit && !__builtin_mul_overflow(all, 10, &all) &&
             !__builtin_add_overflow(all, *at - '0', &all);
    if (point && *at == '0') continue;
    digits = all;
    fits = allFit;
    if (point) decimals = static_cast<i32>(at - point);
  }
  if (!point && fits) {
    value = PDFObj(isNegative ? -digits : digits);
    return true;
  }
  double number;
  if (fits && digits < i64{1} << 53 && decimals <= 15) {  // one division rounds correctly
    number = static_cast<double>(digits) / kPowers[decimals];
  } else {
    const char* const first = reinterpret_cast<const char*>(start);
    const BVString longNumber(first, static_cast<i32>(end - start));
    number = std::min(ScanDouble(longNumber.CStr()), std::numeric_limits<double>::max());
  }
  value = PDFObj(isNegative ? -number : number);
  value.SetDecimals(decimals);
  return true;
}

// A number, a boolean or null; false for any other word.
bool ParseConstant(const TokenText& text, PDFObj& value) {
  switch (text.GetData()[0]) {
    case 't':
      if (!text.Is("true")) return false;
      value = true;
      return true;
    case 'f':
      if (!text.Is("false")) return false;
      value = false;
      return true;
    case 'n':
      if (!text.Is("null")) return false;
      value = PDFObj();
      return true;
    case '+':
    case '-':
    case '.':
      return ParseNumber(text, value);
    default:
      return IsDigit(text.GetData()[0]) && ParseNumber(text, value);
  }
}

// The word that a bracket is on its own, or none.
PDFAtom GetBracket(i32 byte) {
  switch (byte) {
    case '[':
      return "["_pdf;
    case ']':
      return "]"_pdf;
    case '{':
      return "{"_pdf;
    case '}':
      return "}"_pdf;
    default:
      return PDFAtom();
  }
}

enum class TokenForm { kWord, kName, kLiteral, kHex };

// The bytes of a token without what encloses them.
TokenForm ReadText(BVByteReader& input, i32 first, TokenText& text) {
  if (IsPDFRegular(first)) {
    ReadRegular(input, text);
    return TokenForm::kWord;
  }
  input.Get();
  if (first == '(') {
    ReadLiteral(input, text);
    return TokenForm::kLiteral;
  }
  if (first == '/') {
    ReadRegular(input, text);
    UnescapeName(text);
    return TokenForm::kName;
  }
  if (first == '<' && ReadHex(input, text)) return TokenForm::kHex;
  text.Put(first);
  if (first == '<') {
    text.Put('<');
  } else if (first == '>' && input.Peek() == '>') {
    text.Put(input.Get());
  }
  return TokenForm::kWord;
}

// The data of streams and inline images begin behind the blank or the line end that ends the
// keyword. Streams may have both.
void SkipBlankBehind(BVByteReader& input, bool isStream) {
  if (!IsPDFBlank(input.Peek())) return;
  i32 blank = input.Get();
  if (isStream && blank != '\n' && blank != '\r' && input.Peek() == '\r') blank = input.Get();
  if ((isStream && blank != '\n') || blank == '\r') {
    if (input.Peek() == '\n') input.Get();
  }
}

void CheckKind(const PDFObj& value, PDFDoc::TokenKind kind) {
  const char* type = "null";
  bool fits = false;
  switch (value.GetOwnType()) {
    case PDFObj::kInt:
    case PDFObj::kReal:
      type = "number";
      fits = kind == PDFDoc::kNumber ||
             (kind == PDFDoc::kInteger && value.GetOwnType() == PDFObj::kInt);
      break;
    case PDFObj::kBool:
      type = "boolean", fits = kind == PDFDoc::kBoolean;
      break;
    case PDFObj::kName:
      type = "name", fits = kind == PDFDoc::kNameKind;
      break;
    case PDFObj::kString:
      type = "string", fits = kind == PDFDoc::kStringKind;
      break;
    default:
      break;
  }
  if (fits) return;
  ThrowPDFError(pdfSynErrSyntax, BVString("Unexpected ") + type + " object", nullptr, 0);
}

bool IsOpening(const PDFObj& token) {
  return token.IsKeyword("<<"_pdf) || token.IsKeyword("["_pdf);
}

bool EndsWithNumbers(const BVArray<PDFObj>& items, i32 first) {
  const i32 count = items.GetCount();
  return count - first >= 2 && items.GetAt(count - 2).GetOwnType() == PDFObj::kInt &&
         items.GetAt(count - 1).GetOwnType() == PDFObj::kInt;
}

// "12 0 R": the numbers are the last two items of the container.
PDFObj TakeRef(PDFDoc* doc, BVArray<PDFObj>& items, i32 first, i64 maxNumber) {
  if (items.GetCount() - first < 2) RaisePDFSyntax("Unexpected R", __LINE__);
  i64 numbers[2];
  for (i64& number : numbers) {
    const PDFObj& item = items.GetData()[items.GetCount() - 1];
    if (item.GetOwnType() != PDFObj::kInt && item.GetOwnType() != PDFObj::kReal) {
      ThrowPDFError(pdfErrExpectedNumber, "pdfErrExpectedNumber", "PDFObj", 264);
    }
    number = item.GetInt64();
    items.RemoveLast();
  }
  // No object can have such a number.
  if (numbers[1] < 0 || numbers[1] > maxNumber) return PDFObj();
  return doc->MakeRefValue(static_cast<u32>(numbers[1]), static_cast<u32>(numbers[0]));
}

// Notes of this library steer a run, and a stranger may write them into a file. The files that
// "_BV_PIXMAP" names are checked on their own.
bool IsForeignNote(const PDFObj& key) {
  if (key.GetOwnType() != PDFObj::kName || key.GetName().CStr()[0] != '_') return false;
  return std::strncmp(key.GetName().CStr(), "_BV_", 4) == 0 && !key.IsName("_BV_PIXMAP"_pdf);
}

// In damaged dictionaries: passes over what is no name in the place of a key, and over a last key
// without a value. Answers the number of items that stay.
i32 KeepPairs(PDFObj* items, i32 count) {
  i32 kept = 0;
  for (i32 i = 0; i + 1 < count;) {
    if (items[i].GetOwnType() != PDFObj::kName || items[i].IsKeyword()) {
      ++i;
      continue;
    }
    for (const i32 end = i + 2; i < end; ++i, ++kept) {
      if (kept != i) items[kept] = std::move(items[i]);
    }
  }
  return kept;
}

// Moves the items into the container that ends with the keyword.
PDFObj MakeContainer(PDFAtom end, PDFObj* items, i32 count, bool keepsNotes) {
  if (end == "]"_pdf) return PDFObj::NewComplex(PDFObj::kArray, BVNew<PDFArray>(items, count));
  if (count % 2 != 0) RaisePDFSyntax("Unexpected >>", __LINE__);
  for (i32 i = 0; i < count && !keepsNotes; i += 2) {
    if (IsForeignNote(items[i])) items[i + 1] = PDFObj();
  }
  return PDFObj::NewComplex(PDFObj::kDict, BVNew<PDFDict>(items, count));
}

}  // namespace

bool PDFDoc::ReadToken(BVByteReader& input, PDFObj& value, TokenKind kind, bool eofIsError,
                       bool raw) {
  const i32 first = SkipBlanks(input);
  if (first < 0) {
    if (eofIsError) {
      ThrowPDFError(pdfErrUnexpectedEOF, "Unexpected EOF while reading object", "PDFDoc", __LINE__);
    }
    return false;
  }
  const PDFAtom bracket = GetBracket(first);
  if (bracket && !raw && kind == kAny) {
    input.Get();
    value = PDFObj(bracket, false);
    return true;
  }
  TokenText text;
  const TokenForm form = ReadText(input, first, text);
  if (raw || form == TokenForm::kLiteral || form == TokenForm::kHex) {
    value = PDFObj::NewComplex(PDFObj::kString,
                               BVNew<PDFString>(BVArray<u8>(text.GetData(), text.GetSize()),
                                                form == TokenForm::kHex && !raw));
    value.SetOwner(this);
  } else if (form == TokenForm::kName || !ParseConstant(text, value)) {
    value = PDFObj(InternName(text.GetText()), form == TokenForm::kName);
  }
  // From here on the input may have forgotten the text.
  if (IsPDFRegular(first)) SkipBlankBehind(input, value.IsKeyword("stream"_pdf));
  if (kind != kAny) CheckKind(value, kind);
  return true;
}

PDFObj PDFDoc::ParseObject(BVByteReader& input, bool* found) {
  return ParseValue(input, found, &input != &reader_);
}

// Containers are kept on a stack of items instead of calls within calls. The keyword at its end
// decides whether one is an array or a dictionary. In a damaged file a stray word costs no more
// than itself, and containers that are open at the end of their object end there.
PDFObj PDFDoc::ParseValue(BVByteReader& input, bool* found, bool keepsNotes, bool* isDamaged) {
  PDFObj token;
  const bool isThere = ReadToken(input, token, kAny, false);
  if (found) *found = isThere;
  if (!isThere && found) return PDFObj();
  if (isThere && !IsOpening(token)) return token;
  struct Opened {
    i32 start;
    PDFAtom end;
  };
  constexpr i32 kFewItems = 60, kFewLevels = 8;
  BVArray<PDFObj> items;
  items.Reserve(kFewItems);
  BVArray<Opened> opened;
  opened.Reserve(kFewLevels);
  const auto noteDamage = [&] {
    if (isDamaged) *isDamaged = true;
  };
  const auto close = [&](PDFAtom end) {
    const i32 start = opened.Last().start;
    PDFObj* const first = items.GetBuffer() + start;
    i32 count = items.GetCount() - start;
    if (forgiving_ && end == ">>"_pdf) {
      if (count == 1 && first->GetOwnType() == PDFObj::kDict) {  // it was opened twice
        noteDamage();
        PDFObj inner = std::move(*first);
        opened.RemoveLast();
        items.RemoveLast();
        return inner;
      }
      const i32 kept = KeepPairs(first, count);
      if (kept < count) noteDamage();
      count = kept;
    }
    PDFObj container = MakeContainer(end, first, count, keepsNotes);
    container.SetOwner(this);
    opened.RemoveLast();
    items.SetSize(start, items.GetCapacity());
    return container;
  };
  const bool mayEndEarly = forgiving_ && &input == &reader_;
  u64 position = 0;
  const auto readNext = [&] {
    if (mayEndEarly) {
      const i32 first = SkipBlanks(input);
      if (first == 'e' || first == 's') position = input.Tell();
    }
    return ReadToken(input, token, kAny, false);
  };
  for (bool more = isThere; more; more = readNext()) {
    if (!token.IsKeyword()) {
      items.Add(std::move(token));
      continue;
    }
    const PDFAtom word = token.GetName();
    if (IsOpening(token)) {
      if (opened.GetCount() >= maxNesting_) {
        RaisePDFSyntax("Containers are nested too deep", __LINE__);
      }
      opened.Add({items.GetCount(), word == "["_pdf ? "]"_pdf : ">>"_pdf});
    } else if (word == "R"_pdf && forgiving_ && !EndsWithNumbers(items, opened.Last().start)) {
      noteDamage();  // nobody could read it in a saved file
    } else if (word == "R"_pdf) {
      PDFObj reference = TakeRef(this, items, opened.Last().start, maxNumber_);
      items.Add(keepsNotes ? std::move(reference) : CheckFileRef(std::move(reference)));
    } else if (word == ">>"_pdf || word == "]"_pdf) {
      if (mayEndEarly && word != opened.Last().end) {  // one is missing, or this one is too much
        noteDamage();
        if (std::none_of(opened.begin(), opened.end(),
                         [word](const Opened& each) { return each.end == word; })) {
          continue;
        }
        while (opened.Last().end != word) items.Add(close(opened.Last().end));
      }
      PDFObj container = close(word);
      if (opened.IsEmpty()) return container;
      items.Add(std::move(container));
    } else if (mayEndEarly && (word == "endobj"_pdf || word == "stream"_pdf)) {
      noteDamage();
      input.Seek(static_cast<i64>(position), BVStream::kFromStart);
      while (opened.GetCount() > 1) items.Add(close(opened.Last().end));
      return close(opened.Last().end);
    } else {
      items.Add(std::move(token));
    }
  }
  ThrowPDFError(pdfErrUnexpectedEOF, "Unexpected EOF while trying to read an object", "PDFDoc",
                __LINE__);
}

PDFObj PDFDoc::CheckFileRef(PDFObj reference) {
  const u32 number = reference.IsRef() ? reference.GetObjNum() : 0;
  const i32 count = fileObjectCount_ ? fileObjectCount_ : table_.GetCount();
  if (number < static_cast<u32>(count)) return reference;
  if (number < static_cast<u32>(table_.GetCount())) return PDFObj();  // a new object has it
  if (number >= missingNumbers_.size()) missingNumbers_.resize(number + 1);
  missingNumbers_[number] = true;
  return reference;
}

PDFObj PDFDoc::ParseObjectAndStream(BVByteReader& input, bool copyData) {
  const PDFObj value = ParseObject(input);
  if (value.GetOwnType() != PDFObj::kDict) return value;
  return ReadStreamBody(input, value, copyData, true);
}

PDFObj PDFDoc::ParseString(const BVString& text) {
  const BVPtr<BVBuffer> buffer = BVNew<BVBuffer>(text.CStr(), static_cast<u64>(text.GetLength()));
  BVByteReader input(buffer.Get());
  return ParseObjectAndStream(input, true);
}

PDFObj PDFDoc::ReadStreamBody(BVByteReader& input, const PDFObj& dictionary, bool copyData,
                              bool findEnd) {
  // Where "endobj" was forgotten, the next object follows and must stay whole.
  SkipBlanks(input);
  if (input.Peek() != 's') return dictionary;
  PDFObj word;
  ReadToken(input, word);
  if (!word.IsKeyword("stream"_pdf)) return dictionary;
  PDFStreamData data{BVPtr<BVStream>(input.GetStream(), false), input.Tell(),
                     PDFStreamData::kAsFileSays, true};
  const u64 offset = data.offset;
  const BVPtr<PDFStream> stream = BVNew<PDFStream>(dictionary, std::move(data));
  if (findEnd) {
    const u64 size = stream->Measure();
    // An object that comes later in the file may know better.
    const PDFObj& length = dictionary.DictGet("Length"_pdf);
    if (!length.IsRef() || !length.Resolve().IsNull()) {
      dictionary.DictSet("Length"_pdf, static_cast<i64>(size));
    }
    if (copyData) stream->CopyData();
    input.Seek(static_cast<i64>(offset + size), BVStream::kFromStart);
  }
  PDFObj value = PDFObj::NewComplex(PDFObj::kStream, stream);
  value.SetOwner(this);
  return value;
}
