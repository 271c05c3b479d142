// Device links that separate a colour space into the inks of a press, without a table of colours in
// between.
#include "base/core/Error.h"
#include "color/cie/ICCIntent.h"
#include "color/curve/CalcColorLinearization.h"
#include "color/curve/LinearizationTools.h"
#include "color/separation/ColorSeparation.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/gamut/MultiColorGeneration.h"
#include "device/gray/CalcGrayBalanceCurves.h"
#include "device/model/ColorInterpolation.h"
#include "device/profile/ICCProfileAuto.h"
#include "math/trafo/ChannelOrderTrafo.h"
#include "math/trafo/TrafoList.h"
#include "profiler/calc/Profiler.h"

namespace {

// Chains colour transforms from a source space to the inks of a press and samples the chain into a
// device link. The press is known from a destination profile or from a model of measured patches;
// it helps to generate extra inks and to calculate linearization curves. While the chain is built,
// channels stand in the chosen order, and its last step puts them in the order of the caller. The
// curves go either behind the separation or in front of the whole chain.
constexpr char kSource[] = "BVTNRProfiler";

// Both may be null.
BVPtr<BVTrafo> NewReordered(const BVPtr<BVChannelOrderTrafo>& order, const BVPtr<BVTrafo>& press) {
  if (!order || !press) return press;
  // The list sorts the channels with `order` before `press` sees them, so it takes inks in the
  // order that `order` starts from.
  const u32 type = press->GetSrcType();
  const BVPtr<BVTrafo> start = BVNew<BVDefaultColorTrafo>(type, type);
  return BVNew<BVTrafoList>(std::initializer_list<BVPtr<BVTrafo>>{start, order, press});
}

// Even tones up to a limit for each ink.
BVPtr<BVTrafo> NewInkLimitCurves(BVTNRProfiler& profiler, BVTrafo* model, u32 type) {
  constexpr double kSmoothing = 0.5;
  BVVector limits;
  // The count of numbers sets the type of the limits, so the default text with four stands for a
  // device of four channels.
  limits.FromText(profiler.GetOption("InkLimitChannel", "100 100 100 100", true));
  limits.SetType(BVColors::GetDeviceColorType(limits.GetDim()));
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(type);
  BVCalcInkLimitColorLinearization(model, limits, 0).Calc(curves.Get());
  SmoothLinearization(curves.Get(), kSmoothing);
  return curves;
}

BVPtr<BVTrafo> NewGrayBalance(BVTrafo* model, u32 type) {
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(type);
  BVCalcGrayBalanceCurves balance(model, false);
  balance.SetCurveType(BVCalcGrayBalanceCurves::kG7);
  balance.Calc(curves.Get(), BVCalcGrayBalanceCurves::kEachInk | BVCalcGrayBalanceCurves::kBlack |
                                 BVCalcGrayBalanceCurves::kExtraInksByISO20654);
  return curves;
}

void ConvertTo(BVTrafoList& list, u32 type) {
  if (list.GetDstType(0) != type) list.Append(BVNew<BVDefaultColorTrafo>(0, type));
}

}  // namespace

void BVTNRProfiler::CalcColorSeparationProfile(BVProgress* progress) {
  enum : i32 { kLimitInks = 1, kLimitSource = 2 };
  constexpr i32 kCurveEntries = 256;
  const BVString linearization = GetOption("ColorSeparationLinearization");
  ChooseChannelOrder();
  // `order` leads to the caller's channel order and `back` away from it; if one is null, so is the
  // other.
  const BVPtr<BVChannelOrderTrafo> order = NewChannelOrder(),
                                   back = order ? order->NewInverse() : nullptr;
  BVMatrix device = run_.device, measured = run_.measured;
  BVPtr<BVTrafo> press, wired;  // the second one has its channels in the order of the caller
  if (device.GetCols() == 0) {
    wired = NewProfileDataTrafo("DstProfile", kIntentAbsolute);
    press = NewReordered(order, wired);
  } else {
    BVMatrix adaptation;
    // The model is made in the chosen order, so the patches are sorted for it and sorted back
    // below, because the profile stores them in the caller's order.
    if (back) device = back->ApplyMatrix(device);
    ProcessDataOptions(device, measured, adaptation, nullptr);
    press = NewColorInterpolationTrafo(device, measured, kCoarseModel);
    wired = NewReordered(back, press);
    if (order) device = order->ApplyMatrix(device);
  }
  // A missing press raises an error here at the moment when curves need it; a plain separation to
  // CMYK gets by without one.
  const auto getPress = [&] {
    if (!press) BVRaise(BVError::ArgErr, kSource, __LINE__, "nothing tells how the press prints");
    return press.Get();
  };
  const u32 deviceType = press ? press->GetSrcType() : u32{kColorCMYK};
  const u32 srcType = BVColors::GetTypeFromName(GetOption("SrcSpace", "RGB", true));

  BVTrafoList list{BVNew<BVDefaultColorTrafo>(srcType, srcType)};
  if (srcType != deviceType && BVColors::GetChannelCount(deviceType) >= 4) {
    BVVector blackPoint;
    double inkTotal = 0;
    // RGB to a press of many inks first becomes CMYK, which also fills `blackPoint` for the extra
    // inks. A CMYK source skips that step and leaves `blackPoint` empty.
    if (BVColors::GetChannelCount(srcType) < 4) {
      list.Append(NewCMYKSeparation(blackPoint, inkTotal, deviceType));
    }
    if (BVColors::IsNColorType(deviceType)) {
      const BVPtr<BVMultiColorGeneration> inks = NewMCSeparation("4", blackPoint);
      if (!inks) BVRaise(BVError::PtrInvalid, kSource, __LINE__, "nothing generates extra inks");
      inks->Calc(press.GetOrNull());
      list.Append(inks);
    }
    if (linearization.ToInt() == kLimitInks) {
      ConvertTo(list, deviceType);
      list.Append(NewInkLimitCurves(*this, getPress(), deviceType));
    }
  }
  ConvertTo(list, deviceType);

  const bool isGrayBalance = linearization == "G7";
  if (isGrayBalance || linearization.ToInt() == kLimitSource) {
    Log("CalcLinearizationDeviceLinkProfile() linearize input curves");
    // The curves stand in front of all, and so belong to the source.
    BVTrafoList whole;
    // `whole` runs from the source to the printed colour. It is a list of its own, so that the
    // press does not end up in the device link.
    whole.AppendList(&list, false);
    whole.Append(getPress(), false);
    list.Prepend(isGrayBalance ? NewGrayBalance(&whole, srcType)
                               : NewInkLimitCurves(*this, &whole, srcType));
  }
  // This comes after the curves, as `press` expects inks in the chosen order.
  list.Append(order);

  const BVPtr<BVICCProfileAuto> profile = BVNew<BVICCProfileAuto>();
  profile->SetTrafo(&list, GetGridSizes(srcType).a2b0, kCurveEntries, kCurveEntries, progress);
  CalcColorants(*profile, kSrcColorants);
  CalcColorants(*profile, kDstColorants, wired);
  SetMeasurementTags(*profile, device, measured, kProcessedData);
  SetHeaderAndTags(*profile);
  *result_ = *profile;
}
