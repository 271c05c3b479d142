// Links that stay on one device: they limit inks, share them between light and dark versions, or
// make tones even.
#include <algorithm>

#include "base/core/Error.h"
#include "base/core/Progress.h"
#include "color/curve/LinearizationTools.h"
#include "color/space/Colors.h"
#include "color/space/InkLimitTrafo.h"
#include "device/ink/InkSplitTrafo.h"
#include "device/model/ColorInterpolation.h"
#include "device/profile/ICCProfileAuto.h"
#include "device/profile/ICCProfileLink.h"
#include "math/trafo/TrafoList.h"
#include "profiler/calc/LinkOptions.h"
#include "profiler/calc/Profiler.h"

namespace {

// Makes two kinds of links: one holds inks to limits, the other spreads them over solid and light
// versions. The limits are settings of a single trafo that is sampled into the link. Splitting
// first builds a model of the device if there are usable measurements, then fills a channel matrix
// and the curves of the pairs, and may linearize the result before it is sampled. Both assign
// result_ as their last step, so an error raised on the way skips the assignment.
constexpr char kSource[] = "BVTNRProfiler";
constexpr i32 kCurveEntries = 256;

// The most of each ink; the numbers tell how many there are.
BVVector ReadChannelLimits(BVTNRProfiler& profiler) {
  BVVector limits = GetVectorOption(profiler, "InkLimitChannel", "100 100 100 100", true);
  // Three numbers such as "70 100 100" give a type of three channels, and unless RGB is asked for,
  // the link takes that type.
  limits.SetType(BVColors::GetDeviceColorType(limits.GetDim()));
  return limits;
}

}  // namespace

void BVTNRProfiler::CalcInkLimitDeviceLinkProfile(BVProgress* progress) {
  BVSubProgress part(progress, 0, 1);
  const BVPtr<BVICCDeviceProfileLink> link = BVNew<BVICCDeviceProfileLink>();
  SetHeaderAndTags(*link);
  link->SetSequenceDescription();

  constexpr double kNoLimit = 400;
  // Just the exact word "clip" chooses the plain trafo; other values, the default "0" among them,
  // get the scaled one. Both start from kNoLimit until InkTotal is set below.
  const BVPtr<BVInkLimitTrafo> limit = GetOption("InkLimitMode", "0") == "clip"
                                           ? BVNew<BVInkLimitTrafo>(kNoLimit)
                                           : BVNew<BVScaledInkLimitTrafo>(kNoLimit);
  const BVVector channels = ReadChannelLimits(*this);
  limit->SetChannelClip(channels);
  limit->SetInkTotal(GetNumberOption("InkTotal", "400", true));
  limit->SetChannelLimits(GetVectorOption(*this, "InkMax", "100 100 100 100", true));
  // InkLimitRGB overrides the type of the channel limits. The grid size is looked up for this
  // type, so it has to be settled before the table is made.
  const u32 type = GetIntOption("InkLimitRGB") != 0 ? u32{kColorRGB} : channels.GetType();
  limit->SetColorType(type);

  SetDeviceLinkLut(*link, limit.Get(), kCurveEntries, kCurveEntries, GetGridSizes(type).a2b0, false,
                   &part);
  CalcColorants(*link, kSrcColorants);
  CalcColorants(*link, kDstColorants);
  *result_ = *link;
}

namespace {

// Each group has a solid and a light ink and four parameters: numbers, or "Auto" or -1 for what is
// to be found out with a model of the device, and -60 where that may be 60 at most. Without a model
// it is what suits most pairs.
void SetSplitCurves(BVTNRProfiler& profiler, BVInkSplitTrafo& split, BVTrafo* device) {
  constexpr i32 kGroup = 6;
  constexpr double kSearched[] = {100, -100, -100, -100}, kUsual[] = {30, 100, 50, 60};
  const BVArray<BVString> words = profiler.GetOption("InkSplitCurves").Split();
  // The loop stops before a group that is cut short, so leftover words at the end are ignored.
  for (i32 i = 0; i + kGroup <= words.GetCount(); i += kGroup) {
    const i32 solid = words.GetAt(i).ToInt(), light = words.GetAt(i + 1).ToInt();
    double p[4];
    bool isSearched = false;
    for (i32 k = 0; k < 4; ++k) {
      const BVString& word = words.GetAt(i + 2 + k);
      p[k] = word.ToDouble();
      const bool isFree = word.CompareNoCase("Auto") == 0 || p[k] == -1;
      // Numbers from 0 up are kept. With a model a negative limit stays as well: "Auto -60 50 60"
      // becomes 100, -60, 50, 60 with a model, but 30, 100, 50, 60 without one.
      if (!isFree && p[k] >= 0) continue;
      if (!device) {
        p[k] = kUsual[k];
      } else if (isFree) {
        p[k] = kSearched[k];
      }
      // One searched parameter sends the whole group to the optimizer, fixed numbers included.
      // Without a model this stays false and CalcSplitCurve() gets the numbers.
      isSearched = device != nullptr;
    }
    // Inks count from 0, so a model of four inks knows nothing of a light ink 4.
    if (isSearched && std::max(solid, light) >= device->GetSrcDim()) {
      BVRaise(BVError::ArgErr, kSource, __LINE__, "inks are to be split that were not measured");
    }
    if (solid == light) p[2] = p[3] = p[1];
    split.SetSplitPair(-1, solid, light, 1);
    if (isSearched) {
      profiler.Log(
          "CalcInkSplitDeviceLinkProfile() optimize ink splitting based on profiling data");
      split.OptimizeSplitCurve(device, solid, light, {p[0], p[1], p[2], p[3], -1});
    } else {
      profiler.Log(
          "CalcInkSplitDeviceLinkProfile() calculate ink splitting curves based on parameters");
      split.CalcSplitCurve(solid, light, p[0], p[1], p[2], p[3]);
    }
  }
}

// The numbers of channels on both sides, then pairs of a destination and the source that feeds it.
void SetChannelMap(const BVArray<i32>& map, BVInkSplitTrafo& split) {
  constexpr i32 kMostChannels = 15;
  // Fewer than two numbers leave both counts at 0 and end in the same error as a bad count. The
  // check comes before ResetMatrix(), so a huge count can't set the size of a matrix.
  const i32 sources = map.GetCount() > 1 ? map.GetAt(0) : 0;
  const i32 destinations = map.GetCount() > 1 ? map.GetAt(1) : 0;
  if (sources < 1 || destinations < 1 || std::max(sources, destinations) > kMostChannels) {
    BVRaise(BVError::ArgErr, kSource, __LINE__, "InkSplitChannels names no channels");
  }
  split.ResetMatrix(sources, destinations);
  for (i32 i = 2; i < map.GetCount(); i += 2) {
    // "4 6 4 0 5 1" makes six channels from four and feeds channel 4 from source 0 and channel 5
    // from source 1. A last destination without a partner takes source 0.
    split.SetFactor(i + 1 < map.GetCount() ? map.GetAt(i + 1) : 0, map.GetAt(i), 1);
  }
}

}  // namespace

void BVTNRProfiler::CalcInkSplitDeviceLinkProfile(BVProgress* progress) {
  BVPtr<BVTrafo> device;
  // A model needs one measurement for each patch, of a known type. Otherwise device stays null,
  // which the "Auto" channels below refuse and the rest works without.
  if (run_.device.GetCols() > 0 && run_.device.GetCols() == run_.measured.GetCols() &&
      BVColors::IsKnownType(run_.measured.GetType())) {
    // Worked on as copies, so run_ keeps the data as given.
    BVMatrix inks = run_.device, measured = run_.measured, adaptation;
    ProcessDataOptions(inks, measured, adaptation, nullptr);
    device = NewColorInterpolationTrafo(inks, measured, kCoarseModel);
  }

  const BVPtr<BVInkSplitTrafo> split = BVNew<BVInkSplitTrafo>();
  u32 flags = GetOption("InkSplitPreserveChannels", "1", true).ToInt() != 0
                  ? u32{BVInkSplitTrafo::kWithDiagonal}
                  : 0;
  const BVString channels = GetOption("InkSplitChannels");
  if (channels == "Auto") {
    if (!device) BVRaise(BVError::PtrInvalid, kSource, __LINE__, "there are no measurements");
    const BVString space = GetOption("SrcSpace", "CMYK", true);
    i32 sources = 0;
    // A named space fixes the number of sources; with "Auto" it starts at 0 and is left to Calc().
    if (space == "Auto") {
      flags |= BVInkSplitTrafo::kPairsAlone | BVInkSplitTrafo::kPrimariesFirst |
               BVInkSplitTrafo::kTrimSources;
    } else {
      const u32 type = BVColors::GetTypeFromName(space);
      sources = BVColors::GetChannelCount(type);
      flags |= BVInkSplitTrafo::kKeepPrimaries;
      if (type == kColorCMYK) flags |= BVInkSplitTrafo::kPrimariesFirst;
    }
    split->SetFlags(flags);
    split->ResetMatrix(sources, device->GetSrcDim());
    split->Calc(device.Get(), kAllChannels, {100, -100, -100, -100, -100});
  } else {
    split->SetFlags(flags | BVInkSplitTrafo::kKeepPrimaries);
    SetChannelMap(BVArray<i32>(channels), *split);
    if (run_.trafo)
      split->SetSplitCurves(NewLinearizationFromTrafo(run_.trafo.Get()).GetOrNull(), false);
    // Pairs from InkSplitCurves come last, after the map has set the channels and run_.trafo, if
    // there is one, has given its curves.
    SetSplitCurves(*this, *split, device.GetOrNull());
  }

  const BVString even = GetOption("InkSplitLinearization");
  // Linearizing needs the model, so without measurements the option has no effect and no message.
  // Text that is no number is just logged, and the link is made all the same.
  if (device && even.ToInt() != 0) {
    Log("CalcInkSplitDeviceLinkProfile() linearize input curves");
    split->CalcLinearization(device.Get(), ReadChannelLimits(*this));
  } else if (device && !even.IsEmpty()) {
    Log("CalcInkSplitDeviceLinkProfile() 'InkSplitLinearization' unsupported value");
  }

  const BVPtr<BVICCProfileAuto> profile = BVNew<BVICCProfileAuto>();
  SetHeaderAndTags(*profile);
  const BVPtr<BVTrafoList> chain = BVNew<BVTrafoList>();
  split->AppendTrafos(chain.Get());
  // Without a mode curves do everything, and the grid only leads to more channels.
  const i32 gridSize =
      split->GetSplitMode() == BVInkSplitTrafo::kPlain ? 2 : GetGridSizes(split->GetSrcType()).a2b0;
  profile->SetTrafo(chain.Get(), gridSize, kCurveEntries, kCurveEntries, progress);
  CalcColorants(*profile, kSrcColorants);
  // The model goes with the destination colorants alone, as it takes the inks that leave the link,
  // not those that enter it.
  CalcColorants(*profile, kDstColorants, device);
  *result_ = *profile;
}
