/*
 * Runs BVXStream over buffers of known text and checks words, lines, keyword search, positions and
 * wrapping. ReadBothWays repeats a reading test on two kinds of stream, each over a fresh buffer,
 * and both must give the same answers. Within a test each read goes on where the one before
 * stopped.
 */
#include "base/io/XStream.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "base/core/Error_test.h"

namespace {

using std::string;
using Strings = std::vector<string>;

BVPtr<BVBuffer> NewBuffer(const string& text) {
  return BVNew<BVBuffer>(text.data(), text.size());
}

// Texts are read from a stream that can seek and from one that cannot.
template <class Test>
void ReadBothWays(const string& text, Test test) {
  BVXStream direct(NewBuffer(text).Get());
  test(direct);
  BVSeekableStream forward;
  forward.SetStream(NewBuffer(text).Get());
  BVXStream byteWise(&forward);
  test(byteWise);
}

TEST(XStream, Words) {
  // The length 22 is given because the literal holds a 0 in its middle, where a plain string would
  // end.
  const string text = string("  abc\t\"x \\\"y\\\\\"\r\nde\0fg", 22) + " \"open";
  ReadBothWays(text, [](BVXStream& stream) {
    char word[16], delimiter = 'x';
    const struct {
      const char* word;
      // The quoted word sets no delimiter, so its row repeats the tab left by the row before.
      char delimiter;
    } expected[] = {{"abc", '\t'}, {"\"x \"y\\\"", '\t'}, {"de", 0},
                    {"fg", ' '},   {"\"open", 0},         {"", 0}};
    for (const auto& row : expected) {
      EXPECT_EQ(stream.ReadToken(word, sizeof word, &delimiter, true), strlen(row.word));
      EXPECT_STREQ(word, row.word);
      EXPECT_EQ(delimiter, row.delimiter) << row.word;
    }
  });
  ReadBothWays("\"a b\"", [](BVXStream& stream) {
    char word[3];
    stream.ReadToken(word, 3, nullptr, false);
    EXPECT_STREQ(word, "\"a");
    // Size 0 raises before a byte is taken, so the next call still finds b and its quote, which
    // need three places.
    EXPECT_ERROR(BVError::BufferTooSmall, stream.ReadToken(word, 0, nullptr, false));
    EXPECT_ERROR(BVError::BufferTooSmall, stream.ReadToken(word, 2, nullptr, false));
  });
}

TEST(XStream, LinesOfAllSystems) {
  ReadBothWays("a\r\nb\n\nc\rd\n\re", [](BVXStream& stream) {
    Strings lines;
    char line[10];
    for (i32 i = 0; i < 7; ++i) {
      stream.ReadLine(line, sizeof line);
      lines.push_back(line);
    }
    // LF LF gives the empty third line, while CR LF and LF CR end one line each. The seventh call
    // meets the end of the data and also answers an empty line.
    EXPECT_EQ(lines, Strings({"a", "b", "", "c", "d", "e", ""}));
  });
  ReadBothWays("0123456789\nabc\nd", [](BVXStream& stream) {
    char line[11];
    EXPECT_EQ(stream.ReadLine(line, 11), 10u);
    EXPECT_EQ(stream.ReadLine(nullptr, 0), 3u);
    EXPECT_EQ(stream.GetChar(), 'd');
    EXPECT_EQ(stream.GetChar(), -1);
  });
  char line[10];
  EXPECT_ERROR(BVError::BufferTooSmall,
               BVXStream(NewBuffer("0123456789").Get()).ReadLine(line, 10));
  EXPECT_ERROR(BVError::EOFReached, BVXStream().ReadLine(line, 10));
}

TEST(XStream, KeywordsAreWholeWords) {
  // Key differs by case and key2 by length; the long word shows that the search passes words of
  // any size.
  const string text = "Key key2 " + string(5000, 'x') + " key\tvalue";
  ReadBothWays(text, [](BVXStream& stream) {
    stream.FindKeyword("key");
    char word[10];
    stream.ReadToken(word, sizeof word, nullptr, false);
    EXPECT_STREQ(word, "value");
    EXPECT_ERROR(BVError::NotFound, stream.FindKeyword("key"));
  });
  EXPECT_ERROR(BVError::ArgErr, BVXStream().FindKeyword(nullptr));
}

TEST(XStream, PositionsAreThoseOfTheReader) {
  auto buffer = NewBuffer("one two three four");
  char word[10];
  {
    BVXStream stream(buffer.Get());
    stream.ReadToken(word, sizeof word, nullptr, false);
    // ReadToken also took the blank behind the word, so the position is 4 and not 3.
    EXPECT_EQ(stream.PushPosition(), 4u);
    stream.ReadToken(word, sizeof word, nullptr, false);
    stream.Seek(-1, BVStream::kFromHere);
    EXPECT_EQ(stream.GetChar(), ' ');
    stream.PopPosition();
    stream.ReadToken(word, sizeof word, nullptr, false);
    EXPECT_STREQ(word, "two");
    EXPECT_EQ(stream.GetStream()->Tell(), 8u);
    EXPECT_EQ(stream.Read(word, 2), 2u);
    EXPECT_ERROR(BVError::BufferError, stream.PopPosition());
    for (i32 i = 0; i < 10; ++i) stream.PushPosition();
    EXPECT_ERROR(BVError::BufferError, stream.PushPosition());
    stream.ReadToken(word, sizeof word, nullptr, false);
    // Read took "th" at 8 and 9, so the rest of the word is left; with its blank, reading ends at
    // 14.
    EXPECT_STREQ(word, "ree");
  }
  EXPECT_EQ(buffer->Tell(), 14u);  // whoever reads on finds what was not taken
}

TEST(XStream, LongLinesWrap) {
  BVBuffer buffer;
  BVXStream stream(&buffer);
  stream.SetLineWidth(20);
  for (i32 i = 0; i < 3; ++i) stream.WriteWrapped("0123456789");
  EXPECT_EQ(stream.GetColumn(), 10u);
  // Column 10 and these four bytes stay within 20, so no break is put first; the one inside the
  // text leaves column 2.
  stream.Printf("%d\n%s", 1, "ab");
  EXPECT_EQ(stream.GetColumn(), 2u);
  EXPECT_EQ(buffer.GetString(), "01234567890123456789\n01234567891\nab");
  BVXStream().Printf("nobody listens");
}

}  // namespace
