/*
 * Tests how page content is kept once it has been read: the element list with its searches, what a
 * painting element covers and paints with, the clipping path, the text position, and the grouping
 * and conversion of operators. Most cases build lists, paths and states by hand; the one on stroke
 * widths runs real content through a TestPage and looks at the last element it left. States and
 * paths are often copied and then changed, so the tests also show that a copy keeps its old
 * values. Two tests use very long chains to check memory and release.
 */
#include "pdf/content/ElementList.h"

#include <string>

#include "math/linear/Vector.h"
#include "pdf/content/PageFilter_test.h"

namespace {

// Puts a space behind each operator, so an expected text ends in one too, as in "m q n ".
// GetElement raises on an empty place, so the list must have none.
std::string GetOperators(const PDFElementList& list) {
  std::string text;
  for (i32 i = 0; i < list.GetCount(); ++i) {
    text += list.GetElement(i)->GetOperator().CStr();
    text += ' ';
  }
  return text;
}

// The places are q 0, RG 1, Q 2, q 3, Q 4. The second argument of FindLast is exclusive: before 3
// the q at 3 itself is passed over and 0 is found, and before 0 nothing is left.
TEST(PDFElementList, KnowsWhereTheLastSaveStands) {
  PDFElementList list;
  for (const PDFAtom op : {"q"_pdf, "RG"_pdf, "Q"_pdf, "q"_pdf, "Q"_pdf}) list.AppendOperator(op);
  EXPECT_EQ(list.FindLast("q"_pdf), 3);
  EXPECT_EQ(list.FindLast("q"_pdf, 3), 0);
  EXPECT_EQ(list.FindLast("q"_pdf, 0), -1);
  EXPECT_EQ(list.FindLast("Q"_pdf, 4), 2);

  // Everything moves down by one, so the q from place 3 is now found at 2.
  list.RemoveElement(0);
  EXPECT_EQ(list.FindLast("q"_pdf), 2);
  // The operator changes through the element and not through a method of the list, and the next
  // search must still see it.
  list.GetElement(0)->SetOperator("q"_pdf);
  EXPECT_EQ(list.FindLast("q"_pdf, 2), 0);
  // The list is now q, q, Q, q, Q, so the nearest one before place 3 is the inserted one at 1.
  list.InsertElement(1, BVNew<PDFElement>("q"_pdf));
  EXPECT_EQ(list.FindLast("q"_pdf, 3), 1);
  list.RebuildSaveIndex();
  EXPECT_EQ(list.FindLast("q"_pdf, 1), 0);
}

TEST(PDFElementList, PurgesWhatIsMarkedAndEmptyPlaces) {
  PDFElementList list;
  for (const PDFAtom op : {"m"_pdf, "q"_pdf, "l"_pdf, "q"_pdf, "n"_pdf}) list.AppendOperator(op);
  EXPECT_EQ(list.PurgeMarkedElements(), 0);
  // One element is marked and one place is emptied, so that a single purge has to handle both
  // kinds.
  list.GetElement(1)->SetFlags(PDFElement::kRemove);
  list.SetElement(2, nullptr);
  EXPECT_ERROR(BVError::PtrInvalid, list.GetElement(2));
  // The range 1 to 3 includes the empty place 2. The call raises without removing anything, as the
  // purge below still finds its two places and leaves the q that stood at 3.
  EXPECT_ERROR(BVError::PtrInvalid, list.RemoveElements(1, 3));
  EXPECT_ERROR(BVError::IndexError, list.GetElement(5));
  EXPECT_EQ(list.PurgeMarkedElements(), 2);
  EXPECT_EQ(GetOperators(list), "m q n ");
  // The q from place 3 has moved to 1, because places 1 and 2 went away before it.
  EXPECT_EQ(list.FindLast("q"_pdf), 1);
}

TEST(PDFElementList, FindsWhatPaints) {
  PDFElementList list;
  PDFGraphicState invisible;
  // Mode 3 neither fills nor strokes. The text still counts as painting in a search that isn't
  // strict.
  invisible.SetTextRenderMode(3);
  list.AppendOperator("q"_pdf);
  list.AppendText("Tj"_pdf, {}, invisible, {});
  list.AppendPathPaint("n"_pdf, BVNew<PDFPath>(), PDFGraphicState());
  list.AppendPathPaint("f"_pdf, BVNew<PDFPath>(), PDFGraphicState());
  // The places are q 0, invisible text 1, n 2, f 3. A start of -1 means before the first element
  // when searching forwards and behind the last when searching backwards.
  EXPECT_EQ(list.FindNextPainting(-1, false), 1);
  EXPECT_EQ(list.FindNextPainting(-1, true), 3);
  EXPECT_EQ(list.FindNextPainting(3, false), -1);
  EXPECT_EQ(list.FindPreviousPainting(-1, true), 3);
  EXPECT_EQ(list.FindPreviousPainting(3, false), 2);
  EXPECT_EQ(list.FindPreviousPainting(3, true), -1);
  EXPECT_TRUE(list.IsPaintingAt(2, false));
  EXPECT_FALSE(list.IsPaintingAt(2, true));
}

TEST(PDFPaintElement, StrokesAreAsWideAsTheirLines) {
  // A stroke widens the box by half the line width on all sides: width 4 turns x 10 to 90 into 8
  // to 92. A box without extent in one direction gets 0.01 there, centred, hence 49.995. The
  // matrix scales the half width per axis: 0.5 times 2 and 3 gives 1 and 1.5, so x 20 to 180
  // becomes 19 to 181. In the turned case x comes from y and the other way round.
  const struct {
    const char* content;
    PDFRect box;
  } cases[] = {
      {"4 w 10 50 m 90 50 l S", PDFRect(8, 48, 84, 4)},
      {"4 w 10 50 m 90 50 l B", PDFRect(8, 48, 84, 4)},
      {"4 w 10 50 m 90 50 l f", PDFRect(10, 49.995, 80, 0.01)},
      {"0 w 10 50 m 10 90 l S", PDFRect(9.995, 50, 0.01, 40)},
      {"2 0 0 3 0 0 cm 10 50 m 90 50 l S", PDFRect(19, 148.5, 162, 3)},
      {"0 2 -1 0 0 0 cm 10 50 m 90 50 l S", PDFRect(-50.5, 19, 1, 162)},
  };
  for (const auto& c : cases) {
    TestPage one;
    one.Run(c.content);
    PDFElementList& elements = one.filter.GetElements();
    const PDFRect box =
        elements.GetElement(elements.GetCount() - 1)->AsPaintElement()->GetBBox(false);
    // Values such as 49.995 have no exact double, so the sides are compared with a tolerance.
    EXPECT_NEAR(box.GetLeft(), c.box.GetLeft(), 1e-9) << c.content;
    EXPECT_NEAR(box.GetBottom(), c.box.GetBottom(), 1e-9) << c.content;
    EXPECT_NEAR(box.GetWidth(), c.box.GetWidth(), 1e-9) << c.content;
    EXPECT_NEAR(box.GetHeight(), c.box.GetHeight(), 1e-9) << c.content;
  }
}

TEST(PDFPaintElement, AnswersForWhatItPaints) {
  PDFDoc doc;
  PDFGraphicState state;
  state.SetColorSpace(0, "DeviceRGB"_pdf, "DeviceRGB"_pdf);
  // Maps the unit square to 100 by 50 at (10, 20), which is the box expected for the images below.
  state.ConcatMatrix(PDFMatrix{100, 0, 0, 50, 10, 20});
  // A form's box goes through its own matrix and then through that of the state: 10 by 2 by 100
  // gives 2000. The second form has its corners swapped, which is put in order, and a matrix of
  // five numbers, which is ignored, so its width is 1000. Images and shadings answer with their
  // own colour space, forms with that of the state.
  const struct {
    PDFAtom op;
    const char *object, *description;
    bool fills, strokes;
    PDFAtom fillColorSpace;
    PDFRect box;
  } cases[] = {
      {"Do"_pdf, "<</Subtype/Image/ColorSpace/DeviceCMYK>>", "Image [direct object,Name]", true,
       false, "DeviceCMYK"_pdf, PDFRect(10, 20, 100, 50)},
      {"Do"_pdf, "<</Subtype/Form/BBox[0 0 10 10]/Matrix[2 0 0 2 0 0]>>",
       "Form [direct object,Name]", true, true, "DeviceRGB"_pdf, PDFRect(10, 20, 2000, 1000)},
      {"Do"_pdf, "<</Subtype/Form/BBox[10 10 0 0]/Matrix[2 0 0 2 0]>>", "Form [direct object,Name]",
       true, true, "DeviceRGB"_pdf, PDFRect(10, 20, 1000, 500)},
      {"sh"_pdf, "<</ShadingType 2/ColorSpace/DeviceGray>>", "Shading Type 2 [direct object,Name]",
       true, false, "DeviceGray"_pdf, PDFRect()},
      {"BI"_pdf, "<</_BV_INLINECOLORSPACE/DeviceGray>>", "BI", true, false, "DeviceGray"_pdf,
       PDFRect(10, 20, 100, 50)},
  };
  for (const auto& c : cases) {
    const PDFPaintElement element(c.op, "Name"_pdf, doc.ParseString(c.object), state);
    EXPECT_STREQ(element.GetDescription().CStr(), c.description);
    EXPECT_EQ(element.Fills(), c.fills) << c.object;
    EXPECT_EQ(element.Strokes(), c.strokes) << c.object;
    EXPECT_TRUE(element.GetPaintColorSpace(0).IsName(c.fillColorSpace)) << c.object;
    EXPECT_TRUE(element.GetBBox(false) == c.box) << c.object;
  }
  // An object with a number is described by it, here 12, instead of as a direct object.
  const PDFObj image = doc.AddObject(doc.ParseString("<</Subtype/Image>>"), 12);
  EXPECT_STREQ(PDFPaintElement("Do"_pdf, "Name"_pdf, image, state).GetDescription().CStr(),
               "Image [12,Name]");

  const PDFPaintElement stroke("S"_pdf, BVNew<PDFPath>(), state);
  // A stroke doesn't fill, so side 0 has no colour space, although the state has DeviceRGB there.
  // Side 1 still has the gray of a new state.
  EXPECT_TRUE(stroke.GetPaintColorSpace(0).IsNull());
  EXPECT_TRUE(stroke.GetPaintColorSpace(1).IsName("DeviceGray"_pdf));
  PDFElement plain("q"_pdf);
  EXPECT_ERROR(BVError::PtrInvalid, plain.AsPaintElement(true));
}

TEST(PDFPaintElement, TextPaintsByItsRenderMode) {
  // Modes 4 to 7 paint like 0 to 3 and also clip, so each row repeats after four: mode 6 fills and
  // strokes like mode 2.
  const bool fills[] = {true, false, true, false, true, false, true, false};
  const bool strokes[] = {false, true, true, false, false, true, true, false};
  for (u32 mode = 0; mode < 8; ++mode) {
    PDFGraphicState state;
    state.SetTextRenderMode(mode);
    const PDFPaintElement text("TJ"_pdf, {}, state, {});
    EXPECT_EQ(text.Fills(), fills[mode]);
    EXPECT_EQ(text.Strokes(), strokes[mode]);
  }
}

BVPtr<PDFPath> MakeRectangle(double x, double y, double width, double height) {
  return BVNew<PDFPath>(PDFRect(x, y, width, height));
}

// Without an end, long paths that clip each other would take all memory.
TEST(PDFClippingPath, ForgetsWhatTakesTooMuchMemory) {
  // The points run over x 0 to 49 at y 7, which gives the flat box expected below. One path is
  // shared by all steps.
  const BVPtr<PDFPath> path = BVNew<PDFPath>();
  for (i32 i = 0; i < 100000; ++i) path->AddSegment('m', BVVector(2, 0, i % 50, 7));
  PDFClippingPath a, b;
  const auto clip = [&](i32 steps) {
    for (i32 i = 0; i < steps; ++i) a.AddPath(path, false), b.AddPath(path, false);
  };
  clip(5);
  EXPECT_TRUE(PDFClippingPath::IsEqual(a, b));
  clip(10);
  // After 15 steps the earlier ones are no longer held, but the count and the box still cover them
  // all.
  EXPECT_EQ(a.GetLast()->GetPrevious(), nullptr);
  EXPECT_EQ(a.GetCount(), 15);
  EXPECT_TRUE(a.GetBBox() == PDFRect(0, 7, 49, 0));
  EXPECT_TRUE(PDFClippingPath::IsEqual(a, a));
  // Both went through the same steps, but with the earlier ones gone that can't be shown any more.
  // Comparing a path with itself still works.
  EXPECT_FALSE(PDFClippingPath::IsEqual(a, b));
}

TEST(PDFClippingPath, LimitsWhatAnElementCovers) {
  PDFGraphicState state;
  // Shares its values with the state until the next line edits the clipping path, which must leave
  // this copy unclipped.
  const PDFGraphicState unclipped = state;
  state.EditClippingPath().AddPath(MakeRectangle(0, 0, 100, 100), false);
  state.EditClippingPath().AddPath(MakeRectangle(50, 50, 100, 100), true);
  EXPECT_TRUE(state.GetClippingPath().GetBBox() == PDFRect(50, 50, 50, 50));
  EXPECT_TRUE(unclipped.GetClippingPath().IsEmpty());

  const PDFPaintElement path("f"_pdf, MakeRectangle(0, 0, 80, 60), state);
  // The clip covers 50 to 100 both ways, so of the path's 80 by 60 there remains x 50 to 80 and y
  // 50 to 60.
  EXPECT_TRUE(path.GetBBox(true) == PDFRect(50, 50, 30, 10));
  EXPECT_TRUE(path.GetBBox(false) == PDFRect(0, 0, 80, 60));
  const PDFPaintElement text("Tj"_pdf, {}, state, {});
  // Text has no box of its own here. With clipping asked for, the box of the clip stands in for
  // it.
  EXPECT_FALSE(text.GetBBox(false).IsSet());
  EXPECT_TRUE(text.GetBBox(true) == PDFRect(50, 50, 50, 50));

  // Only what takes something away counts.
  state.EditClippingPath().AddPath(MakeRectangle(0, 40, 100, 70), false);
  // The rectangle spans x 0 to 100 and y 40 to 110 and so contains the whole clip; the step is not
  // counted.
  EXPECT_EQ(state.GetClippingPath().GetCount(), 2);
  // The matrix swaps the axes and moves by 99, so the strip covers x 99 to 100 and y 0 to 100.
  // That cuts the clip, and the step counts.
  state.EditClippingPath().AddPath(MakeRectangle(0, 0, 100, 1), false, {0, 1, 1, 0, 99, 0});
  EXPECT_EQ(state.GetClippingPath().GetCount(), 3);

  // The unit square of an image that was scaled to its size on the page.
  const PDFMatrix scale{200, 0, 0, 100, 0, 0};
  PDFClippingPath scaled;
  scaled.AddPath(MakeRectangle(0, 0, 1, 1), false, scale);
  EXPECT_TRUE(scaled.GetBBox() == PDFRect(0, 0, 200, 100));

  state.EditClippingPath().AddTextClip(BVNew<PDFElementList>());
  EXPECT_FALSE(state.GetClippingPath().GetBBox().IsSet());
}

TEST(PDFClippingPath, IsEqualStepByStep) {
  // Builds a new document, path and list on each call, so equality has to come from the contents
  // and not from shared objects. Each call below differs from the first in one argument at most.
  const auto make = [](double size, bool evenOdd, const PDFMatrix& matrix, const char* text) {
    PDFDoc doc;
    PDFClippingPath clip;
    clip.AddPath(MakeRectangle(0, 0, size, size), evenOdd, matrix);
    const BVPtr<PDFElementList> list = BVNew<PDFElementList>();
    list->AppendOperator("Tj"_pdf, MakeOperands(doc, text));
    clip.AddTextClip(list);
    return clip;
  };
  const PDFClippingPath clip = make(1, false, {}, "(a)");
  EXPECT_TRUE(PDFClippingPath::IsEqual(clip, make(1, false, {}, "(a)")));
  EXPECT_FALSE(PDFClippingPath::IsEqual(clip, make(2, false, {}, "(a)")));
  EXPECT_FALSE(PDFClippingPath::IsEqual(clip, make(1, true, {}, "(a)")));
  EXPECT_FALSE(PDFClippingPath::IsEqual(clip, make(1, false, {2, 0, 0, 2, 0, 0}, "(a)")));
  EXPECT_FALSE(PDFClippingPath::IsEqual(clip, make(1, false, {}, "(b)")));
  EXPECT_FALSE(PDFClippingPath::IsEqual(clip, PDFClippingPath()));
}

TEST(PDFTextPosition, IsAMatrixOrStandsBehindText) {
  PDFDoc doc;
  const auto show = [&](const char* text) {
    return BVNew<PDFElement>("Tj"_pdf, MakeOperands(doc, text));
  };
  PDFTextPosition position;
  // Two new positions, which have no matrix yet, don't count as equal.
  EXPECT_FALSE(PDFTextPosition::IsEqual(position, PDFTextPosition()));
  position.BeginText();
  position.SetMatrix({1, 0, 0, 1, 10, 10});
  const PDFTextPosition first = position;
  const BVPtr<PDFElement> a = show("3"), b = show("4");
  // Behind a shown text the position is known only as "after this element", so it isn't exact. The
  // one before it, with the matrix, stays reachable.
  position.Advance(a);
  EXPECT_FALSE(position.IsExact());
  EXPECT_EQ(position.GetElement(), a.GetOrNull());
  EXPECT_TRUE(position.GetPrevious().IsExact());

  PDFTextPosition other;
  other.SetMatrix({1, 0, 0, 1, 10, 10});
  EXPECT_TRUE(PDFTextPosition::IsEqual(first, other));
  // Another element with the same operator and operand is as good as the same one.
  other.Advance(show("3"));
  EXPECT_TRUE(PDFTextPosition::IsEqual(position, other));
  other.Advance(b);
  EXPECT_FALSE(PDFTextPosition::IsEqual(position, other));
  // Both are now two texts long, but 3, 3 stands against 3, 4.
  position.Advance(a);
  EXPECT_FALSE(PDFTextPosition::IsEqual(position, other));
  // Moves from the matrix that was set, not from the end of the texts: 10 - 12 gives -2. The
  // position is exact again.
  other.Translate(0, -12);
  EXPECT_TRUE(other.GetMatrix() == (PDFMatrix{1, 0, 0, 1, 10, -2}));
  EXPECT_TRUE(other.IsExact());
}

// Long chains must not be released by calls within calls.
TEST(PDFTextPosition, HasRoomForAnyNumberOfTexts) {
  // The inner block ends before the second count, so the whole chains must be gone by then.
  const i64 before = BVObject::CountLiving();
  {
    PDFTextPosition position;
    PDFGraphicState state;
    for (i32 i = 0; i < 300000; ++i) {
      position.Advance(BVNew<PDFElement>("Tj"_pdf));
      // Each rectangle starts one unit further right and so takes something away; otherwise the
      // step would not be counted.
      state.EditClippingPath().AddPath(MakeRectangle(i, 0, 1e6, 1), false);
    }
    EXPECT_EQ(state.GetClippingPath().GetCount(), 300000);
    // Texts that clip, each within the state of the next one's elements.
    PDFGraphicState inner;
    for (i32 i = 0; i < 100000; ++i) {
      const BVPtr<PDFElementList> text = BVNew<PDFElementList>();
      text->AppendText("Tj"_pdf, {}, inner, {});
      // The element keeps the former state, so each round wraps all earlier ones in one more list,
      // element and clip.
      inner = PDFGraphicState();
      inner.EditClippingPath().AddTextClip(text);
    }
  }
  EXPECT_EQ(BVObject::CountLiving(), before);
}

TEST(PDFOperators, BelongToGroups) {
  // Some operators belong to none of the four groups: sh, though it paints, T*, and the empty
  // atom. The operator n ends a path without painting it and still counts as a paint operator.
  const struct {
    PDFAtom op;
    bool state, path, paint, text;
  } cases[] = {
      {"scn"_pdf, true, false, false, false}, {"W*"_pdf, true, false, false, false},
      {"sh"_pdf, false, false, false, false}, {"re"_pdf, false, true, false, false},
      {"n"_pdf, false, false, true, false},   {"\""_pdf, false, false, false, true},
      {"T*"_pdf, false, false, false, false}, {PDFAtom(), false, false, false, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(IsPDFStateOperator(c.op), c.state) << c.op.CStr();
    EXPECT_EQ(IsPDFPathOperator(c.op), c.path) << c.op.CStr();
    EXPECT_EQ(IsPDFPaintOperator(c.op), c.paint) << c.op.CStr();
    EXPECT_EQ(IsPDFTextShowOperator(c.op), c.text) << c.op.CStr();
  }
  PDFDoc doc;
  EXPECT_FALSE(IsPDFStateOperator(doc.InternName("unknown")));
}

TEST(PDFOperators, OperandsAreVectors) {
  PDFDoc doc;
  const BVArray<PDFObj> operands = MakeOperands(doc, "0 0.5 1 0");
  // The second argument is the number of operands wanted. Without it any number will do, even
  // none; four operands where three are wanted raise an error.
  EXPECT_TRUE(PDFOperandsToVector(operands, 4) == BVVector::Of(0, 0.5, 1, 0));
  EXPECT_EQ(PDFOperandsToVector({}).GetDim(), 0);
  EXPECT_ERROR(BVError::PDFError, PDFOperandsToVector(operands, 3));
  EXPECT_ERROR(BVError::PDFError, PDFOperandsToVector(MakeOperands(doc, "(a)")));
  const BVArray<PDFObj> back = VectorToPDFOperands(BVVector::Of(0.25, 1));
  EXPECT_EQ(back.GetCount(), 2);
  EXPECT_TRUE(AreSamePDFValues(back, VectorToPDFOperands(BVVector::Of(0.25, 1))));
  EXPECT_FALSE(AreSamePDFValues(back, operands));
}

}  // namespace
