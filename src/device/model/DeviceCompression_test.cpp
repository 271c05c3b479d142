/*
 * Checks both transforms against values that can be worked out by hand. Compression runs through a
 * table of colours, modes and amounts, and is then undone by a second transform. Extrapolation is
 * tried on a function that squares its input, so that each result shows where it was evaluated,
 * and on a separation into CMYK. Error cases cover a transform not set, a wrong colour type and an
 * unknown mode.
 */
#include "device/model/DeviceCompression.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "color/separation/InkLimitSeparation.h"
#include "device/model/Press_test.h"

namespace {

TEST(ColorCompression, PullsToTheMiddleOrToGray) {
  using Mode = BVColorCompressionTrafo::Mode;
  const struct {
    BVVector in, out;
    double amount;
    u32 mode;
  } kCases[] = {
      {{3, kColorRGB, 0, 40, 255}, {3, kColorRGB, 127.5, 127.5, 127.5}, 0.5, Mode::kToMiddle},
      {{3, kColorRGB, 10, 100, 205}, {3, kColorRGB, 28.5, 100.5, 184.5}, 0.1, Mode::kKeepLightest},
      {{3, kColorCMY, 0, 50, 100}, {3, kColorCMY, 10, 50, 90}, 0.1, Mode::kKeepLightest},
      {{4, kColorCMYK, 20, 40, 60, 10}, {4, kColorCMYK, 30, 40, 50, 10}, 0.5, Mode::kToGray},
      {{3, kColorLab, 20, 40, -10}, {3, kColorLab, 26, 36, -9}, 0.1, Mode::kToMiddle},
      {{3, kColorLab, 20, 40, -10}, {3, kColorLab, 18, 36, -9}, 0.1, Mode::kKeepLightest},
      {{3, kColorLab, 20, 40, -10}, {3, kColorLab, 20, 36, -9}, 0.1, Mode::kToGray},
  };
  for (const auto& [in, out, amount, mode] : kCases) {
    BVColorCompressionTrafo trafo(in.GetType(), in.GetType());
    // The amount is still 0 here, which has to leave the colour exactly as it is.
    EXPECT_EQ(trafo.Apply(in), in);
    trafo.SetCompression(amount, mode);
    EXPECT_LT(MaxDistance(trafo.Apply(in), out), 1e-9) << mode;
    // This can depend on the mode alone because the amounts are positive and both types are the
    // same.
    EXPECT_EQ(trafo.GetParam(BVTrafo::kChannelwise), mode == Mode::kToMiddle);
  }
  // A negative amount leads back.
  const double amount = 8 / 255.0;
  BVColorCompressionTrafo there(kColorCMYK, kColorCMYK), back(kColorCMYK, kColorCMYK);
  there.SetCompression(amount, Mode::kToMiddle);
  // Scaling by 1 - 2a is undone by 1 - 2b = 1 / (1 - 2a), so b = a / (2a - 1). For 8 / 255 that is
  // -8 / 239.
  back.SetCompression(amount / (2 * amount - 1), Mode::kToMiddle);
  EXPECT_EQ(back.GetParam(BVTrafo::kChannelwise), 0u);
  const BVVector inks(4, kColorCMYK, 0, 20, 70, 100);
  EXPECT_LT(MaxDistance(back.Apply(there.Apply(inks)), inks), 1e-9);
}

TEST(Extrapolation, ContinuesBeyondTheRange) {
  // Squares show which points were asked for.
  class Squares : public BVTrafo {
   public:
    u32 GetSrcType() const override { return kColorRGB; }
    BVVector Apply(const BVVector& in) override { return MultiplyElements(in, in); }
  };
  BVExtrapolationTrafo trafo;
  const BVVector inside(3, kColorRGB, 10, 20, 30), outside(3, kColorRGB, 300, 20, 30);
  EXPECT_ERROR(BVError::ArgErr, trafo.Apply(inside));
  // The temporary pointer ends with this statement, so the extrapolation has to hold a reference
  // of its own.
  trafo.SetTrafo(BVNew<Squares>().Get(), false);
  const double edge = 255 * 255;
  // Indexed by mode. Entry 3 is a filler, since the loop leaves out kInksToBlack. Red 300 is 45
  // beyond 255 and mirrors to 210; the radial way clips at 256 and has 44 left.
  const double expected[] = {2 * edge - 210 * 210,
                             edge,
                             2 * edge - 210 * 210,
                             0,
                             edge + 45.0 / 127 * (edge - 128 * 128),
                             256 * 256 + 44.0 / 128 * (256 * 256 - 128 * 128)};
  for (const u32 mode : {0u, 1u, 2u, 4u, 5u}) {
    trafo.SetMode(mode);
    // Within the range no mode may change what the inner transform gives.
    EXPECT_EQ(trafo.Apply(inside), BVVector::Of(100, 400, 900)) << mode;
    EXPECT_NEAR(trafo.Apply(outside)[0], expected[mode], 1e-6) << mode;
  }
  trafo.SetMode(BVExtrapolationTrafo::kInksToBlack);
  // The source is RGB, while this mode takes only CMY.
  EXPECT_ERROR(BVError::WrongDataType, trafo.Apply(outside));
  trafo.SetMode(6);
  // An unknown mode fails even for a colour within the range.
  EXPECT_ERROR(BVError::UndefProc, trafo.Apply(inside));
}

TEST(Extrapolation, TooMuchGrayGoesIntoBlack) {
  const BVPtr<BVTrafo> separation =
      NewColorSeparation("GCR", BVVector(4, kColorCMYK, 100, 100, 100, 100), 0, 100, 0);
  BVExtrapolationTrafo trafo;
  trafo.SetTrafo(separation.Get(), false);
  trafo.SetMode(BVExtrapolationTrafo::kInksToBlack);
  const BVVector full = separation->Apply(BVVector(3, kColorCMY, 100, 100, 100));
  const BVVector more = trafo.Apply(BVVector(3, kColorCMY, 110, 110, 110));
  EXPECT_GT(more[3], full[3]);
  // What black takes is taken off each ink's excess, so the two increases together make up the 10
  // that were too much.
  EXPECT_NEAR(more[3] - full[3] + more[0] - full[0], 10, 1e-9);
}

}  // namespace
