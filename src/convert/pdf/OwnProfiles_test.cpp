#include "convert/pdf/OwnProfiles.h"

#include <cmath>
#include <gtest/gtest.h>

#include "color/cie/ICCIntent.h"
#include "color/space/ColorTrafo.h"
#include "math/trafo/Trafo.h"
#include "pdf/document/CalProfiles.h"
#include "pdf/object/Doc_test.h"
#include "pdf/object/Limits.h"

namespace {

BVPtr<BVICCProfile> MakeProfile(PDFDoc& document, double gamma) {
  const BVString text = BVString::Format(
      "[/CalRGB<</WhitePoint[.95 1 1.09]/Gamma[%.4f 2 2]"
      "/Matrix[.41 .21 .02 .36 .72 .12 .18 .07 .95]>>]",
      gamma);
  return NewCalRGBProfile(document.ParseString(text.CStr()));
}

// A few kilobytes may hold thousands of them, and the link of each takes long.
TEST(PDFOwnProfiles, ThousandsLeadToTheNearestOfTheFirst) {
  PDFDoc document;
  PDFOwnProfiles profiles(document);
  const BVVector color(3, kColorRGB, 200, 120, 40);
  i32 shared = 0;
  for (i32 i = 0; i < kPDFFreeOwnProfiles + 20; ++i) {
    const BVPtr<BVICCProfile> own = MakeProfile(document, 1.5 + 0.0037 * (i * 37 % 270));
    for (i32 use = 0; use < 2; ++use) {
      BVPtr<BVICCProfile> profile = own;
      const BVPtr<BVTrafo> way = profiles.FindWay(profile);
      EXPECT_EQ(static_cast<bool>(way), i >= kPDFFreeOwnProfiles) << i;
      if (!way) continue;
      ++shared;
      EXPECT_NE(profile.Get(), own.Get());
      const auto look = [](const BVICCProfile& by, const BVVector& rgb) {
        return ConvertColor(kColorLab, by.GetForwardTrafo(kIntentRelative)->Apply(rgb));
      };
      EXPECT_LT(MaxDistance(look(*profile, way->Apply(color)), look(*own, color)), 0.3);
    }
  }
  EXPECT_EQ(shared, 40);
}

TEST(PDFOwnProfiles, GrayKeepsItsTonesOnTheWay) {
  PDFDoc document;
  PDFOwnProfiles profiles(document);
  const auto find = [&](double gamma, BVPtr<BVICCProfile>& profile) {
    return profiles.FindGrayWay(
        document.ParseString(BVString::Format("[/CalGray<</Gamma %.3f>>]", gamma).CStr()), profile);
  };
  BVPtr<BVICCProfile> profile;
  for (i32 i = 0; i < kPDFFreeOwnProfiles; ++i) EXPECT_FALSE(find(1.5 + 0.005 * i, profile));
  EXPECT_FALSE(find(1.5, profile));  // once more
  for (const double gamma : {1.2, 1.802, 2.5}) {
    const BVPtr<BVTrafo> way = find(gamma, profile);
    ASSERT_TRUE(way);
    const BVVector gray = way->Apply(BVVector(1, kColorGray, 40));
    const BVVector xyz =
        ConvertColor(kColorXYZ, profile->GetForwardTrafo(kIntentRelative)->Apply(gray));
    EXPECT_NEAR(xyz[1], 100 * std::pow(0.6, gamma), 0.5) << gamma;
  }
}

}  // namespace
