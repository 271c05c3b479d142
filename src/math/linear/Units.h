// Units of measure and how they convert. The codes stand in settings: hundreds are quantities, the
// numbers behind them the units.
#pragma once

#include "base/core/Types.h"

enum Unit : i32 {
  kUnitMeter = 101,
  kUnitCentimeter = 102,
  kUnitMillimeter = 103,
  kUnitInch = 108,
  kUnitPoint = 109,
  kUnitPoint150 = 110,  // the unit of the documents that the library writes
};

// Error 3 for units of different quantities, for quantities and for unknown codes. With flag 1 the
// result is rounded; a value that keeps its unit stays as it is.
double ConvertUnit(double value, i32 from, i32 to, u32 flags = 0);
// The name shown to people; "" for an unknown code.
const char* GetUnitName(i32 unit);
