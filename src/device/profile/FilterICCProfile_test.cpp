/*
 * Applies the filters to a small artificial press and compares its transforms before and after.
 * NewPress builds the profile from the default conversions between CMYK and Lab, with curves that
 * the grid cancels, so that a mistake with either shows in the colours. Transforms or tables taken
 * before a change serve as the reference, which works because a change replaces tables instead of
 * writing into them.
 */
#include "device/profile/FilterICCProfile.h"

#include <functional>
#include <gtest/gtest.h>

#include "color/cie/ICCIntent.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/profile/LutStages.h"
#include "device/profile/Version4Tables_test.h"
#include "icc/tag/ICCColorTags.h"
#include "icc/trafo/LutWriter.h"
#include "math/trafo/ChannelOrderTrafo.h"

namespace {

BVVector CMYK(double c, double m, double y, double k) {
  return BVVector(4, kColorCMYK, c, m, y, k);
}

BVVector Lab(double l, double a = 0, double b = 0) {
  return BVVector(3, kColorLab, l, a, b);
}

// A press with curves of its own on all sides of both tables.
BVPtr<BVICCProfile> NewPress() {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  profile->GetHeader().deviceClass = FourCC("prtr");
  profile->GetHeader().colorSpace = kColorCMYK;
  profile->GetHeader().pcs = kColorLab;
  const auto newCurves = [](u32 type, double gamma) {
    const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(type);
    for (i32 i = 0; i < curves->GetChannelCount(); ++i) {
      // The inks get different curves, with a gamma of 1.2 the values 1.2, 1.44, 1.68 and 1.92, so
      // that exchanged channels cannot go unnoticed.
      curves->GetCurve(i).SetGamma(type == kColorLab ? gamma : gamma * (1 + 0.2 * i));
    }
    return curves;
  };
  for (const bool forward : {true, false}) {
    const u32 src = forward ? kColorCMYK : kColorLab, dst = forward ? kColorLab : kColorCMYK;
    const BVPtr<BVColorLinearization> inks = newCurves(kColorCMYK, forward ? 1.2 : 0.8);
    const BVPtr<BVColorLinearization> unbend = newCurves(kColorCMYK, 1);
    for (i32 i = 0; i < 4; ++i) unbend->GetCurve(i) = inks->GetCurve(i);
    // The inverse of the ink curves goes into the grid. Curves and grid together give the plain
    // conversion, but only as long as they fit each other.
    unbend->InvertCurves();
    LutStages stages;
    stages.grid.Append(BVNew<BVDefaultColorTrafo>(src, dst));
    if (forward) {
      stages.input.Append(inks);
      stages.grid.Prepend(unbend);
    } else {
      stages.grid.Append(unbend);
      stages.output.Append(inks);
    }
    // Four inputs need fewer points per channel: 9 to the fourth power is 6561, 17 to the third is
    // 4913.
    AddLutTag(*profile, forward ? FourCC("A2B0") : FourCC("B2A0"), src, dst,
              {forward ? 9 : 17, 256, 256}, stages);
  }
  return profile;
}

TEST(FilterICCProfile, ChannelsInAnotherOrder) {
  const BVPtr<BVICCProfile> profile = NewPress();
  BVChannelOrderTrafo order;
  order.SetOrder("3 0 1 2");  // the device has its black first
  // Made before the change, these go on using the old tables and give the expected values.
  const BVPtr<BVTrafo> oldForward = profile->GetForwardTrafo(0);
  const BVPtr<BVTrafo> oldInverse = profile->GetInverseTrafo(0);
  const BVVector lab = Lab(50, 30, -10);
  const BVVector before = oldForward->Apply(CMYK(60, 0, 0, 0));
  ApplyChannelOrder(*profile, order);
  const BVPtr<BVTrafo> forward = profile->GetForwardTrafo(0);
  for (i32 i = 0; i < 4; ++i) {
    BVVector old = CMYK(0, 0, 0, 0), now = old;
    // The same ink in both orders: black, number 3 before, is now number 0, and cyan moves from 0
    // to 1.
    old[i] = now[(i + 1) % 4] = 60;
    EXPECT_LT(MaxDistance(forward->Apply(now), oldForward->Apply(old)), 0.02) << i;
  }
  const BVVector old = oldInverse->Apply(lab), now = profile->GetInverseTrafo(0)->Apply(lab);
  EXPECT_LT(MaxDistance(now, CMYK(old[3], old[0], old[1], old[2])), 0.05);
  // Names go with their inks.
  const BVPtr<BVColorantTableTag> names = BVNew<BVColorantTableTag>(FourCC("clrt"));
  names->SetCount(4);
  for (i32 i = 0; i < 4; ++i) names->SetName(i, BVString().FromInt(i));
  profile->AddTag(names);
  // Moves the tables a second time too, which does not matter, as only the names are looked at
  // from here on.
  ApplyChannelOrder(*profile, order);
  EXPECT_EQ(profile->FindTag(FourCC("clrt"))->GetSummary(), "3, 0, 1, 2");
  // Transforms made before keep the old tables.
  EXPECT_EQ(oldForward->Apply(CMYK(60, 0, 0, 0)), before);
}

TEST(FilterICCProfile, InkLimit) {
  const BVPtr<BVICCProfile> profile = NewPress();
  // Makes sure that the black has far more ink than the limit, else the test below would show
  // nothing.
  EXPECT_GT(profile->GetInverseTrafo(0)->Apply(Lab(0)).GetSum(), 290);
  const BVVector light = profile->GetInverseTrafo(0)->Apply(Lab(75));
  ApplyInkLimit(*profile, FourCC("B2A0"), 220);
  EXPECT_NEAR(profile->GetInverseTrafo(0)->Apply(Lab(0)).GetSum(), 220, 0.5);
  // A light colour must come through the limit unchanged, apart from rounding.
  EXPECT_LT(MaxDistance(profile->GetInverseTrafo(0)->Apply(Lab(75)), light), 0.05);
  ApplyInkLimit(*profile, FourCC("B2A1"), 220);  // there is none
}

// Whatever is done to tables of version 4 has the effect that it has on others.
TEST(FilterICCProfile, TablesOfVersion4) {
  BVChannelOrderTrafo order;
  order.SetOrder("3 0 1 2");
  const auto limitCurves = [](BVICCProfile& profile) {
    BVFilterICCProfile filter;
    filter.SetProfile(&profile, false);
    const BVPtr<BVColorLinearization> less = BVNew<BVColorLinearization>(kColorCMYK);
    // Two samples make a straight line from 0 to 0.8, so 100 % of an ink becomes 80 %.
    for (i32 i = 0; i < 4; ++i) less->GetCurve(i).SetValues(BVVector::Of(0, 0.8));
    filter.SetTrafo(less.Get(), false);
    // One filter behind the curves of the results, then in front of those where colours go in, so
    // that both sides are tried.
    filter.FilterLutTag(FourCC("B2A0"), false);
    filter.FilterLutTag(FourCC("A2B0"), true);
  };
  const std::function<void(BVICCProfile&)> changes[] = {
      [](BVICCProfile&) {},
      [&](BVICCProfile& profile) { ApplyChannelOrder(profile, order); },
      [](BVICCProfile& profile) { ApplyInkLimit(profile, FourCC("B2A0"), 220); },
      limitCurves,
  };
  for (i32 i = 0; i < 4; ++i) {
    const BVPtr<BVICCProfile> old = NewPress(), profile = NewPress();
    const BVVector dark = Lab(10, 10, 5), before = old->GetInverseTrafo(0)->Apply(dark);
    // One of two equal profiles is converted before both get the same change.
    UseVersion4Tables(*profile);
    changes[i](*old);
    changes[i](*profile);
    if (i > 0) {
      // Two profiles that agree prove little if the change had no effect, so the old one must have
      // moved clearly.
      EXPECT_GT(MaxDistance(old->GetInverseTrafo(0)->Apply(dark), before), 1) << i;
    }
    for (const BVVector& lab : {Lab(100), Lab(70, 20, 40), Lab(20, 20, 10), Lab(0)}) {
      const BVVector inks = old->GetInverseTrafo(0)->Apply(lab);
      EXPECT_LT(MaxDistance(profile->GetInverseTrafo(0)->Apply(lab), inks), 0.05)
          << i << " " << lab.ToText().CStr();
      // Both forward tables get the inks of the old profile, so that a difference in the inverse
      // table does not count twice.
      const BVVector color = old->GetForwardTrafo(0)->Apply(inks);
      EXPECT_LT(MaxDistance(profile->GetForwardTrafo(0)->Apply(inks), color), 0.05)
          << i << " " << lab.ToText().CStr();
    }
  }
}

TEST(FilterICCProfile, Curves) {
  const BVPtr<BVICCProfile> profile = NewPress();
  const auto* tag = BVCast<BVICCLutTag>(profile->FindTag(FourCC("B2A0")));
  ASSERT_TRUE(tag);
  BVFilterICCProfile filter;
  // Must return quietly, as no profile has been set yet.
  filter.FilterLutTag(FourCC("B2A0"), true);  // without a profile
  filter.SetProfile(profile.Get(), false);
  const BVPtr<BVColorLinearization> darker = BVNew<BVColorLinearization>(kColorCMYK);
  darker->SetGamma(0.5);
  filter.SetTrafo(darker.Get(), false);
  const BVVector before = profile->GetInverseTrafo(0)->Apply(Lab(60, 20, 30));
  filter.FilterLutTag(FourCC("B2A0"), false);
  const BVVector after = profile->GetInverseTrafo(0)->Apply(Lab(60, 20, 30));
  // Curves behind the grid work channel by channel like the filter, so the new result is the old
  // one passed through it. The tolerance is for sampling the curve.
  EXPECT_LT(MaxDistance(after, darker->Apply(before)), 0.2);

  // Curves of two samples get enough to hold the filter.
  LutStages none;
  AddLutTag(*profile, FourCC("B2A2"), kColorLab, kColorCMYK, {2, 2, 2}, none);
  filter.FilterLutTag(FourCC("B2A2"), false);
  EXPECT_EQ(BVCast<BVICCLutTag>(profile->FindTag(FourCC("B2A2")))->GetShape().outputEntries, 256);
}

TEST(FilterICCProfile, SmoothingTakesOutOnePoint) {
  const BVPtr<BVICCProfile> profile = NewPress();
  auto* tag = BVCast<BVICCLutTag>(profile->FindTag(FourCC("B2A0")));
  // The first channel changes slowest. Number 8 of 0 to 16 is L* 50, and 5 for both others is a
  // place inside the grid, with neighbours on all sides.
  const i32 point = (8 * 17 + 5) * 17 + 5;
  const BVVector sound = ReadLutNode(*tag, point);
  // Writes straight into the profile's table to make a single point that does not fit its
  // neighbours.
  WriteLutNode(*tag, point, BVVector::Of(1, 0, 1, 0));
  // Keeps the old table alive after SmoothLutTag has replaced it.
  const BVPtr<BVICCLutTag> before(tag, false);
  SmoothLutTag(*profile, FourCC("B2A0"));
  const auto* smooth = BVCast<BVICCLutTag>(profile->FindTag(FourCC("B2A0")));
  EXPECT_LT(MaxDistance(ReadLutNode(*smooth, point), sound), 0.1);
  // The stray point is still in the old table, so smoothing worked on separate data.
  EXPECT_EQ(ReadLutNode(*before, point)[0], 1);
  // A signature that does not lead to a table must be passed over without an error.
  SmoothLutTag(*profile, FourCC("desc"));
}

TEST(FilterICCProfile, BlackPointOfATable) {
  const BVPtr<BVICCProfile> profile = NewPress();
  BVICCTag* tag = profile->FindTag(FourCC("B2A0"));
  ApplyBlackPointCorrection(*profile, 1);
  // The relative intent is not corrected, so the very same object is still there.
  EXPECT_EQ(profile->FindTag(FourCC("B2A0")), tag);
  EXPECT_EQ(IntentOfLutTag(FourCC("B2A2")), 2);
  EXPECT_EQ(IntentOfLutTag(FourCC("B2A1")), 1);

  // Tables for saturation that give their black to all colours below a lightness. The white end of
  // that range looks like a black of the device, with less ink than it can have.
  const BVPtr<BVICCTag> forward = profile->FindTag(FourCC("A2B0"))->Clone();
  // The round trip for saturation then has a table of its own for the way back to colours.
  forward->SetSignature(FourCC("A2B2"));
  profile->AddTag(forward);
  const double wanted = profile->CalcDeviceBlack(0).GetSum();
  const auto getInk = [&profile] {
    BVVector black;
    profile->CalcBPCRoundTrip(2, true, &black);
    return black.GetSum();
  };
  // The lightnesses are L* 10 and 20. The strongest correction lifts 10 to 15, but 20 only by the
  // factor 1 + 10000 / 170000 to 21.2, which is not enough.
  for (const auto& [lightness, isPossible] : {std::pair(0.1, true), std::pair(0.2, false)}) {
    const BVPtr<BVColorLinearization> clip = BVNew<BVColorLinearization>(kColorLab);
    // Flat at 0 up to the given lightness, then straight up to 1.
    clip->GetCurve(0).SetComposed(BVVector::Of(0, lightness, 1), BVVector::Of(0, 0, 1), 256);
    LutStages stages;
    stages.grid.Append(clip);
    stages.grid.Append(BVNew<BVDefaultColorTrafo>(kColorLab, kColorCMYK));
    AddLutTag(*profile, FourCC("B2A2"), kColorLab, kColorCMYK, {33, 256, 256}, stages);
    tag = profile->FindTag(FourCC("B2A2"));
    // The table must begin with clearly too little ink, else there would be nothing to correct.
    EXPECT_LT(getInk(), wanted - 10);
    ApplyBlackPointCorrection(*profile, 2);
    EXPECT_EQ(getInk() >= wanted - 0.01, isPossible);
    // After success there is another table; after a hundred vain trials the original object is
    // back in its place.
    EXPECT_EQ(profile->FindTag(FourCC("B2A2")) != tag, isPossible);
  }
}

}  // namespace
