#include "color/space/ColorTrafo.h"

#include <thread>
#include <vector>

#include "base/core/Error_test.h"
#include "base/settings/DataBase.h"
#include "color/space/Colors.h"

namespace {

// The number of values sets the dimension, whatever the type says.
BVVector Color(u32 type, const std::vector<double>& values) {
  return BVVector(static_cast<i32>(values.size()), type, values.data());
}

TEST(ColorTrafo, DeviceColours) {
  const u32 sixInks = FourCC("6CLR");
  const struct {
    BVVector from, to;
  } cases[] = {
      {Color(kColorRGB, {255, 255, 255}), BVColors::GetD50White()},
      {Color(kColorRGB, {0, 0, 0}), BVColors::GetXYZBlack()},
      {Color(kColorRGB, {127.5, 127.5, 127.5}), Color(kColorXYZ, {24.105, 25, 20.6225})},
      {Color(kColorRGB, {255, 0, 0}), Color(kColorCMY, {0, 100, 100})},
      {Color(kColorCMY, {100, 100, 100}), Color(kColorGray, {100})},
      {Color(kColorCMY, {20, 40, 80}), Color(kColorGray, {37.5})},
      {Color(kColorGray, {30}), Color(kColorRGB, {178.5, 178.5, 178.5})},
      {Color(kColorCMY, {45, 90, 90}),
       Color(kColorCMYK, {0, 81.81818181818181, 81.81818181818181, 50})},
      {Color(kColorCMYK, {70, 70, 70, 50}), Color(kColorCMY, {80, 80, 80})},
      {Color(kColorCMYK, {10, 20, 30, 40}), Color(kColor1CLR, {10})},
      {Color(kColorCMYK, {10, 20, 30, 40}), Color(sixInks, {10, 20, 30, 40, 0, 0})},
      {Color(kColorCMY, {10, 20, 30}), Color(kColor2CLR, {10, 20})},
      {Color(sixInks, {100, 0, 0, 0, 0, 100}), Color(kColorCMYK, {100, 0, 100, 0})},
      {Color(sixInks, {100, 0, 0, 0, 0, 100}), Color(kColorCMY, {100, 0, 100})},
      {Color(sixInks, {50, 0, 0, 50, 0, 0}), Color(kColorCMY, {75, 50, 50})},
      {Color(kColor1CLR, {30}), Color(kColorRGB, {178.5, 178.5, 178.5})},
      {Color(kColorCMYKDensity, {1, 2.5, 0.2, 1.5}), Color(kColorCMY, {50, 100, 10})},
      {Color(kColorLab, {50, 0, 0}), Color(FourCC("nm03"), {0.5, 0.5, 0.5})},
      {Color(FourCC("nm03"), {0.5, 0.5, 0.5}), Color(kColorLab, {50, 0, 0})},
      {Color(kColorHLS, {210, 50, 100}), Color(kColorRGB, {0, 127.5, 255})},
      {Color(kColorHSV, {30, 100, 100}), Color(kColorRGB, {255, 127.5, 0})},
  };
  // Type and dimension are checked first, because a distance means nothing between colours of
  // different length.
  for (const auto& c : cases) {
    const BVVector result = ConvertColor(c.to.GetType(), c.from);
    EXPECT_EQ(result.GetType(), c.to.GetType());
    ASSERT_EQ(result.GetDim(), c.to.GetDim()) << BVColors::ColorToString(c.from, nullptr, 1).CStr();
    EXPECT_LT(MaxDistance(result, c.to), 1e-9)
        << BVColors::ColorToString(c.from, nullptr, 1).CStr() << " to "
        << BVColors::ColorToString(result, nullptr, 1).CStr();
  }
}

TEST(ColorTrafo, ColoursFindBack) {
  // Each type leads back over another road: CMYK tests the exchange of black, HLS and HSV the hue,
  // and the colorimetric types the matrix and its inverse.
  for (u32 type : {kColorCMY, kColorCMYK, kColorHLS, kColorHSV, kColorXYZ, kColorLab, kColorLuv}) {
    for (i32 i = 0; i < 125; ++i) {
      const BVVector rgb =
          Color(kColorRGB, {i % 5 * 60.0 + 5, i / 5 % 5 * 60.0 + 5, i / 25 * 60.0 + 5});
      const BVVector back = ConvertColor(kColorRGB, ConvertColor(type, rgb));
      ASSERT_LT(MaxDistance(back, rgb), 1e-9) << BVColors::GetTypeName(type).CStr() << i;
    }
  }
}

TEST(ColorTrafo, TypesOfTheObjectStandIn) {
  BVDefaultColorTrafo trafo(kColorRGB, kColorCMY);
  const BVVector untyped = Color(kColorNone, {255, 0, 0});
  EXPECT_TRUE(trafo.Apply(untyped) == Color(kColorCMY, {0, 100, 100}));
  EXPECT_EQ(trafo.GetSrcDim(), 3);
  // Without a destination the source type is the target, so the values stay and merely get its
  // label.
  trafo.SetDstType(kColorNone);
  EXPECT_EQ(trafo.Apply(untyped).GetType(), kColorRGB);
  // The shared object has no source type to lend, so the missing type is an error here.
  EXPECT_ERROR(BVError::WrongDataType, ConvertColor(kColorLab, untyped));
  // No step reaches a target without a class; Convert gives up after its limit of steps.
  EXPECT_ERROR(BVError::WrongDataType, ConvertColor(FourCC("what"), Color(kColorRGB, {1, 2, 3})));
  EXPECT_TRUE(ConvertColor(kColorNone, untyped) == untyped);
}

TEST(ColorTrafo, KnownInksReplaceTheUsualOnes) {
  BVDefaultColorTrafo trafo;
  // Index 1 comes first, so that entry 0 exists but is empty and must still count as not told.
  trafo.SetInkColor(1, Color(kColorCMYK, {0, 60, 100, 20}));
  trafo.SetInkColor(0, BVVector());  // tells nothing
  const BVVector inks = Color(kColor2CLR, {0, 50});
  const BVVector cmyk = trafo.Convert(kColorCMYK, inks);
  // Half of the look in each channel: 60, 100 and 20 become 30, 50 and 10.
  EXPECT_LT(MaxDistance(cmyk, Color(kColorCMYK, {0, 30, 50, 10})), 1e-9);
  const BVVector cmy = trafo.Convert(kColorCMY, inks);
  // The black of 20 first turns the look into 20, 68, 100; half of that is expected.
  EXPECT_LT(MaxDistance(cmy, Color(kColorCMY, {10, 34, 50})), 1e-9);
}

TEST(ColorTrafo, SettingsKeepEveryType) {
  // Covers names from the list, counted types, a class and no type at all. "mc0G" is not among the
  // names that are searched and must come back by its code.
  for (u32 type : {kColorNone, kColorRGB, kColorLChuv, kColorReflectance, kColorXYZNorm, kColorYuv,
                   kColorCMYKDensity, FourCC("6CLR"), FourCC("mc0G"), FourCC("nm03"), kClassCIE}) {
    BVDataBase settings;
    BVColorTrafo(type, kColorLab).SaveSettings(settings);
    // Starts from gray, which is not in the list, so a type that is not loaded shows up.
    BVColorTrafo loaded(kColorGray, kColorGray);
    loaded.LoadSettings(settings);
    EXPECT_EQ(loaded.GetSrcType(), type) << BVColors::GetTypeName(type).CStr();
    EXPECT_EQ(loaded.GetDstType(0), kColorLab);
  }
}

TEST(ColorTrafo, KnowsWhetherItOnlyScales) {
  constexpr u32 kParam = BVTrafo::kChannelwise;
  EXPECT_EQ(BVDefaultColorTrafo(kColorRGB, kColorRGB).GetParam(kParam), 1u);
  EXPECT_EQ(BVDefaultColorTrafo(kColorRGB, kColorCMYK).GetParam(kParam), 0u);
  // Two missing types are equal too, but they do not count as channelwise.
  EXPECT_EQ(BVDefaultColorTrafo().GetParam(kParam), 0u);
  // The base class has another rule: a scaled type on one side is enough.
  EXPECT_EQ(BVColorTrafo(FourCC("nm03"), kColorLab).GetParam(kParam), 1u);
}

// Everything that is made on first use is made here by several threads at once.
TEST(ColorTrafo, ThreadsShareTheConversions) {
  const BVVector start = Color(kColorRGB, {200, 100, 50});
  BVVector results[8];
  std::vector<std::thread> threads;
  // Each thread writes only its own element of the array, so the results need no lock.
  for (BVVector& result : results) {
    threads.emplace_back([&result, &start] {
      result = start;
      for (u32 type : {kColorReflectance, kColorLcs, kColorJab, kColorCMYK, kColorKelvin}) {
        result = Concat(result, ConvertColor(type, start));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // Compared without tolerance, since every thread has to go through the same calculation.
  for (const BVVector& result : results) EXPECT_TRUE(result == results[0]);
}

}  // namespace
