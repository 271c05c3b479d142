/*
 * Replaces neutral entries in the three tables B2A0, B2A1 and B2A2 of a profile. SetProfile has to
 * come first, because it finds the black that Apply and FilterColor use. Apply keeps the flags,
 * builds a black-only link where grays are wanted in black ink, and then runs the tables, for
 * whose entries FilterColor decides.
 */
#include "link/FilterLabGrayToPureBlack.h"

#include <cmath>

#include "base/core/Progress.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "device/inverse/AutoSeparation.h"
#include "link/DeviceLink.h"
#include "link/ExceptionFlags.h"

void BVFilterLabGrayToPureBlack::SetProfile(BVICCProfile* profile, bool takeOver) {
  BVFilterICCProfile::SetProfile(profile, takeOver);
  const u32 type = profile_->GetColorSpace();
  if (type == kColorRGB) {
    black_ = profile_->CalcDeviceBlack(kIntentPerceptual);
    // RGB has no black ink, so its darkest colour is made neutral by equal channels: 6, 3, 0
    // becomes 3, 3, 3.
    black_.Fill(black_.GetMean());
  } else {
    black_ = BVColors::GetBlack(type, BVColors::kBlackInk);
  }
}

void BVFilterLabGrayToPureBlack::Apply(u32 exceptionFlags, BVProgress* progress) {
  flags_ = exceptionFlags;
  // A transform from an earlier call may belong to another profile or other flags.
  toBlack_ = nullptr;
  if (!profile_) return;
  BVSubProgress part(progress, 0, 1);
  part.StepTo(0.4);
  if (flags_ & BVExceptionFlags::LinearizeGray &&
      BVColors::GetChannelCount(profile_->GetColorSpace()) > 3) {
    BVDeviceLinkParams params;
    params.linkType = kLinkBlackOnly;
    params.SetRendering(kIntentMinimumCompression);
    // The profile is on both sides, so the link takes device values to device values of the same
    // printer.
    params.SetSrcProfile(profile_.Get());
    params.SetDstProfile(profile_.Get());
    params.SetDstBlack(black_, 100, kBlackPointLock);
    params.SetModes(-1, 0);  // there are few neutral colours in a table
    toBlack_ = NewDeviceLinkTrafo(params, &part);
  }
  const struct {
    u32 signature;
    double end;
  } tables[] = {{FourCC("B2A0"), 0.6}, {FourCC("B2A1"), 0.8}, {FourCC("B2A2"), 1}};
  for (const auto& table : tables) {
    part.StepTo(table.end);
    FilterLutTagValues(table.signature, true, &part);
  }
}

BVVector BVFilterLabGrayToPureBlack::FilterColor(const BVVector& color, const BVVector& result) {
  if (!BVColors::IsCIEType(color.GetType())) return BVVector();
  const BVVector lch = ConvertColor(kColorLCh, color);
  // Chroma above 1 is no longer neutral; the empty vector stands for no replacement.
  if (lch[1] > 1) return BVVector();
  // Asked before the grays, so that with both flags the darkest colour becomes exactly black_.
  if (flags_ & BVExceptionFlags::PureBlack && std::fabs(lch[0]) <= 1) return black_;
  if (!(flags_ & BVExceptionFlags::LinearizeGray)) return BVVector();
  // The link expects the device values of the table, not the colour that led to them.
  if (toBlack_) return toBlack_->Apply(result);
  if (result.GetDim() < 3) return BVVector();
  BVVector gray = result;
  // With three channels a gray is made of equal parts: 120, 126, 132 becomes 126 three times.
  gray.Fill(result.GetMean(0, 2), 0, 2);
  return gray;
}
