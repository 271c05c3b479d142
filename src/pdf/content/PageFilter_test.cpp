/*
 * Runs pieces of content through a page filter and checks what it writes, the damage it notes and
 * the state it ends in. TestPage supplies the document, page and filter; Run interprets the
 * content and returns it as written, while the state, path, text position and elements can be read
 * from the filter afterwards. Elements stay in the filter between runs, so a second Run on one
 * page also returns the content of the first. The last tests limit the memory of the job and show
 * that endless content ends in an error, and that a scan for paint keeps nothing.
 */
#include "pdf/content/PageFilter_test.h"

#include "base/core/JobMemory.h"
#include "base/settings/Report.h"
#include "pdf/content/Operators.h"
#include "pdf/content/PaintScan.h"

namespace {

constexpr i32 kFill = PDFGraphicState::kFill, kStroke = PDFGraphicState::kStroke;

std::string GetNumbers(const BVArray<PDFObj>& values) {
  std::string text;
  // Every number is followed by a blank, also the last, hence the blank at the end of the expected
  // texts.
  for (const PDFObj& value : values) text += value.ToString().CStr() + std::string(" ");
  return text;
}

TEST(PDFPageFilter, ContentComesBackAsItWas) {
  // Operands wait for the next operator that takes any: BX and EX let 1 2 3 pass on to re, whereas
  // n drops the 1 before it. The dictionary of an inline image comes back with its keys in order.
  const struct {
    const char *content, *written;
  } cases[] = {
      {"", ""},
      {"1 0 0 RG", "1 0 0 RG\n"},
      {"1 2", ""},  // nobody takes them
      {"/Foo /Bar Foo [1 (a)] <</A 1>> x", "/Foo /Bar Foo\n[1(a)] <</A 1>> x\n"},
      {"1 2 BX 3 EX 4 re", "BX\nEX\n1 2 3 4 re\n"},
      {"0 0 m 1 n (a) Tj", "0 0 m\nn\n(a) Tj\n"},
      {"/X Do /S sh _BVOP", "/X Do\n"},
      {"BI /W 2/H 1 /BPC 8/CS/G ID ab EI f", "BI\n/BPC 8 /CS /G /H 1 /W 2\nID\nab\nEI\nf\n"},
  };
  for (const auto& c : cases) EXPECT_EQ(TestPage().Run(c.content), c.written) << c.content;
}

// Programs forget to end marked content and to restore states, which costs little.
TEST(PDFPageFilter, WhatIsNeverClosedHasALimit) {
  // Each opening is repeated count times, followed by as many closings. 4000 pairs with an /OC
  // layer, properly closed, must pass, while 10000 pairs raise an error; plain marked content and
  // saved states may go far deeper.
  const struct {
    const char *opening, *closing;
    i32 count, error;
  } cases[] = {{"/P<</MCID 1>>BDC ", "EMC ", 50000, 0},
               {"/OC/L BDC/P BMC ", "EMC EMC ", 4000, 0},
               {"/OC/L BDC/P BMC ", "", 10000, BVError::PDFError},
               {"q ", "", 300000, 0}};
  for (const auto& c : cases) {
    std::string content, closing;
    for (i32 i = 0; i < c.count; ++i) content += c.opening, closing += c.closing;
    TestPage page;
    EXPECT_ERROR(c.error, page.Run(content + closing)) << c.opening << c.count;
    // Forgetting the ends is not noted as damage, not even where the error stops the run.
    EXPECT_EQ(page.filter.GetDamage(), "") << c.opening;
  }
}

TEST(PDFPageFilter, WhatCannotBeCarriedOutIsLeftOut) {
  // An operator that is left out still counts in the numbering, so the second Q of "q Q Q 5 w" is
  // operator 3. Errors from reading operands name the last operator before them, which is 0 at the
  // beginning of the content.
  const struct {
    const char *content, *written, *damage;
  } cases[] = {
      {"q Q Q 5 w", "q\nQ\n5 w\n", "operator 3, Q: no graphics state was saved\n"},
      {"/A BDC /B BMC EMC", "/B BMC\nEMC\n", "operator 1, BDC: an operand is missing\n"},
      {"/a w", "", "operator 1, w: an operand has the wrong type\n"},
      {"w 1 2 3 re n", "n\n",
       "operator 1, w: an operand is missing\noperator 2, re: an operand is missing\n"},
      {"1 0 0 1 5 cm", "", "operator 1, cm: an operand is missing\n"},
      {"/F1 Tf (a) 2 d", "",
       "operator 1, Tf: an operand is missing\noperator 2, d: expected array, not string\n"},
      {"1 \" Tj", "",
       "operator 1, \": an operand is missing\noperator 2, Tj: an operand is missing\n"},
      {"rg (a) g 1 g", "1 g\n",
       "operator 1, rg: a color without values\noperator 2, g: a color value that is no number\n"},
      {"1 0 0 rg /P scn /P g /Pattern cs /P scn", "1 0 0 rg\n/Pattern cs\n/P scn\n",
       "operator 2, scn: a color value that is no number\n"
       "operator 3, g: a color value that is no number\n"},
      {"/T <</A/B/C>> BDC EMC", "/T null BDC\nEMC\n", "operator 0: Unexpected >>\n"},
      {"5 w [1 2", "5 w\n", "operator 1: Unexpected EOF while trying to read an object\n"},
      // No damage: numbers as some programs write them, and ends whose beginning is in a form.
      {"--5 w 1.5e1 w 5-6 w", "-5 w\n15 w\n5 w\n", ""},
      {"/A BMC EMC EMC 5 w", "/A BMC\nEMC\n5 w\n", ""},
  };
  for (const auto& c : cases) {
    TestPage page;
    EXPECT_EQ(page.Run(c.content), c.written) << c.content;
    EXPECT_EQ(page.filter.GetDamage(), c.damage) << c.content;
  }
  TestPage page;
  // A space that cannot be found must leave the colour alone: had cs taken effect, the three
  // values would have been reset.
  page.Run("1 0 0 rg /Missing cs");
  EXPECT_EQ(GetNumbers(page.filter.GetState().GetColorValues(kFill)), "1 0 0 ");
  EXPECT_NE(page.filter.GetDamage().find("Missing not found"), std::string::npos);
}

TEST(PDFPageFilter, StreamsAreLetGoAfterAnError) {
  // Enough nested layers to make Run fail midway, while it is still using both streams.
  std::string layers;
  for (i32 i = 0; i < 10002; ++i) layers += "/OC/L BDC ";
  TestPage page;
  const BVPtr<BVBuffer> input = BVNew<BVBuffer>(layers.data(), layers.size());
  const BVPtr<BVBuffer> output = BVNew<BVBuffer>();
  EXPECT_ERROR(BVError::PDFError, page.filter.Run(input.Get(), output.Get()));
  // One reference each, namely the pointers in this test: Run must give up its own even when it
  // ends by an exception.
  EXPECT_EQ(input->GetRefCount(), 1u);
  EXPECT_EQ(output->GetRefCount(), 1u);
}

TEST(PDFPageFilter, ColorSpacesSetTheirInitialColor) {
  TestPage page("/ColorSpace<</DefaultRGB[/CalRGB<<>>]/Sep[/Separation/Gold/DeviceCMYK 5 0 R]>>");
  // A Separation space begins with full ink, hence the single 1. RG selects DeviceRGB, for which
  // the page has a default space, so the state must show DefaultRGB with the values unchanged.
  page.Run("/Sep cs 0 0 1 RG");
  const PDFGraphicState& state = page.filter.GetState();
  EXPECT_STREQ(state.GetColorSpaceName(kFill).CStr(), "Sep");
  EXPECT_EQ(GetNumbers(state.GetColorValues(kFill)), "1 ");
  EXPECT_EQ(state.GetColorSpaceName(kStroke), "DefaultRGB"_pdf);
  EXPECT_EQ(state.GetColorSpace(kStroke).GetType(), PDFObj::kArray);
  EXPECT_EQ(GetNumbers(state.GetColorValues(kStroke)), "0 0 1 ");

  // Also when it was the colour space before.
  page.Run("/DeviceCMYK cs 1 0 0 0 sc /DeviceCMYK cs");
  EXPECT_EQ(GetNumbers(page.filter.GetState().GetColorValues(kFill)), "0 0 0 1 ");
}

// As in viewers. Damaged content leaves them behind.
TEST(PDFPageFilter, OfTooManyOperandsTheLastOnesCount) {
  TestPage page("/ExtGState<</A<</LW 7>>/B<</LW 5>>>>");
  // Here cm takes 2 0 0 2 30 40 and ignores the two nines, gs takes /B and not /A, and J takes the
  // 2.
  page.Run("9 9 2 0 0 2 30 40 cm 3 /A gs /A /B gs 1 2 J");
  const PDFGraphicState& state = page.filter.GetState();
  EXPECT_EQ(state.GetCTM().a, 2);
  EXPECT_EQ(state.GetCTM().f, 40);
  EXPECT_EQ(state.GetLineWidth(), 5);
  EXPECT_EQ(state.GetLineCap(), 2);
  TestPage path("");
  path.Run("0 0 m 9 9 l /A 5 h S");
  // Element 2 is h, which takes no operands, so the /A 5 before it must be gone rather than stored
  // with it.
  EXPECT_EQ(path.filter.GetElements().GetElement(2)->GetOperands().GetCount(), 0);
}

// Forms often use the names of their page for something else.
TEST(PDFPageFilter, FormsBeginInTheStateOfTheirPage) {
  TestPage page("/ColorSpace<</Cs1[/CalGray<<>>]>>/ExtGState<</GS1<</LW 7>>>>");
  page.Run("/Cs1 cs 0.5 sc 3 w");
  // A copy, so the filters below all begin from the state the page had at this point: Cs1, line
  // width 3 and no transformation.
  const PDFGraphicState state = page.filter.GetState();
  const PDFObj form = page.doc.ParseString(
      "<</Subtype/Form/Matrix[2 0 0 2 60 60]/Resources<</ColorSpace<</Cs1[/Lab<<>>]>>>>>>");
  TestFilter filter(form, state, &page.filter);
  BVBuffer content("/Cs1 cs", 7);
  filter.Run(&content, nullptr);
  // The width comes from the page and the 60 from the Matrix of the form. Cs1 must be the Lab
  // space of the form, not the CalGray one that the page has under this name.
  EXPECT_EQ(filter.GetState().GetLineWidth(), 3);
  EXPECT_EQ(filter.GetState().GetCTM().e, 60);
  EXPECT_TRUE(filter.GetState().GetColorSpace(kFill).ArrayAt(0).IsName("Lab"_pdf));
  EXPECT_TRUE(PDFObj::IsSame(filter.GetPageObject(), page.filter.GetContentObject()));

  // Without resources it has those of the page.
  TestFilter bare(page.doc.ParseString("<</Subtype/Form>>"), state, &page.filter);
  BVBuffer other("/GS1 gs", 7);
  bare.Run(&other, nullptr);
  EXPECT_EQ(bare.GetState().GetLineWidth(), 7);
  // Unlike a form, a pattern does not take over the state it is given: the width is the initial 1
  // and not 3.
  TestFilter pattern(page.doc.ParseString("<</PatternType 1>>"), state, &page.filter);
  BVBuffer nothing;
  pattern.Run(&nothing, nullptr);
  EXPECT_EQ(pattern.GetState().GetLineWidth(), 1);
  // A dictionary that is neither page, form nor pattern is accepted at first and fails when run.
  // One that belongs to no document already fails in the constructor.
  TestFilter unknown(page.doc.ParseString("<<>>"), state);
  EXPECT_ERROR(BVError::GeneralErr, unknown.Run(&nothing, nullptr));
  EXPECT_ERROR(BVError::PtrInvalid, TestFilter(PDFObj::NewDict(), state));
}

TEST(PDFPageFilter, TextMovesByLines) {
  // TD also sets the leading, to the negative of its second operand: "5 -12 TD T*" moves to -12
  // and then by 12 more to -24. Td is scaled by the text matrix, so 5 5 under a scale of 2 ends at
  // 10 10. Showing a string leaves the matrix at the start of the line and only makes the position
  // inexact.
  const struct {
    const char* content;
    double x, y, leading;
    bool isExact;
  } cases[] = {
      {"BT 10 TL T*", 0, -10, 10, true},
      {"BT 5 -12 TD T*", 5, -24, 12, true},
      {"BT 1 0 0 1 10 10 Tm (a) Tj", 10, 10, 0, false},
      {"BT 7 TL (a) Tj (b) '", 0, -7, 7, false},
      {"BT 2 0 0 2 0 0 Tm 5 5 Td", 10, 10, 0, true},
  };
  for (const auto& c : cases) {
    TestPage page;
    page.Run(c.content);
    const PDFTextPosition& position = page.filter.GetTextPosition();
    EXPECT_EQ(position.GetMatrix().e, c.x) << c.content;
    EXPECT_EQ(position.GetMatrix().f, c.y) << c.content;
    EXPECT_EQ(position.IsExact(), c.isExact) << c.content;
    EXPECT_EQ(page.filter.GetState().GetLeading(), c.leading) << c.content;
  }
  TestPage page;
  // The \" operator sets word spacing first and character spacing second, then shows its string.
  page.Run("BT 3 4 (a) \" 50 Tz 2 Ts 8 Tr 1 Tr /F1 12 Tf");
  const PDFGraphicState& state = page.filter.GetState();
  EXPECT_EQ(state.GetWordSpacing(), 3);
  EXPECT_EQ(state.GetCharSpacing(), 4);
  EXPECT_EQ(state.GetHorizontalScaling(), 50);
  EXPECT_EQ(state.GetTextRise(), 2);
  EXPECT_EQ(state.GetFontSize(), 12);
  EXPECT_STREQ(state.GetFont().CStr(), "F1");
}

TEST(PDFPageFilter, PathsAndTextsClip) {
  // A clip takes effect at the operator that ends the path, whether it paints or not, and for text
  // at ET. Q takes it back with the rest of the state, further ETs add nothing, and text shown
  // outside BT and ET does not clip.
  const struct {
    const char* content;
    i32 steps;
  } cases[] = {
      {"0 0 m 10 10 l W n", 1},
      {"0 0 m 10 10 l n", 0},
      {"0 0 5 5 re W* f 0 0 3 3 re W n", 2},
      {"q 0 0 5 5 re W n Q", 0},
      {"BT 7 Tr (a) Tj ET", 1},
      {"BT 0 Tr (a) Tj ET", 0},
      {"BT 7 Tr (a) Tj ET ET ET", 1},
      {"7 Tr BT ET (a) Tj ET", 0},
  };
  for (const auto& c : cases) {
    TestPage page;
    page.Run(c.content);
    EXPECT_EQ(page.filter.GetState().GetClippingPath().GetCount(), c.steps) << c.content;
    // In every row the path has been used up by the end, so nothing of it may leak into a
    // following one.
    EXPECT_TRUE(page.filter.GetPath().IsEmpty());
  }
  TestPage page;
  // Mode 4 fills and clips, so ET must leave a text as the last step of the clipping path.
  page.Run("1 1 Td BT 2 2 Td 4 Tr (a) Tj ET");
  const PDFClipEntry* const clip = page.filter.GetState().GetClippingPath().GetLast();
  ASSERT_NE(clip, nullptr);
  EXPECT_EQ(clip->GetText()->GetCount(), 3);
}

TEST(PDFPageFilter, CollectedElementsCanBeGoneThroughAgain) {
  TestPage page;
  // The q stays open on purpose, so that the matrix, clip and colour are still in the state at the
  // end and can be compared.
  const std::string content =
      "q 2 0 0 2 0 0 cm 0 0 9 9 re W n BT 5 Tr (a) Tj ET 1 0 0 rg BI /W 1/H 1/BPC 8/CS/G ID a EI ";
  page.Run(content);
  PDFElementList& elements = page.filter.GetElements();
  const i32 count = elements.GetCount();
  const PDFGraphicState state = page.filter.GetState();
  // The string, stroked in mode 5, and the inline image paint; the path ended by n does not.
  EXPECT_EQ(page.filter.GetPaintCount(), 2);

  TestPage again;
  for (i32 i = 0; i < count; ++i) {
    const PDFElement* const element = elements.GetElement(i);
    // Called with false, the operator changes the state but is neither collected nor counted as
    // paint, which the two zeros below show.
    again.filter.HandleOperator(element->GetOperator(), element->GetOperands(), false);
  }
  EXPECT_EQ(again.filter.GetElements().GetCount(), 0);
  EXPECT_EQ(again.filter.GetPaintCount(), 0);
  const PDFGraphicState& repeated = again.filter.GetState();
  EXPECT_TRUE(repeated.GetCTM() == state.GetCTM());
  // One step from the path with W and one from the text in mode 5.
  EXPECT_EQ(repeated.GetClippingPath().GetCount(), 2);
  EXPECT_EQ(GetNumbers(repeated.GetColorValues(kFill)), "1 0 0 ");
}

TEST(PDFPageFilter, InjectedContentComesFirst) {
  TestPage page;
  // The injected content ends with an operand whose operator only comes with the page: the two are
  // read as one stream, so 3 and J must find each other.
  const std::string injected = "5 w 3";
  page.filter.GetInjected().Write(injected.data(), injected.size());
  // Writing leaves the position at the end, and reading would find nothing there.
  page.filter.GetInjected().Seek(0, BVStream::kFromStart);
  EXPECT_EQ(page.Run(" J"), "5 w\n3 J\n");
  EXPECT_EQ(page.Run(""), "5 w\n3 J\n");  // the elements are still there
}

TEST(PDFPageFilter, ReportsWhatOthersMustKnow) {
  TestPage page("/ExtGState<</On<</OP true>>/Off<</OP false>>>>/Shading<</S<</ShadingType 2>>>>");
  const BVPtr<BVReport> report = BVNew<BVReport>();
  page.filter.SetReport(report.Get());
  page.Run("/Off gs /Missing gs");
  // Neither an OP of false nor a missing graphics state may count as overprint.
  EXPECT_FALSE(report->HasValue("Overprint"));
  EXPECT_EQ(page.Run("/On gs /S sh /S sh"), "/Off gs\n/Missing gs\n/On gs\n/S sh\n/S sh\n");
  EXPECT_STREQ(report->GetValue("Overprint").CStr(), "1");
  // The shading is used twice but listed once.
  EXPECT_EQ(report->GetListCount("_Other"), 1);
}

TEST(PDFPageFilter, HasRoomForSoMuch) {
  std::string saves;
  for (i32 i = 0; i < 100001; ++i) saves += "q ";
  TestPage page;
  page.Run(saves);
  EXPECT_EQ(page.filter.GetElements().GetCount(), 100001);
}

std::string Repeat(const char* text, i32 count) {
  std::string result;
  for (i32 i = 0; i < count; ++i) result += text;
  return result;
}

// A few kilobytes of packed content hold millions of each.
TEST(PDFPageFilter, HoldsNoMoreThanTheJobMay) {
  // The first row lengthens a single path that never ends, the second piles up operands that no
  // operator takes, and the third fills one array.
  const struct {
    const char* begin;
    std::string rest;
  } cases[] = {
      {"0 0 m ", Repeat("h ", 1400000)},
      {"", Repeat("1 ", 9000000)},
      {"[", Repeat("1 ", 9000000) + "]"},
  };
  for (const auto& [begin, rest] : cases) {
    TestPage page;
    // The limit of 16 MiB begins after the page was made and ends with each round, so every row
    // has the full amount to itself.
    const BVJobMemory::Scope memory(std::make_shared<BVJobMemory>(16 << 20));
    // Only the first characters go into the message, as the content is megabytes long.
    EXPECT_ERROR(BVError::MemFullErr, page.Run(begin + rest)) << begin << rest.substr(0, 3);
  }
}

// Masks that paint hardly anything hold a gigabyte of it.
TEST(PDFPaintScan, HoldsNothingOfWhatItLooksAt) {
  struct Scan : PDFPaintScan {
    using PDFPaintScan::PDFPaintScan;
    // Called for each element that paints, so counting the calls shows that the scan got through
    // to the end.
    void OnPaint(const PDFPaintElement&) override { ++painted; }
    i32 painted = 0;
  };
  TestPage page;
  const BVJobMemory::Scope memory(std::make_shared<BVJobMemory>(16 << 20));
  Scan scan(page.filter.GetContentObject(), PDFGraphicState());
  // 900000 operators that paint nothing come first. Kept as elements they would go beyond the 16
  // MiB; the scan has to pass over them and still report the f and the Tj.
  const std::string content = Repeat("q Q 0 g ", 300000) + "0 0 9 9 re f (a) Tj";
  BVBuffer input(content.data(), content.size());
  scan.Run(&input, nullptr);
  EXPECT_EQ(scan.painted, 2);
}

}  // namespace
