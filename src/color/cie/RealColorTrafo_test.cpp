/*
 * Tests the limits of real colours from both sides, then the pull towards gray and the fitting of
 * primaries. Surfaces made of a single bright band must all count as real, while colours that
 * break one condition at a time must not.
 */
#include "color/cie/RealColorTrafo.h"

#include <algorithm>
#include <gtest/gtest.h>

#include "color/cie/CIETrafo.h"
#include "color/cie/Spectra.h"
#include "color/space/Colors.h"

namespace {

BVVector XYZ(double x, double y, double z) {
  return BVVector(3, kColorXYZ, x, y, z);
}

// Every reflectance between 0 and 1 makes a real colour.
TEST(RealColor, SurfacesAreReal) {
  // Bands of 1, 4, 7 and more samples at each third start make 78 surfaces, from narrow lines to
  // nearly the full range.
  for (i32 first = 0; first < kSpectrumSize; first += 3) {
    for (i32 last = first; last < kSpectrumSize; last += 3) {
      BVVector surface = MakeConstantSpectrum(kColorReflectance, 0.02);
      for (i32 i = first; i <= last; ++i) surface[i] = 0.98;
      EXPECT_TRUE(BVRealColorTrafo::IsRealColor(surface)) << first << " to " << last;
    }
  }
  EXPECT_TRUE(BVRealColorTrafo::IsRealColor(BVColors::GetD50White()));
  EXPECT_TRUE(BVRealColorTrafo::IsRealColor(BVColors::GetXYZBlack()));
  EXPECT_FALSE(BVRealColorTrafo::IsRealColor(XYZ(10, 10, -0.1)));
  // Y exceeds the 100 of the white, so what is missing would be negative.
  EXPECT_FALSE(BVRealColorTrafo::IsRealColor(XYZ(50, 101, 50)));
  EXPECT_FALSE(BVRealColorTrafo::IsRealColor(XYZ(30, 10, 0.1)));  // more purple than any light
}

TEST(RealColor, ImpossibleColoursMoveToTheEdge) {
  BVRealColorTrafo trafo;
  for (const BVVector& lab :
       {BVVector(3, kColorLab, 50, 0, -200), BVVector(3, kColorLab, 90, -160, 0),
        BVVector(3, kColorLab, 5, 90, 40), BVVector(3, kColorLab, 110, 1, 1)}) {
    const BVVector real = trafo.Apply(lab);
    EXPECT_EQ(real.GetType(), kColorLab);
    // The same gray that MakeRealColor aims at; the colour must stay on the line to it.
    const BVVector gray(3, kColorLab, std::clamp(lab.Get(0), 15.0, 70.0), 0, 0);
    const double part = Distance(real, gray) / Distance(lab, gray);
    EXPECT_LT(part, 1);
    // The search ends with an interval of 1/1024, just under 0.001, so a step of that size to
    // either side must cross the edge.
    EXPECT_TRUE(BVRealColorTrafo::IsRealColor(gray + (lab - gray) * (part - 0.001)));
    EXPECT_FALSE(BVRealColorTrafo::IsRealColor(gray + (lab - gray) * (part + 0.001)));
  }
  const BVVector color(3, kColorLCh, 50, 30, 100);
  // A real colour comes back as it is, with no trip through Lab that could round it.
  EXPECT_EQ(trafo.Apply(color), color);
}

TEST(AdjustPrimaries, FitTheWhite) {
  const BVVector white = BVColors::GetD50White();
  BVVector red = XYZ(60, 30, 1), green = XYZ(15, 50, 3), blue = XYZ(10, 4, 60);
  AdjustPrimariesToWhite(red, green, blue, white);
  const BVVector sum = red + green + blue;
  for (i32 i = 0; i < 3; ++i) EXPECT_GE(sum.Get(i), white.Get(i) - 1e-12);
  for (const BVVector* primary : {&red, &green, &blue}) {
    // The largest channel just touches the white, so no primary is brighter than it.
    EXPECT_NEAR(Divide(*primary, white).GetMax(), 1, 1e-12);
  }
}

}  // namespace
