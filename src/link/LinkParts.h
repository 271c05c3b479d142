// What links have in common and need not make again.
#pragma once

#include <functional>

#include "base/core/Mutex.h"
#include "color/curve/VectorLinearization.h"

// Curves for each channel and their inverse, or neither.
struct BVLinkShaper {
  BVLinkShaper() = default;
  explicit BVLinkShaper(const BVPtr<BVColorLinearization>& given);

  BVPtr<BVColorLinearization> curves, inverse;
};

// What takes long to make for a destination, and serves all links to it that have the same
// separation and compare colours the same way. The first link that needs a part makes it. Any
// thread may ask.
class BVLinkParts : public BVObject {
 public:
  using Maker = std::function<BVPtr<BVTrafo>()>;

  BVPtr<BVTrafo> GetMapping(const Maker& make);  // of colours that cannot be printed
  BVPtr<BVTrafo> GetInverse(const Maker& make);  // from colours to inks: a copy for the caller
  BVLinkShaper GetShaper(BVTrafo* destination);  // with even tones of the destination

 private:
  BVMutex mutex_;
  BVPtr<BVTrafo> mapping_ BV_GUARDED_BY(mutex_), inverse_ BV_GUARDED_BY(mutex_);
  BVLinkShaper shaper_ BV_GUARDED_BY(mutex_);
};

// The parts of the link itself, and of those that are only compared to choose its exceptions.
struct BVSharedLinkParts {
  BVPtr<BVLinkParts> link, trial;
};
