/*
 * Checks a graphics state as a value that holders share: a change to one copy leaves the others
 * alone, an empty reference can be set but not asked for its line width, matrices go in front of
 * the one in force, and dictionaries are merged over earlier ones. Within a test the steps build
 * on the state that the earlier ones left, so their order counts.
 */
#include "pdf/content/GraphicState.h"

#include "math/linear/Vector.h"
#include "pdf/content/Content_test.h"

namespace {

TEST(PDFGraphicState, ChangesDetachFromOtherHolders) {
  PDFGraphicState state;
  const PDFGraphicState saved = state;
  // A new state has line width 1, so setting it again must leave both holders equal.
  state.SetLineWidth(1);  // nothing new
  EXPECT_FALSE(PDFGraphicState::IsDifferent(state, saved));
  state.SetLineWidth(3);
  EXPECT_TRUE(PDFGraphicState::IsDifferent(state, saved));
  EXPECT_EQ(saved.GetLineWidth(), 1);
  EXPECT_EQ(state.GetLineWidth(), 3);
}

TEST(PDFGraphicState, AnEmptyReferenceCanOnlyBeSet) {
  PDFGraphicState state = nullptr;
  EXPECT_ERROR(BVError::PtrInvalid, state.GetLineWidth());
  EXPECT_ERROR(BVError::PtrInvalid, state.GetBlendMode());
  const BVVector point = BVVector::Of(3, 4);
  EXPECT_TRUE(state.TransformPoint(point) == point);
  // The first setter gives the empty reference a state of its own, with defaults in the other
  // fields, such as the miter limit 10.
  state.SetLineCap(2);
  EXPECT_EQ(state.GetMiterLimit(), 10);
  EXPECT_FALSE(state.GetColorSpaceName(PDFGraphicState::kFill));
  state.SetDefaults();
  EXPECT_EQ(state.GetLineCap(), 0u);
  EXPECT_TRUE(state.GetColorSpace(PDFGraphicState::kStroke).IsName("DeviceGray"_pdf));
  EXPECT_TRUE(state.GetColorValues(PDFGraphicState::kStroke)[0].IsIntValue(0));
}

TEST(PDFGraphicState, MatricesApplyBeforeThoseInForce) {
  PDFDoc doc;
  PDFGraphicState state;
  state.ConcatMatrix(MakeOperands(doc, "1 0 0 1 10 20"));
  state.ConcatMatrix(MakeOperands(doc, "2 0 0 2 0 0"));
  EXPECT_TRUE(state.GetCTM() == (PDFMatrix{2, 0, 0, 2, 10, 20}));
  // The scaling came last but applies first: (1, 1) becomes (2, 2) and is then moved to (12, 22).
  // The other order would give (22, 42).
  EXPECT_TRUE(state.TransformPoint(BVVector::Of(1, 1)) == BVVector::Of(12, 22));
  EXPECT_ERROR(BVError::IndexError, state.ConcatMatrix(MakeOperands(doc, "2 0 0 2 0")));
  EXPECT_ERROR(BVError::PDFError, state.ConcatMatrix(MakeOperands(doc, "2 0 0 2 0 /a")));
  // Both failed calls must have left the matrix as it was.
  EXPECT_EQ(state.GetCTM().e, 10);
}

TEST(PDFGraphicState, DictionariesSetFieldsAndAreMerged) {
  PDFDoc doc;
  PDFGraphicState state;
  const auto apply = [&](const char* text) { state.ApplyExtGState(doc.ParseString(text)); };
  apply("<<>>");
  EXPECT_EQ(state.GetAlpha(true), 1);
  apply("<</OP true /CA 0.5 /LW 2 /D [[3 1] 2] /RI /Perceptual /SA true>>");
  const PDFGraphicState before = state;
  // "OP" alone counts for filling as well. Only an "op" of its own, as in the next dictionary,
  // sets the two apart.
  EXPECT_TRUE(state.GetOverprint(PDFGraphicState::kFill));
  EXPECT_EQ(state.GetDashArray().GetCount(), 2);
  EXPECT_EQ(state.GetDashPhase(), 2);
  EXPECT_TRUE(state.GetStrokeAdjustment());

  apply("<</OP true /op false /CA 0.3 /BM /Multiply /D [[] 0]>>");
  EXPECT_FALSE(state.GetOverprint(PDFGraphicState::kFill));
  EXPECT_TRUE(state.GetOverprint(PDFGraphicState::kStroke));
  EXPECT_EQ(state.GetAlpha(true), 0.3);
  EXPECT_EQ(state.GetAlpha(false), 1);
  EXPECT_EQ(state.GetLineWidth(), 2);
  EXPECT_EQ(state.GetBlendMode(), "Multiply"_pdf);
  apply("<</BM [/Glow /Overlay /Screen]>>");  // the first one that is known
  EXPECT_EQ(state.GetBlendMode(), "Overlay"_pdf);
  apply("<</BM /Multiply>>");
  EXPECT_EQ(state.GetBlackPointCompensation(), "Default"_pdf);
  EXPECT_TRUE(state.GetDashArray().IsEmpty());
  // The second dictionary had no "LW", so the entry of the first one is still there after the
  // merge.
  EXPECT_EQ(state.GetExtGStateEntry("LW"_pdf).GetInt(), 2);
  EXPECT_EQ(before.GetAlpha(true), 0.5);
  EXPECT_EQ(before.GetBlendMode(), "Normal"_pdf);

  // What has the wrong type counts for nothing.
  apply("<</OP 1 /LW (a) /D 3 /RI 1 /CA /x /BM 5 /UseBlackPtComp 1 /ML 4>>");
  EXPECT_TRUE(state.GetOverprint(PDFGraphicState::kStroke));
  EXPECT_EQ(state.GetLineWidth(), 2);
  EXPECT_EQ(state.GetMiterLimit(), 4);
  // The name /x has replaced the 0.3 among the merged entries, so the alpha falls back to 1. The
  // line width is a field and keeps its 2.
  EXPECT_EQ(state.GetAlpha(true), 1);
  EXPECT_EQ(state.GetBlendMode(), "Normal"_pdf);
  EXPECT_EQ(state.GetBlackPointCompensation(), "Default"_pdf);
  apply("<</CA 0.3>>");
  state.SetDefaults();
  EXPECT_EQ(state.GetLineWidth(), 1);
  EXPECT_EQ(state.GetAlpha(true), 0.3);  // the merged entries stay
}

}  // namespace
