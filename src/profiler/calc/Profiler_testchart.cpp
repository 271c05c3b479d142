// New test charts. Their patches are handed over as a profile of named colours.
#include <iterator>

#include "base/core/Error.h"
#include "chart/generate/PatchSetGenerator.h"
#include "chart/model/ColorChart.h"
#include "chart/model/SortColors.h"
#include "color/space/Colors.h"
#include "device/profile/ICCProfileAuto.h"
#include "math/trafo/ChannelOrderTrafo.h"
#include "profiler/calc/Profiler.h"

namespace {

constexpr char kSource[] = "BVTNRProfiler";

}  // namespace

// Device values travel from run_ through the generator, back into the profile's channel order,
// then through the sorting into a named colour list whose colour side stays empty. result_ is
// assigned in the last statement, after the checks that can raise an error.
void BVTNRProfiler::CalcTestchartColors(BVProgress*) {
  const i32 minimum = GetIntOption("MinPatchCount");
  i32 maximum = GetIntOption("MaxPatchCount");
  const BVString order = GetOption("Order"), kind = GetOption("TestchartType", "Profiling");
  BVMatrix device = run_.device;
  u32 type = device.GetType();
  // Without usable device values the type comes from DCSDataType. The CMYK default is written back
  // as an option, so later code and later runs find it too. A name like Lab gives a type that is
  // no device's and ends in the error below.
  if (!BVColors::IsDeviceType(type)) {
    // The measurements of the chart come back to this profiler, often without names for the inks.
    if (GetOption("DCSDataType").IsEmpty()) SetOption("DCSDataType", "CMYK");
    type = BVColors::GetTypeFromName(GetOption("DCSDataType"));
    if (!BVColors::IsDeviceType(type))
      BVRaise(BVError::ArgErr, kSource, __LINE__, "no such device");
  }
  const BVPtr<BVChannelOrderTrafo> channels = NewChannelOrder();
  // The generator gets existing values in its own channel order. The forward transform further
  // down brings the new patches back, so both steps must stay a pair.
  if (channels && device.GetCols() > 0) device = channels->NewInverse()->ApplyMatrix(device);

  BVPatchSetGenerator generator(device, run_.measured);
  generator.SetInkTotal(GetNumberOption("InkTotal", "400", true));
  const struct {
    const char* name;
    BVMatrix (BVPatchSetGenerator::*make)(u32 type, i32 minimum, i32 maximum) const;
    i32 usualCount;
  } kKinds[] = {
      {"Profiling", &BVPatchSetGenerator::MakeProfilingPatches, 1000},
      {"Linearization", &BVPatchSetGenerator::MakeLinearizationPatches, 100},
      {"InkSplitting", &BVPatchSetGenerator::MakeInkSplittingPatches, 100},
  };
  const auto* row = std::begin(kKinds);
  while (row != std::end(kKinds) && !(kind == row->name)) ++row;
  if (row == std::end(kKinds)) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, "no such type of test chart");
  }
  // The usual count steps in when neither limit is positive: for Linearization 0 and 0 become a
  // maximum of 100, while a maximum of 300 stays 300.
  if (minimum <= 0 && maximum <= 0) maximum = row->usualCount;
  BVMatrix patches = (generator.*row->make)(type, minimum, maximum);
  if (channels) patches = channels->ApplyMatrix(patches);

  // Both orders are always the same for the same patches: a chart may be printed long before its
  // measurements come back.
  i32 stripLength = 0;
  // Case does not matter here, and other texts keep the generator's order. Strips are 20 patches
  // long by default, whereas Random passes a length of 0 to the same sorting.
  if (order.CompareNoCase("Strips") == 0) {
    stripLength = GetOption("StripLength", "20", true).ToInt();
    patches = SortColorSet(patches, stripLength, kOrderFixedStrips, nullptr);
  } else if (order.CompareNoCase("Random") == 0) {
    patches = SortColorSet(patches, stripLength, kOrderFixedStrips, nullptr);
  }

  const BVPtr<BVICCProfileAuto> profile = BVNew<BVICCProfileAuto>();
  SetMeasurementTags(*profile, patches, BVMatrix(), kProcessedData);
  SetHeaderAndTags(*profile);
  profile->SetNamedColors(BVColorChart(patches, BVMatrix()));
  *result_ = *profile;
}
