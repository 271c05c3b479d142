// Pixels through link tables, beside Little CMS with the same profiles and grids: both convert the
// same 16 million pixels in turn, each on one core.
#include <benchmark/benchmark.h>
#include <cmath>
#include <ctime>
#include <lcms2.h>
#include <random>
#include <vector>

#include "base/io/FileSpec.h"
#include "color/table/LinkGenericTrafo.h"
#include "color/table/LinkLoops.h"
#include "icc/profile/ICCProfile.h"
#include "icc/trafo/ConcatProfiles.h"
#include "math/trafo/TrafoList.h"

namespace {

constexpr const char* kDisplay = "/usr/share/color/icc/sRGB.icc";
constexpr const char* kPress = "/usr/share/color/icc/ghostscript/default_cmyk.icc";
constexpr i32 kWidth = 4096, kPixels = kWidth * kWidth;

// Of this thread's processor time: other programs only take its turns.
template <class Work>
double GetSeconds(Work work) {
  const auto now = [] {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + 1e-9 * static_cast<double>(time.tv_nsec);
  };
  const double start = now();
  work();
  return now() - start;
}

// From a display or a press to a press, with a table of ours and one of Little CMS.
struct Conversion {
  explicit Conversion(i32 inputs) : inputs(inputs) {
    const char* source = inputs == 3 ? kDisplay : kPress;
    BVICCProfile first, second;
    first.ReadFile(BVFileSpec(source));
    second.ReadFile(BVFileSpec(kPress));
    const BVICCProfile* profiles[] = {&first, &second};
    const u32 intents[] = {1, 1};
    ConcatProfiles(chain, 2, profiles, intents);
    sourceProfile = cmsOpenProfileFromFile(source, "r");
    pressProfile = cmsOpenProfileFromFile(kPress, "r");
  }
  Conversion(const Conversion&) = delete;
  Conversion& operator=(const Conversion&) = delete;
  ~Conversion() {
    cmsCloseProfile(sourceProfile);
    cmsCloseProfile(pressProfile);
  }

  i32 GetGridSize() const { return inputs == 3 ? 33 : 17; }
  void Sample() { link.SetTrafo(&chain, GetGridSize()); }
  cmsHTRANSFORM NewLittleCMS(u32 bytes) const {
    const u32 source = inputs == 3 ? COLORSPACE_SH(PT_RGB) : COLORSPACE_SH(PT_CMYK);
    return cmsCreateTransform(
        sourceProfile, source | CHANNELS_SH(static_cast<u32>(inputs)) | BYTES_SH(bytes),
        pressProfile, COLORSPACE_SH(PT_CMYK) | CHANNELS_SH(4) | BYTES_SH(bytes),
        INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_GRIDPOINTS(GetGridSize()));
  }

  i32 inputs;
  BVTrafoList chain;
  BVLinkGenericTrafo link;
  cmsHPROFILE sourceProfile, pressProfile;
};

// A picture has soft changes, edges and some noise; the other kind is noise alone.
template <class Sample>
std::vector<Sample> MakePixels(i32 channels, bool isPicture, i32 count = kPixels) {
  std::vector<Sample> pixels(static_cast<u64>(count) * static_cast<u32>(channels));
  std::mt19937 random(1);
  u64 next = 0;
  for (i32 y = 0; y < count / kWidth; ++y) {
    for (i32 x = 0; x < kWidth; ++x) {
      const double shade = (x / 512 + y / 512) % 2 ? 0.3 : 0.6;
      for (i32 c = 0; c < channels; ++c) {
        const double noise = static_cast<double>(random()) / 4294967296.0;
        const double wave = std::sin((x + 300 * c) * 0.004) * std::cos((y - 200 * c) * 0.003);
        const double value = isPicture ? shade + 0.25 * wave + 0.02 * noise : noise;
        pixels[next++] = static_cast<Sample>(value * static_cast<Sample>(-1));
      }
    }
  }
  return pixels;
}

void Convert(BVTrafo& trafo, i32 count, const u8* src, u8* dst) {
  trafo.Convert8(count, 1, src, dst, 0, 0);
}
void Convert(BVTrafo& trafo, i32 count, const u16* src, u16* dst) {
  trafo.Convert16(count, 1, src, dst, 0, 0);
}

// The fastest of several runs of each side counts: other programs only make a run slower.
template <class Sample>
void Link(benchmark::State& state, i32 inputs, bool isPicture, bool isPlain) {
  Conversion conversion(inputs);
  conversion.Sample();
  cmsHTRANSFORM other = conversion.NewLittleCMS(sizeof(Sample));
  const std::vector<Sample> pixels = MakePixels<Sample>(inputs, isPicture);
  std::vector<Sample> result(4 * static_cast<u64>(kPixels));
  double ours = 1e9, theirs = 1e9;
  SetPlainLinkLoops(isPlain);
  for (auto _ : state) {
    const double seconds =
        GetSeconds([&] { Convert(conversion.link, kPixels, pixels.data(), result.data()); });
    ours = std::min(ours, seconds);
    theirs = std::min(
        theirs, GetSeconds([&] { cmsDoTransform(other, pixels.data(), result.data(), kPixels); }));
    state.SetIterationTime(seconds);
  }
  SetPlainLinkLoops(false);
  cmsDeleteTransform(other);
  state.counters["MPixel/s"] = kPixels / ours / 1e6;
  state.counters["LittleCMS"] = kPixels / theirs / 1e6;
  state.counters["Times"] = theirs / ours;
}

void Link_8Bits(benchmark::State& state, i32 inputs, bool isPicture, bool isPlain) {
  Link<u8>(state, inputs, isPicture, isPlain);
}
void Link_16Bits(benchmark::State& state, i32 inputs, bool isPicture, bool isPlain) {
  Link<u16>(state, inputs, isPicture, isPlain);
}
void SetUp(benchmark::internal::Benchmark* bench) {
  bench->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(Link_8Bits, RGBtoCMYK_Picture, 3, true, false)->Apply(SetUp);
BENCHMARK_CAPTURE(Link_8Bits, RGBtoCMYK_Random, 3, false, false)->Apply(SetUp);
BENCHMARK_CAPTURE(Link_8Bits, CMYKtoCMYK_Picture, 4, true, false)->Apply(SetUp);
BENCHMARK_CAPTURE(Link_8Bits, CMYKtoCMYK_Random, 4, false, false)->Apply(SetUp);
BENCHMARK_CAPTURE(Link_16Bits, RGBtoCMYK_Picture, 3, true, false)->Apply(SetUp);
BENCHMARK_CAPTURE(Link_16Bits, RGBtoCMYK_Random, 3, false, false)->Apply(SetUp);
BENCHMARK_CAPTURE(Link_16Bits, CMYKtoCMYK_Picture, 4, true, false)->Apply(SetUp);
BENCHMARK_CAPTURE(Link_16Bits, CMYKtoCMYK_Random, 4, false, false)->Apply(SetUp);
// Without the instructions of newer processors.
BENCHMARK_CAPTURE(Link_8Bits, RGBtoCMYK_Plain, 3, true, true)->Apply(SetUp);
BENCHMARK_CAPTURE(Link_8Bits, CMYKtoCMYK_Plain, 4, true, true)->Apply(SetUp);

// Several threads of the host through one table, each with a strip of the picture that stays in its
// cache: what they share is the table, not the memory.
void Link_Threads(benchmark::State& state) {
  constexpr i32 kStrip = 1 << 16, kRounds = 1000;
  static Conversion conversion(3);
  if (state.thread_index() == 0) conversion.Sample();
  const std::vector<u8> pixels = MakePixels<u8>(3, true, kStrip);
  std::vector<u8> result(4 * kStrip);
  for (auto _ : state) {
    for (i32 i = 0; i < kRounds; ++i) {
      Convert(conversion.link, kStrip, pixels.data(), result.data());
    }
  }
  const double pixelsDone = static_cast<double>(state.iterations()) * kRounds * kStrip;
  state.counters["MPixel/s"] = benchmark::Counter(pixelsDone / 1e6, benchmark::Counter::kIsRate);
}
BENCHMARK(Link_Threads)->Threads(1)->Threads(8)->UseRealTime()->Unit(benchmark::kMillisecond);

// Sampling a chain of profiles into a table.
void Link_Sample(benchmark::State& state) {
  Conversion conversion(static_cast<i32>(state.range(0)));
  double theirs = 1e9;
  for (auto _ : state) {
    state.SetIterationTime(GetSeconds([&] { conversion.Sample(); }));
    theirs = std::min(theirs, GetSeconds([&] { cmsDeleteTransform(conversion.NewLittleCMS(1)); }));
  }
  state.counters["LittleCMS ms"] = theirs * 1000;
}
BENCHMARK(Link_Sample)->Arg(3)->Arg(4)->UseManualTime()->Unit(benchmark::kMillisecond);

}  // namespace
