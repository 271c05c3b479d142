// The data of mesh shadings whose vertices or corners carry colours: triangles (types 4 and 5) and
// patches (types 6 and 7). Coordinates run from 0 to 1 within the ranges of "Decode", which nothing
// here looks at, so that a mesh is written back where it was.
//
// Data from strangers: reading ends where they end, and an incomplete vertex or patch at that place
// is dropped. A mesh too big for memory is error 51, numbers of less than one bit PDF error 18 and
// of more than 32 error 3.
#pragma once

#include <functional>

#include "math/linear/Vector.h"
#include "pdf/object/Obj.h"

class BVTrafo;

struct PDFMeshVertex {
  using BVRelocatable = PDFMeshVertex;

  u8 flag = 0;  // how a vertex of type 4 continues the one before; 0 for type 5
  double x = 0, y = 0;
  BVVector color;
};

// The points stand in the order of the file, around the patch from one corner and then inside:
//
//    3  4  5  6        The colours belong to the points 0, 3, 6 and 9. A patch with a flag takes
//    2 13 14  7        one side from the patch before, and has only the other points and two
//    1 12 15  8        colours, until it is completed.
//    0 11 10  9
struct PDFMeshPatch {
  using BVRelocatable = PDFMeshPatch;

  u8 flag = 0;
  i32 pointCount = 0;  // 12 when complete, or 16 with those inside
  i32 colorCount = 0;  // 4 when complete
  double x[16] = {}, y[16] = {};
  BVVector color[4];
};

// Colours are those of the file, mapped by "Decode".
BVArray<PDFMeshVertex> ReadPDFVertexMesh(const PDFObj& shading, i32 components,
                                         i32 most = INT32_MAX);
// Colours are converted to the library's values of the type.
BVArray<PDFMeshPatch> ReadPDFPatchMesh(const PDFObj& shading, u32 colorType);
// Gives each patch what it takes from the one before.
void CompletePDFPatches(BVArray<PDFMeshPatch>& patches, i32 shadingType);

// Each colour becomes what the transform makes of it.
void ApplyTrafoToVertices(BVArray<PDFMeshVertex>& vertices, BVTrafo* trafo);
void ApplyTrafoToPatches(BVArray<PDFMeshPatch>& patches, BVTrafo* trafo);

// Write the mesh with colours of `components` bytes, which are values from 0 to 1 here. In place
// the shading itself gets the data, else the answer is a new object with all other entries of the
// shading. "Decode" keeps its first four numbers. -1 keeps the vertices of each row.
PDFObj StorePDFVertexMesh(PDFDoc& document, const PDFObj& shading,
                          const BVArray<PDFMeshVertex>& vertices, i32 components,
                          i32 verticesPerRow, bool inPlace);
// The same in place for a mesh of millions of vertices, of which only some are held at a time.
// `convert` gets them one part after the other, as they are read.
void ConvertPDFVertexMesh(PDFDoc& document, const PDFObj& shading, i32 components,
                          i32 newComponents,
                          const std::function<void(BVArray<PDFMeshVertex>&)>& convert);
PDFObj StorePDFPatchMesh(PDFDoc& document, const PDFObj& shading,
                         const BVArray<PDFMeshPatch>& patches, i32 components, bool inPlace);
