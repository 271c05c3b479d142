// Ready inverse transforms for a device: the builder chooses how to search by the device's inks and
// by how colours are to be separated. Also whole tables of an inverse, and corrections of single
// device values towards measured colours.
#pragma once

#include "color/table/LinkGenericTrafo.h"
#include "device/gamut/CIESeparation.h"
#include "device/gamut/MultiColorGeneration.h"
#include "device/inverse/InversionStrategies.h"

// For presses with extra inks, and for those without a separation: how much of black and the extra
// inks a colour needs is estimated, and the other inks are searched. Where that misses the colour,
// all inks are searched from there, or as many as a quick search can move.
class BVInvColorTrafoCIESeparation : public BVInvColorTrafoOptimizeCMY {
  BV_INVERSION_STRATEGY(BVInvColorTrafoCIESeparation)
  // What makes CMYK of CMY, or null. Prepare follows it, and SetRefTrafo.
  virtual void SetSeparationSource(BVTrafo* trafo, bool takeOver) {
    source_ = BVPtr<BVTrafo>(trafo, takeOver);
  }
  virtual void Prepare();
  BVVector LimitDevice(const BVVector& device) override;
  BVVector DeviceToParam(const BVVector& device) override;
  BVVector ParamToDevice(const BVVector& parameters) override;
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override;
  // Many inks are searched around what few of them gave.
  double GetStartStep() const override {
    return BVInvColorTrafoOptimizeCMY::GetStartStep() * (moving_.GetCount() > 0 ? 0.05 : 1);
  }

 private:
  BVArray<i32> ChooseInks(const BVVector& device);

  // The inks that the second search moves, and the colour whose other inks it keeps.
  BVArray<i32> moving_;
  BVVector start_;
  BVVector lowestInks_, highestInks_;  // of the first three channels; empty for no limits
  BVPtr<BVCIESeparation> inks_;
  BVPtr<BVTrafo> source_, cmykInverse_;
};

class BVInvColorTrafoBuilder {
 public:
  // A negative method keeps that of the inverses. `separation` leads from CMY to the device, and
  // `inks` from there to its extra inks; both may be null.
  BVInvColorTrafoBuilder(i32 deltaMethod, BVTrafo* separation, BVMultiColorGeneration* inks,
                         bool takeOver)
      : deltaMethod_(deltaMethod), separation_(separation, takeOver), inks_(inks, takeOver) {}
  virtual ~BVInvColorTrafoBuilder() = default;
  void SetApproach(const BVPtr<BVTrafo>& approach) { approach_ = approach; }  // as an inverse does

  // From colours to device values, for a transform the other way; null for null. Build chooses
  // among the others.
  virtual BVPtr<BVTrafo> Build(BVTrafo* model);
  virtual BVPtr<BVInvColorTrafoEx> BuildEx(BVTrafo* model);  // searches with the model itself
  virtual BVPtr<BVTrafoList> BuildSampled(BVTrafo* model);   // with a table of it
  virtual BVPtr<BVTrafoList> BuildWithSeparation(BVTrafo* model);
  virtual BVPtr<BVTrafoList> BuildLabX(BVTrafo* model);  // for Lab with a wanted black
  virtual BVPtr<BVTrafoList> BuildMultiColor(BVTrafo* model);

 private:
  u32 GetWorkingType(u32 type) const;

  i32 deltaMethod_;
  BVPtr<BVTrafo> separation_, approach_;
  BVPtr<BVMultiColorGeneration> inks_;
};

// Fills a table from a chain that holds an inverse, from coarse to fine: each grid gives the next
// one its first guesses, and a result is taken as far as it is better than they are. Null without
// one of the two.
BVPtr<BVLinkGenericTrafo> BuildInverseTable(BVTrafoList* chain, BVInvColorTrafo* inverse,
                                            i32 gridRequest, BVProgress* progress);

// Corrects device values whose measured colours missed their targets, and keeps the ratio of black.
class BVColorOptimizer {
 public:
  explicit BVColorOptimizer(i32 deltaMethod = kDeltaPerceptual, double leastDifference = 0)
      : deltaMethod_(deltaMethod), leastDifference_(leastDifference) {}
  void SetMethod(i32 deltaMethod) { deltaMethod_ = deltaMethod; }
  void SetTrafoAndResetCache(BVTrafo* device, bool takeOver);

  // The new device value, and in `aim` the colour that it was searched for.
  BVVector InvertColor(const BVVector& device, const BVVector& measured, const BVVector& target,
                       BVVector& aim);
  BVMatrix InvertColorList(const BVMatrix& device, const BVMatrix& measured, const BVMatrix& target,
                           BVMatrix& aims, BVProgress* progress);

 private:
  BVPtr<BVTrafo> trafo_;
  BVPtr<BVInvColorTrafoKeepSeparation> inverse_;  // made for the first colour
  i32 deltaMethod_;
  double leastDifference_;
};
