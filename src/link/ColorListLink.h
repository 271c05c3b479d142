// Device links from measurements: colours were sent to a device and printed, and now each is to
// come out as it should. All colours stand in the columns of matrices, one patch for each.
#pragma once

#include "math/trafo/Trafo.h"

class BVColorOptimizer;

// A link, corrected so that the patches get what they need; around them it follows them. `forward`
// leads from the values of the destination device to colours. Error 3 without one of the two.
BVPtr<BVTrafo> OptimizeDeviceLinkTrafo(BVColorOptimizer& optimizer, const BVPtr<BVTrafo>& link,
                                       BVTrafo* forward, const BVMatrix& source,
                                       const BVMatrix& measured, const BVMatrix& targets,
                                       BVProgress* progress = nullptr);
// The same without a link: `device` holds the values that the patches were printed with.
BVPtr<BVTrafo> NewColorListDeviceLinkTrafo(BVColorOptimizer& optimizer, BVTrafo* forward,
                                           const BVMatrix& source, const BVMatrix& device,
                                           const BVMatrix& measured, const BVMatrix& targets,
                                           BVProgress* progress = nullptr);
