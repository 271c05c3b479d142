#include "convert/pdf/OwnProfiles.h"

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

}  // namespace
