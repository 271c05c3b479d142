/*
 * Runs the whole analysis between small model presses, each changed in one respect, and checks
 * which flags pass, which are rejected and what the report says. MakeParams sets up the link for
 * these tests. The last two tests need no link: they check the arithmetic of the flags and the
 * grid of test colours directly.
 */
#include "link/ExceptionAnalysis.h"

#include "base/core/Error_test.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "device/model/Press_test.h"
#include "link/ExceptionFlags.h"

namespace {

using namespace BVExceptionFlags;

// The type that keeps the separation makes BlackOverprint possible between presses with four
// channels. The destination press is also dstAbsTrafo, which turns the device values of both links
// into the colours to compare.
BVDeviceLinkParamsEx MakeParams(const BVPtr<BVTrafo>& src, const BVPtr<BVTrafo>& dst) {
  BVDeviceLinkParamsEx params;
  params.linkType = kLinkKeepSeparation;
  params.SetRendering(kIntentRelative);
  params.SetSrcTrafo(src);
  params.SetDstTrafo(dst);
  params.SetDstBlack(BVColors::GetBlack(dst->GetSrcType(), BVColors::kFourInks), 400);
  params.SetModes(-1, 0);
  params.dstAbsTrafo = dst;
  return params;
}

TEST(ExceptionAnalysis, LikePressesTakeAll) {
  const BVExceptionAnalysis analysis =
      AnalyzeAutoExceptions(MakeParams(BVNew<TestPress>(4, 0.8), BVNew<TestPress>(4, 0.75)));
  // PureCM is the strict case here: with the relative intent an overprint may differ by a
  // Delta-E00 of 1 only.
  for (const u32 flag : {PureBlack, LinearizeGray, BlackOverprint, PureC, PureM, PureY, PureCM}) {
    EXPECT_TRUE(analysis.passed & flag) << GetExceptionName(flag) << analysis.report.CStr();
    EXPECT_FALSE(analysis.rejected & flag) << GetExceptionName(flag);
  }
  // Delta-E comes first in the section because device values are not judged for PureBlack and so
  // are not printed.
  EXPECT_GE(analysis.report.Find("PureBlack:\nDelta-E = "), 0) << analysis.report.CStr();
}

TEST(ExceptionAnalysis, InksOfOtherColorsAreRejected) {
  // Cyan and magenta have changed places.
  struct Swapped : TestPress {
    BVVector Apply(const BVVector& in) override {
      // Black keeps its place, so PureBlack can still pass. A flag such as FullCMY ends up
      // rejected whether it fails itself or is skipped because MaxCMY did not pass.
      return TestPress::Apply(BVVector(4, kColorCMYK, in[1], in[0], in[2], in[3]));
    }
  };
  const BVExceptionAnalysis analysis =
      AnalyzeAutoExceptions(MakeParams(BVNew<TestPress>(), BVNew<Swapped>()));
  EXPECT_TRUE(analysis.passed & PureBlack) << analysis.report.CStr();
  for (const u32 flag : {PureM, FullCMY, Duplex}) {
    EXPECT_TRUE(analysis.rejected & flag) << GetExceptionName(flag) << analysis.report.CStr();
    EXPECT_FALSE(analysis.passed & flag) << GetExceptionName(flag);
  }
}

// On uncoated paper overprints are duller than those of two clean inks on coated paper.
TEST(ExceptionAnalysis, ColorimetricOverprintsMayTakeFurtherInks) {
  struct Uncoated : TestPress {
    BVVector Apply(const BVVector& in) override {
      // Cyan and magenta at 100 add 8 to yellow. Where either is missing nothing is added, so
      // single inks and PureCY keep their colours.
      const double dull = 0.08 * std::min(in[0], in[1]);
      return TestPress::Apply(BVVector(4, kColorCMYK, in[0], in[1], in[2] + dull, in[3]));
    }
  };
  for (const i32 intent : {kIntentPerceptual, kIntentRelative, kIntentAbsolute,
                           kIntentBlackCompensation, kIntentPerceptualCompression}) {
    BVDeviceLinkParamsEx params = MakeParams(BVNew<Uncoated>(), BVNew<TestPress>());
    params.SetRendering(intent);
    const BVExceptionAnalysis analysis = AnalyzeAutoExceptions(params);
    const bool isExact = intent != kIntentPerceptual && intent != kIntentPerceptualCompression;
    const char* const report = analysis.report.CStr();
    // Exact intents hold PureCM to a Delta-E00 of 1, the two perceptual ones to 4. The added
    // yellow must be too much for the first limit and little enough for the second.
    EXPECT_EQ((analysis.rejected & PureCM) != 0, isExact) << intent << "\n" << report;
    for (const u32 flag : {PureBlack, PureC, PureM, PureY, MaxCMY, PureCY}) {
      EXPECT_TRUE(analysis.passed & flag) << intent << GetExceptionName(flag) << "\n" << report;
    }
  }
}

// Text in black ink alone may be darker than a mixture of all inks, but not lighter.
TEST(ExceptionAnalysis, BlackInkMayBeDarker) {
  struct WeakBlack : TestPress {
    BVVector Apply(const BVVector& in) override {
      // Full black prints like 98.5 percent. As the source this press asks for a black that the
      // other one exceeds; as the destination it cannot reach the black asked for with black ink
      // alone.
      return TestPress::Apply(BVVector(4, kColorCMYK, in[0], in[1], in[2], in[3] * 0.985));
    }
  };
  const BVPtr<BVTrafo> weak = BVNew<WeakBlack>(), strong = BVNew<TestPress>();
  const BVExceptionAnalysis darker = AnalyzeAutoExceptions(MakeParams(weak, strong)),
                            lighter = AnalyzeAutoExceptions(MakeParams(strong, weak));
  EXPECT_TRUE(darker.passed & PureBlack) << darker.report.CStr();
  EXPECT_TRUE(lighter.rejected & PureBlack) << lighter.report.CStr();
}

TEST(ExceptionAnalysis, WithoutBlackInkOnOneSide) {
  BVDeviceLinkParamsEx params = MakeParams(BVNew<TestPress>(), BVNew<TestPress>(3));
  const BVExceptionAnalysis analysis = AnalyzeAutoExceptions(params);
  EXPECT_TRUE(analysis.rejected & PureBlack);
  EXPECT_TRUE(analysis.rejected & LinearizeGray);
  // LinearizeGray is skipped as well, since it needs PureBlack to have passed. The empty line is
  // the one that ends each section.
  EXPECT_GE(analysis.report.Find("PureBlack:\n=> not ok (skipped)\n\nLinearizeGray:\n"), 0);
  params.dstAbsTrafo = nullptr;
  EXPECT_ERROR(BVError::PtrInvalid, AnalyzeAutoExceptions(params));
}

TEST(ExceptionAnalysis, ChoicesFollow) {
  // Without AutoOn or AutoOff both the added and the rejected flags are ignored.
  EXPECT_EQ(ApplyAutoExceptionFlags(PurePrimaries, PureBlack, PurePrimaries), u32{PurePrimaries});
  EXPECT_EQ(ApplyAutoExceptionFlags(AutoOn | PureC, PureBlack, PureC), AutoOn | PureC | PureBlack);
  // PurePrimaries is spelled out into its single inks before PureC is taken away, which leaves
  // PureM and PureY.
  EXPECT_EQ(ApplyAutoExceptionFlags(AutoOff | PurePrimaries, 0, PureC),
            AutoOff | PurePrimaries | PureM | PureY);
}

TEST(ExceptionAnalysis, TestColors) {
  const BVVector base(3, kColorCMY, 1, 0, 0), way(3, kColorCMY, 0, 40, 0),
      other(3, kColorCMY, 0, 0, 20);
  // A count of 0 works like 1, so the base alone remains.
  const BVMatrix one = MakeExceptionTestColors(base, {way, 0}, {way, 1}, {way, 1});
  ASSERT_EQ(one.GetCols(), 1);
  EXPECT_EQ(one.GetColumn(0), base);
  const BVMatrix grid = MakeExceptionTestColors(base, {way, 5}, {other, 3}, {way, 1});
  ASSERT_EQ(grid.GetCols(), 15);
  // With 3 steps in the second direction, column 5 is i = 1, j = 2: 40 * 1/4 = 10 and 20 * 2/2 =
  // 20 are added to the base.
  EXPECT_EQ(grid.GetColumn(5), BVVector(3, kColorCMY, 1, 10, 20));
}

}  // namespace
