// Models of devices from their charts, for charts with few patches and for noisy ones as well: what
// single patches miss of a smooth device is told from what the device does (math/fit/SmoothFit.h).
//
// Charts have a patch in each column, measured as Lab. The first step of a model are tone curves
// behind which the colours lie evenly; a table keeps them in front of its grid.
#pragma once

#include "math/trafo/Trafo.h"

class BVProgress;

// Of any number of inks, or of a printer that is driven by RGB. A coarse one takes half the time.
// NewColorInterpolationTrafo has the same as a table, which answers single colours quickly.
BVPtr<BVTrafo> NewPrinterFit(const BVMatrix& device, const BVMatrix& lab,
                             BVProgress* progress = nullptr, bool isCoarse = false);
// Of a scanner, a camera or a display, whose channels are amounts of light but for a tone curve.
BVPtr<BVTrafo> NewLightFit(const BVMatrix& rgb, const BVMatrix& lab,
                           BVProgress* progress = nullptr);
