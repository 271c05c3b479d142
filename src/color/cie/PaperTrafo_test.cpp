/*
 * Checks the paper corrections against results that can be worked out by hand. A made-up glowing
 * paper drives the spectral path, and Lab papers the path through XYZ. The later tests feed the
 * black and white points themselves, or colours a known part of the way between them, so that the
 * expected colour follows from the points alone.
 */
#include "color/cie/PaperTrafo.h"

#include "base/core/Error_test.h"
#include "color/cie/CIETrafo.h"
#include "color/cie/Spectra.h"
#include "color/space/Colors.h"

namespace {

BVVector XYZ(double x, double y, double z) {
  return BVVector(3, kColorXYZ, x, y, z);
}

// A paper that glows at 440 nm.
BVVector MakeBrightPaper() {
  BVVector paper = MakeConstantSpectrum(kColorReflectance, 0.85);
  const double blue[] = {0.4, 0.5, 0.6, 0.8, 0.95, 1.05, 1.1, 1.05, 1.0, 0.96, 0.92, 0.88, 0.86};
  for (i32 i = 0; i < 13; ++i) paper[i] = blue[i];
  return paper;
}

TEST(BrightenerCorrection, TakesTheBlueOutOfPaper) {
  const BVVector paper = MakeBrightPaper();
  BVBrightenerCorrectionTrafo trafo;
  trafo.Setup(paper, 1);
  const BVVector corrected = trafo.Apply(paper);
  EXPECT_EQ(corrected.GetType(), kColorReflectance);
  EXPECT_EQ(trafo.GetDstDim(kSpectrumSize), kSpectrumSize);
  const double before = ConvertCIEColor(kColorLab, paper).Get(2);
  const double after = ConvertCIEColor(kColorLab, corrected).Get(2);
  EXPECT_LT(before, -5);
  EXPECT_GT(after, before / 2);
  EXPECT_LT(after, 3);
  // Sample 30 lies at 680 nm, far behind the valley, where the factor is 1.
  EXPECT_EQ(corrected.Get(30), paper.Get(30));
  // The colour alone changes much as its spectrum does.
  const BVVector xyz = trafo.Apply(ConvertCIEColor(kColorXYZ, paper));
  // An XYZ colour is adapted from the white of the paper to that of the corrected paper, without
  // its spectrum, so the two ways agree only roughly.
  EXPECT_LT(MaxDistance(xyz, ConvertCIEColor(kColorXYZ, corrected)), 0.5);

  trafo.Setup(paper, 0);
  EXPECT_LT(MaxDistance(trafo.Apply(paper), paper), 1e-15);
  // A flat paper has no peak, so even at full strength its factors are all 1. The blend in Apply
  // may still round, hence a tolerance.
  trafo.Setup(MakeConstantSpectrum(kColorReflectance, 0.8), 1);
  EXPECT_LT(MaxDistance(trafo.Apply(paper), paper), 1e-15);
}

TEST(BrightenerCorrection, PaperWithoutSpectrum) {
  const struct {
    // Half of a negative b goes, but no more than 5: -30 ends at -25 and not at -15. A positive b
    // stays.
    double b, strength, corrected;
  } cases[] = {{-4, 1, -2}, {-4, 0.5, -3}, {-30, 1, -25}, {3, 1, 3}};
  for (const auto& c : cases) {
    const BVVector paper(3, kColorLab, 95, 1, c.b), corrected(3, kColorLab, 95, 1, c.corrected);
    BVBrightenerCorrectionTrafo trafo;
    trafo.Setup(paper, c.strength);
    const BVVector from = ConvertCIEColor(kColorXYZ, paper);
    const BVVector to = ConvertCIEColor(kColorXYZ, corrected);
    // The colour is the paper itself, so its Z equals that of the source white and the darkness is
    // 0. Only the ratio X / Z is left of the weight.
    const double weight = from.Get(2) > from.Get(0) ? from.Get(0) / from.Get(2) : 1;
    EXPECT_LT(MaxDistance(trafo.Apply(paper), (1 - weight) * from + weight * to), 1e-12);
    // Without factors, even reflectances end in XYZ.
    EXPECT_EQ(trafo.GetDstType(kColorReflectance), kColorXYZ);
  }
}

TEST(PaperTrafo, NeutralColoursFollowThePaper) {
  const BVVector black = XYZ(1, 1, 1), white = XYZ(90, 94, 78), newWhite = XYZ(80, 84, 60);
  for (const u32 method : {0u, 1u}) {
    BVPaperXYZTrafo trafo(method);
    trafo.SetBlackAndWhite(black, white, black, newWhite);
    // All three channels lie at 0.3 between black and white, which gives both methods the full
    // weight.
    const BVVector gray = black + 0.3 * (white - black), newGray = black + 0.3 * (newWhite - black);
    EXPECT_LT(MaxDistance(trafo.Apply(gray), newGray), 1e-12) << method;
    // Only Z rises above the black, to 19 / 77 = 0.247. Method 1 then has weight 0 and leaves the
    // colour alone; method 0 has 0.594 and moves Z from 20 to about 17.4.
    const BVVector blue = XYZ(1, 1, 20), moved = trafo.Apply(blue);
    EXPECT_LT(MaxDistance(moved, blue), method == 1 ? 1e-12 : 3) << method;
  }
  BVPaperXYZTrafo wrong(2);
  // The constructor accepts the 2; the first use reports it.
  EXPECT_ERROR(BVError::ArgErr, wrong.Apply(black));
}

TEST(ScaleCIE, PointsThatAreSetCount) {
  const BVVector color = XYZ(40, 50, 30), black = XYZ(2, 2, 2), white = XYZ(90, 92, 80);
  const BVVector darkBlack = XYZ(1, 1, 0.5), whiter = XYZ(96, 100, 82), none;
  // An untyped colour leaves its point unset. With black points alone the colour is only shifted,
  // with white points alone only multiplied.
  const struct {
    BVVector srcBlack, srcWhite, dstBlack, dstWhite, from, to;
  } cases[] = {
      {none, none, none, none, color, color},
      {black, white, darkBlack, whiter, white, whiter},
      {black, white, darkBlack, whiter, black, darkBlack},
      {black, none, darkBlack, none, color, color - black + darkBlack},
      {none, white, none, whiter, white * 0.5, whiter * 0.5},
  };
  for (const auto& c : cases) {
    BVScaleCIETrafo trafo;
    trafo.SetBlackAndWhite(c.srcBlack, c.srcWhite, c.dstBlack, c.dstWhite);
    EXPECT_LT(MaxDistance(trafo.Apply(c.from), c.to), 1e-12);
  }
}

TEST(ScaleCIE, StaysSpectralWithSpectralPoints) {
  const BVVector paper = MakeBrightPaper(), flat = MakeConstantSpectrum(kColorReflectance, 0.8);
  BVScaleCIETrafo trafo;
  EXPECT_EQ(trafo.Apply(paper), paper);
  trafo.SetSrcWhite(paper);
  trafo.SetDstWhite(flat);
  // Dividing by the paper cancels its glow, so half the paper becomes half the flat spectrum.
  EXPECT_LT(MaxDistance(trafo.Apply(paper * 0.5), flat * 0.5), 1e-15);
  EXPECT_EQ(trafo.GetSrcType(), kColorReflectance);
  EXPECT_EQ(trafo.GetDstType(0), kColorReflectance);
  EXPECT_EQ(trafo.GetDstType(kColorXYZ), kColorXYZ);
  // A single point in XYZ is enough to take the whole calculation out of the spectral form.
  trafo.SetDstWhite(BVColors::GetD50White());
  EXPECT_EQ(trafo.GetDstType(0), kColorXYZ);
  EXPECT_LT(MaxDistance(trafo.Apply(paper), BVColors::GetD50White()), 1e-12);
}

}  // namespace
