/*
 * Wraps a list from RGB to CMYK and checks its scaled ends, then takes a Lab colour to 0..1 and
 * back.
 */
#include "color/space/NormTrafo.h"

#include <vector>

#include "base/core/Error_test.h"
#include "color/space/ColorTrafo.h"
#include "math/trafo/TrafoList.h"

namespace {

BVVector Color(u32 type, const std::vector<double>& values) {
  return BVVector(static_cast<i32>(values.size()), type, values.data());
}

TEST(NormTrafo, WrapsListsBetweenColourTypes) {
  BVTrafoList list({BVNew<BVDefaultColorTrafo>(kColorRGB, kColorCMYK)});
  WrapInNormTrafos(&list);
  ASSERT_EQ(list.GetCount(), 3);
  EXPECT_EQ(list.GetSrcType(), FourCC("nm03"));
  EXPECT_EQ(list.GetDstType(0), FourCC("nm04"));
  const BVVector red = list.Apply(Color(FourCC("nm03"), {1, 0, 0}));
  // Red needs full magenta and yellow, which read 1 here instead of 100.
  EXPECT_LT(MaxDistance(red, Color(FourCC("nm04"), {0, 1, 1, 0})), 1e-9);
  WrapInNormTrafos(&list);  // has scaled ends now
  EXPECT_EQ(list.GetCount(), 3);

  const BVVector lab = Color(kColorLab, {50, -128, 128});
  const BVVector norm = BVColor2NormTrafo(kColorLab).Apply(lab);
  // Lightness 50 of 100 gives 0.5, and the ends of the second channel's and third channel's range,
  // -128 and 128, give 0 and 1.
  EXPECT_TRUE(norm == Color(FourCC("nm03"), {0.5, 0, 1}));
  EXPECT_TRUE(BVNorm2ColorTrafo(kColorLab).Apply(norm) == lab);
  EXPECT_EQ(BVColor2NormTrafo(kColorLab).GetParam(BVTrafo::kChannelwise), 1u);
  // Four channels are one more than Lab has offsets for.
  EXPECT_ERROR(BVError::IndexError, BVColor2NormTrafo(kColorLab).Apply(BVVector(4)));
}

}  // namespace
