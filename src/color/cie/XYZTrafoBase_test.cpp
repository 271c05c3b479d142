/*
 * Checks the transforms between the XYZ colours of two media: create one for an intent, give it
 * the blacks and whites of both media, then apply it. The same blacks and whites serve several
 * tests. Others cover the intent numbers, the matrices of white adaptation, inputs that allow no
 * transform, the shift of dark colours, whole matrices of colours and use from several threads.
 */
#include "color/cie/XYZTrafoBase.h"

#include <thread>
#include <vector>

#include "base/core/Error_test.h"
#include "color/cie/CIETrafo.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"

namespace {

BVVector XYZ(double x, double y, double z) {
  return BVVector(3, kColorXYZ, x, y, z);
}

// A dark brown and a bluish black, on white and on yellowish paper.
const BVVector kSrcBlack = XYZ(1.1, 1, 0.6), kDstBlack = XYZ(2.2, 2.4, 2.6);
const BVVector kSrcWhite = XYZ(94, 98, 80), kDstWhite = XYZ(80, 84, 62);

TEST(ICCIntent, CodesAndNames) {
  EXPECT_EQ(RenderingIntentName("XYZ Scaling"), 29);
  EXPECT_EQ(RenderingIntentName("BVTestCompression"), 30);
  // Upper and lower case count in names; an unknown name and null both give -1.
  EXPECT_EQ(RenderingIntentName("saturation"), -1);
  EXPECT_EQ(RenderingIntentName(nullptr), -1);
  EXPECT_EQ(GetICCBaseIntent(26), 3);
  EXPECT_EQ(GetICCBaseIntent(28), 0);
  // A number without an entry falls back to base intent 0.
  EXPECT_EQ(GetICCBaseIntent(500), 0);
  EXPECT_TRUE(IsPerceptualLikeIntent(11));
  EXPECT_FALSE(IsPerceptualLikeIntent(12));
  EXPECT_FALSE(IsICCIntent(4));
  EXPECT_FALSE(IsNotAbsoluteIntent(12));
}

// What an intent promises: black and white of one medium become those of the other.
TEST(XYZTrafo, BlackAndWhiteMeetTheirCounterparts) {
  const struct {
    i32 intent;
    u32 mode;
    bool black, white;
  } cases[] = {
      {0, 0, true, true},  {0, 1, true, true},   {2, 0, true, true},   {2, 1, true, true},
      {15, 0, true, true}, {15, 1, true, true},  {26, 1, true, false}, {27, 1, false, true},
      {28, 0, true, true}, {28, 1, true, true},  {1, 0, false, true},  {3, 1, false, false},
      {9, 1, true, true},  {10, 0, false, true}, {17, 1, false, true}, {29, 0, true, true},
      {29, 1, true, true}, {30, 0, true, true},  {30, 1, true, true},
  };
  for (const auto& c : cases) {
    // Intent and mode in one number: intent 15 with mode 1 shows as 151.
    SCOPED_TRACE(c.intent * 10 + static_cast<i32>(c.mode));
    const BVPtr<BVXYZTrafoBase> trafo = BVXYZTrafoBase::Create(c.intent, c.mode);
    trafo->SetBlackAndWhite(kSrcBlack, kSrcWhite, kDstBlack, kDstWhite);
    const double black = MaxDistance(trafo->Apply(kSrcBlack), kDstBlack);
    const double white = MaxDistance(trafo->Apply(kSrcWhite), kDstWhite);
    // The false entries are promises too: a transform that starts to hit a point it should miss
    // fails here.
    EXPECT_EQ(black < 1e-9, c.black) << black;
    EXPECT_EQ(white < 1e-9, c.white) << white;
  }
}

TEST(XYZTrafo, NewTransformsLeaveColoursAlone) {
  // A Lab colour goes in and XYZ comes out, so leaving it alone means conversion and nothing more.
  const BVVector lab(3, kColorLab, 40, 30, -20), xyz = ConvertCIEColor(kColorXYZ, lab);
  for (const i32 intent : {0,  1,  2,  3,  9,  10, 11, 12, 13, 14, 15,   16,
                           17, 18, 19, 20, 26, 27, 28, 29, 30, 31, 4000, -7}) {
    const BVVector result = BVXYZTrafoBase::Create(intent, 1)->Apply(lab);
    EXPECT_EQ(result.GetType(), kColorXYZ);
    EXPECT_LT(MaxDistance(result, xyz), 1e-12) << intent;
  }
}

// Bruce Lindbloom's table of the Bradford adaptation from D65 to D50.
TEST(WhiteXYZTrafo, BradfordMatrixAsPublished) {
  BVMatrix published(3, 3);
  published.SetValues(3, 3, 1.0478112, 0.0228866, -0.0501270, 0.0295424, 0.9904844, -0.0170491,
                      -0.0092345, 0.0150436, 0.7521316);
  BVWhiteXYZTrafo trafo(XYZ(95.047, 100, 108.883), XYZ(96.422, 100, 82.521),
                        BVWhiteXYZTrafo::kBradford);
  // The table is rounded to seven decimals, so the matrices can only agree closely.
  EXPECT_LT((trafo.GetMatrix() - published).GetNorm(), 3e-6);
}

TEST(WhiteXYZTrafo, EachMethodMapsWhiteToWhite) {
  // Methods 5 and 7 are left out, as they raise the errors expected below.
  for (const u32 method : {0u, 1u, 2u, 3u, 4u, 6u}) {
    BVWhiteXYZTrafo trafo(kSrcWhite, kDstWhite, method);
    EXPECT_LT(MaxDistance(trafo.Apply(kSrcWhite), kDstWhite), 1e-11) << method;
    // The object is set up a second time, and nothing of the first matrix may remain: equal whites
    // give the identity.
    trafo.Init(kSrcWhite, kSrcWhite, method);
    EXPECT_TRUE(trafo.GetMatrix().IsIdentity(0)) << method;
  }
  EXPECT_ERROR(BVError::UnexpectedErr, BVWhiteXYZTrafo(kSrcWhite, kDstWhite, 5));
  EXPECT_ERROR(BVError::DimMismatch, BVWhiteXYZTrafo(kSrcWhite, kDstWhite, 7));
  // A transform that could not be prepared does not work later on either.
  BVWhiteXYZTrafo trafo(kSrcWhite, kDstWhite, 0);
  // Init itself raises nothing here; the error comes with Apply. Asking twice shows that the first
  // failure does not leave the transform marked as ready.
  trafo.Init(kSrcWhite, kDstWhite, 8);
  EXPECT_ERROR(BVError::UnexpectedErr, trafo.Apply(kSrcWhite));
  EXPECT_ERROR(BVError::UnexpectedErr, trafo.Apply(kSrcWhite));
}

TEST(XYZTrafo, ImpossiblePoints) {
  BVWhiteYTrafo lightness;
  // A white of zero gives no usable ratio. The lightness transform then returns its input
  // unchanged, while the compression below reports a division by zero for a white whose X alone is
  // zero.
  lightness.SetSrcWhite(XYZ(0, 0, 0));
  EXPECT_EQ(lightness.Apply(kDstBlack), kDstBlack);
  BVTestCompressionTrafo compression;
  compression.SetSrcWhite(XYZ(0, 50, 50));
  EXPECT_ERROR(BVError::DivZero, compression.Apply(kDstBlack));
}

TEST(XYZTrafo, PerceptualBlackOfVersion4) {
  BVICC4ToZeroPerceptualBlackPointTrafo toZero;
  BVZeroToICC4PerceptualBlackPointTrafo fromZero;
  const BVVector white = BVColors::GetD50White(), black = BVColors::GetXYZBlack();
  const BVVector color(3, kColorLab, 20, 10, -30);
  EXPECT_LT(MaxDistance(toZero.Apply(BVColors::GetPerceptualBlack()), black), 1e-15);
  EXPECT_LT(MaxDistance(toZero.Apply(white), white), 1e-13);
  // Compared in Lab, where a small error in a dark colour shows more clearly than in XYZ.
  EXPECT_LT(MaxDistance(ConvertCIEColor(kColorLab, fromZero.Apply(toZero.Apply(color))), color),
            1e-11);
  // Zero comes back as the perceptual black, whose L* is 800 / 255, about 3.14.
  EXPECT_NEAR(ConvertCIEColor(kColorLab, fromZero.Apply(black)).Get(0), 800.0 / 255, 1e-12);
}

TEST(ApplyBlackShift, MovesOnlyWhatIsDark) {
  EXPECT_LT(MaxDistance(ApplyBlackShift(kSrcBlack, kSrcBlack, kDstBlack, kSrcWhite), kDstBlack),
            1e-15);
  // At 12 % of white the shift has ended, so the colour must come back exactly, not just nearly.
  const BVVector gray = kSrcWhite * 0.12;
  EXPECT_EQ(ApplyBlackShift(gray, kSrcBlack, kDstBlack, kSrcWhite), gray);
  // Z starts at 80 * 0.03 = 2.4. The full shift from black to black would add 2.6 - 0.6 = 2,
  // giving 4.4, so a result between the two shows a shift that fades out.
  const BVVector between = ApplyBlackShift(kSrcWhite * 0.03, kSrcBlack, kDstBlack, kSrcWhite);
  EXPECT_GT(between.Get(2), 2.4);
  EXPECT_LT(between.Get(2), 4.4);
}

// Many colours take another road than single ones.
TEST(XYZTrafo, ColumnsAndColoursGiveTheSame) {
  BVMatrix colors(3, 40, kColorLab);
  for (i32 i = 0; i < 40; ++i) {
    // L* runs from 0 to 97.5, and b* jumps about between -25 and 24, so dark and light colours of
    // changing hue are covered.
    colors.SetColumn(i, BVVector(3, kColorLab, 2.5 * i, 20 - i, i * i % 50 - 25));
  }
  for (const i32 intent : {0, 1, 2, 3, 9, 12, 15, 19, 28, 29, 30}) {
    const BVPtr<BVXYZTrafoBase> trafo = BVXYZTrafoBase::Create(intent, 1);
    trafo->SetBlackAndWhite(kSrcBlack, kSrcWhite, kDstBlack, kDstWhite);
    const BVMatrix result = trafo->ApplyMatrix(colors);
    for (i32 i = 0; i < 40; ++i) {
      // Exact equality: both ways must do the same arithmetic, down to the rounding.
      EXPECT_EQ(result.GetColumn(i), trafo->Apply(colors.GetColumn(i))) << intent;
    }
  }
}

// Whoever comes first brings the transform up to date; nobody sees it half done.
TEST(XYZTrafo, ThreadsShareANewTransform) {
  for (i32 round = 0; round < 20; ++round) {
    // A new object for each round, as only one that has not been applied yet still has its
    // preparation ahead.
    const BVPtr<BVXYZTrafoBase> trafo = BVXYZTrafoBase::Create(kIntentPerceptual, 1);
    trafo->SetBlackAndWhite(kSrcBlack, kSrcWhite, kDstBlack, kDstWhite);
    double errors[4];
    std::vector<std::thread> threads;
    for (double& error : errors) {
      // Each thread writes to its own element of errors, so the transform is all that they compete
      // for. The results are read only after the joins.
      threads.emplace_back([&] { error = MaxDistance(trafo->Apply(kSrcWhite), kDstWhite); });
    }
    for (std::thread& thread : threads) thread.join();
    for (const double error : errors) EXPECT_LT(error, 1e-9);
  }
}

}  // namespace
