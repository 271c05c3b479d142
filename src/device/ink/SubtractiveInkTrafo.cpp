/*
 * Fits the ink model to a chart in two stages: paper, solids and tone scales are read straight
 * from patches, then the remaining parameters are searched for by predicting the chart again and
 * again and comparing in Lab. The searches write their tries into the model itself, so its state
 * during a fit is that of the latest try. The order of printing decides which patches tell
 * anything about an ink, so it has to be set before opacities are fitted. The merged model lets a
 * base transform print the first channels and lays the remaining inks over its result.
 */
#include "device/ink/SubtractiveInkTrafo.h"

#include <algorithm>
#include <cmath>

#include "chart/generate/PatchSetGenerator.h"
#include "chart/model/ColorSet.h"
#include "chart/model/SortColors.h"
#include "color/cie/ColorDifference.h"
#include "color/curve/LinearizationTools.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/fit/Minimize.h"
#include "math/linear/PointSet.h"

namespace {

// A distance between device values. It also serves as the smallest amount at which FitInkOpacity
// takes an ink as printed.
constexpr double kSamePatch = 0.1;
constexpr double kSeenInk = 25;  // an overprint counts from this much of both inks

// How far the model's colours are from measured ones, for any parameters of it.
template <class SetParameters>
class ModelError : public BVErrorFunc {
 public:
  // The model and the device values are held by reference and must outlive this object. The
  // measured colours are converted once here, since they stay the same for every try.
  ModelError(BVSubtractiveInkTrafo& model, const BVMatrix& device, const BVMatrix& measured,
             SetParameters setParameters)
      : model_(model),
        device_(device),
        measured_(ConvertColors(kColorLab, measured)),
        setParameters_(setParameters) {}

  // Answers the sum of squares, not a mean, so it grows with the number of patches: one patch that
  // is off by 3, 4 and 0 adds 25. The parameters may come back changed, because setParameters_
  // clamps them in place.
  double CalcError(BVVector& residuals, BVVector& parameters) override {
    setParameters_(parameters);
    const BVMatrix predicted = ConvertColors(kColorLab, model_.ApplyColumns(device_));
    residuals.SetDim(3 * device_.GetCols());
    double error = 0;
    for (i32 i = 0; i < device_.GetCols(); ++i) {
      for (i32 k = 0; k < 3; ++k) {
        const double difference = measured_.UncheckedGet(k, i) - predicted.UncheckedGet(k, i);
        residuals[3 * i + k] = difference;
        error += difference * difference;
      }
    }
    return error;
  }

 private:
  BVSubtractiveInkTrafo& model_;
  const BVMatrix& device_;
  BVMatrix measured_;
  SetParameters setParameters_;
};

// Answers the error that is left.
template <class SetParameters>
double FitModel(BVSubtractiveInkTrafo& model, const BVMatrix& device, const BVMatrix& measured,
                BVVector start, SetParameters setParameters) {
  ModelError error(model, device, measured, setParameters);
  BVMinimizeHookeEx search;
  search.SetErrorLimit(1);
  search.SetMaxIterations(20);
  search.SetPrecision(0.01);
  search.SetStartStep(0.5);
  const double rest = search.Minimize(error, start);
  setParameters(start);  // the last try need not have been the best one
  return rest;
}

// This is a device value, not a colour. The sum of two of them is the overprint of both solids,
// which CalcOpacities looks up.
BVVector GetSolid(const BVMatrix& device, i32 channel) {
  return BVColors::GetChannelDisplayColor(device.GetType(), channel);
}

// What was measured for a device value; false when it was not printed.
bool FindMeasured(const BVMatrix& device, const BVMatrix& measured, const BVVector& color,
                  BVVector& result) {
  // The result is left alone on failure, so a caller keeps what it had.
  double distance = 0;
  const i32 patch = FindNearestColumn(device, color, &distance);
  if (patch < 0 || distance >= kSamePatch) return false;
  result = measured.GetColumn(patch);
  return true;
}

// Overprints that tell about opacity: solids, and tints with a solid.
void ChooseOverprints(BVMatrix& device, BVMatrix& measured) {
  constexpr u32 kSimple = BVColorFlags::Paper | BVColorFlags::OneInk;
  constexpr u32 kWanted[] = {
      BVColorFlags::TwoInks | BVColorFlags::AllAtLimits,
      BVColorFlags::ThreeInks | BVColorFlags::TwoInks | BVColorFlags::CMYKOnly,
      BVColorFlags::AlmostAtLimits};
  // Each pass filters what the one before has left. Both matrices go in together, because column i
  // of one belongs to column i of the other.
  for (const u32 flags : kWanted) KeepPatchesByColorFlags({device, measured}, flags, kSimple, 0.01);
  if (device.IsEmpty()) return;
  BVSortColorsByPriority(&device, &measured, nullptr).Reorder(false);
  ThinOutColorSet({device, measured}, std::min(40.0, BVColors::GetValueRange(device.GetType())),
                  kDeltaAuto);
}

}  // namespace

// The natural order is kept as an empty array, for which GetInkAt answers the step itself. {0, 1,
// 2, 3} is stored as empty, {3, 0, 1, 2} as it is.
void BVSubtractiveInkTrafo::SetInkOrder(const BVArray<i32>& order) {
  bool isNatural = true;
  for (i32 i = 0; i < order.GetCount(); ++i) isNatural = isNatural && order.GetAt(i) == i;
  order_ = isNatural ? BVArray<i32>() : order;
}

void BVSubtractiveInkTrafo::Dump(BVString& text) const {
  BVMixInkTrafo::Dump(text);
  text += "Ink Order: ";
  for (i32 i = 0; i < order_.GetCount(); ++i) {
    text += BVString::Format(i ? " / %d" : "%d", order_.GetAt(i));
  }
  text += order_.IsEmpty() ? "-\n" : "\n";
}

void BVSubtractiveInkTrafo::SetInksFromData(i32 ink, const BVMatrix& device,
                                            const BVMatrix& measured, u32 flags) {
  BVVector color;
  if (FindMeasured(device, measured, BVColors::GetWhite(device.GetType()), color)) {
    SetSubstrate(color);
  }
  const i32 channels = device.GetRows();
  // One pass for a given ink, or all channels for -1.
  for (i32 i = std::max(ink, 0); i < (ink < 0 ? channels : ink + 1); ++i) {
    double distance = 0;
    // The nearest patch is taken however far it is, since a new ink needs some colour. An ink that
    // exists already changes only if its solid was really printed.
    color = measured.GetColumn(FindNearestColumn(device, GetSolid(device, i), &distance));
    if (i >= GetSrcDim()) {
      AddInk(color);
    } else if (distance < kSamePatch) {
      SetInkColor(i, color);
    }
    BVInkRecord& record = inks_[i];
    // The old scale goes before the flag is looked at, so that a curve from an earlier chart is
    // never combined with a new solid.
    record.toneValues = BVVector();
    record.toneCurve.Clear();
    if (!(flags & kFitToneCurves)) continue;
    const BVArray<i32> ramp = FindChannelRamp(device, i, true);
    // Up to two patches give no more than the ends of a scale, so the ink then keeps its
    // calculated curve.
    if (ramp.GetCount() <= 2) continue;
    record.toneValues = SelectPatches(device, ramp).GetRow(i);
    record.toneCurve = ConvertColors(kColorLab, SelectPatches(measured, ramp));
  }
}

// Colours, tone scales, gamma, correction and order_ stay.
void BVSubtractiveInkTrafo::ResetPrinting() {
  SetSubstrateParam(-1, BVVector());
  SetInkOpacity(-1, 0);
}

// The reset comes first, so that the opacities of an earlier fit do not colour the new one. The
// solids must be in place before FitParameters, whose searches predict with them.
void BVSubtractiveInkTrafo::Fit(const BVMatrix& device, const BVMatrix& measured, u32 flags) {
  ResetPrinting();
  SetInksFromData(-1, device, measured, flags);
  FitParameters(device, measured, flags);
}

void BVSubtractiveInkTrafo::FitFromTrafo(BVTrafo* trafo, u32 flags) {
  if (!trafo) return;
  // The transform is treated as a press: it prints a grid of its own device values, and its
  // answers stand for the measurements.
  BVMatrix device = MakeGridPatches(trafo->GetSrcType(), 3);
  KeepPatchesByColorFlags({device, device},
                          BVColorFlags::Paper | BVColorFlags::OneInk | BVColorFlags::TwoInks |
                              BVColorFlags::AllAtLimits,
                          0, 0.01);
  Fit(device, trafo->ApplyMatrix(device), flags);
}

void BVSubtractiveInkTrafo::FitParameters(const BVMatrix& device, const BVMatrix& measured,
                                          u32 flags) {
  // Curves come before opacities, because an overprint is predicted from the tones of its inks.
  // Measured tone scales make this search needless.
  if ((flags & (kFitGamma | kFitCorrection)) && !(flags & kFitToneCurves)) {
    FitCurves(device, measured, flags);
  }
  if (flags & kBlackFirst) {
    FitBlackFirst(device, measured, flags);
  } else if (flags & kFitOrder) {
    SearchOrder(device, measured, flags);
  } else if (flags) {
    // kFitToneCurves alone also leads here. No search runs then, but an ink without usable
    // overprints gets opacity 0.
    FitOpacities(device, measured, flags);
  }
}

void BVSubtractiveInkTrafo::FitCurves(const BVMatrix& device, const BVMatrix& measured, u32 flags) {
  for (i32 ink = 0; ink < GetSrcDim(); ++ink) {
    const BVArray<i32> ramp = FindChannelRamp(device, ink, true);
    if (ramp.GetCount() <= 2) continue;
    BVVector start;
    // Only the wanted parameters are packed, gamma before correction. The function below has to
    // unpack them in the same order: with kFitCorrection alone, x[0] is the correction.
    if (flags & kFitGamma) start.InsertAt(start.GetDim(), GetYuleNielsenGamma(ink));
    if (flags & kFitCorrection) start.InsertAt(start.GetDim(), GetCurveCorrection(ink));
    const BVMatrix rampDevice = SelectPatches(device, ramp);
    FitModel(*this, rampDevice, SelectPatches(measured, ramp), start, [=, this](BVVector& x) {
      i32 i = 0;
      if (flags & kFitGamma) {
        // The clamped value is written back, so that the vector agrees with what the model was
        // given.
        x[i] = std::clamp(x[i], 0.25, 4.0);
        SetYuleNielsenGamma(ink, x[i++]);
      }
      if (flags & kFitCorrection) {
        x[i] = std::clamp(x[i], -1.0, 1.0);
        SetCurveCorrection(ink, x[i]);
      }
    });
  }
}

// In how many patches the ink lies over one that was printed before it.
i32 BVSubtractiveInkTrafo::CountOverprints(const BVMatrix& device, i32 ink) const {
  i32 count = 0;
  for (i32 patch = 0; patch < device.GetCols(); ++patch) {
    if (device.Get(ink, patch) <= kSeenInk) continue;
    // The walk ends at the ink itself, so order_ has to be empty or name every ink. With the order
    // 3, 1, 0, 2, ink 0 counts over 3 or 1 but not over 2. The break counts a patch once, however
    // many inks lie below.
    for (i32 step = 0; GetInkAt(step) != ink; ++step) {
      if (device.Get(GetInkAt(step), patch) > kSeenInk) {
        ++count;
        break;
      }
    }
  }
  return count;
}

double BVSubtractiveInkTrafo::FitOpacities(const BVMatrix& device, const BVMatrix& measured,
                                           u32 flags) {
  // The search for all inks together gives a common start, which the searches for single inks then
  // refine. They begin at step 1, since the first ink has only paper below it. SearchOrder uses
  // the result to compare orders; the other callers ignore it.
  double error = FitInkOpacity(device, measured, flags, -1);
  for (i32 step = 1; !(flags & kFitTogether) && step < GetSrcDim(); ++step) {
    const double ofInk = FitInkOpacity(device, measured, flags, GetInkAt(step));
    error += ofInk * ofInk;
  }
  return error;
}

// Fits one ink, or for -1 one common set of values for all.
double BVSubtractiveInkTrafo::FitInkOpacity(const BVMatrix& allDevice, const BVMatrix& allMeasured,
                                            u32 flags, i32 ink) {
  const i32 inks = GetSrcDim();
  if (inks < 2) return 0;
  BVMatrix device = allDevice, measured = allMeasured;
  ChooseOverprints(device, measured);
  if (ink < 0) {
    // A common search needs every ink in the chosen patches; if one is missing, there is none.
    for (i32 i = 0; i < inks && !device.IsEmpty(); ++i) {
      if (device.GetRow(i).GetMax() <= 0) device.Clear();
    }
  } else {
    // Keeps patches that have this ink and none printed after it, whose parameters are not refined
    // yet. With the order 3, 1, 0, 2 and ink 0, only ink 2 must be absent.
    KeepPatchesByChannelRange({device, measured}, ink, kSamePatch, 100);
    for (i32 step = inks - 1; step >= 0 && GetInkAt(step) != ink; --step) {
      KeepPatchesByChannelRange({device, measured}, GetInkAt(step), 0, 0);
    }
  }
  double error = 0;
  i32 parameters = 0;
  if (!device.IsEmpty() && (flags & (kFitOpacity | kFitScatter))) {
    BVVector start;
    if (flags & kFitOpacity) start = BVVector::Of(GetInkOpacity(ink));
    if (flags & kFitScatter) start = Concat(start, GetSubstrateParam(ink));
    parameters = start.GetDim();
    error = FitModel(*this, device, measured, start, [=, this](BVVector& x) {
      x.Clip(0, 1);
      if (flags & kFitOpacity) SetInkOpacity(ink, x[0]);
      if (flags & kFitScatter) {
        SetSubstrateParam(ink, x.SubVector(flags & kFitOpacity ? 1 : 0));
      }
    });
  }
  // A patch gives three Lab values, and there must be at least as many values as parameters.
  // Opacity with three paper parameters makes 4: one overprint gives 3 and is too few, two give 6.
  for (i32 i = std::max(ink, 0); i < (ink < 0 ? inks : ink + 1); ++i) {
    const i32 count = CountOverprints(device, i);
    if (count == 0) SetInkOpacity(i, 0);
    if (3 * count < parameters) SetSubstrateParam(i, BVVector());
  }
  return error;
}

void BVSubtractiveInkTrafo::FitBlackFirst(const BVMatrix& device, const BVMatrix& measured,
                                          u32 flags) {
  const i32 black = FindPressInks(device, measured).black;
  if (black > 0) {
    // Black moves to the front and the others keep their sequence: black 3 of four inks gives 3,
    // 0, 1, 2.
    BVArray<i32> order = {black};
    for (i32 i = 0; i < GetSrcDim(); ++i) {
      if (i != black) order.Add(i);
    }
    SetInkOrder(order);
    if (flags & kFitOpacity) CalcOpacities(device, measured, -1);
  }
  // The opacities were measured over solid black, so the search is left with the scattering alone.
  FitOpacities(device, measured, flags & ~kFitOpacity);
}

void BVSubtractiveInkTrafo::SearchOrder(const BVMatrix& device, const BVMatrix& measured,
                                        u32 flags) {
  const i32 inks = GetSrcDim();
  if (inks < 2) return;
  BVArray<double> lightness;
  BVArray<i32> natural;
  for (i32 i = 0; i < inks; ++i) {
    natural.Add(i);
    lightness.Add(ConvertColor(kColorLab, GetInkColor(i))[0]);
  }
  BVArray<i32> darkFirst = natural;
  i32* const places = darkFirst.GetBuffer();
  // Stable, so inks of equal lightness stay in the order of their channels.
  std::stable_sort(places, places + inks,
                   [&](i32 a, i32 b) { return lightness.GetAt(a) < lightness.GetAt(b); });
  BVArray<i32> lightFirst = darkFirst;
  std::reverse(lightFirst.GetBuffer(), lightFirst.GetBuffer() + inks);

  double least = 0;
  BVArray<i32> bestOrder;
  BVArray<BVInkRecord> best;
  for (const BVArray<i32>* order : {&natural, &darkFirst, &lightFirst}) {
    SetInkOrder(*order);
    // Each order starts from the same values; otherwise the result of one would favour the next.
    ResetPrinting();
    const double error = FitOpacities(device, measured, flags);
    // Only a smaller error wins, so on a tie the earlier order stays, the natural one before the
    // others.
    if (best.IsEmpty() || error < least) {
      least = error;
      bestOrder = order_;
      best = inks_;
    }
  }
  // The order has to be back before CountOverprints is called, since it decides which inks lie
  // below.
  order_ = bestOrder;
  ResetPrinting();
  // What few patches tell about an ink is not taken.
  for (i32 i = 0; i < inks; ++i) {
    // Again three values for each patch, but counted over the whole chart. One overprint is enough
    // for the opacity; three paper parameters need two.
    const i32 support = 3 * CountOverprints(device, i);
    const BVInkRecord& record = best.GetAt(i);
    if (support >= 1) SetInkOpacity(i, record.opacity);
    if (record.substrateParam.GetDim() + 1 <= support) SetSubstrateParam(i, record.substrateParam);
  }
}

i32 BVSubtractiveInkTrafo::CalcOpacities(const BVMatrix& device, const BVMatrix& measured,
                                         i32 ink) {
  const i32 black = FindPressInks(device, measured).black;
  if (black < 0) return 0;
  const BVVector solidBlack = GetSolid(device, black);
  BVVector paper, blackColor;
  // Without bare paper and solid black there is nothing to compare with, and all opacities stay.
  if (!FindMeasured(device, measured, BVColors::GetWhite(device.GetType()), paper) ||
      !FindMeasured(device, measured, solidBlack, blackColor)) {
    return 0;
  }
  i32 count = 0;
  for (i32 i = std::max(ink, 0); i < (ink < 0 ? GetSrcDim() : ink + 1); ++i) {
    const BVVector solid = GetSolid(device, i);
    BVVector onPaper, overBlack;
    // An ink needs its solid on paper and over black, for ink 1 of CMYK the patches 0 100 0 0 and
    // 0 100 0 100. One that lacks either keeps its opacity and is not counted.
    if (i == black || !FindMeasured(device, measured, solid, onPaper) ||
        !FindMeasured(device, measured, solid + solidBlack, overBlack)) {
      continue;
    }
    SetInkOpacity(i, CalcInkOpacity(onPaper, paper, blackColor, overBlack));
    ++count;
  }
  return count;
}

i32 BVMergeInk2ColorTrafo::GetDstDim(i32 srcDim) const {
  return base_ ? base_->GetDstDim(0) : BVSubtractiveInkTrafo::GetDstDim(srcDim);
}

u32 BVMergeInk2ColorTrafo::GetDstType(u32 srcType) const {
  return base_ ? base_->GetDstType(0) : BVSubtractiveInkTrafo::GetDstType(srcType);
}

// The ends bypass the curve, so paper and solid stay exact whatever its shape.
BVVector BVMergeInk2ColorTrafo::GetToneColor(i32 ink, double toneValue) {
  const bool isTint = toneValue > 0 && toneValue < 1;
  return BVSubtractiveInkTrafo::GetToneColor(ink, isTint ? toneCurve_.Apply(toneValue) : toneValue);
}

BVVector BVMergeInk2ColorTrafo::Apply(const BVVector& in) {
  const BVVector amounts = GetAmounts(in);
  BVVector color = GetSubstrate();
  const u32 type = color.GetType();
  i32 first = 0;
  if (base_) {
    // The base prints the first channels, with the vector cut to its size and given its type. Its
    // colour is converted to the type of the paper, in which the inks are printed over it. Of five
    // channels over a CMYK base, only ink 4 is printed here; without a base, all are.
    first = base_->GetSrcDim();
    BVVector process = in;
    process.SetDim(first);
    process.SetType(base_->GetSrcType());
    color = ConvertColor(type, base_->Apply(process));
  }
  for (i32 ink = first; ink < amounts.GetDim(); ++ink) {
    color = PrintOver(color, ink, amounts[ink], BVVector());
  }
  return ConvertColor(GetDstType(0), color);
}

BVPtr<BVTrafo> BVMergeInk2ColorTrafo::CloneForThread() {
  if (!base_) return BVPtr<BVTrafo>(this, false);
  const BVPtr<BVTrafo> base = base_->CloneForThread();
  // A base that answers itself can be shared, and so can this object. The pointer does not own it,
  // so it must outlive the threads. A base that cannot be cloned gives null.
  if (!base || base.Get() == base_.Get()) {
    return base ? BVPtr<BVTrafo>(this, false) : BVPtr<BVTrafo>();
  }
  // The copy takes inks and tone curve along and differs only in its own base.
  BVPtr<BVMergeInk2ColorTrafo> clone = BVNew<BVMergeInk2ColorTrafo>(*this);
  clone->base_ = base;
  return clone;
}

void BVMergeInk2ColorTrafo::CalcToneCurve(BVTrafo* reference, i32 referenceChannel, i32 channel) {
  // The curve must be the identity while the ink's own scale is taken below, because GetToneColor
  // applies it; an old curve would be counted in.
  toneCurve_.SetIdentity();
  if (!reference) reference = base_.GetOrNull();
  if (!reference) return;
  const auto getCurve = [](BVTrafo* trafo, i32 ink) {
    const u32 type = trafo->GetSrcType();
    return NewToneCurveFromTrafo(trafo, BVColors::GetWhite(type),
                                 BVColors::GetChannelDisplayColor(type, ink), kDeltaAuto);
  };
  // Channel 3 is black in CMYK; a reference with three channels gives its last, 2.
  if (referenceChannel < 0) referenceChannel = std::min(reference->GetSrcDim() - 1, 3);
  if (channel < 0) channel = base_ ? base_->GetSrcDim() : 0;
  BVCurveLinearization own = getCurve(this, channel);
  // Inverted, the curve leads from a place on the ink's scale to the amount that reaches it. If
  // black at 50 lies 0.7 of the way to its solid and this ink gets there at 60, the joined curve
  // turns 0.5 into 0.6.
  own.Invert();
  own.Concat(getCurve(reference, referenceChannel), 0);
  toneCurve_ = own;
}
