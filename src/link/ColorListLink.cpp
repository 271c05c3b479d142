#include "link/ColorListLink.h"

#include "base/core/Error.h"
#include "color/curve/CalcColorLinearization.h"
#include "device/inverse/InvColorTrafoBuilder.h"
#include "device/model/ColorInterpolation.h"
#include "device/model/DeviceData.h"
#include "math/fit/InterpolationPointSet.h"
#include "math/trafo/TrafoList.h"

namespace {

constexpr const char* kSource = "BVDeviceLinkTrafo";

// The optimizer works with process inks. Further inks are corrected each on its own, in front; null
// without any.
BVPtr<BVColorLinearization> NewExtraInkCurves(const BVMatrix& source, const BVMatrix& measured,
                                              const BVMatrix& targets) {
  constexpr i32 kProcessInks = 4;
  if (source.GetRows() <= kProcessInks) return nullptr;
  BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(source.GetType());
  BVCalcRefColorLinearization(source, measured, source, targets, 0).Calc(curves.Get());
  for (i32 i = 0; i < kProcessInks; ++i) curves->GetCurve(i).SetIdentity();
  return curves;
}

BVPtr<BVTrafo> Join(const BVPtr<BVColorLinearization>& curves, const BVPtr<BVTrafo>& link) {
  if (!curves) return link;
  return BVPtr<BVTrafo>(new BVTrafoList{curves, link}, true);
}

// The device values that the patches need.
BVMatrix Correct(BVColorOptimizer& optimizer, BVTrafo* forward, const BVMatrix& device,
                 const BVMatrix& measured, const BVMatrix& targets, BVProgress* progress) {
  BVMatrix aims;
  optimizer.SetTrafoAndResetCache(forward, false);
  return optimizer.InvertColorList(device, measured, targets, aims, progress);
}

}  // namespace

BVPtr<BVTrafo> OptimizeDeviceLinkTrafo(BVColorOptimizer& optimizer, const BVPtr<BVTrafo>& link,
                                       BVTrafo* forward, const BVMatrix& source,
                                       const BVMatrix& measured, const BVMatrix& targets,
                                       BVProgress* progress) {
  if (!link || !forward) BVRaise(BVError::ArgErr, kSource, 887);
  const BVPtr<BVColorLinearization> curves = NewExtraInkCurves(source, measured, targets);
  BVMatrix from = curves ? curves->ApplyMatrix(source) : source;
  BVMatrix to = Correct(optimizer, forward, link->ApplyMatrix(from), measured, targets, progress);
  CompleteCornerColors(from, to);
  const auto corrected = BVNew<BVCombinedInterpolationPointSet>(
      BVNew<BVGeneralInterpolation>(0.1, 100u), BVNew<BVAutoFindPoints>(0.1, 0.0, 0.0), link);
  corrected->SetPoints(from, to);
  return Join(curves, corrected);
}

BVPtr<BVTrafo> NewColorListDeviceLinkTrafo(BVColorOptimizer& optimizer, BVTrafo* forward,
                                           const BVMatrix& source, const BVMatrix& device,
                                           const BVMatrix& measured, const BVMatrix& targets,
                                           BVProgress* progress) {
  if (!forward) BVRaise(BVError::ArgErr, kSource, 944);
  BVMatrix from = source;
  BVMatrix to = Correct(optimizer, forward, device, measured, targets, progress);
  CompleteCornerColors(from, to);
  return Join(NewExtraInkCurves(source, measured, targets),
              NewColorInterpolationTrafo(from, to, kInterpolatePoints));
}
