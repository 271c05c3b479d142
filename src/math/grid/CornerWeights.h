// The weights of the corners of a cell as plain numbers; HyperSquareWeights.h says which schemes
// there are and how corners are numbered. No state: any thread may call this.
#pragma once

#include "base/core/Types.h"

inline constexpr i32 kMaxCellChannels = 24;  // a cell of more has too many corners for any use

// Writes 2^dim weights for the fractions of `dim` channels. An unknown scheme is error 1, too many
// channels are error 6.
void CalcCornerWeights(u32 scheme, i32 dim, const double* fractions, double* weights);
// Whether few corners have a weight: no more than one for each channel and one, or twice as many.
bool IsSimplexScheme(u32 scheme, i32 dim);
void CheckCell(u32 scheme, i32 dim);  // raises the errors above
