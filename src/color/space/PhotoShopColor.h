// Colours in the form that Photoshop gives them in its files: a colour space, and four numbers of
// 16 bits.
#pragma once

#include "math/linear/Vector.h"

struct PhotoShopColor {
  u16 space = 0;
  u16 values[4] = {};
};

// Empty for a colour space that is not known, such as those of ink makers.
BVVector ColorFromPhotoShopColor(const PhotoShopColor& color);
// What Photoshop has no colour space for becomes Lab.
PhotoShopColor PhotoShopColorFromColor(const BVVector& color);
