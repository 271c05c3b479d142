/*
 * Carries source colour knowledge around the inverse transform of a device link. A stage in front
 * of the inverse returns its input unchanged; its effect is the reference value, and for some
 * stages the black ratio, range or start value, that it sets on the inverse before the colour
 * arrives there. The stages at the end work on the result and compare it with refVector_, which
 * must be set for the same colour beforehand. All this is state kept between calls, so colours
 * have to run through a chain one after the other, and each thread needs its own clone.
 */
#include "link/LinkStages.h"

#include <algorithm>
#include <cmath>

#include "color/separation/InkLimitSeparation.h"
#include "color/space/Colors.h"
#include "device/inverse/InversionStrategies.h"
#include "link/DeviceLinkParams.h"
#include "math/trafo/CloneScope.h"

namespace {

// Above it black counts as full.
constexpr double kFullBlack = 99.6;

// Swaps a held pointer for its clone. Holding nothing counts as success; a failed clone leaves the
// pointer null and answers false, so the half-made copy must be thrown away.
template <class Trafo>
bool CloneInto(BVCloneScope& scope, BVPtr<Trafo>& held) {
  if (!held) return true;
  const BVPtr<BVTrafo> clone = scope.Clone(held.Get());
  held = BVPtr<Trafo>(static_cast<Trafo*>(clone.GetOrNull()), false);
  return clone.GetOrNull() != nullptr;
}

BVVector CutToCMYK(const BVVector& color) {
  BVVector result = color.SubVector(0, 4);
  result.SetType(kColorCMYK);
  return result;
}

// Colours of four or more channels pass untouched, so callers must be ready for six inks as well.
// A gray of 50 becomes black alone: 0, 0, 0, 50.
BVVector MakeCMYK(const BVVector& color) {
  if (color.GetDim() > 3) return color;
  if (color.GetType() != kColorGray) return ConvertColor(kColorCMYK, color);
  return BVVector(4, kColorCMYK, 0, 0, 0, color[0]);
}

// The mean counts only as far as all three inks take part. 60, 50, 40 gives the mean of 50, but
// 90, 60, 10 gives 20, twice the smallest, and a mixture of two inks gives 0.
double GetGray(const BVVector& color) {
  return std::min(color.GetMean(0, 2), 2 * color.GetMin(0, 2));
}

// Two layers of ink, each in parts of 1.
double Overlay(double a, double b) {
  // Parts from 0 to 1 stay in that range: 0.5 over 0.4 gives 0.7, not 0.9.
  return 1 - (1 - a) * (1 - b);
}

}  // namespace

double BVLinkBlack::GetLimit(double black, double limit) const {
  // With the option set, a colour without black gets none, and little black can grow to four times
  // itself at most: 10 allows 40, and from 25 on a limit of 100 is reached.
  return options & BVDeviceLinkParams::kKeepZeroBlack ? std::min(limit, 4 * black) : limit;
}

BVPtr<BVTrafo> BVLinkStage::CloneForThread() {
  BVCloneScope scope;
  // The copy still points at the objects of the original until CloneHeld has replaced them.
  const BVPtr<BVLinkStage> copy = Copy();
  if (!copy->CloneHeld(scope)) return nullptr;
  return copy;
}

bool BVLinkStage::CloneHeld(BVCloneScope& scope) {
  return CloneInto(scope, ref_);
}

bool BVSetRefColorTrafo::CloneHeld(BVCloneScope& scope) {
  // Overrides run the parent's part first and stop at the first failure. A class that adds a
  // pointer with state has to extend this, or threads would share that object.
  return BVLinkStage::CloneHeld(scope) && CloneInto(scope, colorTrafo_);
}

BVVector BVSetRefColorTrafo::PlaceInks(const BVVector& color) const {
  if (inkPlaces_.IsEmpty()) return color;
  BVVector inks(4, kColorCMYK);
  // With places 1 and 3, the colour 30, 70 puts 30 into magenta and 70 into black. The colour
  // needs at least as many channels as there are places.
  for (i32 i = 0; i < inkPlaces_.GetCount(); ++i) inks[inkPlaces_.GetAt(i)] = color[i];
  return inks;
}

BVVector BVSetRefColorTrafo::Apply(const BVVector& in) {
  if (ref_) SetRefColor(PlaceInks(in));
  return in;
}

void BVSetRefColorTrafo::SetRefColor(const BVVector& color) {
  BVInvColorTrafo* inverse = GetInverse<BVInvColorTrafo>();
  if (!inverse) return;
  BVVector device = MakeCMYK(color);
  // The type is compared after the conversion to CMYK, so a gray source also goes through a CMYK
  // transform.
  if (colorTrafo_ && colorTrafo_->GetSrcType() == device.GetType()) {
    device = colorTrafo_->Apply(device);
  }
  inverse->SetRefVector(cutToCMYK_ && device.GetDim() > 4 ? CutToCMYK(device) : device);
}

void BVBlackMinus20SetRefColorTrafo::SetRefColor(const BVVector& color) {
  BVVector device = MakeCMYK(color);
  // Black below 20 ends at 0, not below it: 15 becomes 0 and 50 becomes 30.
  device[3] = std::max(0.0, device[3] - 20);
  BVSetRefColorTrafo::SetRefColor(device);
}

void BVSetBlackOnlyRefColorTrafo::SetRefColor(const BVVector& color) {
  const double black = ConvertColor(kColorGray, color)[0];
  BVSetRefColorTrafo::SetRefColor(BVVector(4, kColorCMYK, 0, 0, 0, black));
}

bool BVCMYKPlusKSetRefColorTrafo::CloneHeld(BVCloneScope& scope) {
  return BVSetRefColorTrafo::CloneHeld(scope) && CloneInto(scope, chain_);
}

void BVCMYKPlusKSetRefColorTrafo::SetRefColor(const BVVector& color) {
  BVInvColorTrafo* inverse = GetInverse<BVInvColorTrafo>();
  if (!inverse) return;
  BVVector device = color;
  if (chain_) {
    const bool hasBlack = color.GetDim() > 3;
    // The chain sees the colour without black, so whatever black it returns stems from the other
    // inks alone.
    if (hasBlack) device[3] = 0;
    device = chain_->Apply(device);
    if (hasBlack && device.GetDim() > 3) {
      // The gray in the chain's result already stands for part of the source's black. With 30, 20,
      // 25, 5 from the chain and a source black of 60, black becomes the greater of 5 and 60 - 20,
      // thus 40.
      device[3] = std::max(device[3], color[3] - device.GetMin(0, 2));
    }
  }
  BVSetRefColorTrafo::SetRefColor(device);
  inverse->SetStartVector(device);
}

void BVCompensateTACSetRefColorTrafo::SetRefColor(const BVVector& color) {
  BVSetRefColorTrafo::SetRefColor(color);
  BVInvColorTrafoKeepSeparation* inverse = GetInverse<BVInvColorTrafoKeepSeparation>();
  if (!inverse || color.GetDim() < 4) return;
  // The product is 1 for three full inks and 0 as soon as one is missing, so only real three-ink
  // mixtures get more black.
  const double mixture = color[0] * color[1] * color[2] * 1e-6, black = color[3] / 100;
  const double added = mixture * mixture * (1 - black) * level_;
  // At level 50, the colour 80, 80, 80, 20 has a mixture of 0.512 and adds about 10.5, which lifts
  // black from 20 to about 28.4. Full black stays full.
  inverse->SetBlackRatio(GetGray(color), 100 - (100 - added) * (1 - black));
}

void BVInkControlSetRefColorTrafo::SetRefColor(const BVVector& color) {
  BVSetRefColorTrafo::SetRefColor(color);
  BVInvColorTrafoKeepSeparation* inverse = GetInverse<BVInvColorTrafoKeepSeparation>();
  if (!inverse) return;
  double gray = 0, black = color[0];
  if (color.GetType() != kColorGray) {
    // Reckons with the inks after the inverse's own limit, so that gray and black start from
    // amounts within it.
    const BVVector device = inverse->LimitDevice(MakeCMYK(color));
    gray = GetGray(device);
    black = device[3];
  }
  // Taken from the source's black, before the steps below raise it.
  const double limit = black_.GetLimit(black, 100);
  // Light grays keep their inks longer.
  double replaced = gray - black;
  // A difference up to 25 replaces nothing, 40 counts as 30, and from 50 on it counts in full,
  // without a jump at 50.
  if (replaced < 50) replaced = 2 * replaced - 50;
  replaced = std::min(replaced * black_.replaceCMY, 100 - black);
  if (replaced > 0) {
    black += replaced;
    gray -= replaced;
  }
  const double more = gray / 100 - (1 - black_.addBlack);
  // With addBlack 0.5, a gray of 70 lies 0.2 above the threshold and lifts a black of 20 by a
  // fifth of what is missing, to 36.
  if (more > 0) black += (100 - black) * more;
  // Uses the black as raised above, so both additions can build on each other.
  const double under = black / 100 - (1 - black_.addCMY);
  if (under > 0) gray += (100 - gray) * under;
  inverse->SetBlackRatio(std::clamp(gray, 0.0, 100.0), std::clamp(black, 0.0, limit));
}

BVVector BVInkSavingSetRefColorTrafo::CalcSavedColor(const BVVector& color) {
  if (color.GetDim() < 4) return color;
  static BVColorSeparationBase plain;  // one for all: it has no state
  const double most = std::min(plain.CalcGrayBlack(plain.CMYK2CMY(color)), 100.0);
  // A colour without gray leaves nothing to take a share of, and the test avoids a division by
  // zero.
  double share = most > 0 ? color[3] / most : 0;
  if (share < 1 && black_.replaceCMY > 0) {
    const double start = std::clamp(100 * (1 - black_.replaceCMY), 0.0, 100.0);
    const double dark = color[3] + std::min({color[0], 0.8 * color[1], 0.6 * color[2]});
    // Dark colours move towards full black. With replaceCMY 0.5 the rise starts at 50: for 80, 80,
    // 80, 20 the darkness is 20 + 48 = 68, so 0.36 of the missing share is added.
    share += (1 - share) * std::clamp((dark - start) / 50, 0.0, 1.0);
  }
  BVVector result = color;
  result[3] = 100 * share;
  return result;
}

void BVInkSavingSetRefColorTrafo::SetRefColor(const BVVector& color) {
  BVInvColorTrafoBlackAmount* inverse = GetInverse<BVInvColorTrafoBlackAmount>();
  if (!inverse) return;
  const BVVector device = inverse->LimitDevice(MakeCMYK(color));
  // The black of this reference is a share in percent, not an amount of ink; the range set below
  // is in amounts.
  BVSetRefColorTrafo::SetRefColor(CalcSavedColor(color));
  inverse->SetStartVector(color);
  // Black that the source already has stays allowed even above maxBlack: with 60 as maximum and 75
  // in the colour the range ends at 75, unless the keep-zero option lowers it.
  inverse->SetBlackRange(0, black_.GetLimit(device[3], std::max(black_.maxBlack, device[3])));
}

BVOverlaySeparationSetRefColorTrafo::BVOverlaySeparationSetRefColorTrafo(
    const BVPtr<BVColorSeparationBase>& separation, const BVLinkBlack& black,
    const BVPtr<BVInvColorTrafo>& inverse)
    : BVSetRefColorTrafo(inverse), separation_(separation), black_(black) {
  if (!separation_) {
    // The fourth power brings the start down fast: 0.5 gives 6.25 and 0.8 gives 0.16.
    const double start = 100 * std::pow(1 - black.replaceCMY, 4);
    separation_ = BVNew<BVSmoothSeparation>(BVVector(), 2, start, 100, 400);
  }
}

void BVOverlaySeparationSetRefColorTrafo::SetRefColor(const BVVector& color) {
  BVInvColorTrafoPreferBlack* inverse = GetInverse<BVInvColorTrafoPreferBlack>();
  if (!inverse) return;
  BVVector device = color;
  if (color.GetDim() > 3) {
    const double before = color[3];
    const double limit = black_.GetLimit(before, std::max(black_.maxBlack, before));
    const BVVector cmy(3, kColorCMY, color[0], color[1], color[2]);
    const double separated = separation_->CMY2CMYK(cmy)[3] / 100;
    // Near 1 the replacement grows up to twice what the separation gives.
    const double replace = black_.replaceCMY, more = black_.addBlack;
    // The pieces join: 0.8 stays 0.8, 0.9 gives 1, 0.95 gives 1.5 and 1 gives 2.
    const double factor = replace > 0.9   ? (replace - 0.9) * 10 + 1
                          : replace > 0.8 ? (replace - 0.8) * 2 + 0.8
                                          : replace;
    double black = before / 100;
    // A negative part takes black away instead: -0.5 with a separated black of 0.4 leaves 80% of
    // it.
    black = factor >= 0 ? Overlay(factor * separated, black) : black * (1 + replace * separated);
    // The product with the source's black means that a colour without black gets none here,
    // whatever its gray.
    black = more >= 0 ? Overlay(color.GetMean(0, 2) * more * before / 10000, black)
                      : black * (1 + more);
    black = std::clamp(100 * black, 0.0, limit);
    device[3] = black;
    // The other inks make room for it.
    const double total = color.GetSum(), newTotal = device.GetSum();
    if (newTotal > total && total > black) {
      // Keeps the sum of inks. If 90, 80, 80, 10 gets a black of 50, the others shrink by (260 -
      // 50) / (300 - 50) = 0.84 to 210, and the sum is 260 again. The scaling hits black too, so
      // it is put back afterwards.
      device *= (total - black) / (newTotal - black);
      device[3] = black;
    }
    BVColors::ClipColor(device);
    inverse->SetBlackLimits(0, device[3]);
  }
  BVSetRefColorTrafo::SetRefColor(device);
}

bool BVPCSSetRefColorTrafo::CloneHeld(BVCloneScope& scope) {
  return BVSetRefColorTrafo::CloneHeld(scope) && CloneInto(scope, toDevice_) &&
         CloneInto(scope, exception_);
}

void BVPCSSetRefColorTrafo::SetRefColor(const BVVector& color) {
  BVVector device = toDevice_ ? toDevice_->Apply(color) : color;
  if (exception_ && refVector_.GetDim() > 0) {
    const u32 flags = exception_->GetFlags();
    // Purify is off for this call only; the flags are restored because the exception object keeps
    // them for its later uses.
    exception_->SetFlags(flags & ~BVExceptionFlags::Purify);
    device = exception_->ApplyExceptions(refVector_, device);
    exception_->SetFlags(flags);
  }
  BVSetRefColorTrafo::SetRefColor(device);
}

bool BVPCSSetNormalizedCMYKRefColorTrafo::CloneHeld(BVCloneScope& scope) {
  return BVSetRefColorTrafo::CloneHeld(scope) && CloneInto(scope, toDevice_);
}

BVVector BVPCSSetNormalizedCMYKRefColorTrafo::Apply(const BVVector& in) {
  // The input is a colour here and not inks, so PlaceInks must not touch it; SetRefColor applies
  // it to the reference vector instead.
  if (ref_) SetRefColor(in);
  return in;
}

void BVPCSSetNormalizedCMYKRefColorTrafo::SetRefColor(const BVVector& color) {
  BVVector reference = refVector_.GetDim() > 0 ? PlaceInks(refVector_) : refVector_;
  BVInvColorTrafo* inverse = GetInverse<BVInvColorTrafo>();
  if (inverse && toDevice_) {
    const BVVector device = toDevice_->Apply(color);
    inverse->SetStartVector(device);
    if (reference.GetDim() > 3 && device.GetDim() > 3) {
      const BVVector source = CutToCMYK(reference);
      BVVector inks = CutToCMYK(device);
      inks[3] = black_.GetLimit(source[3], inks[3]);
      // Compares black to gray by cross products, which needs no division when black is 0. Source
      // gray 20 with black 40 against gray 30 with black 30 gives 1200 >= 600, so the source wins;
      // it also wins a tie.
      if (inks.GetMin(0, 2) * source[3] >= source.GetMin(0, 2) * inks[3]) inks = source;
      // Only the first four channels are replaced, so further inks of the source stay in the
      // reference.
      for (i32 i = 0; i < 4; ++i) reference[i] = inks[i];
    }
  }
  if (reference.GetDim() > 0) BVSetRefColorTrafo::SetRefColor(reference);
}

bool BVDLClipColorTrafo::CloneHeld(BVCloneScope& scope) {
  return BVLinkStage::CloneHeld(scope) && CloneInto(scope, inkLimit_) &&
         CloneInto(scope, exception_);
}

void BVDLClipColorTrafo::SetRefVector(const BVVector& vector) {
  BVLinkStage::SetRefVector(vector);
  if (exception_) exception_->SetRefVector(vector);
  // Reset first, or a colour with fewer than four channels would inherit the limit of the one
  // before.
  blackLimit_ = 100;
  if (vector.GetDim() < 4) return;
  // Amounts to the black plus a quarter of the other inks: 40, 40, 20, 20 allows 20 + 25 = 45.
  const double black = std::min(100.0, 0.75 * vector[3] + 0.25 * vector.GetSum());
  blackLimit_ = 100 * blackCurve_.Apply(black / 100);
  if (inkLimit_ && blackLimit_ < 100) {
    const BVVector& limits = inkLimit_->GetChannelLimits();
    // The limit is worked out here, so a new ink limit or black curve takes effect with the next
    // reference vector.
    if (limits.GetDim() > 3) blackLimit_ = std::max(blackLimit_, limits[3]);
  }
}

BVVector BVDLClipColorTrafo::Apply(const BVVector& in) {
  BVVector result = exception_ ? exception_->Apply(in) : in;
  if (!inkLimit_) return result;
  // Black is cut before the ink limit, which then sees the inks that will really be used. Without
  // an ink limit neither step happens.
  if (result.GetDim() > 3 && refVector_.GetDim() > 3) result[3] = std::min(result[3], blackLimit_);
  return inkLimit_->Apply(result);
}

i32 BVDLMergeTrafo::GetDstDim(i32 srcDim) const {
  return ref_ ? ref_->GetDstDim(srcDim) : srcDim;
}

u32 BVDLMergeTrafo::GetDstType(u32 srcType) const {
  return ref_ ? ref_->GetDstType(srcType) : srcType;
}

BVVector BVDLMergeTrafo::Apply(const BVVector& in) {
  // The held transform must end in the type that the chain delivers, or its result could not take
  // the place of `in`.
  if (!ref_ || ref_->GetDstType(0) != in.GetType()) return in;
  const i32 channels = ref_->GetSrcDim(), all = refVector_.GetDim();
  if (channels < 1 || channels > all) return in;
  constexpr double kEmpty = 0.1;
  if (channels < all && refVector_.GetMax(channels, all - 1) > kEmpty) return in;
  BVVector source = refVector_.SubVector(0, channels);
  source.SetType(ref_->GetSrcType());
  // Converts the source itself; what the chain made of it is dropped.
  return ref_->Apply(source);
}

BVVector BVFullBlackColorTrafo::Apply(const BVVector& in) {
  if (refVector_.GetType() != kColorCMYK || in.GetType() != kColorCMYK) return in;
  const BVVector full(4, kColorCMYK, 100, 100, 100, 100);
  return Distance(refVector_, full) < 0.1 ? full : in;
}

BVVector BVPreProcessColorTrafo::Apply(const BVVector& in) {
  // Hands over the colour before its black is cut, since the end stage needs the full amount. This
  // stage therefore has to run first for each colour.
  if (BVRefTrafo* post = BVCast<BVRefTrafo>(ref_.GetOrNull())) post->SetRefVector(in);
  if (in.GetDim() < 4) return in;
  BVVector result = in;
  if (flags_ & BVExceptionFlags::BlackOverprint && in[3] > kFullBlack) {
    const double gray = in.GetMin(0, 2);
    // Full black is replaced by a little that follows the gray below it: 50 gives 20, 100 gives
    // 80, and black alone gives 0.
    result[3] = gray * gray * 0.008;
  } else {
    result[3] = std::min(in[3], level_);
  }
  return result;
}

BVVector BVPostProcessColorTrafo::Apply(const BVVector& in) {
  if (in.GetDim() < 4 || refVector_.GetDim() < 4) return in;
  BVVector result = in;
  const double black = refVector_[3];
  if (flags_ & (BVExceptionFlags::BlackOverprint | BVExceptionFlags::Preserve100Black) &&
      black >= kFullBlack) {
    result[3] = 100;
    for (i32 i = 0; i < 3; ++i) {
      // Inks that the source does not use are cleared, so pure black text prints with black only.
      if (refVector_[i] <= 0) result[i] = 0;
    }
    return result;
  }
  if (level_ >= 100 || black <= level_) return in;
  const double level = blackCurve_.Apply(level_ / 100);
  // The part of the way from the level to full black, measured on the curve. With a level of 80, a
  // source black of 90 and a straight curve it is 0.5, so a result of 60 becomes 80. If the curve
  // is already full at the level, the plain proportion is used to avoid dividing by zero.
  const double part = level < 1 ? (blackCurve_.Apply(black / 100) - level) / (1 - level)
                                : (black - level_) / (100 - level_);
  result[3] += part * (100 - result[3]);
  return result;
}
