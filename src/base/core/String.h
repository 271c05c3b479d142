// The text of the library: bytes, UTF-8 by convention, ending in a 0. Strings are passed and
// returned by value; copies share one block of text until one of them is written. Blocks may be
// shared by values on different threads, one value serves one thread at a time.
//
// Lengths and positions count bytes. Letter case means 'A' to 'Z' only.
#pragma once

#include "base/core/Array.h"

class BVDataBase;
class BVFileSpec;

// Like strcmp with 'A' to 'Z' folded to small letters; the second form looks at `count` bytes at
// most. A null text is error 3.
i32 CompareNoCase(const char* a, const char* b);
i32 CompareNoCase(const char* a, const char* b, i32 count);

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
    BVString(static_cast<BVString&&>(other)).Swap(*this);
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
  BVString& operator+=(char character) { return Append(&character, character ? 1 : 0); }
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

 private:
  // Stands in front of the text. A length of -1 is not known.
  struct Head {
    u32 shares;
    i32 length;
    i32 capacity;  // bytes behind the head, the final 0 included
  };

  Head* GetHead() const { return reinterpret_cast<Head*>(text_) - 1; }
  bool IsSole() const { return AtomicRead(&GetHead()->shares) == 1; }
  void Free() noexcept;
  i32 MeasureLength() const;
  char GetBehindText(i32 index) const;
  bool IsEqual(const BVString& other) const;
  bool IsEqual(const char* text) const;
  void MakeUnique();
  void SetBlock(i32 length, i64 capacity);

  char* text_ = nullptr;
};

BVString operator+(const BVString& a, const BVString& b);
BVString operator+(const BVString& a, const char* b);
BVString operator+(const char* a, const BVString& b);
BVString operator+(const BVString& a, char b);
// A sum in progress is extended in place.
inline BVString operator+(BVString&& a, const BVString& b) {
  return static_cast<BVString&&>(a += b);
}
inline BVString operator+(BVString&& a, const char* b) {
  return static_cast<BVString&&>(a += b);
}
inline BVString operator+(BVString&& a, char b) {
  return static_cast<BVString&&>(a += b);
}

extern template class BVArray<BVString>;
