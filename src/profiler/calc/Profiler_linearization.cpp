// Links that make the tones of a device even, or bring them to those of a standard or of another
// device: a curve for each channel.
#include <algorithm>
#include <iterator>

#include "base/core/Error.h"
#include "base/core/Progress.h"
#include "color/cie/ICCIntent.h"
#include "color/curve/CalcColorLinearization.h"
#include "color/curve/LinearizationTools.h"
#include "color/separation/PressInks.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/gray/CalcGrayBalanceCurves.h"
#include "device/model/ColorInterpolation.h"
#include "device/profile/ICCProfileAuto.h"
#include "math/trafo/TrafoList.h"
#include "profiler/calc/LinkOptions.h"
#include "profiler/calc/Profiler.h"

namespace {

// Finds a curve for each channel and writes them as a link. GetPatches() first settles the tones
// and their colors, as measured or as a model predicts them; LinearizationType then chooses
// between gray balance, given device values, and a reference profile or even tones. Curves that
// were already in use are joined on after that. Slope limits and smoothing come last, so that they
// act on the joined curves.
constexpr char kSource[] = "BVTNRProfiler";
constexpr i32 kCurveEntries = 256;

// Patches, and the model that they come from or null.
struct Patches {
  BVMatrix device, measured;
  BVPtr<BVTrafo> model;
};

// A curve through a channel's values, which rise together. Ramps of other channels repeat the value
// of paper. `missing` is the error for a channel that was not printed.
void SetCurve(BVColorLinearization& curves, i32 channel, const BVMatrix& from, const BVMatrix& to,
              i32 missing) {
  // Each row is sorted on its own, which keeps pairs together just as long as both rise together.
  BVVector x = from.GetRow(channel), y = to.GetRow(channel);
  x.Sort();
  y.Sort();
  // After sorting the last value is the largest, and an empty row counts as 0. Raising the error
  // for 0 also keeps the loop below moving: its inner loop would take no value and i would stand
  // still.
  const double largest = x.GetDim() > 0 ? x[x.GetDim() - 1] : 0;
  if (largest <= 0) {
    const BVString name = BVColors::GetChannelName(from.GetType(), channel, BVColors::kLongName);
    BVRaise(missing, kSource, __LINE__, ("no patch has a tone of " + name).CStr());
  }
  BVVector places, values;
  for (i32 i = 0; i < x.GetDim();) {
    // Places closer than 0.001 of the largest become one, with the mean of their values. Tones 0,
    // 0, 0, 50, 100 with values 0, 0, 3, 40, 80 give places 0, 0.5, 1 and values 0.01, 0.4, 0.8.
    const i32 first = i;
    double sum = 0;
    for (; i < x.GetDim() && x[i] - x[first] < 0.001 * largest; ++i) sum += y[i];
    places.InsertAt(places.GetDim(), x[first] / largest);
    values.InsertAt(values.GetDim(), sum / (i - first) / largest);
  }
  curves.GetCurve(channel).SetFromPoints(places, values, BVCurveLinearization::kSmooth,
                                         kCurveEntries);
}

// Grays are mixed of the first three channels, which are cyan, magenta and yellow: wherever the
// press has them.
void SetGrayBalance(BVTNRProfiler& profiler, const BVString& type, const BVVector& inkLimits,
                    Patches& patches, BVColorLinearization& curves) {
  // Gray balance is worked out on a model, so bare measurements are turned into one first.
  if (!patches.model) patches.model = NewColorInterpolationTrafo(patches.device, patches.measured);
  const u32 deviceType = patches.model->GetSrcType();
  BVChannelOrderTrafo order;
  // An N-color type doesn't tell which channel holds which ink, so the inks are found with the
  // model.
  if (BVColors::IsNColorType(deviceType)) {
    const BVPressInks inks = FindPressInks(patches.model.Get());
    if (!inks.HasCMY()) {
      BVRaise(BVError::ArgErr, kSource, __LINE__, "gray balance needs cyan, magenta and yellow");
    }
    SetInkOrder(order, inks);
  }
  // The order comes before the model, so the calculation sees cyan, magenta and yellow first while
  // the model gets its own channels.
  BVTrafoList ordered{BVNew<BVDefaultColorTrafo>(deviceType, deviceType),
                      BVNew<BVChannelOrderTrafo>(order), patches.model};
  BVCalcGrayBalanceCurves balance(&ordered, false);
  // Limits come in the order of the press and are turned into that of the calculation. A list of
  // another length can't be reordered and is passed on as it is.
  const bool hasAllLimits = inkLimits.GetDim() == patches.model->GetSrcDim();
  balance.SetAimParameters(profiler.GetNumberOption("LinearizationReduceGrayLimit"),
                           hasAllLimits ? order.NewInverse()->Apply(inkLimits) : inkLimits);
  balance.SetCurveType(type.Find("G7") >= 0 ? BVCalcGrayBalanceCurves::kG7
                                            : BVCalcGrayBalanceCurves::kTR015Legacy);
  constexpr u32 kProcessInks = BVCalcGrayBalanceCurves::kEachInk | BVCalcGrayBalanceCurves::kBlack;
  if (type.Find("-NPDC-Target") >= 0) {
    balance.CalcAimDensities(&curves);
  } else {
    // "G7-CMYK" takes the process inks, and a plain "G7" adds the extra ones.
    balance.Calc(&curves, type.Find("-GrayBalance") >= 0 ? u32{BVCalcGrayBalanceCurves::kTintOnly}
                          : type.Find("-CMYK") >= 0
                              ? kProcessInks
                              : kProcessInks | BVCalcGrayBalanceCurves::kExtraInksByISO20654);
  }
  // Read from a copy, as moving curves to their channels in place could overwrite some that are
  // still to be moved.
  BVColorLinearization found = curves;
  for (i32 i = 0; i < curves.GetChannelCount(); ++i) {
    curves.GetCurve(order.MapChannel(i)) = found.GetCurve(i);
  }
}

// How much darker than even a channel shall print: tints and gains, in parts. No tints for nothing.
struct ToneGain {
  BVVector tints, gains;
};

// A channel's own list wins over the options that cover all channels. Channels count from 0 in its
// key.
ToneGain ReadToneGain(BVTNRProfiler& profiler, i32 channel) {
  const BVVector own =
      GetVectorOption(profiler, "LinearizationTVIChannel" + BVString().FromInt(channel)) / 100;
  const i32 count = own.GetDim();
  if (count > 0) {
    // Tints and gains alternate, in percent: "0 0 50 12 100 0" gives tints 0, 0.5, 1 and gains 0,
    // 0.12, 0. The count is tested first, so own[1] exists when it is read.
    if (count % 2 != 0 || count < 4 || own[1] != 0 || own[count - 1] != 0) {
      BVRaise(BVError::ArgErr, kSource, __LINE__, "tone gains begin and end with 0");
    }
    ToneGain gain{BVVector(count / 2), BVVector(count / 2)};
    for (i32 i = 0; i < count / 2; ++i) {
      gain.tints[i] = own[2 * i];
      gain.gains[i] = own[2 * i + 1];
    }
    return gain;
  }
  const auto get = [&](const char* key, double otherwise) {
    const BVVector gains = GetVectorOption(profiler, key);
    // A channel beyond the end of the list gets the other value.
    return channel < gains.GetDim() ? gains[channel] / 100 : otherwise;
  };
  const double middle = get("LinearizationTVI", 0);
  // Quarter tints take three quarters of the middle unless they are set: 12 gives gains 0, 0.09,
  // 0.12, 0.09, 0.
  const double gains[] = {0, get("LinearizationTVI25", 0.75 * middle), middle,
                          get("LinearizationTVI75", 0.75 * middle), 0};
  constexpr i32 kTints = std::size(gains);
  ToneGain gain{BVVector(kTints), BVVector(kTints)};
  for (i32 i = 0; i < kTints; ++i) {
    gain.tints[i] = i / (kTints - 1.0);
    gain.gains[i] = gains[i];
  }
  return gain;
}

void AddToneGains(BVTNRProfiler& profiler, const BVMatrix& device, BVColorLinearization& curves) {
  profiler.GetOption("LinearizationTVI", "0 0 0 0", true);
  BVColorLinearization aims(device.GetType());
  for (i32 i = 0; i < aims.GetChannelCount(); ++i) {
    const ToneGain gain = ReadToneGain(profiler, i);
    if (gain.gains.GetMaxAbs() != 0) ShiftLinearizationPoints(&aims, i, gain.tints, gain.gains);
  }
  // Without gains the even curves stay exactly as they are and are not fitted again.
  if (aims.IsIdentity()) return;
  aims.ConcatCurves(&curves);
  // The joined curves are read at the tones of the patches and fitted anew, so each channel needs
  // a patch with ink or SetCurve() raises NotFound.
  const BVMatrix values = aims.ApplyMatrix(device);
  for (i32 i = 0; i < aims.GetChannelCount(); ++i) {
    SetCurve(curves, i, device, values, BVError::NotFound);
  }
}

void SetEvenTones(BVTNRProfiler& profiler, const BVString& type, BVVector inkLimits,
                  const Patches& patches, BVColorLinearization& curves) {
  const u32 deviceType = patches.device.GetType();
  inkLimits.SetType(deviceType);
  // The calculator gets one limit for each channel; a list of another length gives way to full
  // ink.
  if (inkLimits.GetDim() != patches.device.GetRows()) inkLimits = BVColors::GetBlack(deviceType);
  const i32 method = type == "Density"    ? i32{kDeltaDensity}
                     : type == "ISO20654" ? i32{kDeltaISO20654}
                                          : type.ToInt();
  BVCalcInkLimitColorLinearization calculator(patches.device, patches.measured, inkLimits, 0);
  calculator.SetDeltaMethod(method);
  calculator.Calc(&curves);
  // The method is tested, not the name, so gains also apply when density is chosen by its number.
  if (method == kDeltaDensity) AddToneGains(profiler, patches.device, curves);
}

// From the measurements, or as a model of the device predicts them.
Patches GetPatches(BVTNRProfiler& profiler, const BVMatrix& device, const BVMatrix& measured,
                   const BVPtr<BVTrafo>& old) {
  Patches patches{device, measured, profiler.NewProfileDataTrafo("DstProfile", kIntentAbsolute)};
  BVMatrix adaptation;
  profiler.ProcessDataOptions(patches.device, patches.measured, adaptation, nullptr);
  const u32 type = patches.measured.GetType();
  if (BVColors::IsCIEType(type) && !BVColors::IsSpectralOrDensityType(type)) {
    // Spectra and densities stay as they are; other CIE colors become Lab.
    patches.measured = ConvertColors(kColorLab, patches.measured);
  }
  if (!patches.model) return patches;
  // Old curves go before the model, so that it predicts the device as it prints with them in use.
  if (old) patches.model = BVPtr<BVTrafo>(new BVTrafoList{old, patches.model}, true);
  // Given both a profile and patches, the patches correct what the profile predicts.
  if (patches.device.GetCols() > 0) {
    patches.model = NewCorrectedTrafo(patches.model.Get(), patches.device, patches.measured);
  }
  // From here on ramps read from the model take the place of the measured patches.
  patches.device = NewLinearizationRamps(patches.model->GetSrcType());
  patches.measured = patches.model->ApplyMatrix(patches.device);
  return patches;
}

void ShapeCurves(BVTNRProfiler& profiler, BVColorLinearization& curves) {
  LimitLinearizationSlope(&curves, profiler.GetNumberOption("LinearizationMinSlope", "0", true),
                          profiler.GetNumberOption("LinearizationMaxSlope", "100", true));
  const BVArray<i32> smoothing(profiler.GetOption("LinearizationSmoothing"));
  // One number is for all channels, in percent: 20 smooths by 0.2. Several go channel by channel;
  // spare numbers are ignored, and channels without one are not smoothed.
  if (smoothing.GetCount() == 1) return SmoothLinearization(&curves, 0.01 * smoothing.GetAt(0));
  for (i32 i = 0; i < std::min(smoothing.GetCount(), curves.GetChannelCount()); ++i) {
    SmoothLinearization(&curves, 0.01 * smoothing.GetAt(i), i);
  }
}

}  // namespace

void BVTNRProfiler::CalcLinearizationDeviceLinkProfile(BVProgress* progress) {
  BVSubProgress part(progress, 0, 1);
  BVPtr<BVTrafo> old = NewProfileDataTrafo("SrcProfile", kIntentAbsolute);
  // Old curves must lead back to their own color space; a profile that leads elsewhere can't be
  // joined on and is ignored.
  if (old && old->GetSrcType() != old->GetDstType(0)) old = nullptr;
  Patches patches = GetPatches(*this, run_.device, run_.measured, old);
  // These refer into patches. SetGrayBalance() may add a model there but doesn't assign the
  // matrices, so both stay valid for the tags below.
  const BVMatrix &device = patches.device, &measured = patches.measured;

  const BVString type = GetOption("LinearizationType", "0");
  BVVector inkLimits = GetVectorOption(*this, "InkLimitChannel", "100 100 100 100", true);
  inkLimits.SetType(BVColors::GetDeviceColorType(inkLimits.GetDim()));
  BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(device.GetType());
  // RefProfile is looked at just when the type names neither gray balance nor "Curves", and even
  // tones are what remains.
  if (type.Find("G7") >= 0 || type.Find("TR015") >= 0) {
    SetGrayBalance(*this, type, inkLimits, patches, *curves);
  } else if (type == "Curves") {
    if (!BVColors::IsDeviceType(measured.GetType()) || measured.GetRows() != device.GetRows()) {
      BVRaise(BVError::ArgErr, kSource, __LINE__, "curves lead to device values, not to colours");
    }
    for (i32 i = 0; i < device.GetRows(); ++i) {
      SetCurve(*curves, i, device, measured, BVError::DivZero);
    }
  } else if (const auto reference = NewProfileDataTrafo("RefProfile", kIntentAbsolute)) {
    // The reference predicts the same tones, and its colors are the aim.
    BVCalcRefColorLinearization(device, measured, device, reference->ApplyMatrix(device), 0)
        .Calc(curves.Get());
  } else {
    SetEvenTones(*this, type, inkLimits, patches, *curves);
  }
  if (old) {
    Log("CalcLinearizationDeviceLinkProfile() update old linearization curves");
    // The new curves come first, as they were found for a device that has the old ones in use.
    BVTrafoList both{curves, old};
    curves = NewLinearizationFromTrafo(&both);
  }
  ShapeCurves(*this, *curves);

  const BVPtr<BVICCProfileAuto> profile = BVNew<BVICCProfileAuto>();
  SetMeasurementTags(*profile, device, measured, kProcessedData);
  SetHeaderAndTags(*profile);
  // The curves do all the work and no channels mix, so a grid of 2 is enough.
  profile->SetTrafos(nullptr, nullptr, curves.Get(), 2, kCurveEntries, kCurveEntries, &part);
  BVPtr<BVTrafo> colors;
  // For other devices or data colors stays null, and the colorants are calculated without a model.
  if (BVColors::IsNColorType(device.GetType()) && BVColors::IsCIEType(measured.GetType())) {
    colors = NewColorInterpolationTrafo(device, measured, kInterpolatePoints);
  }
  CalcColorants(*profile, kSrcColorants, colors);
  CalcColorants(*profile, kDstColorants, colors);
  *result_ = *profile;
}
