/*
 * Tests a string type, mostly by setting its answers beside known ones. One test takes random
 * steps on three strings that copy each other and repeats each step on std::string, so a change
 * that leaks from one copy into another shows up. The others cover the forms of an empty text,
 * access behind the text, bytes gained by growing, comparisons, conversion to and from numbers,
 * and copies used by several threads. Where a raised error is expected, its number is checked as
 * well.
 */
#include "base/core/String.h"

#include <cmath>
#include <cstring>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "base/core/Error_test.h"

namespace {

std::string Plain(const BVString& text) {
  // The length is passed along so that zeros inside the text survive; built from the pointer
  // alone, the copy would end at the first one.
  return std::string(text.CStr(), static_cast<u32>(text.GetLength()));
}

// Random steps on a few strings that copy each other, against std::string.
TEST(String, BehavesAsAPlainStringWhoeverShares) {
  // The seed is fixed, so a failure comes back at the same step, which the message names.
  std::mt19937 random(1);
  BVString texts[3];
  std::string plain[3];
  for (i32 step = 0; step < 50000; ++step) {
    const u32 which = random() % 3, from = random() % 3;
    BVString& text = texts[which];
    std::string& expected = plain[which];
    const u32 length = static_cast<u32>(expected.size());
    // `at` may equal the length and `count` may be 0, but at + count stays within the text. With
    // length 5 and at 5, count can only be 0.
    const u32 at = random() % (length + 1), count = random() % (length - at + 1);
    const char letter = static_cast<char>('a' + step % 26);
    switch (random() % 10) {
      case 0:
        text = texts[from];
        expected = std::string(plain[from]);
        break;
      case 1:
        text += letter;
        expected += letter;
        break;
      case 2:
        text += texts[from];
        expected += std::string(plain[from]);
        break;
      case 3:
        // When `at` equals the length this appends an empty text. Otherwise the source lies in the
        // block that has to grow, so it must be read before that block is given up.
        text += text.CStr() + at;  // bytes of its own
        expected += std::string(expected, at);
        break;
      case 4:
        text.Assign(text.CStr() + at, static_cast<i32>(count));
        expected = std::string(expected, at, count);
        break;
      case 5:
        // Cuts to `at`, then gains two bytes. They are overwritten at once, because zeros left
        // there would make the strlen check below fail.
        text.SetLength(static_cast<i32>(at));
        expected.resize(at);
        text.SetLength(static_cast<i32>(at + 2));
        expected.resize(at + 2);
        std::memcpy(text.GetBuffer() + at, "xy", 2);
        expected.replace(at, 2, "xy");
        break;
      case 6:
        // At the very end there is no letter to replace, and std::string allows nothing but 0 to
        // be written to its closing position.
        if (at < length) text.ElementAt(static_cast<i32>(at)) = expected[at] = letter;
        break;
      case 7:
        text = texts[from] + "-" + text;
        expected = plain[from] + "-" + expected;
        break;
      case 8:
        text = "new";
        expected = "new";
        break;
      case 9:
        // Appending a text to itself or to another can double it, so long ones are emptied now and
        // then to keep the run short.
        if (length > 1000) text = nullptr, expected.clear();
        break;
    }
    for (i32 i = 0; i < 3; ++i) {
      // All three are compared after each step, not just the changed one: a write into a block
      // that is still shared would alter a text nobody touched.
      ASSERT_EQ(Plain(texts[i]), plain[i]) << step;
      ASSERT_EQ(std::strlen(texts[i].CStr()), plain[i].size());
    }
  }
}

TEST(String, EmptyHasManyForms) {
  // Four ways to hold no text: nothing given, a null pointer, room without content, and a count of
  // 0 that overrides the letters.
  const BVString none, fromNull(static_cast<const char*>(nullptr)), room(20), zero("abc", 0);
  for (const BVString& text : {none, fromNull, room, zero, BVString("")}) {
    EXPECT_TRUE(text.IsEmpty());
    EXPECT_STREQ(text.CStr(), "");
    EXPECT_TRUE(text == "" && text == nullptr && text == none && text != "a");
    EXPECT_EQ(text.Compare("a"), -1);
  }
  // Without a block even position 0 is refused, whereas a text with room may be read behind its
  // end.
  EXPECT_ERROR(7, none.GetAt(0));
  EXPECT_EQ(BVString().GetBuffer(), nullptr);
  BVString text;
  text += nullptr;
  text += '\0';
  EXPECT_TRUE(text.IsEmpty());
}

TEST(String, PositionsEndWithTheBlock) {
  BVString text(10);
  text += "abc";
  EXPECT_EQ(text.GetAt(9), 0) << "behind the text, within the block";
  EXPECT_ERROR(7, text.GetAt(10));
  EXPECT_ERROR(7, text.GetAt(-1));
  EXPECT_ERROR(7, text.ElementAt(10));
  text.ElementAt(9) = 0;
  EXPECT_EQ(text, "abc");
  const BVString copy = text;
  // A zero written into the text ends it there, so the length drops from 3 to 1. The copy taken
  // before must keep all three letters.
  text.ElementAt(1) = 0;
  EXPECT_EQ(text.GetLength(), 1);
  EXPECT_EQ(copy, "abc");
  BVString shared = copy;
  EXPECT_ERROR(7, shared.ElementAt(3)) << "a copy's block is as long as its text";
}

// What was in the memory before must not get into a file.
TEST(String, GainedBytesAreZero) {
  for (i32 run = 0; run < 50; ++run) {
    // Fills memory with x first, so that a block used again without clearing would show letters
    // where zeros are expected.
    BVString text(std::string(200, 'x').c_str());
    text = "ab";
    text.SetLength(150);
    ASSERT_EQ(text.GetLength(), 150);
    for (i32 i = 2; i < 150; ++i) ASSERT_EQ(text.GetAt(i), 0);
  }
  // Bytes that the caller wrote count, zeros among them.
  BVString bytes(8);
  std::memcpy(bytes.GetBuffer(), "a\0b\0c", 5);
  // The new length takes in what was written through the buffer: 5 bytes, although a count up to
  // the first zero would give 1.
  bytes.SetLength(5);
  EXPECT_EQ(Plain(bytes), std::string("a\0b\0c", 5));
  std::memcpy(bytes.GetBuffer(), "A\0B\0C", 5);
  // Grows straight after a write through the buffer. The five bytes must be carried over whole,
  // not just the part before the first zero.
  bytes.SetLength(100);
  EXPECT_EQ(Plain(bytes).substr(0, 5), std::string("A\0B\0C", 5));
}

TEST(String, Comparisons) {
  // `order` is the sign that Compare answers. `folded` is the difference of the first unequal
  // bytes in lower case: for "abc" and "ab" it is 'c' minus the closing 0. The brackets lie 32
  // apart like a capital and its small letter, so folding must not make them equal.
  const struct {
    const char *a, *b;
    i32 order, folded;
  } cases[] = {
      {"a", "b", -1, -1},
      {"abc", "ABC", 1, 0},
      {"abc", "ab", 1, 'c'},
      {"Z", "a", -1, 'z' - 'a'},
      {"\xE4", "a", 1, static_cast<signed char>('\xE4') - 'a'},  // unsigned, but signed when folded
      {"[", "{", -1, '[' - '{'},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(BVString(c.a).Compare(c.b), c.order) << c.a << c.b;
    EXPECT_EQ(BVString(c.b).Compare(BVString(c.a)), -c.order);
    EXPECT_EQ(BVString(c.a) < BVString(c.b), c.order < 0);
    EXPECT_EQ(BVString(c.a).CompareNoCase(c.b), c.folded);
  }
  EXPECT_EQ(CompareNoCase("abcX", "ABCY", 3), 0);
  // Compare refuses a null pointer, although == accepts nullptr and finds it equal to an empty
  // text.
  EXPECT_ERROR(3, BVString("a").Compare(static_cast<const char*>(nullptr)));
  EXPECT_ERROR(3, CompareNoCase("a", nullptr));
}

TEST(String, NumbersToText) {
  // 2.5 is an exact tie and goes to the even 2. The double nearest to 0.0000005 lies slightly
  // below it, so it rounds down to zero.
  const struct {
    double number;
    const char *format, *text;
  } cases[] = {
      {1.5, "%f", "1.500000"},
      {-0.0, "%f", "-0.000000"},
      {1e-7, "%f", "0.000000"},
      {0.1, "%.3g", "0.1"},
      {0.0000005, "%f", "0.000000"},  // a tie is decided by the exact value
      {2.5, "%.0f", "2"},
      {1e22, "%f", "10000000000000000000000.000000"},
  };
  for (const auto& c : cases) EXPECT_EQ(BVString().FromDouble(c.number, c.format), c.text);
  BVString text;
  EXPECT_EQ(text.FromInt(INT32_MIN), "-2147483648");
  EXPECT_EQ(text, "-2147483648");
  EXPECT_EQ(text.FromInt64(INT64_MIN), "-9223372036854775808");
  EXPECT_EQ(text.FromUInt64(UINT64_MAX), "18446744073709551615");
  // Format cuts its result at 4093 characters, so the rest of the 5000 is dropped without an
  // error.
  const std::string longText(5000, 'x');
  EXPECT_EQ(Plain(BVString::Format("%s", longText.c_str())), longText.substr(0, 4093));
}

TEST(String, NumbersFromText) {
  const struct {
    const char* text;
    i32 whole;
    double real;
    bool truth, isInteger;
  } cases[] = {
      {"", 0, 0, false, true},         {"-", 0, 0, false, true},
      {" -12", -12, -12, true, false}, {"1,5", 1, 1.5, true, false},
      {"1,5,7", 1, 1.5, true, false},  {"1a", 1, 1, true, false},
      {"YES", 0, 0, true, false},      {"true", 0, 0, true, false},
      {"0", 0, 0, false, true},        {"99999999999", INT32_MAX, 99999999999.0, true, true},
      {"nan", 0, 0, false, false},     {"0x10", 0, 0, false, false},
      {"1e3", 1, 1000, true, false},
  };
  for (const auto& c : cases) {
    const BVString text(c.text);
    EXPECT_EQ(text.ToInt(), c.whole) << c.text;
    EXPECT_EQ(text.ToDouble(), c.real) << c.text;
    EXPECT_EQ(text.ToBool(), c.truth) << c.text;
    EXPECT_EQ(text.IsInteger(), c.isInteger) << c.text;
  }
  EXPECT_EQ(BVString("-123456789012").ToInt64(), -123456789012);
}

TEST(String, ThreadsShareABlock) {
  BVString shared("shared");
  std::vector<std::thread> threads;
  shared.GetBuffer();  // the length has to be counted anew, by whoever asks first
  for (i32 t = 0; t < 8; ++t) {
    // Captured by value: each thread gets its own copy, made here before the thread starts. The
    // assignment after the loop therefore cannot change what the threads read.
    threads.emplace_back([shared] {
      for (i32 i = 0; i < 10000; ++i) {
        BVString mine = shared;
        ASSERT_EQ(mine.GetLength(), 6);
        // Appending has to move `mine` to a block of its own; otherwise the next round, or another
        // thread, would find seven letters.
        mine += 'x';
        ASSERT_EQ(mine, "sharedx");
      }
    });
  }
  shared = "gone";
  // A std::thread that is destroyed while still joinable ends the program, so each one is waited
  // for.
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
