/*
 * Tests that listed colours are replaced exactly around a held conversion, for colours and for 8
 * and 16 bit pixels. Named colours go through TestReplacement, whose result is a sum of bits: 0
 * when everything comes out as expected, 7 when the colour and both kinds of pixels are wrong.
 * Rules pile up in one transform during a test and the first match wins, so the order of the calls
 * matters. Two sweeps go further: one over the tints of each ink, one comparing long rows with the
 * same pixels converted singly.
 */
#include "link/ReplaceColorTrafo.h"

#include <cstdio>
#include <cstdlib>
#include <vector>

#include "base/core/Error_test.h"
#include "base/core/Random.h"
#include "base/settings/DataBase.h"
#include "color/space/ColorTrafo.h"
#include "color/table/LinkGenericTrafo.h"
#include "link/ExceptionList.h"

namespace {

// Inks are percentages: 100 stands for byte 255 and for 65535 with 16 bits.
BVVector CMYK(double c, double m, double y, double k) {
  return BVVector(4, kColorCMYK, c, m, y, k);
}
// Channels run from 0 to 255 but are doubles, so a value may lie between two bytes.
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
  // Green is off by 2 and the tolerance is 0, so no rule holds and all three bits are set: 1 + 2 +
  // 4.
  EXPECT_EQ(trafo.TestReplacement(RGB(76.5, 22, 200), ink), 7u);
  // The first rule counts, and a later mode leaves its result alone.
  trafo.AddColor(brand, CMYK(0, 0, 0, 0), BVReplaceColorTrafo::kInstead, 5);
  // This would turn the ink to white if it also saw results of the first rule.
  trafo.AddColor(ink, CMYK(0, 0, 0, 0), BVReplaceColorTrafo::kAfter, 5);
  EXPECT_EQ(trafo.TestReplacement(brand, ink), 0u);

  const BVVector source = RGB(10, 10, 10), other = RGB(0, 255, 255);
  // The source becomes `other` before the held transform, so the result must be the plain
  // conversion of `other`.
  trafo.AddColor(source, other, BVReplaceColorTrafo::kBefore, 0);
  EXPECT_EQ(trafo.TestReplacement(source, trafo.Apply(other)), 0u);
  // Now two rules act on one colour: source to `other`, conversion, then the converted ink to 90
  // percent cyan.
  trafo.AddColor(trafo.Apply(other), CMYK(90, 0, 0, 0), BVReplaceColorTrafo::kAfter, 1);
  EXPECT_EQ(trafo.TestReplacement(source, CMYK(90, 0, 0, 0)), 0u);

  // Without kBefore, `other` is passed in directly. Taking the way of 16 bit pixels rounds to
  // steps of 100 / 65535, about 0.0015, so the result is compared with a tolerance.
  trafo.SetModes(BVReplaceColorTrafo::kAfter | BVReplaceColorTrafo::kApplyBy16Bits);
  EXPECT_LT(Distance(trafo.Apply(other), CMYK(90, 0, 0, 0)), 0.01);
  trafo.SetModes(0);
  EXPECT_GT(trafo.TestReplacement(brand, ink), 0u);
  // Mode 3 is kInstead and kBefore together; a rule takes exactly one mode.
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
    // The colour bit is masked out because interpolated doubles may differ in their last digits;
    // the next line compares them by distance. At step 10, RGB 255 155 135 must give CMYK 0 40 50
    // 10.
    EXPECT_EQ(trafo.TestReplacement(source, ink) & ~BVReplaceColorTrafo::kWrongColor, 0u) << step;
    EXPECT_LT(Distance(trafo.Apply(source), ink), 1e-9) << step;
  }
  // The middle of the range with red 15 too low, far outside the tolerance of 1.
  EXPECT_GT(trafo.TestReplacement(RGB(240, 155, 135), CMYK(0, 40, 50, 10)), 1u);
  // It ends where it ends, for colours as for pixels; the tolerance holds on all sides.
  EXPECT_EQ(trafo.TestReplacement(RGB(254, 54, 14), highInk) & ~BVReplaceColorTrafo::kWrongColor,
            0u);
  EXPECT_LT(Distance(trafo.Apply(RGB(254, 54.5, 14)), highInk), 0.5);
  // The second colour is only 5 past the end in green and blue, which is still more than the
  // tolerance.
  for (const BVVector& beyond : {RGB(255, 35, 0), RGB(255, 50, 10)}) {
    EXPECT_EQ(trafo.TestReplacement(beyond, highInk), 7u);
  }

  // A range no longer than its tolerance is a colour.
  trafo.RemoveAll();
  // The old range also turned white into `lowInk` and would have won as the first rule, so it had
  // to go for this check to mean anything.
  trafo.AddRange(low, RGB(254, 254, 254), lowInk, highInk, BVReplaceColorTrafo::kInstead, 1);
  EXPECT_EQ(trafo.TestReplacement(low, lowInk), 0u);
}

// Documents write 29 percent as 0.29, rules are read in single precision, and pictures have the
// nearest whole number, or one of two.
TEST(ReplaceColorTrafo, FindsEveryTint) {
  const BVPtr<BVLinkGenericTrafo> link = BVNew<BVLinkGenericTrafo>();
  link->SetTrafo(BVNew<BVDefaultColorTrafo>(kColorCMYK, kColorCMYK).Get(), 2);
  const BVVector replaced = CMYK(1, 99, 2, 98);
  // The replaced inks as bytes: 1 percent is 2.55, so 3, and 99 percent is 252.45, so 252.
  const u8 bytes[] = {3, 252, 5, 250};
  for (i32 ink = 0; ink < 4; ++ink) {
    for (i32 tenths = 0; tenths <= 1000; ++tenths) {
      char text[16];
      std::snprintf(text, sizeof text, "%g", tenths / 10.0);
      BVVector rule = CMYK(0, 0, 0, 0), color = rule;
      rule[ink] = std::strtof(text, nullptr);
      std::snprintf(text, sizeof text, "%g", tenths / 1000.0);
      // Parsing 0.29 and multiplying by 100 gives slightly less than 29, yet a rule with tolerance
      // 0 must still match.
      color[ink] = std::strtod(text, nullptr) * 100;
      BVReplaceColorTrafo trafo(link.Get(), false);
      trafo.AddColor(rule, replaced, BVReplaceColorTrafo::kInstead, 0);
      ASSERT_EQ(trafo.Apply(color), replaced) << tenths;
      // Half the distance to the next tint must already be too far.
      color[ink] += 0.05;
      ASSERT_NE(trafo.Apply(color), replaced) << tenths;
      // 50 percent is 127.5 as a byte: 499 gives 127 and 500 gives 128, and the rule must find
      // both.
      for (const i32 up : {499, 500}) {  // halves down or up
        u8 pixel[4] = {}, result[4];
        u16 wide[4] = {}, wideResult[4];
        pixel[ink] = static_cast<u8>((tenths * 255 + up) / 1000);
        wide[ink] = static_cast<u16>((tenths * 65535 + up) / 1000);
        trafo.Convert8(1, 1, pixel, result, 0, 0);
        trafo.Convert16(1, 1, wide, wideResult, 0, 0);
        for (i32 i = 0; i < 4; ++i) {
          ASSERT_EQ(result[i], bytes[i]) << tenths;
          ASSERT_NEAR(wideResult[i], replaced[i] * 655.35, 1) << tenths;
        }
      }
    }
  }
}

// Runs, blocks and more rules than one group has give what single pixels give.
template <class Sample>
void TestPixels(i32 count) {
  const BVPtr<BVLinkGenericTrafo> link = NewLink();
  BVReplaceColorTrafo trafo(link.Get(), false);
  constexpr i32 kStep = 51;
  for (i32 i = 0; i < 100; ++i) {
    // The sources are distinct points of a grid with six levels per channel, 0 to 255. Tolerances
    // of at most 2 keep neighbours 51 apart from overlapping. Of the 100 rules 80 replace instead,
    // which needs a second group of 64.
    const BVVector source = RGB(i % 6 * kStep, i / 6 % 6 * kStep, i / 36 * kStep);
    const BVVector ink = CMYK(i, 100 - i, 7, 0);
    const bool isBefore = i % 5 == 0;
    trafo.AddColor(source, isBefore ? RGB(i, 200, 3) : ink, isBefore ? 2 : 1, i % 3);
  }
  // Works on converted inks: black alone is doubled up to 50 percent, so 25 becomes 50.
  trafo.AddRange(CMYK(0, 0, 0, 0), CMYK(0, 0, 0, 50), CMYK(0, 0, 0, 0), CMYK(0, 0, 0, 100), 4, 0);

  // 255 * 257 is 65535, so both sample types describe the same colours.
  constexpr i32 kScale = sizeof(Sample) == 1 ? 1 : 257;
  BVRandom random;
  random.Seed(7);
  std::vector<Sample> pixels;
  for (i32 i = 0; i < count; ++i) {
    const bool isSame = i > 0 && random.NextInt(0, 2) == 0;
    for (i32 c = 0; c < 3; ++c) {
      // Samples are appended one by one, so three back is the same channel of the previous pixel.
      // The repeats create runs.
      pixels.push_back(isSame ? pixels[pixels.size() - 3]
                              : static_cast<Sample>(random.NextInt(0, 5) * kStep * kScale));
    }
  }
  // Five samples per pixel: four inks and one extra. The filler 9 shows later whether the extra
  // one was touched.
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
  // Type 0 switches a rule off, but it still counts among the three read. Rule a has no type and
  // acts as a single colour.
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
  // Halfway along the range, blue 100 of 200, so each ink is halfway too.
  EXPECT_EQ(trafo->TestReplacement(RGB(0, 0, 100), CMYK(50, 0, 0, 50)), 0u);
  rules.GetRules().GetAt(1)->type = 3;
  EXPECT_ERROR(BVError::ArgErr, NewReplaceColorTrafo(rules, nullptr, false));
  EXPECT_ERROR(BVError::ArgErr, rules.ReadFromDataBase(nullptr));
}

}  // namespace
