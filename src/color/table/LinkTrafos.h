// How a chain of transforms is laid into a link table: the size of the grid, and what of the chain
// becomes curves.
#pragma once

#include "base/core/Types.h"

class BVTrafo;
class BVTrafoList;

// The grid size that hosts ask for: 1 to 6 are 3, 5, 9, 17, 33 and 65 points, requests of
// CalcGridPoints stay; anything else is error 3.
i32 GridPointsFromExponent(i32 exponent);

// The grid for a transform when the caller gave a request in place of a size: at least that of the
// tables within it, and such that their grid points fall on its own. 0 without a transform.
i32 DefaultLinkGridSize(BVTrafo* trafo, i32 request);

// Splits a chain into leading transforms that act on each channel by itself, the rest, and trailing
// ones, and adds conversions so that the first list goes from the source type to itself, the second
// to the destination type and the third from that to itself. Any list may be null; error 3 when
// something is left and there is no list for the table.
void LinkTrafos(BVTrafo* trafo, BVTrafoList* input, BVTrafoList* table, BVTrafoList* output,
                i32 gridSize);
