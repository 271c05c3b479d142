#include "device/profile/ICCProfilePrtr.h"

#include <algorithm>
#include <cmath>

#include "base/core/Progress.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/curve/VectorLinearization.h"
#include "color/separation/ColorSeparation.h"
#include "color/separation/PressInks.h"
#include "color/space/Colors.h"
#include "color/space/InkLimitTrafo.h"
#include "device/gamut/GamutMapping.h"
#include "device/gamut/MultiColorGeneration.h"
#include "device/inverse/InvColorTrafo.h"
#include "device/model/ChartFit.h"
#include "device/profile/InverseTask.h"
#include "device/profile/LutStages.h"
#include "icc/trafo/ConcatProfiles.h"
#include "icc/trafo/PCSTrafos.h"
#include "math/fit/CheckPoints.h"
#include "math/grid/GridPoints.h"
#include "math/linear/PointSet.h"

namespace {

constexpr char kSource[] = "BVICCProfilePrtr";

// Inks that generate nothing but the process inks, as long as it lives. An imported link has a
// black of its own.
class ProcessInksOnly {
 public:
  explicit ProcessInksOnly(BVMultiColorGeneration& inks) : inks_(inks), flags_(inks.GetFlags()) {
    if (inks.GetFlagByte() != BVMultiColorGeneration::kLinkTrafo) {
      inks.SetFlags(BVMultiColorGeneration::kProcessInksOnly);
    }
  }
  ~ProcessInksOnly() { inks_.SetFlags(flags_); }
  ProcessInksOnly(const ProcessInksOnly&) = delete;
  ProcessInksOnly& operator=(const ProcessInksOnly&) = delete;

 private:
  BVMultiColorGeneration& inks_;
  u32 flags_;
};

// Where no ink is black, separations end in the darkest gray of cyan, magenta and yellow. Further
// inks lead on from there, in small steps, so that grays on the way have inks in between.
BVVector DarkenByFurtherInks(BVTrafo& model, const BVVector& gray, double inkTotal) {
  constexpr double kStep = 1, kMostOff = 3, kPullToStart = 0.02;
  if (gray.GetDim() <= 3 || FindPressInks(&model).black >= 0) return gray;
  const auto getLab = [&](const BVVector& inks) {
    return ConvertColor(kColorLab, model.Apply(inks));
  };
  BVInvColorTrafo search;
  search.SetRefTrafo(&model, false);
  search.SetLimitTrafo(BVNew<BVInkLimitTrafo>(inkTotal).Get(), false);
  search.SetRefWeight(kPullToStart);
  search.SetStartStep(10);
  BVVector darkest = gray;
  for (double lightness = getLab(gray)[0] - kStep; lightness > 0; lightness -= kStep) {
    const BVVector aim(3, kColorLab, lightness, 0, 0);
    search.SetStartVector(darkest);
    search.SetRefVector(darkest);
    const BVVector next = search.Apply(aim);
    if (Distance(getLab(next), aim) > kMostOff) break;
    darkest = next;
  }
  return darkest;
}

// Black as deep as two or three inks can print it, without those that only tint the black ink.
// Empty where all of them make it deeper.
BVVector LeaveOutTints(BVTrafo& model, const BVVector& darkest) {
  constexpr double kVisible = 2, kDepthOfCast = 0.2;  // in L*
  const i32 blackInk = FindPressInks(&model).black;
  if (blackInk < 0) return BVVector();
  const auto getLab = [&model](const BVVector& color) {
    return ConvertColor(kColorLab, model.Apply(color));
  };
  BVVector black = darkest;
  for (i32 ink = 0; ink < darkest.GetDim(); ++ink) {
    if (ink == blackInk) continue;
    BVVector without = black;
    without[ink] = 0;
    const BVVector with = getLab(black), lab = getLab(without);
    const double cast = std::hypot(with[1], with[2]) - std::hypot(lab[1], lab[2]);
    if (cast > 0 && lab[0] - with[0] < std::max(kVisible, kDepthOfCast * cast)) black = without;
  }
  return black == darkest ? BVVector() : black;
}

// For the tables of each intent.
constexpr i32 kUsualMethods[] = {kDeltaPerceptual, kDeltaColorimetric, kDeltaSaturation};

double GetCube(i32 size) {
  return static_cast<double>(size) * size * size;
}

}  // namespace

BVICCProfilePrtr::BVICCProfilePrtr() {
  std::copy_n(kUsualMethods, std::size(kUsualMethods), methods_);
  GetHeader().deviceClass = FourCC("prtr");
}

BVICCProfilePrtr::~BVICCProfilePrtr() = default;

void BVICCProfilePrtr::SetOOGMethods(i32 b2a0, i32 b2a1, i32 b2a2) {
  const i32 methods[] = {b2a0, b2a1, b2a2};
  for (i32 i = 0; i < 3; ++i) {
    if (methods[i] != -1) methods_[i] = methods[i];
  }
}

void BVICCProfilePrtr::SetInkLimits(const BVVector& darkestColor, double inkTotal, bool isFinal) {
  darkestColor_ = darkestColor;
  inkTotal_ = inkTotal;
  isDarkestFinal_ = isFinal;
}

void BVICCProfilePrtr::SetSeparation(BVColorSeparationBase* separation, bool takeOver) {
  separation_.Set(separation, takeOver);
}

void BVICCProfilePrtr::SetMCSeparation(BVMultiColorGeneration* inks, bool takeOver) {
  inks_.Set(inks, takeOver);
  if (inks_ && !inks_->IsGenerating()) inks_ = nullptr;
}

BVVector BVICCProfilePrtr::CalcDarkestColor(BVTrafo& model, double& inkTotal) {
  constexpr double kNoLimit = 400;
  const u32 type = GetHeader().colorSpace;
  BVVector color = BVColors::GetCMYBlack();
  inkTotal = kNoLimit;
  if (separation_ &&
      (BVColors::GetChannelCount(type) >= 4 || separation_->GetDstType(kColorCMY) == type)) {
    color = separation_->Apply(color);
    separation_->GetInkLimits(&inkTotal);
    if (inkTotal <= 0) inkTotal = kNoLimit;
  } else if (darkestColor_.GetDim() > 0) {
    color = darkestColor_;
    inkTotal = inkTotal_;
  }
  if (inks_) {
    const ProcessInksOnly only(*inks_);
    color = inks_->Apply(color);
    if (color.GetSum() > inkTotal) LimitInkTotal(color, inkTotal, false);
  }
  color = ConvertColor(type, color);
  return separation_ || inks_ || isDarkestFinal_ ? color
                                                 : DarkenByFurtherInks(model, color, inkTotal);
}

BVVector BVICCProfilePrtr::CalcBlackPoint(BVTrafo* model) {
  if (!model) return GetBlackPointTag(false);
  double inkTotal = 0;
  return model->Apply(GetBlack(CalcDarkestColor(*NewPCSChain(model, kIntentRelative), inkTotal)));
}

BVPtr<BVTrafo> BVICCProfilePrtr::NewModel(const BVMatrix& deviceColors, const BVMatrix& measured,
                                          BVProgress* progress) {
  constexpr double kTolerance = 0.1;
  BVMatrix device = deviceColors, colors = ConvertColors(kColorLab, measured);
  CheckPointsByInterpolation(device, colors, kTolerance);
  RemoveDuplicateColumns(device, colors, kTolerance);
  return NewPrinterFit(device, colors, progress);
}

void BVICCProfilePrtr::CalcPrtrTablesFromData(const BVMatrix& device, const BVMatrix& measured,
                                              const GridSizes& sizes, const BVMatrix& samples,
                                              BVProgress* progress) {
  BVSubProgress part(progress, 0, 0.1);
  const BVPtr<BVTrafo> model = NewModel(device, measured, &part);
  part.StepTo(1);
  CalcPrtrTables(model.Get(), sizes, samples, &part);
}

void BVICCProfilePrtr::CalcPrtrTables(BVTrafo* model, const GridSizes& sizes,
                                      const BVMatrix& samples, BVProgress* progress) {
  if (!model) {
    BVRaise(BVError::TrafoCreationErr, kSource, __LINE__, "A profile needs a model of its device");
  }
  constexpr i32 kFewestPoints = 4, kFinestGrid = -5;
  const u32 type = model->GetSrcType();
  if (inks_ && inks_->GetDstType(0) != type) inks_->Calc(model);
  GetHeader().colorSpace = type;
  SetXYZTag(FourCC("wtpt"), model->Apply(BVColors::GetWhite(type)));
  const i32 inks = model->GetSrcDim();
  const bool hasFewInks = BVColors::IsInkType(type) && (inks == 2 || inks == 3);
  untintedBlack_ = BVVector();
  if (hasFewInks && !separation_ && !isDarkestFinal_) {
    double inkTotal = 0;
    const BVPtr<BVTrafo> onPaper = NewPCSChain(model, kIntentRelative);
    untintedBlack_ = LeaveOutTints(*onPaper, CalcDarkestColor(*onPaper, inkTotal));
  }
  SetXYZTag(FourCC("bkpt"), CalcBlackPoint(model));

  // The colorimetric tables come first: the others ask them for the gamut.
  const double b0 = GetCube(sizes.b2a0), b1 = GetCube(sizes.b2a1), b2 = GetCube(sizes.b2a2);
  const double weight = 0.7 / (b0 + b1 + b2 + 1);
  const struct {
    i32 intent;
    u32 forward, inverse;
    i32 forwardSize, inverseSize;
    double forwardEnd, inverseEnd;
  } kIntents[] = {
      {kIntentRelative, FourCC("A2B1"), FourCC("B2A1"), sizes.a2b1, sizes.b2a1, 0.15,
       0.15 + weight * b1},
      {kIntentPerceptual, FourCC("A2B0"), FourCC("B2A0"), sizes.a2b0, sizes.b2a0, 0.2 + weight * b1,
       0.2 + weight * (b1 + b0)},
      {kIntentSaturation, FourCC("A2B2"), FourCC("B2A2"), sizes.a2b2, sizes.b2a2,
       0.25 + weight * (b1 + b0), 0.95},
  };
  // Tables of many inks have few points for each. Those that lead back are made of finer ones, but
  // below four points colours would no longer come back. Two or three, for very many inks, say too
  // little of what is printed: the model itself does.
  constexpr i32 kVeryManyInks = 9;
  const bool hasVeryManyInks = inks >= kVeryManyInks && GetPCS() == kColorLab;
  const i32 finest = CalcGridPoints(inks, kFinestGrid);
  BVPtr<BVTrafo> fine;
  const auto newForward = [&](u32 signature, i32 gridSize, i32 intent) -> BVPtr<BVTrafo> {
    if (hasVeryManyInks) return NewPCSChain(model, intent);
    if (inks < kManyInks || GetPCS() != kColorLab || gridSize < kFewestPoints ||
        gridSize >= finest) {
      return NewLutTrafo(signature);
    }
    if (!fine) fine = NewFitTable(*model, finest);
    return NewPCSChain(fine.Get(), intent);
  };
  const bool sharesSearch =
      hasVeryManyInks && std::equal(methods_, std::end(methods_), kUsualMethods);
  found_ = sharesSearch ? std::make_unique<FoundInks>() : nullptr;
  BVSubProgress part(progress, 0, 0);
  for (const auto& step : kIntents) {
    // With the same inks found there is nothing left in which tables for saturation could differ.
    const bool isSame = found_ && !found_->colors.colors.IsEmpty() && HasOneMapping() &&
                        sizes.a2b0 == sizes.a2b2 && sizes.b2a0 == sizes.b2a2;
    if (step.intent == kIntentSaturation && isSame) {
      CopyTag(FourCC("A2B0"), step.forward);
      CopyTag(FourCC("B2A0"), step.inverse);
      continue;
    }
    part.StepTo(step.forwardEnd);
    SetA2BTag(NewPCSChain(model, step.intent).Get(), step.forward, step.forwardSize, samples,
              &part);
    part.StepTo(step.inverseEnd);
    if (step.forwardSize < 2 || step.inverseSize < 2) continue;
    SetB2ATag(newForward(step.forward, step.forwardSize, step.intent).Get(), step.inverse,
              methods_[step.intent], step.inverseSize, &part);
  }
  found_ = nullptr;
  part.StepTo(1);
  CalcGamutTag(sizes.gamut, &part);
  // Beside tables of version 4 Little CMS takes the curve for the device's black, and crushes
  // shadows.
  const bool hasTables = FindTag(FourCC("A2B0")) && FindTag(FourCC("B2A0"));
  if (!GetHeader().IsVersion4() || !hasTables) SetBlackTRCFromTrafo(*this, nullptr);
}

void BVICCProfilePrtr::CalcGamutTag(i32 gridSize, BVProgress* progress) {
  if (gridSize < 2) return;
  const BVPtr<BVCalcIntegrityTrafo> differences = BVNew<BVCalcIntegrityTrafo>();
  differences->SetTrafos(GetInverseTrafo(kIntentRelative).Get(),
                         GetForwardTrafo(kIntentRelative).Get(), false);
  SetGamutTag(differences.Get(), gridSize, progress);
}

void BVICCProfilePrtr::SetGamutTag(BVTrafo* differences, i32 gridSize, BVProgress* progress) {
  if (!differences || gridSize < 2) return;
  // A difference of 5 belongs to the table, one of 10 is a colour that cannot be printed.
  const BVPtr<BVVectorLinearization> curve = BVNew<BVVectorLinearization>(1);
  curve->GetCurve(0).SetComposed(BVVector::Of(0, 0.05, 0.1, 1), BVVector::Of(0, 0, 1, 1), 256);
  const u32 pcs = differences->GetSrcType();
  LutStages stages;
  if (pcs == kColorXYZ) {
    stages.input.Append(BVNew<BVNormXYZToLinXYZTrafo>());
    stages.grid.Append(BVNew<BVLinXYZToNormXYZTrafo>());
    stages.grid.Append(BVNew<BVNormXYZToXYZTrafo>());
  }
  stages.grid.Append(differences, false);
  stages.output.Append(curve);
  const BVPtr<BVICCLutTag> tag =
      AddLutTag(*this, FourCC("gamt"), pcs, BVColors::GetNormColorType(1),
                {gridSize, pcs == kColorXYZ ? 256 : 2, 256}, stages, progress);
  if (pcs == kColorXYZ) tag->SetMatrix(BVXYZToNormXYZTrafo().GetMatrix());
}
