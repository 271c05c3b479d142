/*
 * Measures how far a mesh's colours, mixed along its edges, stray in Lab from what a transform
 * makes of the mixtures, and cuts meshes finer. The deviation functions only read, and the
 * subdivision functions replace the array they are given. Triangles and lattices get new vertices
 * halfway along their edges. Patches are cut by splitting their Bézier curves, in one direction
 * only; the other direction is reached by transposing, cutting and transposing back. Differences
 * stay squared until the end, or are compared with a squared limit.
 */
#include "pdf/shading/MeshSubdivision.h"

#include <algorithm>
#include <cmath>

#include "color/space/ColorTrafo.h"
#include "color/space/ColorTypes.h"
#include "math/trafo/Trafo.h"

namespace {

// Vertices.

PDFMeshVertex GetMiddle(const PDFMeshVertex& a, const PDFMeshVertex& b) {
  return {0, (a.x + b.x) / 2, (a.y + b.y) / 2, (a.color + b.color) / 2};
}

// The result is the squared distance between the transformed middle and the mean of the two
// transformed ends, both in Lab. Callers take the root themselves, once they have the largest.
double GetEdgeDeviation(const PDFMeshVertex& a, const PDFMeshVertex& b, BVTrafo* trafo) {
  const auto toLab = [trafo](const BVVector& color) {
    return ConvertColor(kColorLab, trafo->Apply(color));
  };
  return SquaredDistance(toLab((a.color + b.color) / 2), (toLab(a.color) + toLab(b.color)) / 2);
}

// Calls the function with the places of the corners of each triangle.
template <class Function>
void ForEachTriangle(const BVArray<PDFMeshVertex>& vertices, Function function) {
  // Flag 1 goes on from the side b, c and flag 2 from the side a, c. With a fourth vertex of flag
  // 1 the triangles are 0 1 2 and 1 2 3, with flag 2 they are 0 1 2 and 0 2 3. The flags of the
  // first three vertices are not read.
  const i32 count = vertices.GetCount();
  i32 a = 0, b = 1, c = 2;
  for (i32 next = 3; c < count; ++next) {
    function(a, b, c);
    if (next >= count) return;
    const u8 flag = vertices.GetAt(next).flag;
    if (flag == 0) {
      // A new triangle takes three vertices at once, so the loop goes on behind the last of them.
      // If they reach past the end, the loop's condition drops the incomplete triangle.
      a = next, b = next + 1, c = next + 2;
      next = c;
    } else if (flag < 3) {
      // The order matters: b must be saved in a before c moves into b, and c before it takes the
      // new vertex.
      if (flag == 1) a = b;
      b = c;
      c = next;
    }
  }
}

// Patches: the places of the points along each curve, as the picture in Mesh.h shows them. C runs
// along the first direction, D and the inner rows along the second one.
constexpr i32 kC1[] = {0, 11, 10, 9}, kC2[] = {3, 4, 5, 6}, kD1[] = {0, 1, 2, 3},
              kD2[] = {9, 8, 7, 6}, kE[] = {11, 12, 13, 4}, kF[] = {10, 15, 14, 5};

struct Point {
  double x, y;

  friend Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y}; }
  friend Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y}; }
  friend Point operator*(double factor, Point p) { return {factor * p.x, factor * p.y}; }
};

Point Middle(Point a, Point b) {
  return 0.5 * (a + b);
}

// A cubic Bézier curve by its control points.
struct Curve {
  Point p[4];
};

Curve GetCurve(const PDFMeshPatch& patch, const i32 (&places)[4]) {
  Curve curve;
  for (i32 i = 0; i < 4; ++i) curve.p[i] = {patch.x[places[i]], patch.y[places[i]]};
  return curve;
}

void SetCurve(PDFMeshPatch& patch, const i32 (&places)[4], const Curve& curve) {
  for (i32 i = 0; i < 4; ++i) {
    patch.x[places[i]] = curve.p[i].x;
    patch.y[places[i]] = curve.p[i].y;
  }
}

struct CurveHalves {
  Curve first, second;
  Point middle;
};

// De Casteljau's construction at the parameter 1/2. For control values 0, 0, 1, 1 the halves are
// 0, 0, 0.25, 0.5 and 0.5, 0.75, 1, 1; both share the middle exactly, so no gap opens between
// them.
CurveHalves Split(const Curve& curve) {
  const Point* const p = curve.p;
  const Point p01 = Middle(p[0], p[1]), p12 = Middle(p[1], p[2]), p23 = Middle(p[2], p[3]);
  const Point p012 = Middle(p01, p12), p123 = Middle(p12, p23), middle = Middle(p012, p123);
  return {{{p[0], p01, p012, middle}}, {{middle, p123, p23, p[3]}}, middle};
}

// Everything but the curve along which the halves meet.
PDFPatchHalves SplitSides(const PDFMeshPatch& patch) {
  const CurveHalves d1 = Split(GetCurve(patch, kD1)), d2 = Split(GetCurve(patch, kD2));
  // Both halves start as copies, so the first keeps C1, the second keeps C2, and flag and counts
  // are those of the whole patch. The curve where they meet still holds old inner points, which
  // the caller has to replace.
  PDFPatchHalves halves{patch, patch};
  SetCurve(halves.first, kD1, d1.first);
  SetCurve(halves.first, kD2, d2.first);
  SetCurve(halves.second, kD1, d1.second);
  SetCurve(halves.second, kD2, d2.second);
  // D1 runs from the corner of colour 0 to that of 1, and D2 from that of 3 to that of 2, so these
  // are the pairs to mix where the halves meet.
  halves.first.color[1] = halves.second.color[0] = 0.5 * (patch.color[0] + patch.color[1]);
  halves.first.color[2] = halves.second.color[3] = 0.5 * (patch.color[2] + patch.color[3]);
  return halves;
}

// The transformed colours are mixed as they are, where vertices mix them in Lab.
double GetPatchEdgeDeviation(const BVVector& a, const BVVector& b, BVTrafo* trafo) {
  return SquaredDistance(ConvertColor(kColorLab, trafo->Apply(0.5 * (a + b))),
                         ConvertColor(kColorLab, 0.5 * (trafo->Apply(a) + trafo->Apply(b))));
}

// Whether one of these two pairs of corners is too far from what the transform makes of its middle.
// What lacks a side has no middle.
bool NeedsSplit(const PDFMeshPatch& patch, i32 a, i32 b, i32 c, i32 d, double limit,
                BVTrafo* trafo) {
  const BVVector* const color = patch.color;
  // The limit is a squared distance, like the results compared with it. The flag is tested first,
  // so the colours of a patch with another flag never reach the transform.
  return patch.flag == 0 && (GetPatchEdgeDeviation(color[a], color[b], trafo) > limit ||
                             GetPatchEdgeDeviation(color[c], color[d], trafo) > limit);
}

PDFPatchHalves SplitPatch(const PDFMeshPatch& patch) {
  return patch.pointCount == 16 ? SplitTensorPatch(patch) : SplitCoonsPatch(patch);
}

}  // namespace

double GetTriangleMeshDeviation(const BVArray<PDFMeshVertex>& vertices, BVTrafo* trafo) {
  double most = 0;
  ForEachTriangle(vertices, [&](i32 a, i32 b, i32 c) {
    const PDFMeshVertex* const v = vertices.GetData();
    most = std::max({most, GetEdgeDeviation(v[a], v[b], trafo), GetEdgeDeviation(v[b], v[c], trafo),
                     GetEdgeDeviation(v[c], v[a], trafo)});
  });
  return std::sqrt(most);
}

double GetLatticeMeshDeviation(const BVArray<PDFMeshVertex>& vertices, i32 verticesPerRow,
                               BVTrafo* trafo) {
  if (verticesPerRow < 1) return 0;
  double most = 0;
  // Each row is taken together with the one above it, so a single row has no cells and gives 0.
  for (i32 row = 1; row < vertices.GetCount() / verticesPerRow; ++row) {
    const PDFMeshVertex* const lower = vertices.GetData() + i64{row} * verticesPerRow;
    const PDFMeshVertex* const upper = lower - verticesPerRow;
    for (i32 i = 1; i < verticesPerRow; ++i) {
      // The four sides of a cell and its diagonal from upper right to lower left, the same one on
      // which SubdivideLatticeMesh puts the new vertex.
      most = std::max({most, GetEdgeDeviation(upper[i - 1], upper[i], trafo),
                       GetEdgeDeviation(upper[i], lower[i], trafo),
                       GetEdgeDeviation(lower[i], lower[i - 1], trafo),
                       GetEdgeDeviation(lower[i - 1], upper[i - 1], trafo),
                       GetEdgeDeviation(upper[i], lower[i - 1], trafo)});
    }
  }
  return std::sqrt(most);
}

// Each triangle becomes a strip of eight vertices: a, ab, ca, then b, ab, bc, then ca and c with
// flag 1. They read as a ab ca, b ab bc, ab bc ca and bc ca c. Nothing is shared with neighbours,
// so the count is eight times that of the triangles.
void SubdivideTriangleMesh(BVArray<PDFMeshVertex>& vertices) {
  BVArray<PDFMeshVertex> result;
  ForEachTriangle(vertices, [&](i32 first, i32 second, i32 third) {
    PDFMeshVertex a = vertices.GetData()[first], b = vertices.GetData()[second],
                  c = vertices.GetData()[third];
    const PDFMeshVertex ab = GetMiddle(a, b), bc = GetMiddle(b, c);
    PDFMeshVertex ca = GetMiddle(c, a);
    // The corners may carry flags 1 or 2 from the old mesh, which would tie the new triangles to
    // whatever stands before them.
    a.flag = b.flag = 0;
    c.flag = 1;
    for (const PDFMeshVertex& vertex : {a, ab, ca, b, ab, bc}) result.Add(vertex);
    ca.flag = 1;
    result.Add(ca);
    result.Add(c);
  });
  // The old array is read until the last triangle is done, and so can only be replaced now.
  vertices = result;
}

void SubdivideLatticeMesh(BVArray<PDFMeshVertex>& vertices, i32& verticesPerRow) {
  if (verticesPerRow < 1) return;
  // Whole rows only; vertices behind them are lost. n vertices per row become 2n - 1, and r rows
  // become 2r - 1, so 2 by 2 vertices turn into 3 by 3.
  const i32 rows = vertices.GetCount() / verticesPerRow, width = 2 * verticesPerRow - 1;
  BVArray<PDFMeshVertex> wide;
  for (i32 row = 0; row < rows; ++row) {
    const PDFMeshVertex* const old = vertices.GetData() + i64{row} * verticesPerRow;
    wide.Add(old[0]);
    for (i32 i = 1; i < verticesPerRow; ++i) {
      wide.Add(GetMiddle(old[i - 1], old[i]));
      wide.Add(old[i]);
    }
  }
  BVArray<PDFMeshVertex> result;
  for (i32 row = 0; row < rows; ++row) {
    const PDFMeshVertex *const upper = wide.GetData() + i64{row} * width, *const lower =
                                                                              upper + width;
    for (i32 i = 0; i < width; ++i) result.Add(upper[i]);
    if (row == rows - 1) break;
    for (i32 i = 0; i < width; ++i) {  // in the middle of a cell its diagonal counts
      // Even places lie on old columns and are mixed straight down. Odd ones lie between columns,
      // and their neighbours at i + 1 and i - 1 are old vertices. As the width is odd, i + 1 stays
      // within the row.
      result.Add(i % 2 == 0 ? GetMiddle(upper[i], lower[i])
                            : GetMiddle(upper[i + 1], lower[i - 1]));
    }
  }
  vertices = result;
  // The caller needs the new width to read the vertices as rows again.
  verticesPerRow = width;
}

PDFPatchHalves SplitCoonsPatch(const PDFMeshPatch& patch) {
  const Curve c1 = GetCurve(patch, kC1), c2 = GetCurve(patch, kC2);
  // How far the sides are bent away from the lines between their ends.
  const Point bend0 = Split(GetCurve(patch, kD1)).middle - Middle(c1.p[0], c2.p[0]);
  // A Coons patch at half its height is the mean of C1 and C2 plus the bends of both sides,
  // blended linearly from one to the other.
  const Point bend3 = Split(GetCurve(patch, kD2)).middle - Middle(c1.p[3], c2.p[3]);
  Curve middle;
  for (i32 i = 0; i < 4; ++i) {
    // A linear blend written as a cubic has its control points at thirds: the weights of bend0 are
    // 1, 2/3, 1/3 and 0, those of bend3 the reverse. At the ends this gives the middles of D1 and
    // D2, where SplitSides has cut them.
    middle.p[i] = Middle(c1.p[i], c2.p[i]) + (1.0 / 3) * ((3 - i) * bend0 + i * bend3);
  }
  PDFPatchHalves halves = SplitSides(patch);
  SetCurve(halves.first, kC2, middle);
  SetCurve(halves.second, kC1, middle);
  return halves;
}

PDFPatchHalves SplitTensorPatch(const PDFMeshPatch& patch) {
  PDFPatchHalves halves = SplitSides(patch);
  // The inner rows run from C1 to C2, so cutting them also sets the points 4 and 5 of the first
  // half and 11 and 10 of the second. Together with the corners from SplitSides, this completes
  // the curve where the halves meet.
  for (const auto* row : {&kE, &kF}) {
    const CurveHalves inner = Split(GetCurve(patch, *row));
    SetCurve(halves.first, *row, inner.first);
    SetCurve(halves.second, *row, inner.second);
  }
  return halves;
}

void TransposePatch(PDFMeshPatch& patch) {
  // Each curve written here overwrites points that a later one still reads, hence the copy. The
  // corners 0 and 6 and the inner points 12 and 14 keep their places, and transposing twice gives
  // the patch back.
  const PDFMeshPatch old = patch;
  SetCurve(patch, kC1, GetCurve(old, kD1));
  SetCurve(patch, kC2, GetCurve(old, kD2));
  SetCurve(patch, kD1, GetCurve(old, kC1));
  SetCurve(patch, kD2, GetCurve(old, kC2));
  std::swap(patch.x[13], patch.x[15]);
  std::swap(patch.y[13], patch.y[15]);
  std::swap(patch.color[1], patch.color[3]);
}

void SubdividePDFPatches(BVArray<PDFMeshPatch>& patches, double threshold, BVTrafo* trafo) {
  const double limit = threshold * threshold;
  BVArray<PDFMeshPatch> split;
  for (const PDFMeshPatch& patch : patches) {
    // The first pass looks along D, the second along C. The second tests each half by its own
    // colours, so a patch may end as one, two, three or four.
    if (NeedsSplit(patch, 0, 1, 2, 3, limit, trafo)) {
      const PDFPatchHalves halves = SplitPatch(patch);
      split.Add(halves.first);
      split.Add(halves.second);
    } else {
      split.Add(patch);
    }
  }
  patches.RemoveAll();
  for (const PDFMeshPatch& patch : split) {
    if (NeedsSplit(patch, 1, 2, 0, 3, limit, trafo)) {
      PDFMeshPatch turned = patch;
      TransposePatch(turned);
      PDFPatchHalves halves = SplitPatch(turned);
      for (PDFMeshPatch* half : {&halves.first, &halves.second}) {
        // Turned back, so that every patch in the result has the directions of the one it came
        // from.
        TransposePatch(*half);
        patches.Add(*half);
      }
    } else {
      patches.Add(patch);
    }
  }
}
