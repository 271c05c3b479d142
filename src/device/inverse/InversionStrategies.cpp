/*
 * Lets a colour search move a few parameters instead of the inks themselves, each strategy with
 * its own link between the two. DeviceToParam turns a start value into parameters, ParamToDevice
 * makes a device value of them, and CalcError clips them, measures that value and hands the
 * changed parameters back to the search. What the parameters do not tell, such as a fixed black or
 * further inks, comes from the reference, so SetRefVector prepares the state that the conversions
 * read. SetRefTrafo comes before it, as it sets a default reference.
 */
#include "device/inverse/InversionStrategies.h"

#include <algorithm>

#include "base/core/Error.h"
#include "color/space/Colors.h"
#include "device/gamut/CIESeparation.h"

namespace {

double ClampBetween(double value, double a, double b) {
  return std::clamp(value, std::min(a, b), std::max(a, b));
}

BVVector GetFirst(const BVVector& color, i32 count) {
  BVVector result = color.SubVector(0, std::min(count, color.GetDim()));
  result.SetType(0);
  return result;
}

double GetGray(const BVVector& color) {
  // The part that all three inks share, which black can replace: 40, 35 and 45 have 35.
  return color.GetMin(0, 2);
}

// The part of a device value that separations know.
BVVector GetProcessInks(const BVVector& device) {
  if (device.GetDim() <= 4) return device;
  BVVector result = GetFirst(device, 4);
  // GetFirst cleared the type, and the conversions that follow go by it.
  result.SetType(kColorCMYK);
  return result;
}

BVVector AsCMY(const BVVector& parameters) {
  BVVector result = parameters;
  result.SetType(kColorCMY);
  return result;
}

void SetInks(BVVector& device, const BVVector& inks) {
  for (i32 i = 0; i < inks.GetDim(); ++i) device[i] = inks[i];
}

// One for all: it has no state.
BVColorSeparationBase& GetPlainSeparation() {
  static BVColorSeparationBase separation(kColorCMYK, kColorCMYK);
  return separation;
}

}  // namespace

void BVParametricInvColorTrafo::SetRefTrafo(BVTrafo* trafo, bool takeOver) {
  BVInvColorTrafo::SetRefTrafo(trafo, takeOver);
  // Belongs to the former transform, and SetRefVector builds a new one just where it finds none,
  // so this has to come before that call.
  extraInks_ = nullptr;
  if (ref_) {
    const u32 type = GetDstType(0);
    SetRefVector((BVColors::GetWhite(type) + BVColors::GetBlack(type, BVColors::kFourInks)) * 0.5);
  }
  SetStartStep(0);
}

void BVParametricInvColorTrafo::SetRefVector(const BVVector& vector) {
  BVInvColorTrafo::SetRefVector(vector);
  refDevice_ = ConvertColor(GetDstType(0), vector);
  limitedRef_ = LimitDevice(refDevice_);
  // A device value tells the further inks itself, and many searches begin with one.
  const bool isDevice = limitedRef_.GetType() == refVector_.GetType();
  if (isDevice || extraInks_ || !ref_ || ref_->GetSrcDim() <= 4) return;
  const BVPtr<BVCIESeparation> inks = BVNew<BVCIESeparation>();
  inks->Calc(ref_.Get());
  extraInks_ = inks;
}

BVVector BVParametricInvColorTrafo::ClipParams(const BVVector& parameters) const {
  BVVector result = parameters;
  result.Clip(0, refDevice_.GetType() == kColorRGB ? 255 : 100);
  return result;
}

BVVector BVParametricInvColorTrafo::GetInitialGuess() {
  if (extraInks_ && limitedRef_.GetType() != refVector_.GetType()) {
    const BVVector needed = extraInks_->Apply(target_);
    for (i32 i = 4; i < std::min(needed.GetDim(), refDevice_.GetDim()); ++i) {
      const double t = needed[i];
      // At least the estimated need t; a reference above it counts up to a margin that is 20 at t
      // = 0 and nothing at t = 100. For t = 20 and a reference of 60 the cap is 26 + 20 - 2 = 44.
      // Reading refDevice_ and writing limitedRef_ keeps one colour from affecting the next.
      limitedRef_[i] =
          refDevice_[i] > t ? std::min(refDevice_[i], 1.3 * t + 20 - 0.005 * t * t) : t;
    }
  }
  const BVVector start = start_.GetDim() ? start_ : ParamToDevice(DeviceToParam(limitedRef_));
  return LimitDevice(ConvertColor(GetDstType(0), start));
}

double BVParametricInvColorTrafo::CalcError(BVVector& residuals, BVVector& parameters) {
  parameters = ClipParams(parameters);
  const BVVector device = ParamToDevice(parameters);
  BVVector limited = LimitDevice(device);
  if (limited == device) return CalcLimitedError(residuals, limited);
  // The distance is squared: with a precision of 0.1, a move below about 0.22 leaves the
  // parameters alone. Beyond it they get the difference of two conversions, so an inexact way back
  // from device to parameters adds no shift of its own. The sum may leave the range and is clipped
  // again.
  if (SquaredDistance(limited, device) > 0.5 * GetPrecision()) {
    // The search goes on from where the limits allow it.
    parameters += DeviceToParam(limited) - DeviceToParam(device);
    parameters = ClipParams(parameters);
  }
  return CalcDeviceError(residuals, limited);
}

BVVector BVParametricInvColorTrafo::WithInks(const BVVector& parameters) const {
  BVVector device = limitedRef_;
  SetInks(device, parameters);
  return device;
}

BVVector BVInvColorTrafoOptimizeBlack::DeviceToParam(const BVVector& device) {
  return BVVector::Of(device[3]);
}

BVVector BVInvColorTrafoOptimizeBlack::ParamToDevice(const BVVector& parameters) {
  BVVector device = ConvertColor(GetDstType(0), refVector_);
  if (device.GetDim() > 3) device[3] = parameters[0];
  return device;
}

BVVector BVInvColorTrafoOptimizeCMY::DeviceToParam(const BVVector& device) {
  return GetFirst(device, 3);
}

BVVector BVInvColorTrafoNoBlack::DeviceToParam(const BVVector& device) {
  return GetFirst(device, 3);
}

BVVector BVInvColorTrafoNoBlack::ParamToDevice(const BVVector& parameters) {
  BVVector device = WithInks(parameters);
  if (device.GetDim() > 3) device[3] = 0;
  return device;
}

void BVInvColorTrafoChannels::AddChannel(i32 channel) {
  // A channel listed twice would be two parameters for one ink, and the later would overwrite the
  // earlier in ParamToDevice.
  if (channels_.Find(channel) < 0) channels_.Add(channel);
}

void BVInvColorTrafoChannels::SetChannels(const BVArray<i32>& channels) {
  ClearChannels();
  for (const i32 channel : channels) AddChannel(channel);
}

BVVector BVInvColorTrafoChannels::DeviceToParam(const BVVector& device) {
  BVVector parameters(channels_.GetCount());
  for (i32 i = 0; i < parameters.GetDim(); ++i) parameters[i] = device[channels_.GetAt(i)];
  return parameters;
}

BVVector BVInvColorTrafoChannels::ParamToDevice(const BVVector& parameters) {
  BVVector device = limitedRef_;
  for (i32 i = 0; i < parameters.GetDim(); ++i) device[channels_.GetAt(i)] = parameters[i];
  return device;
}

BVPtr<BVInvColorTrafo> BVInvColorTrafoSeparation::Copy() const {
  BVPtr<BVInvColorTrafoSeparation> copy = BVNew<BVInvColorTrafoSeparation>(*this);
  if (!separation_) return copy;
  const BVPtr<BVTrafo> separation = separation_->CloneForThread();
  copy->separation_ =
      BVPtr<BVColorTrafo>(static_cast<BVColorTrafo*>(separation.GetOrNull()), false);
  return copy->separation_ ? BVPtr<BVInvColorTrafo>(copy) : nullptr;
}

BVVector BVInvColorTrafoSeparation::DeviceToParam(const BVVector& device) {
  const BVVector inks = GetProcessInks(device);
  return separation_ ? separation_->Convert(kColorCMY, inks) : ConvertColor(kColorCMY, inks);
}

BVVector BVInvColorTrafoSeparation::ParamToDevice(const BVVector& parameters) {
  const BVVector cmy = AsCMY(parameters);
  const BVVector cmyk =
      separation_ ? separation_->Convert(kColorCMYK, cmy) : ConvertColor(kColorCMYK, cmy);
  if (refDevice_.GetDim() < 4) return cmyk;
  BVVector device = refDevice_;
  SetInks(device, cmyk);
  return device;
}

double BVInvColorTrafoSeparation::CalcError(BVVector& residuals, BVVector& parameters) {
  // The parameters are CMY whatever the device is, so their range is fixed here; limits are not
  // fed back into them as in the base class.
  parameters.Clip(0, 100);
  BVVector device = ParamToDevice(parameters);
  return CalcDeviceError(residuals, device);
}

BVVector BVInvColorTrafoBlackAmount::DeviceToParam(const BVVector& device) {
  return GetPlainSeparation().Convert(kColorCMY, GetProcessInks(device));
}

BVVector BVInvColorTrafoBlackAmount::ParamToDevice(const BVVector& parameters) {
  BVVector device = WithInks(parameters);
  if (device.GetDim() < 4) return device;
  const BVVector cmy = AsCMY(parameters);
  // The black of the reference is a percentage of the gray black: 50 with a gray black of 60 gives
  // 30, before the bounds act.
  const double black = limitedRef_[3] * 0.01 * GetPlainSeparation().CalcGrayBlack(cmy);
  SetInks(device,
          GetPlainSeparation().AddBlack(cmy, ClampBetween(black, lowestBlack_, highestBlack_)));
  return device;
}

void BVInvColorTrafoPreferBlack::SetRefVector(const BVVector& vector) {
  BVVector reference = vector;
  if (reference.GetDim() > 3) {
    // Black can grow at most by the gray that it replaces. Inks of 40, 35 and 45 with a black of
    // 30 allow up to 65: with a maximum of 100, a minimum of 50 raises black to 50, and a minimum
    // of 80 raises it to just 65.
    reference[3] = ClampBetween(
        reference[3], std::min(GetGray(reference) + reference[3], refMaximum_), refMinimum_);
  }
  BVParametricInvColorTrafo::SetRefVector(reference);
}

BVVector BVInvColorTrafoPreferBlack::DeviceToParam(const BVVector& device) {
  return GetPlainSeparation().Convert(kColorCMY, GetProcessInks(device));
}

BVVector BVInvColorTrafoPreferBlack::ParamToDevice(const BVVector& parameters) {
  BVVector device = limitedRef_;
  if (refVector_.GetDim() <= 3) return device;
  const BVVector cmy = AsCMY(parameters);
  BVColorSeparationBase& separation = GetPlainSeparation();
  const double black =
      ClampBetween(refVector_[3], separation.CalcMaxBlack(cmy), separation.CalcGrayBlack(cmy));
  SetInks(device, separation.AddBlack(cmy, ClampBetween(black, limitA_, limitB_)));
  return device;
}

void BVInvColorTrafoKeepSeparation::SetBlackRatio(double gray, double black) {
  blackRatio_ = gray + black == 0 ? 0 : black / (gray + black);
}

void BVInvColorTrafoKeepSeparation::SetRefVector(const BVVector& vector) {
  if (mode_ > 1) BVRaise(BVError::ArgErr, "BVInvColorTrafo", __LINE__);
  BVParametricInvColorTrafo::SetRefVector(vector);
  const BVVector& ref = limitedRef_;
  const double least = GetGray(ref);
  // Mode 1 takes the mean of the inks, but at most twice the least: 20, 40 and 60 give 40, where
  // mode 0 takes 20.
  const double gray = mode_ == 0 ? least : std::min(ref.GetMean(0, 2), 2 * least);
  SetBlackRatio(gray, ref.GetDim() > 3 ? ref[3] : gray);
}

BVVector BVInvColorTrafoKeepSeparation::DeviceToParam(const BVVector& device) {
  BVVector parameters(3, kColorCMY);
  for (i32 i = 0; i < std::min(device.GetDim(), 3); ++i) {
    parameters[i] = device.GetDim() > 3 ? (device[i] + device[3]) * 0.5 : device[i];
  }
  return parameters;
}

BVVector BVInvColorTrafoKeepSeparation::ParamToDevice(const BVVector& parameters) {
  BVVector device = limitedRef_;
  if (device.GetDim() <= 3) {
    for (i32 i = 0; i < device.GetDim(); ++i) device[i] = parameters[i];
    return device;
  }
  // For parameters 30, 40, 50 and a ratio of 0.5, mode 0 gives a black of 2 x 0.5 x 30 = 30 and
  // inks of 30, 50, 70. Mode 1 takes the least of 60, 45 and 40, so black is 40 and the inks are
  // 20, 40, 60.
  const double least = GetGray(parameters), q = blackRatio_;
  // Where black is full the other inks make the rest.
  const double black = std::min(100.0, mode_ == 0 ? 2 * q * least
                                                  : std::min({4 * q * least, (q + 1) * least,
                                                              2 * q * parameters.GetMean(0, 2)}));
  // Black is at most twice the least parameter while the ratio is at most 1, so no ink falls below
  // zero.
  for (i32 i = 0; i < 3; ++i) device[i] = 2 * parameters[i] - black;
  device[3] = black;
  return device;
}

void BVInvColorTrafoOptimizeCMYK::SetRefVector(const BVVector& vector) {
  BVParametricInvColorTrafo::SetRefVector(vector);
  blackRatio_ = BlackShare(refDevice_, -1);
}

BVVector BVInvColorTrafoOptimizeCMYK::ClipParams(const BVVector& parameters) const {
  if (refDevice_.GetDim() < 4) return BVParametricInvColorTrafo::ClipParams(parameters);
  // Parameters are changes from the reference, and ink may also pass to or from black, which
  // widens the range. An ink of 40 with a black of 30 and a ratio of 0.5 may change by -55 to 75.
  const double room = refDevice_[3] * blackRatio_;
  BVVector result = parameters;
  for (i32 i = 0; i < 3; ++i) {
    result[i] = ClampBetween(result[i], -refDevice_[i] - room, 100 - refDevice_[i] + room);
  }
  return result;
}

BVVector BVInvColorTrafoOptimizeCMYK::DeviceToParam(const BVVector& device) {
  if (refDevice_.GetDim() < 4) return device;
  const BVVector change = device - refDevice_;
  // Black counts in each ink, because ParamToDevice takes from the inks what it adds to black, and
  // the sums stay.
  return BVVector::Of(change[0] + change[3], change[1] + change[3], change[2] + change[3]);
}

BVVector BVInvColorTrafoOptimizeCMYK::ParamToDevice(const BVVector& parameters) {
  if (refDevice_.GetDim() < 4) return parameters;
  BVVector device = refDevice_;
  for (i32 i = 0; i < 3; ++i) device[i] += parameters[i];
  // From a reference of 40, 35, 45, 30 with a ratio of 0.5, changes of 10 in each ink raise the
  // least by 10: 5 of it go to black, and the result is 45, 40, 50, 35. The bounds keep black
  // between 0 and 100.
  const double gray = blackRatio_ * ClampBetween(GetGray(device) - GetGray(refDevice_), -device[3],
                                                 100 - device[3]);
  for (i32 i = 0; i < 3; ++i) device[i] -= gray;
  device[3] += gray;
  return device;
}

BVVector BVInvColorTrafoBalanceColorants::ClipParams(const BVVector& parameters) const {
  const double most = BVColors::GetChannelMax(limitedRef_.GetType(), 0);
  BVVector result = parameters;
  if (isFree_) {
    result.Clip(-most, 2 * most);
    return result;
  }
  const double sum = limitedRef_.GetSum(0, 2);
  result.Clip(0, most);
  for (i32 i = 0; i < 2; ++i) {
    // With a sum of 150 and 20 in the other ink, 130 are left; this ink has to take at least 30,
    // or the third would exceed 100. The second pass uses the first ink as already corrected.
    const double rest = sum - result[1 - i];  // for this ink and the third one
    result[i] = std::clamp(ClampBetween(result[i], rest - most, rest), 0.0, most);
  }
  return result;
}

BVVector BVInvColorTrafoBalanceColorants::LimitDevice(const BVVector& device) {
  if (!isFree_) return BVParametricInvColorTrafo::LimitDevice(device);
  return limit_ ? limit_->Apply(device) : device;
}

BVVector BVInvColorTrafoBalanceColorants::DeviceToParam(const BVVector& device) {
  return GetFirst(device, 2);
}

BVVector BVInvColorTrafoBalanceColorants::ParamToDevice(const BVVector& parameters) {
  BVVector device = limitedRef_;
  // The third ink takes what the first two leave of the sum: 60 and 45 of 150 leave 45.
  device[2] = limitedRef_.GetSum(0, 2) - parameters[0] - parameters[1];
  SetInks(device, parameters);
  return device;
}

double BVInvColorTrafoBalanceColorants::CalcError(BVVector& residuals, BVVector& parameters) {
  parameters = ClipParams(parameters);
  BVVector device = ParamToDevice(parameters);
  return CalcDeviceError(residuals, device);
}
