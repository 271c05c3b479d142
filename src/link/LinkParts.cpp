/*
 * Makes the parts that links share on first request, under one lock, and keeps them for later
 * callers.
 */
#include "link/LinkParts.h"

#include "link/LinkCurves.h"

BVLinkShaper::BVLinkShaper(const BVPtr<BVColorLinearization>& given) : curves(given) {
  if (!curves) return;
  // Inversion works in place, so it is done on a copy and the forward curves survive.
  inverse = BVNew<BVColorLinearization>(*curves);
  inverse->InvertCurves();
}

BVPtr<BVTrafo> BVLinkParts::GetMapping(const Maker& make) {
  const BVLock lock(mutex_);
  if (!mapping_) mapping_ = make();
  return mapping_;
}

BVPtr<BVTrafo> BVLinkParts::GetInverse(const Maker& make) {
  const BVLock lock(mutex_);
  if (!inverse_) inverse_ = make();
  // It remembers its last colour.
  const BVPtr<BVTrafo> copy = inverse_->CloneForThread();
  // If no copy can be had, the caller gets a newly made inverse, not the shared one.
  return copy ? copy : make();
}

BVLinkShaper BVLinkParts::GetShaper(BVTrafo* destination) {
  const BVLock lock(mutex_);
  if (!shaper_.curves) shaper_ = BVLinkShaper(CalcDeviceLinearization(destination));
  return shaper_;
}
