// Colours that keep to rules of their own, as a host asks for them.
#include <gtest/gtest.h>
#include <vector>

#include "color/space/ColorTypes.h"
#include "TintoraProfiler.h"

namespace {

// A press that prints a little of all inks with each of them.
int32_t MixInks(const double* in, double* out, void*) {
  // The sum is taken before anything is written, so both pointers may lead to the same array. Pure
  // yellow, 0 0 100 0, has the sum 100 and becomes 3 3 88 3.
  const double sum = in[0] + in[1] + in[2] + in[3];
  for (int i = 0; i < 4; ++i) out[i] = 0.85 * in[i] + 0.03 * sum;
  return 0;
}

// The colour is passed by value and converted in place, so the caller's stays as it was. The
// result must not have more channels than the source.
std::vector<double> Convert(BVTrafoRef trafo, std::vector<double> color) {
  EXPECT_EQ(BVDoTrafo(trafo, color.data(), color.data()), 0);
  return color;
}

TEST(Exceptions, WrapATransformOfTheHost) {
  using Color = std::vector<double>;
  BVTrafoRef mixing = BVNewCustomTrafoRef(0, 0, kColorCMYK, kColorCMYK, MixInks, nullptr);
  BVTrafoRef pure = BVNewExceptionTrafoRef(mixing, 0x1, 5, "Spot CMYK 10 90 0 0 Radius 2");
  BVTrafoRef link = BVNewBVLink8Ref();
  // The wrapping transform must go on working after the host has freed its handle of the inner
  // one.
  BVFreeBVTrafoRef(mixing);
  // The press alone would turn this black into 3 3 3 88. The next colour is 1 away from the named
  // spot, within its radius of 2, and also stays pure, while yellow below is mixed as usual.
  EXPECT_EQ(Convert(pure, {0, 0, 0, 100}), Color({0, 0, 0, 100}));
  EXPECT_EQ(Convert(pure, {10, 91, 0, 0}), Color({10, 91, 0, 0}));
  EXPECT_EQ(Convert(pure, {0, 0, 100, 0}), Color({3, 3, 88, 3}));
  EXPECT_EQ(BVColorTrafo2Link8(link, pure, 3), 0);
  // Full black in 8 bits, where 255 stands for 100 percent. It must survive the way through the
  // link's table too.
  const uint8_t black[] = {0, 0, 0, 255};
  uint8_t pixel[4];
  EXPECT_EQ(BVLink8Match(link, 1, black, pixel, 0, 0, nullptr, nullptr), 0);
  EXPECT_EQ(std::vector<uint8_t>(pixel, pixel + 4), std::vector<uint8_t>(black, black + 4));
  BVFreeBVTrafoRef(pure);
  BVFreeBVLink8Ref(link);
  EXPECT_EQ(BVNewExceptionTrafoRef(nullptr, 1, 5, nullptr), nullptr);
}

TEST(Exceptions, ReplaceColoursAndPixels) {
  BVTrafoRef link = BVNewBVLink8Ref(),
             plain = BVNewCustomTrafoRef(0, 0, kColorRGB, kColorCMYK, nullptr, nullptr);
  EXPECT_EQ(BVSetTrafoOption(link, "ReplaceMode", "x"), 0);
  BVFreeBVLink8Ref(link);
  // A fresh handle, so that the mode set above has no part in what follows.
  link = BVNewBVLink8Ref();
  ASSERT_EQ(BVColorTrafo2Link8(link, plain, 4), 0);
  // The rows go to one link in this order, so the accepted ones add up. The first two rows fail
  // with a channel too few in one of the colours. The fourth shows that names may be in lower case
  // and that tabs and line breaks separate words.
  const struct {
    const char *name, *value;
    int32_t code;
  } options[] = {
      {"ReplaceSpot", "RGB 10 20 30 CMYK 1 2 3", 3},
      {"ReplaceSpot", "RGB 10 20 Mode 1 CMYK 1 2 3 4", 3},
      {"ReplaceSpot", "RGB 10 20 30 CMYK 1 2 3 4", 3},
      {"replacespot", " RGB 10 20 30\tCMYK 20 40\n60 0 Mode 1 Tolerance 0", 0},
      {"ReplaceSpot", "RGB 11 20 30 CMYK 20 40 60 0 Mode 1 Size 0", 3},
      {"ReplaceGradient", "RGB 0 0 255 RGB 0 0 55 CMYK 100 0 0 0 CMYK 0 0 0 100 Mode 1", 0},
      {"ReplaceMode", "", 0},
  };
  for (const auto& [name, value, code] : options) {
    EXPECT_EQ(BVSetTrafoOption(link, name, value), code) << value;
  }
  EXPECT_EQ(BVGetTrafoDstType(link), kColorCMYK);
  const uint8_t pixels[] = {10, 20, 30, 0, 0, 155, 255, 255, 255};
  // The first pixel is the spot: 20, 40 and 60 percent are 51, 102 and 153 of 255. The second lies
  // halfway along the gradient, (255 - 155) / (255 - 55) = 0.5, so cyan and black are both 50
  // percent, rounded to 128. White stays without ink.
  const std::vector<uint8_t> expected = {51, 102, 153, 0, 128, 0, 0, 128, 0, 0, 0, 0};
  std::vector<uint8_t> inks(12);
  EXPECT_EQ(BVLink8Match(link, 3, pixels, inks.data(), 0, 0, nullptr, nullptr), 0);
  EXPECT_EQ(inks, expected);
  // The table is not calculated again, yet the same pixels come out differently: the option acts
  // on a finished link.
  EXPECT_EQ(BVSetTrafoOption(link, "ReplaceMode", "4"), 0);
  EXPECT_EQ(BVLink8Match(link, 3, pixels, inks.data(), 0, 0, nullptr, nullptr), 0);
  EXPECT_NE(inks, expected);
  BVFreeBVLink8Ref(link);
  BVFreeBVTrafoRef(plain);
}

}  // namespace
