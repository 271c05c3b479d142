// How many grid points a table gets.
#pragma once

#include "base/core/Types.h"

// The points of each channel for a request: a positive one is the number itself; 0 and -1 to -7
// choose by the number of channels, so that tables stay of a reasonable size. -3 is no such choice
// and comes back as it is; below -7 is error 3.
i32 CalcGridPoints(i32 channels, i32 request);
