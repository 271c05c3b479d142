// Test charts with a fixed layout, each built by a rule of its own. Values and order are those of
// the printed sheets. PredefinedCharts.h gives them numbers and names.
#pragma once

#include "math/linear/Matrix.h"

BVMatrix MakeCMYKECIBaseChart();
BVMatrix MakeCMYKInterpolationChart();
BVMatrix MakeCMYKLargeChart();
BVMatrix MakeCMYK256Chart();
BVMatrix MakeCMYK224Chart();
BVMatrix MakeCMYK500Chart();
BVMatrix MakeRGB756Chart();
BVMatrix MakeRGBLargeChart();
BVMatrix MakeRGBGrid17Chart();
BVMatrix MakeLabChart(i32 steps);  // of a and b: 9 or 17
BVMatrix MakeGray21Chart();
BVMatrix MakeECIGrayChart();
// Ramps of 1 to 15 inks and their overprints, and a grid for 2 to 8 inks.
BVMatrix MakeMultiChannelChart(i32 channels, u32* rowLength = nullptr);
