#include "convert/tagger/ImageCorrelation.h"

#include <filesystem>

#include "base/core/Error_test.h"
#include "base/core/Random.h"
#include "base/platform/Platform_test.h"
#include "base/settings/GlobalSettings.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "convert/tagger/ImageTests.h"
#include "device/profile/DefaultProfiles.h"
#include "image/PixMap.h"
#include "match/TrivoCMM.h"
#include "math/trafo/TrafoList.h"

namespace {

const char* const kPresses[] = {"/usr/share/color/icc/ghostscript/default_cmyk.icc",
                                "/usr/share/color/icc/ghostscript/ps_cmyk.icc"};

// A correlation that leaves colours as they are, or changes them in a known way.
class FixedCorrelation : public BVImageIntegrityCorrelationBase {
 public:
  FixedCorrelation(BVTrafo* trafo, const BVVector& maxInk) : trafo_(trafo), maxInk_(maxInk) {}
  BVPtr<BVTrafo> GetTrafo(BVProfileSpec&, BVProgress*) override {
    return BVPtr<BVTrafo>(trafo_, false);
  }
  BVVector GetProfileMaxInk(BVProfileSpec&) override { return maxInk_; }

 private:
  BVTrafo* trafo_;
  BVVector maxInk_;
};

class ShiftTrafo : public BVTrafo {
 public:
  explicit ShiftTrafo(double shift) : shift_(shift) {}
  BVVector Apply(const BVVector& in) override {
    BVVector out = in;
    out[1] += shift_;
    return out;
  }

 private:
  double shift_;
};

TEST(ImageCorrelation, DistanceCountsShiftsInkAndBlack) {
  BVProfileSpec none;
  const struct {
    double shift, black, cyan, distance;
  } cases[] = {
      {0, 80, 100, 0},      // fits
      {5, 80, 120, 12.75},  // 20 percent more ink in all
      {0, 81, 99, 0},       // one percent of black is no difference
      {0, 85, 95, 8},
  };
  for (const auto& test : cases) {
    ShiftTrafo trafo(test.shift);
    FixedCorrelation correlation(&trafo, BVVector(4, kColorCMYK, 100, 60, 60, 80));
    const BVMatrix samples(BVVector(4, kColorCMYK, test.cyan, 60, 60, test.black));
    EXPECT_NEAR(correlation.CalcDistance(samples, none), test.distance, 1e-9);
  }
  FixedCorrelation plain(nullptr, BVVector(4, kColorCMYK, 100, 0, 0, 0));
  EXPECT_EQ(plain.GetImageMaxInk(BVMatrix(4, 3, kColorCMYK)).GetDim(), 0);
  const BVMatrix samples(BVVector(4, kColorCMYK, 100, 30, 0, 0));
  BVProfileSpec some(BVFileSpec("any.icc"));
  double totalInk = 0;
  EXPECT_EQ(CalcQuality(plain, samples, some, &totalInk), 50);  // 30 percent too much ink
  EXPECT_EQ(totalInk, 130);
  EXPECT_EQ(CalcQuality(plain, samples, none), 0);
  BVCachedImageIntegrityCorrelation correlation(BVImageIntegrityCorrelation::kSeparation);
  EXPECT_ERROR(BVError::FileInvalidDesc, correlation.GetProfileMaxInk(none));
}

using CorrelationFiles = TestFolder;

// Pictures are found out by the profile that separated them.
TEST_F(CorrelationFiles, FindTheProfileOfAnImage) {
  for (const char* press : kPresses) {
    if (!std::filesystem::exists(press)) GTEST_SKIP() << "no profiles of presses";
  }
  BVGlobalSettings::Reset();  // links stand in a folder of the application's name
  const BVString before = BVFileSpec::GetSpecialFolderPath(BVFileSpec::kSharedFolder);
  BVFileSpec::SetSpecialFolderPath(BVFileSpec::kSharedFolder, folder.c_str());
  BVRandom random;
  BVMatrix colors(3, 2000, kColorLab);
  for (i32 i = 0; i < colors.GetCols(); ++i) {
    colors.At(0, i) = random.NextDouble(10, 95);
    colors.At(1, i) = random.NextDouble(-30, 30);
    colors.At(2, i) = random.NextDouble(-30, 30);
  }
  BVCachedImageIntegrityCorrelation correlation(BVImageIntegrityCorrelation::kSeparation);
  for (const char* press : kPresses) {
    const BVMatrix samples =
        BVProfileSpec(BVFileSpec(press)).GetProfile()->GetInverseTrafo(0)->ApplyMatrix(colors);
    double quality[2];
    for (i32 i = 0; i < 2; ++i) {
      BVProfileSpec candidate{BVFileSpec(kPresses[i])};
      quality[i] = CalcQuality(correlation, samples, candidate);
    }
    const bool isFirst = press == kPresses[0];
    EXPECT_GT(quality[isFirst ? 0 : 1], 75) << press;
    EXPECT_GT(quality[isFirst ? 0 : 1], quality[isFirst ? 1 : 0] + 10) << press;
  }
  EXPECT_TRUE(std::filesystem::exists(folder + "CMYKToCMYReference.icc"));

  // Links make a black of their own.
  const BVPtr<BVICCProfile> screen = GetDefaultProfile("sRGB");
  for (const i32 press : {0, 1}) {
    BVProfileChain chain;
    chain.steps = {{screen, kIntentPerceptualCompression, BVProfileChain::kAutomaticLink},
                   {BVProfileSpec(BVFileSpec(kPresses[press])).GetProfile()}};
    BVTrafoList link;
    BVTrivoCMM::Get()->AppendChainTrafos(&link, chain);
    BVTrafo& separation = link;
    BVMatrix photo(3, 500, kColorRGB);
    for (i32 i = 0; i < photo.GetCols(); ++i) {
      for (i32 c = 0; c < 3; ++c) photo.At(c, i) = random.NextDouble(0, 255);
    }
    const BVMatrix samples = separation.ApplyMatrix(photo);
    double quality[2];
    for (const i32 i : {0, 1}) {
      BVProfileSpec candidate{BVFileSpec(kPresses[i])};
      quality[i] = CalcQuality(correlation, samples, candidate);
    }
    EXPECT_GT(quality[press], 90) << kPresses[press];
    EXPECT_GT(quality[press], quality[1 - press] + 5) << kPresses[press];
  }
  BVFileSpec::SetSpecialFolderPath(BVFileSpec::kSharedFolder, before);
}

BVMatrix MakeSamples(i32 count, double (*value)(i32 row, i32 column)) {
  BVMatrix samples(4, count, kColorCMYK);
  for (i32 i = 0; i < count; ++i) {
    for (i32 row = 0; row < 4; ++row) samples.At(row, i) = value(row, i);
  }
  return samples;
}

TEST(ImageTests, VarietyNeedsBlackAndManyColors) {
  const auto varied = [](i32 row, i32 i) { return (i * (row * 37 + 11)) % 101 * 0.99; };
  BVBuffer log;
  const ImageVariety rich = RateVariety(MakeSamples(1000, varied), &log);
  EXPECT_EQ(rich.GetRating(), 1);
  EXPECT_EQ(log.GetString(), "quality: 1.00/1.00/1.00/1.00\n");
  const auto noBlack = [](i32 row, i32 i) { return row == 3 ? 5.0 : i * (row + 3) % 100; };
  EXPECT_EQ(RateVariety(MakeSamples(1000, noBlack), nullptr).black, 0);
  const ImageVariety few = RateVariety(MakeSamples(40, varied), nullptr);
  EXPECT_EQ(few.count, 0);
  EXPECT_EQ(few.diff, 1);
  const auto alike = [](i32, i32 i) { return 50 + i * 0.004; };
  EXPECT_EQ(RateVariety(MakeSamples(1000, alike), nullptr).diff, 0);
  BVBuffer silent;
  EXPECT_EQ(RateVariety(MakeSamples(29, varied), &silent).GetRating(), 0);
  EXPECT_EQ(silent.GetSize(), 0);
}

TEST(ImageTests, GradientsTellThePressWhenTheyAreGray) {
  const auto gray = [](i32 row, i32 i) { return i * (row == 3 ? 0.095 : 0.065); };
  const ImageGradient ramp = RateGradient(MakeSamples(1000, gray), nullptr);
  EXPECT_LT(ramp.grad, 0.01);
  EXPECT_GT(ramp.graygrad, 0.95);
  EXPECT_EQ(ramp.rating, ramp.graygrad);
  const auto blue = [](i32 row, i32 i) { return row < 2 ? i * 0.1 : 0.0; };
  EXPECT_EQ(RateGradient(MakeSamples(1000, blue), nullptr).graygrad, 0);
  const auto varied = [](i32 row, i32 i) { return (i * (row * 37 + 11)) % 101 * 0.99; };
  EXPECT_EQ(RateGradient(MakeSamples(1000, varied), nullptr).rating, 1);
  EXPECT_EQ(RateGradient(MakeSamples(299, gray), nullptr).rating, 0);
  EXPECT_EQ(RateGradient(MakeSamples(299, gray), nullptr).grad, 1);
  BVMatrix other = MakeSamples(1000, gray);
  other.SetType(kColor4CLR);
  EXPECT_EQ(RateGradient(other, nullptr).graygrad, 0);
}

TEST(ImageTests, SamplesOfAnImage) {
  BVPixMap image;
  image.Create(500, 500, kColorCMYK);
  for (i32 y = 0; y < 500; ++y) {
    for (i32 x = 0; x < 500; ++x) image.SetPixel(x, y, BVVector(4, kColorCMYK, x / 50, 0, 0, 0));
  }
  EXPECT_EQ(GetImageSamples(image).GetCols(), 10);
  image.Create(5, 5, kColorRGB);
  EXPECT_TRUE(GetImageSamples(image).IsEmpty());
}

}  // namespace
