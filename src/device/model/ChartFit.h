// Models of devices from their charts, for charts with few patches and for noisy ones as well: what
// single patches miss of a smooth device is told from what the device does (math/fit/SmoothFit.h).
//
// Charts have a patch in each column, measured as Lab. The first step of a model are tone curves
// behind which the colours lie evenly; a table keeps them in front of its grid.
#pragma once

#include "math/trafo/Trafo.h"

class BVProgress;

// Of any number of inks, or of a printer that is driven by RGB. A coarse one takes half the time.
BVPtr<BVTrafo> NewPrinterFit(const BVMatrix& device, const BVMatrix& lab,
                             BVProgress* progress = nullptr, bool isCoarse = false);
// The same on a grid behind its tone curves, which answers single colours quickly. The size of the
// grid is a request of CalcGridPoints.
BVPtr<BVTrafo> NewFitTable(BVTrafo& printerFit, i32 gridSize);
// Of a scanner, a camera or a display, whose channels are amounts of light but for a tone curve.
BVPtr<BVTrafo> NewLightFit(const BVMatrix& rgb, const BVMatrix& lab,
                           BVProgress* progress = nullptr);
