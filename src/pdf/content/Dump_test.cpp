/*
 * Compares the dumps of graphics states, clips and element lists with exact text, so a changed
 * space or tab in the output fails here. Each test builds its objects in memory and sends them
 * through one helper that collects the dump as a string. The last test checks only the size, for
 * clips nested so deeply that their full text could not be written.
 */
#include <string>

#include "pdf/content/Content_test.h"
#include "pdf/content/ElementList.h"

namespace {

// Passes everything after the stream on to Dump, so one helper serves the different parameter
// lists. The text is copied into the result before the buffer goes away.
template <class T, class... Arguments>
std::string GetDump(const T& object, Arguments... arguments) {
  BVBuffer text;
  object.Dump(&text, arguments...);
  return text.GetString().CStr();
}

BVPtr<PDFPath> MakeSquare() {
  return BVNew<PDFPath>(PDFRect(0, 0, 10, 10));
}

// A rectangle is one segment with four values. The dump ends a path with two line breaks, but only
// one is here: in an indented dump a tab comes between them, so each test adds the rest.
constexpr char kSquare[] = "r 0.000000 0.000000 10.000000 10.000000\n";

TEST(PDFDump, StatesShowWhatDiffers) {
  PDFDoc doc;
  PDFGraphicState state;
  EXPECT_EQ(GetDump(state, true, true, true, true), "");
  state.SetLineWidth(2);
  state.SetColorSpace(0, "DeviceRGB"_pdf, "DeviceRGB"_pdf);
  state.SetColorValues(0, MakeOperands(doc, "1 0 0.5"));
  const std::string color = "cs:   DeviceRGB\nsc:   [1.00, 0.00, 0.50]\n";
  // Numbers from PutDouble are padded on the left, hence the additional spaces before 2.00. The
  // colour values are formatted separately and have none.
  EXPECT_EQ(GetDump(state, true, true, false, false), color + "line width:      2.00\n");
  EXPECT_EQ(GetDump(state, true, false, false, false), color);

  PDFGraphicState dashed;
  dashed.SetDashArray({3});
  const PDFGraphicState* const reference = &dashed;
  // Here the plain state is dumped against the dashed one, so its empty array is the difference
  // and is written.
  EXPECT_EQ(GetDump(PDFGraphicState(), false, true, false, false, reference), "[]    0.00\n");
  dashed.ApplyExtGState(doc.ParseString("<</OP true>>"));
  // The state is its own reference, so nothing differs and the dictionary alone remains.
  EXPECT_EQ(GetDump(dashed, false, false, true, false, reference), "<</OP true>>");
  EXPECT_EQ(GetDump(PDFGraphicState(nullptr), true, true, true, true), "empty gs\n");
}

TEST(PDFDump, ClipsAreIndented) {
  PDFClippingPath clip;
  EXPECT_EQ(GetDump(clip), "empty cliping path\n");
  clip.AddPath(MakeSquare(), true);
  EXPECT_EQ(GetDump(clip), std::string("W* \t") + kSquare + "\t\n");
  const BVPtr<PDFElementList> text = BVNew<PDFElementList>();
  // Td moves the text position and paints nothing: one element, none of them painting.
  text->AppendOperator("Td"_pdf);
  clip.AddTextClip(text);
  EXPECT_EQ(GetDump(clip), std::string("W* \t") + kSquare +
                               "\t\nText clipping\tNumber of Elements: 1\n"
                               "\tNumber of paint elements: 0\n\tPaint element list:\n");
}

TEST(PDFDump, ListsShowWhatPaints) {
  PDFDoc doc;
  PDFElementList list;
  list.AppendOperator("q"_pdf);
  list.AppendPathPaint("f"_pdf, MakeSquare(), PDFGraphicState());
  list.AppendText("Tj"_pdf, MakeOperands(doc, "(a)"), PDFGraphicState(), {});
  // There is no Height, so the size reads 3x0, and the dictionary is no reference, so it has no
  // object number to show.
  list.AppendXObject("Name"_pdf, doc.ParseString("<</Subtype/Image/Width 3/ColorSpace/DeviceRGB>>"),
                     PDFGraphicState());
  EXPECT_EQ(GetDump(list), std::string("Number of Elements: 4\nNumber of paint elements: 3\n"
                                       "Paint element list:\n1: \tPaint operator: f\nPath: ") +
                               kSquare +
                               "\n2: \tText operator: (a) Tj\n"
                               "3: \tImage[direct object] 3x0, DeviceRGB\n");
}

// Each text clips the next one: nobody wants to read all combinations.
TEST(PDFDump, NestedClipsEnd) {
  PDFGraphicState state;
  for (i32 i = 0; i < 60; ++i) {
    const BVPtr<PDFElementList> text = BVNew<PDFElementList>();
    // The null operand gives Dump a last operand to look at. The state already holds the clips of
    // all earlier rounds, so without a limit the text would about double with each round. With two
    // levels there are at most 0 + 1 + ... + 59 = 1770 inner lists.
    text->AppendText("Tj"_pdf, {PDFObj()}, state, {});
    state.EditClippingPath().AddTextClip(text);
  }
  EXPECT_LT(GetDump(state, true, true, true, true).size(), 1000000u);
}

}  // namespace
