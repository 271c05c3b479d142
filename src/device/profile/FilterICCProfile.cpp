/*
 * Changes the lookup tables of a profile by building a copy of a table, filling it and putting it
 * in the old one's place with AddTag. BVFilterICCProfile does this for curves or for grid points,
 * with a transform that works on real colours while the tables hold values from 0 to 1. The
 * functions for ink limit and black point set up such a filter, while those for channel order and
 * smoothing work on the tables directly. Old tables stay alive as long as something refers to
 * them, and the copies are computed from them.
 */
#include "device/profile/FilterICCProfile.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "base/core/Progress.h"
#include "base/platform/System.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/InkLimitTrafo.h"
#include "color/space/NormTrafo.h"
#include "color/table/SmoothTrafo.h"
#include "device/profile/LutStages.h"
#include "icc/tag/ICCColorTags.h"
#include "icc/trafo/ICCLutTrafos.h"
#include "icc/trafo/LutWriter.h"
#include "math/grid/HyperSquareWeights.h"
#include "math/linear/Algebra.h"
#include "math/linear/PointSet.h"
#include "math/trafo/ChannelOrderTrafo.h"
#include "math/trafo/TrafoList.h"

namespace {

// A table with the colour types that it leads from and to.
struct Lut {
  BVPtr<BVICCLutTag> tag;
  u32 srcType = 0, dstType = 0;

  // A table that is missing or has no inputs becomes null. The other methods use the tag without a
  // check, so callers have to test the object first.
  Lut(const BVICCProfile& profile, u32 signature) : tag(GetLutTag(profile, signature)) {
    if (!tag || tag->GetShape().inputs < 1) {
      tag = nullptr;
      return;
    }
    srcType = GetLutTagInputSpace(*tag, &profile);
    dstType = GetLutTagOutputSpace(*tag, &profile);
  }
  explicit operator bool() const { return !!tag; }

  // The side decides the type: for a table from CMYK to Lab the input curves work on CMYK and the
  // output curves on Lab.
  BVPtr<BVICCLutCurves> NewCurves(BVICCLutCurves::Side side) const {
    const u32 type = side == BVICCLutCurves::kInput ? srcType : dstType;
    const bool bothLab = srcType == kColorLab && dstType == kColorLab;
    return BVNew<BVICCLutCurves>(*tag, side, bothLab ? 0 : type);
  }
  // Stands for the grid alone, as ApplyChannelOrder writes the curves separately.
  BVPtr<BVTrafo> NewGrid() const {
    return BVNew<BVICCLutLutTrafo>(tag, BVHyperSquareWeights::kMultilinear);
  }
  // A copy to change, with more samples for its curves, which are then to be written.
  BVPtr<BVICCLutTag> Copy(i32 inputEntries, i32 outputEntries) const {
    BVICCLutTag::Shape shape = tag->GetShape();
    shape.inputEntries = inputEntries;
    shape.outputEntries = outputEntries;
    const BVPtr<BVICCLutTag> copy =
        BVNew<BVICCLutTag>(tag->GetSignature(), tag->GetTypeSignature());
    copy->SetShape(shape);
    copy->SetMatrix(tag->GetMatrix());
    const auto copyTable = [&](BVICCLutTag::Table table, i64 samples) {
      std::memcpy(copy->EditTable(table), tag->GetTable(table),
                  static_cast<u64>(samples * tag->GetBytesPerSample()));
    };
    copyTable(BVICCLutTag::kGrid, shape.GetGridPointCount() * shape.outputs);
    // Curves are copied only if their number of samples stays. If an input curve grows from 2 to
    // 256 samples, it has no content until the caller writes it, while grid and output curves are
    // already complete.
    if (inputEntries == tag->GetShape().inputEntries) {
      copyTable(BVICCLutTag::kInputCurves, i64{shape.inputs} * inputEntries);
    }
    if (outputEntries == tag->GetShape().outputEntries) {
      copyTable(BVICCLutTag::kOutputCurves, i64{shape.outputs} * outputEntries);
    }
    return copy;
  }
};

// Where the curves behind a grid begin to rise, and where they end. What lies beyond that is cut
// off, but only behind the interpolation: between such a point and others there would be more than
// both have.
struct CurveRanges {
  explicit CurveRanges(const BVVectorLinearization& curves)
      : begin(curves.GetChannelCount()), end(curves.GetChannelCount()) {
    for (i32 channel = 0; channel < curves.GetChannelCount(); ++channel) {
      const BVVector& values = curves.GetCurve(channel).GetValues();
      i32 first = 0, last = values.GetDim() - 1;
      end[channel] = 1;
      // A curve that is constant or has one sample keeps the range from 0 to 1. The loops below
      // also rely on this check: as the ends differ, both stop inside the curve.
      if (last < 1 || values[first] == values[last]) continue;
      const double steps = last;
      while (values[first + 1] == values[first]) ++first;
      while (values[last - 1] == values[last]) --last;
      // The samples 0, 0, 0.5, 1, 1 have 4 steps. The last sample at the start value is number 1
      // and the first at the end value number 3, so the range is 0.25 to 0.75.
      begin[channel] = first / steps;
      end[channel] = last / steps;
    }
  }

  BVVector begin, end;
};

// Only calls a function.
template <class Function>
class FunctionTrafo : public BVTrafo {
 public:
  // The functions given here refer to local variables of FilterLutTag, so such an object must not
  // outlive the call that made it.
  explicit FunctionTrafo(Function function) : function_(function) {}
  BVVector Apply(const BVVector& in) override { return function_(in); }

 private:
  Function function_;
};

}  // namespace

BVFilterICCProfile::~BVFilterICCProfile() = default;

// With takeOver the caller's reference passes to the filter. ApplyInkLimit does so with a
// transform it has just made, but not with the profile, which belongs to its caller.
void BVFilterICCProfile::SetProfile(BVICCProfile* profile, bool takeOver) {
  profile_.Set(profile, takeOver);
}

void BVFilterICCProfile::SetTrafo(BVTrafo* trafo, bool takeOver) {
  trafo_.Set(trafo, takeOver);
}

BVVector BVFilterICCProfile::FilterChannels(const BVVector& color) {
  BVVector result = color;
  if (!trafo_) return result;
  for (i32 i = 0; i < color.GetDim(); ++i) {
    // A curve can depend on its own channel only. For 60, 40, 0, 0 the transform sees 60, 0, 0, 0
    // and gives the first result, then 0, 40, 0, 0 for the second; what it does to other channels
    // is dropped.
    BVVector single(color.GetDim(), color.GetType());
    single[i] = color[i];
    result[i] = trafo_->Apply(single)[i];
  }
  return result;
}

// Here the place in the table plays no part; a derived class can use it. Without a transform the
// result is empty, and FilterLutTagValues leaves the grid point alone.
BVVector BVFilterICCProfile::FilterColor(const BVVector&, const BVVector& result) {
  return trafo_ ? trafo_->Apply(result) : BVVector();
}

void BVFilterICCProfile::FilterLutTag(u32 signature, bool inputSide) {
  if (!profile_) return;
  const Lut lut(*profile_, signature);
  if (!lut) return;
  constexpr i32 kMinSamples = 256;
  // Made from the old table, so that they still give the old values while the copy is written.
  const BVPtr<BVICCLutCurves> curves =
      lut.NewCurves(inputSide ? BVICCLutCurves::kInput : BVICCLutCurves::kOutput);
  const auto filter = [&](const BVVector& values, u32 type) {
    return NormalizeColor(FilterChannels(DenormalizeColor(values, type)));
  };
  const BVICCLutTag::Shape shape = lut.tag->GetShape();
  BVPtr<BVICCLutTag> copy;
  if (inputSide) {
    // Two samples could hold only a straight line. Curves with more than 256 keep their number.
    copy = lut.Copy(std::max(shape.inputEntries, kMinSamples), shape.outputEntries);
    // The filter stands outside the table, so on this side it comes before the old curve. If it
    // scales by 0.8, the new sample at 0.5 is what the old curve has at 0.4.
    FunctionTrafo trafo(
        [&](const BVVector& in) { return curves->ApplyCurves(filter(in, lut.srcType)); });
    WriteLutInput(*copy, &trafo, lut.srcType, lut.dstType);
  } else {
    copy = lut.Copy(shape.inputEntries, std::max(shape.outputEntries, kMinSamples));
    // On the side of the results the filter comes after the old curve: with the same scaling a
    // sample of 0.5 becomes 0.4.
    FunctionTrafo trafo(
        [&](const BVVector& in) { return filter(curves->ApplyCurves(in), lut.dstType); });
    WriteLutOutput(*copy, &trafo, lut.srcType, lut.dstType);
  }
  profile_->AddTag(copy);
}

void BVFilterICCProfile::FilterLutTagValues(u32 signature, bool throughCurves,
                                            BVProgress* progress) {
  if (!profile_) return;
  const Lut lut(*profile_, signature);
  if (!lut) return;
  const BVICCLutTag::Shape shape = lut.tag->GetShape();
  const BVPtr<BVICCLutCurves> input = lut.NewCurves(BVICCLutCurves::kInput);
  const BVPtr<BVICCLutCurves> output = lut.NewCurves(BVICCLutCurves::kOutput);
  const BVMatrix matrix = lut.tag->GetMatrix();
  // The matrix of such a table counts only for XYZ as input. One that is practically the identity
  // is passed over.
  const bool hasMatrix = lut.srcType == kColorXYZ && !matrix.IsIdentity(1e-8);
  const BVMatrix inverse = hasMatrix ? Invert(matrix) : BVMatrix();
  const CurveRanges ranges(*output);
  const BVPtr<BVICCLutTag> copy = lut.Copy(shape.inputEntries, shape.outputEntries);
  const i32 points = static_cast<i32>(shape.GetGridPointCount());
  constexpr u32 kReportTime = 200;
  u32 reported = BVSystem::GetTicks();
  for (i32 i = 0; i < points; ++i) {
    BVVector place = CalcGridPoint(i, shape.inputs, shape.gridSize);
    BVVector value = ReadLutNode(*lut.tag, i);
    const BVVector before = value;
    if (throughCurves) {
      // Goes backwards from a grid point to the colour that leads there. A colour passes matrix,
      // curves and grid in this order, so the curves are undone first and then the matrix.
      place = input->ApplyInverseCurves(place);
      if (hasMatrix) place = inverse * place;
      value = output->ApplyCurves(value);
    }
    const BVVector result =
        FilterColor(DenormalizeColor(place, lut.srcType), DenormalizeColor(value, lut.dstType));
    if (result.GetDim() > 0) {
      const BVVector filtered = NormalizeColor(result);
      // What is stored must give the filtered colour after the output curves, which stay as they
      // are, so it goes through their inverse.
      BVVector node = throughCurves ? output->ApplyInverseCurves(filtered) : filtered;
      for (i32 k = 0; k < node.GetDim() && throughCurves; ++k) {
        const bool isSame = std::fabs(filtered[k] - value[k]) < 1e-6;
        // A channel that the filter left alone keeps its stored value, without a detour through
        // the inverse curve, and is cut only at the upper end. If the curve ends at 0.75, a stored
        // 0.9 becomes 0.75 and still gives the same result. Halfway to a neighbour with 0.25 there
        // is now 0.5 instead of 0.575.
        node[k] = isSame ? std::min(before[k], ranges.end[k])
                         : std::clamp(node[k], ranges.begin[k], ranges.end[k]);
      }
      WriteLutNode(*copy, i, node);
    }
    if (progress && BVSystem::GetTicks() - reported >= kReportTime) {
      // Without the cast the division of integers would give 0 until the end.
      progress->SetProgress(static_cast<double>(i) / points);
      reported = BVSystem::GetTicks();
    }
  }
  // The table is replaced after the last point, so that an error on the way leaves the profile
  // with its old one.
  profile_->AddTag(copy);
  if (progress) progress->SetProgress(1);
}

// Each call moves the channels once more, so it must not be repeated for the same order. `there`
// leads from the new order to the old one, `back` from old to new. With black moved to the front,
// 60 % cyan is 0, 60, 0, 0 for the device; `there` makes 60, 0, 0, 0 of it, which the old grid
// understands.
void ApplyChannelOrder(BVICCProfile& profile, const BVChannelOrderTrafo& order) {
  const BVPtr<BVChannelOrderTrafo> there = BVNew<BVChannelOrderTrafo>(order);
  const BVPtr<BVChannelOrderTrafo> back = order.NewInverse();
  for (const bool fromDevice : {true, false}) {
    for (u32 i = 0; i < 3; ++i) {
      // The number of the intent is the last character of the signature, so adding 1 to A2B0 gives
      // A2B1.
      const Lut lut(profile, (fromDevice ? FourCC("A2B0") : FourCC("B2A0")) + i);
      if (!lut) continue;
      const BVICCLutTag::Shape shape = lut.tag->GetShape();
      const BVPtr<BVICCLutTag> copy = lut.Copy(shape.inputEntries, shape.outputEntries);
      BVTrafoList grid, curves;
      if (fromDevice) {
        grid.Append(there);
        grid.Append(lut.NewGrid());
        curves.Append(lut.NewCurves(BVICCLutCurves::kInput));
      } else {
        grid.Append(lut.NewGrid());
        // Here the old grid gives inks in the old order, which change places only afterwards.
        grid.Append(back);
        curves.Append(lut.NewCurves(BVICCLutCurves::kOutput));
      }
      // All channels of an entry have one value, so that only the curves change places.
      curves.Append(back);
      WriteLutGrid(*copy, grid);
      if (fromDevice) {
        WriteLutInput(*copy, &curves, lut.srcType, lut.dstType);
      } else {
        WriteLutOutput(*copy, &curves, lut.srcType, lut.dstType);
      }
      profile.AddTag(copy);
    }
  }
  const auto* inks = BVCast<BVColorantTableTag>(profile.FindTag(FourCC("clrt")));
  // A list with fewer names than channels is left alone, since the order would ask for entries
  // that it does not have.
  if (inks && inks->GetCount() >= order.GetChannelCount()) {
    // A new tag, because in place a name would be overwritten before it had moved.
    const BVPtr<BVColorantTableTag> moved = BVNew<BVColorantTableTag>(FourCC("clrt"));
    moved->SetCount(inks->GetCount());
    for (i32 i = 0; i < inks->GetCount(); ++i) {
      moved->SetName(i, inks->GetName(order.MapChannel(i)));
      moved->SetColor(i, inks->GetColor(order.MapChannel(i), profile.GetPCS()));
    }
    profile.AddTag(moved);
  }
}

void ApplyInkLimit(BVICCProfile& profile, u32 signature, double inkTotal) {
  BVFilterICCProfile filter;
  filter.SetProfile(&profile, false);
  filter.SetTrafo(new BVInkLimitTrafo(inkTotal), true);
  // Goes through the curves, since the limit is about the sum of real inks and not of the values
  // stored in the grid.
  filter.FilterLutTagValues(signature, true);
}

namespace {

// Makes dark colours lighter, the darkest ones by the factor 1 + amount.
class BVBPCLCorrection : public BVTrafo {
 public:
  explicit BVBPCLCorrection(double amount) : amount_(amount) {}

  // With the amount 1 an L* of 10 becomes 15 and one of 50 becomes 50.08. As it is a factor, 0
  // stays 0. The colour goes back to the type it came in, so that XYZ works as well as Lab.
  BVVector Apply(const BVVector& in) override {
    constexpr double kFourthPower = 10000;  // of the L* where half of it is left
    BVVector lab = ConvertColor(kColorLab, in);
    lab[0] *= 1 + kFourthPower * amount_ / (std::pow(lab[0], 4) + kFourthPower);
    return ConvertColor(in.GetType(), lab);
  }

 private:
  double amount_;
};

}  // namespace

void ApplyBlackPointCorrection(BVICCProfile& profile, i32 intent) {
  if (intent != kIntentPerceptual && intent != kIntentSaturation) return;
  const u32 signature = FourCC("B2A0") + static_cast<u32>(intent);
  // Holds a reference of its own, as the profile lets go of the table when a trial replaces it.
  const BVPtr<BVICCTag> original(profile.FindTag(signature), false);
  if (!original) return;
  // Taken before the first change, because for the perceptual intent the table changed below is
  // the profile's own.
  const BVVector wanted = profile.CalcDeviceBlack(kIntentPerceptual);
  BVFilterICCProfile filter;
  filter.SetProfile(&profile, false);
  constexpr i32 kTrials = 100;
  for (i32 i = 0; i < kTrials; ++i) {
    // The first trial measures the table as it is. The others go from 1/99 to 1 and stop at the
    // first amount that is enough, the weakest correction that does it.
    if (i > 0) {
      filter.SetTrafo(new BVBPCLCorrection(i / (kTrials - 1.0)), true);
      filter.FilterLutTag(signature, true);
    }
    BVVector black;
    profile.CalcBPCRoundTrip(intent, true, &black);
    const double sum = black.GetSum(), wantedSum = wanted.GetSum();
    // Dark means a small sum for RGB but a large one for inks.
    const bool isDarkEnough = black.GetType() == kColorRGB ? sum <= wantedSum : sum >= wantedSum;
    if (isDarkEnough || !(SquaredDistance(black, wanted) > 0)) return;
    // The next trial has to start from the original, else the corrections would add up. If no
    // amount is enough, the original is also what remains.
    profile.AddTag(original);
  }
}

void SmoothLutTag(BVICCProfile& profile, u32 signature) {
  const BVICCTag* tag = profile.FindTag(signature);
  if (!tag) return;
  const BVPtr<BVICCTag> copy = tag->Clone();
  // Clones share their data until one is changed, which the transform would do behind its back.
  if (auto* table = BVCast<BVICCLutTag>(copy.Get())) {
    // Called only for its effect: it gives the copy data of its own before the transform below
    // writes into them.
    table->EditTable(BVICCLutTag::kGrid);
  } else if (auto* table4 = BVCast<BVICC4LutTag>(copy.Get())) {
    table4->EditGrid();
  } else {
    return;
  }
  // Has to come before the next line, which looks the table up in the profile by its signature and
  // smooths what it finds.
  profile.AddTag(copy);
  SmoothTrafo(profile.NewLutTrafo(signature).Get(), kSmoothAuto, 1);
}

// Any signature not named here counts as relative, not just A2B1 and B2A1.
i32 IntentOfLutTag(u32 signature) {
  return signature == FourCC("A2B0") || signature == FourCC("B2A0")   ? kIntentPerceptual
         : signature == FourCC("A2B2") || signature == FourCC("B2A2") ? kIntentSaturation
                                                                      : kIntentRelative;
}
