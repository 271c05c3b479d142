// What every separation begins with: which channels take part and in which order, what the device
// makes of them, and the darkest colour that it shall print.
#include <algorithm>

#include "base/core/Error.h"
#include "base/core/Progress.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/separation/ColorSeparation.h"
#include "color/separation/PressInks.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/inverse/AutoSeparation.h"
#include "device/model/ChartFit.h"
#include "device/profile/FilterICCProfile.h"
#include "icc/profile/ProfileInks.h"
#include "math/trafo/ChannelOrderTrafo.h"
#include "math/trafo/TrafoList.h"
#include "profiler/calc/Profiler.h"

namespace {

// Settles the channel order, the colour model of the device and the black point with its ink
// total. The device comes from a transform already at hand, a destination profile or a fit to the
// chart, and the order is put in front of it, so that black points are worked out in ordered
// channels. The mask of active channels counts the channels of the device instead, which is why
// colours are turned back and forth around it. The fitted model and the chart it belongs to are
// kept in run_, and the findings are noted as options.
constexpr char kSource[] = "BVTNRProfiler";
constexpr i32 kMostChannels = 16;
// Serves as default and is also compared as text, so another spelling of four full inks counts as
// amounts chosen by the user.
constexpr char kAllFull[] = "100 100 100 100";

// The channel is cut to 0 to 31, since shifting a 32-bit value further is undefined. With a mask
// of 11, binary 1011, channel 2 is off and channel 3 is on.
bool IsActive(u32 active, i32 channel) {
  return active >> (channel & 31) & 1;
}

void ClearInactive(BVVector& color, u32 active) {
  for (i32 i = 0; i < color.GetDim(); ++i) {
    if (!IsActive(active, i)) color[i] = 0;
  }
}

// The device behind the order in which its channels are treated.
BVPtr<BVTrafoList> NewOrderedDevice(BVTrafo* device, BVChannelOrderTrafo* order) {
  // A colour enters in ordered channels, the order turns it into those of the device, and the
  // device gives its colour. Without a device there is no list, but null.
  BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  if (!device) return nullptr;
  if (order) {
    list->Append(BVNew<BVDefaultColorTrafo>(device->GetSrcType(), device->GetSrcType()));
    list->Append(order, false);
  }
  list->Append(device, false);
  return list;
}

}  // namespace

u32 BVTNRProfiler::GetChannelsActive() {
  const BVString text = GetOption("ChannelsActive");
  // No text means no restriction. Channels count from 0: "0 1 3" gives 1 + 2 + 8 = 11.
  if (text.IsEmpty()) return kAllChannels;
  u32 active = 0;
  for (const i32 channel : BVArray<i32>(text)) active |= 1u << (channel & 31);
  return active;
}

BVPtr<BVTrafo> BVTNRProfiler::GetPressModel(const BVMatrix& device, const BVMatrix& measured,
                                            BVProgress* progress) {
  // The comparison is made in Lab, the space in which the model is fitted.
  const BVMatrix colors = ConvertColors(kColorLab, measured);
  if (!run_.pressModel || run_.pressModel->GetSrcType() != device.GetType() ||
      !(run_.pressDevice == device) || !(run_.pressColors == colors)) {
    // If the fit raises an error, for instance by cancellation, none of the three members has
    // changed and the old model still matches its chart.
    run_.pressModel = BVICCProfilePrtr::NewModel(device, colors, progress);
    run_.pressDevice = device;
    run_.pressColors = colors;
  }
  return run_.pressModel;
}

BVPtr<BVTrafo> BVTNRProfiler::NewDstTrafo() {
  // The first source that exists wins: a transform already at hand, then the profile, then the
  // chart.
  if (run_.trafo) return run_.trafo;
  // For a printer profile the chart is the device, and DstProfile can only lend its black point.
  if (!GetOption("DstProfile").IsEmpty() &&
      !(GetOption("ProfileType", "Printer", true) == "Printer")) {
    return NewProfileDataTrafo("DstProfile", kIntentAbsolute);
  }
  const u32 type = run_.measured.GetType();
  // A fit needs device values and colorimetric measurements; callers must reckon with null.
  if (!run_.device.GetType() || !BVColors::IsCIEType(type)) return nullptr;
  // Copies, so that run_ keeps the chart as it was read.
  BVMatrix device = run_.device, measured = run_.measured;
  MakeConsistent(device, measured);
  constexpr i32 kGridSize = -7;
  BVFilterProgress host(run_.host);
  host.SetBlockProgress(true);
  host.SetReportBlocked(true);
  const BVPtr<BVTrafo> table = NewFitTable(*GetPressModel(device, measured, &host), kGridSize);
  // The table gives Lab. For a chart measured in XYZ, a step from Lab to XYZ follows, so the
  // result is in the chart's own space.
  if (type == kColorLab) return table;
  return BVNew<BVTrafoList>(
      std::initializer_list<BVPtr<BVTrafo>>{table, BVNew<BVDefaultColorTrafo>(0, type)});
}

BVPtr<BVChannelOrderTrafo> BVTNRProfiler::NewChannelOrder() {
  // Null means that the channels stay as they are.
  if (run_.isOrdered) return nullptr;
  const BVString text = GetOption("ChannelOrder");
  if (text.CompareNoCase("Auto") == 0) return NewAutoChannelOrder();
  BVPtr<BVChannelOrderTrafo> order = BVNew<BVChannelOrderTrafo>();
  order->SetOrder(text);
  // The order must be reversible, since black points are also turned by its inverse. "3 3 1 0" is
  // refused at its second entry, because channel 3 is already marked as used.
  u32 used = 0;
  for (i32 i = 0; i < kMostChannels; ++i) {
    const i32 channel = order->MapChannel(i);
    if (channel < 0 || channel >= kMostChannels || IsActive(used, channel)) {
      BVRaise(BVError::ArgErr, kSource, __LINE__, "ChannelOrder names each channel once");
    }
    used |= 1u << channel;
  }
  return order->GetChannelCount() > 0 ? order : nullptr;
}

BVPressInks BVTNRProfiler::FindDstInks(BVTrafo* device) {
  const bool isForProfile = GetOption("ProfileType", "Printer", true) == "Printer";
  const BVPtr<BVICCProfile> profile = isForProfile ? nullptr : GetProfileRef("DstProfile");
  BVInkColorSpace names = profile ? GetProfileInkNames(*profile, false) : BVInkColorSpace();
  // Without a profile the names come from the options, where the text before the first comma or
  // semicolon counts. A channel without a name is added too, which keeps names and channels in
  // step.
  for (i32 i = 0; device && !profile && i < device->GetSrcDim(); ++i) {
    const BVString info =
        GetOption(BVString::Format(isForProfile ? "ChannelInfo%d" : "DstChannelInfo%d", i));
    names.AddChannel(info.GetToken(0, false, ",;").TrimChars());
  }
  return FindPressInks(device, GetChannelsActive(), names);
}

BVPtr<BVChannelOrderTrafo> BVTNRProfiler::NewAutoChannelOrder() {
  const BVPtr<BVTrafo> device = NewDstTrafo();
  BVPtr<BVChannelOrderTrafo> order = BVNew<BVChannelOrderTrafo>();
  SetInkOrder(*order, FindDstInks(device.GetOrNull()));
  if (order->GetChannelCount() == 0) return nullptr;
  BVArray<i32> channels(device->GetSrcDim());
  for (i32 i = 0; i < channels.GetCount(); ++i) channels[i] = order->MapChannel(i);
  // The parenthesis in the key marks it as a finding, so PrepareData drops it before the next
  // calculation.
  NoteOption("ChannelOrder(Auto)", BVString::IntArrayToString(channels).TrimChars());
  return order;
}

// The amounts of ink that an option names, as a colour of the device; that may be null.
BVVector BVTNRProfiler::ReadBlackPoint(const BVString& text, const BVTrafo* device) {
  BVVector black;
  black.FromText(text);
  if (black.GetDim() == 0) black.FromText(kAllFull);
  black.Clip(0, 100);
  const u32 type = device ? device->GetSrcType() : BVColors::GetDeviceColorType(black.GetDim());
  // Inks take the given amounts at the channel count of the device. An RGB device accepts three
  // values, but four do not fit it, and it gets the default black of its type.
  if (!device || BVColors::IsInkType(type) || black.GetDim() == device->GetSrcDim()) {
    black.SetDim(BVColors::GetChannelCount(type));
    black.SetType(type);
  } else if (BVColors::IsKnownType(type)) {
    black = BVColors::GetBlack(type, BVColors::kFourInks);
    Log("CalcBlackpoint() use default black point");
  }
  return black;
}

// The black point is returned in ordered channels, and the ink total in percent.
void BVTNRProfiler::CalcBlackpoint(BVTrafo* device, BVChannelOrderTrafo* order,
                                   BVVector& blackPoint, double& inkTotal, i32 defaultMode) {
  const u32 active = GetChannelsActive();
  BVString text = GetOption("InkMax", kAllFull, true);
  if (text == "Auto") text = kAllFull;  // the caller's mode counts
  const i32 mode = std::max(GetBlackPointMode(text, defaultMode), 0);
  const BVPtr<BVTrafoList> chain = NewOrderedDevice(device, order);
  BVVector black = ReadBlackPoint(text, chain.GetOrNull());
  const bool isInk = BVColors::IsInkType(black.GetType());

  double blackTotal = 0;
  if (isInk) {
    blackTotal = GetNumberOption("BlackTAC", "0", true);
    inkTotal = GetNumberOption("InkTotal", "400", true);
    i32 channels = 0;
    for (i32 i = 0; i < black.GetDim(); ++i) channels += IsActive(active, i);
    // An ink gives 100 at most: with three active inks, the default of 400 becomes 300.
    inkTotal = std::min(inkTotal, 100.0 * channels);
    // Without a limit of its own, black may have the sum of its amounts. With four full inks and
    // an InkTotal of 300, that is 400 at first and 300 after the comparison below.
    if (blackTotal <= 0) blackTotal = black.GetSum() > 0 ? black.GetSum() : 200;
    if (inkTotal <= 0) {
      inkTotal = blackTotal;
    } else {
      blackTotal = std::min(blackTotal, inkTotal);
    }
    // Four full inks are the ordered ones, wherever the device has them.
    if (order && order->GetChannelCount() <= black.GetDim() && !(text == kAllFull)) {
      ClearInactive(black, active);
      black = order->NewInverse()->Apply(black);
    }
    // Of two or three inks, those that are off take no room from the others.
    if (black.GetDim() < 4) ClearInactive(black, OrderActive(active, order));
    black = ReduceInkTotal(black, blackTotal);
  }

  // If neither profile nor data is found, these modes fall through to the branches below and end
  // up as the automatic one.
  const bool isOfProfile =
      mode == kBlackPointProfile || mode == kBlackPointAdobeBPC || mode == kBlackPointAutoProfile;
  if (isOfProfile && TakeProfileBlackPoint(mode, order, black, inkTotal)) {
    // Both come from there.
  } else if (black.GetType() == kColorRGB) {
    // RGB has no inks to count, so the sum of the matching CMY colour stands in.
    inkTotal = blackTotal = ConvertColor(kColorCMY, black).GetSum();
  } else if (black.GetDim() < 4) {
    inkTotal = blackTotal = black.GetSum();
  } else if (mode != kBlackPointLock && chain) {
    const double extraInk = GetNumberOption("AdjustInkTotal", "0", true);
    BVAutoSeparation separation;
    separation.SetTrafo(chain.Get(), black.GetType(), BVAutoSeparation::kAutoWhite);
    // The minimum must not exceed what black may have: a black total of 260 lowers the default of
    // 300 to 260.
    separation.SetInkTotalMinimum(
        std::min(GetNumberOption("InkTotalMinimum", "300", true), blackTotal));
    separation.AdjustBlackPoint(black, inkTotal, isOfProfile ? i32{kBlackPointAuto} : mode,
                                extraInk);
  }

  // The adjustment may have put ink into channels that are off. The mask needs device order, hence
  // the turn there and back.
  if (active != kAllChannels) {
    Log("CalcBlackpoint() apply 'ChannelsActive'");
    if (order) black = order->Apply(black);
    ClearInactive(black, active);
    if (order) black = order->NewInverse()->Apply(black);
  }
  if (isInk) {
    // The limit holds for the colour as it is now, after the adjustment; room for the minimum is
    // taken from that sum.
    if (inkTotal < black.GetSum()) black = ReduceInkTotal(black, inkTotal);
    LeaveRoomForLeastInks(black);
  }
  blackPoint = black;
  RecordBlackPoint(chain.GetOrNull(), order, black, blackTotal, inkTotal);
}

// That of the destination profile or, where there is only a chart, of the device itself. False
// without either.
bool BVTNRProfiler::TakeProfileBlackPoint(i32 mode, BVChannelOrderTrafo* order, BVVector& black,
                                          double& inkTotal) {
  // Zero means that no limit is known.
  double limit = mode == kBlackPointAutoProfile ? inkTotal : 0;
  BVAutoSeparation separation;
  if (const BVPtr<BVICCProfile> profile = GetProfileRef("DstProfile")) {
    // Reordering changes the profile, so it is done on a copy.
    BVICCProfile ordered(*profile);
    if (order) ApplyChannelOrder(ordered, *order);
    separation.AdjustBlackPointForProfile(ordered, black, limit, mode);
  } else if (const BVPtr<BVTrafo> data = NewProfileDataTrafo("DstProfile", kIntentAbsolute)) {
    separation.AdjustBlackPointForTrafo(NewOrderedDevice(data.Get(), order).Get(), black, limit,
                                        kBlackPointAuto);
  } else {
    return false;
  }
  // The profile can lower the ink total but not raise it: a limit of 320 leaves 300 as it is.
  if (limit > 0) inkTotal = std::min(inkTotal, limit);
  return true;
}

// Tables may raise each ink to a minimum later on.
void BVTNRProfiler::LeaveRoomForLeastInks(BVVector& black) {
  constexpr i32 kKeepEmpty = 16;
  if (GetIntOption("ClipOutValuesMode") & kKeepEmpty) return;
  BVVector least;
  least.FromText(GetOption("ClipMinOutValues"));
  if (least.GetDim() == 0 || least.GetMax() <= 0) return;
  double total = black.GetSum();
  for (i32 i = 0; i < black.GetDim(); ++i) {
    // The minimum is a fraction, the black is in percent, and the last value counts for all
    // further channels. With 0.05 and a black of 80 70 60 0, the last ink lacks 5, so black is
    // reduced from 210 to 205 and the later raise fits in.
    total -= std::max(0.0, 100 * least[std::min(i, least.GetDim() - 1)] - black[i]);
  }
  if (total < black.GetSum()) black = ReduceInkTotal(black, total);
}

// Hosts show these.
void BVTNRProfiler::RecordBlackPoint(BVTrafo* device, BVChannelOrderTrafo* order,
                                     const BVVector& blackPoint, double blackTotal,
                                     double inkTotal) {
  // The device is given with the order in front, so Lab must be calculated before the colour is
  // turned into device channels.
  BVVector black = blackPoint, lab = BVColors::GetLabBlack();
  if (device) {
    black.SetDim(device->GetSrcDim());
    black.SetType(device->GetSrcType());
    lab = ConvertColor(kColorLab, device->Apply(black));
  }
  if (order) black = order->Apply(black);
  // Further inks that are practically empty are left out: 60 50 50 100 0.05 is shown as four inks.
  if (black.GetDim() > 4 && black.GetMax(4) <= 0.1) {
    black.SetDim(4);
    black.SetType(kColorCMYK);
  }
  // Keys that begin with ".Last" are removed before the next calculation, and the leading dot
  // keeps them out of the profile unless hidden options are wanted.
  NoteOption(".LastBlackPoint", BVColors::ColorToString(black, "%.2f "));
  NoteOption(".LastBlackPointLab", BVColors::ColorToString(lab, "%.1f "));
  NoteOption(".LastBlackTAC", BVString::Format("%.1f ", blackTotal));
  NoteOption(".LastInkTotal", BVString::Format("%.1f ", inkTotal));
}
