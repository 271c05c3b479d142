// The tables from the connection space to a printer. Device colours and their colours are collected
// in pairs: those of a grid over the inks that are used, and those that a search finds for colours
// spread over the connection space. A table is fitted to all of them, and the profile's own one is
// sampled from it.

#include <algorithm>
#include <cmath>

#include "base/core/Progress.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ColorDifference.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/RealColorTrafo.h"
#include "color/separation/ColorSeparation.h"
#include "color/space/ClipTrafo.h"
#include "color/space/Colors.h"
#include "color/space/InkLimitTrafo.h"
#include "color/space/RGBXYZCurveTrafo.h"
#include "device/gamut/GamutMapping.h"
#include "device/inverse/InvColorTrafoBuilder.h"
#include "device/inverse/RampConversion.h"
#include "device/model/DeviceCompression.h"
#include "device/profile/FilterICCProfile.h"
#include "device/profile/ICCProfilePrtr.h"
#include "device/profile/LutStages.h"
#include "icc/trafo/LutWriter.h"
#include "icc/trafo/PCSTrafos.h"
#include "math/formula/EvaluateTrafo.h"
#include "math/linear/PointSet.h"

namespace {

constexpr char kSource[] = "BVICCProfilePrtr";
constexpr double kNeutral = 2;  // how much a and b gray colours have at most

// Colours as Lab, and the device colours that print them.
struct ColorPairs {
  BVMatrix colors, device;

  void Add(const BVMatrix& moreColors, const BVMatrix& moreDevice) {
    colors = colors.IsEmpty() ? moreColors : ConcatColumns(colors, moreColors);
    device = device.IsEmpty() ? moreDevice : ConcatColumns(device, moreDevice);
  }
  void RemoveNeutral() {
    KeepPatchesByColorFlags({colors, device}, 0, BVColorFlags::Neutral, kNeutral);
  }
};

// A table that keeps the ink limit while it is fitted. What passes the range of the inks stays: it
// gives straight lines up to the border.
class BVColorLutExTrafo : public BVColorLutTrafo {
 public:
  BVColorLutExTrafo(u32 srcType, double inkTotal, const BVVector& darkestColor)
      : BVColorLutTrafo(srcType) {
    if (!BVColors::IsInkType(darkestColor.GetType())) return;
    limit_ = BVNew<BVInkLimitTrafo>(inkTotal, darkestColor);
  }

  void SetGridValue(i32 point, const BVVector& value) override {
    if (!limit_ || value.GetDim() <= 3) return BVColorLutTrafo::SetGridValue(point, value);
    BVVector limited = limit_->Apply(value);
    for (i32 i = 0; i < value.GetDim(); ++i) {
      if ((value[i] < 0 && limited[i] <= 0.1) || (value[i] > 100 && limited[i] >= 99.9)) {
        limited[i] = value[i];
      }
    }
    BVColorLutTrafo::SetGridValue(point, limited);
  }

 protected:
  BVPtr<BVTrafoLutTrafo> Copy() const override { return BVNew<BVColorLutExTrafo>(*this); }
  void Restore(const BVTrafoLutTrafo& copy) override {
    *this = static_cast<const BVColorLutExTrafo&>(copy);
  }

 private:
  BVPtr<BVInkLimitTrafo> limit_;
};

// What a table is made for.
struct InverseTask {
  BVTrafo& forward;  // from the device to the PCS
  BVPtr<BVTrafo> toMedium, toPCS;
  BVPtr<BVTrafoList> model = nullptr;  // from the device to Lab, as on the medium
  BVPtr<BVTrafo> reachable = nullptr;  // brings colours near to those that can be printed
  BVColorSeparationBase* separation;
  BVMultiColorGeneration* inks;
  i32 deltaMethod, gridSize;
  bool isColorimetric;

  BVPtr<BVTrafo> NewInverse(BVMultiColorGeneration* generation) const {
    return BVInvColorTrafoBuilder(deltaMethod, separation, generation, false)
        .Build(model.GetOrNull());
  }
};

// A grid over the inks as they will be used.
BVMatrix MakeDeviceColors(const InverseTask& task) {
  BVTrafo& forward = task.forward;
  const u32 type = forward.GetSrcType();
  const i32 channels = forward.GetSrcDim();
  constexpr i32 kGraySteps = 101;
  const i32 steps = channels == 1 ? kGraySteps : std::clamp(task.gridSize / 3, 3, 17);
  const bool separates =
      task.separation && (channels == 4 || task.separation->GetDstType(kColorCMY) == type);
  if (separates || (channels >= 4 && task.inks)) {
    BVMatrix colors = MakeGridPatches(kColorCMY, steps);
    if (task.separation) colors = task.separation->ApplyMatrix(colors);
    if (task.inks && colors.GetRows() < channels) colors = task.inks->ApplyMatrix(colors);
    return ConvertColors(type, colors);
  }
  if (channels < 4) return MakeGridPatches(type, steps);
  // The inverse decides which inks print a colour, also one that such a mixture shows.
  BVMultiColorGeneration plain(BVMultiColorGeneration::kPowerCurves);
  plain.SetMultiColorStart(0);
  plain.SetPreservePrimaries(0);
  plain.Calc(&forward);
  const BVMatrix colors = forward.ApplyMatrix(plain.ApplyMatrix(MakeGridPatches(kColorCMY, 9)));
  return BVInvColorTrafoBuilder(kDeltaE76, nullptr, nullptr, false)
      .Build(&forward)
      ->ApplyMatrix(colors);
}

ColorPairs SampleDeviceSpace(const InverseTask& task, BVProgress* progress) {
  BVSubProgress part(progress, 0, 0.5);
  const BVMatrix device = MakeDeviceColors(task);
  part.StepTo(1);
  return {ConvertColors(kColorLab, task.forward.ApplyMatrix(device, &part)), device};
}

// The surface of a large RGB space, and of a grid what is not far beyond the printable colours.
BVMatrix MakePCSColors(const InverseTask& task) {
  const i32 steps = std::min(task.gridSize, 17);
  BVStandardRGBTrafo rgb(kColorRGB, kColorLab, BVStandardRGBTrafo::kAdobeRGB);
  const BVMatrix surface =
      rgb.ApplyMatrix(MakeSurfacePatches(kColorRGB, std::clamp(task.gridSize / 4, 3, 9)));
  const BVMatrix grid = MakeGridPatches(kColorLab, steps);
  BVTrafoList reach{task.toMedium, task.reachable, task.toPCS};
  const BVVector distances =
      BVColorDifference(kDeltaE76).CalcDeltas(grid, reach.ApplyMatrix(grid, nullptr));
  const double limit = BVColors::GetValueRange(kColorLab) / (steps - 1);
  BVArray<i32> near;
  for (i32 i = 0; i < grid.GetCols(); ++i) {
    if (distances[i] <= limit) near.Add(i);
  }
  return ConcatColumns(ConvertColors(kColorLab, surface), SelectPatches(grid, near));
}

ColorPairs SamplePCSSpace(const InverseTask& task, BVProgress* progress) {
  BVPtr<BVTrafo> inverse = task.NewInverse(task.inks);
  ColorPairs pairs;
  pairs.colors = MakePCSColors(task);
  pairs.device = BVMatrix(1, pairs.colors.GetCols());
  pairs.RemoveNeutral();
  BVTrafoList search{task.toMedium, BVNew<BVRealColorTrafo>(), task.reachable, inverse};
  pairs.device = search.ApplyMatrix(pairs.colors, progress);

  // Grays are printed with as few inks as can be, and run smoothly.
  const bool hasExtraInks = task.model->GetSrcDim() >= 5 && task.separation;
  if (hasExtraInks &&
      !(task.inks && task.inks->GetFlagByte() == BVMultiColorGeneration::kLinkTrafo)) {
    const BVPtr<BVMultiColorGeneration> plain =
        BVNew<BVMultiColorGeneration>(u32{BVMultiColorGeneration::kProcessInksOnly});
    if (task.inks) {
      if (task.inks->GetFlags() & BVMultiColorGeneration::kSplitInks) {
        plain->SetFlags(BVMultiColorGeneration::kProcessInksOnly |
                        BVMultiColorGeneration::kSplitInks);
      }
      plain->SetBlackPoint(task.inks->GetBlackPoint());
      plain->SetChannelsActive(task.inks->GetChannelsActive());
    }
    inverse = task.NewInverse(plain.Get());
  }
  constexpr double kTolerance = 0.1;
  const i32 count = 2 * task.gridSize - 1;
  const auto toLab = [](BVTrafo& trafo, const BVMatrix& colors) {
    return ConvertColors(kColorLab, trafo.ApplyMatrix(colors));
  };
  const BVMatrix grays =
      MakeRampPatches(BVColors::GetLabWhite(), BVColors::GetLabBlack(), count, 0);
  pairs.Add(grays, ApplyRamp(inverse.Get(), toLab(*task.toMedium, grays), kTolerance));
  if (task.isColorimetric) {
    BVVector paper =
        ConvertColor(kColorLab, task.model->Apply(BVColors::GetWhite(task.model->GetSrcType())));
    paper[1] = paper[2] = 0;
    const BVMatrix printed = MakeRampPatches(paper, BVColors::GetLabBlack(), count, 0);
    pairs.Add(toLab(*task.toPCS, printed), ApplyRamp(inverse.Get(), printed, kTolerance));
  }
  return pairs;
}

BVPtr<BVColorLutTrafo> FitTable(const ColorPairs& all, const ColorPairs& printed, i32 gridSize,
                                bool isColorimetric, double inkTotal, const BVVector& darkestColor,
                                BVSubProgress& progress) {
  const BVPtr<BVColorLutExTrafo> table =
      BVNew<BVColorLutExTrafo>(all.colors.GetType(), inkTotal, darkestColor);
  table->InitFromPoints(all.colors, all.device, 0);
  if (!isColorimetric) {
    constexpr u32 kFit = BVColorLutTrafo::kUsualFit;
    progress.StepTo(0.95);
    table->GrowToPoints(all.colors, all.device, gridSize, kFit, &progress);
    table->SetClassMasks(BVColorFlags::Neutral, 0, 0);
    table->FitToPoints(all.colors, all.device, 3, 1, kFit);
    return table;
  }
  constexpr u32 kFit = u32{BVColorLutTrafo::kKeepWideRange} | BVColorLutTrafo::kClipFactors;
  progress.StepTo(0.9);
  table->GrowToPoints(all.colors, all.device, gridSize, kFit, &progress);
  progress.StepTo(0.92);
  using F = BVColorFlags;
  table->SetClassMasks(0, F::SomeAtLimits, F::Neutral);
  table->FitToPoints(printed.colors, printed.device, 3, 1.1, kFit, &progress);
  progress.StepTo(0.95);
  table->SetClassMasks(0, F::AllAtLimits | F::OneCMYInk, F::Neutral);
  table->FitToPoints(printed.colors, printed.device, 3, 1.1, kFit, &progress);
  return table;
}

// Between two points of a grid nothing is exact. Curves in front of it bring white, and the black
// of the device, to a point, and this one back.
class GridPlaces {
 public:
  GridPlaces(u32 pcs, i32 gridSize, double blackL)
      : last_(gridSize - 1),
        curves_(BVNew<BVColorLinearization>(pcs)),
        inverse_(BVNew<BVColorLinearization>(pcs)) {
    if (pcs == kColorXYZ) {
      constexpr double kWhite = 0.75;
      const double place = std::round(kWhite * last_) / last_;
      for (i32 i = 0; i < 3 && place != kWhite; ++i) SetCurve(i, {kWhite, place}, {1, 1});
      return;
    }
    constexpr double kLeastBlack = 1;  // near enough to the first point
    blackPoint_ = blackL < kLeastBlack
                      ? 0
                      : std::max(1, static_cast<i32>(std::lround(blackL * 0.01 * last_)));
    if (blackPoint_ >= gridSize - 2) blackPoint_ = 0;
    const double next = (blackPoint_ + 1) / last_;
    if (blackPoint_ > 0) SetCurve(0, {blackL * 0.01, blackPoint_ / last_}, {next, next});
    const double middle = gridSize / 2 / last_;
    for (i32 i = 1; i < 3 && middle != 0.5; ++i) SetCurve(i, {0.5, middle}, {1, 1});
  }
  const BVPtr<BVColorLinearization>& GetCurves() const { return curves_; }
  const BVPtr<BVColorLinearization>& GetInverse() const { return inverse_; }
  i32 GetBlackPoint() const { return blackPoint_; }  // along L; 0 where it is not moved

 private:
  struct Point {
    double value, place;
  };

  // Straight around the point, so that the samples of a profile's curve lead there exactly.
  void SetCurve(i32 channel, Point point, Point end) {
    const double reach = std::min(0.005, 0.25 / last_);
    const double x[] = {0, point.value - reach, point.value + reach, end.value, 1};
    const double y[] = {0, point.place - reach, point.place + reach, end.place, 1};
    const i32 count = end.value < 1 ? 5 : 4;
    const BVVector values(count, 0, x), places(count, 0, y);
    constexpr i32 kSamples = 4096;
    curves_->GetCurve(channel).SetComposed(values, places, kSamples);
    inverse_->GetCurve(channel).SetComposed(places, values, kSamples);
  }

  double last_;
  BVPtr<BVColorLinearization> curves_, inverse_;
  i32 blackPoint_ = 0;
};

// The curves in front of the grid scale colours so that its points lie where they are needed. The
// grid begins with the way back.
void AppendScaling(LutStages& stages, u32 pcs, bool hasLiftedBlack, const GridPlaces& places) {
  BVTrafoList &input = stages.input, &grid = stages.grid;
  grid.Append(BVNew<BVDefaultColorTrafo>(pcs, 0));
  if (!places.GetCurves()->IsIdentity()) grid.Append(places.GetInverse());
  if (pcs == kColorXYZ) {
    if (hasLiftedBlack) input.Append(BVNew<BVICC4ToBlackXYZScalingTrafo>());
    input.Append(BVNew<BVNormXYZToLinXYZTrafo>());
    grid.Append(BVNew<BVLinXYZToNormXYZTrafo>());
    if (hasLiftedBlack) grid.Append(BVNew<BVBlackToICC4XYZScalingTrafo>());
    grid.Append(BVNew<BVNormXYZToXYZTrafo>());
  } else if (hasLiftedBlack) {
    input.Append(BVNew<BVICC4ToBlackLabScalingTrafo>());
    grid.Append(BVNew<BVBlackToICC4LabScalingTrafo>());
  }
  if (!places.GetCurves()->IsIdentity()) input.Append(places.GetCurves());
  if (hasLiftedBlack) grid.Append(BVNew<BVICC4ToZeroPerceptualBlackPointTrafo>());
}

// Room in the grid for values that pass the range of the inks: the output curves cut them off,
// behind the interpolation. White and black become what the grid has for them.
void AppendRoom(LutStages& stages, u32 type, BVVector& white, BVVector& black) {
  constexpr double kRoom = 8.0 / 255;
  const auto compress = BVNew<BVColorCompressionTrafo>(type, type);
  compress->SetCompression(kRoom, BVColorCompressionTrafo::kToMiddle);
  const auto expand = BVNew<BVColorCompressionTrafo>(type, type);
  expand->SetCompression(kRoom / (2 * kRoom - 1), BVColorCompressionTrafo::kToMiddle);
  stages.grid.Append(compress);
  stages.output.Append(expand);
  white = compress->Apply(white);
  if (black.GetDim() > 0) black = compress->Apply(black);
}

void PinGridPoint(BVICCLutTag& tag, i32 a, i32 b, i32 c, const BVVector& color) {
  const i32 size = tag.GetShape().gridSize;
  WriteLutNode(tag, (a * size + b) * size + c, NormalizeColor(color));
}

void PinInputEntry(BVICCLutTag& tag, i32 entry, double value) {
  BVVector values = ReadLutInputEntry(tag, entry);
  values[0] = value;
  WriteLutInputEntry(tag, entry, values);
}

// Grid points that hold the colours of PCS white and black get exact values, those for darker
// colours as well; an empty black stays as it is.
void PinWhiteAndBlack(BVICCLutTag& tag, u32 pcs, bool hasLiftedBlack, const BVVector& white,
                      const BVVector& black, i32 blackPoint) {
  const i32 gridSize = tag.GetShape().gridSize, last = gridSize - 1, middle = gridSize / 2;
  const bool pinsBlack = black.GetType() == white.GetType();
  if (pcs == kColorLab) {
    // White lies between two entries, and the black of perceptual tables as well.
    if (hasLiftedBlack) PinInputEntry(tag, 8, 0);
    PinInputEntry(tag, 254, 1);
    PinGridPoint(tag, last, middle, middle, white);
    for (i32 i = 0; i <= blackPoint && pinsBlack; ++i) PinGridPoint(tag, i, middle, middle, black);
  } else if (pcs == kColorXYZ) {
    // The curves count on the white of (100, 100, 100).
    tag.SetMatrix(BVXYZToNormXYZTrafo().GetMatrix());
    if (hasLiftedBlack) WriteLutInputEntry(tag, 1, BVVector(3));
    const i32 lightest = static_cast<i32>(std::lround(0.75 * last));
    PinGridPoint(tag, lightest, lightest, lightest, white);
    if (pinsBlack) PinGridPoint(tag, 0, 0, 0, black);
  }
}

// From L along a curve to gray: the grid only leads on.
class GrayOfPlace : public BVTrafo {
 public:
  explicit GrayOfPlace(double black) : black_(black) {}  // the place where gray has all its ink
  i32 GetSrcDim() const override { return 3; }
  i32 GetDstDim(i32) const override { return 1; }
  u32 GetSrcType() const override { return kColorLab; }
  u32 GetDstType(u32) const override { return kColorGray; }
  BVVector Apply(const BVVector& in) override {
    const double light = (in[0] * 0.01 - black_) / (1 - black_);
    return BVVector(1, kColorGray, 100 * std::clamp(1 - light, 0.0, 1.0));
  }

 private:
  double black_;
};

// The tones of a device with one ink need no search and no fit: they are a curve.
void AddGrayTable(BVICCProfile& profile, u32 signature, BVTrafo& forward, i32 gridSize,
                  bool hasLiftedBlack, BVProgress* progress) {
  constexpr i32 kSteps = 256;
  BVMatrix grays(1, kSteps, kColorGray);
  for (i32 i = 0; i < kSteps; ++i) grays.At(0, i) = 100 - 100.0 * i / (kSteps - 1);
  BVMatrix colors = ConvertColors(kColorLab, forward.ApplyMatrix(grays));
  if (hasLiftedBlack) {
    for (i32 i = 0; i < kSteps; ++i) colors.At(1, i) = colors.At(2, i) = 0;
    colors = ConvertColors(kColorLab, BVZeroToICC4PerceptualBlackPointTrafo().ApplyMatrix(colors));
  }
  // Colours below the device's black have the first cell of the grid.
  constexpr double kLeastBlack = 0.01;
  const double darkest = colors.At(0, 0) * 0.01;
  const double black = darkest > kLeastBlack && gridSize > 2 ? 1.0 / (gridSize - 1) : 0;
  BVVector lightness(1), places(1);
  const auto add = [&](double l, double place) {
    if (l <= lightness[lightness.GetDim() - 1]) return;
    lightness.InsertAt(lightness.GetDim(), l);
    places.InsertAt(places.GetDim(), place);
  };
  for (i32 i = 0; i < kSteps - 1; ++i) {
    const double l = colors.At(0, i) * 0.01;
    if (l < 1) add(l, black + (1 - black) * i / (kSteps - 1));
  }
  add(1, 1);
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(kColorLab);
  constexpr i32 kSamples = 4096, kEntries = 1029;  // white, 0xFF00, is one of these entries
  curves->GetCurve(0).SetComposed(lightness, places, kSamples);
  LutStages stages;
  stages.input.Append(curves);
  stages.grid.Append(BVNew<GrayOfPlace>(black));
  AddLutTag(profile, signature, kColorLab, kColorGray, {gridSize, kEntries, 2}, stages, progress);
}

}  // namespace

void BVICCProfilePrtr::SetB2ATag(BVTrafo* forward, u32 signature, i32 deltaMethod, i32 gridSize,
                                 BVProgress* progress) {
  if (!forward || gridSize < 2) return;
  const u32 type = GetHeader().colorSpace, pcs = GetPCS();
  if (inks_ && inks_->GetDstType(0) != forward->GetSrcType()) {
    BVRaise(BVError::InvalidTrafo, kSource, __LINE__, "The inks are those of another device");
  }
  const i32 intent = IntentOfLutTag(signature);
  const bool isColorimetric = intent == kIntentRelative;
  // Perceptual tables of version 4 begin with a black that is not 0.
  const bool hasLiftedBlack = !isColorimetric && GetHeader().IsVersion4();

  if (type == kColorGray && pcs == kColorLab) {
    return AddGrayTable(*this, signature, *forward, gridSize, hasLiftedBlack, progress);
  }

  InverseTask task{.forward = *forward,
                   .toMedium = NewIntentMapping(intent, false),
                   .toPCS = NewIntentMapping(intent, true),
                   .separation = separation_.GetOrNull(),
                   .inks = inks_.GetOrNull(),
                   .deltaMethod = deltaMethod,
                   .gridSize = gridSize,
                   .isColorimetric = isColorimetric};
  task.model = BVNew<BVTrafoList>(std::initializer_list<BVPtr<BVTrafo>>{
      BVPtr<BVTrafo>(forward, false), task.toMedium, BVNew<BVDefaultColorTrafo>(0, kColorLab)});
  task.reachable =
      BVNew<BVOOGMappingTrafo>(task.model.Get(), task.separation, task.inks, deltaMethod);

  double inkTotal = 0;
  BVVector darkest = CalcDarkestColor(inkTotal);
  BVPtr<BVClipBlackTrafo> clipBlack;
  if (darkest.GetDim() > 0) {
    clipBlack = BVNew<BVClipBlackTrafo>(forward->Apply(darkest), darkest);
  }

  BVSubProgress part(progress, 0, 0.25);
  ColorPairs printed = SampleDeviceSpace(task, &part), all;
  if (type != kColorGray) {
    printed.RemoveNeutral();
    part.StepTo(0.75);
    all = SamplePCSSpace(task, &part);
  }
  all.Add(printed.colors, printed.device);
  // A grid over XYZ has its points between those of the fitted one, which makes up for that.
  const i32 fittedSize =
      pcs == kColorXYZ ? std::max(gridSize, std::min(3 * gridSize / 2, 33)) : gridSize;
  const BVPtr<BVColorLutTrafo> table =
      FitTable(all, printed, fittedSize, isColorimetric, inkTotal, darkest, part);

  const bool hasBlack = isColorimetric && darkest.GetDim() > 0;
  const GridPlaces places(pcs, gridSize,
                          hasBlack ? ConvertColor(kColorLab, forward->Apply(darkest))[0] : 0);
  LutStages stages;
  AppendScaling(stages, pcs, hasLiftedBlack, places);
  BVTrafoList& chain = stages.grid;
  if (type == kColorGray) {
    chain.Append(BVNew<BVDefaultColorTrafo>(0, kColorLab));
    chain.Append(BVNew<BVEvaluateTrafo>("x1=0;x2=0;"));
    chain.Append(BVNew<BVDefaultColorTrafo>(0, pcs));
  }
  if (clipBlack) chain.Append(BVNew<BVSetRefVectorTrafo>(clipBlack.Get(), false));
  chain.Append(task.toMedium);
  if (type != kColorGray) chain.Append(BVNew<BVRealColorTrafo>());
  chain.Append(task.reachable);
  chain.Append(task.toPCS);
  chain.Append(BVNew<BVDefaultColorTrafo>(0, table->GetSrcType()));
  chain.Append(table);
  chain.Append(clipBlack);
  BVVector white = BVColors::GetWhite(type), black = darkest;
  if (isColorimetric) AppendRoom(stages, type, white, black);
  chain.Append(BVNew<BVDefaultColorTrafo>(0, type));

  const i32 entries = pcs == kColorXYZ && hasLiftedBlack ? 576 : 256;
  part.StepTo(1);
  const BVPtr<BVICCLutTag> tag =
      AddLutTag(*this, signature, pcs, type, {gridSize, entries, 256}, stages, &part);
  if (isColorimetric && places.GetBlackPoint() == 0) black = BVVector();
  PinWhiteAndBlack(*tag, pcs, hasLiftedBlack, white, black, places.GetBlackPoint());
}
