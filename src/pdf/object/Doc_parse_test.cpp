/*
 * Checks how text becomes tokens, values and streams, mostly by printing each parsed value in a
 * compact notation and comparing strings. One helper reads values from a memory buffer until the
 * input ends or an error is thrown, and another prints each value, calling itself for arrays and
 * dictionaries. Tests of positions, token kinds and stream lengths call the document directly,
 * because the notation does not show these.
 */
#include "base/core/Error_test.h"
#include "pdf/object/Doc_test.h"

namespace {

// Writes a value in a form that tells all types apart.
std::string Show(const PDFObj& value) {
  const BVString text = value.GetOwnType() == PDFObj::kString ? value.GetString() : BVString();
  switch (value.GetOwnType()) {
    case PDFObj::kInt:
      return std::to_string(value.GetInt64());
    case PDFObj::kReal:
      // The "r" tells 4r0, read from "4.", from the integer 4. Zeros that end a fraction do not
      // count as decimals, so "1.500" prints as 1.5r1.
      return value.ToString().CStr() + std::string("r") + std::to_string(value.GetDecimals());
    case PDFObj::kName:
      return (value.IsKeyword() ? "" : "/") +
             std::string(value.GetName().CStr(), static_cast<size_t>(value.GetName().GetLength()));
    case PDFObj::kString:
      return (value.IsHexString() ? "h(" : "(") +
             std::string(text.CStr(), static_cast<size_t>(text.GetLength())) + ")";
    case PDFObj::kRef:
      return std::to_string(value.GetObjNum()) + "." + std::to_string(value.GetGen()) + "R";
    case PDFObj::kArray: {
      std::string all = "[";
      for (i32 i = 0; i < value.ArraySize(); ++i) all += (i ? " " : "") + Show(value.ArrayAt(i));
      return all + "]";
    }
    case PDFObj::kDict: {
      std::string all = "{";
      for (i32 i = 0; i < value.DictSize(); ++i) {
        all += (i ? " " : "") + std::string(value.DictKeyAt(i).CStr()) + ":" +
               Show(value.DictValueAt(i));
      }
      return all + "}";
    }
    default:
      return value.ToString().CStr();
  }
}

// All values of a text, parted by commas, up to the first error.
std::string ParseAll(const std::string& text) {
  PDFDoc doc;
  // The size is passed along because one case has a zero byte between its numbers.
  BVBuffer buffer(text.data(), text.size());
  BVByteReader input(&buffer);
  std::string all;
  try {
    for (;;) {
      bool found;
      // With "found" given, an end of input between values is no error. Inside an open container
      // it still throws, as "[1 2" shows.
      const PDFObj value = doc.ParseObject(input, &found);
      if (!found) return all;
      all += (all.empty() ? "" : ",") + Show(value);
    }
  } catch (const BVError& error) {
    return all + "!" + error.GetMessage();
  }
}

// They would steer the conversion of the file.
TEST(PDFParse, PrivateKeysOfStrangersAreDropped) {
  const std::string notes = "<</_BV_PROCESSED 1/_BV_MAP<<>>/Info<</_BV_VALUES<<>>>>/_B 1>>";
  PDFDoc doc;
  doc.Open(MakeInput(MakePDF({notes})));
  // Of four keys, the two that begin with "_BV_" get null as their value and vanish; "Info" and
  // "_B" stay.
  EXPECT_EQ(doc.GetObject(1).DictSize(), 2);
  EXPECT_EQ(doc.GetObject(1).DictGet("Info"_pdf).DictSize(), 0);
  EXPECT_EQ(doc.ParseString(notes.c_str()).DictSize(), 4);  // its own
}

// Some results need a second look: 9300000000000000000 exceeds 64 signed bits and becomes a real;
// in "<41 42 4>" the lone last digit counts as 0x40, an "@"; "12 0 R" is a reference only inside a
// container; and "<</A 1]" is an array, since the closing keyword decides.
TEST(PDFParse, Values) {
  const std::string eof = "!Unexpected EOF while trying to read an object";
  struct {
    std::string text, values;
  } const cases[] = {
      {"12 -7 +17 007 - -0", "12,-7,17,7,0,0"},
      {"2147483648 9223372036854775807", "2147483648,9223372036854775807"},
      {"9300000000000000000", "9300000000000000000r0"},
      {"1.500 -.5 4. .", "1.5r1,-0.5r1,4r0,0r0"},
      {"1.2.3 1e5 --5 True", "1.2.3,1e5,--5,True"},
      {"true false null", "true,false,null"},
      {"/A#20B /Spot#Red / /A(x)", "/A B,/Spot#Red,/,/A,(x)"},
      {"(a(b)c) (a\\)b) (\\101\\0619) (a\\\r\nb) (x\ry\r\nz)",
       "(a(b)c),(a)b),(A19),(ab),(x\ny\nz)"},
      {"(cut off \\1", "(cut off \x01)"},
      {"<41 42 4> <> <4g1>", "h(AB@),h(),h(A)"},
      {"BT/F1 12 Tf(x)Tj%comment\nET", "BT,/F1,12,Tf,(x),Tj,ET"},
      {"a%b\r1", "a,1"},
      {std::string("1\0002\f3", 5), "1,2,3"},
      {"12 0 R", "12,0,R"},
      {"[1 2 R[3]<</K[/V]>>]", "[1.2R [3] {K:[/V]}]"},
      {"<</B 2/A 1/B 3/C null>>", "{A:1 B:3}"},
      {"<</A 1]", "[/A 1]"},
      {"[99999999999 0 R -1 0 R 4294967297 0 R]", "[null null null]"},
      {"[R]", "!Unexpected R"},
      {"[/A 0 R]", "!pdfErrExpectedNumber"},
      {"<</A 1/B>>", "!Unexpected >>"},
      {"<<1 2>>", "!pdfErrExpectedName"},
      {"[1 2", eof},
  };
  for (const auto& c : cases) EXPECT_EQ(ParseAll(c.text), c.values) << c.text;
}

// The input is read in portions, and a token may begin in one and end in the next.
TEST(PDFParse, TokensLieAnywhereInTheInput) {
  const std::string text =
      "BT/F1 12.50 Tf/A#20B(x(y)\\)\r\n)(abc)<41424>[-17 0 R]<</Key true>>stream\r\n1 ";
  const std::string values = ParseAll(text);
  // Each round moves the 74 bytes of text by one, from offset 900 to 1029, so a portion border
  // anywhere from 974 to 1029 meets every place in it.
  for (size_t blanks = 900; blanks < 1030; ++blanks) {
    EXPECT_EQ(ParseAll(std::string(blanks, ' ') + text), values) << blanks;
  }
}

TEST(PDFParse, ManyKeysAreSorted) {
  std::string text = "<<", sorted = "{";
  // Keys arrive in falling order, and k500 comes again in every round. Its last value, from the
  // round of 100, must win.
  for (int i = 999; i >= 100; --i)
    text += "/k" + std::to_string(i) + " 1/k500 " + std::to_string(i);
  for (int i = 100; i <= 999; ++i) {
    sorted += (i > 100 ? " k" : "k") + std::to_string(i) + (i == 500 ? ":100" : ":1");
  }
  EXPECT_EQ(ParseAll(text + ">>"), sorted + "}");
}

TEST(PDFParse, NestingHasAnEnd) {
  // Empty nested arrays print exactly as they are written, so the text is its own expected result.
  // 500 levels pass and one more fails.
  const std::string nested = std::string(500, '[') + std::string(500, ']');
  EXPECT_EQ(ParseAll(nested), nested);
  EXPECT_EQ(ParseAll("[" + nested + "]"), "!Containers are nested too deep");
  EXPECT_EQ(ParseAll(std::string(1000000, '[')), "!Containers are nested too deep");
}

TEST(PDFParse, TokensOfOneKind) {
  PDFDoc doc;
  BVBuffer buffer("0000001234 17", 13);
  BVByteReader input(&buffer);
  PDFObj value;
  // A raw token is a string, which keeps the leading zeros that a number would lose.
  EXPECT_TRUE(doc.ReadToken(input, value, PDFDoc::kAny, true, true));
  EXPECT_EQ(value.GetString(), "0000001234");
  // The kind is checked after the token has been consumed, so 17 is gone and the next two calls
  // meet the end of the input.
  EXPECT_ERROR(BVError::PDFError, doc.ReadToken(input, value, PDFDoc::kNameKind));
  EXPECT_FALSE(doc.ReadToken(input, value, PDFDoc::kAny, false));
  EXPECT_ERROR(BVError::PDFError, doc.ReadToken(input, value));
}

// What follows a token must stay where it is: data begin there.
TEST(PDFParse, StopsRightBehindAToken) {
  PDFDoc doc;
  // Behind a word one blank or a CR LF pair is skipped, and behind "stream" a blank and then a
  // line end. Names and strings skip nothing.
  struct {
    std::string text;
    u64 position;
  } const cases[] = {{"ID \nx", 3},    {"stream\r\nx", 8}, {"stream\nx", 7},
                     {"stream\rx", 7}, {"stream x", 7},    {"stream \r\nx", 9},
                     {"obj<<", 3},     {"/A/B", 2},        {"(a) ", 3}};
  for (const auto& c : cases) {
    BVBuffer buffer(c.text.data(), c.text.size());
    BVByteReader input(&buffer);
    PDFObj value;
    doc.ReadToken(input, value);
    EXPECT_EQ(input.Tell(), c.position) << c.text;
  }
}

TEST(PDFParse, StreamsAreMeasured) {
  PDFDoc doc;
  // The lengths are too large, absent, right and negative; the data are four bytes each time, and
  // the line end before the closing keyword is not among them.
  const char* const texts[] = {
      "<</Length 999>>stream\nABCD\nendstream", "<<>>stream\r\nABCD\r\nendstream",
      "<</Length 4>>stream\nABCDendstream", "<</Length -5>>stream\nABCD\rendobj"};
  for (const char* text : texts) {
    const PDFObj stream = doc.ParseString(text);
    EXPECT_EQ(ReadData(stream), "ABCD") << text;
    EXPECT_EQ(stream.DictGet("Length"_pdf).GetInt(), 4) << text;
  }
  // "x endstream x" has 13 bytes, so a Length that fits lets the data contain the keyword.
  EXPECT_EQ(ReadData(doc.ParseString("<</Length 13>>stream\nx endstream x\nendstream")),
            "x endstream x");
  EXPECT_ERROR(BVError::PDFError, doc.ParseString("<<>>stream\nABCD"));
}

}  // namespace
