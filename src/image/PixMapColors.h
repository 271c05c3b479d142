// Samples of pixels as colours, and colours as samples, by the ranges that transforms of pixels
// count on. Without state.
#pragma once

#include "math/linear/Matrix.h"

// One column for each pixel, in the units of the colour type.
BVMatrix PixelsToColors(const u8* samples, i32 count, u32 colorType, u32 dataType);
// Colours of another dimension than the type's are error 23.
void ColorsToPixels(const BVMatrix& colors, u32 colorType, u32 dataType, u8* samples);
