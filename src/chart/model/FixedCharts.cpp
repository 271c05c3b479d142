/*
 * Builds the device, Lab and gray values of test charts as matrices with a row for each channel
 * and a column for each patch. The CMYK, RGB and Lab builders create a ChartWriter with the exact
 * patch count, fill it in order with Add or at fixed places with Set and SetChannel, and hand the
 * matrix over with Take. Gray charts copy a list of steps. The multi-channel chart collects its
 * patches first, because their number depends on the inks. Patch order is part of the layout, so
 * the nesting of the loops matters.
 */
#include "chart/model/FixedCharts.h"

#include <algorithm>
#include <initializer_list>
#include <utility>
#include <vector>

#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

namespace {

using Steps = std::initializer_list<i32>;
constexpr Steps kNineSteps = {0, 10, 20, 30, 40, 55, 70, 85, 100};

// A chart that is written patch by patch, or at chosen places.
class ChartWriter {
 public:
  // The count must cover all patches written later, since Add and Set do not enlarge the matrix.
  ChartWriter(u32 type, i32 count) : chart_(BVColors::GetChannelCount(type), count, type) {}

  // Takes as many values as the type has channels, so d is ignored for three. Types with more than
  // four channels do not fit. Set does not move the place where Add goes on.
  void Set(i32 patch, double a, double b, double c, double d = 0) {
    const double values[] = {a, b, c, d};
    for (i32 i = 0; i < chart_.GetRows(); ++i) chart_.At(i, patch) = values[i];
  }
  void Add(double a, double b, double c, double d = 0) { Set(next_++, a, b, c, d); }
  // One channel alone; the others are 0 from the start.
  void SetChannel(i32 patch, i32 channel, double value) { chart_.At(channel, patch) = value; }
  // Moves the matrix out, so this has to be the last call on a writer.
  BVMatrix Take() { return std::move(chart_); }

 private:
  BVMatrix chart_;
  i32 next_ = 0;
};

// Cyan slowest, yellow fastest.
void AddBlock(ChartWriter& chart, Steps steps, i32 black) {
  for (const i32 c : steps) {
    for (const i32 m : steps) {
      for (const i32 y : steps) chart.Add(c, m, y, black);
    }
  }
}

// The steps get fewer as black grows: 729 + 216 + 125 + 125 + 64 = 1259 patches. Callers add a
// block at full black and include it in their count.
void AddECIBlocks(ChartWriter& chart) {
  AddBlock(chart, kNineSteps, 0);
  AddBlock(chart, {0, 10, 20, 40, 70, 100}, 20);
  AddBlock(chart, {0, 20, 40, 70, 100}, 40);
  AddBlock(chart, {0, 20, 40, 70, 100}, 60);
  AddBlock(chart, {0, 40, 70, 100}, 80);
}

// Blocks of blocks: red is the same within a block, green falls and blue runs across.
BVMatrix MakeRGBSheet(i32 blocks, i32 grays) {
  // For 3 blocks there are 9 steps and 27 patches a side. Row 10, column 20 lies one block down
  // and two across: red is step 3 * 1 + 2 = 5, or 159.375, green step 1 and blue step 2.
  const i32 steps = blocks * blocks, side = steps * blocks;
  const auto level = [](i32 i, i32 count) { return i * 255 / (count - 1.0); };
  ChartWriter chart(kColorRGB, side * side + grays);
  for (i32 a = 0; a < side; ++a) {
    for (i32 b = 0; b < side; ++b) {
      chart.Add(level(blocks * (a / steps) + b / steps, steps), level(a % steps, steps),
                level(b % steps, steps));
    }
  }
  for (i32 i = 0; i < grays; ++i) {
    const double gray = level(i, grays);
    chart.Add(gray, gray, gray);
  }
  return chart.Take();
}

BVMatrix MakeGrayChart(Steps steps) {
  BVMatrix chart(1, static_cast<i32>(steps.size()), kColorGray);
  // With a single channel the buffer is just one value after another, patch by patch.
  std::copy(steps.begin(), steps.end(), chart.GetBuffer());
  return chart;
}

// The full colours whose tints a multi-channel chart shows: each ink, red, green, blue and black.
// What the inks cannot make is empty.
BVVector GetRampColor(u32 type, i32 channels, i32 index) {
  if (index < channels) return BVColors::GetChannelDisplayColor(type, index);
  switch (index - channels) {
    case 0:
      return channels >= 3 ? ConvertColor(type, BVColors::GetRGBRed()) : BVVector();
    case 1:
      return channels >= 3 ? ConvertColor(type, BVColors::GetRGBGreen()) : BVVector();
    case 2:
      return channels >= 2 ? ConvertColor(type, BVColors::GetRGBBlue()) : BVVector();
    default:
      return channels >= 3 ? BVColors::GetBlack(type, BVColors::kThreeInks) : BVVector();
  }
}

}  // namespace

BVMatrix MakeCMYKECIBaseChart() {
  ChartWriter chart(kColorCMYK, 1286);
  AddECIBlocks(chart);
  AddBlock(chart, {0, 40, 100}, 100);
  return chart.Take();
}

BVMatrix MakeCMYKInterpolationChart() {
  // 1259 patches from the common blocks and 64 at full black.
  ChartWriter chart(kColorCMYK, 1323);
  AddECIBlocks(chart);
  AddBlock(chart, {0, 40, 70, 100}, 100);
  return chart.Take();
}

BVMatrix MakeCMYKLargeChart() {
  // Nine blocks of 729, 4 * 16 tints, two blocks of 8 corners and one patch of bare paper make
  // 6642.
  ChartWriter chart(kColorCMYK, 6642);
  for (const i32 black : kNineSteps) AddBlock(chart, kNineSteps, black);
  for (i32 channel = 0; channel < 4; ++channel) {
    for (const i32 tint : {2, 4, 6, 8, 15, 25, 35, 45, 55, 65, 75, 85, 92, 94, 96, 98}) {
      const auto value = [&](i32 i) { return i == channel ? tint : 0; };
      chart.Add(value(0), value(1), value(2), value(3));
    }
  }
  AddBlock(chart, {0, 100}, 0);
  AddBlock(chart, {0, 100}, 100);
  chart.Add(0, 0, 0, 0);
  return chart.Take();
}

BVMatrix MakeCMYK256Chart() {
  ChartWriter chart(kColorCMYK, 256);
  const auto level = [](i32 step) { return 100 * (step / 3.0); };
  for (i32 i = 0; i < 256; ++i) {
    // The bits of i are four digits of base 4, black highest, then cyan, magenta and yellow. For i
    // = 110, binary 01 10 11 10, the steps are black 1, cyan 2, magenta 3 and yellow 2.
    chart.Add(level(i >> 4 & 3), level(i >> 2 & 3), level(i & 3), level(i >> 6));
  }
  return chart.Take();
}

BVMatrix MakeCMYK224Chart() {
  constexpr i32 kFour[] = {0, 40, 70, 100}, kThree[] = {0, 40, 100}, kTwo[] = {0, 100};
  ChartWriter chart(kColorCMYK, 224);
  // The sheet has 14 rows of 16 patches. The first 8 rows hold the mixtures of four steps, without
  // black and with 40 %.
  for (i32 j = 0; j < 8; ++j) {
    for (i32 i = 0; i < 16; ++i) {
      chart.Set(16 * j + i, kFour[j % 4], kFour[3 - i % 4], kFour[i / 4], j < 4 ? 0 : 40);
    }
  }
  // Columns 0 to 8 of the last 6 rows. Everything after this goes into columns 9 to 15, so the
  // ranges must not overlap.
  for (i32 j = 0; j < 6; ++j) {
    for (i32 i = 0; i < 9; ++i) {
      chart.Set(128 + 16 * j + i, kThree[j % 3], kThree[2 - i % 3], kThree[i / 3], j < 3 ? 20 : 60);
    }
  }
  for (i32 j = 0; j < 4; ++j) {
    for (i32 i = 0; i < 4; ++i) {
      chart.Set(137 + 16 * j + i, kTwo[j % 2], kTwo[1 - i % 2], kTwo[i / 2], j < 2 ? 80 : 100);
    }
    for (i32 channel = 0; channel < 3; ++channel) {
      constexpr i32 kTints[] = {80, 60, 20, 10};
      chart.SetChannel(141 + 16 * j + channel, channel, kTints[j]);
    }
  }
  chart.Set(201, 100, 85, 85, 40);
  chart.Set(202, 80, 65, 65, 40);
  chart.Set(203, 60, 45, 45, 40);
  chart.Set(204, 40, 70, 70, 20);
  chart.Set(205, 20, 70, 70, 0);
  chart.Set(206, 10, 40, 40, 0);
  chart.Set(207, 0, 0, 0, 70);
  chart.Set(217, 100, 85, 85, 0);
  chart.Set(218, 80, 65, 65, 0);
  chart.Set(219, 60, 45, 45, 0);
  chart.Set(220, 40, 27, 27, 0);
  chart.Set(221, 20, 12, 12, 0);
  chart.Set(222, 10, 6, 6, 0);
  chart.Set(223, 0, 0, 0, 10);
  return chart.Take();
}

BVMatrix MakeCMYK500Chart() {
  constexpr i32 kFive[] = {0, 20, 40, 70, 100}, kFour[] = {0, 40, 70, 100};
  constexpr i32 kTints[] = {90, 80, 60, 50, 30, 10, 3}, kBlackTints[] = {90, 50, 30, 10, 7, 3};
  constexpr i32 kGrays[][3] = {{100, 85, 85}, {80, 65, 65}, {60, 45, 45},
                               {40, 27, 27},  {20, 12, 12}, {10, 6, 6}};
  ChartWriter chart(kColorCMYK, 500);
  // The sheet has 20 rows of 25 patches; the first 10 rows hold the mixtures of five steps.
  for (i32 j = 0; j < 10; ++j) {
    for (i32 i = 0; i < 25; ++i) {
      chart.Set(25 * j + i, kFive[j % 5], kFive[4 - i % 5], kFive[i / 5], j < 5 ? 0 : 20);
    }
  }
  for (i32 j = 0; j < 8; ++j) {
    for (i32 i = 0; i < 24; ++i) {
      // Yellow's index has two parts: the half of an 8-column group gives 0 or 2, the lower four
      // rows add 1. For i = 10, j = 5 the patch is 40, 40, 40 with 60 % black.
      chart.Set(250 + 25 * j + i, kFour[j % 4], kFour[3 - i % 4], kFour[i / 4 % 2 * 2 + j / 4],
                40 + 20 * (i / 8));
    }
    // Column 24, which the loop above leaves free: each bit of j drops one ink, from all four at
    // 100 % to black alone.
    chart.Set(274 + 25 * j, j & 1 ? 0 : 100, j & 2 ? 0 : 100, j & 4 ? 0 : 100, 100);
  }
  // The pieces of the last two rows interlock: cyan and yellow tints from 450, grays from 464,
  // magenta tints from 475, one mixture at 482, black tints from 483 and grays again from 489.
  for (i32 i = 0; i < 7; ++i) {
    chart.SetChannel(450 + i, 0, kTints[i]);
    chart.SetChannel(457 + i, 2, kTints[i]);
    chart.SetChannel(475 + i, 1, kTints[i]);
  }
  chart.Set(482, 10, 40, 40, 0);
  for (i32 i = 0; i < 6; ++i) {
    chart.SetChannel(483 + i, 3, kBlackTints[i]);
    const i32* gray = kGrays[i];
    chart.Set(464 + i, gray[0], gray[1], gray[2], 0);
    chart.Set(489 + i, gray[0], gray[1], gray[2], 20);
    // The lightest gray has no place with 40 or 60 % black: 470 + 5 would overwrite the first
    // magenta tint, and 495 + 5 lies past the last patch.
    if (i == 5) break;
    chart.Set(470 + i, gray[0], gray[1], gray[2], 40);
    chart.Set(495 + i, gray[0], gray[1], gray[2], 60);
  }
  return chart.Take();
}

BVMatrix MakeRGB756Chart() {
  return MakeRGBSheet(3, 27);
}

BVMatrix MakeRGBLargeChart() {
  return MakeRGBSheet(4, 64);
}

BVMatrix MakeRGBGrid17Chart() {
  ChartWriter chart(kColorRGB, 5508);
  // Step 16 would give 256, hence the limit.
  const auto level = [](i32 step) { return std::min(16 * step, 255); };
  for (i32 r = 0; r < 17; ++r) {
    for (i32 g = 0; g < 17; ++g) {
      for (i32 b = 0; b < 17; ++b) chart.Add(level(r), level(g), level(b));
    }
  }
  // Each ramp has 85 values, 0 to 252. This one and the six below add 595 patches to the 4913 of
  // the grid.
  for (i32 v = 0; v < 255; v += 3) chart.Add(v, v, v);
  for (const i32 others : {0, 255}) {
    for (i32 v = 0; v < 255; v += 3) chart.Add(v, others, others);
    for (i32 v = 0; v < 255; v += 3) chart.Add(others, v, others);
    for (i32 v = 0; v < 255; v += 3) chart.Add(others, others, v);
  }
  return chart.Take();
}

BVMatrix MakeLabChart(i32 steps) {
  const i32 planes = 9, planesPerRow = 3, side = planesPerRow * steps;
  // Nine planes of L stand three by three in a square, and one more row holds a ramp of L alone.
  // For 9 steps that is (81 + 3) * 9 = 756 patches.
  ChartWriter chart(kColorLab, (planes * steps + planesPerRow) * steps);
  for (i32 i = 0; i < planes; ++i) {
    for (i32 j = 0; j < steps; ++j) {
      for (i32 k = 0; k < steps; ++k) {
        const i32 row = i / planesPerRow * steps + j, col = i % planesPerRow * steps + k;
        chart.Set(side * row + col, 12.5 * i, std::min(j * 256 / (steps - 1.0) - 128, 127.0),
                  std::min(128 - k * 256 / (steps - 1.0), 127.0));
      }
    }
  }
  for (i32 i = 0; i < side; ++i) {
    chart.SetChannel(planes * steps * steps + i, 0, i * 100 / (side - 1.0));
  }
  return chart.Take();
}

BVMatrix MakeGray21Chart() {
  return MakeGrayChart(
      {0, 5, 10, 15, 20, 25, 30, 35, 40, 45, 50, 55, 60, 65, 70, 75, 80, 85, 90, 95, 100});
}

BVMatrix MakeECIGrayChart() {
  return MakeGrayChart(
      {0, 2, 4, 7, 10, 15, 20, 25, 30, 40, 45, 50, 60, 70, 75, 80, 85, 90, 95, 98, 100});
}

BVMatrix MakeMultiChannelChart(i32 channels, u32* rowLength) {
  constexpr i32 kRowLength = 25;
  constexpr double kTints[kRowLength] = {0,    0.02, 0.03, 0.05, 0.07, 0.1,  0.15, 0.2,  0.25,
                                         0.3,  0.35, 0.4,  0.45, 0.5,  0.55, 0.6,  0.65, 0.7,
                                         0.75, 0.8,  0.85, 0.9,  0.95, 0.98, 1};
  if (channels < 1 || channels > 15) {
    BVRaise(BVError::ArgErr, "BVPredefinedColorCharts", __LINE__);
  }
  const u32 type = BVColors::GetNCLRColorType(channels);
  std::vector<BVVector> patches;
  for (const bool withFourth : {false, true}) {
    if (withFourth && channels < 4) break;
    for (i32 i = 0; i < channels + 4; ++i) {
      BVVector color = GetRampColor(type, channels, i);
      if (!color.GetDim()) continue;
      // Set before the tint is applied, so the fourth ink rises along with the others. Each ramp
      // has 25 tints and fills one row.
      if (withFourth) color[3] = 100;
      for (const double tint : kTints) patches.push_back(color * tint);
    }
  }
  if (channels >= 2 && channels <= 8) {
    // More inks get fewer steps: 7 for two inks, 5 for four, 3 from six on.
    const i32 last = std::max(9 - channels, 3) - 1;
    BVArray<i32> place(channels);
    i32* step = place.GetBuffer();
    for (i32 i = 0; i >= 0;) {
      // Counted in steps: as percentages, sums of exactly 300 would fall on either side.
      i32 sum = 0;
      bool isCorner = true;
      BVVector color(channels, type);
      for (i32 k = 0; k < channels; ++k) {
        sum += step[k];
        isCorner = isCorner && (step[k] == 0 || step[k] == last);
        color[k] = 100 * (step[k] / static_cast<double>(last));
      }
      // More than 300 % is left out unless each ink is either empty or full: for four inks the
      // limit is 12 steps, yet the corner with 16 stays.
      if (isCorner || sum <= 3 * last) patches.push_back(color);
      // Counts like an odometer, last ink fastest: full digits go back to 0 and the next one to
      // the left advances. When all are full, i becomes -1 and the outer loop ends.
      for (i = channels - 1; i >= 0 && step[i] == last; --i) step[i] = 0;
      if (i >= 0) ++step[i];
    }
  }
  const i32 written = static_cast<i32>(patches.size());
  // Rounded up to whole rows. Two inks give 75 + 49 = 124 patches, so the chart has 125 and the
  // last stays without ink.
  BVMatrix chart(channels, (written + kRowLength - 1) / kRowLength * kRowLength, type);
  for (i32 i = 0; i < written; ++i) chart.SetColumn(i, patches[static_cast<u32>(i)]);
  if (rowLength) *rowLength = kRowLength;
  return chart;
}
