/*
 * Formats and reads numbers with the rules of the "C" locale, whatever locale the process has set.
 * Formatting switches the calling thread to PlainLocale and back around vsnprintf. Reading goes
 * through two templates, ScanWhole for integers and ScanReal for fractions, and ScanString calls
 * these for each conversion in its format. They all report the end of a number in the same way: an
 * end equal to the start means that nothing was read.
 */
#include "base/core/Numbers.h"

#include <charconv>
#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <locale.h>

namespace {

// The C library keeps one such object for good; asking for it allocates nothing.
locale_t PlainLocale() {
  static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
  return locale;
}

bool IsSpace(char c) {
  // The range from tab to carriage return takes in line feed, vertical tab and form feed. The
  // terminating 0 is outside, so SkipSpace stops at the end of the text.
  return c == ' ' || (c >= '\t' && c <= '\r');
}
bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

const char* SkipSpace(const char* text) {
  while (IsSpace(*text)) ++text;
  return text;
}

int DigitValue(char c) {
  if (IsDigit(c)) return c - '0';
  // Setting this bit makes a capital letter small. What is no digit gives 99, which is above both
  // bases and so ends the loop in ScanWhole.
  const char lower = static_cast<char>(c | 0x20);
  return lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : 99;
}

template <class T>
T ScanWhole(const char* text, const char** end, int base = 10) {
  const char* p = SkipSpace(text);
  const bool negative = *p == '-';
  if (*p == '-' || *p == '+') ++p;
  // The prefix is skipped only with a hex digit behind it: "0xg" reads as 0 and ends at the x.
  if (base == 16 && p[0] == '0' && (p[1] | 0x20) == 'x' && DigitValue(p[2]) < 16) p += 2;
  const char* const digits = p;
  // The magnitude of the lowest number is one above that of the highest.
  const u64 limit = static_cast<u64>(std::numeric_limits<T>::max()) +
                    (negative && std::numeric_limits<T>::is_signed ? 1 : 0);
  u64 value = 0;
  for (int digit; (digit = DigitValue(*p)) < base; ++p) {
    // The test comes before the multiplication, so nothing overflows. For i32, 214748364 followed
    // by 7 just fits, while an 8 gives the limit, and further digits leave it there.
    value = value > (limit - digit) / base ? limit : value * base + digit;
  }
  if (end) *end = p == digits ? text : p;
  // The subtraction wraps in 64 bits and the cast keeps the low part, so "-1" read as u32 becomes
  // 4294967295.
  return static_cast<T>(negative ? 0 - value : value);
}

// Where the decimal number at `text` ends; `text` itself when there is none.
const char* NumberEnd(const char* text) {
  const char* p = text;
  if (*p == '-') ++p;
  const char* const mantissa = p;
  while (IsDigit(*p)) ++p;
  i64 digits = p - mantissa;
  if (*p == '.') {
    const char* const fraction = ++p;
    while (IsDigit(*p)) ++p;
    digits += p - fraction;
  }
  // A lone "." or "-" is no number, but "5." and ".5" are.
  if (digits == 0) return text;
  if (*p == 'e' || *p == 'E') {
    const char* exponent = p + 1;
    if (*exponent == '-' || *exponent == '+') ++exponent;
    // Without a digit the exponent does not belong to the number: "2.5e+z" ends behind 2.5.
    if (IsDigit(*exponent)) {
      while (IsDigit(*exponent)) ++exponent;
      p = exponent;
    }
  }
  return p;
}

// The unnamed parameter only selects the overload for the type that ScanReal reads.
double ToNumber(const char* text, double) {
  return strtod_l(text, nullptr, PlainLocale());
}
float ToNumber(const char* text, float) {
  return strtof_l(text, nullptr, PlainLocale());
}

template <class T>
T ScanReal(const char* text, const char** end) {
  const char* p = SkipSpace(text);
  // from_chars takes no plus sign, so it is skipped here. In "+-1" it stays, and NumberEnd then
  // finds no number.
  if (*p == '+' && p[1] != '-') ++p;
  const char* const last = NumberEnd(p);
  if (end) *end = last == p ? text : last;
  if (last == p) return 0;
  T value = 0;
  // from_chars leaves the value alone when it is too big or too small; strtod then gives infinity
  // or the nearest small number.
  if (std::from_chars(p, last, value).ec != std::errc()) value = ToNumber(p, T());
  return value;
}

}  // namespace

i32 FormatTextV(char* buffer, size_t size, const char* format, va_list arguments) {
  // The locale of the calling thread alone changes: two pointer writes.
  const locale_t before = uselocale(PlainLocale());
  const int length = std::vsnprintf(buffer, size, format, arguments);
  uselocale(before);
  return length;
}

i32 FormatText(char* buffer, size_t size, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const i32 length = FormatTextV(buffer, size, format, arguments);
  va_end(arguments);
  return length;
}

i32 ScanInt(const char* text, const char** end) {
  return ScanWhole<i32>(text, end);
}
i64 ScanInt64(const char* text, const char** end) {
  return ScanWhole<i64>(text, end);
}
double ScanDouble(const char* text, const char** end) {
  return ScanReal<double>(text, end);
}
float ScanFloat(const char* text, const char** end) {
  return ScanReal<float>(text, end);
}

i32 ScanString(const char* text, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const char* p = text;
  i32 fields = 0;
  for (const char* f = format; *f; ++f) {
    // White space in the format matches any amount in the text, also none.
    if (IsSpace(*f)) {
      p = SkipSpace(p);
      continue;
    }
    if (*f != '%') {
      if (*p != *f) break;
      ++p;
      continue;
    }
    ++f;
    const bool isLong = *f == 'l';
    if (isLong) ++f;
    // An unknown conversion leaves `end` as it is and so stops the loop below. A format that ends
    // in "%" stops there too, before ++f could step past its terminating 0.
    const char* end = p;
    if (*f == 'n') {
      *va_arg(arguments, i32*) = static_cast<i32>(p - text);
      continue;
    } else if (*f == 'd') {
      const i32 value = ScanInt(p, &end);
      // The pointer is taken from the arguments only on success; a failure ends the loop, so no
      // later conversion could get the wrong one.
      if (end != p) *va_arg(arguments, i32*) = value;
    } else if (*f == 'u' || *f == 'x') {
      const u32 value = ScanWhole<u32>(p, &end, *f == 'x' ? 16 : 10);
      if (end != p) *va_arg(arguments, u32*) = value;
    } else if (*f == 'f' && isLong) {
      const double value = ScanDouble(p, &end);
      if (end != p) *va_arg(arguments, double*) = value;
    } else if (*f == 'f') {
      const float value = ScanFloat(p, &end);
      if (end != p) *va_arg(arguments, float*) = value;
    } else if (*f == '%') {
      p = SkipSpace(p);
      if (*p != '%') break;
      ++p;
      continue;
    }
    if (end == p) break;
    p = end;
    ++fields;
  }
  va_end(arguments);
  return fields;
}
