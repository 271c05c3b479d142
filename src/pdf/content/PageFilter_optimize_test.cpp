/*
 * Runs short pieces of content through a page filter, has the collected elements optimized and
 * compares the operators that are left with a table. Each row is tried twice on a fresh page: once
 * as if nothing followed, so that state set last is of no use, and once as a piece from the midst,
 * where later content may still depend on it. Operands are not compared, only which operators stay
 * and in what order.
 */
#include "pdf/content/PageFilter_test.h"

namespace {

// The operators that are left of the content.
std::string Optimize(const std::string& content, bool deadAtEnd) {
  TestPage page(
      "/ExtGState<</GS1<</LW 1>>/GS2<</LW 2/CA 1>>/None<</SMask/None>>"
      "/Mask<</SMask<</S/Alpha>>>>>>/XObject<</X<</Subtype/Form>>>>");
  page.Run(content);
  PDFElementList& elements = page.filter.GetElements();
  const i32 count = elements.GetCount();
  // The list shrinks in place, so the count taken beforehand is the only measure for the number
  // that the optimizer says it removed.
  const u32 removed = page.filter.OptimizeElements(0, count, deadAtEnd);
  EXPECT_EQ(removed, static_cast<u32>(count - elements.GetCount())) << content;
  std::string left;
  for (i32 i = 0; i < elements.GetCount(); ++i) {
    left += left.empty() ? "" : " ";
    left += elements.GetElement(i)->GetOperator().CStr();
  }
  return left;
}

TEST(PDFOptimize, TakesOutWhatNobodySees) {
  // In a row such as "BT /F1 12 Tf 100 100 Td ET", nothing is left at the end of everything. In
  // the midst Tf stays, because a font outlives its text object, while the Td position ends with
  // ET.
  const struct {
    const char *content, *left, *leftInTheMidst;
  } cases[] = {
      {"q 1 0 0 rg Q", "", ""},
      {"q 1 0 0 rg 0 0 10 10 re f Q", "q rg re f Q", "q rg re f Q"},
      {"0 0 m 10 10 l n 0 0 m 5 5 l n", "n", "n"},
      {"BT /F1 12 Tf 100 100 Td ET", "", "Tf"},
      {"/P BMC EMC", "", ""},
      {"/P BMC /P <<>> BDC q 2 w Q EMC EMC /P BMC /X Do EMC", "BMC Do EMC", "BMC Do EMC"},
      {"/GS1 gs /GS2 gs 0 0 10 10 re f", "gs re f", "gs re f"},
      {"/GS2 gs /GS1 gs 0 0 10 10 re f", "gs gs re f", "gs gs re f"},
      {"/GS1 gs 0 0 1 1 re f /GS2 gs 0 0 1 1 re f", "gs re f gs re f", "gs re f gs re f"},
      {"/Mask gs /None gs /X Do", "gs Do", "gs Do"},
      // Some viewers draw a mask through the one before it.
      {"/None gs /Mask gs /X Do", "gs gs Do", "gs gs Do"},
      {"1 w q 2 w q 3 w Q /X Do Q", "w q w Do Q", "w q w Do Q"},
      {"1 w q q 3 w Q /X Do Q 4 w", "w q Do Q", "w q Do Q w"},
      {"0 0 1 1 re W n /X Do", "re W n Do", "re W n Do"},
      {"/X Do 0 0 1 1 re W n", "Do n", "Do re W n"},
      {"W 0 0 1 1 re n /X Do", "W re n Do", "W re n Do"},
      {"0 0 m W 1 1 l n 2 2 m n /X Do", "m W l n Do", "m W l n Do"},
      {"0 0 1 1 re f 0 0 m n", "re f", "re f"},
      // A clip that lets nothing through still needs its path end.
      {"0 0 1 1 re f W n 0 0 1 1 re f", "re f W n re f", "re f W n re f"},
      {"BT 1 1 Td (a) Tj 2 2 Td ET", "BT Td Tj ET", "BT Td Tj ET"},
      {"BT 7 Tr (a) Tj ET", "", "BT Tr Tj ET"},
      {"BT 7 Tr (a) Tj ET /X Do", "BT Tr Tj ET Do", "BT Tr Tj ET Do"},
      {"BT 1 -2 TD ET BT T* (a) Tj ET", "BT TD ET BT T* Tj ET", "BT TD ET BT T* Tj ET"},
      {"0 0 m q Q 1 1 l S", "m l S", "m l S"},
      {"q 1 w", "", "q w"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Optimize(c.content, true), c.left) << c.content;
    EXPECT_EQ(Optimize(c.content, false), c.leftInTheMidst) << c.content;
  }
}

}  // namespace
