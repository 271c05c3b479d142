// Shows which colours a device cannot reproduce: those that do not find back through a second
// transform are replaced by a signal colour.
//
// The options "OOGLimit", "OOGMethod" and "OOGColor" of the whole process are read once, before the
// first colour. After that threads may share an object as far as they may share its transforms.
#pragma once

#include <atomic>

#include "color/space/ColorTypeTrafo.h"

class BVMarkOOGTrafo : public BVColorTypeTrafo {
 public:
  // The result is that of `trafo`, and `back` leads from there to the source again. Without one of
  // them applying is error 20.
  BVMarkOOGTrafo(BVPtr<BVTrafo> trafo, BVPtr<BVTrafo> back);

  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override;

 private:
  void ReadOptions();

  BVPtr<BVTrafo> trafo_, back_;
  std::atomic<bool> hasOptions_ = false;
  double limit_ = 0;
  i32 method_ = 0;
  BVVector mark_;
};
