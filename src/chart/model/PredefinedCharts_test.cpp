/*
 * Pins the numbered charts and the patch makers to fixed counts, patches and errors, so that a
 * changed value or order fails here. Most tests walk a table of cases. GetPatch turns one column
 * into short text, which makes expected patches readable and lets unordered sets be sorted and
 * compared. Charts are also held against measured lists where those are installed, while the tests
 * of the makers call them directly with small inputs whose results can be worked out by hand.
 */
#include "chart/model/PredefinedCharts.h"

#include <algorithm>
#include <filesystem>
#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "chart/model/ColorChart.h"
#include "chart/model/ColorSet.h"
#include "color/space/Colors.h"

namespace {

// The patch as text, such as "0 100 20 0".
std::string GetPatch(const BVMatrix& chart, i32 patch) {
  // A negative patch counts from the end, so -1 is the last column. "%g" keeps six significant
  // digits: 239.0625 is compared as "239.062", and smaller differences pass unnoticed.
  return chart.GetColumn(patch < 0 ? chart.GetCols() + patch : patch).ToText("%g", " ").CStr();
}

// The place in the table is the chart's number, so a line inserted in the middle would shift the
// ones after it. Some counts can be checked by hand: a cube surface with 5 steps has 5^3 - 3^3 =
// 98 patches, and 12 edges with 99 inner patches each plus 8 corners make 1196.
TEST(PredefinedCharts, NamesTypesAndSizes) {
  const struct {
    const char* name;
    const char* type;
    i32 patches;
    u32 rowLength;
  } charts[] = {
      {"CMYK-500", "CMYK", 500, 0},
      {"CMYK-224", "CMYK", 224, 0},
      {"CMYK-Large", "CMYK", 6642, 0},
      {"RGB-756", "RGB ", 756, 0},
      {"RGB-Large", "RGB ", 4160, 0},
      {"CMY-756", "CMY ", 756, 0},
      {"CMY-Large", "CMY ", 4160, 0},
      {"RGB-Random", "RGB ", 1000, 0},
      {"CMYK-Random", "CMYK", 10000, 0},
      {"Lab-Random", "Lab ", 1000, 0},
      {"CMYK-ECI-Base", "CMYK", 1286, 0},
      {"ECI-2002", "CMYK", 1485, 0},
      {"IT8.7-3", "CMYK", 928, 0},
      {"Gray-21", "GRAY", 21, 0},
      {"ECI-Gray", "GRAY", 21, 0},
      {"CMYK-InterpolationChart", "CMYK", 1323, 0},
      {"CMYK-256", "CMYK", 256, 0},
      {"MediaWedge-V2", "CMYK", 46, 0},
      {"MediaWedge-V3", "CMYK", 72, 0},
      {"RGB-Surface-Grid-2", "RGB ", 8, 0},
      {"RGB-Surface-Grid-5", "RGB ", 98, 0},
      {"RGB-Surface-Grid-9", "RGB ", 386, 0},
      {"RGB-Surface-Grid-17", "RGB ", 1538, 0},
      {"Lab-756", "Lab ", 756, 0},
      {"Lab-2652", "Lab ", 2652, 0},
      {"RGB-Grid-17", "RGB ", 5508, 0},
      {"MultiChannel--5", "5CLR", 1275, 25},
      {"MultiChannel--6", "6CLR", 975, 25},
      {"MultiChannel--7", "7CLR", 1525, 25},
      {"MultiChannel--8", "8CLR", 2475, 25},
      {"IT8.7-4", "CMYK", 1617, 0},
      {"MultiChannel--1", "1CLR", 25, 25},
      {"MultiChannel--2", "2CLR", 125, 25},
      {"MultiChannel--3", "3CLR", 400, 25},
      {"MultiChannel--4", "4CLR", 1000, 25},
      {"MultiChannel--9", "9CLR", 650, 25},
      {"MultiChannel-10", "ACLR", 700, 25},
      {"MultiChannel-11", "BCLR", 750, 25},
      {"MultiChannel-12", "CCLR", 800, 25},
      {"MultiChannel-13", "DCLR", 850, 25},
      {"MultiChannel-14", "ECLR", 900, 25},
      {"MultiChannel-15", "FCLR", 950, 25},
      {"5CLRTestGrid", "5CLR", 7776, 48},
      {"6CLRTestGrid", "6CLR", 9600, 80},
      {"7CLRTestGrid", "7CLR", 16200, 60},
      {"RGBEdges", "RGB ", 1196, 0},
      {"RGBDynamicGrid", "RGB ", 359, 0},
      {"RGBWiredGrid", "RGB ", 1037, 0},
  };
  i32 number = 0;
  for (const auto& c : charts) {
    SCOPED_TRACE(c.name);
    // No chart has rows of 99, so a row length that is left unwritten shows up even where 0 is
    // expected.
    u32 rowLength = 99;
    const BVMatrix chart = CreatePredefinedChart(++number, &rowLength);
    EXPECT_STREQ(GetPredefinedChartName(number), c.name);
    // Signatures have four characters, which is why shorter types in the table end in a space.
    EXPECT_EQ(chart.GetType(), BVString(c.type).ToSignature());
    EXPECT_EQ(chart.GetRows(), BVColors::GetChannelCount(chart.GetType()));
    EXPECT_EQ(chart.GetCols(), c.patches);
    EXPECT_EQ(rowLength, c.rowLength);
  }
  EXPECT_EQ(number, kPredefinedChartCount);
  // Both neighbours of the valid range 1 to 48, and a negative number.
  for (const i32 unknown : {-1, 0, 49}) {
    EXPECT_STREQ(GetPredefinedChartName(unknown), "UndefinedChart");
    EXPECT_ERROR(3, CreatePredefinedChart(unknown));
  }
}

// Samples places where a wrong step or loop order would show. In chart 4 a step is 255 / 8 =
// 31.875, and it reaches the first channel at patch 9 but the second at patch 27. Chart 45 has
// rows of 60, so patch 60 opens the second row, where the first channel has moved on to 25.
TEST(PredefinedCharts, Patches) {
  const struct {
    i32 chart, patch;
    const char* values;
  } cases[] = {
      {1, 274, "100 100 100 100"},
      {1, 481, "0 3 0 0"},
      {1, 482, "10 40 40 0"},
      {1, 499, "20 12 12 60"},
      {2, 0, "0 100 0 0"},
      {2, 3, "0 0 0 0"},
      {2, 137, "0 100 0 80"},
      {2, 188, "100 0 100 100"},
      {2, 191, "0 0 10 0"},
      {2, 207, "0 0 0 70"},
      {3, 1, "0 0 10 0"},
      {3, 6561, "2 0 0 0"},
      {3, -2, "100 100 100 100"},
      {4, 9, "31.875 0 0"},
      {4, 27, "0 31.875 0"},
      {4, -1, "255 255 255"},
      {11, -1, "100 100 100 100"},
      {12, 0, "0 100 20 0"},
      {12, -1, "100 0 100 100"},
      {13, -1, "100 100 100 80"},
      {15, 3, "7"},
      {16, -2, "100 100 70 100"},
      {17, 64, "0 0 0 33.3333"},
      {18, -1, "100 85 85 0"},
      {19, -2, "0 70 0 60"},
      {24, 0, "0 -128 127"},
      {24, 504, "100 -128 127"},
      {24, -1, "100 0 0"},
      {26, 16, "0 0 255"},
      {26, -1, "255 255 252"},
      {27, 1, "2 0 0 0 0"},
      {32, -1, "100"},
      {45, 1, "0 25 0 0 0 0 0"},
      {45, 60, "25 0 0 0 0 0 0"},
      {46, 1, "2.55 0 0"},
      {46, 99, "252.45 0 0"},
      {48, 1, "15.9375 0 0"},
      {48, -1, "239.062 239.062 239.062"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(GetPatch(CreatePredefinedChart(c.chart), c.patch), c.values)
        << c.chart << ", " << c.patch;
  }
}

// The same charts as published measurements have them.
TEST(PredefinedCharts, MatchPublishedLists) {
  // The measured lists belong to a separately installed set of colour profiles; without them there
  // is nothing to compare with.
  const std::filesystem::path folder = "/usr/share/color/icc";
  if (!std::filesystem::exists(folder / "FOGRA39L.ti3")) GTEST_SKIP();
  const auto load = [&](const char* name) {
    return BVColorChart(BVFileSpec((folder / name).c_str())).GetData(kColorCMYK);
  };
  EXPECT_EQ(CreatePredefinedChart(13), load("TR002.ti3"));
  const BVMatrix published = load("FOGRA39L.ti3"), chart = CreatePredefinedChart(31);
  // Columns 1485 to 1616, the last 132 of 1617, have to agree in order as well as in value.
  EXPECT_EQ(chart.SubMatrix(0, 1485, 4, 132), published.SubMatrix(0, 1485, 4, 132));
  // Its other patches come in another order.
  const auto getSorted = [](const BVMatrix& colors) {
    // Sorting as text is not numeric order, but it is the same for both lists, which is enough
    // here. Repeated patches stay in the list, so their number is compared too.
    std::vector<std::string> patches;
    for (i32 i = 0; i < colors.GetCols(); ++i) patches.push_back(GetPatch(colors, i));
    std::sort(patches.begin(), patches.end());
    return patches;
  };
  EXPECT_EQ(getSorted(chart), getSorted(published));
}

// Counts follow from the geometry: two steps on the edges of RGB leave just the 8 corners. In the
// last case 3 * 3 nodes are joined in 2 directions by 3 lines of 2 gaps with 2 patches in each, so
// 9 + 24 = 33.
TEST(MadePatches, Grids) {
  const struct {
    BVMatrix patches;
    i32 count;
  } cases[] = {
      {MakeGridPatches(kColorCMYK, 0), 0},
      {MakeGridPatches(kColorGray, 7), 7},
      {MakeSurfacePatches(kColorRGB, 1), 602},
      {MakeSurfacePatches(kColorCMYK, 0), 1072},
      {MakeSurfacePatches(kColorGray, 5), 5},
      {MakeEdgePatches(kColorRGB, 2), 8},
      {MakeWiredGridPatches(kColorRGB, 3, 2, kWithDiagonal), 27},
      {MakeWiredGridPatches(kColor2CLR, 3, 4, kWithDiagonal), 9 + 2 * 3 * 2 * 2},
  };
  for (const auto& c : cases) EXPECT_EQ(c.patches.GetCols(), c.count);
  // The last channel runs fastest. With two steps per channel the patch number reads as binary
  // digits: 1 is 0001, black alone, and 8 is 1000, cyan alone.
  EXPECT_EQ(GetPatch(MakeGridPatches(kColorCMYK, 2), 1), "0 0 0 100");
  EXPECT_EQ(GetPatch(MakeGridPatches(kColorCMYK, 2), 8), "100 0 0 0");

  // Whatever the number of channels, a set too large is refused before it is made.
  EXPECT_ERROR(3, MakeGridPatches(FourCC("FCLR"), 17));
  EXPECT_ERROR(3, MakeGridPatches(FourCC("mcZZ"), 2));
  EXPECT_ERROR(3, MakeSurfacePatches(FourCC("mc0Z"), 3));
  // Twelve edges with this many steps exceed 32 bits, so the count must not wrap around to a small
  // one that would be accepted.
  EXPECT_ERROR(3, MakeEdgePatches(kColorRGB, INT32_MAX));
  EXPECT_ERROR(3, MakeWiredGridPatches(kColorRGB, 200, 200, 0));
  EXPECT_ERROR(3, MakeDynamicGridPatches(FourCC("FCLR"), 3));
  EXPECT_ERROR(3, MakeTestGridPatches(FourCC("FCLR"), {9}));
  // A step count of zero is refused with the same error as a set that is too large.
  EXPECT_ERROR(3, MakeTestGridPatches(kColorCMYK, {0}));
}

// Makes the same grid with and without jitter and compares them patch by patch. Three channels
// take four values each and black takes two, so there are 4 * 4 * 4 * 2 = 128 patches. Patch 3 has
// the second value of both yellow and black, the two fastest channels: 20 and 80.
TEST(MadePatches, JitterStaysBetweenNeighbours) {
  const BVVector values(4, 0, 0, 20, 50, 100), black(2, 0, 0, 80);
  const BVMatrix exact = MakeAxisGridPatches(kColorCMYK, values, 3, black, 0);
  EXPECT_EQ(exact.GetCols(), 4 * 4 * 4 * 2);
  EXPECT_EQ(GetPatch(exact, 3), "0 0 20 80");
  const BVMatrix moved = MakeAxisGridPatches(kColorCMYK, values, 3, black, 1);
  // The range for each step of yellow. The ends 0 and 100 must not move. Between them the limit is
  // the middle of two inner values, (20 + 50) / 2 = 35, so 20 may go from 0 to 35 and 50 from 35
  // to 100, and the two cannot change places.
  const double lowest[] = {0, 0, 35, 100}, highest[] = {0, 35, 100, 100};
  i32 different = 0;
  for (i32 i = 0; i < exact.GetCols(); ++i) {
    EXPECT_EQ(moved.Get(3, i), exact.Get(3, i));
    // Black changes with each patch and yellow with every second one: patch 3 gives 3 / 2 % 4 = 1,
    // the step of 20.
    const i32 step = i / 2 % 4;
    EXPECT_GE(moved.Get(2, i), lowest[step]);
    EXPECT_LE(moved.Get(2, i), highest[step]);
    different += moved.Get(2, i) != exact.Get(2, i);
  }
  // Two of the four yellow steps are inner ones, and each of their patches has to move: 64 of 128.
  EXPECT_EQ(different, exact.GetCols() / 2);
  // If four channels take `values`, CMYK has none left for black.
  EXPECT_ERROR(7, MakeAxisGridPatches(kColorCMYK, values, 4, black, 0));
}

// The expected patches come from a program of its own that draws as the first charts were drawn.
TEST(MadePatches, RandomOnesNeverChange) {
  // A last patch such as 999 or 299 depends on the draws before it, so one draw more or less in
  // the sequence shows there. With corners in RGB, patch 8 is the first one after them.
  const struct {
    BVMatrix patches;
    i32 patch;
    const char* values;
  } cases[] = {
      {CreatePredefinedChart(8), 8, "180.864546 77.496098 219.147203"},
      {CreatePredefinedChart(8), 999, "28.108816 240.666430 174.238105"},
      {CreatePredefinedChart(9), 16, "70.927273 30.390627 85.940080 13.580958"},
      {CreatePredefinedChart(9), 9999, "0.438643 73.732446 38.895509 25.127993"},
      {CreatePredefinedChart(10), 999, "39.518365 104.981238 29.339345"},
      {MakeRandomPatches(kColorRGB, 300, kWithCorners | kFarFromOthers, 7), 8,
       "83.596243 154.231846 200.444973"},
      {MakeRandomPatches(kColorRGB, 300, kWithCorners | kFarFromOthers, 7), 299,
       "65.672789 186.215231 45.407176"},
      {MakeRandomPatches(FourCC("6CLR"), 60, kFourInksAtMost | kElevenLevels, 0), 59,
       "40.000000 80.000000 20.000000 0.000000 30.000000 0.000000"},
  };
  for (const auto& c : cases) {
    // "%f" gives six decimals, which is stricter for these values than the "%g" of GetPatch.
    EXPECT_STREQ(c.patches.GetColumn(c.patch).ToText("%f", " ").CStr(), c.values);
  }
  // With room for only four patches, the corners are cut off in grid order and nothing is drawn.
  EXPECT_EQ(MakeRandomPatches(kColorRGB, 4, kWithCorners, 0),
            MakeGridPatches(kColorRGB, 2).SubMatrix(0, 0, 3, 4));
  // The sign of the second argument makes no difference.
  EXPECT_EQ(MakeRandomPatch(kColorRGB, 5, 400, 0), MakeRandomPatch(kColorRGB, -5, 400, 0));
  // The sum is brought to the limit of 50, with a tolerance for rounding.
  EXPECT_NEAR(MakeRandomPatch(kColorCMYK, 3, 50, 0).GetSum(), 50, 1e-9);
}

TEST(MadePatches, FillUp) {
  BVMatrix set = MakeGridPatches(kColorCMYK, 2);
  const BVMatrix corners = set;
  // The set already has 16 patches, more than the 10 asked for, and must neither shrink nor
  // change.
  FillRandomPatches(set, 10, 400, 0);
  EXPECT_EQ(set, corners);
  FillRandomPatches(set, 30, 300, kFarFromOthers);
  EXPECT_EQ(set.SubMatrix(0, 0, 4, 16), corners);
  // Only the added patches obey the limit of 300. The corners that were there before stay, even
  // the one with a sum of 400.
  for (i32 i = 16; i < 30; ++i) EXPECT_LE(set.GetColumn(i).GetSum(), 300 + 1e-9);
  // Three rows do not fit the four channels of CMYK. The set must come out of the error with its
  // size unchanged.
  BVMatrix wrong(3, 2, kColorCMYK);
  EXPECT_ERROR(23, FillRandomPatches(wrong, 5, 400, 0));
  EXPECT_EQ(wrong.GetCols(), 2);
}

// The count includes both ends, even if flags then drop them: 3 without first and last leaves 50.
// A single patch lies in the middle. With both ends dense, a quarter of the way becomes 3 / 16 - 2
// / 64 = 0.15625, hence 15.625. Dense start and dense end are no mirror images, as their middle
// patches show.
TEST(MadePatches, Ramps) {
  const BVVector start(1, kColorGray, 0.0), end(1, kColorGray, 100.0);
  const struct {
    i32 count;
    u32 flags;
    const char* values;
  } cases[] = {
      {3, 0, "0 50 100"},
      {3, kWithoutFirst | kWithoutLast, "50"},
      {1, 0, "50"},
      {1, kWithoutFirst | kWithoutLast, ""},
      {3, kDenseStart, "0 32.9877 100"},
      {3, kDenseEnd, "0 62.1071 100"},
      {5, kDenseStart | kDenseEnd, "0 15.625 50 84.375 100"},
  };
  for (const auto& c : cases) {
    const BVMatrix ramp = MakeRampPatches(start, end, c.count, c.flags);
    // An empty ramp has no row to read, so it is compared as empty text.
    EXPECT_STREQ(ramp.IsEmpty() ? "" : ramp.GetRow(0).ToText("%g", " ").CStr(), c.values);
  }
  // The two ends have one and two channels.
  EXPECT_ERROR(23, MakeRampPatches(start, BVVector(2), 3, 0));
  // Two steps without the first leave one patch for each ink at its full value, in channel order.
  const BVMatrix inks = MakeChannelRampPatches(kColorCMYK, 2, kWithoutFirst);
  EXPECT_EQ(inks.GetCols(), 4);
  EXPECT_EQ(GetPatch(inks, 1), "0 100 0 0");
}

}  // namespace
