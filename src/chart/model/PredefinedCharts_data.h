// Patch values of published CMYK charts: cyan, magenta, yellow and black of each patch in percent,
// in the order of the printed sheets.
#pragma once

#include "base/core/Types.h"

extern const u8 kECI2002[1485][4];
extern const u8 kIT8_7_3[928][4];
extern const u8 kMediaWedgeV2[46][4];
extern const u8 kMediaWedgeV3[72][4];
