// Converts the colours of a shading to another colour space, in place. Whoever calls sets the new
// "ColorSpace" afterwards. A shading with a function gets a new one, whose samples went through the
// transform; a mesh with colours of its own is made fine enough first that mixing the new ones
// gives what the old ones would have become.
//
// No transform is error 3. After an error the shading still has its old colours.
#pragma once

#include "pdf/object/Obj.h"

class BVTrafo;

enum PDFResampleFlags : u32 {
  kPDFResample8Bits = 1,   // instead of 16, unless the old samples have more than 8
  kPDFResampleCoarse = 2,  // 65 samples at most, instead of 256
};

// The function of one input: types 2 and 3, and meshes that have one.
void ConvertPDFShadingFunction(PDFDoc& document, const PDFObj& shading, const PDFObj& sourceSpace,
                               const PDFObj& destinationSpace, BVTrafo* trafo, u32 flags);
// Type 1, whose function has two inputs. A program that draws edges stays a program where its
// colors follow from one number. Any other gets a finer table, as long as `effort` lasts, from
// which that is taken; so does each that is not to stay a program.
void ConvertPDFFunctionShading(PDFDoc& document, const PDFObj& shading, const PDFObj& sourceSpace,
                               const PDFObj& destinationSpace, BVTrafo* trafo, i64& effort,
                               bool keepsPrograms = true);
// Types 4 and 5 without a function.
void ConvertPDFVertexMeshShading(PDFDoc& document, const PDFObj& shading, const PDFObj& sourceSpace,
                                 const PDFObj& destinationSpace, BVTrafo* trafo);
// Types 6 and 7 without a function.
void ConvertPDFPatchMeshShading(PDFDoc& document, const PDFObj& shading, const PDFObj& sourceSpace,
                                const PDFObj& destinationSpace, BVTrafo* trafo);

// A new function of one input from 0 to 1, or from `first` to `last` when these lie outside: that
// of `function`, followed by the transform. It may be an array with a function for each component.
// Stitched functions stay so, and their parts are sampled.
PDFObj ResamplePDFFunction(PDFDoc& document, BVTrafo* trafo, const PDFObj& function, u32 flags,
                           double first = 0, double last = 1);
