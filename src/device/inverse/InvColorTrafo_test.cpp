/*
 * Runs the inverse search against a test press, first in its general form and then in the
 * strategies that hold part of the ink mix fixed. A test sets the press first, then the method,
 * limits or reference. Many colours are made by the press itself, so that a device value for them
 * is known to exist; others may lie outside its range and are judged by nearness, hue, chroma or
 * smoothness. The strategies also have to keep their promise about black or the sum of inks.
 */
#include "base/core/Error_test.h"
#include "chart/model/ColorSet.h"
#include "color/separation/InkLimitSeparation.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/InkLimitTrafo.h"
#include "device/inverse/InversionStrategies.h"
#include "device/model/Press_test.h"
#include "math/trafo/TrafoList.h"

namespace {

using Press = TestPress;

BVVector CMYK(double c, double m, double y, double k) {
  return BVVector(4, kColorCMYK, c, m, y, k);
}

TEST(InvColorTrafo, FindsTheDeviceValue) {
  for (const i32 inks : {3, 4}) {
    Press press(inks);
    BVInvColorTrafoEx inverse;
    inverse.SetRefTrafo(&press, false);
    EXPECT_EQ(inverse.GetSrcType(), kColorLab);
    EXPECT_EQ(inverse.GetDstType(0), press.GetSrcType());
    const BVMatrix colors = press.ApplyMatrix(MakeRandomPatches(press.GetSrcType(), 60, 0, 5));
    for (i32 i = 0; i < colors.GetCols(); ++i) {
      const BVVector device = inverse.Apply(colors.GetColumn(i));
      EXPECT_LT(Distance(press.Apply(device), colors.GetColumn(i)), 0.5) << inks << " " << i;
      EXPECT_EQ(inverse.GetLastResult(), device);
    }
  }
}

TEST(InvColorTrafo, OutOfGamutComesNear) {
  Press press(3);
  BVInvColorTrafoEx inverse;
  inverse.SetRefTrafo(&press, false);
  const BVVector wanted(3, kColorLab, 40, -100, 60), device = inverse.Apply(wanted);
  const double reached = Distance(press.Apply(device), wanted);
  const BVMatrix all = press.ApplyMatrix(MakeGridPatches(kColorCMY, 17));
  // A grid of 17 steps for each ink samples what the press can print; no point of it may be nearer
  // to the wanted colour than the result by more than 0.5.
  for (i32 i = 0; i < all.GetCols(); ++i) {
    EXPECT_GT(Distance(all.GetColumn(i), wanted), reached - 0.5);
  }
}

TEST(InvColorTrafo, LilacKeepsItsHueWhereItCannotBePrinted) {
  Press press;
  BVInvColorTrafoEx inverse;
  inverse.SetRefTrafo(&press, false);
  inverse.SetDeltaMethod(kDeltaPerceptual);
  // Hue is an angle, but the test compares plain numbers without the turn at 360, so colours with
  // hues near zero would not fit in here.
  const auto getHue = [](const BVVector& color) { return ConvertColor(kColorJCh, color)[2]; };
  for (const BVVector& rgb :
       {BVVector(3, kColorRGB, 240, 150, 255), BVVector(3, kColorRGB, 200, 120, 255),
        BVVector(3, kColorRGB, 128, 0, 255)}) {
    const BVVector color = ConvertColor(kColorLab, rgb);
    EXPECT_NEAR(getHue(press.Apply(inverse.Apply(color))), getHue(color), 7) << rgb.ToText().CStr();
  }
}

TEST(InvColorTrafo, TheBrightestOrangeIsNotPaler) {
  Press press;
  BVInvColorTrafoEx inverse;
  inverse.SetRefTrafo(&press, false);
  inverse.SetDeltaMethod(kDeltaPerceptual);
  const auto getChroma = [&](double red) {
    const BVVector color = ConvertColor(kColorLab, BVVector(3, kColorRGB, red, 80, 0));
    return ConvertColor(kColorLCh, press.Apply(inverse.Apply(color)))[1];
  };
  EXPECT_GT(getChroma(255), getChroma(235) - 2);
}

TEST(InvColorTrafo, OrangeHasNoSpots) {
  Press press;
  BVInvColorTrafoEx inverse;
  inverse.SetRefTrafo(&press, false);
  inverse.SetDeltaMethod(kDeltaPerceptual);
  const auto getYellow = [&](double green, double blue) {
    return inverse.Apply(ConvertColor(kColorLab, BVVector(3, kColorRGB, 255, green, blue)))[2];
  };
  for (i32 green = 64; green < 208; green += 16) {
    for (i32 blue = 16; blue < 112; blue += 16) {
      // A single spot shows against the mean of its neighbours in blue: with 80 and 70 beside it,
      // the yellow has to lie between 70 and 80.
      const double between = (getYellow(green, blue - 16) + getYellow(green, blue + 16)) / 2;
      EXPECT_NEAR(getYellow(green, blue), between, 5) << green << " " << blue;
    }
  }
}

// Profiles and links invert thousands of colours: each may ask the device only a few times.
TEST(InvColorTrafo, AsksTheDeviceRarely) {
  struct CountingPress : Press {
    using Press::Press;
    BVVector Apply(const BVVector& in) override {
      ++calls;
      return Press::Apply(in);
    }
    i32 calls = 0;
  } press(3);
  BVInvColorTrafoEx inverse;
  inverse.SetRefTrafo(&press, false);
  // Done before the counting, so that calls for the preparation are not charged to the colours.
  inverse.PrepareStartSearch(0);
  const auto count = [&](const BVMatrix& colors) {
    press.calls = 0;
    for (i32 i = 0; i < colors.GetCols(); ++i) inverse.Apply(colors.GetColumn(i));
    // Whole numbers are divided: 1199 calls for 60 colours give 19 and pass a bound of 20.
    return press.calls / colors.GetCols();
  };
  BVMatrix colors = press.ApplyMatrix(MakeRandomPatches(press.GetSrcType(), 60, 0, 5));
  EXPECT_LT(count(colors), 20);
  for (i32 i = 0; i < colors.GetCols(); ++i) {
    for (const i32 row : {1, 2}) colors.At(row, i) *= 3;  // out of its range
  }
  EXPECT_LT(count(colors), 80);  // where limits lead again and again counts once
}

// Much black makes an edge of the neutral colours: on their way every ink alone leads off it.
TEST(InvColorTrafo, GraysBetweenBlackAndColor) {
  const BVPtr<BVTrafo> separation =
      NewColorSeparation("MuchK", CMYK(100, 100, 100, 100), 0, 100, 0);
  // Seen from outside this is a press of three inks: the search moves CMY, and the separation
  // inside the chain adds the black.
  BVTrafoList press{BVNew<BVDefaultColorTrafo>(kColorCMY, kColorCMY), separation,
                    BVNew<Press>(4, 0.65)};
  BVInvColorTrafoEx inverse;
  inverse.SetRefTrafo(&press, false);
  for (i32 lightness = 20; lightness < 90; ++lightness) {
    const BVVector gray(3, kColorLab, lightness, 0, 0);
    EXPECT_LT(Distance(press.Apply(inverse.Apply(gray)), gray), 0.5) << lightness;
  }
}

TEST(InvColorTrafo, Settings) {
  Press press;
  BVInvColorTrafo inverse;
  EXPECT_ERROR(BVError::PtrInvalid, inverse.ApplyForward(CMYK(0, 0, 0, 0)));
  inverse.SetRefTrafo(&press, false);
  EXPECT_NEAR(inverse.GetPrecision(), 0.1, 1e-12);
  EXPECT_EQ(inverse.GetStartStep(), 50);
  inverse.SetErrLimit(0);
  EXPECT_EQ(inverse.GetErrLimit(), 0);
  // A negative limit brings the default back, while zero is a limit of its own.
  inverse.SetErrLimit(-1);
  EXPECT_EQ(inverse.GetErrLimit(), 0.1);
  // What is as dark as black is black at once.
  const BVVector black = CMYK(80, 70, 70, 100);
  const BVVector color = press.Apply(black);
  inverse.SetBlack(color, black);
  EXPECT_EQ(inverse.Apply(BVVector(3, kColorLab, color[0] - 5, color[1] + 5, color[2])), black);
  EXPECT_EQ(BVCast<BVRefTrafo>(static_cast<BVCastBase*>(&inverse)), nullptr);
  EXPECT_EQ(BVCast<BVInvTrafo>(static_cast<BVCastBase*>(&inverse)), &inverse);
}

TEST(InvColorTrafo, LimitsAndSavesInk) {
  Press press;
  BVInkLimitTrafo limit(260);
  BVInvColorTrafoEx inverse;
  inverse.SetRefTrafo(&press, false);
  inverse.SetLimitTrafo(&limit, false);
  // These inks sum to 250, so a mix within the limit of 260 is known to exist.
  const BVVector brown = press.Apply(CMYK(60, 80, 90, 20));
  const BVVector limited = inverse.Apply(brown);
  EXPECT_LE(limited.GetSum(), 260.01);
  inverse.SetInkSavingWeights(4, 4);
  const BVVector saved = inverse.Apply(brown);
  EXPECT_LT(saved.GetSum(), limited.GetSum() + 0.01);
  EXPECT_LT(Distance(press.Apply(saved), brown), 5);
}

TEST(InversionStrategies, KeepWhatTheyPromise) {
  Press press;
  BVInvColorTrafoOptimizeCMY fixedBlack;
  BVInvColorTrafoNoBlack noBlack;
  BVInvColorTrafoKeepSeparation ratio(0);
  BVInvColorTrafoSeparation separation(
      NewColorSeparation("GCR", CMYK(100, 100, 100, 100), 0, 100, 0).Get(), false);
  BVInvColorTrafoBlackAmount amount;
  BVInvColorTrafoPreferBlack prefer(100, 0, 0, 100);
  BVInvColorTrafoOptimizeCMYK all;
  BVInvColorTrafoChannels channels;
  // The channel given twice counts once, so there are three parameters and black stays out of the
  // search.
  channels.SetChannels({0, 1, 2, 1});
  BVParametricInvColorTrafo* strategies[] = {&fixedBlack, &noBlack, &ratio, &separation,
                                             &amount,     &prefer,  &all,   &channels};
  const BVVector reference = CMYK(40, 35, 45, 30);
  for (BVParametricInvColorTrafo* strategy : strategies) {
    strategy->SetRefTrafo(&press, false);
    // Has to follow SetRefTrafo, which sets a reference of its own and would overwrite this one.
    strategy->SetRefVector(reference);
    // Both mixes have the same black as the reference, 30, so a strategy that holds black fixed
    // can meet them exactly.
    for (const BVVector& device : {CMYK(50, 40, 40, 30), CMYK(35, 45, 50, 30)}) {
      const BVVector wanted = press.Apply(device), found = strategy->Apply(wanted);
      EXPECT_LT(Distance(press.Apply(found), wanted), 0.6) << strategy->ClassName();
      // A copy gives the same on another thread.
      const BVPtr<BVTrafo> clone = strategy->CloneForThread();
      ASSERT_TRUE(clone) << strategy->ClassName();
      EXPECT_EQ(clone->Apply(wanted), found) << strategy->ClassName();
    }
  }
  const BVVector gray = press.Apply(CMYK(50, 40, 40, 30));
  EXPECT_EQ(fixedBlack.Apply(gray)[3], 30);
  EXPECT_EQ(channels.Apply(gray)[3], 30);
  EXPECT_EQ(noBlack.Apply(gray)[3], 0);
  const BVVector kept = ratio.Apply(gray);
  // The least ink of the reference is 35 and its black 30, hence a share of 30 / 65, about 0.46.
  EXPECT_NEAR(kept[3] / (kept[3] + kept.GetMin(0, 2)), 30.0 / 65, 0.02);
}

TEST(InversionStrategies, KeepSeparationMaps) {
  Press press;
  BVInvColorTrafoKeepSeparation ratio(0);
  ratio.SetRefTrafo(&press, false);
  ratio.SetRefVector(CMYK(20, 40, 60, 30));
  EXPECT_EQ(ratio.DeviceToParam(CMYK(20, 40, 60, 30)), BVVector::Of(25, 35, 45));
  EXPECT_LT(Distance(ratio.ParamToDevice(BVVector::Of(25, 35, 45)), CMYK(20, 40, 60, 30)), 1e-9);
  BVInvColorTrafoKeepSeparation wrong(2);
  // The mode is checked when the reference is set, which SetRefTrafo does itself, so the error
  // shows here and not in the constructor.
  EXPECT_ERROR(BVError::ArgErr, wrong.SetRefTrafo(&press, false));
}

TEST(InversionStrategies, KeepSeparationGoesOnWhereBlackIsFull) {
  Press press;
  for (const u32 mode : {0, 1}) {
    BVInvColorTrafoKeepSeparation ratio(mode);
    ratio.SetRefTrafo(&press, false);
    ratio.SetRefVector(CMYK(0, 0, 0, 100));
    // A reference of black alone gives a ratio of 1, so black would be twice the least parameter:
    // 130 for the parameters 70, 65 and 65. It is cut to 100, and the other inks come out as 40,
    // 30 and 30.
    const BVVector wanted = press.Apply(CMYK(40, 30, 30, 100));
    EXPECT_LT(Distance(press.Apply(ratio.Apply(wanted)), wanted), 0.2) << mode;
  }
}

TEST(InversionStrategies, BalanceKeepsTheSum) {
  Press press(3);
  BVInvColorTrafoBalanceColorants balance(false);
  balance.SetRefTrafo(&press, false);
  balance.SetRefVector(BVVector(3, kColorCMY, 50, 50, 50));
  // The wanted mix has the sum of the reference, 150, so it can be reached by shifting ink between
  // the channels.
  const BVVector found = balance.Apply(press.Apply(BVVector(3, kColorCMY, 60, 45, 45)));
  EXPECT_NEAR(found.GetSum(), 150, 1e-6);
  EXPECT_LT(Distance(found, BVVector(3, kColorCMY, 60, 45, 45)), 1);
}

}  // namespace
