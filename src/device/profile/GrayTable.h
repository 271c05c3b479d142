// The table from the connection space to a device with one ink.
#pragma once

#include "base/core/Types.h"

class BVICCProfile;
class BVProgress;
class BVTrafo;

// Its tones need no search and no fit: they are a curve. `forward` leads from the device to Lab,
// and with `hasLiftedBlack` the table has the black of perceptual ones of version 4.
void AddGrayTable(BVICCProfile& profile, u32 signature, BVTrafo& forward, i32 gridSize,
                  bool hasLiftedBlack, BVProgress* progress);
