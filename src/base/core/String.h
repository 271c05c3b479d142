// The text of the library: bytes, UTF-8 by convention, ending in a 0. Strings are passed and
// returned by value; copies share one block of text until one of them is written. Blocks may be
// shared by values on different threads, one value serves one thread at a time.
//
// Lengths and positions count bytes. Letter case means 'A' to 'Z' only.
#pragma once

#include <utility>

#include "base/core/Array.h"

class BVDataBase;
class BVFileSpec;
class BVString;

// Like strcmp with 'A' to 'Z' folded to small letters; the second form looks at `count` bytes at
// most. A null text is error 3.
i32 CompareNoCase(const char* a, const char* b);
i32 CompareNoCase(const char* a, const char* b, i32 count);

// Text that is only looked at during a call: a BVString, a literal or a piece of either, without a
// copy. A null pointer reads as the empty text.
class BVTextRef {
 public:
  BVTextRef(const char* text) : data_(text ? text : ""), length_(Measure(data_)) {}
  constexpr BVTextRef(const char* data, i32 length) : data_(data), length_(length) {}
  BVTextRef(const BVString& text);

  const char* GetData() const { return data_; }  // need not end in a 0
  i32 GetLength() const { return length_; }
  bool IsEmpty() const { return length_ == 0; }
  char operator[](i32 index) const { return data_[index]; }
  friend bool operator==(const BVTextRef& a, const BVTextRef& b) {
    return a.length_ == b.length_ &&
           std::memcmp(a.data_, b.data_, static_cast<u32>(a.length_)) == 0;
  }

 private:
  static i32 Measure(const char* text) { return static_cast<i32>(std::strlen(text)); }

  const char* data_;
  i32 length_;
};

class BVString {
 public:
  using BVRelocatable = BVString;

  BVString() noexcept = default;
  BVString(std::nullptr_t) noexcept {}
  BVString(const char* text);
  BVString(const char* text, i32 length);
  explicit BVString(char character) : BVString(&character, 1) {}
  explicit BVString(i32 room);  // an empty text with room for that many bytes
  explicit BVString(const u16* text, i32 count = -1);  // UTF-16 of this machine's byte order
  BVString(const BVString& other) noexcept : text_(other.text_) {
    if (text_) AtomicIncrement(&GetHead()->shares);
  }
  BVString(BVString&& other) noexcept : text_(other.text_) { other.text_ = nullptr; }
  BVString& operator=(const BVString& other) noexcept {
    BVString(other).Swap(*this);
    return *this;
  }
  BVString& operator=(BVString&& other) noexcept {
    BVString(std::move(other)).Swap(*this);
    return *this;
  }
  BVString& operator=(const char* text) { return *this = BVString(text); }
  BVString& operator=(char character) { return *this = BVString(character); }
  ~BVString() {
    if (text_ && DropShare(&GetHead()->shares)) Free();
  }

  const char* CStr() const { return text_ ? text_ : ""; }
  i32 GetLength() const {
    if (!text_) return 0;
    const i32 length = __atomic_load_n(&GetHead()->length, __ATOMIC_RELAXED);
    return length >= 0 ? length : MeasureLength();
  }
  bool IsEmpty() const { return GetLength() == 0; }

  // The byte at a position. What lies behind the text but within its block reads as 0; beyond that
  // a position is error 7.
  char GetAt(i32 index) const {
    return static_cast<u32>(index) < static_cast<u32>(GetLength()) ? text_[index]
                                                                   : GetBehindText(index);
  }
  // Writable access detaches; the length is counted anew when it is asked for next, so that a 0
  // ends the text.
  char& ElementAt(i32 index);
  char* GetBuffer(i32* length = nullptr);  // null when the text has no block

  i32 Compare(const BVString& other) const;  // -1, 0 or 1, by unsigned bytes
  i32 Compare(const char* text) const;       // a null text is error 3
  i32 CompareNoCase(const BVString& other) const { return ::CompareNoCase(CStr(), other.CStr()); }
  i32 CompareNoCase(const char* text) const { return ::CompareNoCase(CStr(), text); }
  friend bool operator==(const BVString& a, const BVString& b) {
    return a.text_ == b.text_ || a.IsEqual(b);
  }
  friend bool operator==(const BVString& a, const char* b) { return a.IsEqual(b); }
  friend bool operator<(const BVString& a, const BVString& b) { return a.Compare(b) < 0; }

  BVString& operator+=(const BVString& other) {
    return text_ ? Append(other.text_, other.GetLength()) : *this = other;
  }
  BVString& operator+=(const char* text);
  BVString& operator+=(char character);  // 0 adds nothing
  // Adds bytes, which may stand in this string.
  BVString& Append(const char* text, i32 length);
  void Assign(const char* text, i32 length);
  // Cuts the text or lengthens it by zero bytes, which the caller fills.
  void SetLength(i32 length);
  void Swap(BVString& other) noexcept {
    char* text = text_;
    text_ = other.text_;
    other.text_ = text;
  }

  // The text of a printf format, always with a decimal point, cut to 4093 bytes.
  static BVString Format(const char* format, ...) BV_PRINTF(1, 2);
  // These set the value and answer a copy.
  BVString FromInt(i32 number);
  BVString FromLong(i32 number) { return FromInt(number); }
  BVString FromInt64(i64 number);
  BVString FromUInt64(u64 number);
  BVString FromDouble(double number, const char* format = "%f");

  i32 ToInt() const;  // 0 without digits; too big a number gives the nearest one that fits
  i64 ToInt64() const;
  double ToDouble() const;  // a ',' counts as the decimal point
  bool ToBool() const;      // a number other than 0, "true" or "yes"
  bool IsInteger() const;   // also true for an empty text and for "-"

  // Replaces the text by so many bytes, which the caller writes at once; null for none.
  char* NewText(i32 length);

  // Character sets. A text that counts UTF-8 errors is Latin-1 or Mac OS Roman, and callers convert
  // it. What the other set lacks becomes '?'.
  i32 CountUTF8Errors() const;
  BVString Latin1ToUTF8() const;
  BVString UTF8ToLatin1() const;
  BVString MacRomanToLatin1() const;  // gives every byte one of its own, so that the way back
  BVString Latin1ToMacRoman() const;  // restores it
  BVString MacRomanToUTF8() const { return MacRomanToLatin1().Latin1ToUTF8(); }
  BVString UTF8ToMacRoman() const { return UTF8ToLatin1().Latin1ToMacRoman(); }
  BVString Latin1ToASCII() const;
  // Both end in a 0 unit; an empty text gives an empty array. Malformed text never raises: `errors`
  // receives a line for each fault.
  BVArray<u32> ToCodePoints(i32 byteOrder = GetByteOrder(), bool withMark = false,
                            BVString* errors = nullptr) const;
  BVArray<u16> ToUTF16(i32 byteOrder = GetByteOrder(), bool withMark = false,
                       BVString* errors = nullptr) const;
  BVArray<u16> ToWide() const;  // for calls that take 16-bit text: always ends in a 0 unit
  // Sets the text from UTF-8, 16 or 32 (unit size 1, 2 or 4); a byte-order mark at the start wins
  // over `byteOrder`. Unit size 0 goes by the mark, and without one it is error 3.
  void FromUnicode(const void* data, i64 byteCount, i32 unitSize, i32 byteOrder = GetByteOrder());
  void FromUnicode(const BVArray<u16>& units, i32 byteOrder = GetByteOrder()) {
    FromUnicode(units.GetData(), i64{2} * units.GetCount(), 2, byteOrder);
  }

  // Tokens. Separators are " \t\n\r" when none are given. White space before a token is skipped;
  // any other separator ends a token, which may be empty. A quoted token keeps its separators, and
  // its quotes and backslashes too: Unquote takes them off.
  BVString NextToken(i32& position, bool quoted = false, BVTextRef separators = "") const;
  i32 CountTokens(bool quoted = false, BVTextRef separators = "") const;  // up to an empty one
  BVString GetToken(i32 index, bool quoted = false, BVTextRef separators = "") const;
  BVArray<BVString> Split(BVTextRef separators = "") const;  // up to an empty token; unquoted
  BVArray<BVString> SplitAt(char separator) const;           // every piece, also empty ones
  BVString Quote() const;
  BVString Unquote() const;

  // Searching answers a position or -1.
  i32 Find(BVTextRef text, i32 start = 0, bool ignoreCase = false) const;
  i32 FindChar(char character, i32 start = 0) const;
  i32 ReverseFind(char character) const;
  i32 FindOneOf(BVTextRef set) const;

  // Everything below leaves this text as it is and answers a new one, unless it says otherwise.
  BVString Replace(BVTextRef from, BVTextRef to, bool ignoreCase = false) const;
  BVString ReplaceChar(char from, char to) const;
  BVString ReplaceLineBreaks(BVTextRef replacement) const;  // CR LF is one break
  const char* DetectLineBreak() const;  // of the first line; CR LF when there is no other
  // Puts one to six values in the places "%1" to "%6" of a format, one after the other: a place
  // that an earlier value brings in is filled as well.
  template <class... Values>
  static BVString Substitute(const BVString& format, const Values&... values);
  // Puts the values of a store in place of $name and $(name). An unknown name stays; when `strict`
  // it is error 9.
  BVString ExpandVariables(const BVDataBase& store, bool strict = false) const;

  BVString Mid(i32 start, i32 count = -1) const;
  BVString Right(i32 count) const;
  BVString TrimChars(BVTextRef set = " \t\n\r", bool leading = true, bool trailing = true) const;
  BVString FilterChars(BVTextRef set, bool exclude = false) const;  // keeps, or drops, the set
  BVString ToUpper() const;
  BVString ToLower() const;
  BVString RemovePrefix(BVTextRef prefix, bool ignoreCase = false) const;
  BVString RemoveSuffix(BVTextRef suffix, bool ignoreCase = false) const;  // never the whole text
  BVString TrimTrailingZeros() const;                                      // 1.500 becomes 1.5
  BVString ShortenPath(i32 maxLength) const;  // for people: the middle folders become "..."

  // Four characters as a number, the first one highest; blanks stand for missing ones.
  u32 ToSignature() const;
  BVString FromSignature(u32 signature);  // sets the text and answers a copy
  void SetHexBytes(const void* bytes, i32 count);
  i32 GetHexByteCount() const;      // an odd number of digits is error 19
  i32 HexToBytes(u8* bytes) const;  // writes that many and answers how many; error 19
  BVString FromHex() const;
  static BVString HexDump(const void* data, i32 size);

  // '*' stands for any characters, '?' for one. A null text matches only itself.
  static bool MatchWildcard(const char* pattern, const char* text);
  static bool IsSimilar(const BVString& a, const BVString& b, bool ignoreCase,
                        bool ignoreTrailingBlanks, bool underscoreAsBlank, bool wildcard = false);

  static BVString Join(const BVArray<BVString>& texts, BVTextRef separator, i32 start = 0,
                       i32 count = -1);
  static BVString IntArrayToString(const BVArray<i32>& numbers);

 private:
  // Stands in front of the text. A length of -1 is not known.
  struct Head {
    u32 shares;
    i32 length;
    i32 capacity;  // bytes behind the head, the final 0 included
  };

  Head* GetHead() const { return reinterpret_cast<Head*>(text_) - 1; }
  bool IsSole() const { return AtomicRead(&GetHead()->shares) == 1; }
  static BVString SubstituteList(const BVString& format, const BVString* values, i32 count);
  void Free() noexcept;
  i32 MeasureLength() const;
  char GetBehindText(i32 index) const;
  bool IsEqual(const BVString& other) const;
  bool IsEqual(const char* text) const;
  void MakeUnique();
  static char* NewBlock(i64 capacity, Head* old = nullptr);
  void SetBlock(i32 length, i64 capacity);

  char* text_ = nullptr;
};

BVString operator+(const BVString& a, const BVString& b);
BVString operator+(const BVString& a, const char* b);
BVString operator+(const char* a, const BVString& b);
BVString operator+(const BVString& a, char b);
// A sum in progress is extended in place.
inline BVString operator+(BVString&& a, const BVString& b) {
  return std::move(a += b);
}
inline BVString operator+(BVString&& a, const char* b) {
  return std::move(a += b);
}
inline BVString operator+(BVString&& a, char b) {
  return std::move(a += b);
}

inline BVTextRef::BVTextRef(const BVString& text) : data_(text.CStr()), length_(text.GetLength()) {}

// One value as text for BVString::Substitute.
class FormatArg : public BVString {
 public:
  FormatArg(const BVString& text) : BVString(text) {}
  FormatArg(const char* text) : BVString(text) {}
  FormatArg(i32 number) { FromInt(number); }
  FormatArg(u32 number) { FromInt(static_cast<i32>(number)); }
  FormatArg(double number) { FromDouble(number, "%g"); }
  FormatArg(const BVFileSpec* file);  // its path
  FormatArg(const void* pointer);
};

template <class... Values>
BVString BVString::Substitute(const BVString& format, const Values&... values) {
  static_assert(sizeof...(values) >= 1 && sizeof...(values) <= 6);
  const BVString list[] = {FormatArg(values)...};
  return SubstituteList(format, list, sizeof...(values));
}

extern template class BVArray<BVString>;
