// What works on the tables of a whole profile.
#include "base/core/Error_test.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "icc/profile/ICCProfile.h"
#include "link/ExceptionFlags.h"
#include "link/FilterLabGrayToPureBlack.h"
#include "link/OptimizeDCSIntegrityTrafo.h"
#include "link/Profiles_test.h"

namespace {

TEST(OptimizeDCSIntegrity, ColorsSurviveTheProfile) {
  BVOptimizeDCSIntegrityTrafo trafo;
  EXPECT_EQ(trafo.GetSrcType(), 0u);
  EXPECT_ERROR(BVError::PtrInvalid, trafo.Apply(BVVector(4, kColorCMYK, 0, 0, 0, 0)));
  if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
  trafo.SetProfileFile(kPressFile);
  EXPECT_EQ(trafo.GetSrcType(), kColorCMYK);
  EXPECT_EQ(trafo.GetDstType(0), kColorCMYK);

  BVICCProfile profile;
  profile.ReadFile(kPressFile);
  const auto forward = profile.GetForwardTrafo(kIntentRelative);
  const auto inverse = profile.GetInverseTrafo(kIntentRelative);
  const BVMatrix device = MakeRandomPatches(kColorCMYK, 100, 0, 3);
  const BVMatrix wanted = forward->ApplyMatrix(device);
  const auto getMeanError = [&](const BVMatrix& result) {
    return BVColorDifference(kDeltaE76).CalcDeltas(wanted, forward->ApplyMatrix(result)).GetMean();
  };
  // The profile's own way there and back is no match for it.
  const double plain = getMeanError(inverse->ApplyMatrix(wanted));
  EXPECT_LT(getMeanError(trafo.ApplyMatrix(device)), 0.8 * plain) << plain;
}

TEST(FilterLabGrayToPureBlack, NeutralColorsBecomeBlackInk) {
  using namespace BVExceptionFlags;
  if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
  const auto filter = [](u32 flags) {
    BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
    profile->ReadFile(kPressFile);
    BVFilterLabGrayToPureBlack filter;
    filter.SetProfile(profile.Get(), false);
    filter.Apply(flags);
    return profile->GetInverseTrafo(kIntentRelative);
  };
  // Where the table has its points.
  const BVVector black(3, kColorLab, 0, -0.5, -0.5), gray(3, kColorLab, 50, -0.5, -0.5),
      red(3, kColorLab, 50, 60, 40), pure(4, kColorCMYK, 0, 0, 0, 100);
  const auto plain = filter(0), onlyBlack = filter(PureBlack), all = filter(LinearizeGray);
  EXPECT_GT(plain->Apply(black).GetMax(0, 2), 10);
  EXPECT_LT(MaxDistance(onlyBlack->Apply(black), pure), 0.01);
  EXPECT_LT(MaxDistance(onlyBlack->Apply(gray), plain->Apply(gray)), 0.01);

  const BVVector linear = all->Apply(gray);
  EXPECT_LT(linear.GetMax(0, 2), 0.01) << linear.ToText().CStr();
  EXPECT_GT(linear[3], 30);
  EXPECT_LT(MaxDistance(all->Apply(red), plain->Apply(red)), 0.01);
  EXPECT_ERROR(BVError::PtrInvalid, BVFilterLabGrayToPureBlack().SetProfile(nullptr, false));
}

}  // namespace
