// Limits the sum of inks and leaves colours alone that are within it: only the others go through
// the link that was made for that, whose table would move all of them a little. No result has more
// ink than the limit.
//
// Threads share it as far as they may share the link, which has fast paths for 8 and 16 bits.
#pragma once

#include "math/trafo/RefTrafo.h"

class BelowLimitTrafo : public BVUseRefTrafo {
 public:
  // The link takes and gives the inks of one device; the limit is in percent.
  BelowLimitTrafo(const BVPtr<BVTrafo>& link, double limit) : BVUseRefTrafo(link), limit_(limit) {}

  BVVector Apply(const BVVector& in) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override { return BVTrafo::ApplyColumns(in); }
  void ConvertFast8(i32 count, const u8* const* srcChannels, u8* const* dstChannels,
                    const i32* srcSteps, const i32* dstSteps, BVProgress* progress) override;
  void ConvertFast16(i32 count, const u16* const* srcChannels, u16* const* dstChannels,
                     const i32* srcSteps, const i32* dstSteps, BVProgress* progress) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  double limit_;
};
