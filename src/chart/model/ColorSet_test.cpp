/*
 * Checks the functions on colour sets against small sets with known results. A set is a matrix
 * with one patch per column, often built by MakeSet from single colours. Filters get a device set,
 * its measurements and sometimes names together, and the tests look at whether the columns of all
 * of them still belong together afterwards. Several cases sit right at a limit or a tolerance, so
 * a change from < to <= in the tested code can show here.
 */
#include "chart/model/ColorSet.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "color/cie/ToneValue.h"
#include "color/space/Colors.h"

namespace {

using Flags = BVColorFlags;

BVMatrix MakeSet(u32 type, std::initializer_list<BVVector> colors) {
  BVMatrix set;
  for (BVVector color : colors) {
    color.SetType(type);
    set.InsertColumn(-1, color);
  }
  return set;
}

// BVVector(4, 0, 100.0) has four values and type 0; the first value is 100 and the rest are zero.
// The whole mask is compared, so one flag too many fails as well as one too few.
TEST(ColorFlags, OfInksAndColors) {
  constexpr u32 kAtLimits = Flags::AllAtLimits | Flags::SomeAtLimits | Flags::AlmostAtLimits;
  constexpr u32 kCMY = Flags::CMYOnly | Flags::CMYKOnly;
  const struct {
    u32 type;
    BVVector color;
    double tolerance;
    u32 flags;
  } cases[] = {
      {kColorCMYK, BVVector(4), 0.01, kAtLimits | kCMY | Flags::Paper | Flags::Neutral},
      {kColorCMYK, BVVector(4, 0, 100.0), 0.01,
       kAtLimits | kCMY | Flags::OneInk | Flags::OneCMYInk | Flags::FullPrimary |
           Flags::FullCMYOverprint},
      {kColorCMYK, BVVector::Of(0, 0, 0, 100), 0.01,
       kAtLimits | Flags::CMYKOnly | Flags::OneInk | Flags::MaximumBlack | Flags::FullPrimary |
           Flags::Neutral},
      {kColorCMYK, BVVector(4, 0, 100, 100), 0.01,
       kAtLimits | kCMY | Flags::TwoInks | Flags::TwoInksNoBlack | Flags::FullCMYOverprint},
      {kColorCMYK, BVVector::Of(30, 20, 0, 10), 0.01,
       Flags::SomeAtLimits | Flags::CMYKOnly | Flags::ThreeInks | Flags::ThreeInksWithBlack},
      {kColorCMY, BVVector::Of(100, 100, 100), 0.01,
       kAtLimits | Flags::CMYOnly | Flags::ThreeInks | Flags::MaximumBlack | Flags::Neutral},
      {kColorRGB, BVVector::Of(255, 255, 255), 0.01,
       kAtLimits | kCMY | Flags::Paper | Flags::ThreeInks | Flags::Neutral},
      {kColorRGB, BVVector::Of(255, 0, 0), 0.01,
       kAtLimits | kCMY | Flags::OneInk | Flags::OneCMYInk | Flags::FullPrimary |
           Flags::FullCMYOverprint},
      {kColorLab, BVVector::Of(100, 0, 0), 0.5,
       Flags::SomeAtLimits | Flags::AllAtLimits | Flags::Neutral | Flags::Paper},
      {kColorLab, BVVector::Of(0, 0, 0), 0.5,
       Flags::SomeAtLimits | Flags::AllAtLimits | Flags::Neutral | Flags::MaximumBlack},
      {kColorLCh, BVVector::Of(50, 0.2, 180), 0.5, Flags::SomeAtLimits | Flags::Neutral},
      {0, BVVector(), 1, 0},
  };
  for (const auto& c : cases) {
    BVVector color = c.color;
    color.SetType(c.type);
    EXPECT_EQ(GetColorFlags(color, c.tolerance), c.flags) << color.ToText().CStr();
  }
  // Bits 0 and 3 are set for 5 and 7, which gives 9; 0.1 does not count as ink. In RGB it is the
  // missing light that counts: green at 0 sets bit 1.
  EXPECT_EQ(GetInkMask(BVVector(4, kColorCMYK, 5, 0.1, 0, 7)), 9u);
  EXPECT_EQ(GetInkMask(BVVector(3, kColorRGB, 255, 0, 255)), 2u);
}

TEST(ColorSet, FiltersKeepTheSetTogether) {
  const BVMatrix device =
      MakeSet(kColorCMYK, {BVVector(4), BVVector(4, 0, 3.0), BVVector(4, 0, 5.0),
                           BVVector(4, 0, 50, 40), BVVector(4, 0, 100, 98)});
  const BVMatrix measured =
      MakeSet(kColorLab, {BVVector(3, 0, 0.0), BVVector(3, 0, 1.0), BVVector(3, 0, 2.0),
                          BVVector(3, 0, 3.0), BVVector(3, 0, 4.0)});
  // Names are the numbers of the columns, so what is left of them tells which patches a filter
  // kept and in which order.
  BVSampleTable rows;
  for (const char* name : {"0", "1", "2", "3", "4"}) rows.Add({name});
  const struct {
    const char* kept;
    void (*filter)(const BVColorSetRef&);
  } cases[] = {
      {"202",
       [](const BVColorSetRef& s) {
         KeepPatches(s, {2, 0, 2});
       }},
      {"12", [](const BVColorSetRef& s) { KeepPatchesByChannelRange(s, 0, 3, 5); }},
      {"01234", [](const BVColorSetRef& s) { KeepPatchesByChannelRange(s, 4, 3, 5); }},
      {"34", [](const BVColorSetRef& s) { KeepPatchesByInkSum(s, 10, 200); }},
      {"12", [](const BVColorSetRef& s) { KeepPatchesByColorFlags(s, Flags::OneInk, 0, 0.1); }},
      {"0123", [](const BVColorSetRef& s) { KeepPatchesByColorFlags(s, 0, 0x400, 0.1); }},
      {"023",
       [](const BVColorSetRef& s) {
         // Column 1 at 3 and column 4 at 100 fall into the clipped ranges; 5 lies on the edge and
         // stays, and so does the blank patch.
         RemovePatchesInClipRanges(s, BVVector::Of(0.05), BVVector::Of(0.95));
       }},
      {"034", [](const BVColorSetRef& s) { ThinOutColorSet(s, 40, 0); }},
  };
  // Both ends of a range count, so 3 to 5 keeps columns 1 and 2. Channel 4 does not exist in CMYK,
  // and the filter then keeps all. Thinning at 40 drops 3 and 5, which are close to 0, while 50/40
  // is about 64 away from it.
  for (const auto& c : cases) {
    BVMatrix a = device, b = measured;
    BVSampleTable names = rows;
    c.filter({a, b, &names});
    BVString kept;
    ASSERT_EQ(a.GetCols(), names.GetCount());
    for (i32 i = 0; i < a.GetCols(); ++i) {
      kept += names[i][0];
      const i32 old = names[i][0].ToInt();
      EXPECT_EQ(a.GetColumn(i), device.GetColumn(old));
      EXPECT_EQ(b.GetColumn(i), measured.GetColumn(old));
    }
    EXPECT_STREQ(kept.CStr(), c.kept);
  }
  BVMatrix a = device, b = measured;
  BVSampleTable tooFew = {{"0"}};
  EXPECT_ERROR(7, KeepPatches({a, b, &tooFew}, {0, 3}));
  EXPECT_ERROR(7, KeepPatches({a, b}, {5}));
  EXPECT_EQ(a.GetCols(), 5);  // nothing happened
}

TEST(ColorSet, PaperAndBlack) {
  const BVMatrix device =
      MakeSet(kColorCMYK, {BVVector(4), BVVector::Of(0, 0, 0, 100), BVVector(4, 0, 100, 100, 100),
                           BVVector::Of(100, 100, 100, 100), BVVector(4, 0, 50.0)});
  const BVMatrix measured =
      MakeSet(kColorLab, {BVVector::Of(94, 0, -2), BVVector::Of(16, 0, 0), BVVector::Of(22, 0, 0),
                          BVVector::Of(12, 10, 0), BVVector::Of(97, -30, 0)});
  BVVector black, white;
  CalcBlackAndWhitePoint(device, measured, black, white, 0);
  EXPECT_EQ(white, measured.GetColumn(0));
  EXPECT_EQ(black, measured.GetColumn(1));  // 16 against 12 + 10 / 2
  CalcBlackAndWhitePoint(device, measured, black, white, kBlackNeutral);
  EXPECT_NEAR(black[0], 12, 1e-6);
  EXPECT_LT(black[2], 0);  // tinted as the paper is
  CalcBlackAndWhitePoint(device, measured, black, white, kBlackLeastY | kWhiteMostY);
  EXPECT_EQ(white, measured.GetColumn(4));
  EXPECT_EQ(black, measured.GetColumn(3));
  CalcBlackAndWhitePoint(device, BVMatrix(), black, white, 0);
  EXPECT_EQ(black.GetDim() + white.GetDim(), 0);
  EXPECT_ERROR(3, CalcBlackAndWhitePoint(device, measured, black, white, 6));
  EXPECT_GT(GetRelativeMaxLuminance(device, measured), 105);
  EXPECT_EQ(GetRelativeMaxLuminance(device, BVMatrix()), 0);
}

TEST(ColorSet, Corners) {
  BVMatrix grid = MakeGridPatches(kColorCMYK, 3);
  EXPECT_TRUE(HasAllGridCorners(grid));
  grid.At(3, 0) = 0.2;
  EXPECT_FALSE(HasAllGridCorners(grid));
  // 100 columns cannot hold the 2^40 corners of 40 channels, a number that does not fit in 32 bits
  // either.
  EXPECT_FALSE(HasAllGridCorners(BVMatrix(40, 100, FourCC("mc14"))));
}

TEST(ColorSet, Ramps) {
  // In the first channel the columns have 50, 100, 30, 0, 25 and 50. Column 2 is left out for its
  // 0.02 of a second ink, 0.005 is tolerated, and a last argument of true drops the second patch
  // of 50.
  const BVMatrix set =
      MakeSet(kColorCMYK, {BVVector(4, 0, 50.0), BVVector(4, 0, 100.0), BVVector(4, 0, 30, 0.02),
                           BVVector(4), BVVector(4, 0, 25, 0.005), BVVector(4, 0, 50.0)});
  EXPECT_STREQ(BVString::IntArrayToString(FindChannelRamp(set, 0, false)).CStr(), "3 4 0 5 1");
  EXPECT_STREQ(BVString::IntArrayToString(FindChannelRamp(set, 0, true)).CStr(), "3 4 0 1");
  EXPECT_ERROR(7, FindChannelRamp(set, 4, true));
}

TEST(ColorSet, Counts) {
  const BVMatrix set = MakeSet(kColorCMYK, {BVVector(4), BVVector(4, 0, 30.0),
                                            BVVector::Of(10, 20, 30, 40), BVVector(4, 0, 1, 2)});
  i32 single, surface, inner;
  // The blank patch is no single ink but lies on the surface, where the single ink is counted too;
  // surface and inner add up to the four patches.
  CountPatchKinds(set, single, surface, inner);
  EXPECT_EQ(single, 1);
  EXPECT_EQ(surface, 3);
  EXPECT_EQ(inner, 1);
  EXPECT_EQ(CountPatchesOfClass(set, Flags::Paper | Flags::TwoInks, 0.01), 2);

  const BVMatrix histogram = ChannelHistogram(
      MakeSet(kColorCMYK,
              {BVVector(4), BVVector(4, 0, 100.0), BVVector(4, 0, 99.99), BVVector(4, 0, 10.0)}),
      10);
  // Ten bins of 10: the value 10 opens bin 1, and 100 goes to the last bin with 99.99 instead of
  // an eleventh.
  BVVector bins(10);
  bins[0] = bins[1] = 1;
  bins[9] = 2;
  EXPECT_EQ(histogram.GetRow(0), bins);
  EXPECT_EQ(histogram.GetRow(1)[0], 4);
}

TEST(ColorSet, FewerInks) {
  const BVMatrix set = MakeSet(kColorCMYK, {BVVector(4, 0, 10, 20, 30), BVVector::Of(0, 0, 0, 60),
                                            BVVector(4, 0, 7, 7, 7), BVVector(4)});
  const BVMatrix names(1, 4);
  // Going to CMY drops the patch with black, going from CMYK to gray drops those with coloured
  // inks, and from CMY to gray those whose inks differ. Without its black row column 1 is blank,
  // hence the two zeros around 7.
  const struct {
    u32 from, to;
    BVMatrix result;
  } cases[] = {
      {kColorCMYK, kColorCMY,
       MakeSet(kColorCMY, {BVVector::Of(10, 20, 30), BVVector::Of(7, 7, 7), BVVector(3)})},
      {kColorCMYK, kColorGray, MakeSet(kColorGray, {BVVector::Of(60), BVVector(1)})},
      {kColorCMY, kColorGray, MakeSet(kColorGray, {BVVector(1), BVVector::Of(7), BVVector(1)})},
  };
  for (const auto& c : cases) {
    BVMatrix device = set, companion = names;
    if (c.from == kColorCMY) {
      device.RemoveRow(3);
      device.SetType(kColorCMY);
    }
    ReduceToColorType(device, companion, c.to);
    EXPECT_EQ(device, c.result);
    EXPECT_EQ(device.GetType(), c.to);
    EXPECT_EQ(companion.GetCols(), device.GetCols());
  }
  BVMatrix device = set, companion = names;
  EXPECT_ERROR(3, ReduceToColorType(device, companion, FourCC("5CLR")));
  EXPECT_ERROR(3, ReduceToColorType(device, companion, kColorRGB));
  // The marked second and third channels go, and with them the patches that have ink there;
  // columns 1 and 3 are left. It also needs `device` as it was before the two failed calls.
  RemoveMaskedChannels(device, companion, BVVector::Of(0, 1, 1, 0));
  EXPECT_EQ(device, MakeSet(kColor2CLR, {BVVector::Of(0, 60), BVVector(2)}));
  EXPECT_EQ(device.GetType(), BVColors::GetDeviceColorType(2));
  EXPECT_EQ(companion.GetCols(), 2);
}

TEST(ColorSet, AppendMixedMeasurements) {
  BVMatrix device(4, 1, kColorCMYK), measured(3, 1, kColorLab);
  // `device` is target and source at once, so the function has to cope with both being one matrix.
  // The XYZ white must arrive as Lab, where its L is 100.
  AppendColorSets(device, measured, device, MakeSet(kColorXYZ, {BVColors::GetD50White()}));
  EXPECT_EQ(device.GetCols(), 2);
  EXPECT_EQ(measured.GetType(), kColorLab);
  EXPECT_NEAR(measured.Get(0, 1), 100, 1e-3);
}

TEST(BlendColors, CurvesAndGray) {
  const BVVector black(1, kColorGray, 0.0), white(1, kColorGray, 100.0);
  const double expected[] = {0.25, 0.125, 0.0625, 0.4375, 0.25};
  for (u32 curve = 0; curve < 5; ++curve) {
    EXPECT_NEAR(BlendColors(black, white, 0.25, curve)[0], 100 * expected[curve], 1e-9);
  }
  // Half of the way from gray made of inks to gray made of black: as dark as the mean.
  const BVVector mixed = BlendColors(BVVector(4, kColorCMYK, 60, 60, 60, 0),
                                     BVVector(4, kColorCMYK, 0, 0, 0, 60), 0.5, kBlendLinear);
  // The plain mean would be 30 in each channel; more is asked for here, with cyan and black equal.
  EXPECT_GT(mixed[3], 30);
  EXPECT_NEAR(mixed[0] / mixed[3], 1, 1e-9);
}

TEST(ColorSet, ChannelNames) {
  // Case, an underscore for a blank and a blank at the end make no difference; the star works when
  // the last argument is true.
  EXPECT_TRUE(IsSameChannelName("Spot_Red ", "spot red", false));
  EXPECT_FALSE(IsSameChannelName("Spot Red", "spot*", false));
  EXPECT_TRUE(IsSameChannelName("Spot Red", "spot*", true));
}

}  // namespace
