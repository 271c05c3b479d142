#include "link/ReplaceColorTrafo.h"

#include <vector>

#include "base/core/Error_test.h"
#include "base/core/Random.h"
#include "base/settings/DataBase.h"
#include "color/space/ColorTrafo.h"
#include "color/table/LinkGenericTrafo.h"
#include "link/ExceptionList.h"

namespace {

BVVector CMYK(double c, double m, double y, double k) {
  return BVVector(4, kColorCMYK, c, m, y, k);
}
BVVector RGB(double r, double g, double b) {
  return BVVector(3, kColorRGB, r, g, b);
}

// From a screen to a press.
BVPtr<BVLinkGenericTrafo> NewLink() {
  const BVPtr<BVLinkGenericTrafo> link = BVNew<BVLinkGenericTrafo>();
  link->SetTrafo(BVNew<BVDefaultColorTrafo>(kColorRGB, kColorCMYK).Get(), 9);
  return link;
}

TEST(ReplaceColorTrafo, ColoursComeOutExactly) {
  BVReplaceColorTrafo trafo(NewLink().GetOrNull(), false);
  const BVVector brand = RGB(76.5, 20, 200), ink = CMYK(30, 95, 0, 5);  // 76.5 lies between bytes
  trafo.AddColor(brand, ink, BVReplaceColorTrafo::kInstead, 0);
  EXPECT_EQ(trafo.TestReplacement(brand, ink), 0u);
  EXPECT_EQ(trafo.TestReplacement(RGB(76.5, 22, 200), ink), 7u);
  // The first rule counts, and a later mode leaves its result alone.
  trafo.AddColor(brand, CMYK(0, 0, 0, 0), BVReplaceColorTrafo::kInstead, 5);
  trafo.AddColor(ink, CMYK(0, 0, 0, 0), BVReplaceColorTrafo::kAfter, 5);
  EXPECT_EQ(trafo.TestReplacement(brand, ink), 0u);

  const BVVector source = RGB(10, 10, 10), other = RGB(0, 255, 255);
  trafo.AddColor(source, other, BVReplaceColorTrafo::kBefore, 0);
  EXPECT_EQ(trafo.TestReplacement(source, trafo.Apply(other)), 0u);
  trafo.AddColor(trafo.Apply(other), CMYK(90, 0, 0, 0), BVReplaceColorTrafo::kAfter, 1);
  EXPECT_EQ(trafo.TestReplacement(source, CMYK(90, 0, 0, 0)), 0u);

  trafo.SetModes(BVReplaceColorTrafo::kAfter | BVReplaceColorTrafo::kApplyBy16Bits);
  EXPECT_LT(Distance(trafo.Apply(other), CMYK(90, 0, 0, 0)), 0.01);
  trafo.SetModes(0);
  EXPECT_GT(trafo.TestReplacement(brand, ink), 0u);
  EXPECT_ERROR(BVError::ArgErr, trafo.AddColor(brand, ink, 3, 0));
}

TEST(ReplaceColorTrafo, RangesGoUpAndDown) {
  BVReplaceColorTrafo trafo(NewLink().GetOrNull(), false);
  // From white to a red: two channels fall while the inks rise, and black falls.
  const BVVector low = RGB(255, 255, 255), high = RGB(255, 55, 15);
  const BVVector lowInk = CMYK(0, 0, 0, 20), highInk = CMYK(0, 80, 100, 0);
  trafo.AddRange(low, high, lowInk, highInk, BVReplaceColorTrafo::kInstead, 1);
  for (i32 step = 0; step <= 20; ++step) {
    const double share = step / 20.0;
    const BVVector source = low + (high - low) * share, ink = lowInk + (highInk - lowInk) * share;
    EXPECT_EQ(trafo.TestReplacement(source, ink) & ~BVReplaceColorTrafo::kWrongColor, 0u) << step;
    EXPECT_LT(Distance(trafo.Apply(source), ink), 1e-9) << step;
  }
  EXPECT_GT(trafo.TestReplacement(RGB(240, 155, 135), CMYK(0, 40, 50, 10)), 1u);
  // Beyond its end the way goes on for single colours, as far as there are inks.
  EXPECT_EQ(trafo.Apply(RGB(255, 35, -9)).GetMax(), 100);

  // A range no longer than its tolerance is a colour.
  trafo.RemoveAll();
  trafo.AddRange(low, RGB(254, 254, 254), lowInk, highInk, BVReplaceColorTrafo::kInstead, 1);
  EXPECT_EQ(trafo.TestReplacement(low, lowInk), 0u);
}

// Runs, blocks and more rules than one group has give what single pixels give.
template <class Sample>
void TestPixels(i32 count) {
  const BVPtr<BVLinkGenericTrafo> link = NewLink();
  BVReplaceColorTrafo trafo(link.Get(), false);
  constexpr i32 kStep = 51;
  for (i32 i = 0; i < 100; ++i) {
    const BVVector source = RGB(i % 6 * kStep, i / 6 % 6 * kStep, i / 36 * kStep);
    const BVVector ink = CMYK(i, 100 - i, 7, 0);
    const bool isBefore = i % 5 == 0;
    trafo.AddColor(source, isBefore ? RGB(i, 200, 3) : ink, isBefore ? 2 : 1, i % 3);
  }
  trafo.AddRange(CMYK(0, 0, 0, 0), CMYK(0, 0, 0, 50), CMYK(0, 0, 0, 0), CMYK(0, 0, 0, 100), 4, 0);

  constexpr i32 kScale = sizeof(Sample) == 1 ? 1 : 257;
  BVRandom random;
  random.Seed(7);
  std::vector<Sample> pixels;
  for (i32 i = 0; i < count; ++i) {
    const bool isSame = i > 0 && random.NextInt(0, 2) == 0;
    for (i32 c = 0; c < 3; ++c) {
      pixels.push_back(isSame ? pixels[pixels.size() - 3]
                              : static_cast<Sample>(random.NextInt(0, 5) * kStep * kScale));
    }
  }
  std::vector<Sample> all(static_cast<u32>(count) * 5, 9), single(4);
  const auto convert = [&](i32 width, const Sample* from, Sample* to, i32 extra) {
    if constexpr (sizeof(Sample) == 1) {
      trafo.Convert8(width, 1, from, to, 0, extra);
    } else {
      trafo.Convert16(width, 1, from, to, 0, extra);
    }
  };
  convert(count, pixels.data(), all.data(), 1);
  for (i32 i = 0; i < count; ++i) {
    convert(1, &pixels[static_cast<u32>(3 * i)], single.data(), 0);
    for (u32 c = 0; c < 4; ++c) ASSERT_EQ(all[static_cast<u32>(5 * i) + c], single[c]) << i;
    ASSERT_EQ(all[static_cast<u32>(5 * i) + 4], 9);  // alpha
  }
}
TEST(ReplaceColorTrafo, ManyPixelsAreSinglePixels) {
  TestPixels<u8>(3000);
  TestPixels<u16>(3000);
}

TEST(ReplaceColorTrafo, RulesOfAConfiguration) {
  BVDataBase settings;
  settings.SetString("Exceptions/a/LoSrcV", "RGB 10 20 30");
  settings.SetString("Exceptions/a/LoDstV", "CMYK 1 2 3 4");
  settings.SetString("Exceptions/b/Type", "0");
  settings.SetString("Exceptions/c/Type", "2");
  settings.SetString("Exceptions/c/LoSrcV", "RGB 0 0 0");
  settings.SetString("Exceptions/c/HiSrcV", "RGB 0 0 200");
  settings.SetString("Exceptions/c/LoDstV", "CMYK 0 0 0 100");
  settings.SetString("Exceptions/c/HiDstV", "CMYK 100 0 0 0");
  BVExceptionList rules;
  rules.ReadFromDataBase(&settings);
  ASSERT_EQ(rules.GetRules().GetCount(), 3);
  EXPECT_EQ(rules.GetRules().GetAt(0)->GetName(), "10.0 20.0 30.0 RGB --> 1.0 2.0 3.0 4.0 CMYK");

  const auto trafo = NewReplaceColorTrafo(rules, NewLink().GetOrNull(), false);
  EXPECT_EQ(trafo->TestReplacement(RGB(10, 20, 30), CMYK(1, 2, 3, 4)), 0u);
  EXPECT_EQ(trafo->TestReplacement(RGB(0, 0, 100), CMYK(50, 0, 0, 50)), 0u);
  rules.GetRules().GetAt(1)->type = 3;
  EXPECT_ERROR(BVError::ArgErr, NewReplaceColorTrafo(rules, nullptr, false));
  EXPECT_ERROR(BVError::ArgErr, rules.ReadFromDataBase(nullptr));
}

}  // namespace
