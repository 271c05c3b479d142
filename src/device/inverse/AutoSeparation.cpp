/*
 * Searches a device model for inks: the same colour with less ink, the darkest neutral colour, and
 * the black generation that keeps grays inside the gamut. SetTrafo builds the model that the
 * searches read, mainly through GetLab. OptimizeColor is the core: SaveInk repeats it, the black
 * point methods chain SaveInk with CalcDarkestCMY, and AdjustBlackPoint picks the chain by mode
 * and then brings the ink total in line. It works with whatever model was set last, so its
 * variants for a transform and for a profile set one first where the mode needs it. The separation
 * scores instead run a chain from RGB to Lab and measure its gamut.
 */
#include "device/inverse/AutoSeparation.h"

#include <algorithm>
#include <cmath>

#include "base/core/Error.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/separation/PressInks.h"
#include "color/space/Colors.h"
#include "color/space/InkLimitTrafo.h"
#include "device/gamut/Gamut.h"
#include "device/inverse/InversionStrategies.h"
#include "icc/profile/ICCProfile.h"
#include "math/fit/MinSqrTrafo.h"
#include "math/trafo/LimitTrafo.h"

namespace {

// Built from the same macro list as BVBlackPointMode, so a mode is its own index here.
constexpr const char* kModeNames[] = {
#define BV_BLACK_POINT_MODE(constant, name) name,
    BV_BLACK_POINT_MODES(BV_BLACK_POINT_MODE)
#undef BV_BLACK_POINT_MODE
};
constexpr i32 kModes = sizeof(kModeNames) / sizeof(kModeNames[0]);

BVVector Clipped(BVVector device) {
  BVColors::ClipColor(device);
  return device;
}

BVVector WithEqualCMY(const BVVector& device, double amount) {
  BVVector result = device;
  result.Fill(amount, 0, 2);
  return result;
}

double GetChroma(const BVVector& lab) {
  return std::hypot(lab[1], lab[2]);
}

// Searches within the inks of a colour for a neutral one that is a little lighter.
BVVector InvertNeutral(BVInvColorTrafo& inverse, BVTrafo& model, const BVVector& ref,
                       const BVVector& limits, double lightness) {
  inverse.SetDeltaMethod(kDeltaE76);
  inverse.SetRefTrafo(&model, false);
  // The colour found may use no more of each ink, and no more in total, than `limits` holds.
  inverse.SetLimitTrafo(new BVInkLimitTrafo(limits.GetSum(), limits), true);
  inverse.SetRefVector(ref);
  return inverse.Apply(BVVector(3, kColorLab, lightness + 0.5, 0, 0));
}

}  // namespace

BVString GetBlackPointModeName(i32 mode) {
  return kModeNames[mode > 0 && mode < kModes ? mode : 0];
}

i32 GetBlackPointMode(const BVString& text, i32 otherwise) {
  // The longer names contain the shorter ones.
  for (i32 mode = kModes - 1; mode >= 0; --mode) {
    // "AutoProfile" also holds "Auto" and "Profile", but is met first, as it stands last in the
    // list. A new mode has to stand there after every mode whose name it contains.
    if (text.Find(kModeNames[mode]) >= 0) return mode;
  }
  return otherwise;
}

double GetMostBlack(const BVString& darkest, i32 black) {
  // Text without a mode name counts as Auto, so that plain ink numbers are used as given.
  const i32 mode = GetBlackPointMode(darkest, kBlackPointAuto);
  BVVector most;
  most.FromText(darkest);
  const bool isGiven =
      mode != kBlackPointProfile && mode != kBlackPointAdobeBPC && mode != kBlackPointAutoProfile;
  // A place beyond the inks in the text gives 100 too.
  return isGiven && black < most.GetDim() ? std::clamp(most[black], 0.0, 100.0) : 100;
}

BVAutoSeparation::BVAutoSeparation() : model_(BVNew<BVTrafoList>()) {}

void BVAutoSeparation::SetTrafo(BVTrafo* trafo, u32 type, double paperWhite) {
  // The new list replaces model_ only at the end, so an exception on the way leaves the former
  // model in place. A null `trafo` leaves the list empty, which HasModel takes for no model.
  BVPtr<BVTrafoList> model = BVNew<BVTrafoList>();
  if (trafo) {
    if (type && type != trafo->GetSrcType()) {
      model->Append(BVNew<BVDefaultColorTrafo>(type, trafo->GetSrcType()));
    }
    // Ownership stays with the caller, who must keep `trafo` alive as long as this model is used.
    model->Append(trafo, false);
    if (paperWhite != 0) {
      // Reads the list as it stands at the call. White and black must therefore be measured before
      // the white adaptation is appended below.
      const auto toXYZ = [&](const BVVector& device) {
        return ConvertColor(kColorXYZ, model->Apply(device));
      };
      const u32 srcType = model->GetSrcType();
      const BVVector white = toXYZ(BVColors::GetWhite(srcType));
      double part = paperWhite;
      if (std::fabs(paperWhite - kAutoWhite) < 0.5) {
        // On a device with a deep black, its paper is seen as it is.
        const BVVector black = toXYZ(BVColors::GetBlack(srcType, BVColors::kFourInks));
        // With a paper of Y 80 and a black of Y 5 this is 4 * 5 / 80 = 0.25, squared 0.0625:
        // hardly any adaptation. A black of Y 1 or less gives none.
        part = std::clamp((black[1] - 1) * 5 / white[1], 0.0, 1.0);
        part *= part;
      }
      // Part 0 makes the aim the paper itself, so that the scaling changes nothing; part 1 maps
      // the paper to D50 white.
      const BVVector aim = white + part * (BVColors::GetD50White() - white);
      model->Append(BVNew<BVWhiteXYZTrafo>(white, aim, BVWhiteXYZTrafo::kScaleXYZ));
    }
  }
  model_ = model;
}

BVVector BVAutoSeparation::GetLab(const BVVector& device) {
  return ConvertColor(kColorLab, model_->Apply(device));
}

BVVector BVAutoSeparation::RaiseToMinimum(const BVVector& device) const {
  // The sum is too low here, so ReduceInkTotal serves to add ink.
  return device.GetSum() < inkTotalMinimum_ ? ReduceInkTotal(device, inkTotalMinimum_) : device;
}

// Walks from no black to full black and keeps the colour on the way. What it finds is smoothed,
// since single searches in dark colours end anywhere.
class BVAutoSeparation::DarkColorSearch {
 public:
  explicit DarkColorSearch(BVInvColorTrafo& inverse)
      : inverse_(inverse), limits_(BVNew<BVLimitTrafo>()) {
    // The inverse only borrows the limits, which this object owns. Later changes to limits_ thus
    // act on the next search without setting them again.
    inverse.SetLimitTrafo(limits_.Get(), false);
  }
  // The inverse outlives this object, so it must let go of the limits before they are freed. The
  // fallback in OptimizeDarkColor relies on this too: it searches without limits.
  ~DarkColorSearch() {
    inverse_.SetLimitTrafo(nullptr, false);
    inverse_.SetRefWeight(0);
  }
  // The destructor of a copy would take the limits from the inverse while the first object still
  // searches.
  DarkColorSearch(const DarkColorSearch&) = delete;
  DarkColorSearch& operator=(const DarkColorSearch&) = delete;

  // `current` with its inks as the smoothed way has them.
  BVVector FindStart(const BVVector& device, const BVVector& current, const BVVector& aim) {
    const double chromatic = current.GetSum(0, 2);
    BVVector start = WithEqualCMY(current, device.GetMean(0, 2));
    lowest_ = BVVector(start.GetDim(), 0);
    // The first search may use the whole range of the first three inks; later ones stay near the
    // start found before.
    highest_ = lowest_;
    highest_.Fill(100);
    BVMatrix blacks(1, kSteps), inks(start.GetDim(), kSteps, start.GetType());
    for (i32 i = 0; i < kSteps; ++i) {
      // Eleven steps: 0, 10, 20 and so on up to 100.
      const double black = 100.0 * i / (kSteps - 1);
      start[3] = black;
      // Fixes black at this step's value, and further inks at theirs, so that the search moves the
      // first three only.
      FixFurtherInks(start);
      // The first step has no neighbour to stay close to; from the second on, a slight weight ties
      // the result to its start.
      inverse_.SetRefWeight(i > 0 ? 0.01 : 0);
      // The total grows with black alone: the first three inks keep the sum they have in
      // `current`.
      start = ReduceInkTotal(Search(start, aim), chromatic + black);
      blacks.At(0, i) = black;
      inks.SetColumn(i, start);
      // Continues the line through the last two results: cyan 40 at black 10 and 36 at black 20
      // start the search at black 30 with 32.
      if (i >= 2) start = 2 * start - inks.GetColumn(i - 1);
      SetRangeAround(start);
    }
    // A smooth curve of all inks over black evens out single bad steps, and is then read at the
    // black wanted.
    BVMinSqrTrafo curve;
    curve.SetParamTrafo(BVNew<BVPolynomSrc2ParamTrafo>(2));
    curve.Calc(blacks, inks);
    start = curve.Apply(BVVector::Of(current[3]));
    // The curve only decides on the first three inks; black and further inks are those of
    // `current`.
    for (i32 i = 3; i < start.GetDim(); ++i) start[i] = current[i];
    start.SetType(current.GetType());
    start = ReduceInkTotal(start, current.GetSum());
    SetRangeAround(start);
    // Must come after SetRangeAround, which opens a range of 10 either way for black too. These
    // limits stay in force for the caller's final search.
    FixFurtherInks(start);
    return start;
  }

  BVVector Search(const BVVector& start, const BVVector& aim) {
    inverse_.SetRefVector(start);
    inverse_.SetStartVector(start);
    return inverse_.Apply(aim);
  }

 private:
  static constexpr i32 kSteps = 11;

  void FixFurtherInks(const BVVector& start) {
    for (i32 i = 3; i < start.GetDim(); ++i) lowest_[i] = highest_[i] = start[i];
    limits_->SetLimits(lowest_, highest_);
  }
  void SetRangeAround(const BVVector& start) {
    lowest_ = highest_ = start;
    lowest_ -= 10;
    highest_ += 10;
    // Leaves some room outside 0 to 100; OptimizeColor clips what comes out in the end.
    lowest_.Clip(-20, 120);
    highest_.Clip(-20, 120);
    limits_->SetLimits(lowest_, highest_);
  }

  BVInvColorTrafo& inverse_;
  BVPtr<BVLimitTrafo> limits_;
  BVVector lowest_, highest_;
};

BVVector BVAutoSeparation::OptimizeDarkColor(const BVVector& device, const BVVector& current,
                                             const BVVector& aim, BVInvColorTrafo& inverse) {
  BVVector start, result;
  try {
    const BVErrorProbe quiet;
    DarkColorSearch search(inverse);
    start = search.FindStart(device, current, aim);
    result = ReduceInkTotal(search.Search(start, aim), start.GetSum());
  } catch (const BVError& error) {
    // Cancelling and lack of memory have to reach the caller. Any other error only means that the
    // search failed, and a simpler way follows.
    if (error.GetCode() == BVError::Cancel || error.GetCode() == BVError::MemFullErr) throw;
    start = current;
    // Searches at a black of 75 at most, then takes from that result only its ink total, with the
    // black put back, and brings `current` to it.
    start[3] = std::min(start[3], 75.0);
    inverse.SetRefVector(start);
    inverse.SetStartVector(start);
    start = inverse.Apply(aim);
    start[3] = current[3];
    result = Clipped(ReduceInkTotal(current, start.GetSum()));
  }
  // Limits the step from `start` to `result`, so that the special treatment sets in gradually
  // above a black of 75. At 95 an ink may move by 10, so a way of 20 is halved; at 76 only by 0.5.
  const double most = (current[3] - 75) / 2;
  const BVVector way = result - start;
  const double length = std::fabs(way.GetMaxAbs());
  return length > most ? start + way * (most / length) : result;
}

BVVector BVAutoSeparation::OptimizeColor(const BVVector& device, const BVVector& wanted) {
  if (!HasModel() || device.GetDim() < 3) return device;
  // The minimum shall not add ink to a colour that had less from the beginning, hence the smaller
  // of both.
  const double total = device.GetSum(), least = std::min(inkTotalMinimum_, total);
  // The search starts from equal amounts, so the given colour passes on only the mean of its first
  // three inks, not their balance.
  BVVector current = WithEqualCMY(device, device.GetMean(0, 2));

  const BVPtr<BVInvColorTrafo> inverse = BVNew<BVInvColorTrafoBalanceColorants>(true);
  inverse->SetRefTrafo(model_.Get(), false);
  inverse->SetPrecision(0.25);
  inverse->SetStartStep(10);
  inverse->SetRefVector(current);
  inverse->SetStartVector(current);
  inverse->SetDeltaMethod(kDeltaLabWeighted);

  // The balance of the inks decides on the hue first; the lightness is what it comes to.
  BVVector aim = ConvertColor(kColorLab, wanted.GetDim() ? wanted : BVColors::GetLabBlack());
  BVVector lab = BVColors::GetLabBlack();
  constexpr i32 kMostPasses = 11;
  // Each pass aims at the wanted a and b with the lightness that the last one reached, until the
  // colour moves by less than 0.1.
  for (i32 i = 0; i < kMostPasses; ++i) {
    const BVVector last = lab;
    current = inverse->Apply(BVVector(3, kColorLab, lab[0], aim[1], aim[2]));
    lab = GetLab(current);
    if (Distance(lab, last) < 0.1) break;
  }
  // The lightness of `wanted` is dropped here: only its a and b count.
  aim[0] = lab[0];
  current = inverse->Apply(aim);
  if (device.GetDim() > 3 && device[3] > 75) {
    current = OptimizeDarkColor(device, current, aim, *inverse);
  }
  current = Clipped(current);

  // Ink was saved. If the same balance at the old total is about as close to the aim, the old
  // total stays: with a difference in a and b of 1 now, less than 1.35 is accepted, and lightness
  // may be up to 0.5 worse.
  if (total > current.GetSum()) {
    const BVVector same = Clipped(ReduceInkTotal(current, total));
    const BVVector sameLab = GetLab(same), currentLab = GetLab(current);
    const auto differ = [&](i32 method, const BVVector& color) {
      return BVColorDifference(method).CalcDelta(aim, color);
    };
    if (differ(kDeltaL, sameLab) < differ(kDeltaL, currentLab) + 0.5 &&
        differ(kDeltaAB, sameLab) < 1.1 * differ(kDeltaAB, currentLab) + 0.25) {
      current = same;
    }
  }
  return current.GetSum() < inkTotalMinimum_ ? ReduceInkTotal(current, least) : current;
}

BVVector BVAutoSeparation::SaveInk(const BVVector& device, const BVVector& aim) {
  constexpr i32 kMostPasses = 5;
  const bool isRGB = device.GetType() == kColorRGB;
  // Totals and minimum count ink, so RGB is turned into CMY for the rounds and back at the end.
  BVVector inks = isRGB ? ConvertColor(kColorCMY, device) : device;
  for (i32 i = 0; i < kMostPasses; ++i) {
    const double before = inks.GetSum();
    inks = OptimizeColor(inks, aim);
    const double after = inks.GetSum();
    // Ends when a round saves no more than 0.5 or the total is nearly at the minimum: 300 to 290
    // goes on, 290 to 289.7 stops. Without a model nothing changes, so the first round is the
    // last.
    if (after + 0.5 >= before || inkTotalMinimum_ + 0.5 >= after) break;
  }
  return isRGB ? ConvertColor(kColorRGB, inks) : inks;
}

BVVector BVAutoSeparation::CalcDarkestNeutral(const BVVector& device) {
  // The strongest of the first three inks is the divisor below, so it must be above 0.
  if (!HasModel() || device.GetDim() < 3 || device.GetMax(0, 2) <= 0) return device;
  BVVector darkest = device;
  double lightness = GetLab(device)[0];
  const double most = device.GetMax(0, 2);
  for (i32 step = 0; step <= 10; ++step) {
    BVVector scaled = device;
    // Scales the first three inks together, so that the strongest runs from 0 to 100 in steps of
    // 10. 80, 60, 40 becomes 50, 37.5, 25 at step 5; black stays.
    for (i32 i = 0; i < 3; ++i) scaled[i] *= 10 * step / most;
    const double l = GetLab(scaled)[0];
    if (l < lightness) {
      lightness = l;
      darkest = scaled;
    }
  }
  const BVPtr<BVInvColorTrafo> inverse = BVNew<BVInvColorTrafoOptimizeCMY>();
  // The scaled colour is only the reference and may hold more ink than `device`, whose inks are
  // the limits.
  return RaiseToMinimum(Clipped(InvertNeutral(*inverse, *model_, darkest, device, lightness)));
}

BVVector BVAutoSeparation::CalcNeutralBlack(const BVVector& cmyk) {
  if (!HasModel() || cmyk.GetDim() < 4) return cmyk;
  BVVector full = cmyk;
  full[3] = 100;
  const BVPtr<BVInvColorTrafo> inverse = BVNew<BVInvColorTrafoOptimizeBlack>();
  // Aims at the lightness that full black would give with these inks, to find how much black that
  // really takes.
  BVVector result = InvertNeutral(*inverse, *model_, cmyk, cmyk, GetLab(full)[0]);
  // A gain of 2 percent or less is not worth a change: 98.5 of 100 stays 100, while 96 is taken.
  if (result[3] + 2 >= cmyk[3]) result[3] = cmyk[3];
  return result;
}

BVVector BVAutoSeparation::CalcDarkestCMY(const BVVector& device) {
  if (device.GetType() == kColorRGB) {
    return ConvertColor(kColorRGB, CalcDarkestNeutral(ConvertColor(kColorCMY, device)));
  }
  if (device.GetDim() < 4) return CalcDarkestNeutral(device);
  // The search may open the first three inks up to 100, but a result with more of them than
  // `device` is dropped.
  const BVVector result = CalcDarkestNeutral(WithEqualCMY(device, 100));
  return result.GetSum(0, 2) > device.GetSum(0, 2) ? device : result;
}

// Black ink beyond where it stops to darken is wasted.
BVVector BVAutoSeparation::LimitBlack(const BVVector& black) {
  if (black.GetDim() < 4) return black;
  // Black is judged without the other inks, and can only be lowered.
  BVVector alone = BVColors::GetWhite(black.GetType());
  alone[3] = black[3];
  BVVector result = black;
  result[3] = std::min(black[3], CalcNeutralBlack(alone)[3]);
  return result;
}

BVVector BVAutoSeparation::CalcAutoBlackPoint(const BVVector& black) {
  return CalcAutoCMYBlackPoint(LimitBlack(black));
}

BVVector BVAutoSeparation::CalcAutoCMYBlackPoint(const BVVector& black) {
  // Saving first balances the inks and sets how much of the first three CalcDarkestCMY may use;
  // its result is then saved again.
  return SaveInk(CalcDarkestCMY(SaveInk(black)));
}

BVVector BVAutoSeparation::CalcColorBlackPoint(const BVVector& black) {
  if (!HasModel()) return black;
  const BVVector limited = LimitBlack(black);
  // Aims at the colour of the limited black, where the other chains aim at the neutral default.
  return SaveInk(CalcDarkestCMY(limited), model_->Apply(limited));
}

void BVAutoSeparation::AdjustBlackPoint(BVVector& black, double& inkTotal, i32 mode,
                                        double extraInk) {
  // Comes before the mode is looked at, so that even kBlackPointLock respects the total.
  LimitInkTotal(black, inkTotal, false);
  if (mode == kBlackPointLock || black.GetDim() < 3) return;
  if (mode == kBlackPointProfile || mode == kBlackPointAdobeBPC) {
    BVRaise(BVError::ArgErr, "BVAutoSeparation", 550);
  }
  BVVector result = black;
  if (black.GetDim() > 3) {
    switch (mode) {
      case kBlackPointBalanceCMY:
        result = SaveInk(black);
        break;
      case kBlackPointAutoCMY:
        result = CalcAutoCMYBlackPoint(black);
        break;
      case kBlackPointEqualCMY:
        result = WithEqualCMY(black, black.GetMean(0, 2));
        break;
      default:
        result = CalcAutoBlackPoint(black);
    }
  }
  const double saved = black.GetSum() - result.GetSum();
  // Saved ink lowers the total too, but not below 300: with 380, a saving of 50 leaves 330 and one
  // of 100 leaves 300.
  if (inkTotal > 300 && saved > 0) inkTotal = std::max(300.0, inkTotal - saved);
  if (extraInk != 0) {
    inkTotal = std::clamp(std::max(inkTotal, result.GetSum()) + extraInk, 100.0, 400.0);
    const double kept = result.GetDim() > 3 ? result[3] : 0;
    // Black stays and the other inks fill the new total: 60, 50, 50, 90 for 320 are scaled by (320
    // - 90) / (250 - 90), which brings the first three to 230.
    if (result.GetSum() > kept) result *= (inkTotal - kept) / (result.GetSum() - kept);
    if (result.GetDim() > 3) result[3] = kept;
    result = SaveInk(result);
  }
  // Inks after the fourth keep the caller's values.
  for (i32 i = 0; i < std::min(black.GetDim(), 4); ++i) black[i] = result[i];
  if (mode == kBlackPointAuto && HasModel() && BVColors::IsInkType(black.GetType())) {
    TryWithoutBlack(black, inkTotal);
  }
  // Both the inks and the total may have changed since the first limit.
  LimitInkTotal(black, inkTotal, false);
}

// Where the fourth ink is not black, the first three alone may be darker.
void BVAutoSeparation::TryWithoutBlack(BVVector& black, double inkTotal) {
  if (FindPressInks(model_.Get()).black == 3) return;
  BVVector cmy(black.GetDim(), black.GetType());
  cmy.Fill(inkTotal / 3, 0, 2);
  const double minimum = inkTotalMinimum_;
  // SaveInk stops at the minimum, so a high one would keep it from finding how little three inks
  // need. Both ways out restore the value.
  inkTotalMinimum_ = std::min(minimum, 200.0);
  try {
    cmy = SaveInk(Clipped(cmy));
  } catch (...) {
    inkTotalMinimum_ = minimum;
    throw;
  }
  inkTotalMinimum_ = minimum;
  const auto rate = [this](const BVVector& device) {
    const BVVector lab = GetLab(device);
    // Lower is better, and a tint counts double: L* 12 with chroma 1 gives 14 and beats L* 10 with
    // chroma 3, which gives 16.
    return lab[0] + 2 * GetChroma(lab);
  };
  if (rate(cmy) < rate(black)) black = cmy;
}

void BVAutoSeparation::AdjustBlackPointForTrafo(BVTrafo* trafo, BVVector& black, double& inkTotal,
                                                i32 mode, double extraInk) {
  // Locking needs no model, so the former one stays.
  if (mode != kBlackPointLock) SetTrafo(trafo, black.GetType(), kAutoWhite);
  AdjustBlackPoint(black, inkTotal, mode, extraInk);
}

void BVAutoSeparation::AdjustBlackPointForProfile(const BVICCProfile& profile, BVVector& black,
                                                  double& inkTotal, i32 mode, double extraInk) {
  double most = 0;  // what the profile ever prints
  const u32 type = profile.GetColorSpace();
  const bool hasOwnMode = mode == kBlackPointProfile || mode == kBlackPointAdobeBPC;
  if (mode == kBlackPointLock) {
    // Only the limit below.
  } else if (!hasOwnMode && BVColors::GetChannelCount(type) > 3) {
    if (mode == kBlackPointAutoProfile) {
      profile.CalcDeviceBlack(kIntentPerceptual, &most);
      // Only the total is taken from the profile; a total of 0 or less counts as not given.
      if (most > 0) inkTotal = inkTotal > 0 ? std::min(inkTotal, most) : most;
    }
    SetTrafo(profile.GetForwardTrafo(kIntentAbsolute).GetOrNull(), black.GetType(), kAutoWhite);
    AdjustBlackPoint(black, inkTotal, mode, extraInk);
    // AdjustBlackPoint has applied the limit already.
    return;
  } else if (!hasOwnMode && type == kColorRGB && black.GetType() == kColorRGB) {
    // An RGB black stays as it is, and the total follows from its CMY counterpart.
    inkTotal = ConvertColor(kColorCMY, black).GetSum();
  } else {
    // Needed for both modes, as it also yields the total.
    const BVVector device = profile.CalcDeviceBlack(kIntentPerceptual, &most);
    if (mode == kBlackPointAdobeBPC) {
      profile.CalcBPC(kIntentRelative, true, &black);
    } else {
      black = device;
    }
    inkTotal = most;
  }
  LimitInkTotal(black, inkTotal, false);
}

BVString BVAutoSeparation::ResolveSeparationName(const BVString& name, const BVVector& inkLimits,
                                                 double blackStart, double blackWidth,
                                                 double inkTotal) {
  // Any spelling of "Auto" is resolved, but without a model the name comes back as written.
  if (!HasModel() || name.CompareNoCase("Auto") != 0) return name;
  const auto make = [&](const char* candidate) {
    return NewColorSeparation(candidate, inkLimits, blackStart, blackWidth, inkTotal);
  };
  return PreferSecondSeparation(make("Auto").GetOrNull(), make("MaxK").GetOrNull()) ? "MaxK"
                                                                                    : "Auto";
}

bool BVAutoSeparation::PreferSecondSeparation(BVTrafo* first, BVTrafo* second) {
  const double score = CalcSeparationScore(first);
  // 0 cannot be beaten, so the second score is then not calculated; a tie keeps the first.
  return score > 0 && score > CalcSeparationScore(second);
}

double BVAutoSeparation::CalcSeparationScore(BVTrafo* separation) {
  if (!HasModel() || !separation) return 0;
  BVTrafoList chain;
  chain.Append(BVNew<BVDefaultColorTrafo>(kColorRGB, kColorCMY));
  chain.Append(separation, false);
  chain.Append(BVNew<BVDefaultColorTrafo>(0, model_->GetSrcType()));
  chain.Append(model_);
  chain.Append(BVNew<BVDefaultColorTrafo>(0, kColorLab));
  // Middle gray passes through the same chain, to give a point inside the gamut from which
  // distances are taken.
  const BVVector center = chain.Apply(BVVector(3, kColorRGB, 128, 128, 128));
  BVGamut gamut;
  gamut.Calc(&chain, 5);
  return CalcGrayAxisScore(gamut, center);
}

double BVAutoSeparation::CalcGrayAxisScore(const BVGamut& gamut, const BVVector& center) {
  const BVVector black = ConvertColor(kColorLab, gamut.GetBlack());
  const BVVector white = ConvertColor(kColorLab, gamut.GetWhite());
  const BVVector middle = ConvertColor(kColorLab, center);
  double score = 0;
  // Nine points at tenths of the way from the gamut's own black to its white, without the ends.
  // Each that lies more than 1 outside adds the chroma of the surface there.
  for (i32 i = 1; i < 10; ++i) {
    BVVector surface;
    const BVVector gray = black + (white - black) * (0.1 * i);
    if (gamut.GetBoundaryDistance(gray, middle, &surface) > 1) score += GetChroma(surface);
  }
  return score;
}
