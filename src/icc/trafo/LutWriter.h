// Fills the tables of a profile tag from transforms: profiles are built with these. All values run
// from 0 to 1. Nobody may use transforms made from a tag while it is being filled.
#pragma once

#include "icc/tag/ICCLutTag.h"

class BVProgress;
class BVTrafo;

// Makes all tables anew. Shapes that no profile can hold are error 51: 2 to 255 grid points, 2 to
// 4096 entries of a curve, less than 4 GB in all.
void SetLutShape(BVICCLutTag& tag, const BVICCLutTag::Shape& shape);

// The curves of each side; null for straight ones. The types are those of the whole table: where
// profiles encode them otherwise than we do, the curves make up for it.
void WriteLutInput(BVICCLutTag& tag, BVTrafo* curves, u32 inputType, u32 outputType);
void WriteLutOutput(BVICCLutTag& tag, BVTrafo* curves, u32 inputType, u32 outputType);
// Samples a transform at the points of the grid, on all cores where it allows that.
void WriteLutGrid(BVICCLutTag& tag, BVTrafo& trafo, BVProgress* progress = nullptr);
void WriteLutGridPoints(BVICCLutTag& tag, BVTrafo& trafo, const BVArray<i32>& points);  // a few
// Straight curves, an identity matrix, and a grid that holds its own places: outputs beyond the
// inputs are 0.
void InitLut(BVICCLutTag& tag, u32 inputType, u32 outputType);

// Single entries of curves, all channels at once, and points of the grid. A position that there is
// not is error 7, another number of channels error 23.
BVVector ReadLutInputEntry(const BVICCLutTag& tag, i32 index);
void WriteLutInputEntry(BVICCLutTag& tag, i32 index, const BVVector& values);
void WriteLutOutputEntry(BVICCLutTag& tag, i32 index, const BVVector& values);
BVVector ReadLutNode(const BVICCLutTag& tag, i32 point);
void WriteLutNode(BVICCLutTag& tag, i32 point, const BVVector& values);
