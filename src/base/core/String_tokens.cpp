// Tokens, quoting, and the values that go into a message.
#include "base/core/String.h"

namespace {

constexpr char kQuote = '"';
constexpr char kEscape = '\\';

// A set of bytes, quick to ask. The closing 0 of a text belongs to every set.
class ByteSet {
 public:
  explicit ByteSet(BVTextRef bytes) {
    // With 0 in each set a scan stops at a zero byte even when the caller did not name it.
    Insert(0);
    for (i32 i = 0; i < bytes.GetLength(); ++i) Insert(bytes[i]);
  }
  // The upper two bits of the byte pick one of four words, the lower six the bit in it: 'a' is 97,
  // so word 1, bit 33. The cast keeps bytes above 127 from giving a negative index where char is
  // signed.
  bool Has(char c) const { return bits_[static_cast<u8>(c) >> 6] >> (c & 63) & 1; }

 private:
  void Insert(char c) { bits_[static_cast<u8>(c) >> 6] |= u64{1} << (c & 63); }

  u64 bits_[4] = {};
};

ByteSet SeparatorSet(BVTextRef separators) {
  return ByteSet(separators.IsEmpty() ? BVTextRef(" \t\n\r", 4) : separators);
}

bool IsWhite(char c) {
  return c == ' ' || c == '\t' || c == '\n' || c == '\r' || c == 0;
}

// Moves `position` behind the token that begins there and answers the token.
BVTextRef ScanToken(const char* text, i32 length, i32& position, bool quoted, const ByteSet& ends) {
  // Skips only white space that is also a separator. With ";" alone a leading blank is part of the
  // token.
  i32 start = position;
  while (start < length && IsWhite(text[start]) && ends.Has(text[start])) ++start;
  position = start;
  if (start >= length) return BVTextRef(text, 0);
  // A separator right at the start means an empty token. The position still moves on by one, or a
  // caller's loop would stand still.
  if (ends.Has(text[start])) {
    ++position;
    return BVTextRef(text, 0);
  }
  i32 end = start + 1;
  if (quoted && text[start] == kQuote) {
    // A quoted token runs to its closing quote, or to the end or a zero byte if there is none.
    // Separators inside do not count, and the next token may begin directly behind the quote.
    while (end < length && text[end]) {
      const char c = text[end++];
      if (c == kQuote) break;
      // Takes the escaped byte along, so that \" does not close the token.
      if (c == kEscape && end < length && text[end]) ++end;
    }
    position = end;
  } else {
    while (end < length && !ends.Has(text[end])) ++end;
    // Consumes the one separator that ended the token, unless the text ended first.
    position = end < length ? end + 1 : end;
  }
  // The answer points into `text` and holds no copy, so it must not outlive it.
  return BVTextRef(text + start, end - start);
}

BVString ToString(BVTextRef text) {
  return BVString(text.GetData(), text.GetLength());
}

}  // namespace

BVString BVString::NextToken(i32& position, bool quoted, BVTextRef separators) const {
  if (position < 0) BVRaise(BVError::IndexError, "BVString", __LINE__);
  if (position >= GetLength()) return BVString();
  return ToString(ScanToken(CStr(), GetLength(), position, quoted, SeparatorSet(separators)));
}

i32 BVString::CountTokens(bool quoted, BVTextRef separators) const {
  const ByteSet ends = SeparatorSet(separators);
  // Counting ends at the first empty token: "a,,b" with "," gives 1.
  i32 count = 0, position = 0;
  while (!ScanToken(CStr(), GetLength(), position, quoted, ends).IsEmpty()) ++count;
  return count;
}

BVString BVString::GetToken(i32 index, bool quoted, BVTextRef separators) const {
  const ByteSet ends = SeparatorSet(separators);
  i32 position = 0;
  BVTextRef token = "";
  // A negative index skips the loop and leaves the token empty.
  for (i32 i = 0; i <= index; ++i) {
    if (position >= GetLength()) return BVString();
    token = ScanToken(CStr(), GetLength(), position, quoted, ends);
  }
  return ToString(token);
}

BVArray<BVString> BVString::Split(BVTextRef separators) const {
  const ByteSet ends = SeparatorSet(separators);
  BVArray<BVString> tokens;
  for (i32 position = 0;;) {
    const BVTextRef token = ScanToken(CStr(), GetLength(), position, true, ends);
    // This also guards token[0] below. A token of two quotes has length 2 and goes on.
    if (token.IsEmpty()) return tokens;
    const BVString text = ToString(token);
    tokens.Add(token[0] == kQuote ? text.Unquote() : text);
  }
}

BVArray<BVString> BVString::SplitAt(char separator) const {
  BVArray<BVString> pieces;
  const char* const text = CStr();
  const i32 length = GetLength();
  for (i32 start = 0; start < length;) {
    const i32 found = FindChar(separator, start);
    const i32 end = found < 0 ? length : found;
    pieces.Add(BVString(text + start, end - start));
    // Behind a closing separator `start` equals the length, so no empty last piece is added.
    start = end + 1;
  }
  return pieces;
}

BVString BVString::Quote() const {
  const char* const text = CStr();
  const i32 length = GetLength();
  // Two quotes plus one backslash for each byte that needs it: a"b takes 3 + 2 + 1 = 6. Counted in
  // 64 bits because a long text can double beyond the range of i32.
  i64 total = i64{length} + 2;
  for (i32 i = 0; i < length; ++i) total += text[i] == kQuote || text[i] == kEscape;
  BVString result;
  char* to = result.NewText(CheckedIntCast(total));
  *to++ = kQuote;
  for (i32 i = 0; i < length; ++i) {
    if (text[i] == kQuote || text[i] == kEscape) *to++ = kEscape;
    *to++ = text[i];
  }
  *to = kQuote;
  return result;
}

BVString BVString::Unquote() const {
  const char* const text = CStr();
  const i32 last = GetLength() - 1;
  // The test on `last` covers the empty text and a lone quote, which would otherwise serve as both
  // opening and closing one.
  if (last < 1 || text[0] != kQuote || text[last] != kQuote) return *this;
  BVString result;
  // Room for everything between the quotes; removing backslashes only shortens it, and SetLength
  // below cuts the rest.
  char* const start = result.NewText(last - 1);
  char* to = start;
  for (i32 i = 1; i < last; ++i) {
    // The closing quote at `last` is never taken as the second half of a pair.
    if (text[i] == kEscape && i + 1 < last && (text[i + 1] == kQuote || text[i + 1] == kEscape))
      ++i;
    *to++ = text[i];
  }
  result.SetLength(static_cast<i32>(to - start));
  return result;
}

BVString BVString::SubstituteList(const BVString& format, const BVString* values, i32 count) {
  BVString result = format;
  for (i32 i = 0; i < count; ++i) {
    // The place is a percent sign and one digit, so `count` must not exceed 9.
    const char place[] = {'%', static_cast<char>('1' + i)};
    result = result.Replace(BVTextRef(place, 2), values[i]);
  }
  return result;
}
