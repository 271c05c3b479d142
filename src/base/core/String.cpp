/*
 * Implements the storage, comparison, appending and number conversion of BVString, and reads
 * number lists into arrays. A text lies behind a Head with share count, length and capacity; an
 * empty string may have no block at all. Methods that write must first hold the only share, which
 * they get through MakeUnique or SetBlock. Direct access through ElementAt or GetBuffer sets the
 * length to -1, and the next GetLength measures it again. New blocks come from NewBlock, which
 * also enforces the size limit.
 */
#include "base/core/String.h"

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstdlib>
#include <cstring>

#include "base/core/Numbers.h"

namespace {

constexpr std::size_t kFormatSize = 4094;  // longer output of a format is cut

// Works on unsigned bytes, so that the bytes of UTF-8 sequences pass through unchanged.
u8 Fold(char c) {
  const u8 byte = static_cast<u8>(c);
  return byte >= 'A' && byte <= 'Z' ? static_cast<u8>(byte + 32) : byte;
}

i32 Sign(i32 value) {
  return (value > 0) - (value < 0);
}

}  // namespace

i32 CompareNoCase(const char* a, const char* b) {
  return CompareNoCase(a, b, INT32_MAX);
}

i32 CompareNoCase(const char* a, const char* b, i32 count) {
  if (!a || !b) BVRaise(BVError::ArgErr, "BVString", __LINE__);
  for (i32 i = 0; i < count; ++i) {
    const u8 x = Fold(a[i]), y = Fold(b[i]);
    // Folded bytes are compared as signed values: 0xC3 counts as -61 and comes before 'a', whereas
    // Compare puts it behind.
    if (x != y) return static_cast<i8>(x) - static_cast<i8>(y);
    if (!x) break;
  }
  return 0;
}

BVString::BVString(const char* text)
    : BVString(text, text ? CheckedIntCast(static_cast<i64>(std::strlen(text))) : 0) {}

BVString::BVString(const char* text, i32 length) {
  if (!text || length <= 0) return;
  text_ = NewBlock(i64{length} + 1);
  GetHead()->length = length;
  std::memcpy(text_, text, static_cast<u32>(length));
  text_[length] = 0;
}

BVString::BVString(i32 room) {
  if (room > 0) SetBlock(0, i64{room} + 1);
}

void BVString::Free() noexcept {
  // The allocation begins at the head, not at the text.
  std::free(GetHead());
}

// A block with one share and no text yet; `old` is a block that it replaces, contents included.
char* BVString::NewBlock(i64 capacity, Head* old) {
  Head* head = nullptr;
  if (capacity <= INT32_MAX) {
    const std::size_t size = sizeof(Head) + static_cast<std::size_t>(capacity);
    head = static_cast<Head*>(old ? std::realloc(old, size) : std::malloc(size));
  }
  // After a failed realloc the old block is still valid and text_ still points to it, so the
  // string keeps its text.
  if (!head) BVRaise(BVError::MemFullErr, "BVString", __LINE__);
  *head = {1, 0, static_cast<i32>(capacity)};
  return reinterpret_cast<char*>(head + 1);
}

// Gives the first `length` bytes of the text a block of our own with `capacity` bytes. The rest of
// the block is cleared: no stale memory may reach a file through a caller who fills too little.
void BVString::SetBlock(i32 length, i64 capacity) {
  // A sole block may be resized where it is. A shared one must stay as it is for the others, so
  // the text is copied first, and fresh then carries our old share away.
  if (text_ && IsSole()) {
    text_ = NewBlock(capacity, GetHead());
  } else {
    BVString fresh;
    fresh.text_ = NewBlock(capacity);
    if (length > 0) std::memcpy(fresh.text_, text_, static_cast<u32>(length));
    Swap(fresh);
  }
  // NewBlock has reset the length to 0, also for a block that was resized.
  GetHead()->length = length;
  std::memset(text_ + length, 0, static_cast<std::size_t>(capacity - length));
}

void BVString::MakeUnique() {
  const i32 length = GetLength();
  if (!text_ || !IsSole()) SetBlock(length, i64{length} + 1);
}

i32 BVString::MeasureLength() const {
  Head* head = GetHead();
  // The search stops at the final byte of the block, even when the caller has overwritten every
  // byte before it.
  const i32 length = static_cast<i32>(strnlen(text_, static_cast<u32>(head->capacity - 1)));
  // Values on several threads may measure one shared block at once; they all store the same
  // number, so an atomic store without ordering is enough.
  __atomic_store_n(&head->length, length, __ATOMIC_RELAXED);
  return length;
}

char BVString::GetBehindText(i32 index) const {
  // The final 0 is not a position of its own: "abc" in a block of 4 raises at 3, while in a block
  // of 10 positions 3 to 8 read as 0.
  if (!text_ || index < 0 || index >= GetHead()->capacity - 1) {
    BVRaise(BVError::IndexError, "BVString", __LINE__);
  }
  return 0;
}

char& BVString::ElementAt(i32 index) {
  // Detaching comes before the check, because a shared text moves to a block of just its length
  // plus 1, and the index must fit that one.
  if (text_) MakeUnique();
  if (!text_ || index < 0 || index >= GetHead()->capacity - 1) {
    BVRaise(BVError::IndexError, "BVString", __LINE__);
  }
  GetHead()->length = -1;
  return text_[index];
}

char* BVString::GetBuffer(i32* length) {
  // Must be read before the length is marked as unknown below.
  if (length) *length = GetLength();
  if (!text_) return nullptr;
  MakeUnique();
  GetHead()->length = -1;
  text_[GetHead()->capacity - 1] = 0;
  return text_;
}

bool BVString::IsEqual(const BVString& other) const {
  const i32 length = GetLength();
  return length == other.GetLength() &&
         std::memcmp(CStr(), other.CStr(), static_cast<u32>(length)) == 0;
}

bool BVString::IsEqual(const char* text) const {
  const std::size_t length = static_cast<u32>(GetLength());
  if (!text) return length == 0;
  // strlen ends at the first 0, so a text with a 0 inside equals no plain C text.
  return length == std::strlen(text) && std::memcmp(CStr(), text, length) == 0;
}

i32 BVString::Compare(const BVString& other) const {
  const i32 a = GetLength(), b = other.GetLength();
  const i32 order = std::memcmp(CStr(), other.CStr(), static_cast<u32>(std::min(a, b)));
  // When the common part is equal the shorter text comes first: "ab" against "abc" gives 2 - 3,
  // thus -1.
  return Sign(order ? order : a - b);
}

i32 BVString::Compare(const char* text) const {
  if (!text) BVRaise(BVError::ArgErr, "BVString", __LINE__);
  return Sign(std::strcmp(CStr(), text));
}

BVString& BVString::operator+=(const char* text) {
  return text ? Append(text, CheckedIntCast(static_cast<i64>(std::strlen(text)))) : *this;
}

BVString& BVString::Append(const char* text, i32 count) {
  if (!text || count <= 0) return *this;
  const i32 length = GetLength();
  BVString held;  // keeps the added bytes where they are while they stand in our own block
  // The second share also makes IsSole false below, so the text always moves to a new block while
  // the old one stays readable until the return.
  if (text_ && text >= text_ && text <= text_ + length) held = *this;
  const i64 needed = i64{length} + count + 1;
  if (!text_) {
    SetBlock(0, needed);
  } else if (const i64 capacity = IsSole() ? GetHead()->capacity : i64{length} + 1;
             needed > capacity) {
    // Grows by half to keep repeated appending cheap: 9 bytes in a block of 10 plus one more need
    // 11 and get 15. Only `needed` may pass INT32_MAX, and then NewBlock raises.
    SetBlock(length, std::max<i64>({needed, std::min<i64>(capacity * 3 / 2, INT32_MAX), 10}));
  }
  std::memcpy(text_ + length, text, static_cast<u32>(count));
  text_[length + count] = 0;
  GetHead()->length = length + count;
  return *this;
}

BVString& BVString::operator+=(char character) {
  if (text_ && character && IsSole()) {
    Head* head = GetHead();
    // An unknown length of -1 or a full block goes to Append, which measures or grows.
    if (const i32 length = head->length; length >= 0 && length + 1 < head->capacity) {
      text_[length] = character;
      text_[length + 1] = 0;
      head->length = length + 1;
      return *this;
    }
  }
  return Append(&character, character ? 1 : 0);
}

void BVString::Assign(const char* text, i32 length) {
  // The new string is complete before the old block is released, so the bytes may come from this
  // very text; memmove below allows the same.
  if (!text || length <= 0 || !text_ || !IsSole() || length >= GetHead()->capacity) {
    *this = BVString(text, length);
    return;
  }
  std::memmove(text_, text, static_cast<u32>(length));
  text_[length] = 0;
  GetHead()->length = length;
}

void BVString::SetLength(i32 length) {
  length = std::max(length, 0);
  if (!text_ && length == 0) return;
  // After a direct write the length is not known: everything in the block may be the caller's.
  const i32 known = !text_                   ? 0
                    : GetHead()->length >= 0 ? GetHead()->length
                                             : GetHead()->capacity - 1;
  if (!text_ || !IsSole() || length >= GetHead()->capacity) {
    SetBlock(std::min(known, length), i64{length} + 1);
  } else if (length > known) {
    // Shortening leaves old bytes behind the 0. "abcdef" cut to 2 and lengthened to 4 would show
    // the 'd' again without this.
    std::memset(text_ + known, 0, static_cast<u32>(length - known));
  }
  text_[length] = 0;
  GetHead()->length = length;
}

BVString BVString::Format(const char* format, ...) {
  char text[kFormatSize];
  va_list arguments;
  va_start(arguments, format);
  const i32 length = FormatTextV(text, sizeof text, format, arguments);
  va_end(arguments);
  return BVString(text, std::min<i32>(length, sizeof text - 1));
}

BVString BVString::FromInt(i32 number) {
  return FromInt64(number);
}

BVString BVString::FromInt64(i64 number) {
  // Enough for the longest number, 20 characters with its sign. to_chars writes no final 0, so the
  // length comes from its end pointer.
  char text[24];
  Assign(text, static_cast<i32>(std::to_chars(text, text + sizeof text, number).ptr - text));
  return *this;
}

BVString BVString::FromUInt64(u64 number) {
  char text[24];
  Assign(text, static_cast<i32>(std::to_chars(text, text + sizeof text, number).ptr - text));
  return *this;
}

BVString BVString::FromDouble(double number, const char* format) {
  char text[kFormatSize];
  if (std::strcmp(format, "%f") == 0) {  // the same text as printf's, several times as fast
    const auto result =
        std::to_chars(text, text + sizeof text, number, std::chars_format::fixed, 6);
    Assign(text, static_cast<i32>(result.ptr - text));
    return *this;
  }
  return *this = Format(format, number);
}

i32 BVString::ToInt() const {
  return ScanInt(CStr());
}

i64 BVString::ToInt64() const {
  return ScanInt64(CStr());
}

double BVString::ToDouble() const {
  const char* text = CStr();
  if (!std::strchr(text, ',')) return ScanDouble(text);
  // Works on a copy, since the text itself must keep its comma. Only the first one is replaced:
  // "1,5" reads as 1.5.
  BVString pointed(text);
  *std::strchr(pointed.GetBuffer(), ',') = '.';
  return ScanDouble(pointed.CStr());
}

bool BVString::ToBool() const {
  return ToInt() != 0 || CompareNoCase("true") == 0 || CompareNoCase("yes") == 0;
}

bool BVString::IsInteger() const {
  // Takes one leading '-' and then digits only, so "+5" and "1.0" fail. The size of the number is
  // not checked.
  const char* text = CStr();
  if (*text == '-') ++text;
  return std::all_of(text, CStr() + GetLength(), [](char c) { return c >= '0' && c <= '9'; });
}

BVString operator+(const BVString& a, const BVString& b) {
  // The copy shares the block of `a` until += writes, which then moves it to a block of its own;
  // `a` stays unchanged.
  return BVString(a) + b;
}
BVString operator+(const BVString& a, const char* b) {
  return BVString(a) + b;
}
BVString operator+(const char* a, const BVString& b) {
  return BVString(a) + b;
}
BVString operator+(const BVString& a, char b) {
  return BVString(a) + b;
}

template class BVArray<BVString>;

namespace {

// Calls `add` for the start of each number.
template <class Add>
void ForEachNumber(const char* text, Add add) {
  constexpr const char* kBlanks = " \t\r\n";
  // Blanks are skipped before each test for the end, so those at either end yield no empty token,
  // and each token has at least one byte.
  for (text += std::strspn(text, kBlanks); *text; text += std::strspn(text, kBlanks)) {
    const i32 length = static_cast<i32>(std::strcspn(text, kBlanks));
    add(BVString(text, length));
    text += length;
  }
}

}  // namespace

template <>
void BVArray<i32>::SetFromString(const char* text) {
  RemoveAll();
  // A null text leaves the array empty. A token without digits still takes its place as 0: "1 x 3"
  // gives 1, 0, 3.
  if (text) ForEachNumber(text, [this](const BVString& token) { Add(token.ToInt()); });
}

template <>
void BVArray<double>::SetFromString(const char* text) {
  RemoveAll();
  // A comma belongs to the number and does not separate: "1,5 2" gives 1.5 and 2.
  if (text) ForEachNumber(text, [this](const BVString& token) { Add(token.ToDouble()); });
}

template <>
void BVArray<i32>::SetFromString(const BVString& text) {
  // CStr is never null, so an empty string simply clears the array.
  SetFromString(text.CStr());
}

template <>
void BVArray<double>::SetFromString(const BVString& text) {
  SetFromString(text.CStr());
}
