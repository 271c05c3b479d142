#include "pdf/document/InkAmounts.h"

#include <gtest/gtest.h>

namespace {

// An inch squared.
constexpr double kArea = 2.54 * 2.54;

TEST(InkAmounts, CoverageTimesArea) {
  BVInkAmountCalculator calculator;
  calculator.EndImage();
  EXPECT_EQ(calculator.GetInkAmounts().GetDim(), 0);
  const u8 gray[] = {255};
  calculator.BeginImage(1, 1, 1);
  calculator.AddPixels8(gray, 1);
  calculator.EndImage();
  EXPECT_NEAR(calculator.GetInkAmounts()[0], 100 * kArea, 1e-9);

  const u8 cmyk[] = {255, 0, 127, 0, 255, 0, 128, 0};
  calculator.BeginImage(1, 1, 4);
  calculator.AddPixels8(cmyk, 2);
  calculator.EndImage();
  const BVVector expected = BVVector::Of(200 * kArea, 0, 50 * kArea, 0);
  EXPECT_LT(Distance(calculator.GetInkAmounts(), expected), 1e-9);
  calculator.AddInkAmounts(expected);
  EXPECT_LT(Distance(calculator.GetInkAmounts(), 2 * expected), 1e-9);
  // An image with more inks adds to what there is.
  calculator.BeginImage(1, 1, 5);
  const u8 pixel[] = {0, 0, 0, 0, 255};
  calculator.AddPixels8(pixel, 1);
  calculator.EndImage();
  EXPECT_NEAR(calculator.GetInkAmounts()[0], 2 * expected.Get(0), 1e-9);
  EXPECT_GT(calculator.GetInkAmounts()[4], 0);
}

class Complement : public BVTrafo {
 public:
  bool HasFast8() const override { return true; }
  void ConvertFast8(i32 count, const u8* const* src, u8* const* dst, const i32* srcSteps,
                    const i32* dstSteps, BVProgress*) override {
    for (i32 i = 0; i < count; ++i) {
      dst[0][i * dstSteps[0]] = static_cast<u8>(~src[0][i * srcSteps[0]]);
    }
  }
  bool HasFast16() const override { return true; }
  void ConvertFast16(i32 count, const u16* const* src, u16* const* dst, const i32* srcSteps,
                     const i32* dstSteps, BVProgress*) override {
    for (i32 i = 0; i < count; ++i) {
      dst[0][i * dstSteps[0]] = static_cast<u16>(~src[0][i * srcSteps[0]]);
    }
  }
};

TEST(InkAmounts, CountedWhileConverting) {
  const BVPtr<BVInkAmountCalculator> source = BVNew<BVInkAmountCalculator>();
  const BVPtr<BVInkAmountCalculator> destination = BVNew<BVInkAmountCalculator>();
  for (const auto& calculator : {source, destination}) calculator->BeginImage(1, 1, 1);
  BVCalcInkAmountTrafo trafo(BVNew<Complement>(), source, destination);
  const i32 srcStep = 2, dstStep = 1;
  {
    const u8 in[] = {51, 9, 51};
    u8 out[2];
    const u8* from = in;
    u8* to = out;
    trafo.ConvertFast8(2, &from, &to, &srcStep, &dstStep, nullptr);
    EXPECT_EQ(out[1], 204);
  }
  {
    const u16 in[] = {51 * 256 + 255, 9, 51 * 256};
    u16 out[2];
    const u16* from = in;
    u16* to = out;
    trafo.ConvertFast16(2, &from, &to, &srcStep, &dstStep, nullptr);
  }
  for (const auto& calculator : {source, destination}) calculator->EndImage();
  EXPECT_NEAR(source->GetInkAmounts()[0], 20 * kArea, 1e-9);
  EXPECT_NEAR(destination->GetInkAmounts()[0], 80 * kArea, 1e-9);
}

}  // namespace
