/*
 * Turns a model of an input device, or measured patches, into tables from the device to the
 * connection space. CalcInputTablesFromData prepares the patches, makes a model of them and hands
 * it to CalcInputTables, which sets the header and the white and black tags before it writes the
 * tables. NewPCSChain joins the model to the mapping of an intent, and SetA2BTag turns that chain
 * into curves and a grid. The mapping reads the white, the black and sometimes the relative
 * transform from this same profile, so these have to be there first.
 */
#include "device/profile/ICCProfileInput.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/core/Progress.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/XYZTrafoBase.h"
#include "color/space/ColorCorrection.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/space/MergeColorTrafo.h"
#include "color/space/NormTrafo.h"
#include "color/table/LinkTrafos.h"
#include "device/gamut/Gamut.h"
#include "device/model/ChartFit.h"
#include "device/model/ColorInterpolation.h"
#include "device/model/ColorLutTrafo.h"
#include "device/profile/FilterICCProfile.h"
#include "device/profile/LutStages.h"
#include "icc/trafo/ConcatProfiles.h"
#include "math/fit/CheckPoints.h"
#include "math/fit/WideGridFit.h"
#include "math/linear/PointSet.h"

namespace {

constexpr char kSource[] = "BVICCProfilePrtr";

// Puts a table in the place of the grid's transforms. It has few points for each of many inks, with
// values chosen for the colours between them. Solid inks and pairs of them stay exact.
void FitFewPoints(LutStages& stages, u32 type, i32 gridSize) {
  constexpr i32 kMostPoints = 70000, kPatches = 20000;
  const i32 inks = BVColors::GetChannelCount(type);
  // 4 points for each of 8 inks make 65,536 and stay within the limit; 5 for each of 7 make
  // 78,125, and the grid is left as it is.
  if (inks < kManyInks || std::pow(gridSize, inks) > kMostPoints) return;
  // Holds the grid's own transforms, which both fill the table and give the colours it is fitted
  // to.
  const BVPtr<BVTrafoList> sampled = BVNew<BVTrafoList>();
  sampled->AppendList(&stages.grid, false);
  const BVPtr<BVColorLutTrafo> table = BVNew<BVColorLutTrafo>(type);
  table->SetTrafo(sampled, BVArray<i32>(inks, gridSize), BVTrafoLutTrafo::kPrecomputed);
  const i32 count = static_cast<i32>(table->GetTable().GetGridPointCount());
  BVMatrix values(table->GetDstDim(inks), count);
  BVArray<i32> fixed;
  for (i32 i = 0; i < count; ++i) {
    values.SetColumn(i, table->GetGridValue(i));
    const BVVector place = table->GetTable().GetPointCoordinates(i);
    const bool isSolid = std::all_of(place.GetData(), place.GetData() + inks,
                                     [](double value) { return value == 0 || value == 1; });
    // The sum counts the full inks. Paper, solids and pairs are held, which makes 1 + 8 + 28 = 37
    // points for 8 inks.
    if (isSolid && place.GetSum() <= 2) fixed.Add(i);
  }
  // The patches pass the input curves first, because the grid sees colours only after them.
  const BVMatrix patches =
      stages.input.ApplyMatrix(MakeRandomPatches(type, kPatches, kFourInksAtMost, 1), nullptr);
  values = FitWideGridValues(gridSize, values, BVColor2NormTrafo(type).ApplyMatrix(patches),
                             sampled->ApplyMatrix(patches, nullptr), fixed);
  for (i32 i = 0; i < count; ++i) table->SetGridValue(i, values.GetColumn(i));
  stages.grid.RemoveAll();
  stages.grid.Append(table);
}

}  // namespace

BVICCProfileInput::BVICCProfileInput() {
  GetHeader().deviceClass = FourCC("scnr");
  GetHeader().pcs = kColorLab;
}

// Brings the chroma of each hue from what this device reaches to what the reference does, or back.
BVPtr<BVTrafo> BVICCProfileInput::NewGamutCorrection(bool toPCS) const {
  BVGamut own, reference;
  // This gamut comes from the profile's own relative transform, so CalcInputTables has to write
  // A2B1 before the other tables.
  own.Calc(GetForwardTrafo(kIntentRelative).Get());
  reference.Calc(refGamut_.Get());
  BVVector ranges, factors;
  // For the way back the two gamuts change places, and the ratios turn round with them.
  const BVGamut &from = toPCS ? own : reference, &to = toPCS ? reference : own;
  to.CalcChromaRatios(from, kColorLcs, ranges, factors);
  BVPtr<BVColorCorrection> trafo = BVNew<BVColorCorrection>();
  trafo->SetColorSpace(kColorLcs);
  trafo->SetMode(BVColorCorrection::kFast, false);
  trafo->SetChromaRanges(ranges);
  trafo->SetChromaFactors(factors);
  return trafo;
}

BVPtr<BVTrafo> BVICCProfileInput::NewIntentMapping(i32 intent, bool toPCS) const {
  const auto newTrafo = [&](i32 code) -> BVPtr<BVTrafo> {
    const BVPtr<BVXYZTrafoBase> trafo =
        BVXYZTrafoBase::Create(code, BVXYZTrafoBase::kChromaticBlacks);
    // The white as it stands in the profile: other programs go by that, whatever it looks like.
    const BVVector black = GetBlackPointTag(false), white = GetWhitePoint(false);
    const BVVector pcsBlack = BVColors::GetXYZBlack(), pcsWhite = BVColors::GetD50White();
    if (toPCS) {
      trafo->SetBlackAndWhite(black, white, pcsBlack, pcsWhite);
    } else {
      trafo->SetBlackAndWhite(pcsBlack, pcsWhite, black, white);
    }
    trafo->Update();
    return trafo;
  };
  // The colorimetric intents get only the scaling between blacks and whites, without the settings
  // below.
  if (intent == kIntentRelative || intent == kIntentAbsolute) return newTrafo(intent);

  const Mapping& mapping = intent == kIntentSaturation ? saturation_ : perceptual_;
  i32 first = mapping.intent, second = mapping.secondIntent;
  double weight = mapping.mergeFactor;
  // A weight at either end leaves a single intent, and no merge is built.
  if (weight == 0) second = first;
  if (weight == 1) first = second;
  // Gamut compression has to come first, since only the first is tested for the correction below.
  // With a weight of 0.3 as the second it becomes the first, the other gets 0.7, and its share is
  // still 0.3.
  if (second == kIntentGamutCompression) {
    std::swap(first, second);
    weight = 1 - weight;
  }
  BVPtr<BVTrafo> main = newTrafo(first);
  if (second != first) {
    main = BVNew<BVMergeColorTrafo>(main.Get(), newTrafo(second).Get(), false, 1 - weight, weight,
                                    kColorLcs);
  }

  BVPtr<BVTrafo> gamut, color, gray;
  if (first == kIntentGamutCompression && refGamut_) gamut = NewGamutCorrection(toPCS);
  if (mapping.chromaFactor != 1 || mapping.lightnessCorrection != 0) {
    const BVPtr<BVColorCorrection> trafo = BVNew<BVColorCorrection>();
    trafo->SetColorSpace(kColorLcs);
    trafo->SetMode(BVColorCorrection::kFast, false);
    trafo->SetChromaRange(100);
    // The way back takes the reciprocal, 0.8 for a factor of 1.25, so the factor must not be 0
    // there.
    trafo->SetChromaFactor(toPCS ? mapping.chromaFactor : 1 / mapping.chromaFactor);
    trafo->SetLightnessShift(toPCS ? mapping.lightnessCorrection : -mapping.lightnessCorrection);
    color = trafo;
  }
  if (mapping.grayCorrection.GetDim() > 0) {
    const BVPtr<BVCurveCorrectionTrafo> trafo = BVNew<BVCurveCorrectionTrafo>();
    trafo->SetCorrection(
        BVColors::GetLabBlack(), BVColors::GetLabWhite(), mapping.grayCorrection,
        toPCS ? BVCurveCorrectionTrafo::kForward : BVCurveCorrectionTrafo::kInverse);
    gray = trafo;
  }

  const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  list->Append(BVNew<BVDefaultColorTrafo>(kColorXYZ, kColorXYZ));
  // On the way back the steps run in the opposite order, each already built for that direction.
  for (const BVPtr<BVTrafo>& trafo : toPCS ? BVArray<BVPtr<BVTrafo>>{main, gamut, color, gray}
                                           : BVArray<BVPtr<BVTrafo>>{gray, color, gamut, main}) {
    list->Append(trafo);
  }
  // The last step differs with the settings, so the source type is left open as 0 while the list
  // still ends in XYZ.
  list->Append(BVNew<BVDefaultColorTrafo>(0, kColorXYZ));
  return list;
}

BVPtr<BVTrafoList> BVICCProfileInput::NewPCSChain(BVTrafo* model, i32 intent) const {
  const BVPtr<BVTrafoList> chain = BVNew<BVTrafoList>();
  // A list inside the list would hide the model's first step from SetA2BTag, which may make curves
  // of it.
  if (const BVTrafoList* steps = BVCast<BVTrafoList>(model)) {
    chain->AppendList(steps, true);
  } else {
    chain->Append(model, false);
  }
  const BVPtr<BVTrafo> mapping = NewIntentMapping(intent, true);
  mapping->SetParam(BVTrafo::kLinkCurve, 0);
  chain->Append(mapping);
  return chain;
}

void BVICCProfileInput::SetA2BTag(BVTrafo* chain, u32 signature, i32 gridSize,
                                  const BVMatrix& samples, BVProgress* progress) {
  // A grid size below 2 leaves the table out without an error.
  if (!chain || gridSize < 2) return;
  const BVPtr<BVTrafoList> list = BVNew<BVTrafoList>();
  if (const BVTrafoList* steps = BVCast<BVTrafoList>(chain)) {
    list->AppendList(steps, false);  // so that the first may become curves of the table
  } else {
    list->Append(chain, false);
  }
  // Tables other than the colorimetric one count on a black that is not 0.
  if (IntentOfLutTag(signature) != kIntentRelative && GetHeader().IsVersion4()) {
    list->Append(BVNew<BVZeroToICC4PerceptualBlackPointTrafo>());
  }
  list->Append(BVNew<BVDefaultColorTrafo>(0, GetPCS()));

  const u32 type = chain->GetSrcType();
  LutStages stages;
  // With samples the whole chain goes to the grid and SetGridPlaces works from there; without them
  // LinkTrafos divides the chain.
  if (samples.GetCols() > 0) {
    stages.grid.Append(list);
    SetGridPlaces(stages, gridSize, samples);
  } else {
    LinkTrafos(list.Get(), &stages.input, &stages.grid, &stages.output, gridSize);
    // Has to follow LinkTrafos, since the fit sends its patches through the input curves and
    // replaces the steps of the grid.
    if (BVColors::IsInkType(type) && GetPCS() == kColorLab) FitFewPoints(stages, type, gridSize);
  }
  AddLutTag(*this, signature, type, GetPCS(), {gridSize, 256, 256}, stages, progress);
}

void BVICCProfileInput::CalcInputTables(BVTrafo* model, i32 gridA2B0, i32 gridA2B1, i32 gridA2B2,
                                        BVProgress* progress) {
  if (!model) {
    BVRaise(BVError::TrafoCreationErr, kSource, __LINE__, "A profile needs a model of its device");
  }
  const u32 type = model->GetSrcType();
  GetHeader().colorSpace = type;
  // Both tags come before the loop, because NewIntentMapping scales from them.
  SetXYZTag(FourCC("wtpt"), model->Apply(BVColors::GetWhite(type)));
  SetXYZTag(FourCC("bkpt"), model->Apply(BVColors::GetBlack(type)));
  BVSubProgress part(progress, 0, 0.33);
  const struct {
    u32 signature;
    i32 intent, gridSize;
    double end;
  } kTables[] = {
      {FourCC("A2B1"), kIntentRelative, gridA2B1, 0.33},
      {FourCC("A2B0"), kIntentPerceptual, gridA2B0, 0.66},
      {FourCC("A2B2"), kIntentSaturation, gridA2B2, 1},
  };
  for (const auto& [signature, intent, gridSize, end] : kTables) {
    part.StepTo(end);
    SetA2BTag(NewPCSChain(model, intent).Get(), signature, gridSize, BVMatrix(),
              progress ? &part : nullptr);
  }
  // Gets the profile and no transform, so it runs once the tables are in place.
  SetBlackTRCFromTrafo(*this, nullptr);
}

void BVICCProfileInput::CalcInputTablesFromData(const BVMatrix& deviceColors,
                                                const BVMatrix& measured, i32 gridA2B0,
                                                i32 gridA2B1, i32 gridA2B2, BVProgress* progress) {
  constexpr double kTolerance = 0.1;
  BVSubProgress part(progress, 0, 0.1);
  // Works on copies, and hands both matrices on together so that each device colour keeps its
  // measurement.
  BVMatrix device = deviceColors, colors = ConvertColors(kColorLab, measured);
  CheckPointsByInterpolation(device, colors, kTolerance);
  RemoveDuplicateColumns(device, colors, kTolerance);
  // RGB gets a fit, other types an interpolation in a table as fine as the larger of the A2B0 and
  // A2B1 grids: 17 and 33 give 33. The size for A2B2 has no part in this.
  const BVPtr<BVTrafo> model =
      device.GetType() == kColorRGB
          ? NewLightFit(device, colors, &part)
          : NewColorInterpolationTrafo(device, colors, kInterpolateTable,
                                       std::max(gridA2B0, gridA2B1), &part);
  // The model had the first tenth of the progress; the tables share the rest.
  part.StepTo(1);
  CalcInputTables(model.Get(), gridA2B0, gridA2B1, gridA2B2, &part);
}
