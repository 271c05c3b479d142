/*
 * Maps chart numbers, counted from 1, to names and patch values. Each entry of kCharts pairs a
 * name with a function that builds the chart when it is asked for, from a table, a fixed layout or
 * a patch generator. Name lookup and creation share the same range check but treat an unknown
 * number differently. The row length travels through the maker as a pointer that may be null.
 */
#include "chart/model/PredefinedCharts.h"

#include <algorithm>
#include <cmath>

#include "chart/model/ColorSet.h"
#include "chart/model/FixedCharts.h"
#include "chart/model/PredefinedCharts_data.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/linear/PointSet.h"

namespace {

using Maker = BVMatrix (*)(u32* rowLength);

// The table lists patch after patch, while the matrix buffer holds all values of one channel
// before the next. The channel is therefore the outer loop, and the buffer is filled from front to
// back.
template <i32 N>
BVMatrix FromTable(const u8 (&patches)[N][4]) {
  BVMatrix result(4, N, kColorCMYK);
  double* to = result.GetBuffer();
  for (i32 channel = 0; channel < 4; ++channel) {
    for (const auto& patch : patches) *to++ = patch[channel];
  }
  return result;
}

// What IT8.7/4 has beyond the ECI chart.
BVMatrix MakeIT8Supplement() {
  // These 125 mixtures at 10 % black, one gray without black and six solids with 10 % black make
  // the 132 columns, a count that has to change along with the lists.
  constexpr i32 kSteps[] = {0, 10, 20, 40, 70};
  BVMatrix result(4, 132, kColorCMYK);
  i32 patch = 0;
  const auto add = [&](i32 c, i32 m, i32 y, i32 k) {
    result.SetColumn(patch++, BVVector(4, kColorCMYK, c, m, y, k));
  };
  for (const i32 c : kSteps) {
    for (const i32 m : kSteps) {
      for (const i32 y : kSteps) add(c, m, y, 10);
    }
  }
  add(50, 40, 40, 0);
  // Bit 1 is cyan, 2 magenta and 4 yellow. The order gives the three inks first, then 6 as magenta
  // with yellow, 5 as cyan with yellow and 3 as cyan with magenta.
  for (const i32 solids : {1, 2, 4, 6, 5, 3}) {
    add(solids & 1 ? 100 : 0, solids & 2 ? 100 : 0, solids & 4 ? 100 : 0, 10);
  }
  return result;
}

// A Maker is a plain function pointer and cannot carry a channel count, so each count becomes a
// function of its own. The lambdas in the table capture nothing for the same reason.
template <i32 Channels>
BVMatrix MakeMultiChannel(u32* rowLength) {
  return MakeMultiChannelChart(Channels, rowLength);
}

struct Chart {
  const char* name;
  // Makers without a row length of their own ignore the pointer, and the caller then keeps the 0
  // set by CreatePredefinedChart.
  Maker make;
};

// By number, from 1.
const Chart kCharts[] = {
    {"CMYK-500", [](u32*) { return MakeCMYK500Chart(); }},
    {"CMYK-224", [](u32*) { return MakeCMYK224Chart(); }},
    {"CMYK-Large", [](u32*) { return MakeCMYKLargeChart(); }},
    {"RGB-756", [](u32*) { return MakeRGB756Chart(); }},
    {"RGB-Large", [](u32*) { return MakeRGBLargeChart(); }},
    {"CMY-756", [](u32*) { return ConvertColors(kColorCMY, MakeRGB756Chart()); }},
    {"CMY-Large", [](u32*) { return ConvertColors(kColorCMY, MakeRGBLargeChart()); }},
    {"RGB-Random",
     [](u32*) { return MakeRandomPatches(kColorRGB, 1000, kWithCorners | kElevenLevels, 0); }},
    {"CMYK-Random",
     [](u32*) { return MakeRandomPatches(kColorCMYK, 10000, kWithCorners | kElevenLevels, 0); }},
    {"Lab-Random", [](u32*) { return MakeRandomPatches(kColorLab, 1000, 0, 0); }},
    {"CMYK-ECI-Base", [](u32*) { return MakeCMYKECIBaseChart(); }},
    {"ECI-2002", [](u32*) { return FromTable(kECI2002); }},
    {"IT8.7-3", [](u32*) { return FromTable(kIT8_7_3); }},
    {"Gray-21", [](u32*) { return MakeGray21Chart(); }},
    {"ECI-Gray", [](u32*) { return MakeECIGrayChart(); }},
    {"CMYK-InterpolationChart", [](u32*) { return MakeCMYKInterpolationChart(); }},
    {"CMYK-256", [](u32*) { return MakeCMYK256Chart(); }},
    {"MediaWedge-V2", [](u32*) { return FromTable(kMediaWedgeV2); }},
    {"MediaWedge-V3", [](u32*) { return FromTable(kMediaWedgeV3); }},
    {"RGB-Surface-Grid-2", [](u32*) { return MakeSurfacePatches(kColorRGB, 2); }},
    {"RGB-Surface-Grid-5", [](u32*) { return MakeSurfacePatches(kColorRGB, 5); }},
    {"RGB-Surface-Grid-9", [](u32*) { return MakeSurfacePatches(kColorRGB, 9); }},
    {"RGB-Surface-Grid-17", [](u32*) { return MakeSurfacePatches(kColorRGB, 17); }},
    {"Lab-756", [](u32*) { return MakeLabChart(9); }},
    {"Lab-2652", [](u32*) { return MakeLabChart(17); }},
    {"RGB-Grid-17", [](u32*) { return MakeRGBGrid17Chart(); }},
    {"MultiChannel--5", MakeMultiChannel<5>},
    {"MultiChannel--6", MakeMultiChannel<6>},
    {"MultiChannel--7", MakeMultiChannel<7>},
    {"MultiChannel--8", MakeMultiChannel<8>},
    {"IT8.7-4", [](u32*) { return ConcatColumns(FromTable(kECI2002), MakeIT8Supplement()); }},
    {"MultiChannel--1", MakeMultiChannel<1>},
    {"MultiChannel--2", MakeMultiChannel<2>},
    {"MultiChannel--3", MakeMultiChannel<3>},
    {"MultiChannel--4", MakeMultiChannel<4>},
    {"MultiChannel--9", MakeMultiChannel<9>},
    {"MultiChannel-10", MakeMultiChannel<10>},
    {"MultiChannel-11", MakeMultiChannel<11>},
    {"MultiChannel-12", MakeMultiChannel<12>},
    {"MultiChannel-13", MakeMultiChannel<13>},
    {"MultiChannel-14", MakeMultiChannel<14>},
    {"MultiChannel-15", MakeMultiChannel<15>},
    {"5CLRTestGrid",
     [](u32* width) {
       return MakeTestGridPatches(FourCC("5CLR"), {6, 6, 6, 5}, width);
     }},
    {"6CLRTestGrid",
     [](u32* width) {
       return MakeTestGridPatches(FourCC("6CLR"), {5, 5, 5, 4}, width);
     }},
    {"7CLRTestGrid",
     [](u32* width) {
       return MakeTestGridPatches(FourCC("7CLR"), {5, 5, 5, 4, 3}, width);
     }},
    {"RGBEdges", [](u32*) { return MakeEdgePatches(kColorRGB, 101); }},
    {"RGBDynamicGrid", [](u32*) { return MakeDynamicGridPatches(kColorRGB, 5); }},
    {"RGBWiredGrid", [](u32*) { return MakeWiredGridPatches(kColorRGB, 5, 5, kWithDiagonal); }},
};
// IsKnown checks against the constant and not the table, so the two must agree. The order is not
// checked here: a number is a position, and an entry put in between would renumber those after it.
static_assert(sizeof kCharts / sizeof kCharts[0] == kPredefinedChartCount);

bool IsKnown(i32 chart) {
  return chart >= 1 && chart <= kPredefinedChartCount;
}

}  // namespace

// An unknown number still gets a usable name, whereas CreatePredefinedChart raises ArgErr for it.
const char* GetPredefinedChartName(i32 chart) {
  return IsKnown(chart) ? kCharts[chart - 1].name : "UndefinedChart";
}

BVMatrix CreatePredefinedChart(i32 chart, u32* rowLength) {
  // Cleared before the check, so it is 0 even when the number is refused. Number 1 leaves it at 0,
  // and number 27, the chart of five inks, sets it to 25.
  if (rowLength) *rowLength = 0;
  if (!IsKnown(chart)) BVRaise(BVError::ArgErr, "BVPredefinedColorCharts", __LINE__);
  return kCharts[chart - 1].make(rowLength);
}
