// Tokens, searching, forms and names.
#include <fnmatch.h>
#include <gtest/gtest.h>
#include <random>
#include <string>

#include "base/core/Error_test.h"
#include "base/core/Sort.h"
#include "base/core/String.h"
#include "base/io/FileSpec.h"

namespace {

// The bar makes empty tokens visible: "a||b" stands for three tokens, the middle one empty.
std::string Joined(const BVArray<BVString>& texts) {
  return BVString::Join(texts, "|").CStr();
}

TEST(Tokens, SeparatorsAndQuotes) {
  // Separators that are white space merge into one, others enclose empty tokens. In " a ;b" with
  // "; " the first blank is skipped, the second ends "a", and the semicolon then yields an empty
  // token. A blank that is not among the separators stays in its token, as in " a| b".
  struct {
    const char *text, *separators;
    bool quoted;
    const char* tokens;  // one after the other until the end of the text
  } const cases[] = {
      {"a,,b", ",", false, "a||b"},
      {"a  b\r\n\tc ", "", false, "a|b|c"},
      {" a; b", ";", false, " a| b"},
      {" a ;b", "; ", false, "a||b"},
      {R"("x y" z)", "", true, R"("x y"|z)"},
      {R"("x y" z)", "", false, R"("x|y"|z)"},
      {R"("a\" b\\" c)", "", true, R"("a\" b\\"|c)"},
      {R"("open end)", "", true, R"("open end)"},
      {R"("a"b)", "", true, R"("a"|b)"},
  };
  for (const auto& c : cases) {
    const BVString text = c.text;
    BVArray<BVString> tokens;
    // Each call moves the position by at least one byte while it is inside the text, so the loop
    // ends.
    for (i32 position = 0; position < text.GetLength();) {
      tokens.Add(text.NextToken(position, c.quoted, c.separators));
    }
    EXPECT_EQ(Joined(tokens), c.tokens) << c.text;
    for (i32 i = 0; i < tokens.GetCount(); ++i) {
      EXPECT_EQ(text.GetToken(i, c.quoted, c.separators), tokens[i]) << c.text;
    }
    // An index behind the last token or below 0 gives an empty text, while a negative position
    // below is an error.
    EXPECT_TRUE(text.GetToken(tokens.GetCount(), c.quoted, c.separators).IsEmpty());
    EXPECT_TRUE(text.GetToken(-1, c.quoted, c.separators).IsEmpty());
  }
  i32 position = -1;
  EXPECT_ERROR(BVError::IndexError, BVString("a").NextToken(position));
  EXPECT_EQ(BVString("a b  c").CountTokens(), 3);
  // The pair of quotes with nothing between still counts as a token, because Split looks for an
  // empty token before it removes the quotes.
  EXPECT_EQ(Joined(BVString(R"(one "two \"2\"" "" three)").Split()), R"(one|two "2"||three)");
  // Split ends at the first empty token, so "b" is never reached. SplitAt keeps empty pieces but
  // adds none behind a closing separator.
  EXPECT_EQ(Joined(BVString("a,,b").Split(",")), "a");
  EXPECT_EQ(Joined(BVString(",a,,b,").SplitAt(',')), "|a||b");
}

TEST(Tokens, QuotedTextReadsBackAsOneToken) {
  std::mt19937 random(1);
  for (int i = 0; i < 3000; ++i) {
    BVString text;
    // Up to seven characters out of those that matter to quoting: backslash, quote, blank and line
    // break, with a plain letter between.
    for (u32 n = random() % 8; n > 0; --n) text += "\\\" a\n"[random() % 5];
    const BVString quoted = text.Quote();
    ASSERT_EQ(quoted.Unquote(), text);
    i32 position = 0;
    // The text behind it must not be drawn in: the token has to end at its own closing quote,
    // whatever was escaped inside.
    ASSERT_EQ((quoted + " next").NextToken(position, true), quoted);
  }
  // A backslash stays unless a quote or another backslash follows it. A single quote is no pair
  // and comes back unchanged.
  EXPECT_EQ(BVString(R"("a\b")").Unquote(), R"(a\b)");
  EXPECT_EQ(BVString("\"").Unquote(), "\"");
}

TEST(Search, FindsAndReplaces) {
  const BVString text = "Black, black, BLACK";
  EXPECT_EQ(text.Find("black"), 7);
  EXPECT_EQ(text.Find("black", 1, true), 7);
  EXPECT_EQ(text.Find("BLACK", 14), 14);
  EXPECT_EQ(text.Find("BLACK", 15), -1);
  // An empty text is found at any start up to the length, here 19, but not behind it.
  EXPECT_EQ(text.Find("", 19), 19);
  EXPECT_EQ(text.Find("", 20), -1);
  EXPECT_EQ(text.FindChar('k', 5), 11);
  EXPECT_EQ(text.ReverseFind(','), 12);
  EXPECT_EQ(text.ReverseFind('x'), -1);
  EXPECT_EQ(text.FindOneOf(" ,"), 5);
  EXPECT_EQ(text.FindOneOf(""), -1);
  EXPECT_EQ(text.Replace("black", "K", true), "K, K, K");
  EXPECT_EQ(BVString("aaa").Replace("a", "aa"), "aaaaaa") << "inserted text is not searched";
  // Matches are taken from the left and do not overlap: the first two letters go, and one is left.
  EXPECT_EQ(BVString("aaa").Replace("aa", ""), "a");
  EXPECT_EQ(BVString("a").Replace("", "b"), "a");
  EXPECT_EQ(BVString("a/b").ReplaceChar('/', ':'), "a:b");
  // CR LF counts as one break, LF CR as two, which is why the text ends in two bars.
  EXPECT_EQ(BVString("a\r\nb\rc\n\nd\n\r").ReplaceLineBreaks("|"), "a|b|c||d||");
  // The first break in the text decides, and a text without any gets CR LF.
  EXPECT_STREQ(BVString("a\rb\n").DetectLineBreak(), "\r");
  EXPECT_STREQ(BVString("a\nb\r\n").DetectLineBreak(), "\n");
  EXPECT_STREQ(BVString("a").DetectLineBreak(), "\r\n");
}

TEST(Search, SubstituteFillsOneAfterTheOther) {
  EXPECT_EQ(BVString::Substitute("%1 of %2, %1", 3, 7u), "3 of 7, 3");
  // The values go in one at a time. The first turns the format into "%2 %2 %3", the second then
  // fills both places, and %3 stays because no value is left for it.
  EXPECT_EQ(BVString::Substitute("%1 %2 %3", "%2", 0.25), "0.25 0.25 %3");
  EXPECT_EQ(BVString::Substitute("%1%2%3%4%5%6", BVString("a"), "b", "c", "d", "e", "f"), "abcdef");
  const BVFileSpec file("a/b.icc"), *const none = nullptr;
  EXPECT_EQ(BVString::Substitute("%1 %2", &file, none), "a/b.icc (null)");
}

TEST(Pieces, CutAndTrim) {
  const BVString text = "abcdef";
  // A negative start counts as 0 and does not shorten the count, so three letters come back, not
  // one.
  EXPECT_EQ(text.Mid(-2, 3), "abc");
  EXPECT_EQ(text.Mid(4, 9), "ef");
  EXPECT_EQ(text.Mid(6), "");
  EXPECT_EQ(text.Mid(2, 0), "");
  EXPECT_EQ(text.Right(2), "ef");
  EXPECT_EQ(text.Right(9), text);
  EXPECT_EQ(BVString("--a-b--").TrimChars("-"), "a-b");
  EXPECT_EQ(BVString("--a-b--").TrimChars("-", false, true), "--a-b");
  EXPECT_EQ(BVString("----").TrimChars("-"), "");
  EXPECT_EQ(BVString(" a").TrimChars(""), " a");
  EXPECT_EQ(BVString("a1b2").FilterChars("0123456789"), "12");
  EXPECT_EQ(BVString("a1b2").FilterChars("0123456789", true), "ab");
  // The letter Z, the bracket right behind it in ASCII and the two bytes of a UTF-8 letter must
  // all survive the way down and up again.
  EXPECT_EQ(BVString("Z\xC3\xA4[").ToLower().ToUpper(), "Z\xC3\xA4[");
  EXPECT_EQ(BVString("BVFile").RemovePrefix("bv", true), "File");
  EXPECT_EQ(BVString("BVFile").RemovePrefix("bv"), "BVFile");
  EXPECT_EQ(BVString("abc.txt").RemoveSuffix(".TXT", true), "abc");
  // A text that consists of nothing but the suffix is kept, so a name never becomes empty this
  // way.
  EXPECT_EQ(BVString(".txt").RemoveSuffix(".txt"), ".txt");
}

TEST(Pieces, TrailingZerosGoBehindThePointOnly) {
  // Without a point the zeros belong to the number, as in "100". Where nothing would be left, as
  // for ".000", a single "0" stands in.
  const char* const cases[][2] = {
      {"1.500", "1.5"}, {"2.000", "2"},      {".000", "0"}, {".", "0"},    {"100", "100"},
      {"", ""},         {"-0.000000", "-0"}, {"10.", "10"}, {".50", ".5"}, {"1.0.0", "1.0."}};
  for (const auto& c : cases) EXPECT_EQ(BVString(c[0]).TrimTrailingZeros(), c[1]) << c[0];
}

TEST(Pieces, ShortPathsKeepBothEndsAndTheLimit) {
  const BVString path = "Users/anna/work/2024/profiles/press.icc";
  EXPECT_EQ(path.ShortenPath(39), path);
  // Whole folders are dropped from the middle as long as the result fits: 11 + 3 + 19 makes
  // exactly 33.
  EXPECT_EQ(path.ShortenPath(33), "Users/anna/.../profiles/press.icc");
  EXPECT_EQ(path.ShortenPath(19), "Users/.../press.icc");
  EXPECT_EQ(path.ShortenPath(18), "press.icc");
  // When not even the name fits, it is cut in the middle: 8 less three dots leaves 5, so two
  // letters at each end. A limit of 2 has no room for dots and keeps the beginning.
  EXPECT_EQ(path.ShortenPath(8), "pr...cc");
  EXPECT_EQ(path.ShortenPath(2), "pr");
  for (const BVString& text :
       {path, "/" + path, path + "/", BVString("onelongnamewithoutfolders")}) {
    // Runs from below zero to beyond the length of each text; a negative limit has to give an
    // empty text.
    for (i32 limit = -1; limit < 45; ++limit) {
      ASSERT_LE(text.ShortenPath(limit).GetLength(), std::max(limit, 0)) << text.CStr() << limit;
    }
  }
}

TEST(Forms, Signatures) {
  // The first character goes into the highest byte, and short texts are filled up with blanks
  // (0x20). An empty text gives 0, not four blanks.
  EXPECT_EQ(BVString("RGB ").ToSignature(), 0x52474220u);
  EXPECT_EQ(BVString("ab").ToSignature(), 0x61622020u);
  // A byte above 0x7F must be widened without its sign, or it would set all the bits above it.
  EXPECT_EQ(BVString("\xE4x").ToSignature(), 0xE4782020u);
  EXPECT_EQ(BVString().ToSignature(), 0u);
  // Bytes that are no printable ASCII come back as question marks, here 0x00 and 0x80.
  EXPECT_EQ(BVString().FromSignature(0x61006280), "a?b?");
}

TEST(Forms, HexadecimalThereAndBack) {
  std::string bytes;
  for (int i = 0; i < 256; ++i) bytes += static_cast<char>(i);
  BVString hex;
  hex.SetHexBytes(bytes.data(), 256);
  EXPECT_EQ(hex.Mid(0, 8), "00010203");
  EXPECT_EQ(hex.Right(4), "FEFF");
  const BVString back = hex.ToLower().FromHex();
  ASSERT_EQ(back.GetLength(), 256);
  // The first of the 256 bytes is 0, so the result can only be compared by length.
  EXPECT_EQ(std::string(back.CStr(), 256), bytes);
  EXPECT_ERROR(BVError::FormatErr, BVString("123").GetHexByteCount());
  EXPECT_ERROR(BVError::FormatErr, BVString("1G").FromHex());
  hex.SetHexBytes(nullptr, 4);
  EXPECT_TRUE(hex.IsEmpty());
}

TEST(Forms, HexDump) {
  EXPECT_EQ(BVString::HexDump("A\nz", 3),
            "0x00: 410A7A  " + BVString("                           ") + " A.z             ");
  const std::string data(1025, 'x');
  const BVString dump = BVString::HexDump(data.data(), 1025);
  const BVArray<BVString> lines = dump.SplitAt('\n');
  EXPECT_EQ(lines.GetCount(), 33);
  EXPECT_EQ(lines[32].Mid(0, 12), "0x0400: 78  ");
  EXPECT_EQ(lines[0].GetLength(), lines[32].GetLength());
  EXPECT_EQ(BVString::HexDump(data.data(), 0), "");
}

TEST(Names, WildcardsAsTheShellReadsThem) {
  std::mt19937 random(2);
  int matches = 0;
  for (int i = 0; i < 50000; ++i) {
    std::string pattern, text;
    for (u32 n = random() % 7; n > 0; --n) pattern += "ab*?"[random() % 4];
    for (u32 n = random() % 8; n > 0; --n) text += "ab"[random() % 2];
    // The C library's fnmatch is the judge. The patterns hold just letters, stars and question
    // marks, so its rules for brackets do not come into play.
    const bool judge = fnmatch(pattern.c_str(), text.c_str(), FNM_NOESCAPE) == 0;
    ASSERT_EQ(BVString::MatchWildcard(pattern.c_str(), text.c_str()), judge)
        << pattern << " on " << text;
    matches += judge;
  }
  // Makes sure that enough of the random pairs match; a run of mere mismatches would prove little.
  EXPECT_GT(matches, 1000);
  EXPECT_FALSE(BVString::MatchWildcard(nullptr, "a"));
  EXPECT_TRUE(BVString::MatchWildcard(nullptr, nullptr));
}

// Whoever tries each way to share the text among the stars is never done.
TEST(Names, ManyStarsTakeNoLongTime) {
  BVString pattern, text;
  // The closing "b" occurs nowhere in the text, so the pattern fails at its very end, after all
  // the stars have had their share.
  for (int i = 0; i < 100; ++i) pattern += "*a";
  for (int i = 0; i < 5000; ++i) text += 'a';
  EXPECT_FALSE(BVString::MatchWildcard((pattern + "b").CStr(), text.CStr()));
}

TEST(Names, Similarity) {
  // The flags are independent: "Pantone_1" and "pantone 1" need both ignoreCase and underscore.
  // With wildcard the second text is the pattern, never the first, and case does not count even
  // though ignoreCase is off.
  struct {
    const char *a, *b;
    bool ignoreCase, trailing, underscore, wildcard, similar;
  } const cases[] = {{"Pantone_1", "pantone 1", true, false, true, false, true},
                     {"Pantone_1", "pantone 1", true, false, false, false, false},
                     {"Pantone_1", "pantone 1", false, false, true, false, false},
                     {"Red \t", "Red", false, true, false, false, true},
                     {"Red ", "Red", false, false, false, false, false},
                     {"PANTONE_185 C", "pantone*c", false, false, false, true, true},
                     {"pantone*c", "PANTONE 185 C", false, false, false, true, false}};
  for (const auto& c : cases) {
    EXPECT_EQ(BVString::IsSimilar(c.a, c.b, c.ignoreCase, c.trailing, c.underscore, c.wildcard),
              c.similar)
        << c.a << " / " << c.b;
  }
}

TEST(Lists, SortWithAndWithoutCase) {
  BVArray<BVString> texts = {"b", "C", "\xC3\xA9", "a", "B"};
  BVSortStringsClass(&texts).Sort();
  // Without folding the order is that of unsigned bytes: capitals, small letters, then the UTF-8
  // letter that starts with 0xC3.
  EXPECT_EQ(Joined(texts), "B|C|a|b|\xC3\xA9");
  texts = {"b", "C", "a"};
  BVSortStringsClass(&texts, true).Sort();
  EXPECT_EQ(Joined(texts), "a|b|C");
}

TEST(Lists, JoinAndNumbers) {
  const BVArray<BVString> texts = BVString("a b c d").Split();
  EXPECT_EQ(BVString::Join(texts, ", ", 1, 2), "b, c");
  // A range that reaches beyond the four texts is cut at the end, and one that starts behind them
  // gives an empty text.
  EXPECT_EQ(BVString::Join(texts, "", 2, 9), "cd");
  EXPECT_EQ(BVString::Join(texts, ",", 4), "");
  EXPECT_EQ(BVString::IntArrayToString(BVArray<i32>("3\t-4\n5")), "3 -4 5");
}

}  // namespace
