/*
 * Checks each pair of transforms in both directions: a colour must reach its known result, and
 * then come home through the inverse.
 */
#include "icc/trafo/PCSTrafos.h"

#include <gtest/gtest.h>

#include "color/space/Colors.h"

namespace {

TEST(PCSTrafos, KnownValuesThereAndBack) {
  const BVVector d50 = BVColors::GetD50White();
  // Only L may change, so a and b have values other than 0 that would show it if they did.
  const auto lab = [](double l) { return BVVector(3, kColorLab, l, 20, -30); };
  const auto xyz = [](double x) { return BVVector(3, kColorXYZ, x, x, x); };
  const struct {
    BVPtr<BVTrafo> there, back;
    BVVector color, result;
  } kCases[] = {
      // The black of version 4 has a Y of 0.34731 %.
      {BVNew<BVICC4ToBlackLabScalingTrafo>(), BVNew<BVBlackToICC4LabScalingTrafo>(), lab(3.1372549),
       lab(0)},
      {BVNew<BVICC4ToBlackLabScalingTrafo>(), BVNew<BVBlackToICC4LabScalingTrafo>(), lab(100),
       lab(100)},
      {BVNew<BVICC4ToBlackXYZScalingTrafo>(), BVNew<BVBlackToICC4XYZScalingTrafo>(), xyz(0.34731),
       xyz(0)},
      {BVNew<BVNormXYZToLinXYZTrafo>(), BVNew<BVLinXYZToNormXYZTrafo>(), xyz(100), xyz(149.9977)},
      {BVNew<BVNormXYZToLinXYZTrafo>(), BVNew<BVLinXYZToNormXYZTrafo>(), xyz(0), xyz(0)},
      {BVNew<BVXYZToNormXYZTrafo>(), BVNew<BVNormXYZToXYZTrafo>(), d50, xyz(100)},
      {BVNew<BVXYZToNormXYZTrafo>(), BVNew<BVNormXYZToXYZTrafo>(), BVVector(3, kColorXYZ), xyz(0)},
  };
  for (const auto& [there, back, color, result] : kCases) {
    // The results are written with few digits, hence 1e-4; the way back is compared with the input
    // itself, so only rounding may remain.
    EXPECT_LT(MaxDistance(there->Apply(color), result), 1e-4);
    EXPECT_LT(MaxDistance(back->Apply(there->Apply(color)), color), 1e-9);
  }
}

}  // namespace
