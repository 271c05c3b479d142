// Loading and writing measurements of 10,000 patches: CMYK and spectra.
#include <benchmark/benchmark.h>

#include "base/io/TinyXMLWriter.h"
#include "chart/format/CxFWriter.h"
#include "chart/model/ColorChart.h"
#include "color/space/ColorTypes.h"

namespace {

// Builds one chart of 10,000 patches with four inks and a spectrum each, turns it into CxF or
// CGATS text, and times reading and writing that text. The chart is made on first use and shared
// by the benchmarks, and the text to be read is made ahead of the timed loop. Inks run from 0 to
// 100 and repeat after 101 patches, spectra from 0 to 0.996.
const BVColorChart& GetChart() {
  static const BVColorChart chart = [] {
    constexpr i32 kPatches = 10000;
    BVMatrix device(4, kPatches, kColorCMYK), spectra(kSpectrumSize, kPatches, kColorReflectance);
    for (i32 i = 0; i < kPatches; ++i) {
      for (i32 j = 0; j < 4; ++j) device.At(j, i) = (i * 7 + j * 13) % 101;
      for (i32 j = 0; j < kSpectrumSize; ++j) spectra.At(j, i) = ((i + j * 31) % 997) / 1000.0;
    }
    return BVColorChart(device, spectra);
  }();
  return chart;
}

BVString WriteCxF() {
  return BVCxFWriter(GetChart().GetAllData(), GetChart().GetInfo()).GetDocument()->ToString();
}

void Chart_Read(benchmark::State& state, const BVString& text) {
  // The chart is built and destroyed within each iteration, so both count in the time.
  for (auto _ : state) benchmark::DoNotOptimize(BVColorChart(text).GetDataCount());
  state.SetBytesProcessed(state.iterations() * text.GetLength());
}
void Chart_ReadCxF(benchmark::State& state) {
  Chart_Read(state, WriteCxF());
}
void Chart_ReadCGATS(benchmark::State& state) {
  Chart_Read(state, GetChart().WriteIT8());
}
BENCHMARK(Chart_ReadCxF)->Unit(benchmark::kMillisecond);
BENCHMARK(Chart_ReadCGATS)->Unit(benchmark::kMillisecond);

void Chart_WriteCxF(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(WriteCxF().GetLength());
}
BENCHMARK(Chart_WriteCxF)->Unit(benchmark::kMillisecond);

}  // namespace
