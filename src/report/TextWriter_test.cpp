/*
 * Checks the plain-text form of tables, titles and links against whole outputs. WriteTable runs
 * one table from Begin to EndTable, so an expectation shows widths, line breaks and separators
 * together.
 */
#include "report/TextWriter.h"

#include "base/core/Error_test.h"

namespace {

BVString WriteTable(i32 columns, std::initializer_list<const char*> cells, const char* useTab) {
  BVTextWriter writer;
  writer.SetOption("UseTab", useTab);
  writer.Begin();
  writer.BeginTable(columns);
  for (const char* cell : cells) writer.TextCell(cell);
  writer.EndTable();
  return writer.GetOutputText();
}

TEST(TextWriter, TablesStandInColumns) {
  EXPECT_EQ(WriteTable(2, {"ab", "c", "defg", "h"}, ""), "ab    c\ndefg  h\n");
  EXPECT_EQ(WriteTable(2, {"ab", "c", "defg", "h"}, "1"), "ab\tc\ndefg\th\n");
  EXPECT_EQ(WriteTable(2, {"\xC3\xA4\xC3\xB6", "c", "def", "h"}, ""),
            "\xC3\xA4\xC3\xB6   c\ndef  h\n");
  // Width counts places on the line, not bytes: these two characters take two places each, so
  // "def" is the one that is filled up.
  EXPECT_EQ(WriteTable(2, {"\u91d1\u8272", "c", "def", "h"}, ""), "\u91d1\u8272  c\ndef   h\n");
  EXPECT_EQ(WriteTable(2, {"\x8A", "\xE4", "\xC3\xA4", ""}, ""),  // "\u00e4" thrice
            "\xC3\xA4  \xC3\xA4\n\xC3\xA4  \n");
  // The unfinished row does not widen the column either, or "defg" would have asked for four
  // places.
  EXPECT_EQ(WriteTable(2, {"ab", "c", "defg"}, ""), "ab  c\n");
  EXPECT_EQ(WriteTable(3, {"a\nbcd", "dE\r\n(Sigma)", "e", "f", "", "g"}, ""),
            "a    dE       e\nbcd  (Sigma)\nf             g\n");
  EXPECT_EQ(WriteTable(2, {"a\nb", "c"}, "1"), "a\tc\nb\t\n");
  EXPECT_EQ(WriteTable(0, {"ab"}, ""), "");
}

TEST(TextWriter, OnlyText) {
  BVTextWriter writer;
  writer.Begin();
  writer.Title("Title");
  writer.DrawRect(0, 0, 1, 1);
  writer.Link("there", "a\r&");
  EXPECT_EQ(writer.GetOutputText(), "Title\na\r&");
  writer.BeginTable(1);
  EXPECT_ERROR(7, writer.Text("no cell"));
  // Begin also leaves the table that is still open, so Text works again.
  writer.Begin();
  writer.Text(BVString("\0", 1));
  EXPECT_ERROR(1, writer.GetText());
}

}  // namespace
