/*
 * The tools themselves: loading, saving, averaging, combining and repairing measured charts. Those
 * that turn several charts into one override Process, collect the selected sets and put a single
 * set in their place; the others override ProcessChart and get one chart at a time. Most repairs
 * calculate new colours from device values and measurement, then pass through Finish, which brings
 * back the measured type and blends near white. Options are read when a tool runs, and a bad one
 * raises an error.
 */
#include "measure/MeasCoTools.h"

#include <algorithm>
#include <cmath>

#include "base/core/Error.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/cie/PaperTrafo.h"
#include "color/cie/RealColorTrafo.h"
#include "color/cie/Spectra.h"
#include "color/curve/CalcColorLinearization.h"
#include "color/curve/LinearizationTools.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/gray/CalcGrayBalanceCurves.h"
#include "device/model/ColorInterpolation.h"
#include "icc/profile/ICCProfile.h"
#include "math/fit/CheckPoints.h"
#include "math/linear/PointSet.h"
#include "math/linear/Statistics.h"
#include "math/trafo/TrafoList.h"
#include "measure/MeasuredColors.h"
#include "measure/PatchPairs.h"
#include "measure/Smoothing.h"

namespace {

// Largest difference per channel, in device values, at which two patches still count as the same.
constexpr double kSamePatch = 0.1;

[[noreturn]] void RaiseOption(const char* name, i32 line) {
  BVRaise(BVError::ArgErr, "MeasCoTool", line, name);
}

// Works on a copy, so the chart that was passed in keeps its colours.
BVColorChart WithColors(const BVColorChart& chart, const BVMatrix& colors) {
  BVColorChart result = chart;
  result.SetData(colors, BVColorChart::kReplaceClass);
  return result;
}

// Spectra stay spectra where the transform allows it.
BVMatrix ApplyToColors(BVTrafo& trafo, const BVMatrix& colors) {
  BVMatrix result;
  for (i32 i = 0; i < colors.GetCols(); ++i) {
    const BVVector color = trafo.Apply(colors.GetColumn(i));
    // The type of the result is kept if it equals the measured one or if spectra or densities came
    // in; anything else goes back to the measured type. Lab that comes out as XYZ becomes Lab
    // again, a spectrum that comes out as XYZ stays XYZ.
    const u32 type =
        color.GetType() == colors.GetType() || BVColors::IsSpectralOrDensityType(colors.GetType())
            ? color.GetType()
            : colors.GetType();
    const BVVector converted = ConvertColor(type, color);
    // Rows and type are known only after the first colour. Without any colours the result stays an
    // empty matrix.
    if (i == 0) result = BVMatrix(converted.GetDim(), colors.GetCols(), type);
    result.SetColumn(i, converted);
  }
  return result;
}

// Repaired colours in the type of the measurement, the lights as they were.
BVColorChart Finish(const BVColorChart& chart, const BVMatrix& colors, double protectedLights) {
  const BVMatrix measured = chart.GetData(kClassCIE);
  BVMatrix result = AdaptColorValues(measured, colors, nullptr);
  // Must come before the blending, which mixes these values with the measured ones and so needs
  // both in one type.
  if (result.GetType() != measured.GetType()) result = ConvertColors(measured.GetType(), result);
  return WithColors(
      chart, BlendByWhiteDistance(chart.GetData(kClassDevice), result, measured, protectedLights));
}

i32 GetCombineMethod(i32 mode) {
  // Both ends of the range are allowed; anything outside raises before a chart is touched.
  if (mode < kCombineDefault || mode > kCombineTrimmedMean) RaiseOption("no such mean", __LINE__);
  return mode;
}

BVArray<BVColorChart> GetSelected(const MeasCoData& data) {
  BVArray<BVColorChart> charts;
  for (i32 i = 0; i < data.GetSetCount(); ++i) {
    if (data.IsSelected(i)) charts.Add(data.GetChart(i));
  }
  return charts;
}

// One set in place of the selected ones.
MeasCoData ReplaceSelected(const MeasCoData& data, const BVColorChart& chart) {
  MeasCoData result;
  for (i32 i = 0; i < data.GetSetCount(); ++i) {
    if (!data.IsSelected(i)) result.AddChart(data.GetChart(i));
  }
  // AddChart selects what it adds, so the sets taken over have to be deselected before the new one
  // comes. From A, B, C with A and C selected this makes B and the new chart, with only the latter
  // selected and current.
  result.Select(-1, false);
  result.AddChart(chart);
  return result;
}

}  // namespace

MeasCoData MeasCoLoad::Process(const MeasCoData& data, BVProgress*) {
  MeasCoData result = data;
  // Both options may be set. The file then comes second, and its chart is the current one.
  if (const BVString text = options_.GetString("AddData"); !text.IsEmpty()) {
    result = AddChart(result, BVColorChart(text));
  }
  if (const BVFileSpec file(options_.GetString("AddFile")); file.HasName()) {
    const BVColorChart chart(file);
    if (chart.GetDataCount() == 0) {
      BVRaise(BVError::FormatErr, "MeasCoTools", __LINE__,
              ("No measurements in " + file.GetName()).CStr());
    }
    result = AddChart(result, chart);
  }
  return result;
}

MeasCoData MeasCoLoad::AddChart(const MeasCoData& data, const BVColorChart& chart) const {
  BVColorChart complete = chart;
  const BVMatrix colors = chart.GetData(kClassCIE);
  // A chart with colours but no device values gets those of the chart that FindMeasuredChart
  // answers for them. One that brings device values keeps its own.
  if (!colors.IsEmpty() && chart.GetData(kClassDevice).IsEmpty()) {
    complete.SetData(FindMeasuredChart(colors), BVColorChart::kReplaceClass);
  }
  MeasCoData result = data;
  result.AddChart(complete);
  return result;
}

MeasCoData MeasCoSave::Process(const MeasCoData& data, BVProgress*) {
  const BVFileSpec file(options_.GetString("Name"));
  const BVArray<BVColorChart> charts = GetSelected(data);
  // A single chart writes itself; any other number, none included, goes into one common CGATS
  // file.
  if (charts.GetCount() == 1) {
    charts.GetAt(0).SaveFile(file);
  } else {
    SaveChartsAsCGATS(charts, file);
  }
  return data;
}

namespace {

// Where the patches of a chart stand in another one: prints of the same chart may have an order of
// their own.
BVArray<i32> FindPatches(const BVMatrix& printed, const BVMatrix& wanted) {
  const i32 count = wanted.GetCols();
  BVArray<i32> places;
  // Each place is given away once, so patches that occur several times in a chart pair up one to
  // one.
  BVArray<bool> isTaken(count);
  const auto isSame = [&](i32 a, i32 b) {
    for (i32 row = 0; row < wanted.GetRows(); ++row) {
      // Negated, so that a value that is no number makes the patches differ.
      if (!(std::abs(printed.Get(row, a) - wanted.Get(row, b)) <= kSamePatch)) return false;
    }
    return true;
  };
  const bool hasSameSize = printed.GetCols() == count && printed.GetRows() == wanted.GetRows();
  // The search for patch i starts at place i and wraps round: of five patches, number 3 tries 3,
  // 4, 0, 1, 2. Charts in the same order thus need one comparison per patch, and only shuffled
  // ones approach the square of the count.
  for (i32 i = 0; hasSameSize && i < count; ++i) {
    const auto fits = [&](i32 place) { return !isTaken.GetAt(place) && isSame(place, i); };
    i32 skipped = 0;  // mostly none
    while (skipped < count && !fits((i + skipped) % count)) ++skipped;
    // No free place fits; the list stays short, which the check after the loop turns into the
    // error.
    if (skipped == count) break;
    places.Add((i + skipped) % count);
    isTaken[places.Last()] = true;
  }
  if (places.GetCount() != count || !hasSameSize) {
    BVRaise(BVError::DimMismatch, "MeasCoAverage", __LINE__, "the charts have other patches");
  }
  return places;
}

}  // namespace

MeasCoData MeasCoAverage::Process(const MeasCoData& data, BVProgress*) {
  const i32 method = GetCombineMethod(options_.GetInt("AveragingMode"));
  const BVArray<BVColorChart> charts = GetSelected(data);
  // One chart is its own mean. The mode has been checked by then, so a wrong one raises even here.
  if (charts.GetCount() < 2) return data;
  // The first chart sets the order of the patches, and the result keeps everything of it but the
  // colours.
  const BVMatrix device = charts.GetAt(0).GetData(kClassDevice);
  // Lab where not all have the same kind of measurement.
  u32 type = charts.GetAt(0).GetData(kClassCIE).GetType();
  for (const BVColorChart& chart : charts) {
    if (chart.GetData(kClassCIE).GetType() != type) type = kColorLab;
  }
  BVArray<BVMatrix> colors;
  for (const BVColorChart& chart : charts) {
    const BVMatrix measured = ConvertColors(type, chart.GetData(kClassCIE));
    // Means are taken of axes, not of hue angles, where 359 and 1 degrees would give 180. The
    // patches are put in the order of the first chart, because the matrices are combined column by
    // column.
    colors.Add(SelectPatches(ConvertHuesToAxes(measured),
                             FindPatches(chart.GetData(kClassDevice), device)));
  }
  return ReplaceSelected(
      data, WithColors(charts.GetAt(0), ConvertColors(type, CombineMatrices(method, colors))));
}

namespace {

// The names that a chart tells for all of its inks, or nothing.
BVArray<BVString> GetInkNames(const BVColorChart& chart) {
  const u32 type = chart.FindColorType(kClassDevice);
  if (type == kColorCMYK || type == kColorCMY) return chart.GetChannelNames(0);
  BVArray<BVString> names;
  for (i32 i = 0; BVColors::IsNColorType(type) && i < BVColors::GetChannelCount(type); ++i) {
    names.Add(chart.GetInfo().GetInfoIndexed(BVChartInfo::kSpotID, i));
    // One missing name voids the whole list, as inks can be matched by name only if all have one.
    // Types that are neither CMY, CMYK nor N-colour skip the loop and end up with no names as
    // well.
    if (names.Last().IsEmpty()) return {};
  }
  return names;
}

// Inks go by their names where both charts tell them, else by their order.
void Append(BVColorChart& all, const BVColorChart& chart) {
  const BVMatrix device = all.GetData(kClassDevice), newDevice = chart.GetData(kClassDevice);
  const BVArray<BVString> inks = GetInkNames(all), newInks = GetInkNames(chart);
  const bool hasNames = !inks.IsEmpty() && !newInks.IsEmpty();
  // The number of channels alone does not tell RGB from CMY, both have three; hence the second
  // comparison.
  const bool isOther = device.GetRows() != newDevice.GetRows() ||
                       (device.GetType() == kColorRGB) != (newDevice.GetType() == kColorRGB);
  // Charts of colours only have no device values and are let through. Names on both sides lift the
  // check too, since the inks are then matched by them.
  if (!device.IsEmpty() && isOther && !hasNames) {
    RaiseOption("the charts are those of different devices", __LINE__);
  }
  const bool isSame = std::equal(inks.begin(), inks.end(), newInks.begin(), newInks.end());
  // Matching by name is needed only where the two lists differ; equal lists are already in the
  // same order.
  all.AppendChart(chart, hasNames && !isSame);
}

void KeepPatches(BVColorChart& chart, const BVArray<i32>& kept) {
  const BVArray<BVMatrix> all = chart.GetAllData();
  BVSampleTable& samples = chart.GetInfo().GetSamples();
  const i32 count = all.IsEmpty() ? 0 : all.GetAt(0).GetCols();
  // The indices in kept run up to the number of patches, so the table must be as long before it is
  // cut down.
  if (samples.GetCount() < count) samples.SetSize(count);  // only some have texts
  BVMatrix none;
  // The empty matrices are placeholders: this call thins out only the sample texts, the loop below
  // the values.
  KeepPatches({none, none, &samples}, kept);
  for (const BVMatrix& data : all) {
    // Replaces by type and not by class, so that data of one class in several types do not push
    // each other out.
    chart.SetData(SelectPatches(data, kept), BVColorChart::kReplaceType);
  }
}

}  // namespace

MeasCoData MeasCoCombine::Process(const MeasCoData& data, BVProgress*) {
  const BVArray<BVColorChart> charts = GetSelected(data);
  if (charts.GetCount() < 2) return data;
  // Device values and colours are two halves of a chart, and either may have several pages.
  struct Part {
    BVColorChart chart;
    i32 pages = 0;
  } whole, device, colors;
  // The kind of the first chart leads: its part becomes the result and gives it all but the half
  // that is added.
  Part* first = nullptr;
  for (const BVColorChart& chart : charts) {
    const bool hasDevice = !chart.GetData(kClassDevice).IsEmpty();
    Part& part = !hasDevice ? colors : chart.GetData(kClassCIE).IsEmpty() ? device : whole;
    if (!first) first = &part;
    // The first page is copied whole, the later ones are appended to it.
    if (part.pages++ == 0) {
      part.chart = chart;
    } else {
      Append(part.chart, chart);
    }
  }
  // The only mixture that can be joined: some charts with device values alone, others with colours
  // alone, and none with both.
  if (device.pages > 0 && colors.pages > 0 && whole.pages == 0) {
    const Part& other = first == &device ? colors : device;
    const BVPatchPairs pairs = FindPatchPairs(first->chart, other.chart);
    if (pairs.first.IsEmpty()) {
      RaiseOption("the device values and the colours are those of different patches", __LINE__);
    }
    const BVMatrix half = other.chart.GetData(first == &device ? kClassCIE : kClassDevice);
    // Both halves are cut to the paired patches in the order of the pairs, so that column i means
    // the same patch in each. Patches without a partner drop out.
    KeepPatches(first->chart, pairs.first);
    // Reached by any other mixture. Two complete charts and one of colours raise, as 2 is less
    // than 3; three pages of colours are all of the first kind and pass.
    first->chart.SetData(SelectPatches(half, pairs.second), BVColorChart::kReplaceClass);
  } else if (device.pages + colors.pages > 0 && first->pages < charts.GetCount()) {
    RaiseOption("only some of the charts have colours and device values", __LINE__);
  }
  return ReplaceSelected(data, first->chart);
}

BVColorChart MeasCoRemove::ProcessChart(const BVColorChart& chart, BVProgress*) {
  const BVMatrix measured = chart.GetData(kClassCIE);
  BVMatrix device = chart.GetData(kClassDevice), colors = ConvertHuesToAxes(measured);
  CheckPointsByInterpolation(device, colors, kSamePatch,
                             GetCombineMethod(options_.GetInt("RedundancyMode")));
  colors = ConvertColors(measured.GetType(), colors);
  BVColorChart result = WithColors(chart, colors);
  // Without this option the patches all stay and only the colours change.
  if (!options_.GetBool("RedundancyRemove")) return result;

  BVArray<i32> kept;
  BVArray<bool> isRepeated(device.GetCols());
  const BVArray<i32> groups = FindDuplicateColumns(device, kSamePatch);
  for (i32 i = 1; i < groups.GetCount(); ++i) {
    // Groups are runs of indices with negative entries between them. An index that follows another
    // index is a repetition: in 0, 4, -1, 2, 7 these are 4 and 7, while 0 and 2 stay.
    if (groups.GetAt(i) >= 0 && groups.GetAt(i - 1) >= 0) isRepeated[groups.GetAt(i)] = true;
  }
  for (i32 i = 0; i < device.GetCols(); ++i) {
    if (!isRepeated.GetAt(i)) kept.Add(i);
  }
  KeepPatches(result, kept);
  return result;
}

BVColorChart MeasCoCorrect::ProcessChart(const BVColorChart& chart, BVProgress* progress) {
  // The mode is a set of bits, to which the two switches add theirs; neither can take away a bit
  // that the mode has set.
  u32 kinds = static_cast<u32>(options_.GetInt("CorrectMode"));
  if (options_.GetBool("CorrectErrors")) kinds |= kErrors | kLabRange;
  if (options_.GetBool("CorrectOverprint")) kinds |= kOverprint;
  const BVMatrix device = chart.GetData(kClassDevice);
  BVMatrix colors = ConvertHuesToAxes(chart.GetData(kClassCIE));
  // Each step works on the colours of the one before, so the order matters: single errors go
  // first, lest the later steps follow them, and the limit by paper white comes last.
  if (kinds & kErrors) colors = CorrectRampMeasurements(device, colors);
  if (kinds & kOverprint) colors = EnforceInkMonotony(device, colors, progress);
  if (kinds & kLabRange) colors = ClampToPaperWhite(device, colors, progress);
  return Finish(chart, colors, GetPart("CorrectProtectLights", 0));
}

BVColorChart MeasCoSmooth::ProcessChart(const BVColorChart& chart, BVProgress* progress) {
  const BVMatrix device = chart.GetData(kClassDevice);
  const BVMatrix measured = ConvertColors(kColorLab, chart.GetData(kClassCIE));
  const double amount = std::clamp(GetPart("SmoothAmount", 50), 0.0, 1.0);
  // Nothing to smooth: the chart goes back as it is, without the detour through Lab.
  if (amount <= 0) return chart;
  const BVMatrix smooth = BVSmoothing(BVSmoothing::kModel).Smooth(measured, device, progress);
  // A weighted mean of both in Lab: with an amount of 0.25, a measured lightness of 40 and a
  // smoothed one of 44 give 41.
  return Finish(chart, smooth * amount + measured * (1 - amount),
                GetPart("SmoothProtectLights", 0));
}

BVColorChart MeasCoRescale::GetReference(const BVMatrix& device) const {
  // The first of the three options that is set wins: data, then file, then profile.
  if (const BVString text = options_.GetString("RescaleData"); !text.IsEmpty()) {
    return BVColorChart(text);
  }
  if (const BVFileSpec file(options_.GetString("RescaleFile")); file.HasName()) {
    return BVColorChart(file);
  }
  const BVFileSpec file(options_.GetString("RescaleProfile"));
  if (!file.HasName()) RaiseOption("nothing to rescale to", __LINE__);
  BVICCProfile profile;
  profile.ReadFile(file);
  const BVPtr<BVTrafo> forward = profile.GetForwardTrafo(kIntentAbsolute);
  if (!forward || forward->GetSrcType() != device.GetType()) {
    RaiseOption("the profile is one of another device", __LINE__);
  }
  // A profile has no patches of its own, so the reference is what it predicts for the device
  // values of this chart.
  return BVColorChart(device, forward->ApplyMatrix(device));
}

BVColorChart MeasCoRescale::ProcessChart(const BVColorChart& chart, BVProgress*) {
  const BVMatrix device = chart.GetData(kClassDevice);
  const BVMatrix colors = ConvertColors(kColorLab, chart.GetData(kClassCIE));
  const BVColorChart reference = GetReference(device);
  const BVMatrix patches = reference.GetData(kClassDevice),
                 wanted = ConvertColors(kColorLab, reference.GetData(kClassCIE));
  // Channels must agree with the chart, the number of patches need not; but each new patch needs a
  // colour.
  if (patches.GetRows() != device.GetRows() || patches.GetCols() != wanted.GetCols()) {
    RaiseOption("the new patches are of another device", __LINE__);
  }

  const BVPtr<BVTrafo> model = NewColorInterpolationTrafo(device, colors);
  // The model follows the old measurement and is corrected towards the new patches. Asked again
  // for all device values of the chart, it also moves colours that the new patches do not contain.
  return Finish(chart, NewCorrectedTrafo(model.Get(), patches, wanted)->ApplyMatrix(device), 0);
}

BVColorChart MeasCoBrightener::ProcessChart(const BVColorChart& chart, BVProgress*) {
  const BVMatrix colors = chart.GetData(kClassCIE);
  BVVector black, white;
  CalcBlackAndWhitePoint(chart.GetData(kClassDevice), colors, black, white, 0);
  BVBrightenerCorrectionTrafo correction;
  correction.Setup(white, std::clamp(GetPart("BrightenerAmount", 100), 0.0, 1.0));
  // Goes without Finish, since ApplyToColors settles the type, which may differ from the measured
  // one.
  return WithColors(chart, ApplyToColors(correction, colors));
}

void MeasCoToneValue::CalcCurvesOfProfile(const BVMatrix& device, const BVMatrix& colors,
                                          BVColorLinearization& curves) const {
  const BVFileSpec file(options_.GetString("ToneValueProfile"));
  if (!file.HasName()) RaiseOption("ToneValueProfile", __LINE__);
  BVICCProfile profile;
  profile.ReadFile(file);
  const BVPtr<BVTrafo> reference = profile.GetForwardTrafo(kIntentAbsolute);
  if (!reference || reference->GetSrcType() != device.GetType()) {
    RaiseOption("the profile is one of another device", __LINE__);
  }
  // The curves are to lead this device to the colours that the profile predicts for the same
  // ramps.
  const BVMatrix ramps = NewLinearizationRamps(device.GetType());
  BVCalcRefColorLinearization(device, colors, ramps, reference->ApplyMatrix(ramps), 0)
      .Calc(&curves);
}

BVColorChart MeasCoToneValue::ProcessChart(const BVColorChart& chart, BVProgress*) {
  const i32 mode = options_.GetInt("ToneValueMode");
  const BVMatrix device = chart.GetData(kClassDevice), colors = chart.GetData(kClassCIE);
  const BVPtr<BVTrafo> model = NewColorInterpolationTrafo(device, ConvertColors(kColorLab, colors));
  // Each mode below either fills these curves or raises, so none gets through with curves it did
  // not set.
  BVColorLinearization curves(device.GetType());
  if (mode == kAsProfile) {
    CalcCurvesOfProfile(device, colors, curves);
  } else if (mode == kLegacyGrayBalance || mode == kGrayBalance) {
    constexpr u32 kProcessInks =
        BVCalcGrayBalanceCurves::kEachInk | BVCalcGrayBalanceCurves::kBlack;
    BVCalcGrayBalanceCurves balance(model.Get(), false);
    balance.SetCurveType(mode == kGrayBalance ? BVCalcGrayBalanceCurves::kTR015
                                              : BVCalcGrayBalanceCurves::kTR015Legacy);
    // Up to four channels there are no extra inks, so their curves are asked for only beyond that.
    balance.Calc(&curves, device.GetRows() <= 4
                              ? kProcessInks
                              : kProcessInks | BVCalcGrayBalanceCurves::kExtraInksByISO20654);
  } else {
    RaiseOption("ToneValueMode", __LINE__);
  }
  // The device values in the chart stay. The colours become those that the model predicts for the
  // values after the curves, as if the chart had been printed through them.
  return Finish(chart, model->ApplyMatrix(curves.ApplyMatrix(device)), 0);
}

BVColorChart MeasCoWhite::ProcessChart(const BVColorChart& chart, BVProgress*) {
  const BVMatrix colors = chart.GetData(kClassCIE);
  const BVString text = options_.GetString("WhiteColor");
  // D50 white stays in force only for the text 0. Other integers and an empty text raise, and all
  // else is read as an XYZ colour.
  BVVector black, white, wanted = BVColors::GetD50White();
  if (text.IsEmpty()) RaiseOption("WhiteColor is missing", __LINE__);
  if (!text.IsInteger())
    wanted = BVColors::ParseColor(kColorXYZ, text, true);
  else if (text.ToInt() != 0)
    RaiseOption("WhiteColor", __LINE__);
  CalcBlackAndWhitePoint(chart.GetData(kClassDevice), colors, black, white, 0);
  const double lightness = ConvertColor(kColorLab, wanted)[0];
  // Negated, so that a lightness that is no number is refused too. The limit just above 100 leaves
  // room for rounding.
  if (!(lightness > ConvertColor(kColorLab, black)[0] && lightness < 100.01) ||
      !BVRealColorTrafo::IsLight(wanted)) {
    RaiseOption("WhiteColor is no colour of paper", __LINE__);
  }
  BVPaperXYZTrafo paper(BVPaperXYZTrafo::kNeutralOrLight);
  // Black is given as both source and target, so it stays in place while the measured white moves
  // to the wanted one.
  paper.SetBlackAndWhite(black, white, black, wanted);
  return Finish(chart, paper.ApplyMatrix(ConvertColors(kColorXYZ, colors)), 0);
}

BVColorChart MeasCoMerge::ProcessChart(const BVColorChart& chart, BVProgress* progress) {
  // As an unsigned number a negative mode becomes huge, -1 for instance 4294967295, and is refused
  // with those that are too large.
  const u32 mode = static_cast<u32>(options_.GetInt("BlackOverprintMode"));
  if (mode == 0) return chart;
  if (mode > kMixScaled) RaiseOption("BlackOverprintMode", __LINE__);
  return Finish(
      chart,
      RebuildBlackMixing(chart.GetData(kClassDevice), chart.GetData(kClassCIE), mode, progress), 0);
}

void MeasCoCIEConversion::SetOption(const BVString& key, const BVString& value) {
  const i32 mode = options_.GetInt("Mode");
  if (key == "Mode" && (value.ToInt() < kStandard || value.ToInt() > kTemperature)) {
    RaiseOption("Mode", __LINE__);
  }
  // The mode has to be set before the value: under kStandard a value is dropped silently, and
  // setting the mode later does not bring it back.
  if (key == "Value" && mode == kStandard) return;
  MeasCoTool::SetOption(key, value);
}

BVPtr<BVTrafo> MeasCoCIEConversion::CreateTrafo() const {
  // Only 10 chooses the ten degree observer; any other number means the two degree one.
  const BVMatrix& observer =
      options_.GetInt("Observer", 2) == 10 ? GetObserver10Table() : GetObserver2Table();
  const BVString value = options_.GetString("Value");
  const BVPtr<BVDefaultColorTrafo> trafo = BVNew<BVDefaultColorTrafo>(0u, kColorXYZ);
  trafo->SetObserver(observer);
  switch (options_.GetInt("Mode")) {
    case kIlluminant:
      // Text that cannot be read gives a colour without elements, which must not become the
      // illuminant.
      if (!BVColors::ParseColor(kColorEmission, value).GetDim()) RaiseOption("Value", __LINE__);
      trafo->SetIlluminant(BVColors::ParseColor(kColorEmission, value), 100);
      break;
    case kTemperature:
      trafo->SetIlluminant(CalcTemperatureSpectrum(value.ToDouble(), observer), 100);
      break;
    // kStandard sets no illuminant and leaves the one that the transform starts with.
    default:
      break;
  }
  return trafo;
}

BVColorChart MeasCoCIEConversion::ProcessChart(const BVColorChart& chart, BVProgress*) {
  // The result is Lab whatever was measured, as a conversion back to the measured type would undo
  // the purpose of this tool.
  return WithColors(chart,
                    ConvertColors(kColorLab, CreateTrafo()->ApplyMatrix(chart.GetData(kClassCIE))));
}
