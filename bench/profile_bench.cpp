// Profiles of printers out of a measured chart, tables of 33 points included.
#include <benchmark/benchmark.h>

#include "base/platform/Parallel.h"
#include "chart/generate/PatchSetGenerator.h"
#include "color/separation/ColorSeparation.h"
#include "device/model/Press_test.h"
#include "device/profile/ICCProfilePrtr.h"

namespace {

// Times building a CMYK printer profile from a chart, with the separation and all tables
// calculated anew in each round. The patches and their values, which a test press supplies, are
// made before the loop. The argument limits the workers, and the limit is set back to 0 at the
// end.
void Profile_Printer(benchmark::State& state) {
  TestPress press;
  const BVMatrix device = BVPatchSetGenerator().MakeProfilingPatches(kColorCMYK, 1500, 1500);
  const BVMatrix measured = press.ApplyMatrix(device);
  const BVVector inks(4, kColorCMYK, 100, 100, 100, 100);
  SetWorkerLimit(static_cast<i32>(state.range(0)));
  for (auto _ : state) {
    BVICCProfilePrtr profile;
    profile.SetSeparation(NewColorSeparation("GCR", inks, 0, 100, 300).Get(), false);
    profile.CalcPrtrTablesFromData(device, measured, {17, 17, 17, 33, 33, 33, 17});
  }
  SetWorkerLimit(0);
}
BENCHMARK(Profile_Printer)->Arg(1)->Arg(0)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
