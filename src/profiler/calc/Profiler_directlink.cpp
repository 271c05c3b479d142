// Device links from measurements: out of pairs of colours, or an existing link that is corrected by
// what was printed with it.
#include "base/core/Error.h"
#include "base/core/Progress.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/separation/PressInks.h"
#include "color/space/ChannelTrafos.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/inverse/InvColorTrafoBuilder.h"
#include "device/model/ColorInterpolation.h"
#include "device/profile/ICCProfileAbst.h"
#include "device/profile/ICCProfileAuto.h"
#include "device/profile/ICCProfileLink.h"
#include "link/ColorListLink.h"
#include "link/LinkCurves.h"
#include "math/fit/CheckPoints.h"
#include "math/linear/PointSet.h"
#include "math/trafo/TrafoList.h"
#include "profiler/calc/LinkOptions.h"
#include "profiler/calc/Profiler.h"

namespace {

// Makes profiles out of the measurements in run_ and leaves them in result_.
// CalcDirectLinkProfile() fits a table to pairs of colours, or passes on to CalcAutoProfile() if
// there is a model. CalcOptDeviceLinkProfile() corrects an existing link: the source profile gives
// the colours to aim at, the measurements tell what was printed, and the optimizer moves the link
// between them. That correction works with inks in the order of CMYK, so OrderedDevice and
// NewOrderedLink() reorder what goes in, and the end of the chain restores the order of the
// devices.
constexpr char kSource[] = "BVTNRProfiler";
constexpr i32 kCurveEntries = 256;

}  // namespace

// Puts a ready model into a profile, without a look at the measurements. CalcDirectLinkProfile()
// comes here only with a model, so the check is for other callers.
void BVTNRProfiler::CalcAutoProfile(BVProgress* progress) {
  const BVPtr<BVTrafo> model = GetModel();
  if (!model) BVRaise(BVError::ArgErr, kSource, __LINE__, "there is no transform");
  const BVPtr<BVICCProfileAuto> profile = BVNew<BVICCProfileAuto>();
  SetHeaderAndTags(*profile);
  const i32 gridSize = GetGridSizes(model->GetSrcType()).a2b0;
  // A model that treats each channel by itself is passed as the last of three parts, with the
  // first two empty. Any other is passed whole.
  if (model->GetParam(BVTrafo::kChannelwise) == 1) {
    profile->SetTrafos(nullptr, nullptr, model.Get(), gridSize, kCurveEntries, kCurveEntries,
                       progress);
  } else {
    profile->SetTrafo(model.Get(), gridSize, kCurveEntries, kCurveEntries, progress);
  }
  CalcColorants(*profile, kSrcColorants);
  CalcColorants(*profile, kDstColorants);
  *result_ = *profile;
}

// The type of the first colours decides: inks or RGB give a device link, while colours of the
// connection space give an abstract profile that corrects them.
void BVTNRProfiler::CalcDirectLinkProfile(BVProgress* progress) {
  if (GetModel()) return CalcAutoProfile(progress);
  BVSubProgress part(progress, 0, 1);
  // Copies, as ProcessDataOptions() works on the matrices it is given and the data in run_ should
  // stay as they were set.
  BVMatrix source = run_.device, destination = run_.measured, adaptation;
  ProcessDataOptions(source, destination, adaptation, nullptr);
  const u32 srcType = source.GetType(), dstType = destination.GetType();
  const i32 gridSize = GetGridSizes(srcType).a2b0;
  const BVPtr<BVICCProfile> srcProfile = GetProfileRef("SrcProfile"),
                            dstProfile = GetProfileRef("DstProfile");
  if (BVColors::IsDeviceType(srcType)) {
    const BVPtr<BVICCDeviceProfileLink> link = BVNew<BVICCDeviceProfileLink>();
    SetHeaderAndTags(*link);
    link->SetSequenceDescription();
    // The exceptions go into the table together with the pairs, and win over them: a black of 100
    // can stay 100 though the data say 90.
    const auto exception =
        NewLinkException(*this, srcType, dstType, GetBitsOption(*this, "DLExceptions"),
                         GetExceptionList(*this, gridSize));
    SetDirectLinkLut(*link, source, destination, exception, kCurveEntries, kCurveEntries, gridSize,
                     srcType == dstType, &part);
    CalcColorants(*link, kSrcColorants);
    CalcColorants(*link, kDstColorants);
    // A link from a device to plain colours has no destination device to name, so the sources are
    // noted only if both ends are devices. Either profile may be absent.
    if (BVColors::IsDeviceType(dstType)) {
      SetLinkSources(*this, *link, srcProfile.GetOrNull(), nullptr, dstProfile.GetOrNull());
    }
    *result_ = *link;
  } else {
    // Points are dropped only from these copies. The tags written at the end still get all pairs.
    BVMatrix from = source, to = destination;
    // Both matrices are passed together, so that a pair is dropped as a whole and the columns keep
    // matching.
    CheckPointsByInterpolation(from, to, 0.1);
    RemoveDuplicateColumns(from, to, 0.1);
    // The interpolation takes the progress up to 0.9, and filling the table takes the rest.
    part.StepTo(0.9);
    const BVPtr<BVTrafo> trafo = NewColorInterpolationTrafo(from, to, 0, gridSize, &part);
    const BVPtr<BVICCProfileAbst> profile = BVNew<BVICCProfileAbst>();
    SetHeaderAndTags(*profile);
    // An abstract profile has no paper of its own, so its white is the D50 of the connection
    // space.
    profile->SetXYZTag(FourCC("wtpt"), BVColors::GetD50White());
    part.StepTo(1);
    profile->SetTrafo(trafo.Get(), gridSize, &part);
    *result_ = *profile;
  }
  // Comes after both branches, as the assignment to *result_ would overwrite tags that were set
  // there earlier.
  SetMeasurementTags(*result_, source, destination, kProcessedData);
  EmbedLinkProfiles(*this, *result_);
}

namespace {

// A device, and the profile that knows its black.
struct Medium {
  // Only a reference, so the pointer of the caller must outlive the Medium.
  const BVPtr<BVTrafo>& trafo;
  const BVPtr<BVICCProfile> profile;

  BVVector GetWhite() const { return trafo->Apply(BVColors::GetWhite(trafo->GetSrcType())); }
  // The black that the profile states comes first. Without a profile it is the colour of the
  // darkest device value, held to four inks, since a press with more would never print all of them
  // in full.
  BVVector GetBlack() const {
    if (profile) return profile->GetBlackPointTag(true);
    return trafo->Apply(BVColors::GetBlack(trafo->GetSrcType(), BVColors::kFourInks));
  }
};

// The colours as the intent shows them on the paper that was printed on.
BVMatrix MapToMedium(i32 intent, const BVMatrix& colors, const Medium& source,
                     const Medium& destination, const BVMatrix& device, const BVMatrix& measured) {
  if (!destination.trafo) {
    BVRaise(BVError::PtrInvalid, kSource, __LINE__, "the rendering needs the destination");
  }
  BVVector white = destination.GetWhite();
  double distance = 0;
  // If the chart has a patch that is bare or nearly so, its measured colour replaces the white of
  // the profile. A patch with 0.5 of one ink still counts, and one with 2 does not. Without such a
  // patch the white of the profile stays.
  const i32 paper = FindNearestColumn(device, BVColors::GetWhite(device.GetType()), &distance);
  if (paper >= 0 && distance < 1) white = measured.GetColumn(paper);
  // Both media are checked before the mapping is built from their blacks and whites. The black of
  // the destination is that of the profile even where the white was measured.
  CheckMedium(source.GetBlack(), source.GetWhite());
  CheckMedium(destination.GetBlack(), white);
  const BVPtr<BVXYZTrafoBase> mapping =
      BVXYZTrafoBase::Create(intent, BVXYZTrafoBase::kChromaticBlacks);
  mapping->SetBlackAndWhite(source.GetBlack(), source.GetWhite(), destination.GetBlack(), white);
  return mapping->ApplyMatrix(colors);
}

// Exceptions and searches take the first inks of a device for those of CMYK.
struct OrderedDevice {
  // Members are set in the order of their declaration, so type keeps what the device had before
  // its channels are moved. Without a device, type is 0 and colors stays empty.
  explicit OrderedDevice(const BVPtr<BVTrafo>& device)
      : type(device ? device->GetSrcType() : 0),
        order(NewInkOrder(FindPressInks(device.GetOrNull()))) {
    LinkEnd end;
    end.trafo = device;
    end.OrderChannels(order);
    colors = end.trafo;
  }
  u32 GetOrderedType() const { return colors ? colors->GetSrcType() : 0; }
  // Brings patches from the order of the device to that of CMYK, which is why the inverse is
  // applied. With black first, 20 40 0 60 becomes 40 0 60 20. The type is changed only if the
  // patches had that of the device.
  BVMatrix OrderPatches(const BVMatrix& device) const {
    BVMatrix patches = order ? order->NewInverse()->ApplyMatrix(device) : device;
    if (device.GetType() == type) patches.SetType(GetOrderedType());
    return patches;
  }

  const u32 type;
  const BVPtr<BVChannelOrderTrafo> order;
  BVPtr<BVTrafo> colors;
};

// Wraps a link so that both of its ends are in the order of CMYK. If nothing has to be moved or
// renamed, the link itself comes back, and an empty one stays empty.
BVPtr<BVTrafo> NewOrderedLink(const OrderedDevice& from, const OrderedDevice& to,
                              const BVPtr<BVTrafo>& link) {
  const u32 srcType = from.GetOrderedType(), dstType = to.GetOrderedType();
  if (!link || (!from.order && !to.order && srcType == from.type && dstType == to.type)) {
    return link;
  }
  const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  // The link expects its own type and order, so the colours are first given the type of the device
  // and then its order. Behind the link the same is undone in reverse.
  list->Append(BVNew<BVSetColorTypeTrafo>(srcType, from.type));
  list->Append(from.order);
  list->Append(link);
  if (to.order) list->Append(to.order->NewInverse());
  if (to.colors) list->Append(BVNew<BVSetColorTypeTrafo>(to.type, dstType));
  return list;
}

}  // namespace

// The device values in run_ are those that went into the link, not the ones sent to the press, and
// the measurements are what came out. A print that was made without the link would lead the
// correction astray.
void BVTNRProfiler::CalcOptDeviceLinkProfile(BVProgress* progress) {
  BVSubProgress part(progress, 0, 1);
  const i32 intent = GetIntOption("Rendering");
  const BVPtr<BVICCProfile> srcProfile = GetProfileRef("SrcProfile");
  BVPtr<BVTrafo> source;
  const BVString white = GetOption("DLSrcWhite");
  // Another white for the source has a meaning only where whites are not mapped to each other, so
  // for the other renderings it is logged and left out.
  if (srcProfile && !white.IsEmpty()) {
    if (intent < kIntentAbsolute || intent == kIntentBlackCompensation) {
      Log("CalcOptDeviceLinkProfile() ignore DLSrcWhite for this rendering");
    } else {
      source = NewDLSrcWhiteTrafo(srcProfile.GetOrNull(), white);
    }
  }
  // Reached without a DLSrcWhite and also when it was ignored above. The source is required for
  // the aims, while the destination may be missing for absolute renderings.
  if (!source) source = NewProfileDataTrafo("SrcProfile", kIntentAbsolute, LinkEnd::kSampled);
  if (!source) BVRaise(BVError::PtrInvalid, kSource, __LINE__, "SrcProfile");
  const BVPtr<BVTrafo> destination =
      NewProfileDataTrafo("DstProfile", kIntentAbsolute, LinkEnd::kSampled);

  BVMatrix device = run_.device, measured = run_.measured, adaptation;
  ProcessDataOptions(device, measured, adaptation, nullptr);
  BVMatrix aims = source->ApplyMatrix(device);
  // Absolute aims are used as they are. All others are first fitted to the black and white of the
  // paper.
  if (intent != kIntentAbsolute && intent != kIntentBVAbsolute) {
    Log("CalcOptDeviceLinkProfile() handle rendering intent");
    aims = MapToMedium(intent, aims, {source, srcProfile},
                       {destination, GetProfileRef("DstProfile")}, device, measured);
  }

  part.StepTo(0.5);
  BVColorOptimizer optimizer(
      BVColorDifference::GetMethodFromName(GetOption("OOGMethod", "Perceptual", true).CStr()),
      GetNumberOption("OptimizationLimit"));
  const OrderedDevice from(source), to(destination);
  // Link, destination and patches must all be in the order of CMYK here. Measurements and aims are
  // colours and have no order of inks.
  const BVPtr<BVTrafo> corrected = OptimizeDeviceLinkTrafo(
      optimizer, NewOrderedLink(from, to, NewProfileDataTrafo("Src2DstProfile", kIntentAbsolute)),
      to.colors.GetOrNull(), from.OrderPatches(device), measured, aims, &part);
  const u32 srcType = corrected->GetSrcType(), dstType = corrected->GetDstType(0);
  const i32 gridSize = GetGridSizes(device.GetType()).a2b0;
  const u32 flags =
      GetBitsOption(*this, "DLExceptions") | GetBitsOption(*this, "DLOptimizeExceptions");
  // The list is written for the channels of the source device, so it is reordered to fit the
  // corrected link.
  const BVString list = OrderExceptions(GetExceptionList(*this, gridSize), from.order.GetOrNull(),
                                        from.type, srcType);
  const BVPtr<BVTrafoList> chain = BVNew<BVTrafoList>();
  chain->Append(BVNew<BVDefaultColorTrafo>(srcType, srcType));
  // The exception stands behind the correction but has to know the colour that came in, so a step
  // in front of the correction hands that colour to it.
  if (const auto exception = NewLinkException(*this, srcType, dstType, flags, list)) {
    chain->Append(BVNew<BVSetRefVectorTrafo>(exception));
    chain->Append(corrected);
    chain->Append(exception);
  } else {
    chain->Append(corrected);
  }
  // Built from the chain as it stands, with the exceptions in it, and put in front. It needs both
  // devices in the order of CMYK, so it must come before the two steps below.
  if (flags & BVExceptionFlags::PreserveTVI) {
    chain->Prepend(
        NewToneValueException(chain.Get(), from.colors.GetOrNull(), to.colors.GetOrNull()));
  }
  // From here on the chain takes and gives channels in the order and type of the real devices, as
  // the finished table must.
  if (to.colors) EndInDevice(*chain, to.order, to.type);
  BeginInDevice(*chain, from.order, from.type);

  const BVPtr<BVICCDeviceProfileLink> link = BVNew<BVICCDeviceProfileLink>();
  SetMeasurementTags(*link, device, measured, kProcessedData);
  SetHeaderAndTags(*link);
  link->SetSequenceDescription();
  part.StepTo(1);
  SetDeviceLinkLut(*link, chain.Get(), kCurveEntries, kCurveEntries, gridSize, false, &part);
  CalcColorants(*link, kSrcColorants, source);
  CalcColorants(*link, kDstColorants, destination);
  *result_ = *link;
}
