// What charts, the profile tagger and comparisons of documents ask of images.
#pragma once

#include "image/PixMap.h"
#include "math/linear/Matrix.h"

// The image becomes a grid with one pixel for each colour, line by line; places behind the last one
// stay white.
void FillPatchImage(BVPixMap& image, const BVMatrix& colors, i32 patchesPerLine);

struct PixMapRegion {
  i32 x = 0, y = 0;
  i32 width = -1, height = -1;  // -1 goes to the end of the image
};

// The colours on a grid over the image, in the units of its type, line by line. With kSmallestSum a
// grid point gives way to the pixel near it that has the smallest sum of its channels, unless the
// points stand closer than 5 pixels.
enum SampleMode : i32 { kGridPoint = 0, kSmallestSum = 3 };
BVMatrix SamplePixMapColors(const BVPixMap& image, i32 mode, i32 across, i32 down,
                            const PixMapRegion& region = PixMapRegion());

// Whether every pixel of `a` has one in `b`, within so many pixels around its place, that differs
// by no more than the tolerance in any channel. The samples have 8 bits. `differences` becomes a
// GRAY image of the smallest differences found, `histogram` counts them; either may be null.
class BVComparePixMaps {
 public:
  static bool Compare(const BVPixMap& a, const BVPixMap& b, i32 radius, i32 tolerance,
                      BVPixMap* differences = nullptr, BVArray<i32>* histogram = nullptr);
};
