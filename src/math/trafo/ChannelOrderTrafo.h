// Moves channels to other places. Channels that nothing is moved to keep their value. Applying only
// reads; any number of threads may do it.
#pragma once

#include "math/trafo/Trafo.h"

class BVChannelOrderTrafo : public BVTrafo {
 public:
  // Channel i goes to the i-th number in the text, such as "2 0 1".
  void SetOrder(const BVString& text);
  // Error 7 for a negative channel, 3 for one beyond what any colour type has.
  void SetChannel(i32 channel, i32 target);
  void ClearOrder() { order_.RemoveAll(); }
  i32 MapChannel(i32 channel) const;
  i32 GetChannelCount() const;  // as many as the order speaks of
  void TrimOrder();             // without the channels at the end that stay where they are
  // Back from the targets to where they came from; the second call undoes the first.
  void Invert() { isInverted_ = !isInverted_; }
  BVPtr<BVChannelOrderTrafo> NewInverse() const {
    const BVPtr<BVChannelOrderTrafo> inverse = BVNew<BVChannelOrderTrafo>(*this);
    inverse->Invert();
    return inverse;
  }

  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  BVArray<i32> order_;
  bool isInverted_ = false;
};
