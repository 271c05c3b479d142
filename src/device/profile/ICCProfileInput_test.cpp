/*
 * Makes input profiles in memory from known device models and compares what their tables and
 * mappings give with the model itself or with values worked out by hand. A test fills in the
 * header or the mappings first, has the tables or transforms made, and then sends a few colours
 * through them. The tests share no state, only the helpers for colours and the scanner.
 */
#include "device/profile/ICCProfileInput.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "base/core/Progress.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/RGBXYZCurveTrafo.h"
#include "icc/tag/ICCLutTag.h"
#include "icc/trafo/LutWriter.h"

namespace {

BVVector Lab(double l, double a = 0, double b = 0) {
  return BVVector(3, kColorLab, l, a, b);
}

BVVector RGB(double r, double g, double b) {
  return BVVector(3, kColorRGB, r, g, b);
}

// A scanner that sees a yellowish paper and a black that is none.
BVPtr<BVTrafo> NewScanner() {
  // Y is 84 for the paper and 0.5 for the black, so absolute and relative tables cannot agree by
  // chance.
  const auto model = BVNew<BVStandardRGBTrafo>(kColorRGB, kColorXYZ, BVStandardRGBTrafo::kAdobeRGB);
  model->SetBlackPoint(BVVector(3, kColorXYZ, 0.5, 0.5, 0.4));
  model->SetWhitePoint(BVVector(3, kColorXYZ, 80, 84, 66));
  return model;
}

class LastProgress : public BVProgressEx {
 public:
  void SetProgress(double fraction) override {
    // Progress may stand still but not fall back; 1e-9 leaves room for rounding.
    EXPECT_GE(fraction, value_ - 1e-9);
    value_ = fraction;
  }
};

TEST(ICCProfileInput, TablesOfAllIntents) {
  const BVPtr<BVTrafo> scanner = NewScanner();
  for (const u32 pcs : {kColorLab, kColorXYZ}) {
    // Versions 2.4 and 4.2 as the header stores them; with both connection spaces this makes four
    // profiles.
    for (const u32 version : {0x02400000u, 0x04200000u}) {
      BVICCProfileInput profile;
      profile.GetHeader().pcs = pcs;
      profile.GetHeader().version = version;
      LastProgress progress;
      profile.CalcInputTables(scanner.Get(), 17, 17, 17, &progress);
      EXPECT_EQ(progress.MapValue(), 1);
      // Asks for a new transform on each call, so that a header changed in between takes effect.
      // Comparing in Lab lets the same tolerances serve both connection spaces.
      const auto apply = [&profile](i32 intent, const BVVector& color) {
        return ConvertColor(kColorLab, profile.GetForwardTrafo(intent)->Apply(color));
      };
      for (const BVVector& color : {RGB(200, 100, 50), RGB(0, 0, 0), RGB(60, 60, 60)}) {
        // The absolute intent has to bring back the scanner's own colours, with its tinted paper
        // and its raised black.
        EXPECT_LT(MaxDistance(apply(kIntentAbsolute, color),
                              ConvertColor(kColorLab, scanner->Apply(color))),
                  0.3);
      }
      for (const i32 intent : {kIntentPerceptual, kIntentRelative, kIntentSaturation}) {
        // Here the white of the device becomes L = 100, although its Y is only 84.
        EXPECT_LT(MaxDistance(apply(intent, RGB(255, 255, 255)), Lab(100)), 0.02) << intent;
      }
      EXPECT_LT(MaxDistance(apply(kIntentPerceptual, RGB(0, 0, 0)), Lab(0)), 0.05);
      // Other programs see the black that their version counts on.
      profile.GetHeader().version = 0x02400000;
      // The table of a version 4 profile holds its black at L = 3.137. Read with its own version
      // it gave 0 just above; read as version 2 the lift stays visible. A version 2 table gives 0
      // both times.
      EXPECT_NEAR(apply(kIntentPerceptual, RGB(0, 0, 0))[0], version < 0x04000000 ? 0 : 3.137,
                  0.05);
    }
  }
  BVICCProfileInput profile;
  EXPECT_ERROR(BVError::TrafoCreationErr, profile.CalcInputTables(nullptr, 17, 17, 17));
}

// Full values of a scanner are no paper, but a colour of their own.
TEST(ICCProfileInput, WhiteMayHaveAnyTint) {
  const auto scanner =
      BVNew<BVStandardRGBTrafo>(kColorRGB, kColorXYZ, BVStandardRGBTrafo::kAdobeRGB);
  for (const BVVector& white :
       {BVVector(3, kColorXYZ, 109, 129, 135), BVVector(3, kColorXYZ, 95, 100, 109)}) {
    scanner->SetWhitePoint(white);
    BVICCProfileInput profile;
    profile.GetHeader().pcs = kColorLab;
    // Grid sizes of 0 leave out A2B0 and A2B2, so that only the relative table is made.
    profile.CalcInputTables(scanner.Get(), 0, 17, 0);
    const auto table = BVCast<BVICCLutTag>(profile.FindTag(FourCC("A2B1")));
    // The last node, number 4912 of 17 * 17 * 17 = 4913, is the one where all three channels are
    // full.
    const BVVector last = ReadLutNode(*table, 17 * 17 * 17 - 1);
    // Node values run from 0 to 1, and an a or b of 0 lies in the middle. Both whites must
    // therefore come out neutral, also the one with a Y of 129.
    EXPECT_NEAR(last[1], 0.5, 0.001) << white[0];
    EXPECT_NEAR(last[2], 0.5, 0.001) << white[0];
  }
}

TEST(ICCProfileInput, MappingsLeadThereAndBack) {
  using Mapping = BVICCProfileInput::Mapping;
  const struct {
    Mapping mapping;
    // The way back is not equally exact for all mappings: 0.01 is enough for black compensation, a
    // changed chroma needs 0.8.
    double tolerance;
  } kCases[] = {
      {{.intent = kIntentBlackCompensation}, 0.01},
      {{.intent = kIntentRelative, .lightnessCorrection = 0.05}, 0.3},
      {{.intent = kIntentRelative, .chromaFactor = 0.9}, 0.8},
      {{.intent = kIntentRelative, .grayCorrection = Lab(3, 1, -2)}, 0.1},
  };
  for (const auto& [mapping, tolerance] : kCases) {
    BVICCProfileInput profile;
    // No tables are made in this test, so the white of the medium has to be set by hand.
    profile.SetXYZTag(FourCC("wtpt"), BVVector(3, kColorXYZ, 80, 84, 66));
    profile.SetSaturationMapping(mapping);
    const BVPtr<BVTrafo> there = profile.NewIntentMapping(kIntentSaturation, true);
    const BVPtr<BVTrafo> back = profile.NewIntentMapping(kIntentSaturation, false);
    for (const BVVector& lab : {Lab(50, 1, 2), Lab(60, 30, -20), Lab(20, -10, 10)}) {
      const BVVector xyz = ConvertColor(kColorXYZ, lab);
      EXPECT_LT(MaxDistance(ConvertColor(kColorLab, back->Apply(there->Apply(xyz))), lab),
                tolerance);
    }
  }

  // Half of one intent and half of another lie between them.
  const auto apply = [](const Mapping& mapping) {
    BVICCProfileInput profile;
    // A black with a Y of 3 pulls the relative intent and black compensation apart; the check on
    // `first` and `second` below depends on that.
    profile.SetXYZTag(FourCC("bkpt"), BVVector(3, kColorXYZ, 3, 3, 2.5));
    profile.SetPerceptualMapping(mapping);
    const BVVector color = ConvertColor(kColorXYZ, Lab(40, 20, 10));
    return ConvertColor(kColorLcs, profile.NewIntentMapping(0, true)->Apply(color));
  };
  const i32 a = kIntentRelative, b = kIntentBlackCompensation, c = kIntentGamutCompression;
  const BVVector first = apply({.intent = a}), second = apply({.intent = b});
  // If both intents gave the same colour, the checks of the weights would pass without any mixing.
  EXPECT_GT(Distance(first, second), 1);
  const auto merge = [&apply](i32 one, i32 other, double weight) {
    return apply({.intent = one, .secondIntent = other, .mergeFactor = weight});
  };
  EXPECT_LT(MaxDistance(merge(a, b, 0), first), 1e-6);
  EXPECT_LT(MaxDistance(merge(a, b, 1), second), 1e-6);
  // A weight of 0.25 belongs to the second intent, which leaves 0.75 for the first.
  EXPECT_LT(MaxDistance(merge(a, b, 0.25), 0.75 * first + 0.25 * second), 0.01);
  // Swapping the intents and taking 1 - 0.25 = 0.75 as weight must describe the same mixture.
  EXPECT_LT(MaxDistance(merge(a, c, 0.25), merge(c, a, 0.75)), 1e-6);
}

TEST(ICCProfileInput, GridPointsOfTheChart) {
  // A chart with steps of 30 %: the table has its points there, and holds what the model says.
  const BVPtr<BVTrafo> model = BVNew<BVDefaultColorTrafo>(kColorCMYK, kColorLab);
  BVMatrix samples(4, 0, kColorCMYK);
  for (const double value : {0, 30, 60, 100}) {
    // Twenty equal patches for each step make 80 columns, so the check below visits columns 0, 20,
    // 40 and 60.
    for (i32 i = 0; i < 20; ++i) {
      samples.InsertColumn(-1, BVVector(4, kColorCMYK, value, value, value, value));
    }
  }
  BVICCProfileInput profile;
  profile.GetHeader().colorSpace = kColorCMYK;
  // Four even grid points would lie at 0, 33.3, 66.7 and 100, and the patches of 30 and 60 would
  // be interpolated. With the samples the points move to the patches.
  profile.SetA2BTag(model.Get(), FourCC("A2B1"), 4, samples);
  const BVPtr<BVTrafo> table = profile.NewLutTrafo(FourCC("A2B1"));
  for (i32 i = 0; i < samples.GetCols(); i += 20) {
    const BVVector color = samples.GetColumn(i);
    EXPECT_LT(MaxDistance(table->Apply(color), model->Apply(color)), 0.5) << i;
  }
  // One grid point cannot span a range, so no tag may appear.
  profile.SetA2BTag(model.Get(), FourCC("A2B0"), 1);
  EXPECT_FALSE(profile.FindTag(FourCC("A2B0")));
}

}  // namespace
