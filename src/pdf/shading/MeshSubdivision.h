// Finer meshes. Whoever draws a mesh mixes the colours between its vertices. After a conversion
// that is not linear, these mixtures differ from what the conversion makes of the old ones; the
// smaller the triangles and patches, the less. Nothing here changes how a mesh looks. Colours are
// the library's values, differences are distances in Lab.
#pragma once

#include "pdf/shading/Mesh.h"

// The largest difference halfway along any edge, for triangles (type 4) and for lattices (type 5).
// Vertices after the last whole row, or fewer than one in each row, take no part.
double GetTriangleMeshDeviation(const BVArray<PDFMeshVertex>& vertices, BVTrafo* trafo);
double GetLatticeMeshDeviation(const BVArray<PDFMeshVertex>& vertices, i32 verticesPerRow,
                               BVTrafo* trafo);

// Four triangles from each one.
void SubdivideTriangleMesh(BVArray<PDFMeshVertex>& vertices);
// A new vertex between any two.
void SubdivideLatticeMesh(BVArray<PDFMeshVertex>& vertices, i32& verticesPerRow);
// Halves, or quarters, those complete patches whose difference along a side is above the threshold.
void SubdividePDFPatches(BVArray<PDFMeshPatch>& patches, double threshold, BVTrafo* trafo);

// Two patches that cover the same area: from the side of the points 0, 11, 10 and 9 to the middle,
// and from there on.
struct PDFPatchHalves {
  PDFMeshPatch first, second;
};
PDFPatchHalves SplitCoonsPatch(const PDFMeshPatch& patch);   // 12 points
PDFPatchHalves SplitTensorPatch(const PDFMeshPatch& patch);  // 16 points
// Exchanges the two directions of any patch.
void TransposePatch(PDFMeshPatch& patch);
