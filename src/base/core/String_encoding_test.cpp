/*
 * Holds BVString's conversions against the iconv command, and against fixed strings for malformed
 * input, marks and replacement characters. Filter passes bytes through a shell command by way of a
 * temporary file, and the tests compare what it prints with what BVString makes of the same bytes.
 * Since a failed command shows up only as missing output, some tests also check that enough came
 * back to compare. Random input comes from generators with fixed seeds, and the tests share no
 * state, so their order is free.
 */
#include <cstdio>
#include <gtest/gtest.h>
#include <random>
#include <string>

#include "base/core/Error_test.h"
#include "base/core/String.h"

namespace {

// What a program prints for an input, byte by byte.
std::string Filter(const std::string& command, const std::string& input) {
  // mkstemp writes the name it chose over the X's, so this must be an array that can be changed.
  char path[] = "/tmp/encoding_XXXXXX";
  const int file = mkstemp(path);
  EXPECT_EQ(write(file, input.data(), input.size()), static_cast<ssize_t>(input.size()));
  close(file);
  // popen opens the pipe in one direction only, so the input reaches the command from the file.
  FILE* pipe = popen((command + " < " + path + " 2>/dev/null").c_str(), "r");
  std::string output;
  // `c` is an int so that the byte 0xFF stays distinct from EOF.
  for (int c; (c = std::fgetc(pipe)) != EOF;) output += static_cast<char>(c);
  pclose(pipe);
  unlink(path);
  return output;
}

// 0 is left out because the UTF-8 functions take it as the end of the text.
std::string AllBytes() {
  std::string bytes;
  for (int i = 1; i < 256; ++i) bytes += static_cast<char>(i);
  return bytes;
}

// Both helpers pass the length along, so that bytes after a zero are not lost in a comparison.
BVString ToBV(const std::string& text) {
  return BVString(text.data(), static_cast<i32>(text.size()));
}
std::string ToStd(const BVString& text) {
  return std::string(text.CStr(), static_cast<size_t>(text.GetLength()));
}

// Random characters of every length in UTF-8, without surrogates and 0.
std::string RandomUTF8(std::mt19937& random, int count) {
  std::string units;
  for (int i = 0; i < count; ++i) {
    const u32 limits[] = {0x80, 0x800, 0x10000, 0x110000};
    // Choosing the limit first gives short sequences a fair share; one draw over the whole range
    // would give almost only three and four bytes. The result lies between 1 and the limit less 1,
    // for 0x80 between 1 and 0x7F.
    u32 c = 1 + random() % (limits[random() % 4] - 1);
    // Surrogates have no valid UTF-8 form. Another character takes their place, so the count stays
    // as asked.
    if (c >= 0xD800 && c < 0xE000) c = 0x20AC;
    // The bytes are taken as they lie in memory and declared as UTF-32LE below, which holds on a
    // little-endian machine.
    units.append(reinterpret_cast<const char*>(&c), 4);
  }
  return Filter("iconv -f UTF-32LE -t UTF-8", units);
}

TEST(Encoding, Latin1IsWhatIconvSays) {
  const BVString latin = ToBV(AllBytes());
  const BVString text = latin.Latin1ToUTF8();
  EXPECT_EQ(ToStd(text), Filter("iconv -f ISO-8859-1 -t UTF-8", AllBytes()));
  EXPECT_EQ(text.CountUTF8Errors(), 0);
  EXPECT_EQ(text.UTF8ToLatin1(), latin);
  // The capital delta becomes 'd', and the other two characters one '?' each, not one per byte.
  // The literal is split because the escape \x94 would otherwise take in the 'E' as a further
  // digit.
  EXPECT_EQ(BVString("\xCE\x94"
                     "E \xE2\x82\xAC \xF0\x9F\x98\x80")
                .UTF8ToLatin1(),
            "dE ? ?");
}

TEST(Encoding, MacRomanIsWhatIconvSaysWhereLatin1HasTheCharacter) {
  int compared = 0;
  for (int i = 0x80; i < 0x100; ++i) {
    const std::string mac(1, static_cast<char>(i));
    const BVString latin = ToBV(mac).MacRomanToLatin1();
    // The way there and back is checked for all 128 bytes, before those that iconv can't convert
    // are skipped.
    EXPECT_EQ(ToStd(latin.Latin1ToMacRoman()), mac);
    const std::string judge = Filter("iconv -f MACINTOSH -t ISO-8859-1", mac);
    if (judge.empty()) {
      continue;  // Latin-1 lacks it; the way back above is all that counts
    }
    EXPECT_EQ(ToStd(latin), judge) << i;
    ++compared;
  }
  // If iconv were absent or did not know the name MACINTOSH, each byte would be skipped and the
  // loop would prove nothing.
  EXPECT_GE(compared, 80);
  EXPECT_EQ(BVString("\x8E").MacRomanToUTF8(), "\xC3\xA9");
  EXPECT_EQ(BVString("\xC3\xA9").UTF8ToMacRoman(), "\x8E");
}

TEST(Encoding, ASCIIKeepsLettersReadable) {
  EXPECT_EQ(BVString("M\xFCller & S\xF8n \xA9 \xBD").Latin1ToASCII(), "Muller & Son c ?");
  // 0xFF reads the last entry of the table.
  EXPECT_EQ(BVString("\xA3\xA6\xB0\xD7\xDF\xF7\xFF").Latin1ToASCII(), "L|oxs/y");
}

TEST(Encoding, UnicodeThereAndBackAsIconvDoesIt) {
  std::mt19937 random(5);
  const std::string text = RandomUTF8(random, 3000);
  // More bytes than characters means that iconv ran and that longer sequences are present. With an
  // empty text the comparisons below would say little.
  ASSERT_GT(text.size(), 3000u);
  const BVString own = ToBV(text);
  EXPECT_EQ(own.CountUTF8Errors(), 0);
  struct {
    const char* name;
    i32 unitSize, byteOrder;
  } const cases[] = {{"UTF-16LE", 2, kLittleEndian},
                     {"UTF-16BE", 2, kBigEndian},
                     {"UTF-32LE", 4, kLittleEndian},
                     {"UTF-32BE", 4, kBigEndian}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const std::string judge = Filter(std::string("iconv -f UTF-8 -t ") + c.name, text);
    for (const bool withMark : {false, true}) {
      std::string units;
      BVString errors;
      if (c.unitSize == 2) {
        const BVArray<u16> array = own.ToUTF16(c.byteOrder, withMark, &errors);
        units.assign(reinterpret_cast<const char*>(array.GetData()), 2u * array.GetCount());
      } else {
        const BVArray<u32> array = own.ToCodePoints(c.byteOrder, withMark, &errors);
        units.assign(reinterpret_cast<const char*>(array.GetData()), 4u * array.GetCount());
      }
      EXPECT_TRUE(errors.IsEmpty());
      const size_t unit = static_cast<size_t>(c.unitSize);
      // iconv writes no mark when the name gives the byte order, so ours is cut off first. It adds
      // no closing 0 either, hence the extra unit.
      EXPECT_EQ(units.substr(withMark ? unit : 0), judge + std::string(unit, '\0'));
      BVString back;
      // With a mark, the size is given as 0 and the order as big-endian even for little-endian
      // units, so only the mark can lead to the right text. The closing 0 is passed in too and
      // ends the decoding.
      back.FromUnicode(units.data(), static_cast<i64>(units.size()), withMark ? 0 : c.unitSize,
                       withMark ? kBigEndian : c.byteOrder);
      EXPECT_EQ(back, own);
    }
  }
  // Only the pointer goes back in, so the closing 0 has to show where the text ends.
  EXPECT_EQ(BVString(own.ToWide().GetData()), own);
  EXPECT_EQ(BVString().ToWide().GetCount(), 1);
}

// Each case asks for little-endian order, so the one that begins with FE FF shows that a mark wins
// over the argument. Data with zero bytes are given with their size, since a literal alone would
// end at the first of them.
TEST(Encoding, MarksAndUnitSizes) {
  struct {
    std::string data;
    i32 unitSize;
    const char* text;  // null: error 3
  } const cases[] = {{std::string("\xFF\xFE\x41\x00", 4), 0, "A"},
                     {std::string("\xFE\xFF\x00\x41", 4), 2, "A"},
                     {std::string("\xFF\xFE\x00\x00\x41\x00\x00\x00", 8), 0, "A"},
                     {"\xEF\xBB\xBF"
                      "A",
                      0, "A"},
                     {"\xC3\xA9", 1, "\xC3\xA9"},
                     {std::string("A\0B\0\0\0C\0", 8), 2, "AB"},
                     {std::string("\x3D\xD8", 2), 2, "\xEF\xBF\xBD"},  // half a pair
                     {std::string("\x00\xDE\x41\x00", 4), 2,
                      "\xEF\xBF\xBD"
                      "A"},
                     {"A", 0, nullptr},
                     {"ABCD", 0, nullptr},
                     {"ABCD", 3, nullptr}};
  for (const auto& c : cases) {
    BVString text("before");
    const i64 size = static_cast<i64>(c.data.size());
    if (c.text) {
      text.FromUnicode(c.data.data(), size, c.unitSize, kLittleEndian);
      EXPECT_EQ(text, c.text);
    } else {
      EXPECT_ERROR(BVError::ArgErr,
                   text.FromUnicode(c.data.data(), size, c.unitSize, kLittleEndian));
    }
  }
  BVString text("before");
  // Null data empty the text before the open unit size could raise an error.
  text.FromUnicode(nullptr, 5, 0);
  EXPECT_TRUE(text.IsEmpty());
}

TEST(Encoding, MalformedTextIsCountedAndNeverRaises) {
  // E9 announces three bytes; the blank and the 'a' after it each count as an error.
  EXPECT_EQ(BVString("caf\xE9 au lait").CountUTF8Errors(), 2);
  EXPECT_EQ(BVString("\xE9"
                     "a")
                .CountUTF8Errors(),
            1);
  EXPECT_EQ(BVString("caf\xC3").CountUTF8Errors(), 1);
  BVString errors;
  // The units are 'a', 0, 'z', 3 and the closing 0. The C3 at the end gives its 3 without a
  // message, because no other byte broke the sequence.
  const BVArray<u32> units = BVString("a\x80z\xC3").ToCodePoints(GetByteOrder(), false, &errors);
  EXPECT_EQ(errors, "Bad UTF8 start character at 1\nUnexpected UTF8 start character at 2\n");
  EXPECT_EQ(units.GetAt(0), 'a');
  EXPECT_EQ(units.GetAt(2), 'z');
  std::mt19937 random(6);
  for (int i = 0; i < 2000; ++i) {
    std::string bytes;
    // Up to eleven bytes. The second draw sets the top bit in about three bytes of four, so that
    // sequences begin and break often.
    for (u32 n = random() % 12; n > 0; --n)
      bytes += static_cast<char>(random() | (random() & 0x80));
    const BVString text = ToBV(bytes);
    // The result is dropped: the point is that nothing raises.
    text.UTF8ToLatin1();
    text.ToUTF16(kBigEndian, true, &errors);
    // Latin1ToUTF8 changes each byte from 0x80 on, so equality means plain ASCII, which can hold
    // no UTF-8 error.
    const bool plain = ToStd(text.Latin1ToUTF8()) == bytes;
    EXPECT_TRUE(!plain || text.CountUTF8Errors() == 0);
  }
}

}  // namespace
