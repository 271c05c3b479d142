/*
 * Checks the subdivision against the surfaces themselves. Patches are evaluated by independent
 * formulas, and their halves and transposed forms must give the same points and colours at
 * matching parameters. For lattices the new colours are compared one by one, and for triangles the
 * number of vertices and the total area.
 */
#include "pdf/shading/MeshSubdivision.h"

#include <cmath>
#include <gtest/gtest.h>

#include "base/core/Random.h"

namespace {

struct Point {
  double x, y;
};

// Where the parameters lead, by the formulas of the PDF standard. Its points p_ij, the first index
// along u, stand at these places.
constexpr i32 kPlaces[4][4] = {{0, 1, 2, 3}, {11, 12, 13, 4}, {10, 15, 14, 5}, {9, 8, 7, 6}};

// At the ends this relies on std::pow(0, 0) being 1, so that exactly one of the four weights is 1
// there and the rest are 0.
double Bernstein(i32 i, double t) {
  constexpr i32 kBinomials[] = {1, 3, 3, 1};
  return kBinomials[i] * std::pow(t, i) * std::pow(1 - t, 3 - i);
}

double EvalTensor(const double* p, double u, double v) {
  double sum = 0;
  for (i32 i = 0; i < 4; ++i) {
    for (i32 j = 0; j < 4; ++j) sum += p[kPlaces[i][j]] * Bernstein(i, u) * Bernstein(j, v);
  }
  return sum;
}

// The surface between C1 and C2 plus the one between D1 and D2, less the bilinear surface of the
// four corners, which both contain.
double EvalCoons(const double* p, double u, double v) {
  double c1 = 0, c2 = 0, d1 = 0, d2 = 0;
  for (i32 i = 0; i < 4; ++i) {
    c1 += p[kPlaces[i][0]] * Bernstein(i, u);
    c2 += p[kPlaces[i][3]] * Bernstein(i, u);
    d1 += p[kPlaces[0][i]] * Bernstein(i, v);
    d2 += p[kPlaces[3][i]] * Bernstein(i, v);
  }
  return (1 - v) * c1 + v * c2 + (1 - u) * d1 + u * d2 -
         ((1 - v) * ((1 - u) * p[0] + u * p[9]) + v * ((1 - u) * p[3] + u * p[6]));
}

// Bilinear between the corners: colour 0 at u = v = 0, 1 at v = 1, 2 where both are 1, and 3 at u
// = 1.
double EvalColor(const PDFMeshPatch& patch, double u, double v) {
  const BVVector* const c = patch.color;
  return (1 - u) * ((1 - v) * c[0][0] + v * c[1][0]) + u * ((1 - v) * c[3][0] + v * c[2][0]);
}

TEST(PDFMeshSubdivision, HalvesOfPatchesLieOnThePatch) {
  BVRandom random;
  // A fixed seed gives the same patches in each run.
  random.Seed(7);
  for (const i32 points : {12, 16}) {
    PDFMeshPatch patch;
    patch.pointCount = points;
    patch.colorCount = 4;
    for (i32 i = 0; i < points; ++i) {
      patch.x[i] = random.NextFraction();
      patch.y[i] = random.NextFraction();
    }
    for (BVVector& color : patch.color) color = BVVector::Of(random.NextFraction());
    const auto eval = points == 16 ? EvalTensor : EvalCoons;
    const PDFPatchHalves halves = points == 16 ? SplitTensorPatch(patch) : SplitCoonsPatch(patch);
    PDFMeshPatch turned = patch;
    TransposePatch(turned);
    // Steps of 0.25 are exact in binary, so both loops really reach 1 and the edges are tested
    // too.
    for (double u = 0; u <= 1; u += 0.25) {
      for (double v = 0; v <= 1; v += 0.25) {
        // The cut halves v only: v of the first half is v / 2 of the patch, and v of the second is
        // 0.5 + v / 2. For the transposed patch u and v change places.
        EXPECT_NEAR(eval(patch.x, u, v / 2), eval(halves.first.x, u, v), 1e-12);
        EXPECT_NEAR(eval(patch.y, u, 0.5 + v / 2), eval(halves.second.y, u, v), 1e-12);
        EXPECT_NEAR(EvalColor(patch, u, v / 2), EvalColor(halves.first, u, v), 1e-12);
        EXPECT_NEAR(EvalColor(patch, u, 0.5 + v / 2), EvalColor(halves.second, u, v), 1e-12);
        EXPECT_NEAR(eval(patch.x, u, v), eval(turned.x, v, u), 1e-12);
        EXPECT_NEAR(EvalColor(patch, u, v), EvalColor(turned, v, u), 1e-12);
      }
    }
  }
}

PDFMeshVertex MakeVertex(u8 flag, double x, double y, double color) {
  return {flag, x, y, BVVector::Of(color)};
}

TEST(PDFMeshSubdivision, LatticeCellsKeepTheirDiagonal) {
  BVArray<PDFMeshVertex> vertices = {MakeVertex(0, 0, 0, 0), MakeVertex(0, 1, 0, 2),
                                     MakeVertex(0, 0, 1, 4), MakeVertex(0, 1, 1, 100)};
  i32 perRow = 2;
  SubdivideLatticeMesh(vertices, perRow);
  ASSERT_EQ(9, vertices.GetCount());
  EXPECT_EQ(3, perRow);
  // The middle is 3, the mean of 2 and 4 on the diagonal. The mean of all four corners would be
  // 26.5, so the other diagonal or an average shows up here.
  const double colors[] = {0, 1, 2, 2, 3, 51, 4, 52, 100};
  for (i32 i = 0; i < 9; ++i) {
    EXPECT_EQ(0.5 * (i % 3), vertices[i].x);
    EXPECT_EQ(0.5 * (i / 3), vertices[i].y);
    EXPECT_EQ(colors[i], vertices[i].color[0]);
  }
}

double GetArea(const BVArray<PDFMeshVertex>& vertices) {
  double area = 0;
  for (i32 i = 0; i + 7 < vertices.GetCount(); i += 8) {  // groups as the subdivision writes them
    constexpr i32 kTriangles[4][3] = {{0, 1, 2}, {3, 4, 5}, {4, 5, 6}, {5, 6, 7}};
    for (const auto& t : kTriangles) {
      const PDFMeshVertex &a = vertices[i + t[0]], &b = vertices[i + t[1]], &c = vertices[i + t[2]];
      // Absolute values, so that triangles of opposite turn cannot cancel each other.
      area += std::fabs((b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y)) / 2;
    }
  }
  return area;
}

TEST(PDFMeshSubdivision, TrianglesCoverTheSameArea) {
  // A square of two triangles, and one alone.
  BVArray<PDFMeshVertex> vertices = {MakeVertex(0, 0, 0, 0), MakeVertex(0, 1, 0, 0),
                                     MakeVertex(0, 0, 1, 0), MakeVertex(1, 1, 1, 0),
                                     MakeVertex(0, 2, 0, 0), MakeVertex(0, 3, 0, 0),
                                     MakeVertex(0, 2, 1, 0), MakeVertex(0, 9, 9, 9)};
  // Flag 1 makes the fourth vertex complete the square. The last vertex starts a triangle that
  // never gets its other corners, and is dropped.
  SubdivideTriangleMesh(vertices);
  ASSERT_EQ(3 * 8, vertices.GetCount());
  EXPECT_DOUBLE_EQ(1.5, GetArea(vertices));
  SubdivideTriangleMesh(vertices);
  // Twelve triangles come from three only if the flags written by the first round read back as
  // four triangles for each eight vertices.
  ASSERT_EQ(12 * 8, vertices.GetCount());
  EXPECT_DOUBLE_EQ(1.5, GetArea(vertices));
}

}  // namespace
