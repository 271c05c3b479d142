/*
 * Runs colours through a clipping transform with a plain one as the way back, so the difference
 * found is what clipping took away. The settings belong to the whole process, so the test resets
 * them before and after.
 */
#include "color/space/MarkOOGTrafo.h"

#include "base/core/Error_test.h"
#include "base/settings/GlobalSettings.h"
#include "color/space/ClipTrafo.h"
#include "color/space/ColorTrafo.h"

namespace {

BVPtr<BVTrafo> NewTrafo() {
  return BVNew<BVMarkOOGTrafo>(BVNew<BVClipColorTrafo>(), BVNew<BVTrafo>());
}

TEST(MarkOOG, ColoursThatDoNotFindBack) {
  BVGlobalSettings::Reset();
  const BVVector magenta = ConvertColor(kColorLab, BVVector(3, kColorRGB, 255, 0, 255));
  const BVVector edge(3, kColorLab, 100, 128, 0);
  const BVPtr<BVTrafo> trafo = NewTrafo();
  EXPECT_EQ(trafo->Apply(BVVector(3, kColorLab, 105, 128, 0)), edge);  // 5 is not too much
  // Clipping lightness from 105.1 to 100 makes a difference of 5.1, just over the default limit of
  // 5.
  EXPECT_EQ(trafo->Apply(BVVector(3, kColorLab, 105.1, 128, 0)), magenta);
  EXPECT_EQ(BVGlobalSettings::GetString("OOGMethod"), "dE76");

  BVGlobalSettings::SetDouble("OOGLimit", 1);
  BVGlobalSettings::SetString("OOGMethod", "dC");
  BVGlobalSettings::SetString("OOGColor", "0 255 0");
  const BVPtr<BVTrafo> strict = NewTrafo();
  EXPECT_EQ(trafo->Apply(BVVector(3, kColorLab, 104, 128, 0)), edge);  // as before
  // This method ignores lightness, so losing 20 of it counts as nothing, while the next colour
  // loses 2 in chroma against a limit of 1.
  EXPECT_EQ(strict->Apply(BVVector(3, kColorLab, 120, 128, 0)), edge);
  EXPECT_EQ(strict->Apply(BVVector(3, kColorLab, 100, 130, 0)),
            ConvertColor(kColorLab, BVVector(3, kColorRGB, 0.0, 255, 0)));
  BVGlobalSettings::SetString("OOGColor", "no colour");
  // A colour that cannot be parsed gives the default mark.
  EXPECT_EQ(NewTrafo()->Apply(BVVector(3, kColorLab, 100, 130, 0)), magenta);
  BVGlobalSettings::Reset();

  EXPECT_ERROR(BVError::PtrInvalid, BVMarkOOGTrafo(BVNew<BVTrafo>(), nullptr).Apply(edge));
}

}  // namespace
