// Device links from a press that prints more inks than its profile knows. The measured solids and
// tints of these are printed over what the profile says, by a model of inks, or converted as the
// spot colours of a document.
#include <algorithm>

#include "base/core/Error.h"
#include "base/core/Progress.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/curve/LinearizationTools.h"
#include "color/separation/PressInks.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/ink/SubtractiveInkTrafo.h"
#include "device/inverse/AutoSeparation.h"
#include "device/profile/FilterICCProfile.h"
#include "device/profile/ICCProfileLink.h"
#include "link/DeviceLink.h"
#include "math/linear/PointSet.h"
#include "math/trafo/ChannelOrderTrafo.h"
#include "profiler/calc/LinkOptions.h"
#include "profiler/calc/Profiler.h"
#include "spot/SpotColorWorkflowTrafo.h"

namespace {

// Calculates a link table for a source press whose measurements cover more channels than its
// profile. MergeMethod picks the path: at 0 an ink model, built on the source profile and the
// measured solids, stands in for the source of an ordinary device link, while any other value
// passes the extra channels to a spot colour workflow. Both paths adapt the patches to the paper
// with AdjustSpotData, sample a chain of transformations into the table and store the link in
// result_. An RGB source counts as inks until the table exists; BeginWithRGB then turns it around.
constexpr char kSource[] = "BVTNRProfiler";
constexpr i32 kCurveEntries = 256;

// Tables for a source of RGB and spot colours hold all channels as inks. These two turn the first
// three around: from one scale of inks, and from inks to the values that an RGB profile takes.
class BVInvertCMYTrafo : public BVDefaultColorTrafo {
 public:
  explicit BVInvertCMYTrafo(u32 type) : BVDefaultColorTrafo(type, type) {}
  BVVector Apply(const BVVector& in) override {
    BVVector result = in;
    for (i32 i = 0; in.GetDim() >= 3 && i < 3; ++i) result[i] = 100 - in[i];
    return result;
  }
};

class BVCMYXToRGBXTrafo : public BVDefaultColorTrafo {
 public:
  explicit BVCMYXToRGBXTrafo(u32 type) : BVDefaultColorTrafo(type, type) {}
  BVVector Apply(const BVVector& in) override {
    BVVector result = in;
    // Ink 0 gives 255, 60 gives 102 and 100 gives 0. From the fourth channel on the values stay in
    // percent, and the result keeps the type of the input although its first three numbers have
    // another range.
    for (i32 i = 0; in.GetDim() >= 3 && i < 3; ++i) result[i] = 255 - 2.55 * in[i];
    return result;
  }
  BVMatrix ApplyColumns(const BVMatrix& in) override { return BVTrafo::ApplyColumns(in); }
  // A link table must not make curves of it: the values behind it have another range.
  u32 GetParam(u32 index) override {
    return index == kChannelwise ? 0 : BVDefaultColorTrafo::GetParam(index);
  }
  // Hands out this same object instead of a copy. That works because the class adds no fields and
  // Apply writes to its local result; state that changes during Apply would need a real copy here.
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }
};

struct Exceptions {
  u32 flags = 0, optimized = 0;
};

// Between equal profiles pure colours stay pure, unless an abstract profile changes them.
Exceptions GetSameDeviceExceptions(u32 linkType, u32 srcType, bool isAbstract) {
  using namespace BVExceptionFlags;
  Exceptions found{.flags = NoLinearization};
  if (isAbstract) return found;
  found.flags |= PureSecondaries | PureWhite | FullRGB | PurePrimaries | FullCMY;
  const bool keepsBlack = linkType == kLinkKeepSeparation || linkType == kLinkMaxBlack ||
                          linkType == kLinkNormalizedSeparation;
  if (srcType != kColorRGB && keepsBlack) {
    found.flags |= TriplexBelowTAC | LimitPrimaries | Duplex;
    found.optimized = FilterExceptions | LimitPrimaries | Triplex;
  }
  return found;
}

// Lets the link begin with RGB in place of the inks that its table holds.
void BeginWithRGB(BVICCProfile& link) {
  const u32 type = link.GetColorSpace();
  BVFilterICCProfile filter;
  filter.SetProfile(&link, false);
  // The table was calculated for inks, so an inversion is filtered into it: a channel at 60 then
  // means what ink 40 meant before. This needs a table that is already written, so both callers
  // fill it first.
  filter.SetTrafo(BVNew<BVInvertCMYTrafo>(type).Get(), false);
  filter.FilterLutTag(FourCC("A2B0"), true);
  const i32 channels = BVColors::GetChannelCount(type);
  link.GetHeader().colorSpace =
      channels == 3 ? u32{kColorRGB} : BVColors::GetNCLRColorType(channels);
}

}  // namespace

void BVTNRProfiler::CalcMergeDeviceLinkProfile(BVProgress* progress) {
  if (GetOption("MergeMethod", "0", true).ToInt() != 0)
    return CalcMixMergeDeviceLinkProfile(progress);
  BVSubProgress part(progress, 0, 1);
  const i32 intent = GetRendering(kIntentPerceptual);
  const LinkEnd src(*this, "SrcProfile", intent), device(*this, "DstProfile", intent);
  const LinkEnd abstract(*this, "AbstProfile", intent, BVICCProfile::kUnsampled);
  LeaveOutUnusedInks(*this, device);
  const BVPtr<BVChannelOrderTrafo> dstOrder = NewDstOrder(*this, device);
  // device keeps the channel order of the profile, and dst gets the order that the calculation
  // works in. Both are needed later: dst goes into the parameters, device gives the type to return
  // to and the colorants.
  LinkEnd dst = device;
  dst.OrderChannels(dstOrder);
  const u32 srcType = src.GetType(), dstType = dst.GetType();
  const i32 gridSize =
      GetGridSizes(run_.device.GetType()).a2b0;  // for all inks, the extra ones too

  BVVector blackPoint;
  double inkTotal = 0;
  CalcBlackpoint(device.trafo.GetOrNull(), dstOrder.GetOrNull(), blackPoint, inkTotal, -1);
  const auto separation = NewCMYKSeparation(blackPoint, inkTotal, dstType);
  if (blackPoint.GetType() == device.GetType()) blackPoint.SetType(dstType);
  const auto inks = BVColors::IsNColorType(dstType) ? NewMCSeparation("0", blackPoint) : nullptr;
  const BVPtr<BVICCDeviceProfileLink> link = BVNew<BVICCDeviceProfileLink>();
  SetHeaderAndTags(*link);
  link->SetSequenceDescription();

  BVDeviceLinkParams params;
  params.linkType = static_cast<u32>(GetIntOption("DLType", kLinkKeepSeparation));
  params.SetRendering(intent);
  params.SetSrcProfile(src.profile.GetOrNull(), src.trafo);
  params.SetDstProfile(dst.profile.GetOrNull(), dst.trafo);
  params.SetAbstractProfile(abstract.profile.GetOrNull(), abstract.trafo);
  params.SetDstBlack(blackPoint, inkTotal, kBlackPointLock);
  params.SetSeparation(separation);
  params.SetMultiColor(inks);
  params.SetModes(GetLinkQuality(*this, gridSize), 0, gridSize);
  params.SetChannelsActive(OrderActive(GetChannelsActive(), dstOrder.GetOrNull()));
  Exceptions exceptions;
  if (IsSameProfile("SrcProfile", "DstProfile")) {
    Log("CalcMergeDeviceLinkProfile() add exceptions for identical source and destination "
        "profiles");
    exceptions =
        GetSameDeviceExceptions(params.linkType, srcType, !GetOption("AbstProfile").IsEmpty());
  }
  params.SetExceptions(exceptions.flags, exceptions.optimized, 0.1, 100, BVString());
  params.SetOOGMethod(
      BVColorDifference::GetMethodFromName(GetOption("OOGMethod", "dE00", true).CStr()), -1);

  BVMatrix patches = run_.device, measured = run_.measured, adaptation;
  ProcessDataOptions(patches, measured, adaptation, nullptr);
  const BVPtr<BVTrafoList> press = BVNew<BVTrafoList>();
  // The ink model expects inks on its input, so an RGB source gets a step from CMY in front and is
  // treated as a press with three inks.
  if (srcType == kColorRGB) press->Append(BVNew<BVDefaultColorTrafo>(kColorCMY, kColorRGB));
  // params.srcTrafo is still the plain source here. SetSrcTrafo replaces it below with a model
  // that has this list as its base, so the two steps cannot change places.
  press->Append(params.srcTrafo);
  const BVPtr<BVTrafo> merged = NewMergeInkTrafo(press, patches, AdjustSpotData(measured));
  const BVPtr<BVChannelOrderTrafo> srcOrder = NewInkOrder(FindPressInks(merged.Get()));
  LinkEnd source = src;
  // From here on the merged model describes the source. The profile knows nothing of the extra
  // inks, so the copy lets go of it while src stays as it was.
  source.profile = nullptr;
  source.trafo = merged;
  if (srcOrder) source.OrderChannels(srcOrder);
  params.SetSrcTrafo(source.trafo);

  part.StepTo(0.8);
  const BVPtr<BVTrafoList> chain = NewDeviceLinkTrafo(params, &part);
  // The chain was calculated between reordered ends. These two calls lead back to the channel
  // order of the devices, and they have to come before the sampling, as the table takes its
  // channels from the chain.
  EndInDevice(*chain, dstOrder, device.GetType());
  BeginInDevice(*chain, srcOrder, merged->GetSrcType());
  part.StepTo(1);
  SetDeviceLinkLut(*link, chain.Get(), kCurveEntries, kCurveEntries, gridSize, true, &part);
  if (srcType == kColorRGB) BeginWithRGB(*link);
  CalcColorants(*link, kSrcColorants, merged);
  CalcColorants(*link, kDstColorants, device.trafo, device.profile.GetOrNull());
  *result_ = *link;
}

BVPtr<BVMergeInk2ColorTrafo> BVTNRProfiler::NewMergeInks(const BVPtr<BVTrafo>& press,
                                                         const BVMatrix& device,
                                                         const BVMatrix& measured) {
  BVPtr<BVMergeInk2ColorTrafo> model = BVNew<BVMergeInk2ColorTrafo>();
  const i32 known = press ? press->GetSrcDim() : 0;
  if (known > 0) {
    model->SetBaseTrafo(press.Get(), false);
    model->SetSubstrate(press->Apply(BVColors::GetWhite(press->GetSrcType())));
  }
  // Inks are added in the order of the rows, so the number of an ink in the model equals its
  // channel in the patches. A measured solid wins over what the press profile says of the same
  // ink.
  for (i32 i = 0; i < device.GetRows(); ++i) {
    BVVector solid = BVColors::GetChannelDisplayColor(device.GetType(), i);
    double distance = 0;
    const i32 patch = FindNearestColumn(device, solid, &distance);
    // Just a patch of nearly the full tint counts as the solid: with a strongest tint of 99 the
    // distance is about 1, and the ink is treated as unmeasured.
    if (patch >= 0 && distance < 0.1) {
      model->AddInk(measured.GetColumn(patch));
      continue;
    }
    if (i >= known) BVRaise(BVError::NotFound, kSource, __LINE__, "an ink without a solid patch");
    solid.SetDim(known);
    solid.SetType(press->GetSrcType());
    model->AddInk(press->Apply(solid));
  }
  return model;
}

BVPtr<BVTrafo> BVTNRProfiler::NewMergeInkTrafo(const BVPtr<BVTrafoList>& press,
                                               const BVMatrix& device, const BVMatrix& measured) {
  constexpr i32 kAllInks = -1;
  const i32 known = press->GetCount() > 0 ? press->GetSrcDim() : 0;
  const BVPtr<BVTrafo> base = known > 0 ? BVPtr<BVTrafo>(press) : BVPtr<BVTrafo>();
  const BVPtr<BVMergeInk2ColorTrafo> model = NewMergeInks(base, device, measured);
  const i32 curveType = GetOption("MixInkCurveType", "0", true).ToInt();
  model->SetSubstrateMode(kAllInks, static_cast<u32>(GetOption("MixInkMode", "0", true).ToInt()));
  model->SetInkMode(kAllInks, static_cast<u32>(curveType));
  // The model is fitted without correction. The value of MixInkCurveCorrection is set at the end,
  // so that it acts on top of the fitted curves instead of being fitted away.
  model->SetCurveCorrection(kAllInks, 0);
  if (device.GetRows() > known) {
    const BVPtr<BVTrafo> reference =
        curveType == 0 ? NewProfileDataTrafo("RefProfile", kIntentAbsolute) : nullptr;
    model->CalcToneCurve(reference.GetOrNull(), -1, -1);
  }
  if (curveType == 0) {
    constexpr u32 kFit = BVSubtractiveInkTrafo::kFitToneCurves |
                         BVSubtractiveInkTrafo::kFitOpacity | BVSubtractiveInkTrafo::kFitScatter |
                         BVSubtractiveInkTrafo::kFitOrder;
    model->Fit(device, measured, kFit);
  }
  const double opacity = 0.01 * GetNumberOption("MixInkOpacity", "0", true);
  // Set after the fit, so a percentage of 0 or more replaces the fitted opacity, and a negative
  // one leaves the model's own.
  if (opacity >= 0) model->SetInkOpacity(kAllInks, opacity);
  model->SetCurveCorrection(kAllInks, 0.01 * GetNumberOption("MixInkCurveCorrection", "0", true));
  return model;
}

BVMatrix BVTNRProfiler::AdjustSpotData(const BVMatrix& measured) {
  const BVString reference = GetOption("MixInkRefWhite", "", true);
  if (reference.IsEmpty()) return measured;
  const double opacity = 0.01 * GetNumberOption("MixInkOpacity", "0", true);
  if (opacity >= 1) {
    Log("AdjustSpotData() skipped (opaque spot)");
    return measured;
  }
  const auto getProfile = [this](const char* key) {
    const BVPtr<BVICCProfile> profile = GetProfileRef(key);
    if (!profile) BVRaise(BVError::PtrInvalid, kSource, __LINE__, key);
    return profile;
  };
  const BVPtr<BVICCProfile> destination = getProfile("DstProfile");
  const BVPtr<BVTrafo> colors = destination->GetForwardTrafo(kIntentAbsolute);
  if (!colors) {
    Log("AdjustSpotData() undefined DstProfile");
    return measured;
  }
  const u32 type = colors->GetSrcType();
  BVVector white;
  if (reference == "RefProfile") {
    const BVPtr<BVTrafo> other = getProfile("RefProfile")->GetForwardTrafo(kIntentAbsolute);
    if (!other) BVRaise(BVError::PtrInvalid, kSource, __LINE__, "RefProfile");
    // The white of the other profile is brought to device values of the destination and converted
    // back below, so the reference becomes a white that this press can print.
    white = destination->GetInverseTrafo(kIntentAbsolute)
                ->Apply(other->Apply(BVColors::GetWhite(other->GetSrcType())));
  } else {
    white = BVColors::ParseColor(type, reference);
  }
  if (BVColors::IsDeviceType(white.GetType())) white = colors->Apply(white);
  const BVVector paper = ConvertColor(kColorXYZ, colors->Apply(BVColors::GetWhite(type)));
  white = ConvertColor(kColorXYZ, white);
  if (white == paper) {
    Log("AdjustSpotData() ignored (same white point)");
    return measured;
  }
  Log("AdjustSpotData() applied");
  // The reference white is scaled to a point between the paper and itself. With white 60, paper 80
  // and opacity 0.25 the aim is 80 - 5 = 75, so the measurements grow by 75 / 60 = 1.25; at
  // opacity 0 the factor would be 80 / 60.
  return BVNew<BVWhiteXYZTrafo>(white, paper + opacity * (white - paper),
                                u32{BVWhiteXYZTrafo::kScaleXYZ})
      ->ApplyMatrix(measured);
}

namespace {

// The measured tints of a channel as a spot colour.
BVSpotColor ReadSpotColor(const BVMatrix& device, const BVMatrix& measured,
                          const BVArray<i32>& ramp, i32 channel) {
  // The ramp has to run from light to full, since its last patch is taken for the strongest tint,
  // and that one must be the solid.
  if (ramp.IsEmpty() || device.Get(channel, ramp.GetAt(ramp.GetCount() - 1)) < 99.9) {
    BVRaise(BVError::NotFound, kSource, __LINE__, "a spot colour without its solid");
  }
  // The caller copies this name into the rule for the colour, so it has to differ between
  // channels: channel 4 becomes "Spot 5".
  BVSpotColor color("Spot " + BVString().FromInt(channel + 1));
  for (const i32 patch : ramp) {
    color.AddMeasurement(device.Get(channel, patch), measured.GetColumn(patch));
  }
  return color;
}

}  // namespace

void BVTNRProfiler::CalcMixMergeDeviceLinkProfile(BVProgress* progress) {
  const BVPtr<BVICCProfile> source = GetProfileRef("SrcProfile"),
                            destination = GetProfileRef("DstProfile");
  const u32 srcType = source ? source->GetColorSpace() : 0;
  BVMatrix device = run_.device, measured = run_.measured, adaptation;
  ProcessDataOptions(device, measured, adaptation, nullptr);
  measured = AdjustSpotData(measured);
  const BVPtr<BVICCDeviceProfileLink> link = BVNew<BVICCDeviceProfileLink>();
  SetHeaderAndTags(*link);
  link->SetSequenceDescription();

  double opacity = 0.01 * GetNumberOption("MixInkOpacity", "0", true);
  if (GetOption("MixInkOptimize", "0", true).ToInt() == 0) opacity = std::max(opacity, 0.01);
  // The destination has no channel for them: spot colours cannot be preserved.
  const i32 conversion = std::max<i32>(GetOption("MixInkConversion", "0", true).ToInt(),
                                       BVSpotColorRule::kFromLibrary);
  BVArray<BVSpotColor> colors;
  BVArray<BVSpotColorRule> rules;
  BVPtr<BVColorLinearization> curves;
  // The channels after those of the source are the extra inks; a CMYK source with five rows of
  // patches leaves channel 4 alone.
  for (i32 c = BVColors::GetChannelCount(srcType); c < device.GetRows(); ++c) {
    const BVArray<i32> ramp = FindChannelRamp(device, c, true);
    BVSpotColor color = ReadSpotColor(device, measured, ramp, c);
    color.SetOpacity(opacity);
    BVSpotColorRule rule;
    rule.SetName(color.GetName());
    rule.conversion = static_cast<u32>(conversion);
    colors.Add(color);
    rules.Add(rule);
    // Three tints give a tone scale of their own. With paper and solid alone the loop goes on and
    // borrows one, which works just where RefProfile holds inks.
    if (ramp.GetCount() >= 3) continue;
    // Too few tints for a tone scale: that of a known ink serves.
    const BVPtr<BVTrafo> reference = NewProfileDataTrafo("RefProfile", kIntentAbsolute);
    if (!reference || !BVColors::IsInkType(reference->GetSrcType())) continue;
    if (!curves) curves = BVNew<BVColorLinearization>(device.GetType());
    const u32 type = reference->GetSrcType();
    // An extra channel beyond the inks of the reference takes the last of them: channel 4 with a
    // CMYK reference gives min(4, 3) = 3, the black.
    curves->GetCurve(c) = NewToneCurveFromTrafo(
        reference.Get(), BVColors::GetWhite(type),
        BVColors::GetChannelDisplayColor(type, std::min(c, reference->GetSrcDim() - 1)),
        kDeltaAuto);
  }

  const BVPtr<BVSpotColorWorkflowTrafo> workflow = BVNew<BVSpotColorWorkflowTrafo>();
  const i32 chosen = GetRendering(-1), intent = chosen < 0 ? i32{kIntentAbsolute} : chosen;
  workflow->SetIntent(intent);
  // Colours of one type would stay as they are, whatever the two presses make of them.
  BVPtr<BVTrafoList> process;
  if (source && destination && destination->GetColorSpace() == srcType &&
      !IsSameProfile("SrcProfile", "DstProfile")) {
    const BVPtr<BVTrafo> inverse = destination->GetInverseTrafo(intent);
    process = BVNew<BVTrafoList>(std::initializer_list<BVPtr<BVTrafo>>{
        source->GetForwardTrafo(intent), BVNew<BVDefaultColorTrafo>(0, inverse->GetSrcType()),
        inverse});
  }
  workflow->Setup(source.GetOrNull(), destination.GetOrNull(), rules, colors, nullptr, process);
  const u32 type = workflow->GetSrcType();
  const BVPtr<BVTrafoList> chain = BVNew<BVTrafoList>();
  chain->Append(BVNew<BVDefaultColorTrafo>(type, type));
  chain->Append(curves);
  // The curves work on inks and the workflow expects the values of the RGB profile, so this step
  // belongs between them.
  if (srcType == kColorRGB) chain->Append(BVNew<BVCMYXToRGBXTrafo>(type));
  chain->Append(workflow);
  SetDeviceLinkLut(*link, chain.Get(), kCurveEntries, kCurveEntries, GetGridSizes(type).a2b0, true,
                   progress);
  if (srcType == kColorRGB) BeginWithRGB(*link);
  CalcColorants(*link, kSrcColorants, nullptr, source.GetOrNull());
  CalcColorants(*link, kDstColorants, nullptr, destination.GetOrNull());
  *result_ = *link;
}
