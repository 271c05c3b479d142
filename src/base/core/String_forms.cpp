// Signatures, hexadecimal digits, likeness of names, and lists as text.
#include <algorithm>
#include <utility>

#include "base/core/String.h"
#include "base/io/FileSpec.h"

namespace {

constexpr char kDigits[] = "0123456789ABCDEF";

int HexValue(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  // Setting bit 0x20 turns 'A' to 'F' into 'a' to 'f', so one range covers both cases.
  const char lower = static_cast<char>(c | 0x20);
  if (lower >= 'a' && lower <= 'f') return lower - 'a' + 10;
  BVRaise(BVError::FormatErr, "BVString", __LINE__, "not a hexadecimal digit");
}

// A zero byte counts as blank, so IsSimilar cuts trailing zeros along with spaces.
bool IsBlank(char c) {
  return c == 0 || c == '\t' || c == '\n' || c == '\r' || c == ' ';
}

char FoldName(char c, bool ignoreCase, bool underscoreAsBlank) {
  if (underscoreAsBlank && c == '_') return ' ';
  return ignoreCase && c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}

}  // namespace

// The first character lands in the highest byte and short texts are filled up with blanks: "ab"
// gives 0x61622020. Characters after the fourth are ignored, and an empty text gives 0, not four
// blanks.
u32 BVString::ToSignature() const {
  if (IsEmpty()) return 0;
  u32 signature = 0;
  for (i32 i = 0; i < 4; ++i) {
    signature = signature << 8 | static_cast<u8>(i < GetLength() ? CStr()[i] : ' ');
  }
  return signature;
}

// The result has four characters, with blanks kept: 0x61622020 gives "ab" and two blanks. Bytes
// below 32 or above 127 turn into '?', so for those ToSignature does not give the number back.
BVString BVString::FromSignature(u32 signature) {
  char text[4];
  for (i32 i = 0; i < 4; ++i) {
    const u8 byte = static_cast<u8>(signature >> (24 - 8 * i));
    text[i] = static_cast<char>(byte < 32 || byte > 127 ? '?' : byte);
  }
  return *this = BVString(text, 4);
}

void BVString::SetHexBytes(const void* bytes, i32 count) {
  if (!bytes || count < 1) {
    *this = BVString();
    return;
  }
  BVString digits;
  // Two digits a byte, the high half first; the product is made in 64 bits so that a large count
  // meets the check and does not overflow.
  char* to = digits.NewText(CheckedIntCast(i64{2} * count));
  for (const u8 *byte = static_cast<const u8*>(bytes), *end = byte + count; byte < end; ++byte) {
    *to++ = kDigits[*byte >> 4];
    *to++ = kDigits[*byte & 15];
  }
  Swap(digits);  // the bytes may have been this text's own
}

// Looks at the length alone; whether the characters are digits shows only in HexToBytes.
i32 BVString::GetHexByteCount() const {
  if (GetLength() & 1) {
    BVRaise(BVError::FormatErr, "BVString", __LINE__, "an odd number of hexadecimal digits");
  }
  return GetLength() / 2;
}

// `bytes` must have room for GetHexByteCount() bytes. A wrong digit raises midway, when the bytes
// before it have been written. "3F" gives 3 << 4 | 15 = 0x3F.
i32 BVString::HexToBytes(u8* bytes) const {
  const i32 count = GetHexByteCount();
  const char* const own = CStr();
  for (i32 i = 0; i < count; ++i) {
    const int high = HexValue(own[2 * i]);
    bytes[i] = static_cast<u8>(high << 4 | HexValue(own[2 * i + 1]));
  }
  return count;
}

BVString BVString::FromHex() const {
  BVString result;
  // An odd length raises before any room is made. For an empty text NewText returns null, and with
  // a count of 0 nothing is written to it.
  HexToBytes(reinterpret_cast<u8*>(result.NewText(GetHexByteCount())));
  return result;
}

BVString BVString::HexDump(const void* data, i32 size) {
  const u8* const bytes = static_cast<const u8*>(data);
  const i32 perLine = size <= 1024 ? 16 : 32;
  // The width follows from the largest offset: 256 bytes end at 0xff and need two digits, 65536
  // end at 0xffff and need four.
  const char* const offset = size < 257 ? "0x%02x:" : size > 65536 ? "0x%08x:" : "0x%04x:";
  BVString text;
  for (i32 start = 0; start < size; start += perLine) {
    if (start) text += '\n';
    text += Format(offset, static_cast<u32>(start));
    // Two digits a byte and a blank for every four, then the characters.
    char line[32 * 2 + 32 / 4 + 1 + 32];
    char* to = line;
    // The last line may hold fewer bytes. Blanks stand in for the missing ones in both columns, so
    // the characters line up with those above.
    const i32 held = std::min(perLine, size - start);
    for (i32 i = 0; i < perLine; ++i) {
      if (i % 4 == 0) *to++ = ' ';
      *to++ = i < held ? kDigits[bytes[start + i] >> 4] : ' ';
      *to++ = i < held ? kDigits[bytes[start + i] & 15] : ' ';
    }
    *to++ = ' ';
    for (i32 i = 0; i < perLine; ++i) {
      const u8 byte = i < held ? bytes[start + i] : ' ';
      *to++ = static_cast<char>(byte >= 32 && byte <= 127 ? byte : '.');
    }
    text.Append(line, static_cast<i32>(to - line));
  }
  return text;
}

// `*` takes any run of characters, even none, and `?` exactly one. For "a*bc" and "abbc" the star
// first takes nothing, 'c' fails against the second 'b', the star then takes one 'b', and "bc"
// fits.
bool BVString::MatchWildcard(const char* pattern, const char* text) {
  if (pattern == text) return true;
  if (!pattern || !text) return false;
  // When something does not fit, only the last star can still take more: whatever an earlier one
  // gave way to has found its place already.
  const char* star = nullptr;
  const char* taken = nullptr;
  while (*text) {
    // The star is tested before equality; otherwise a '*' in the text would use it up as an
    // ordinary character.
    if (*pattern == '*') {
      star = ++pattern;
      taken = text;
    } else if (*pattern == '?' || *pattern == *text) {
      ++pattern;
      ++text;
    } else if (star) {
      // Goes back to just after the star and lets it take one character more.
      pattern = star;
      text = ++taken;
    } else {
      return false;
    }
  }
  while (*pattern == '*') ++pattern;
  // The text is used up, so only stars may be left in the pattern.
  return *pattern == 0;
}

bool BVString::IsSimilar(const BVString& a, const BVString& b, bool ignoreCase,
                         bool ignoreTrailingBlanks, bool underscoreAsBlank, bool wildcard) {
  // Here `b` is the pattern and `a` the text. The other flags have no say: case is ignored and
  // underscores are blanks in any case.
  if (wildcard) {
    return MatchWildcard(b.ReplaceChar('_', ' ').ToLower().CStr(),
                         a.ReplaceChar('_', ' ').ToLower().CStr());
  }
  const char *const x = a.CStr(), *const y = b.CStr();
  i32 length = a.GetLength(), other = b.GetLength();
  // The cut looks at the bytes as they are, so an underscore at the end stays even when it counts
  // as a blank in the comparison. With all three flags set, "IMG_1 " and "img 1" are alike.
  if (ignoreTrailingBlanks) {
    while (length > 0 && IsBlank(x[length - 1])) --length;
    while (other > 0 && IsBlank(y[other - 1])) --other;
  }
  if (length != other) return false;
  for (i32 i = 0; i < length; ++i) {
    if (FoldName(x[i], ignoreCase, underscoreAsBlank) !=
        FoldName(y[i], ignoreCase, underscoreAsBlank)) {
      return false;
    }
  }
  return true;
}

BVString BVString::Join(const BVArray<BVString>& texts, BVTextRef separator, i32 start, i32 count) {
  start = std::max(start, 0);
  const i32 rest = texts.GetCount() - start;
  // A negative count means all that is left. If `start` lies past the end, `rest` is negative and
  // so is the count, and the result is empty.
  if (count < 0 || count > rest) count = rest;
  BVString result;
  for (i32 i = 0; i < count; ++i) {
    if (i) result.Append(separator.GetData(), separator.GetLength());
    result += texts[start + i];
  }
  return result;
}

BVString BVString::IntArrayToString(const BVArray<i32>& numbers) {
  BVString result, number;
  for (i32 i = 0; i < numbers.GetCount(); ++i) {
    if (i) result += ' ';
    result += number.FromInt(numbers[i]);
  }
  return result;
}

FormatArg::FormatArg(const void* pointer)
    : BVString(Format("0x%016llx", reinterpret_cast<unsigned long long>(pointer))) {}

FormatArg::FormatArg(const BVFileSpec* file) : BVString(file ? file->GetPath() : "(null)") {}
