/*
 * Checks that intents which compress tones keep grays in order, lighten or spare the middle tones
 * as each should, and change nothing between equal media. NewTrafo makes the transform of an
 * intent and gives it a source with a wide range of tones and a destination with a short one, so
 * that the dark and the light end both need compressing. The tests send XYZ colours through Apply
 * and compare the Y or the whole colour that comes out.
 */
#include "color/cie/CompressionTrafo.h"

#include <gtest/gtest.h>

#include "color/cie/CIETrafo.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"

namespace {

BVVector XYZ(double x, double y, double z) {
  return BVVector(3, kColorXYZ, x, y, z);
}

const BVVector kSrcBlack = XYZ(0.3, 0.3, 0.2), kSrcWhite = XYZ(96.42, 100, 82.49);
// In Y the destination spans 50.1 where the source spans 99.7, and it lies inside the source at
// both ends.
const BVVector kNewsBlack = XYZ(7.5, 7.9, 6), kNewsWhite = XYZ(56, 58, 44);

BVPtr<BVXYZTrafoBase> NewTrafo(i32 intent, u32 mode = 1) {
  BVPtr<BVXYZTrafoBase> trafo = BVXYZTrafoBase::Create(intent, mode);
  trafo->SetBlackAndWhite(kSrcBlack, kSrcWhite, kNewsBlack, kNewsWhite);
  return trafo;
}

// Steps, dents or jumps in a gray ramp show in every picture.
TEST(CompressionTrafo, GraysStayInOrder) {
  for (const i32 intent : {kIntentPerceptual, kIntentSaturation, kIntentRelativeCompression,
                           kIntentMinimumCompression, kIntentMinimumBlackCompression}) {
    for (const u32 mode : {0u, 1u}) {
      const BVPtr<BVXYZTrafoBase> trafo = NewTrafo(intent, mode);
      double last = 0;
      for (i32 i = 0; i <= 400; ++i) {
        const BVVector gray = kSrcBlack + (kSrcWhite - kSrcBlack) * (i / 400.0);
        const double y = trafo->Apply(gray).Get(1);
        if (i > 0) {
          EXPECT_GT(y, last) << intent << " at " << i;
          // One step of the ramp is about 0.25 in Y, so a rise of 1 would be a jump four times as
          // steep as the source.
          EXPECT_LT(y, last + 1) << intent << " at " << i;
        }
        last = y;
      }
    }
  }
}

// Scaled evenly, the middle tones of a short range would look too dark.
TEST(CompressionTrafo, PerceptualLightensTheMiddle) {
  const BVVector gray = kSrcWhite * 0.2;
  EXPECT_GT(NewTrafo(kIntentPerceptual, 0)->Apply(gray).Get(1),
            NewTrafo(kIntentXYZScaling, 0)->Apply(gray).Get(1) + 0.5);
}

TEST(CompressionTrafo, MinimumLeavesTheMiddleAlone) {
  const BVVector middle = XYZ(22, 24, 20), dark = XYZ(2, 2, 1.5), light = XYZ(85, 88, 70);
  // It must stay although its Z of 0.5 is below the 6 of the destination black, since X and Y are
  // above theirs.
  const BVVector darkRed = XYZ(20, 10, 0.5);  // dark in one channel only
  const struct {
    i32 intent;
    bool movesDark, movesLight;
  } cases[] = {{kIntentMinimumBlackCompression, true, false},
               {kIntentMinimumWhiteCompression, false, true},
               {kIntentMinimumCompression, true, true}};
  for (const auto& c : cases) {
    const BVPtr<BVXYZTrafoBase> trafo = NewTrafo(c.intent, 0);
    EXPECT_EQ(trafo->Apply(middle), middle);
    EXPECT_EQ(trafo->Apply(darkRed), darkRed);
    // For an end that is not to move, this asks only that Y changes by no more than 1 in that
    // direction.
    EXPECT_EQ(trafo->Apply(dark).Get(1) > dark.Get(1) + 1, c.movesDark);
    EXPECT_EQ(trafo->Apply(light).Get(1) < light.Get(1) - 1, c.movesLight);
  }
}

// Between equal media every one of them is the identity, also for colours beyond black and white.
TEST(CompressionTrafo, EqualMediaChangeNothing) {
  for (const i32 intent : {kIntentSaturation, kIntentRelativeCompression, kIntentMinimumCompression,
                           kIntentPerceptual}) {
    const BVPtr<BVXYZTrafoBase> trafo = BVXYZTrafoBase::Create(intent, 1);
    trafo->SetBlackAndWhite(kNewsBlack, kNewsWhite, kNewsBlack, kNewsWhite);
    // The last colour is lighter than the white in each channel, 72 against 58 in Y.
    for (const BVVector& color : {XYZ(30, 20, 15), XYZ(12, 10, 9), XYZ(70, 72, 66)}) {
      EXPECT_LT(MaxDistance(trafo->Apply(color), color), 1e-9) << intent;
    }
  }
}

}  // namespace
