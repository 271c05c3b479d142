#include "pdf/document/CalProfiles.h"

#include <cmath>

#include "base/core/Error_test.h"
#include "color/space/ColorTrafo.h"
#include "math/trafo/Trafo.h"
#include "pdf/object/Doc.h"

namespace {

TEST(CalProfiles, RGBByPrimariesAndGamma) {
  PDFDoc doc;
  const BVPtr<BVICCProfile> profile = NewCalRGBProfile(
      doc.ParseString("[/CalRGB<</Gamma[2.2 2.2 2.2]/Matrix[0.4124 0.2126 0.0193 0.3576 0.7152 "
                      "0.1192 0.1805 0.0722 0.9505]>>]"));
  // Those of sRGB, as every profile of that space has them.
  BVVector red, green, blue;
  profile->GetPrimaryXYZ(red, green, blue);
  EXPECT_LT(Distance(red, BVVector::Of(43.6, 22.25, 1.39)), 0.05);
  EXPECT_LT(Distance(blue, BVVector::Of(14.31, 6.06, 71.41)), 0.05);
  const BVVector white = profile->GetForwardTrafo(1)->Apply(BVVector(3, kColorRGB, 255, 255, 255));
  EXPECT_LT(Distance(ConvertColor(kColorLab, white), BVVector(3, 0, 100)), 0.1);
  // A gray of the space has the luminance that the gamma gives it.
  const BVVector gray =
      profile->GetForwardTrafo(1)->Apply(BVVector(3, kColorRGB, 127.5, 127.5, 127.5));
  EXPECT_NEAR(ConvertColor(kColorXYZ, gray)[1], 100 * std::pow(0.5, 2.2), 0.05);
  EXPECT_EQ(profile->GetHeader().date[0], 2010);
  EXPECT_EQ(profile->GetHeader().date[4], 47);
}

TEST(CalProfiles, NamesFollowFromTheNumbers) {
  PDFDoc doc;
  const auto rgb = [&](const char* text) {
    return NewCalRGBProfile(doc.ParseString(text))->GetName();
  };
  const BVString plain = rgb("[/CalRGB<</WhitePoint[0.9505 1 1.089]>>]");
  EXPECT_EQ(plain.GetLength(), 15);
  EXPECT_EQ(plain, rgb("[/CalRGB<</WhitePoint[0.9642 1 0.8249]>>]"));
  EXPECT_FALSE(plain == rgb("[/CalRGB<</Gamma[1 1 1.1]>>]"));
  EXPECT_FALSE(plain == rgb("[/CalRGB<</Matrix[0 0 0 0 0 0 0 0 0]>>]"));
  EXPECT_ERROR(BVError::PDFError, rgb("[/CalRGB<</Gamma[1 1]>>]"));
  EXPECT_ERROR(BVError::PDFError, rgb("[/CalRGB<</Matrix[1 0 0 0 1 0 0 0/A]>>]"));
}

// Else a document would get the colours of the one before it: sums of hashes know no order.
TEST(CalProfiles, SpacesWithExchangedPrimariesAreToldApart) {
  PDFDoc doc;
  const auto getSource = [&](const char* matrix) {
    const BVString space = BVString("[/CalRGB<</Matrix[") + matrix + "]>>]";
    return NewCalRGBProfile(doc.ParseString(space))->GetSourceName();
  };
  EXPECT_EQ(getSource("1 2 3 4 5 6 7 8 9"), getSource("1 2 3 4 5 6 7 8 9"));
  EXPECT_FALSE(getSource("1 2 3 4 5 6 7 8 9") == getSource("7 8 9 4 5 6 1 2 3"));
}

TEST(CalProfiles, GrayIsNeutral) {
  PDFDoc doc;
  const BVPtr<BVICCProfile> profile =
      NewCalGrayProfile(doc.ParseString("[/CalGray<</Gamma 1.8>>]"));
  EXPECT_EQ(profile->GetColorSpace(), kColorGray);
  EXPECT_EQ(profile->GetName().Find("CalGray-"), 0);
  const BVVector gray =
      ConvertColor(kColorLab, profile->GetForwardTrafo(1)->Apply(BVVector(1, kColorGray, 50.0)));
  const BVVector expected =
      ConvertColor(kColorLab, std::pow(0.5, 1.8) * BVVector(3, kColorXYZ, 96.42, 100, 82.49));
  EXPECT_LT(Distance(gray, expected), 0.1);
}

}  // namespace
