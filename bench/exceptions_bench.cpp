// What colour exceptions cost: for each colour of a link table, and for the pixels of a picture
// some of whose colours are replaced.
#include <algorithm>
#include <benchmark/benchmark.h>
#include <cmath>
#include <vector>

#include "chart/model/ColorSet.h"
#include "color/space/ColorTrafo.h"
#include "color/table/LinkGenericTrafo.h"
#include "link/ColorException.h"
#include "link/ReplaceColorTrafo.h"

namespace {

using enum BVExceptionFlags::Flag;

// All nodes of a table with 9 points for each ink, on one core.
void Exceptions_Nodes(benchmark::State& state, u32 srcType, u32 flags) {
  BVColorException exception(srcType, kColorCMYK);
  exception.SetFlags(flags);
  // That makes 17 * 17 * 17 = 4913 colours for RGB and 9 to the fourth power = 6561 for CMYK, near
  // enough in number to compare.
  const BVMatrix nodes = MakeGridPatches(srcType, srcType == kColorRGB ? 17 : 9);
  BVArray<BVVector> sources, results;
  for (i32 i = 0; i < nodes.GetCols(); ++i) {
    sources.Add(nodes.GetColumn(i));
    // Imitates what a link would give: the plain conversion to CMYK with each ink at nine tenths.
    // It is worked out here so that the timed loop holds nothing but the exceptions.
    results.Add(ConvertColor(kColorCMYK, sources.GetAt(i)) * 0.9);
  }
  for (auto _ : state) {
    for (i32 i = 0; i < sources.GetCount(); ++i) {
      benchmark::DoNotOptimize(exception.ApplyExceptions(sources.GetAt(i), results.GetAt(i)));
    }
  }
  // The rate is colours * 1e-9 for each second, and its inverse is nanoseconds for each colour.
  // Ten iterations over 6561 colours in 0.06561 s show 1000.
  state.counters["ns a colour"] =
      benchmark::Counter(static_cast<double>(state.iterations()) * sources.GetCount() * 1e-9,
                         benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}
constexpr u32 kUsual = PureWhite | PureBlack | PurePrimaries | PureSecondaries | Duplex |
                       LinearizeGray | FullCMY | MaxCMY;
// Without flags this is the base that the other cases are compared with.
BENCHMARK_CAPTURE(Exceptions_Nodes, CMYK_None, kColorCMYK, 0);
BENCHMARK_CAPTURE(Exceptions_Nodes, CMYK_PureBlack, kColorCMYK, PureBlack);
BENCHMARK_CAPTURE(Exceptions_Nodes, CMYK_Usual, kColorCMYK, kUsual);
BENCHMARK_CAPTURE(Exceptions_Nodes, CMYK_Purify, kColorCMYK, kUsual | Purify);
BENCHMARK_CAPTURE(Exceptions_Nodes, CMYK_Filter, kColorCMYK, kUsual | FilterExceptions);
BENCHMARK_CAPTURE(Exceptions_Nodes, RGB_Usual, kColorRGB, kUsual);

// A picture with flat areas in brand colours, through a link with so many rules and without.
template <class Sample>
void Replace_Pixels(benchmark::State& state) {
  constexpr i32 kPixels = 1 << 20;
  // The largest value of the sample type: 255 for u8, 65535 for u16.
  constexpr double kFull = static_cast<Sample>(-1);
  const i32 rules = static_cast<i32>(state.range(0));
  const BVPtr<BVLinkGenericTrafo> link = BVNew<BVLinkGenericTrafo>();
  link->SetTrafo(BVNew<BVDefaultColorTrafo>(kColorRGB, kColorCMYK).Get(), 17);
  BVReplaceColorTrafo trafo(link.Get(), false);
  for (i32 i = 0; i < rules; ++i) {
    // Reds are spread evenly below 255: ten rules give 0, 25.5 and so on up to 229.5. The first
    // rule is for (0, 40, 200), the colour of the flat areas below.
    trafo.AddColor(BVVector(3, kColorRGB, 255.0 * i / rules, 40, 200),
                   BVVector(4, kColorCMYK, i % 100, 50, 0, 0), BVReplaceColorTrafo::kInstead, 1);
  }
  std::vector<Sample> pixels(3 * kPixels), inks(4 * kPixels);
  for (i32 i = 0; i < kPixels; ++i) {
    Sample* pixel = &pixels[static_cast<u32>(3 * i)];
    // Of 1200 pixels in a row the first 300 are flat, so about a quarter of the picture has the
    // first rule's colour.
    const bool isFlat = i / 300 % 4 == 0;
    for (i32 c = 0; c < 3; ++c) {
      // Stays between 0.1 and 0.9 of the full range. The whole-number division by 4096 shifts the
      // phase from one stretch of 4096 pixels to the next.
      const double wave = 0.5 + 0.4 * std::sin((i % 4096 + 300 * c) * 0.02 + i / 4096);
      pixel[c] = static_cast<Sample>((isFlat ? (c == 0   ? 0
                                                : c == 1 ? 40
                                                         : 200) /
                                                   255.0
                                             : wave) *
                                     kFull);
    }
  }
  // With no rules the link runs by itself, so Arg(0) shows the price of the pixels without
  // replacement.
  BVTrafo& used = rules ? static_cast<BVTrafo&>(trafo) : *link;
  for (auto _ : state) {
    // Decided when the template is compiled, so that Convert8 is never handed u16 pointers, nor
    // Convert16 u8 ones.
    if constexpr (sizeof(Sample) == 1) {
      used.Convert8(kPixels, 1, pixels.data(), inks.data(), 0, 0);
    } else {
      used.Convert16(kPixels, 1, pixels.data(), inks.data(), 0, 0);
    }
  }
  state.counters["MPixel/s"] = benchmark::Counter(
      static_cast<double>(state.iterations()) * kPixels * 1e-6, benchmark::Counter::kIsRate);
}
void Replace_8Bits(benchmark::State& state) {
  Replace_Pixels<u8>(state);
}
void Replace_16Bits(benchmark::State& state) {
  Replace_Pixels<u16>(state);
}
BENCHMARK(Replace_8Bits)->Arg(0)->Arg(1)->Arg(10)->Arg(200);
BENCHMARK(Replace_16Bits)->Arg(0)->Arg(1)->Arg(10)->Arg(200);

}  // namespace
