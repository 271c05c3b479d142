// Device links straight from two profiles, for hosts that need no settings.
#include <algorithm>

#include "api/DataSet.h"
#include "api/ProfilerFrame.h"
#include "chart/model/PredefinedCharts.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/InkLimitTrafo.h"
#include "device/inverse/InvColorTrafoBuilder.h"
#include "device/model/ColorInterpolation.h"
#include "device/profile/DefaultProfiles.h"
#include "device/profile/ICCProfileLink.h"
#include "link/ColorListLink.h"
#include "link/DeviceLink.h"
#include "math/trafo/TrafoList.h"

namespace {

constexpr const char* kSource = "LinkProfiles";

// With the names of both profiles: conversions ask a link for its devices.
void WriteLink(const BVFileSpec& file, BVTrafo* link, const BVFileSpec& source,
               const BVFileSpec& destination, i32 gridPoints, i32 intent, BVProgress* progress) {
  constexpr i32 kCurveEntries = 256;
  BVICCDeviceProfileLink profile;
  profile.SetDescription(file.GetName());
  profile.SetCopyright(GetProfileCopyright());
  // A link carries the sequence of its profiles, from which its source and destination are later
  // found again.
  profile.SetSequenceDescription();
  BVICCProfile first, last;
  // Both profiles are read here only for their identity; the conversion itself is already in link.
  first.ReadFile(source);
  last.ReadFile(destination);
  profile.SetSequenceIdentifiers(&first, nullptr, &last);
  profile.SetRenderingIntent(intent);
  // Samples the link on the grid, which can take long and can be cancelled through progress.
  SetDeviceLinkLut(profile, link, kCurveEntries, kCurveEntries, gridPoints, false, progress);
  // Written last, so a cancelled or failed calculation leaves no file.
  profile.WriteFile(file);
}

// The same as a smooth model, from the patches of a chart. Between these it would print more than
// the link ever does.
BVPtr<BVTrafo> Resample(BVTrafo& link, BVProgress* progress) {
  // The chart is in CMYK, so the link passed in must take CMYK. Callers check this first.
  const BVMatrix source = CreatePredefinedChart(kChartCMYKInterpolation);
  const BVMatrix result = link.ApplyMatrix(source, progress);
  const BVPtr<BVTrafo> model = NewColorInterpolationTrafo(source, result);
  // Ink limits make sense only for inks. For a result such as RGB the model alone is enough.
  if (!BVColors::IsInkType(result.GetType())) return model;
  double total = 0;
  // Each column is one patch and each row one channel. If the largest column sum is 310, the model
  // may lay down 310 in all.
  for (i32 i = 0; i < result.GetCols(); ++i) total = std::max(total, result.GetColumn(i).GetSum());
  BVVector most(result.GetRows());
  // The largest amount of each single channel over all patches, since a model within the total
  // could still exceed one ink.
  for (i32 i = 0; i < most.GetDim(); ++i) most[i] = result.GetRow(i).GetMax();
  const BVPtr<BVInkLimitTrafo> limit = BVNew<BVInkLimitTrafo>(total);
  limit->SetChannelClip(most);
  // The order counts: the limit has to work on the inks that come out of the model.
  return BVNew<BVTrafoList>(std::initializer_list<BVPtr<BVTrafo>>{model, limit});
}

}  // namespace

// Builds the link from two profile files, smooths it where the source is CMYK, and writes it as a
// device link profile. Errors and a cancel by the callback come back as the return value.
int32_t BVLinkProfiles(BVFileSpecRef output, BVFileSpecRef source, BVFileSpecRef destination,
                       int32_t gridPoints, int32_t intent, int32_t linkType, BVProgressCallback cb,
                       void* user) {
  // Checked before the trace and the work below, which use all three handles.
  if (!source || !destination || !output) return RecordArgument(kSource, __LINE__);
  TraceCall("BVLinkProfiles", "%1 %2 %3 %4 %5 %6", FromHandle(output), FromHandle(source),
            FromHandle(destination), gridPoints, intent, linkType);
  return RunProfiler([&] {
    BVCallBackProgress callback(cb, user);
    BVSubProgress progress(callback.GetOrNull(), 0, 1);
    // The stretch up to one half belongs to building the link, where the inks are searched.
    progress.StepTo(0.5);
    BVPtr<BVTrafo> link = NewDeviceLinkFromFiles(*FromHandle(source), *FromHandle(destination),
                                                 intent, static_cast<u32>(linkType), &progress);
    progress.StepTo(1);
    // Resample asks the link for CMYK patches, so another source cannot take this way. Link type 0
    // and negative ones keep the link as it was calculated.
    if (link->GetSrcType() == kColorCMYK && linkType >= 1) {
      progress.StepTo(0.7);
      link = Resample(*link, &progress);
      progress.StepTo(1);
    }
    WriteLink(*FromHandle(output), link.Get(), *FromHandle(source), *FromHandle(destination),
              gridPoints, intent, &progress);
  });
}

// Gives the link as a transform without a file. It is not resampled, so for a CMYK source with a
// link type of 1 or more it can differ slightly from what BVLinkProfiles writes.
int32_t BVLinkProfiles2Trafo(BVTrafoRef* out, BVFileSpecRef source, BVFileSpecRef destination,
                             uint32_t intent, uint32_t linkType) {
  if (!source || !destination || !out) return RecordArgument(kSource, __LINE__);
  TraceCall("BVLinkProfiles2Trafo", "%1 %2 %3 %4 %5", out, FromHandle(source),
            FromHandle(destination), intent, linkType);
  // The link is finished before out is assigned, so an error leaves the host's variable unchanged.
  return RunProfiler([&] {
    *out = NewTNRTrafo(NewDeviceLinkFromFiles(*FromHandle(source), *FromHandle(destination),
                                              static_cast<i32>(intent), linkType));
  });
}

// Corrects a link by the patches of a print. The three sets run in parallel: index i means the
// same patch in the source values, the start values and the measured colors.
int32_t BVLinkProfilesEx(BVFileSpecRef output, BVFileSpecRef source, BVFileSpecRef destination,
                         int32_t count, const BVVectorDataSet* srcDevice,
                         const BVVectorDataSet* startDevice, const BVVectorDataSet* measured,
                         uint32_t gridPoints, uint32_t intent, BVProgressCallback cb, void* user) {
  // The colors of the sets are compared with absolute ones from both profiles, so other intents
  // are refused instead of ignored.
  if (!source || !destination || !output || intent != kIntentAbsolute) {
    return RecordArgument(kSource, __LINE__);
  }
  TraceCall("BVLinkProfilesEx", "%1 %2 %3 %4 %5 %6", FromHandle(output), FromHandle(source),
            FromHandle(destination), count, gridPoints, intent);
  return RunProfiler([&] {
    BVCallBackProgress callback(cb, user);
    BVSubProgress progress(callback.GetOrNull(), 0, 1);
    BVICCProfile srcProfile, dstProfile;
    srcProfile.ReadFile(*FromHandle(source));
    dstProfile.ReadFile(*FromHandle(destination));
    // One count serves all three sets, so each must deliver that many patches.
    const BVMatrix device = DataSetToMatrix(count, srcDevice);
    const BVMatrix start = DataSetToMatrix(count, startDevice);
    const BVMatrix colors = DataSetToMatrix(count, measured);
    const BVPtr<BVTrafo> forward = dstProfile.GetForwardTrafo(kIntentAbsolute);
    // The aim of each patch is the color the source profile predicts for its device values.
    const BVMatrix targets = srcProfile.GetForwardTrafo(kIntentAbsolute)->ApplyMatrix(device);
    progress.StepTo(0.7);
    BVColorOptimizer optimizer;
    // Starting from the given inks, the difference between measured colors and targets is worked
    // off with the destination profile as the model of the press.
    const BVPtr<BVTrafo> link = NewColorListDeviceLinkTrafo(optimizer, forward.GetOrNull(), device,
                                                            start, colors, targets, &progress);
    progress.StepTo(1);
    WriteLink(*FromHandle(output), link.Get(), *FromHandle(source), *FromHandle(destination),
              static_cast<i32>(gridPoints), kIntentAbsolute, &progress);
  });
}
