// Rewrites the tables of a finished profile: inks are limited, channels change places, black points
// move. A table is never changed in place but replaced, so that transforms made before keep theirs.
// Tables in the form of version 4 become such of 16 bits. What a profile does not have is left out
// in silence.
#pragma once

#include "base/core/Templates.h"
#include "icc/profile/ICCProfile.h"

class BVChannelOrderTrafo;
class BVProgress;

// Passes curves or grid points through a transform; derived classes decide what becomes of a grid
// point.
class BVFilterICCProfile {
 public:
  BVFilterICCProfile() = default;
  BVFilterICCProfile(const BVFilterICCProfile&) = delete;
  BVFilterICCProfile& operator=(const BVFilterICCProfile&) = delete;
  virtual ~BVFilterICCProfile();

  virtual void SetProfile(BVICCProfile* profile, bool takeOver);
  virtual void SetTrafo(BVTrafo* trafo, bool takeOver);

  // The curves on the side where colours go in, or of the results. They get 256 samples at least.
  virtual void FilterLutTag(u32 signature, bool inputSide);
  // With `throughCurves` FilterColor sees colours as they are outside the table, else what the grid
  // itself goes from and to.
  virtual void FilterLutTagValues(u32 signature, bool throughCurves,
                                  BVProgress* progress = nullptr);

 protected:
  virtual BVVector FilterChannels(const BVVector& color);  // each one while the others are 0
  // The new result for a colour; an empty one leaves it as it is.
  virtual BVVector FilterColor(const BVVector& color, const BVVector& result);

  BVPtr<BVICCProfile> profile_;
  BVPtr<BVTrafo> trafo_;
};

// The tables of a device's profile, by the number of their intent.
inline constexpr u32 kTablesFromDevice[] = {FourCC("A2B0"), FourCC("A2B1"), FourCC("A2B2")};
inline constexpr u32 kTablesToDevice[] = {FourCC("B2A0"), FourCC("B2A1"), FourCC("B2A2")};

// The device reads and prints its channels in another order.
void ApplyChannelOrder(BVICCProfile& profile, const BVChannelOrderTrafo& order);
void ApplyInkLimit(BVICCProfile& profile, u32 signature, double inkTotal);
// Lifts the darkest colours until the table of the intent, perceptual or saturation, ends in the
// black that the device has for perceptual rendering.
void ApplyBlackPointCorrection(BVICCProfile& profile, i32 intent);
void SmoothLutTag(BVICCProfile& profile, u32 signature);  // also of version 4
i32 IntentOfLutTag(u32 signature);
