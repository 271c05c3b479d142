// From CMY to the inks of a device, as options want it or as another profile does it.
#include <algorithm>
#include <cmath>

#include "base/core/Error.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/separation/InkLimitSeparation.h"
#include "color/separation/PressInks.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/gamut/MultiColorGeneration.h"
#include "device/inverse/AutoSeparation.h"
#include "device/model/ColorInterpolation.h"
#include "device/profile/FilterICCProfile.h"
#include "icc/profile/ProfileInks.h"
#include "icc/profile/ProfileSettings.h"
#include "math/fit/Spline.h"
#include "math/linear/PointSet.h"
#include "math/trafo/ChannelOrderTrafo.h"
#include "math/trafo/TrafoList.h"
#include "profiler/calc/Profiler.h"

namespace {

// One bit for each of channels 0 to 3; a test against this mask must compare with the whole mask,
// as a plain "and" is already true with one of the four.
constexpr u32 kProcessInks = 0xF;

// The options for black and for extra inks hold either a keyword, a number or the path of a
// profile, and this tells the last from the others. Empty text is sorted out before it is taken
// for a file.
bool IsProfilePath(const BVString& text) {
  return !text.IsEmpty() && BVFileSpec(text).GetFileKind() == BVFileSpec::kProfile;
}

// An empty name means GCR. A keyword matches in any case but is passed on in the spelling of the
// list. Whatever is left is read as a number that gives the curve.
BVPtr<BVColorSeparationBase> NewBlackGeneration(const BVString& name, const BVVector& black,
                                                double start, double width, double inkTotal) {
  if (name.IsEmpty()) return NewColorSeparation("GCR", black, start, width, inkTotal);
  for (const char* known : {"Auto", "UCR", "GCR", "GCR2", "GCRMax", "UCRSmooth", "GCRSmooth",
                            "GCR2Smooth", "GCRMaxSmooth", "MinK", "MaxK", "MuchK", "LinK"}) {
    if (name.CompareNoCase(known) == 0) {
      return NewColorSeparation(known, black, start, width, inkTotal);
    }
  }
  // The sign picks the class and the size picks the curve: "2.5" makes a BVGCRSeparation with 2.5,
  // "-2.5" a BVSmoothSeparation with 2.5 as well.
  const double curve = name.ToDouble();
  if (curve < 0) return BVNew<BVSmoothSeparation>(black, -curve, start, width, inkTotal);
  return BVNew<BVGCRSeparation>(black, curve, start, width, inkTotal);
}

// Whether the way from each colour to the next, and back to the first, leads around gray and stays
// so far from it.
bool LeadAroundGray(const BVMatrix& colors, double distance) {
  // On a closed way the signed angles add up to a multiple of a full turn, so the test against
  // half a turn just asks whether it is zero. Hues at 0, 120 and 240 degrees give 3 * 120 = 360
  // and pass; hues at 0, 40 and 80 give 40 + 40 - 80 = 0 and fail.
  double turn = 0;
  for (i32 i = 0; i < colors.GetCols(); ++i) {
    const i32 next = (i + 1) % colors.GetCols();
    const BVVector from(2, 0, colors.Get(1, i), colors.Get(2, i));
    const BVVector to(2, 0, colors.Get(1, next), colors.Get(2, next));
    // Finds the point between the two colours that is nearest to gray. The clamp keeps it between
    // them, where mixtures lie. From (10, 0) to (0, 10) it is (5, 5), about 7 from gray, which
    // fails a distance of 15. With a distance of 0 this test rejects nothing and the turn alone
    // decides.
    const double part = std::clamp(ProjectOntoLine(from, to, BVVector(2)), 0.0, 1.0);
    if ((from * (1 - part) + to * part).Length() < distance) return false;
    // The remainder takes the short way round: from 170 to -170 degrees counts as 20 and not as
    // -340, which would spoil the sum.
    turn += std::remainder(std::atan2(to[1], to[0]) - std::atan2(from[1], from[0]), 2 * M_PI);
  }
  return std::fabs(turn) > M_PI;
}

// Separations make gray of the first three inks, and put the fourth in its place. A fourth one that
// shows nothing does no harm.
bool SuitsSeparations(BVTrafo& device) {
  // Columns 0 to 5 are the ring of solids and mixtures, column 6 the fourth ink alone, and column
  // 7 gets no ink here and stands for paper. Row 3 is written too, so the device needs at least
  // four inputs.
  constexpr i32 kAround = 6, kBlack = 6, kPaper = 7;
  constexpr double kClearOfGray = 15;
  const u32 type = device.GetSrcType();
  // Each of the three is followed by its mixture with the next.
  BVMatrix patches(device.GetSrcDim(), 8, type);
  for (i32 i = 0; i < kAround; ++i) {
    // Even columns name the same ink twice and give a solid, odd ones give a mixture: column 2 is
    // ink 1, column 3 is inks 1 and 2, and column 5 is inks 2 and 0, as 6 / 2 % 3 = 0 closes the
    // ring.
    for (const i32 ink : {i / 2, (i + 1) / 2 % 3}) {
      patches.At(ink, i) = BVColors::GetChannelMax(type, ink);
    }
  }
  patches.At(3, kBlack) = BVColors::GetChannelMax(type, 3);
  BVMatrix colors = ConvertColors(kColorLab, device.ApplyMatrix(patches));
  const BVVector paper = colors.GetColumn(kPaper);
  // A fourth ink within 5 of the paper counts as showing nothing. The search for black comes
  // second, so it runs just for an ink that can be seen.
  if (BVColorDifference().CalcDelta(colors.GetColumn(kBlack), paper) > 5 &&
      FindPressInks(&device).black != 3) {
    return false;
  }
  // Only inks whose hues lie all around it make gray.
  for (i32 i = 0; i < kAround; ++i) colors.SetColumn(i, colors.GetColumn(i) - paper);
  // Paper has been subtracted, so gray is the origin here. Columns 0, 2 and 4 are the solids
  // without their mixtures.
  if (LeadAroundGray(SelectColumns(colors, {0, 2, 4}), 0)) return true;
  // A bluish cyan and yellow are opposite to each other, but their mixture is a clear green. That
  // will do, unless further inks are searched for each colour.
  BVMultiColorGeneration inks(BVMultiColorGeneration::kStraight);
  // The inks have to be calculated for this device before SuitsAllInks can be asked about them.
  inks.Calc(&device);
  return LeadAroundGray(SelectColumns(colors, {0, 1, 2, 3, 4, 5}), kClearOfGray) &&
         inks.SuitsAllInks(&device);
}

}  // namespace

// Returns the step from CMY to CMYK, or null where black needs no step of its own. The black point
// and ink total are results as well, and GetSeparation hands the black point on even when null is
// returned. The order counts: device links first, then options imported from a profile, then the
// black point, which the choice of a curve depends on.
BVPtr<BVColorSeparationBase> BVTNRProfiler::NewCMYKSeparation(BVVector& blackPoint,
                                                              double& inkTotal, u32 deviceType,
                                                              i32 defaultMode) {
  BVString name = GetOption("BlackGeneration", "GCR", true);
  if (IsProfilePath(GetOption("MultiColorGeneration"))) {
    const BVPtr<BVTrafo> link = NewProfileDataTrafo("MultiColorGeneration", kIntentPerceptual);
    // A link from three colours or fewer to more inks than that makes black itself, so a second
    // black generation would come on top of it. The black point is left as the caller passed it.
    if (link && link->GetSrcDim() < 4 && link->GetDstDim(0) > link->GetSrcDim() &&
        BVColors::IsNColorType(link->GetDstType(0))) {
      Log("NewCMYKSeparation() black generation handled by multi color separation");
      return nullptr;
    }
  }
  if (IsProfilePath(name)) {
    const BVPtr<BVTrafo> link = NewProfileDataTrafo("BlackGeneration", kIntentPerceptual);
    if (link && link->GetSrcDim() < 4 && link->GetDstType(0) == kColorCMYK) {
      Log("NewCMYKSeparation() load from ICC device link");
      const BVPtr<BVCustomSeparation> separation =
          BVNew<BVCustomSeparation>(link.Get(), nullptr, false);
      // The link decides how dark black gets, so its answer to full CMY is the black point. The
      // total is then 100 percent for each ink, 400 for four, which sets no limit below the
      // solids.
      blackPoint = separation->Apply(BVColors::GetCMYBlack());
      inkTotal = 100.0 * blackPoint.GetDim();
      return separation;
    }
    if (link) Log("NewCMYKSeparation() ICC device link ignored (color types not matching)");
  }

  const u32 active = GetChannelsActive();
  // True when all four bits are set: 0x1F passes, 0x17 lacks channel 3 and does not.
  const bool hasAllProcessInks = (active & kProcessInks) == kProcessInks;
  const BVPtr<BVTrafo> device = NewDstTrafo();
  BVPtr<BVChannelOrderTrafo> order = NewChannelOrder();
  // With a process ink switched off, a device of more than four inks may have others to take its
  // place. An order that is already set wins over this search.
  if (!hasAllProcessInks && device && device->GetSrcDim() > 4 && !order) {
    order = NewAutoChannelOrder();
    Log("NewCMYKSeparation() find replacement primaries.");
  }
  // The exact name "Profile" stands for the destination profile. Any other name that contains the
  // word is itself used as the key of the option that holds the profile.
  if (name.Find("Profile") >= 0) {
    const bool isDestination = name == "Profile";
    Log(isDestination ? "NewCMYKSeparation() import from destination profile"
                      : "NewCMYKSeparation() import from optional profile");
    if (const auto profile = GetProfileRef(isDestination ? BVString("DstProfile") : name)) {
      // The merge may replace BlackGeneration, so the name has to be read again. If nothing was
      // found it still names a profile, and the next check turns it into GCR.
      run_.options.Merge(FindSeparation(*profile, kBlackCurve).Get());
      name = GetOption("BlackGeneration", "GCR", true);
    }
  }
  // Also reached by a path whose link was turned down above. The replacement is noted, so the
  // options agree with what is calculated.
  if (name.Find("Profile") >= 0 || IsProfilePath(name)) {
    name = "GCR";
    NoteOption("BlackGeneration", name);
    Log("NewCMYKSeparation() there is no such profile: use GCR");
  }

  // Read after the import, which may have brought a start and a width of its own.
  const double start = GetNumberOption("BlackStart"), width = GetNumberOption("BlackWidth", "100");
  CalcBlackpoint(device.GetOrNull(), order.GetOrNull(), blackPoint, inkTotal, defaultMode);
  // Auto is settled here if the black point has black in it, as the choice needs the black point
  // and the total. Otherwise the name stays, and NewBlackGeneration knows it as a keyword.
  if (name.CompareNoCase("Auto") == 0 && blackPoint.GetDim() > 3 && blackPoint[3] > 0) {
    BVAutoSeparation chooser;
    chooser.SetTrafo(device.GetOrNull(), blackPoint.GetType(), BVAutoSeparation::kAutoWhite);
    name = chooser.ResolveSeparationName("Auto", blackPoint, start, width, inkTotal);
  }
  // Stands after CalcBlackpoint on purpose: without black generation the extra inks still get
  // their black point.
  if (name.CompareNoCase("None") == 0) return nullptr;

  // Three channels get a separation just for RGB whose black is above 0 in every channel. A black
  // of 12, 12, 12 gets one, and 12, 0, 12 does not.
  if (blackPoint.GetDim() < 4) {
    if (blackPoint.GetType() != kColorRGB || blackPoint.GetMin() <= 0) return nullptr;
    Log("NewCMYKSeparation() use RGB separation");
    return BVNew<BVRGBSeparation>(blackPoint);
  }
  // With inks of a CMYK device switched off, the mask decides which are used, and the name, start
  // and width play no part.
  if (deviceType == kColorCMYK && !hasAllProcessInks) {
    Log("NewCMYKSeparation() use special separation for CMYK because of 'ChannelsActive'");
    return BVNew<BVSelectSeparation>(blackPoint, active);
  }
  // The order is what tells which channels of an N-colour device are the process inks. Without it
  // they have to be tested.
  const bool isKnown = !BVColors::IsNColorType(deviceType) || order;
  // The device is tried out when its black point has no black or its channels are not known. A
  // device that fails gets no separation, since one would put the wrong inks in place of gray.
  if ((blackPoint[3] <= 0 || !isKnown) && device && !SuitsSeparations(*device)) return nullptr;
  BVColors::ClipColor(blackPoint);
  BVPtr<BVColorSeparationBase> separation =
      NewBlackGeneration(name, blackPoint, start, width, inkTotal);
  constexpr i32 kBlack = 3;
  // The limit for black is looked up in InkMax at the channel that the order gives for place 3, so
  // a press with black elsewhere is limited at the right ink.
  separation->SetMostBlack(
      GetMostBlack(GetOption("InkMax"), order ? order->MapChannel(kBlack) : kBlack));
  return separation;
}

namespace {

// Pairs a bit of the mask that callers pass with the option it asks for. FindSeparation copies by
// this table when a profile carries its settings.
struct ImportedOption {
  u32 bit;
  const char* key;
};
constexpr ImportedOption kImported[] = {
    {BVTNRProfiler::kBlackName, "BlackGeneration"}, {BVTNRProfiler::kBlackStart, "BlackStart"},
    {BVTNRProfiler::kBlackWidth, "BlackWidth"},     {BVTNRProfiler::kInkMax, "InkMax"},
    {BVTNRProfiler::kInkTotal, "InkTotal"},
};

BVVector GetGray(double lightness) {
  return BVVector(3, kColorLab, lightness, 0, 0);
}

// Cutting after adding 0.5 rounds values from 0 up: 279.6 becomes 280 and 12.5 becomes 13.
BVString RoundToText(double value) {
  return BVString().FromInt(static_cast<i32>(value + 0.5));
}

// How much of the other inks there is where black begins.
double FindBlackStart(BVTrafo& inverse) {
  // Goes down from L* 100 to 1 in steps of 1 and stops at the first gray with more than 1 of
  // black. Inks of 35, 28, 29 and 1.4 there give a start of 28. If black stays below that, the
  // darkest gray counts. Black must be at index 3, so the caller puts the inks in order first.
  BVVector inks;
  for (i32 i = 0; i < 100; ++i) {
    inks = inverse.Apply(ConvertColor(inverse.GetSrcType(), GetGray(100 - i)));
    if (inks[3] > 1) break;
  }
  return inks.GetMin(0, 2);
}

// The black generation that keeps two grays of the profile best.
const char* FindBlackGeneration(BVTrafo& inverse, const BVVector& black, double start,
                                double total) {
  // One dark and one light gray, cut to four inks. The first three are set to their lowest, so 60,
  // 48, 50, 20 becomes 48, 48, 48, 20 and the comparison is about black and not about gray
  // balance.
  BVVector grays[2];
  for (i32 i = 0; i < 2; ++i) {
    grays[i] = inverse.Apply(ConvertColor(inverse.GetSrcType(), GetGray(i == 0 ? 30 : 70)));
    grays[i].SetDim(4);
    grays[i].SetType(kColorCMYK);
    grays[i].Fill(grays[i].GetMin(0, 2), 0, 2);
  }
  const char* best = nullptr;
  double least = 0;
  for (const char* name :
       {"UCRSmooth", "GCRSmooth", "GCR2Smooth", "GCRMaxSmooth", "MinK", "MaxK", "LinK"}) {
    const auto separation = NewColorSeparation(name, black, start, 100, total);
    double error = 0;
    for (const BVVector& gray : grays) {
      // Takes black out and puts it in again. A generation that splits the gray as the profile
      // does gives it back unchanged and adds nothing to the error.
      error += Distance(gray, separation->CMY2CMYK(separation->CMYK2CMY(gray)));
    }
    // The first name is taken whatever its error, so the result is not null. On a tie the earlier
    // name stays.
    if (best && error >= least) continue;
    best = name;
    least = error;
  }
  return best;
}

}  // namespace

void BVTNRProfiler::ImportProfileSeparation(const BVICCProfile& profile, u32 options) {
  MergeOptions(*FindSeparation(profile, options));
}

// Gives back a database in each case, empty or partly filled if need be, so callers merge it
// without a test. Settings stored in the profile go before estimates from its tables.
BVPtr<BVDataBase> BVTNRProfiler::FindSeparation(const BVICCProfile& profile, u32 options) {
  BVPtr<BVDataBase> found = BVNew<BVDataBase>();
  if (profile.GetDeviceClass() != FourCC("prtr") ||
      BVColors::GetChannelCount(profile.GetColorSpace()) <= 3) {
    return found;
  }
  try {
    const BVPtr<BVDataBase> settings = GetProfileSettings(profile);
    // This key marks settings that can be copied as text, without an inverse of the tables.
    if (settings->HasKey("ProfilerVersion")) {
      for (const auto& [bit, key] : kImported) {
        if (options & bit) found->SetString(key, settings->GetString(key));
      }
      Log("ImportProfileSeparation() import black generation from settings");
      return found;
    }
    if (options & kBlackWidth) found->SetString("BlackWidth", "100");
    double total = 400;
    // Calculated from the profile as it came, so InkMax lists the inks in the order of its
    // channels. The total goes in as 400 and is used by the estimates below.
    const BVVector black = profile.CalcDeviceBlack(kIntentPerceptual, &total);
    if (options & kInkMax) {
      found->SetString("InkMax", BVColors::ColorToString(black, "%5.1f ") + " Profile");
    }
    if (options & kInkTotal) found->SetString("InkTotal", RoundToText(total));
    BVICCProfile ordered(profile);  // black may be any of its inks
    if (const auto order = NewInkOrder(FindPressInks(profile))) {
      ApplyChannelOrder(ordered, *order);
    }
    // Must be taken from the reordered copy, as both searches below read black at index 3. The
    // caller's profile keeps its order.
    const BVPtr<BVTrafo> inverse = ordered.GetInverseTrafo(kIntentPerceptual);
    // Calculated even if BlackStart was not asked for, because the generations are compared with
    // this start.
    const double start = FindBlackStart(*inverse);
    if (options & kBlackStart) found->SetString("BlackStart", RoundToText(start));
    if (options & kBlackName) {
      found->SetString(
          "BlackGeneration",
          FindBlackGeneration(*inverse, ordered.CalcDeviceBlack(kIntentPerceptual), start, total));
    }
    Log("ImportProfileSeparation() estimate black generation settings");
  } catch (const BVError& error) {
    // The options that were found stay.
    SetLastProfilerError(error);
  }
  return found;
}

// Returns the step that adds further inks to CMYK, or null if options want none. It is either a
// device link or a calculation that the caller still has to start with Calc.
BVPtr<BVMultiColorGeneration> BVTNRProfiler::NewMCSeparation(const char* defaultGeneration,
                                                             const BVVector& blackPoint) {
  const BVString generation = GetOption("MultiColorGeneration", defaultGeneration, true);
  if (IsProfilePath(generation)) {
    const BVPtr<BVTrafo> link = NewProfileDataTrafo("MultiColorGeneration", kIntentPerceptual);
    if (link && link->GetDstDim(0) > link->GetSrcDim() &&
        BVColors::IsNColorType(link->GetDstType(0))) {
      const auto inks = BVNew<BVMultiColorGeneration>(u32{BVMultiColorGeneration::kLinkTrafo});
      // It leads to the inks in the order of the press.
      const BVPtr<BVChannelOrderTrafo> order = NewChannelOrder();
      const BVPtr<BVTrafoList> ordered = BVNew<BVTrafoList>();
      ordered->Append(link);
      // GetSeparation appends the order behind these inks. The inverse here cancels it, so the
      // inks of the link reach the press as the link gave them.
      if (order) ordered->Append(order->NewInverse());
      inks->SetLinkTrafo(ordered.Get(), false);
      Log("NewMCSeparation() import multi color generation from ICC device link");
      return inks;
    }
  }

  // A path that was no fitting link counts as 0, which means no extra inks unless channels are
  // switched off.
  i32 mode = IsProfilePath(generation) ? 0 : generation.ToInt();
  const u32 active = GetChannelsActive();
  // Modes below 2 give way to kPowerCurves as soon as a channel is switched off. With all channels
  // on, 1 stays 1, and 0 or less ends in null.
  if (mode < 2 && active != kAllChannels) {
    Log("NewMCSeparation() use MultiColorGeneration=4 because of 'ChannelsActive'");
    mode = BVMultiColorGeneration::kPowerCurves;
  } else if (mode < 1) {
    return nullptr;
  }
  u32 flags = static_cast<u32>(mode);
  if (GetIntOption("MultiColorInkSplitting") != 0) {
    Log("NewMCSeparation() enable 'InkSplitting' for MC separation");
    flags |= BVMultiColorGeneration::kSplitInks;
  }
  const BVPtr<BVMultiColorGeneration> inks = BVNew<BVMultiColorGeneration>(flags);
  inks->SetMultiColorStart(GetNumberOption("MultiColorStart", "-1"));
  inks->SetPreservePrimaries(GetNumberOption("PreservePrimaries", "-1"));
  if (active != kAllChannels) {
    Log("NewMCSeparation() use 'ChannelsActive' for MC separation");
    // The inks are calculated with the order between them and the device, so the mask has to go
    // through that order too.
    inks->SetChannelsActive(OrderActive(active, NewChannelOrder().GetOrNull()));
  }
  // Channels 0 to 3 are left to black generation. A black of 80, 70, 70, 95, 20 has 20 in channel
  // 4 and is passed on.
  if (blackPoint.GetDim() > 4 && blackPoint.GetMax(4) > 0) {
    inks->SetBlackPoint(blackPoint);
    Log("NewMCSeparation() merge multi color to black point");
  }
  return inks;
}

// Chains the wanted parts: black generation, extra inks, order of the press, and the device that
// leads to colours. Null is returned for no parts; otherwise the list may come back empty.
BVPtr<BVTrafo> BVTNRProfiler::GetSeparation(u32 parts) {
  if (!parts) return nullptr;
  PrepareData();
  // The order is chosen before anything asks for it, since both separations and the list below
  // have to use the same one.
  ChooseChannelOrder();
  const BVPtr<BVTrafo> device = NewDstTrafo();
  const u32 type = device ? device->GetSrcType() : 0;
  const BVPtr<BVChannelOrderTrafo> order = NewChannelOrder();
  BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  BVVector blackPoint;
  double inkTotal = 0;
  // Extra inks alone also need this call, for the black point that it fills. The separation itself
  // is then dropped.
  if (parts & (kBlackGeneration | kExtraInks)) {
    const auto separation = NewCMYKSeparation(blackPoint, inkTotal, type);
    if (separation && (parts & kBlackGeneration)) {
      separation->SetSrcType(kColorCMY);
      list->Append(separation);
    }
  }
  if ((parts & kExtraInks) && BVColors::IsNColorType(type) && BVColors::GetChannelCount(type) > 3) {
    if (const auto inks = NewMCSeparation("4", blackPoint)) {
      // Calc sees the press as the finished list will drive it, with the order in front of the
      // device, so the inks are found for the right channels.
      BVTrafoList press{BVNew<BVDefaultColorTrafo>(type, type)};
      press.Append(order);
      press.Append(device);
      inks->Calc(&press);
      list->Append(inks);
    }
  }
  // The separations work in the order of CMYK and the device in its own. Black generation alone
  // stays in CMYK. With kToColors alone the list is empty here, so device values go in untouched.
  if (list->GetCount() > 0 && (parts & kToColors || (order && parts & kExtraInks))) {
    list->Append(BVNew<BVDefaultColorTrafo>(0, type));
    list->Append(order);
  }
  if (parts & kToColors) list->Append(device);
  // A single step is handed out itself and not wrapped in a list.
  if (list->GetCount() == 1) return BVPtr<BVTrafo>(list->GetFirst(), false);
  return list;
}
