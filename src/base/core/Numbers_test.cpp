/*
 * Tests reading and writing of numbers: under a locale with a decimal comma, at the limits of the
 * integer types, on malformed text and against the C library. The tables give for each text the
 * value and the number of characters used, counting leading space and sign. CommaLocale changes
 * the locale of the whole process and puts "C" back when it is destroyed, which the later
 * comparison with strtod relies on.
 */
#include "base/core/Numbers.h"

#include <clocale>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <gtest/gtest.h>
#include <limits>
#include <random>
#include <string>

namespace {

std::string Formatted(const char* format, double value) {
  char text[64];
  FormatText(text, sizeof text, format, value);
  return text;
}

// Makes a locale with a decimal comma, since a machine may have none installed.
class CommaLocale {
 public:
  // `works` stays false if any step fails, and the test is then skipped. A failed localedef shows
  // only in setlocale, because system returns -1 just when no command could be started.
  CommaLocale() {
    char folder[] = "/tmp/locale_XXXXXX";
    folder_ = mkdtemp(folder);
    const std::string command =
        "localedef --no-archive -c -i de_DE -f UTF-8 " + folder_ + "/comma >/dev/null 2>&1";
    if (std::system(command.c_str()) == -1) return;
    // setlocale looks for "comma" in the folder that LOCPATH names, so this must come first.
    setenv("LOCPATH", folder_.c_str(), 1);
    works =
        std::setlocale(LC_ALL, "comma") && std::strcmp(std::localeconv()->decimal_point, ",") == 0;
  }
  ~CommaLocale() {
    std::setlocale(LC_ALL, "C");
    unsetenv("LOCPATH");
    std::filesystem::remove_all(folder_);
  }
  bool works = false;

 private:
  std::string folder_;
};

// A host that prints 1,5 must not change what the library writes and reads.
TEST(Numbers, KeepTheirPointInAnyLocale) {
  CommaLocale locale;
  if (!locale.works) GTEST_SKIP() << "the sources of locales are not installed";
  EXPECT_EQ(Formatted("%.2f", 1234.5), "1234.50");
  EXPECT_EQ(Formatted("%g", 0.5), "0.5");
  EXPECT_EQ(ScanDouble("1.5"), 1.5);
  // This value is below the normal range of a double. Should from_chars refuse it, strtod_l has to
  // find the point as well.
  EXPECT_EQ(ScanDouble("2.5e-320"), 2.5e-320);
  float f = 0;
  EXPECT_EQ(ScanString("2.25", "%f", &f), 1);
  EXPECT_EQ(f, 2.25f);
  EXPECT_STREQ(std::localeconv()->decimal_point, ",") << "the host's own locale stays";
}

TEST(Numbers, IntegersStopAtTheirLimits) {
  struct {
    const char* text;
    i32 value;
    int used;
  } const cases[] = {{"12abc", 12, 2},
                     {"  +7", 7, 4},
                     {"\t-42 ", -42, 4},
                     {"abc", 0, 0},
                     {"", 0, 0},
                     {" -", 0, 0},
                     {"--1", 0, 0},
                     {"2147483647", 2147483647, 10},
                     {"2147483648", 2147483647, 10},
                     {"-2147483648", std::numeric_limits<i32>::min(), 11},
                     {"-99999999999999999999999", std::numeric_limits<i32>::min(), 24},
                     {"99999999999999999999999", 2147483647, 23}};
  // The limits are tested from both sides: 2147483648 is cut to 2147483647, while with a minus it
  // is still exact. Digits beyond the limit are used up all the same, hence 24 characters for the
  // long negative number.
  for (const auto& c : cases) {
    const char* end = nullptr;
    EXPECT_EQ(ScanInt(c.text, &end), c.value) << c.text;
    EXPECT_EQ(end - c.text, c.used) << c.text;
  }
  EXPECT_EQ(ScanInt64("9223372036854775807"), std::numeric_limits<i64>::max());
  EXPECT_EQ(ScanInt64("9223372036854775808"), std::numeric_limits<i64>::max());
  EXPECT_EQ(ScanInt64("-9223372036854775808"), std::numeric_limits<i64>::min());
  // The magnitude is held at 2^63, which u64 can store, and its negation is the lowest i64.
  EXPECT_EQ(ScanInt64("-9223372036854775809"), std::numeric_limits<i64>::min());
}

TEST(Numbers, RealsAreDecimalOnly) {
  struct {
    const char* text;
    double value;
    int used;
  } const cases[] = {{"1.5 2", 1.5, 3}, {" +.5", 0.5, 4},       {"-5.", -5, 3},
                     {"1e3x", 1000, 3}, {"1e", 1, 1},           {"2.5e+z", 2.5, 3},
                     {".", 0, 0},       {"-.e5", 0, 0},         {"nan", 0, 0},
                     {"inf", 0, 0},     {"-Infinity", 0, 0},    {"0x10", 0, 1},
                     {"+-1", 0, 0},     {"1.2.3", 1.2, 3},      {"1,5", 1, 1},
                     {"", 0, 0},        {"1e999", HUGE_VAL, 5}, {"5e-324", 5e-324, 6}};
  // Where a number breaks off, the part before it counts: "1e" and "1,5" both give 1 with one
  // character used. A text without any number uses 0 characters, even if it has a sign.
  for (const auto& c : cases) {
    const char* end = nullptr;
    EXPECT_EQ(ScanDouble(c.text, &end), c.value) << c.text;
    EXPECT_EQ(end - c.text, c.used) << c.text;
  }
}

TEST(Numbers, RealsReadAsTheCLibraryReadsThem) {
  // The fixed seed gives the same numbers in each run, so a failure can be repeated.
  std::mt19937_64 random(1);
  for (int i = 0; i < 20000; ++i) {
    // Random bits spread the values over all exponents, very small and very large ones included.
    // Infinities and NaNs are left out below, since the scanner does not read their names.
    u64 bits = random();
    double value;
    std::memcpy(&value, &bits, sizeof value);
    if (!std::isfinite(value)) continue;
    // 17 digits identify a double exactly; 9 digits give shorter texts that usually stand for a
    // neighbouring value.
    const std::string text = Formatted(i % 2 ? "%.17g" : "%.9g", value);
    ASSERT_EQ(ScanDouble(text.c_str()), std::strtod(text.c_str(), nullptr)) << text;
    // Many of these numbers lie outside the range of a float, so this also compares infinities and
    // results near 0.
    ASSERT_EQ(ScanFloat(text.c_str()), std::strtof(text.c_str(), nullptr)) << text;
  }
}

TEST(ScanString, CountsTheFieldsItRead) {
  i32 a = -1, b = -1, c = -1, used = -1;
  u32 x = 0, y = 0;
  EXPECT_EQ(ScanString(" 30.4.2018 12", "%d.%d.%d", &a, &b, &c), 3);
  EXPECT_EQ(a, 30);
  EXPECT_EQ(b, 4);
  EXPECT_EQ(c, 2018);
  // The text ends before the third field, so `c` keeps its value.
  EXPECT_EQ(ScanString("7 8", "%d%d%d", &a, &b, &c), 2);
  // The semicolon does not match the point in the format, and reading stops after one field.
  EXPECT_EQ(ScanString("7;8", "%d.%d", &a, &b), 1);
  EXPECT_EQ(ScanString("  ", "%d", &a), 0);
  EXPECT_EQ(ScanString("0x1F ff", "%x%x", &x, &y), 2);
  EXPECT_EQ(x, 31u);
  EXPECT_EQ(y, 255u);
  float f = 0;
  double d = 0;
  // `used` becomes 8, the place of the semicolon: two spaces and two numbers of three characters.
  EXPECT_EQ(ScanString(" 0.1 0.1;", "%f %lf%n", &f, &d, &used), 2);
  EXPECT_EQ(f, 0.1f);
  EXPECT_EQ(d, 0.1);
  EXPECT_EQ(used, 8);
  used = -1;
  EXPECT_EQ(ScanString("x", "%f%n", &f, &used), 0);
  EXPECT_EQ(used, -1) << "nothing behind the first failure is touched";
}

}  // namespace
