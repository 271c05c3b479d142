// The device as it was measured for a profile: exact where the tables of the profile are smoothed,
// compressed or coarse.
#pragma once

#include "math/trafo/Trafo.h"

class BVICCProfile;

// From the device to Lab, by the measurements that the profile carries, with the flags of
// NewColorInterpolationTrafo. A profile without any that can be used answers its forward transform.
BVPtr<BVTrafo> NewMeasurementTrafo(const BVICCProfile& profile, i32 intent, u32 flags,
                                   BVProgress* progress = nullptr);
