/*
 * Turns PDF values into the text of a PDF file. WriteIndirect sets the object number, generation
 * and ciphers that strings and streams inside the object rely on, and clears them afterwards;
 * Write picks the form by the value's own type and calls itself for the contents of containers.
 * For a stream, the form of its length is chosen first, then come the dictionary and the data, and
 * only then is a length that was left open filled in, either in the output or in the object that
 * holds it.
 */
#include "pdf/object/ObjectWriter.h"

#include <charconv>
#include <cmath>

#include "base/io/Filter.h"
#include "pdf/object/Output.h"
#include "pdf/object/Syntax.h"

// How the entry "Length" of a stream is written.
enum class PDFObjectWriter::Length {
  kNone,    // the dictionary has no data behind it
  kAsIs,    // it is right
  kObject,  // its object learns the length, and is written later
  kHere,    // as a number that is filled in behind the data
};

namespace {

// Room for the digits of a length that is not known yet. A shorter number leaves blanks behind it,
// which are plain white space to a reader of PDF.
constexpr char kLengthPlace[] = "             ";

// Looked up for every byte of a name or string. The tables differ because a blank or bracket ends
// a name, while a string only has to guard its parentheses, the backslash and a few control
// characters.
struct ByteFlags {
  bool escapeInName[256] = {}, escapeInString[256] = {};

  constexpr ByteFlags() {
    for (int i = 0; i < 256; ++i) escapeInName[i] = i <= ' ' || i > '~';
    for (char c : {'#', '%', '(', ')', '/', '<', '>', '[', ']', '{', '}'}) {
      escapeInName[static_cast<u8>(c)] = true;
    }
    for (char c : {'(', ')', '\\', '\n', '\r', '\t', '\0'}) {
      escapeInString[static_cast<u8>(c)] = true;
    }
  }
};
constexpr ByteFlags kBytes;

void PutHex(PDFOutput& output, u8 byte) {
  constexpr char kDigits[] = "0123456789abcdef";
  output.Put(kDigits[byte >> 4]);
  output.Put(kDigits[byte & 15]);
}

// Bytes of a name or string up to the next one that needs an escape.
const u8* PutPlain(PDFOutput& output, const u8* byte, const u8* end, const bool (&escape)[256]) {
  // Runs without escapes go out in one piece. The result is either end or the byte that the caller
  // has to escape.
  const u8* const start = byte;
  while (byte < end && !escape[*byte]) ++byte;
  if (byte > start) output.Write(start, static_cast<u64>(byte - start));
  return byte;
}

// These end with a delimiter as well as begin with one, so nothing behind them needs a blank.
// References do not count, since they begin with a digit and end with a letter.
bool IsContainerOrString(const PDFObj& value) {
  const PDFObj::Type type = value.GetOwnType();
  return type == PDFObj::kString || type == PDFObj::kArray || type == PDFObj::kDict;
}

// Whether the first character of a value parts it from what stands before it.
bool BeginsWithDelimiter(const PDFObj& value) {
  // A keyword is a name that is written without its slash, so it needs a blank like a number does.
  return IsContainerOrString(value) || (value.GetOwnType() == PDFObj::kName && !value.IsKeyword());
}

// What the library notes in dictionaries is for itself.
bool IsPrivate(PDFAtom key, u32 flags) {
  if (key.CStr()[0] != '_') return false;
  if (key == "_BV_PIXMAP"_pdf) return !(flags & PDFDoc::kKeepPixMaps);
  return key == "_BV_VALUES"_pdf || key == "_BV_MAP"_pdf || key == "_BV_DCTQUALITY"_pdf ||
         key == "_BV_JPXSIZE"_pdf || key == "_BV_PROCESSED"_pdf;
}

// Data that are encoded now get no predictor and no other parameter, but keep the name of their
// cipher, which is a parameter of the first filter.
PDFObj GetParametersToWrite(const PDFObj& parameters, const PDFObj& filter) {
  // For the filters [/Crypt /FlateDecode], parameters [p q] become [p null]: the list keeps its
  // length, because each entry belongs to the filter at the same index. If the cipher is not
  // first, the result is null and WriteDict leaves the entry out.
  const bool isList = filter.GetType() == PDFObj::kArray;
  if (!(isList ? filter.ArrayAt(0) : filter).IsName("Crypt"_pdf)) return PDFObj();
  if (!isList || parameters.GetType() != PDFObj::kArray) return parameters;
  const PDFObj kept = PDFObj::NewArray();
  kept.ArrayAppend(parameters.ArrayAt(0));
  for (i32 i = 1; i < filter.ArraySize(); ++i) kept.ArrayAppend(PDFObj());
  return kept;
}

}  // namespace

// Goes by the type of the value itself, so a reference is written as "12 0 R" and never followed.
// That keeps indirect objects from being copied into each other and cycles through references from
// running on.
void PDFObjectWriter::Write(const PDFObj& value, bool compact, i32 level) {
  switch (value.GetOwnType()) {
    case PDFObj::kNull:
      return output_.Put("null");
    case PDFObj::kInt:
      return output_.PutNumber(value.GetInt64());
    case PDFObj::kReal:
      return WriteReal(value.GetReal(), value.GetDecimals());
    case PDFObj::kBool:
      return output_.Put(value.GetBool() ? "true" : "false");
    case PDFObj::kName:
      if (!value.IsKeyword()) return WriteName(value.GetName());
      return output_.Put(BVTextRef(value.GetName().CStr(), value.GetName().GetLength()));
    case PDFObj::kString:
      return WriteString(value);
    case PDFObj::kRef:
      output_.PutNumber(i64{value.GetObjNum()});
      output_.Put(' ');
      output_.PutNumber(i64{value.GetGen()});
      return output_.Put(" R");
    default:
      break;
  }
  // Only open containers count, as the level is given back at the end. The limit also stops a
  // container that directly holds itself.
  if (++nesting_ > maxNesting_) RaisePDFSyntax("Containers are nested too deep", __LINE__);
  if (value.GetOwnType() == PDFObj::kArray) {
    WriteArray(value, compact, level);
  } else if (value.GetOwnType() == PDFObj::kDict) {
    WriteDict(value, compact, level, Length::kNone);
  } else {
    WriteStream(value, compact, level);
  }
  --nesting_;
}

// Returns the position of the object number in the output, taken before anything is written. The
// fields must be set before Write, since strings and streams below it read them.
u64 PDFObjectWriter::WriteIndirect(u32 number, u32 generation, const PDFObj& value, bool encrypt) {
  const u64 place = output_.Tell();
  number_ = number;
  generation_ = static_cast<u16>(generation);  // as references have it
  encrypt_ = encrypt;
  // One cipher serves all strings of the object. Streams get their own in WriteStream, because
  // that one depends on their dictionary.
  stringCipher_ = encrypt ? doc_->NewCryptFilter(number, generation_, nullptr, false) : nullptr;
  output_.PutNumber(number_);
  output_.Put(' ');
  output_.PutNumber(i64{generation_});
  output_.Put(" obj\n");
  // A damaged file may have a keyword in the place of a value, such as the "endobj" of an object
  // without one.
  Write(value.IsKeyword() ? PDFObj::GetNull() : value, false, 0);
  output_.Put("\nendobj\n");
  number_ = -1;
  encrypt_ = false;
  stringCipher_ = nullptr;
  return place;
}

// Rounds to the given decimals, 6 if negative, and drops what is not needed: 2.3457 with 3
// decimals becomes 2346 thousandths and then "2.346", while 2.5 stays "2.5" and 3.0 becomes "3".
// The table of powers allows at most 14 decimals.
void PDFObjectWriter::WriteReal(double value, i32 decimals) {
  constexpr u64 kPowers[] = {
      1,           10,           100,           1000,           10000,
      100000,      1000000,      10000000,      100000000,      1000000000,
      10000000000, 100000000000, 1000000000000, 10000000000000, 100000000000000};
  // The largest double has 309 digits before the point. With the point and 14 decimals that makes
  // 324 characters, which fits.
  constexpr u64 kLongest = 340;
  // A page may move its numbers beyond all that there are. This is as far as all viewers paint.
  constexpr double kFarAway = 1e7;
  if (!std::isfinite(value)) value = std::isnan(value) ? 0 : std::copysign(kFarAway, value);
  if (value < 0) output_.Put('-');
  value = std::fabs(value);
  if (decimals < 0) decimals = 6;
  char* const text = output_.Reserve(kLongest);
  // Below 1e12 neighbouring doubles are about 0.0001 apart at most, well within the margin of
  // 0.001 around a half. Anything closer to a half, or larger, is left to std::to_chars, which
  // rounds from the exact value.
  char* end;
  // In whole numbers, unless the product may have been rounded to the wrong side of a half.
  constexpr double kExact = 1e12, kSafe = 1e-3;
  const double scaled = value * static_cast<double>(kPowers[decimals]);
  const double fraction = scaled - std::floor(scaled);
  if (scaled < kExact && std::fabs(fraction - 0.5) > kSafe) {
    const u64 number = static_cast<u64>(scaled) + (fraction > 0.5);
    end = std::to_chars(text, text + kLongest, number / kPowers[decimals]).ptr;
    *end = '.';
    // Filled from the right, so zeros behind the point are kept: 105 hundredths leave a rest of 5,
    // written as "05".
    u64 rest = number % kPowers[decimals];
    for (i32 i = decimals; i > 0; --i, rest /= 10) end[i] = static_cast<char>('0' + rest % 10);
    end += decimals + 1;
  } else {
    end = std::to_chars(text, text + kLongest, value, std::chars_format::fixed, decimals).ptr;
    // The loop below strips zeros up to a point. Without one, "100" would shrink to "1".
    if (decimals == 0) *end++ = '.';
  }
  while (end[-1] == '0') --end;
  if (end[-1] == '.') --end;
  // Only now do the characters count as written. What was reserved beyond them is not used.
  output_.Advance(end);
}

void PDFObjectWriter::WriteName(PDFAtom name) {
  output_.Put('/');
  const u8* byte = reinterpret_cast<const u8*>(name.CStr());
  const u8* const end = byte + name.GetLength();
  // "A B" is written as "/A#20B". The mark itself is escaped too, or a name that contains "#20"
  // would be read back with a blank.
  while ((byte = PutPlain(output_, byte, end, kBytes.escapeInName)) < end) {
    output_.Put('#');
    PutHex(output_, *byte++);
  }
}

void PDFObjectWriter::WriteString(const PDFObj& value) {
  const BVArray<u8>& bytes = value.GetStringBytes();
  const u8* byte = bytes.GetData();
  const u8* end = byte + bytes.GetCount();
  // Ciphering comes before escaping, since the ciphered bytes may hold parentheses or line breaks
  // of their own. Without a cipher the bytes are taken straight from the value.
  const BVPtr<BVBuffer> ciphered = stringCipher_ ? BVNew<BVBuffer>() : nullptr;
  if (ciphered) {
    stringCipher_->SetStream(ciphered.Get());
    BVStream::WriteBytes(stringCipher_.Get(), byte, static_cast<u64>(end - byte));
    stringCipher_->Finish();
    // The cipher is used again for the next string, while the buffer ends with this call, so the
    // two have to part here.
    stringCipher_->ReleaseStream();
    byte = ciphered->GetData();
    end = byte + ciphered->GetSize();
  }
  if (value.IsHexString()) {
    output_.Put('<');
    while (byte < end) PutHex(output_, *byte++);
    return output_.Put('>');
  }
  output_.Put('(');
  while ((byte = PutPlain(output_, byte, end, kBytes.escapeInString)) < end) {
    switch (*byte++) {
      case 0:
        // The escape has all three octal digits, so that a digit that follows in the string is not
        // taken as part of it. The plain zero needs its length given, as it would otherwise end
        // the text.
        output_.Put(flags_ & PDFDoc::kEscapeZeros ? BVTextRef("\\000") : BVTextRef("\0", 1));
        break;
      case '\n':
        output_.Put("\\n");
        break;
      // A bare carriage return inside a string is read back as a line feed, so it must not be
      // written as it is.
      case '\r':
        output_.Put("\\r");
        break;
      case '\t':
        output_.Put("\\t");
        break;
      default:
        output_.Put('\\');
        output_.Put(static_cast<char>(byte[-1]));
    }
  }
  output_.Put(')');
}

void PDFObjectWriter::WriteArray(const PDFObj& value, bool compact, i32 level) {
  output_.Put('[');
  const PDFArray& array = *value.AsArray();
  for (i32 i = 0; i < array.GetCount(); ++i) {
    const PDFObj& item = array.At(i);
    // In compact form a blank is left out where a delimiter already parts two items: 1, 2, (a), 3
    // and /N become "[1 2(a)3/N]".
    const bool isParted =
        i == 0 || BeginsWithDelimiter(item) || IsContainerOrString(array.At(i - 1));
    if (!compact || !isParted) output_.Put(' ');
    Write(item, compact, level);
  }
  output_.Put(']');
}

// Returns where the digits of the length belong, or 0 if no room was left for them. Zero cannot be
// a real position, because "<<" always stands before it.
u64 PDFObjectWriter::WriteDict(const PDFObj& value, bool compact, i32 level, Length length) {
  const auto indent = [&](i32 count) {
    for (i32 i = 0; i < count && !compact; ++i) output_.Put('\t');
  };
  u64 lengthPlace = 0;
  const auto putLengthPlace = [&] {
    output_.Put(' ');
    lengthPlace = output_.Tell();
    output_.Put(kLengthPlace);
  };

  output_.Put(compact ? "<<" : "<<\n");
  const PDFDict& dict = *value.AsDict();
  // The dictionary names a filter that the data have not been through yet, so they are encoded on
  // the way out and the old parameters no longer describe them.
  const bool isEncodedNow = value.GetOwnType() == PDFObj::kStream &&
                            !value.AsStream()->GetData().encoded &&
                            !dict.Get("Filter"_pdf).IsNull();
  for (i32 i = 0; i < dict.GetCount(); ++i) {
    const PDFAtom key = dict.KeyAt(i);
    if (IsPrivate(key, flags_)) continue;
    PDFObj parameters;
    const PDFObj* item = &dict.ValueAt(i);
    if (isEncodedNow && key == "DecodeParms"_pdf) {
      parameters = GetParametersToWrite(*item, dict.Get("Filter"_pdf));
      if (parameters.IsNull()) continue;
      item = &parameters;
    }
    indent(level + 1);
    WriteName(key);
    // The old value is dropped and the entry keeps its position among the others.
    if (length == Length::kHere && key == "Length"_pdf) {
      putLengthPlace();
    } else {
      // Compact entries look like "/Type/Page" but "/Count 3", where the digits would otherwise
      // run into the name.
      if (!compact || !BeginsWithDelimiter(*item)) output_.Put(' ');
      Write(*item, compact, level + 1);
    }
    if (!compact) output_.Put('\n');
  }
  // The dictionary had no entry for its length, so one is added at the end.
  if (length == Length::kHere && !lengthPlace) {
    indent(level + 1);
    output_.Put("/Length");
    putLengthPlace();
    if (!compact) output_.Put('\n');
  }
  indent(level);
  output_.Put(">>");
  return lengthPlace;
}

// The entry stays when it is known to be right. Several streams may share an object with their
// length, so that only one which waits for its value is given one.
PDFObjectWriter::Length PDFObjectWriter::GetLengthForm(const PDFObj& value) const {
  // A cipher may change the number of bytes, so a length known beforehand is of no use.
  if (encrypt_) return Length::kHere;
  PDFStream& stream = *value.AsStream();
  const PDFObj& length = stream.GetDict().DictGet("Length"_pdf);
  const PDFObj& number = length.Resolve();
  if (number.GetOwnType() != PDFObj::kInt) return Length::kHere;
  const bool isObject = length.IsRef() && length.GetOwner() == doc_;
  // The value -1 marks a length object that still waits for its number. It is used only if its
  // object number is higher than that of the stream, since a lower one may already have been
  // written; otherwise the length goes into the dictionary itself.
  if (number.IsIntValue(-1)) {
    return isObject && length.GetObjNum() > number_ ? Length::kObject : Length::kHere;
  }
  // The old number can only hold for data that are already encoded. A reference into another
  // document is refused, as its number would mean a different object here.
  const bool isKnown = stream.GetData().encoded && !stream.GetRef().IsRef() &&
                       !stream.GetDict().DictHas("_BV_PIXMAP"_pdf) && (isObject || !length.IsRef());
  if (!isKnown) return Length::kHere;
  // Even then the number has to match the measured size, so a wrong length from a damaged file is
  // replaced.
  return stream.Measure() == static_cast<u64>(number.GetInt64()) ? Length::kAsIs : Length::kHere;
}

void PDFObjectWriter::WriteStream(const PDFObj& value, bool compact, i32 level) {
  const PDFObj& dictionary = value.GetStreamDict();
  const Length form = GetLengthForm(value);
  const u64 place = WriteDict(value, compact, level, form);
  // The keyword must be followed by a line feed, with or without a carriage return before it. The
  // data begin right behind, which is why the start is taken after this.
  output_.Put(compact ? "stream\r\n" : "\nstream\r\n");

  const u64 start = output_.Tell();
  const BVPtr<BVFilter> cipher =
      encrypt_ ? doc_->NewCryptFilter(static_cast<u32>(number_), generation_, &dictionary, false)
               : nullptr;
  if (cipher) cipher->SetStream(&output_);
  BVStream* const target = cipher ? static_cast<BVStream*>(cipher.Get()) : &output_;
  // Images that the library keeps in files of its own have no other data.
  value.WriteStreamData(target, true, PDFStream::kPixMap);
  // Has to come before the length is taken, so that bytes the cipher writes at its end are
  // counted. The line break before "endstream" is not part of the length.
  if (cipher) cipher->Finish();
  const i64 length = static_cast<i64>(output_.Tell() - start);

  output_.Put("\r\nendstream");
  if (form == Length::kHere) {
    output_.Patch(place, BVString().FromInt64(length));
  } else if (form == Length::kObject) {
    const u32 number = dictionary.DictGet("Length"_pdf).GetObjNum();
    // The length object has a higher number and is still to be written. Marking it as changed goes
    // with its new value, which replaces the -1.
    doc_->SetEntryValue(number, doc_->NewInt64(false, length));
    doc_->SetChanged(number, true);
  }
}
