// How long it takes to make a device link out of two profiles, from reading them to a table that is
// ready for pixels: beside Little CMS where that can do the same, and with inks that are searched
// anew for every colour of the table.
#include <benchmark/benchmark.h>
#include <lcms2.h>

#include "base/io/FileSpec.h"
#include "color/cie/ICCIntent.h"
#include "color/table/LinkGenericTrafo.h"
#include "link/DeviceLink.h"
#include "match/ICCTrafoMgr.h"

namespace {

constexpr const char* kDisplay = "/usr/share/color/icc/sRGB.icc";
constexpr const char* kPress = "/usr/share/color/icc/ghostscript/default_cmyk.icc";

const char* GetSource(bool isPress) {
  return isPress ? kPress : kDisplay;
}
i32 GetGridSize(bool isPress) {
  return isPress ? 17 : 33;
}

void DeviceLink_Ours(benchmark::State& state, bool fromPress, u32 linkType) {
  for (auto _ : state) {
    const auto chain = NewDeviceLinkFromFiles(BVFileSpec(GetSource(fromPress)), BVFileSpec(kPress),
                                              kIntentRelative, linkType);
    const BVPtr<BVLinkGenericTrafo> link = BVNew<BVLinkGenericTrafo>();
    link->SetTrafo(chain.Get(), GetGridSize(fromPress));
    benchmark::DoNotOptimize(link);
  }
}

void DeviceLink_LittleCMS(benchmark::State& state, bool fromPress) {
  const u32 source = fromPress ? TYPE_CMYK_16 : TYPE_RGB_16;
  for (auto _ : state) {
    cmsHPROFILE first = cmsOpenProfileFromFile(GetSource(fromPress), "r");
    cmsHPROFILE second = cmsOpenProfileFromFile(kPress, "r");
    cmsHTRANSFORM transform =
        cmsCreateTransform(first, source, second, TYPE_CMYK_16, INTENT_RELATIVE_COLORIMETRIC,
                           cmsFLAGS_GRIDPOINTS(GetGridSize(fromPress)));
    benchmark::DoNotOptimize(transform);
    cmsDeleteTransform(transform);
    cmsCloseProfile(first);
    cmsCloseProfile(second);
  }
}

BENCHMARK_CAPTURE(DeviceLink_Ours, RGB_ByProfile, false, kLinkByProfile)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(DeviceLink_LittleCMS, RGB, false)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(DeviceLink_Ours, CMYK_ByProfile, true, kLinkByProfile)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(DeviceLink_LittleCMS, CMYK, true)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(DeviceLink_Ours, RGB_KeepSeparation, false, kLinkKeepSeparation)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK_CAPTURE(DeviceLink_Ours, CMYK_KeepSeparation, true, kLinkInkControl)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

// What a page pays for a transform that is there already.
void Cache_Lookup(benchmark::State& state) {
  const auto read = [](const char* path) {
    const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
    profile->ReadFile(BVFileSpec(path));
    return profile;
  };
  BVTrafoRequest request;
  request.chain.steps.Add({read(kDisplay), kIntentRelative});
  request.chain.steps.Add({read(kPress), kIntentRelative});
  static const BVPtr<BVICCTrafoMgr> cache = BVNew<BVICCTrafoMgr>();
  for (auto _ : state) benchmark::DoNotOptimize(cache->GetTrafo(request));
}
BENCHMARK(Cache_Lookup)->Threads(1)->Threads(8)->UseRealTime();

}  // namespace
