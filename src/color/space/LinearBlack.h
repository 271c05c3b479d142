// The simplest model of black ink: how much of cyan, magenta and yellow a given black stands for.
// The two functions undo each other.
#pragma once

#include "math/linear/Vector.h"

// Which part of a full overprint of the three inks full black amounts to.
inline constexpr double kBlackFactor = 0.9;

// The CMYK colour that prints like a CMY colour and has the given black, taken as 0 to 100.
BVVector AddLinearBlack(const BVVector& cmy, double black, double factor = kBlackFactor);
BVVector RemoveLinearBlack(const BVVector& cmyk, double factor = kBlackFactor);
