// Documents with named inks: process colours pass the chain of profiles, spot colours their rules.
#include "base/core/Error.h"
#include "base/settings/Report.h"
#include "color/cie/ColorDifference.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "icc/profile/ProfileSettings.h"
#include "match/TrivoCMM.h"
#include "math/trafo/TrafoList.h"
#include "spot/SpotColorsMgr.h"
#include "spot/SpotColorWorkflowTrafo.h"

namespace {

BVPtr<BVICCProfile> ReadLinkEnd(const BVICCProfile& link, bool isDestination) {
  bool found = false;
  const BVString path = GetDeviceLinkProfile(link, isDestination, true, &found);
  if (!found) {
    BVRaise(BVError::NotFound, "BVTrivoCMM", __LINE__,
            isDestination ? "Couldn't determine output color space from device link profile."
                          : "Couldn't determine source color space from device link profile.");
  }
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
  profile->ReadFile(BVFileSpec(path));
  return profile;
}

bool IsLink(const BVICCProfile& profile) {
  return profile.GetDeviceClass() == FourCC("link");
}

// The colour spaces that inks are converted between, as far as they were not given.
void FindInkProfiles(const BVProfileChain& chain, BVPtr<BVICCProfile>& document,
                     BVPtr<BVICCProfile>& destination) {
  if (!chain.steps.IsEmpty()) {
    if (!destination) {
      destination = chain.steps.Last().profile;
      if (IsLink(*destination)) destination = ReadLinkEnd(*destination, true);
    }
    const BVPtr<BVICCProfile>& first = chain.steps.GetAt(0).profile;
    if (!document && IsLink(*first)) document = ReadLinkEnd(*first, false);
    if (!document && first->GetColorSpace() == chain.srcType) document = first;
  }
  if (!document && destination && destination->GetColorSpace() == chain.srcType) {
    document = destination;
  }
  if (!destination) destination = document;
  if (!destination || !BVColors::IsCIEType(destination->GetPCS())) {
    BVRaise(BVError::UnknownDstProfile, "BVTrivoCMM", __LINE__);
  }
}

}  // namespace

BVPtr<BVTrafo> BVTrivoCMM::NewSpotColorTrafo(const BVProfileChain& chain,
                                             const SpotColors& colors) {
  BVPtr<BVTrafo> process = colors.process;
  if (!process) {
    const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
    AppendChainTrafos(list.Get(), chain);
    process = list;
  }
  BVArray<BVSpotColor> spots;
  BVArray<BVSpotColorRule> rules;
  CollectInkSpotColors(*colors.inks, colors.libraries, *colors.rules, chain.use, spots, rules);
  if (spots.IsEmpty()) return process;

  BVPtr<BVICCProfile> document = colors.document, destination = colors.destination;
  FindInkProfiles(chain, document, destination);
  const BVDataBase none, &options = chain.options ? *chain.options : none;
  const BVPtr<BVSpotColorWorkflowTrafo> workflow =
      BVNew<BVSpotColorWorkflowTrafo>(GetSetting(options, key::SpotColorTrafoReportMode));
  workflow->SetReferenceTargetData(BVFileSpec(GetSetting(options, key::SpotRefTargetData)));
  workflow->SetMeasurementLib(colors.measurements, false);
  if (colors.isInkAlone) workflow->SetInkAlone();
  if (GetSetting(options, key::TrivoLinkMethod) == "TACReduction") {
    workflow->SetInkLimit(GetSetting(options, key::TrivoLinkTAC).ToDouble());
  }
  BVArray<BVSpotColorReportItem> items;
  for (const BVSpotColorRule& rule : rules) items.Add(BVSpotColorReportItem(rule));
  workflow->Setup(document.GetOrNull(), destination.Get(), rules, spots, &items, process,
                  colors.rules->GetSpotTrafo(), chain.progress);

  for (i32 i = 0; i < items.GetCount(); ++i) {
    BVSpotColorReportItem& item = items[i];
    BVVector device;
    if (item.conversion == BVSpotColorRule::kFixed) device = item.GetDstDCSVector();
    if (item.conversion == BVSpotColorRule::kFromLibrary) device = item.GetOptimizedDCSVector();
    if (BVTrafo* const check = colors.rules->GetCheckTrafo(); check && device.GetDim()) {
      device.SetType(check->GetSrcType());
      item.optimizedCIEColor = check->Apply(device);
      if (item.targetCIEColor.GetDim()) {
        const double difference =
            BVColorDifference(kDeltaE2000).CalcDelta(item.targetCIEColor, item.optimizedCIEColor);
        item.deltaE2000 = difference < 0 ? BVString() : BVString::Format("%.2f", difference);
      }
    }
    if (!chain.report) continue;
    BVDataBase record;
    item.WriteToDataBase(record);
    chain.report->AddRecordToList("SpotColorProcessed", record);
  }
  return workflow;
}
