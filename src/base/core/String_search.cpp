// Searching, replacing, cutting and trimming.
#include <algorithm>

#include "base/core/String.h"

namespace {

// Changes ASCII letters only, so the bytes of longer UTF-8 sequences stay as they are.
constexpr char Fold(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c;
}

// Both sides must have `length` bytes; the callers check that first.
bool IsSameText(const char* a, const char* b, i32 length, bool ignoreCase) {
  if (!ignoreCase) return std::memcmp(a, b, static_cast<u32>(length)) == 0;
  for (i32 i = 0; i < length; ++i) {
    if (Fold(a[i]) != Fold(b[i])) return false;
  }
  return true;
}

bool Has(BVTextRef set, char c) {
  return !set.IsEmpty() && std::memchr(set.GetData(), c, static_cast<u32>(set.GetLength()));
}

// A copy of the text with each byte changed by `change`.
template <class Change>
BVString MapBytes(const BVString& text, Change change) {
  const char* const from = text.CStr();
  const i32 length = text.GetLength();
  BVString result;
  char* const to = result.NewText(length);
  for (i32 i = 0; i < length; ++i) to[i] = change(from[i]);
  return result;
}

}  // namespace

// Replaces the text by room for `length` bytes and returns the place to write to, or null when
// there is nothing to write. The length counts as set at once, so the caller must fill all of it
// or cut it with SetLength, as FilterChars does.
char* BVString::NewText(i32 length) {
  *this = length > 0 ? BVString(length) : BVString();
  if (!text_) return nullptr;
  GetHead()->length = length;
  text_[length] = 0;
  return text_;
}

i32 BVString::Find(BVTextRef text, i32 start, bool ignoreCase) const {
  start = std::max(start, 0);
  // The last place where a match can begin: in 5 characters a text of 2 can start at 3 at the
  // latest. For a text longer than this one it is negative, and the next line returns -1.
  const i32 last = GetLength() - text.GetLength();
  if (start > last) return -1;
  if (text.IsEmpty()) return start;
  const char* const own = CStr();
  if (!ignoreCase) {
    // memmem goes by lengths, so zero bytes in either text do not end the search.
    const void* found = memmem(own + start, static_cast<u32>(GetLength() - start), text.GetData(),
                               static_cast<u32>(text.GetLength()));
    return found ? static_cast<i32>(static_cast<const char*>(found) - own) : -1;
  }
  for (i32 i = start; i <= last; ++i) {
    if (IsSameText(own + i, text.GetData(), text.GetLength(), true)) return i;
  }
  return -1;
}

i32 BVString::FindChar(char character, i32 start) const {
  start = std::max(start, 0);
  if (start >= GetLength()) return -1;
  const char* const own = CStr();
  const void* found = std::memchr(own + start, character, static_cast<u32>(GetLength() - start));
  return found ? static_cast<i32>(static_cast<const char*>(found) - own) : -1;
}

// Without a match `i` runs down to -1, which is then the answer.
i32 BVString::ReverseFind(char character) const {
  i32 i = GetLength() - 1;
  for (const char* own = CStr(); i >= 0 && own[i] != character;) --i;
  return i;
}

i32 BVString::FindOneOf(BVTextRef set) const {
  const char* const own = CStr();
  for (i32 i = 0, length = GetLength(); i < length; ++i) {
    if (Has(set, own[i])) return i;
  }
  return -1;
}

BVString BVString::Replace(BVTextRef from, BVTextRef to, bool ignoreCase) const {
  // An empty text would be found at `copied` again and again, and the loop below would not end.
  if (from.IsEmpty()) return *this;
  i32 found = Find(from, 0, ignoreCase);
  if (found < 0) return *this;
  BVString result;
  i32 copied = 0;
  // The search goes on behind the match, so matches do not overlap and inserted text is not
  // searched: "aa" replaced by "b" in "aaa" gives "ba".
  for (; found >= 0; found = Find(from, copied, ignoreCase)) {
    result.Append(CStr() + copied, found - copied);
    result.Append(to.GetData(), to.GetLength());
    copied = found + from.GetLength();
  }
  result.Append(CStr() + copied, GetLength() - copied);
  return result;
}

BVString BVString::ReplaceChar(char from, char to) const {
  // Without a match no new text is built.
  if (FindChar(from) < 0) return *this;
  return MapBytes(*this, [=](char c) { return c == from ? to : c; });
}

BVString BVString::ReplaceLineBreaks(BVTextRef replacement) const {
  BVString result;
  const char* const own = CStr();
  const i32 length = GetLength();
  i32 copied = 0;
  for (i32 i = 0; i < length; ++i) {
    if (own[i] != '\r' && own[i] != '\n') continue;
    result.Append(own + copied, i - copied);
    result.Append(replacement.GetData(), replacement.GetLength());
    // "\r\n" counts as one break. At the last character `i + 1` reads the closing 0. With "|" as
    // replacement, "a\r\nb\n" becomes "a|b|".
    if (own[i] == '\r' && own[i + 1] == '\n') ++i;
    copied = i + 1;
  }
  // Any break sets `copied` to 1 or more, so 0 means that none was found.
  if (copied == 0) return *this;
  result.Append(own + copied, length - copied);
  return result;
}

// The first break decides for the whole text, and a text without one gets "\r\n". A '\r' at the
// very end is followed by the closing 0 and counts as a break by itself.
const char* BVString::DetectLineBreak() const {
  const i32 found = FindOneOf("\r\n");
  if (found < 0) return "\r\n";
  if (CStr()[found] == '\n') return "\n";
  return CStr()[found + 1] == '\n' ? "\r\n" : "\r";
}

BVString BVString::Mid(i32 start, i32 count) const {
  start = std::max(start, 0);
  const i32 rest = GetLength() - start;
  if (rest <= 0 || count == 0) return BVString();
  // Comparing with `rest` avoids the sum of start and count, which could overflow. A negative
  // count means up to the end.
  if (count < 0 || count > rest) count = rest;
  // The count can equal the whole length only when `start` is 0.
  return count == GetLength() ? *this : BVString(CStr() + start, count);
}

BVString BVString::Right(i32 count) const {
  return count <= 0 ? BVString() : Mid(std::max(GetLength() - count, 0));
}

BVString BVString::TrimChars(BVTextRef set, bool leading, bool trailing) const {
  const char* const own = CStr();
  i32 start = 0, end = GetLength();
  while (leading && start < end && Has(set, own[start])) ++start;
  while (trailing && end > start && Has(set, own[end - 1])) --end;
  // If everything was trimmed the count is 0, which Mid answers with an empty text; only a
  // negative count would mean the rest.
  return Mid(start, end - start);
}

// Keeps the characters of the set, or with `exclude` all the others. The room is made for the case
// that nothing drops out and is cut afterwards.
BVString BVString::FilterChars(BVTextRef set, bool exclude) const {
  BVString result;
  char* const start = result.NewText(GetLength());
  char* to = start;
  const char* const own = CStr();
  for (i32 i = 0, length = GetLength(); i < length; ++i) {
    if (Has(set, own[i]) != exclude) *to++ = own[i];
  }
  result.SetLength(static_cast<i32>(to - start));
  return result;
}

BVString BVString::ToUpper() const {
  return MapBytes(*this,
                  [](char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; });
}

BVString BVString::ToLower() const {
  return MapBytes(*this, Fold);
}

BVString BVString::RemovePrefix(BVTextRef prefix, bool ignoreCase) const {
  const i32 length = prefix.GetLength();
  // The length is compared first so that IsSameText does not read past the end. A text that equals
  // the prefix becomes empty.
  if (length > GetLength() || !IsSameText(CStr(), prefix.GetData(), length, ignoreCase)) {
    return *this;
  }
  return Mid(length);
}

BVString BVString::RemoveSuffix(BVTextRef suffix, bool ignoreCase) const {
  const i32 rest = GetLength() - suffix.GetLength();
  // A text that is nothing but the suffix stays whole, unlike in RemovePrefix: ".jpg" without
  // ".jpg" is still ".jpg".
  if (rest <= 0 || !IsSameText(CStr() + rest, suffix.GetData(), suffix.GetLength(), ignoreCase)) {
    return *this;
  }
  return Mid(0, rest);
}

// "1.500" becomes "1.5" and "2.000" becomes "2", while "100" has no point and stays.
BVString BVString::TrimTrailingZeros() const {
  const i32 point = FindChar('.');
  if (point < 0) return *this;
  const char* const own = CStr();
  i32 end = GetLength();
  while (own[end - 1] == '0' && end > point + 1) --end;
  if (end > point + 1) return Mid(0, end);
  // With nothing before the point, as in ".00", cutting would leave an empty text.
  return point == 0 ? BVString("0") : Mid(0, point);
}

// Drops folders from the middle while keeping the file name. With a limit of 13, "/a/bb/cc/d.txt"
// becomes "/a/.../d.txt", 12 characters; taking in "bb/" as well would make 15.
BVString BVString::ShortenPath(i32 maxLength) const {
  maxLength = std::max(maxLength, 0);
  const i32 length = GetLength();
  if (length <= maxLength) return *this;
  constexpr i32 kDots = 3;
  const char* const own = CStr();
  BVString text = *this;
  const i32 name = ReverseFind('/');
  if (name >= 0) {
    // The path keeps its start up to `head` and its end from `tail` on; the shorter one grows
    // first, a folder at a time.
    i32 head = 0, tail = name;
    for (;;) {
      i32 nextHead = head, nextTail = tail;
      // `head` is compared with the length of the kept end. That is at least 1, so the first step
      // goes to the head.
      if (head >= length - tail) {
        do --nextTail;
        while (nextTail > head && own[nextTail] != '/');
      } else {
        do ++nextHead;
        while (nextHead < tail && own[nextHead] != '/');
      }
      // The sum is the length the result would have: nextHead + 1 characters, the dots, and the
      // text from nextTail on. The loop also ends when both sides meet.
      if (nextHead >= nextTail || nextHead - nextTail + 1 + kDots + length > maxLength) break;
      head = nextHead;
      tail = nextTail;
    }
    // A `head` of 0 means that not even the first folder fitted, so the file name stands alone.
    text = head == 0 ? Mid(name + 1) : Mid(0, head + 1) + "..." + Mid(tail);
  }
  if (text.GetLength() <= maxLength) return text;
  if (maxLength < kDots) return text.Mid(0, maxLength);
  // Half the limit less 2 on each side leaves space for the dots: a limit of 20 gives 8 + 3 + 8 =
  // 19. At a limit of 3 the sides are empty and only the dots remain.
  const i32 side = std::max(maxLength / 2 - 2, 0);
  return text.Mid(0, side) + "..." + text.Right(side);
}
