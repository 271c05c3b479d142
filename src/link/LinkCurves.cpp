/*
 * Finds tone curves by sending ramps of device values through a chain and fitting curves to the
 * colours that come out. The curves of the source can be handed to CalcLinkLinearization, and both
 * sets to CalcBlackTransferCurve, which needs them in the same roles. Two further functions try
 * levels on stages of a chain: CalcBypassBlackLevel builds its own test chain and returns the
 * level, while OptimizeTACCompensation leaves the level set in the stage. The exceptions at the
 * end compare ramps of two devices by density.
 */
#include "link/LinkCurves.h"

#include <algorithm>
#include <cmath>

#include "base/core/Error.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/curve/CalcColorLinearization.h"
#include "color/curve/LinearizationTools.h"
#include "color/separation/PressInks.h"
#include "color/space/Colors.h"
#include "device/gamut/GamutMapping.h"
#include "link/DeviceLinkParams.h"
#include "link/LinkStages.h"

namespace {

constexpr const char* kSource = "BVDeviceLinkTrafo";
constexpr i32 kCurveSize = 256;

bool IsBasedOnPerception(i32 intent) {
  const i32 base = GetICCBaseIntent(intent);
  return base == kIntentPerceptual || base == kIntentSaturation;
}

// Three rows mean three channels, whose ramp is taken as one of grays rather than of single inks.
u32 GetRampFlags(const BVMatrix& ramps) {
  return ramps.GetRows() == 3 ? u32{BVCalcColorLinearization::kGrayRamp} : 0;
}

// Works on the curves passed in and returns the same object. Three channels get a common curve
// first, so that equal values stay equal and grays stay neutral.
BVPtr<BVColorLinearization> NewSmoothed(const BVPtr<BVColorLinearization>& curves) {
  if (curves->GetChannelCount() == 3) AverageLinearizationCurves(curves.Get(), 0, 2);
  SmoothLinearization(curves.Get(), 0.25);
  return curves;
}

// Only black and white of the source become those of the destination, or what the intent wants.
BVPtr<BVGamutCompressionTrafo> NewCompression(BVTrafo* source, BVTrafo* destination, i32 intent) {
  const BVPtr<BVGamutCompressionTrafo> result = BVNew<BVGamutCompressionTrafo>();
  result->Setup(source, destination, intent, FindBlackSolid(*source), FindBlackSolid(*destination));
  return result;
}

// How light the ramp from paper to black ink looks on its way.
BVCurveLinearization GetBlackCurve(BVTrafo* device, const BVPtr<BVTrafo>& compression) {
  BVTrafoList chain;
  chain.Append(device, false);
  chain.Append(compression);
  chain.Append(BVNew<BVDefaultColorTrafo>(0, kColorLab));
  BVCurveLinearization curve;
  curve.CalcFromTrafo(&chain, BVColors::GetWhite(device->GetSrcType()), FindBlackSolid(*device),
                      BVCurveLinearization::kSmooth, kCurveSize);
  return curve;
}

// Inks on top of each other multiply the light that they let through: its logarithms add up. The
// share of the light that always counts leaves points of the grid for light tones.
BVMatrix ToToneScale(BVToneScale scale, const BVMatrix& colors) {
  if (scale == BVToneScale::kLooks) return colors;
  constexpr double kAlways = 0.3, kSize = 100;
  const BVVector white = BVColors::GetD50White();
  BVMatrix result = ConvertColors(kColorXYZ, colors);
  // The numbers are logarithms from here on and must not be taken for XYZ.
  result.SetType(0);
  for (i32 i = 0; i < result.GetRows(); ++i) {
    for (i32 j = 0; j < result.GetCols(); ++j) {
      double& value = result.At(i, j);
      // Paper gives 100 ln 1.3, about 26, half its light about -22, and no light about -120. The
      // added share keeps the logarithm finite at zero, and values below zero are cut off first.
      value = kSize * std::log(std::max(value / white[i], 0.0) + kAlways);
    }
  }
  return result;
}

BVPtr<BVColorLinearization> CalcTones(BVTrafo& trafo, const BVMatrix& ramps, BVToneScale scale) {
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(ramps.GetType());
  const BVMatrix colors = trafo.ApplyMatrix(ramps);
  BVCalcColorLinearization(ramps, ToToneScale(scale, colors), GetRampFlags(ramps))
      .Calc(curves.Get());
  return curves;
}

// Spaces for film, or for light beyond white, have one black and one white for many of their
// values. Leads from 0 and 1 to the ends of the others.
BVCurveLinearization FindUsedRange(BVTrafo& trafo) {
  // Stays the identity for other types than RGB, which the caller takes as a sign that no range is
  // needed.
  BVCurveLinearization range;
  if (trafo.GetSrcType() != kColorRGB) return range;
  constexpr i32 kLast = 255, kFewest = 5;  // less is not worth curves of its own
  BVMatrix grays(3, kLast + 1, kColorRGB);
  for (i32 i = 0; i <= kLast; ++i) grays.SetColumn(i, BVVector(3, kColorRGB, i, i, i));
  const BVMatrix colors = trafo.ApplyMatrix(grays);
  const auto isSame = [&](i32 a, i32 b) {
    return MaxDistance(colors.GetColumn(a), colors.GetColumn(b)) < 1e-6;
  };
  // Both ends move inwards while the colour equals that of the outermost gray. If all grays look
  // the same, first reaches last and no range is set.
  i32 first = 0, last = kLast;
  while (first < last && isSame(first + 1, 0)) ++first;
  while (last > first && isSame(last - 1, kLast)) --last;
  // Counts the steps lost at both ends. 16 to 235 loses 36 and gives the range 0.063 to 0.922; 2
  // to 254 loses 3 and is left alone.
  if (first < last && first + kLast - last >= kFewest) {
    range.SetValues(BVVector::Of(first / double{kLast}, last / double{kLast}));
  }
  return range;
}

}  // namespace

BVPtr<BVColorLinearization> CalcDeviceLinearization(BVTrafo* trafo, BVToneScale scale) {
  if (!trafo) return nullptr;
  return NewSmoothed(CalcTones(*trafo, NewLinearizationRamps(trafo->GetSrcType()), scale));
}

BVPtr<BVColorLinearization> CalcSourceLinearization(BVTrafo* trafo, BVToneScale scale) {
  if (!trafo) return nullptr;
  const BVCurveLinearization range = FindUsedRange(*trafo);
  if (range.IsIdentity()) return CalcDeviceLinearization(trafo, scale);
  const BVPtr<BVColorLinearization> ranges = BVNew<BVColorLinearization>(kColorRGB);
  for (i32 i = 0; i < 3; ++i) ranges->GetCurve(i) = range;
  // Ramps from 0 to 1 now cover just the used range, so no points are spent on values that look
  // alike.
  BVTrafoList inside{ranges, BVPtr<BVTrafo>(trafo, false)};
  constexpr i32 kSteps = 65;  // such curves may end in a bend, which smooth ones would miss
  const auto curves = CalcTones(inside, NewLinearizationRamps(kColorRGB, kSteps), scale);
  // Averaged as in NewSmoothed, but not smoothed, to keep the bend.
  AverageLinearizationCurves(curves.Get(), 0, 2);
  // The curves so far end in positions within the range; this leads them on to device values. With
  // 16 to 235, the position 0.5 becomes 125.5 of 255.
  curves->ConcatCurves(ranges.Get());
  return curves;
}

BVPtr<BVColorLinearization> CalcLinkLinearization(BVTrafo* source, BVTrafo* destination,
                                                  const BVColorLinearization* sourceCurves,
                                                  i32 intent, BVToneScale scale) {
  // Tested before the source, so two null chains give null and no error.
  if (!destination) return nullptr;
  if (!source) BVRaise(BVError::ArgErr, kSource, 1563);
  const u32 type = destination->GetSrcType();
  const BVMatrix ramps = NewLinearizationRamps(type);
  const BVMatrix colors = destination->ApplyMatrix(ramps);
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(type);
  // With the same inks on both sides, a channel can be matched directly to its counterpart. RGB
  // and perceptual intents go by even tones instead.
  if (source->GetSrcType() == type && type != kColorRGB && !IsBasedOnPerception(intent)) {
    BVColorLinearization change(type);
    BVCalcRefColorLinearization(ramps, colors, ramps, source->ApplyMatrix(ramps), 0).Calc(&change);
    // Order matters: tones become device values of the source first, and change then turns those
    // into values of the destination. Without source curves, change stands alone.
    if (sourceCurves) *curves = *sourceCurves;
    curves->ConcatCurves(&change);
  } else {
    // Leads backwards, from the destination to the source, so that the destination's colours are
    // judged between the source's black and white. sourceCurves plays no part here, since these
    // curves start from even tones themselves.
    const BVPtr<BVTrafo> compression =
        NewCompression(destination, source, kIntentMinimumCompression);
    BVCalcColorLinearization(ramps, ToToneScale(scale, compression->ApplyMatrix(colors)),
                             GetRampFlags(ramps))
        .Calc(curves.Get());
  }
  return NewSmoothed(curves);
}

BVCurveLinearization CalcBlackTransferCurve(BVTrafo* source, BVTrafo* destination,
                                            const BVColorLinearization* sourceCurves,
                                            const BVColorLinearization* linkCurves, i32 intent) {
  BVCurveLinearization curve;
  if (!source && !destination) return curve;
  if (!source || !destination) BVRaise(BVError::ArgErr, kSource, 1640);
  // Both have a black channel, index 3, so its curves can simply be joined and the intent does not
  // matter.
  if (source->GetSrcDim() > 3 && destination->GetSrcDim() > 3) {
    constexpr i32 kPoints = 21;
    BVVector x(kPoints), y(kPoints);
    for (i32 i = 0; i < kPoints; ++i) {
      y[i] = x[i] = i / (kPoints - 1.0);
      // The source curve leads from tones to ink, so its inverse finds the tone of this much
      // black, and the link curve then gives the ink of the destination. Without both, y stays
      // equal to x.
      if (sourceCurves) y[i] = sourceCurves->GetCurve(3).ApplyInverse(y[i]);
      if (linkCurves) y[i] = linkCurves->GetCurve(3).Apply(y[i]);
    }
    curve.SetFromPoints(x, y, BVCurveLinearization::kSmooth, kCurveSize);
    return curve;
  }
  const i32 compression = IsBasedOnPerception(intent) ? intent : kIntentMinimumCompression;
  curve = GetBlackCurve(source, NewCompression(source, destination, compression));
  BVCurveLinearization back = GetBlackCurve(destination, nullptr);
  // Turned round, it leads from a lightness to the black that shows it. If the source at 0.4 is as
  // dark as the destination at 0.5, the joined curve takes 0.4 to 0.5.
  back.Invert();
  curve.Concat(back, 0);
  return curve;
}

double CalcBypassBlackLevel(const BVPtr<BVTrafo>& link, BVTrafo* destination, u32 linkType,
                            i32 intent) {
  constexpr double kOff = 100, kStep = 5;
  if (!link || !destination) return kOff;
  switch (linkType) {
    case kLinkByProfile:
    case kLinkMaxBlack:
    case kLinkMinBlack:
    case kLinkProfileSeparation:
    case kLinkNewSeparation:
      return kOff;
    default:
      break;
  }
  const bool isLoose = IsPerceptualLikeIntent(intent);
  const double start = isLoose ? 90 : 95, tolerance = isLoose ? 4 : 1, tolerance2000 = 2;
  const i32 channels = link->GetSrcDim();
  // The number of patches grows as a power of the channels: a full grid has 3125 with five steps
  // on five channels and 2187 with three steps on seven. Beyond seven the starting level is
  // returned untested.
  if (channels > 7) return start;

  const auto post = BVNew<BVPostProcessColorTrafo>(0u, 0.0, BVCurveLinearization());
  // Needs post to exist already, although it runs before it in the chain.
  const auto pre = BVNew<BVPreProcessColorTrafo>(0u, start, post);
  BVTrafoList test{pre, link, post};
  const BVMatrix patches = MakeGridPatches(link->GetSrcType(), channels <= 5 ? 5 : 3);
  const auto print = [&](double level) {
    // Both stages must work at the same level during a trial.
    pre->SetLevel(level);
    post->SetLevel(level);
    return ConvertColors(kColorLab, destination->ApplyMatrix(test.ApplyMatrix(patches, nullptr)));
  };
  // Later levels are compared with this first one and not with their neighbour, so small changes
  // cannot add up unnoticed.
  const BVMatrix reference = print(start);
  double accepted = start;
  for (double level = start - kStep; level >= 0; level -= kStep) {
    const BVMatrix colors = print(level);
    const double d76 = BVColorDifference(kDeltaE76).CalcDeltas(reference, colors).GetMax();
    const double d2000 = BVColorDifference(kDeltaE2000).CalcDeltas(reference, colors).GetMax();
    if (d76 <= tolerance && d2000 <= tolerance2000) {
      // A level between one and two tolerances is not accepted but does not end the search, since
      // a lower one may fit again. With tolerance 1, a largest difference of 0.8 is accepted, 1.5
      // passed over, and 2.3 stops the loop.
      accepted = level;
    } else if (d76 > 2 * tolerance || d2000 > 2 * tolerance2000) {
      break;
    }
  }
  return accepted;
}

void OptimizeTACCompensation(BVTrafo* link, const BVInvColorTrafo* inverse,
                             BVCompensateTACSetRefColorTrafo* stage) {
  if (!stage) return;
  if (!link || !inverse) BVRaise(BVError::ArgErr, kSource, 2851);
  const BVVector darkest = BVColors::GetBlack(link->GetSrcType(), BVColors::kThreeInks);
  double best = 0, leastError = 0;
  for (double level = 0; level <= 90; level += 10) {
    stage->SetLevel(level);
    // Called for its side effect: the inverse remembers the error of its last colour. It therefore
    // has to be the one that works inside link.
    link->Apply(darkest);
    const double error = inverse->GetLastError();
    // A higher level must improve the error by more than 1. Errors of 8, 7.5, 6 and 5.5 at 0, 10,
    // 20 and 30 choose 20; the first level sets the start.
    if (level == 0 || leastError > error + 1) {
      best = level;
      leastError = error;
    }
  }
  // The trials leave the stage at 90, so the best level has to be set again.
  stage->SetLevel(best);
}

BVPtr<BVColorException> NewToneValueException(BVTrafo* link, BVTrafo* source,
                                              BVTrafo* destination) {
  if (!link || !source || !destination) return nullptr;
  // The same ramps serve both sides. The destination's colours are taken behind the link, so its
  // curves also start from device values of the source, as the front of the link needs.
  const BVMatrix ramps = NewLinearizationRamps(source->GetSrcType(), 11);
  return NewLinearizationException(ramps, source->ApplyMatrix(ramps), ramps,
                                   destination->ApplyMatrix(link->ApplyMatrix(ramps)));
}

BVPtr<BVColorException> NewLinearizationException(const BVMatrix& srcDevice,
                                                  const BVMatrix& srcColors,
                                                  const BVMatrix& dstDevice,
                                                  const BVMatrix& dstColors) {
  // Both devices are measured in the same way, by density, so that equal positions on the two sets
  // of curves mean equal tone values. The curves are used as calculated, without smoothing.
  const auto calc = [](const BVMatrix& device, const BVMatrix& colors) {
    BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(device.GetType());
    BVCalcColorLinearization calculator(device, colors, 0);
    calculator.SetDeltaMethod(kDeltaDensity);
    calculator.Calc(curves.Get());
    return curves;
  };
  const BVPtr<BVColorException> result =
      BVNew<BVColorException>(srcDevice.GetType(), dstDevice.GetType());
  result->SetLinearizations(calc(srcDevice, srcColors).Get(), calc(dstDevice, dstColors).Get(),
                            BVCurveLinearization(), false);
  // Limits the change to single inks and grays, the colours that the ramps say something about.
  result->SetFlags(BVExceptionFlags::PurePrimaries | BVExceptionFlags::LinearizeGray);
  result->SetTolerance(0.4);
  return result;
}
