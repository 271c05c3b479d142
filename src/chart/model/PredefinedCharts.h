// The test charts that the library knows by number and name. Printed sheets are matched to them
// patch by patch, so neither values nor order may ever change. No state; any thread may ask.
#pragma once

#include "math/linear/Matrix.h"

inline constexpr i32 kPredefinedChartCount = 48;  // numbered from 1
// Those that the library itself works with.
enum BVPredefinedChart : i32 {
  kChartRGB756 = 4,
  kChartRGBLarge = 5,
  kChartCMYLarge = 7,
  kChartLabRandom = 10,
  kChartECIGray = 15,
  kChartCMYKInterpolation = 16,
  kChartLab756 = 24,
  kChartIT8_7_4 = 31,
};

// "UndefinedChart" for any other number.
const char* GetPredefinedChartName(i32 chart);
// Any other number is error 3. The row length is that of charts with a layout of their own, else 0.
BVMatrix CreatePredefinedChart(i32 chart, u32* rowLength = nullptr);
