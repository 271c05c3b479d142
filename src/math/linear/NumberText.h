// Numbers as people read them.
#pragma once

#include "base/core/String.h"

// With a format for one double, as that of printf. A number that is 0 in so many digits has no
// minus.
BVString FormatNumber(double value, const char* format = "%f");
