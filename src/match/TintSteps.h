// A link table has few points for each ink where it has many inks. The tints of a named ink may
// bend in between: those that a document shows in RGB do. Here they are led to the points of the
// table so that all that lies between two of them is nearly straight.
#pragma once

#include "math/trafo/Trafo.h"

struct BVTrafoRequest;

class TintSteps : public BVTrafo {
 public:
  // For colours with the named inks of a request behind `processInks` channels. Null where equal
  // steps will do.
  static BVPtr<TintSteps> New(const BVTrafoRequest& request, i32 processInks, i32 points);

  // Back from the points to the tints.
  BVPtr<TintSteps> NewInverse() const;

  i32 GetSrcDim() const override { return places_.GetCount(); }
  u32 GetSrcType() const override;
  u32 GetDstType(u32) const override { return GetSrcType(); }
  BVVector Apply(const BVVector& in) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  double Lead(i32 channel, double tint) const;

  // For each channel the tints at the points, in steps of a 64th; none for a channel that stays.
  BVArray<BVArray<i32>> places_;
  bool isInverse_ = false;
};
