// Character sets: UTF-8, UTF-16 and UTF-32, Latin-1, Mac OS Roman, ASCII.
#include "base/core/String.h"

namespace {

// ToUTF16 puts this in place of a value beyond the last code point, DecodeUnits in place of half a
// surrogate pair.
constexpr u32 kReplacement = 0xFFFD;
constexpr u32 kLastCodePoint = 0x10FFFF;

// Mac OS Roman to Latin-1 for the bytes from 0x80 on. Characters without a Latin-1 form take the
// places that Latin-1 leaves to control characters, and each byte is taken once: nothing is lost on
// the way there and back.
constexpr u8 kMacToLatin[128] = {
    0xC4, 0xC5, 0xC7, 0xC9, 0xD1, 0xD6, 0xDC, 0xE1, 0xE0, 0xE2, 0xE4, 0xE3, 0xE5, 0xE7, 0xE9, 0xE8,
    0xEA, 0xEB, 0xED, 0xEC, 0xEE, 0xEF, 0xF1, 0xF3, 0xF2, 0xF4, 0xF6, 0xF5, 0xFA, 0xF9, 0xFB, 0xFC,
    0xBE, 0xB0, 0xA2, 0xA3, 0xA7, 0x82, 0xB6, 0xDF, 0xAE, 0xA9, 0x8E, 0xB4, 0xA8, 0xAD, 0xC6, 0xD8,
    0x8D, 0xB1, 0xB2, 0xB3, 0xA5, 0xB5, 0xA6, 0x87, 0x9F, 0xB9, 0xBC, 0xAA, 0xBA, 0xBD, 0xE6, 0xF8,
    0xBF, 0xA1, 0xAC, 0x92, 0x80, 0x81, 0x8C, 0xAB, 0xBB, 0x83, 0xA0, 0xC0, 0xC3, 0xD5, 0x91, 0x93,
    0xD0, 0x84, 0x96, 0x94, 0x95, 0x90, 0xF7, 0xD7, 0xFF, 0x99, 0x98, 0xA4, 0x86, 0xDD, 0xDE, 0x97,
    0x88, 0xB7, 0x89, 0x8B, 0x8A, 0xC2, 0xCA, 0xC1, 0xCB, 0xC8, 0xCD, 0xCE, 0xCF, 0xCC, 0xD3, 0xD4,
    0xF0, 0xD2, 0xDA, 0xDB, 0xD9, 0x9B, 0x9A, 0x85, 0xAF, 0x9D, 0x9C, 0x9E, 0xB8, 0xFD, 0xFE, 0x8F};

struct UpperHalf {
  u8 bytes[128] = {};
};

// Each entry serves as an index after 0x80 is taken off, so the table must hold no byte below 0x80
// and each upper byte once; a byte left out would leave a 0 in the inverse. Entry 0x0E is 0xE9, so
// slot 0x69 receives 0x8E.
constexpr UpperHalf Invert(const u8 (&table)[128]) {
  UpperHalf inverse;
  for (int i = 0; i < 128; ++i) inverse.bytes[table[i] - 0x80] = static_cast<u8>(0x80 + i);
  return inverse;
}

constexpr UpperHalf kLatinToMac = Invert(kMacToLatin);

// Indexed by the byte less 0x80, with one character for each: 0xA9 is entry 0x29, 'c'. The 129th
// place is the literal's closing 0.
constexpr char kLatinToASCII[129] =
    "????????????????"
    "????????????????"
    " ?cLoY|S?ca?- R-"
    "o?23'm?. 1o>????"
    "AAAAAAACEEEEIIII"
    "DNOOOOOxOUUUUY?s"
    "aaaaaaaceeeeiiii"
    "onooooo/ouuuuypy";

// Bytes below 0x80 pass unchanged and the others go through `table`, which must have 128 entries.
// One byte gives one byte, so the length stays. For an empty text NewText returns null, and the
// loop never writes through it.
BVString MapUpperHalf(const BVString& text, const u8* table) {
  const i32 length = text.GetLength();
  const char* from = text.CStr();
  BVString result;
  char* to = result.NewText(length);
  for (i32 i = 0; i < length; ++i) {
    const u8 byte = static_cast<u8>(from[i]);
    to[i] = static_cast<char>(byte < 0x80 ? byte : table[byte - 0x80]);
  }
  return result;
}

// Length of the sequence that a byte starts; 0 for a byte that starts none.
constexpr int SequenceLength(u8 lead) {
  // Sequences of five and six bytes are accepted here although they lie beyond the last code
  // point; the callers decide what becomes of such values. 0xFE and 0xFF count as starting six.
  if (lead < 0x80) return 1;
  if (lead < 0xC0) return 0;
  if (lead < 0xE0) return 2;
  if (lead < 0xF0) return 3;
  if (lead < 0xF8) return 4;
  return lead < 0xFC ? 5 : 6;
}

constexpr bool IsContinuation(u8 byte) {
  return (byte & 0xC0) == 0x80;
}

// Calls `take` with each code point. A byte that starts no sequence is read as the start of a
// sequence of five, and a sequence that breaks off gives what it held.
template <class Take>
void DecodeUTF8(const BVString& text, BVString* errors, Take take) {
  // The bits of the lead byte that belong to the value, by sequence length.
  constexpr u8 kPayload[7] = {0x3F, 0x7F, 0x1F, 0x0F, 0x07, 0x03, 0x01};
  const u8* const bytes = reinterpret_cast<const u8*>(text.CStr());
  const i32 length = text.GetLength();
  // A zero byte ends the text even before its length is reached. Each round uses up at least one
  // byte, so `take` is called at most once per byte; UTF8ToLatin1 relies on that for its room.
  for (i32 i = 0; i < length && bytes[i];) {
    int sequence = SequenceLength(bytes[i]);
    if (sequence == 0) {
      if (errors) *errors += BVString::Format("Bad UTF8 start character at %d\n", i);
      sequence = 5;
    }
    u32 value = bytes[i++] & kPayload[sequence];
    // `sequence` counts the bytes still expected, the lead included. A byte that does not continue
    // is left unread, so the outer loop takes it as the next start. In "\x80z" the stray byte
    // gives 0, then 'z' breaks the sequence and is decoded by itself.
    for (; sequence > 1 && i < length && bytes[i]; --sequence, ++i) {
      if (!IsContinuation(bytes[i])) {
        if (errors) *errors += BVString::Format("Unexpected UTF8 start character at %d\n", i);
        break;
      }
      // C3 A9 gives 0x03 << 6 | 0x29 = 0xE9. Even six bytes fill only 31 bits, so nothing is
      // shifted out.
      value = value << 6 | (bytes[i] & 0x3F);
    }
    take(value);
  }
}

// Writes one to four bytes without a closing 0 and returns the place after them. The last branch
// has room for 21 bits, so callers must keep larger values away. 0xE9 becomes C3 A9.
char* EncodeUTF8(char* to, u32 value) {
  if (value < 0x80) {
    *to++ = static_cast<char>(value);
  } else if (value < 0x800) {
    *to++ = static_cast<char>(0xC0 | value >> 6);
    *to++ = static_cast<char>(0x80 | (value & 0x3F));
  } else if (value < 0x10000) {
    *to++ = static_cast<char>(0xE0 | value >> 12);
    *to++ = static_cast<char>(0x80 | (value >> 6 & 0x3F));
    *to++ = static_cast<char>(0x80 | (value & 0x3F));
  } else {
    *to++ = static_cast<char>(0xF0 | value >> 18);
    *to++ = static_cast<char>(0x80 | (value >> 12 & 0x3F));
    *to++ = static_cast<char>(0x80 | (value >> 6 & 0x3F));
    *to++ = static_cast<char>(0x80 | (value & 0x3F));
  }
  return to;
}

// The two overloads let the templates below swap a unit by its type alone.
u16 Swap(u16 value) {
  return SwapBytes16(value);
}
u32 Swap(u32 value) {
  return SwapBytes32(value);
}

// One unit of data that need not be aligned.
template <class Unit>
u32 ReadUnit(const u8* data, bool swapped) {
  Unit unit;
  std::memcpy(&unit, data, sizeof unit);
  return swapped ? Swap(unit) : unit;
}

// Dropping ten bits leaves the number of a block of 1024 values, so one comparison covers 0xD800
// to 0xDBFF.
constexpr bool IsHighSurrogate(u32 value) {
  return value >> 10 == 0xD800 >> 10;
}
constexpr bool IsLowSurrogate(u32 value) {
  return value >> 10 == 0xDC00 >> 10;
}

// Stops at the first zero unit, joins surrogate pairs and writes UTF-8 into a buffer made for the
// worst case. Pairs are joined in 32-bit data as well.
template <class Unit>
BVString DecodeUnits(const u8* data, i64 count, bool swapped) {
  // A 16-bit unit takes at most three bytes of UTF-8, a pair of them four.
  const i64 room = count * (sizeof(Unit) == 2 ? 3 : 4);
  BVString text;
  char* const start = text.NewText(CheckedIntCast(room));
  char* to = start;
  for (i64 i = 0; i < count; ++i) {
    u32 value = ReadUnit<Unit>(data + i * sizeof(Unit), swapped);
    if (value == 0) break;
    // The check of `i + 1` keeps the look ahead inside the data; a high half in the last unit
    // falls through to the replacement.
    if (IsHighSurrogate(value) && i + 1 < count) {
      const u32 next = ReadUnit<Unit>(data + (i + 1) * sizeof(Unit), swapped);
      if (IsLowSurrogate(next)) {
        // D83D DE00 gives 0x3D << 10 | 0x200 = 0xF600, and with 0x10000 added 0x1F600.
        value = 0x10000 + ((value & 0x3FF) << 10 | (next & 0x3FF));
        ++i;
      }
    }
    // A joined pair is 0x10000 or more by now, so only halves without a partner are caught. The
    // replacement takes three bytes, which the room allows for.
    if (IsHighSurrogate(value) || IsLowSurrogate(value)) value = kReplacement;
    // 32-bit units beyond the last code point are left out without a replacement.
    if (value <= kLastCodePoint) to = EncodeUTF8(to, value);
  }
  return BVString(start, static_cast<i32>(to - start));  // mostly a third of the room
}

// True when the data begin with a byte-order mark; `swapped` then tells whose order it is.
template <class Unit>
bool ReadMark(const u8* data, i64 size, bool& swapped) {
  if (size < static_cast<i64>(sizeof(Unit))) return false;
  // The mark is tried in the machine's own order first. Without a mark `swapped` keeps the
  // caller's value, which FromUnicode needs.
  for (const bool other : {false, true}) {
    if (ReadUnit<Unit>(data, other) != 0xFEFF) continue;
    swapped = other;
    return true;
  }
  return false;
}

// Adds the closing 0 and brings the units into the order that was asked for.
template <class Unit>
void FinishUnits(BVArray<Unit>& units, i32 byteOrder) {
  // A text whose last decoded value is 0 gets no second one.
  if (units.IsEmpty() || units.GetAt(units.GetCount() - 1) != 0) units.Add(0);
  if (byteOrder == GetByteOrder()) return;
  Unit* unit = units.GetBuffer();
  // The mark was added as 0xFEFF in the machine's order and is swapped here with the rest.
  for (i32 i = 0; i < units.GetCount(); ++i) unit[i] = Swap(unit[i]);
}

}  // namespace

// A negative count means that the text runs to its first zero unit. A mark at the start is taken
// off by FromUnicode.
BVString::BVString(const u16* text, i32 count) {
  if (!text) return;
  if (count < 0) {
    for (count = 0; text[count];) ++count;
  }
  FromUnicode(text, i64{2} * count, 2);
}

// Counts stray continuation bytes and each byte that fails to continue a sequence. Unlike
// DecodeUTF8 it does not start afresh at such a byte but counts it as part of the sequence: E9
// followed by a blank and 'a' makes two errors.
i32 BVString::CountUTF8Errors() const {
  const u8* byte = reinterpret_cast<const u8*>(CStr());
  i32 errors = 0;
  while (*byte) {
    const i32 before = errors;
    const int sequence = SequenceLength(*byte++);
    if (sequence == 0) ++errors;
    for (int i = 1; i < sequence; ++i, ++byte) {
      // The end of the text breaks a sequence only if nothing else has broken it before.
      if (!*byte) return errors + (errors == before);
      if (!IsContinuation(*byte)) ++errors;
    }
  }
  return errors;
}

BVString BVString::Latin1ToUTF8() const {
  const char* from = CStr();
  const i32 length = GetLength();
  i64 total = length;
  // Each byte from 0x80 on takes two bytes in UTF-8, and the shift gives 1 for just those. If none
  // is found, the text is the same in both encodings.
  for (i32 i = 0; i < length; ++i) total += static_cast<u8>(from[i]) >> 7;
  if (total == length) return *this;
  BVString result;
  char* to = result.NewText(CheckedIntCast(total));
  for (i32 i = 0; i < length; ++i) to = EncodeUTF8(to, static_cast<u8>(from[i]));
  return result;
}

BVString BVString::UTF8ToLatin1() const {
  BVString result;
  // No code point takes less than one byte of UTF-8, so the text's own length is room enough;
  // SetLength then cuts what was not used.
  char* const start = result.NewText(GetLength());
  char* to = start;
  DecodeUTF8(*this, nullptr, [&](u32 value) {
    constexpr u32 kDelta = 0x394;  // colour differences are written with it
    *to++ = static_cast<char>(value < 256 ? value : value == kDelta ? 'd' : '?');
  });
  result.SetLength(static_cast<i32>(to - start));
  return result;
}

BVString BVString::MacRomanToLatin1() const {
  return MapUpperHalf(*this, kMacToLatin);
}
BVString BVString::Latin1ToMacRoman() const {
  return MapUpperHalf(*this, kLatinToMac.bytes);
}
// A letter that would need two in ASCII gets one, since the length cannot change: 0xC6 becomes
// 'A'.
BVString BVString::Latin1ToASCII() const {
  return MapUpperHalf(*this, reinterpret_cast<const u8*>(kLatinToASCII));
}

BVArray<u32> BVString::ToCodePoints(i32 byteOrder, bool withMark, BVString* errors) const {
  BVArray<u32> units;
  if (IsEmpty()) return units;
  // One unit for each byte at most, and two more for the mark and the closing 0. An empty text has
  // returned before this, with neither.
  units.Reserve(CheckedIntCast(i64{GetLength()} + 2));
  if (withMark) units.Add(0xFEFF);
  DecodeUTF8(*this, errors, [&](u32 value) { units.Add(value); });
  FinishUnits(units, byteOrder);
  return units;
}

BVArray<u16> BVString::ToUTF16(i32 byteOrder, bool withMark, BVString* errors) const {
  BVArray<u16> units;
  if (IsEmpty()) return units;
  units.Reserve(CheckedIntCast(i64{GetLength()} + 2));
  if (withMark) units.Add(0xFEFF);
  DecodeUTF8(*this, errors, [&](u32 value) {
    // This must come before the split, because a surrogate pair can't hold more than the last code
    // point.
    if (value > kLastCodePoint) value = kReplacement;
    if (value < 0x10000) {
      units.Add(static_cast<u16>(value));
    } else {
      // 0xD7C0 is 0xD800 less 0x40, which takes off the 0x10000 in the same step: for 0x1F600 the
      // sum is 0xD7C0 + 0x7D = 0xD83D, and the low half is 0xDE00.
      units.Add(static_cast<u16>(0xD7C0 + (value >> 10)));
      units.Add(static_cast<u16>(0xDC00 | (value & 0x3FF)));
    }
  });
  FinishUnits(units, byteOrder);
  return units;
}

BVArray<u16> BVString::ToWide() const {
  // ToUTF16 gives no units at all for an empty text; here there is one.
  return IsEmpty() ? BVArray<u16>(1) : ToUTF16();
}

// A `unitSize` of 0 leaves the size to be found from the mark. A mark that is found also overrules
// `byteOrder`.
void BVString::FromUnicode(const void* data, i64 byteCount, i32 unitSize, i32 byteOrder) {
  const u8* bytes = static_cast<const u8*>(data);
  if (!data || byteCount < 1) {
    *this = BVString();
    return;
  }
  bool swapped = byteOrder != GetByteOrder();
  // The 32-bit mark has to be tried first: in little-endian order it is FF FE 00 00, which begins
  // with the 16-bit mark FF FE.
  if ((unitSize == 4 || unitSize == 0) && ReadMark<u32>(bytes, byteCount, swapped)) {
    unitSize = 4;
    bytes += 4;
    byteCount -= 4;
  } else if ((unitSize == 2 || unitSize == 0) && ReadMark<u16>(bytes, byteCount, swapped)) {
    unitSize = 2;
    bytes += 2;
    byteCount -= 2;
  } else if (unitSize == 0 && byteCount >= 3 && std::memcmp(bytes, "\xEF\xBB\xBF", 3) == 0) {
    // Reached only when the size was left open; with a size of 1 these three bytes stay in the
    // text.
    unitSize = 1;
    bytes += 3;
    byteCount -= 3;
  }
  switch (unitSize) {
    case 1:
      *this = BVString(reinterpret_cast<const char*>(bytes), CheckedIntCast(byteCount));
      break;
    // The division drops an odd byte at the end.
    case 2:
      *this = DecodeUnits<u16>(bytes, byteCount / 2, swapped);
      break;
    case 4:
      *this = DecodeUnits<u32>(bytes, byteCount / 4, swapped);
      break;
    // A size of 0 without any mark ends here too. The text still has its old content when the
    // error is raised.
    default:
      BVRaise(BVError::ArgErr, "BVString", __LINE__, "the encoding is unknown");
  }
}
