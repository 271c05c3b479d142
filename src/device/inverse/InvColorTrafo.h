// Finds the device value whose colour comes closest to a wanted one, by searching with the device's
// forward transform. That transform is the referenced one (SetRefTrafo); the source of this one is
// its destination and the other way round. Strategies search fewer channels and rebuild the others
// by a rule (InversionStrategies.h).
//
// Applying an inverse remembers the colour, the result and the error: one thread at a time.
// CloneForThread answers a copy where the forward transform allows it.
#pragma once

#include "color/cie/ColorDifference.h"
#include "color/cie/LcsConversion.h"
#include "math/fit/ErrorFunc.h"
#include "math/fit/KDVectorTree.h"
#include "math/trafo/RefTrafo.h"

class BVInvTrafo : public BVRefTrafo {
 public:
  // It is no BVRefTrafo by name, whatever it is built on.
  using BVNamedClass = BVInvTrafo;
  static constexpr const char* kClassName = "BVInvTrafo";
  BVCastBase* Cast(const char* className) override {
    return IsClassName(className, kClassName) ? this : BVTrafo::Cast(className);
  }
  const char* ClassName() const override { return kClassName; }
};

class BVInvColorTrafo : public BVInvTrafo, public BVErrorFunc {
 public:
  BV_CLASS_NAME(BVInvColorTrafo, BVInvTrafo)

  BVInvColorTrafo() = default;
  i32 GetSrcDim() const override;
  i32 GetDstDim(i32 srcDim) const override;
  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override;

  // How exact the search is. 0 and below stand for values that follow from the device's range, a
  // negative error limit for 0.1.
  virtual double GetErrLimit() const { return errorLimit_; }
  virtual void SetErrLimit(double limit) { errorLimit_ = limit < 0 ? kErrorLimit : limit; }
  virtual void SetPrecision(double precision) { precision_ = precision; }
  virtual double GetPrecision() const;
  virtual void SetStartStep(double step) { startStep_ = step; }
  virtual double GetStartStep() const;
  virtual void SetRho(double rho) { rho_ = rho; }
  virtual double GetRho() const { return rho_ > 0 ? rho_ : kRho; }
  void SetDeltaMethod(i32 method) {
    if (method >= 0) difference_.SetMethod(method);
  }
  // For colours that come as they are, however far from what can be printed: what brings them near.
  // Searches then begin there, and greens keep their hue, too. All threads use it.
  void SetApproach(const BVPtr<BVTrafo>& approach) { approach_ = approach; }
  void SetStartVector(const BVVector& start) { start_ = start; }  // empty for none
  BVVector GetStartVector() const { return start_; }

  // Every device value passes this transform before it is judged or returned, an ink limit for
  // instance.
  virtual void SetLimitTrafo(BVTrafo* trafo, bool takeOver) {
    limit_ = BVPtr<BVTrafo>(trafo, takeOver);
  }
  BVTrafo* GetLimitTrafo() const { return limit_.GetOrNull(); }
  virtual BVVector LimitDevice(const BVVector& device);
  // Colours as dark as the device's black take its darkest value without a search.
  void SetBlack(const BVVector& color, const BVVector& device) {
    blackColor_ = color;
    blackDevice_ = device;
  }
  // Saves ink where the colour allows it; colours with chroma have a weight of their own.
  void SetInkSavingWeights(double chromatic, double neutral) {
    chromaticSaving_ = chromatic;
    neutralSaving_ = neutral;
  }
  // Pulls results towards the reference vector.
  void SetRefWeight(double weight) { refWeight_ = weight; }
  double GetRefWeight() const { return refWeight_; }

  // About the last colour.
  virtual double GetLastError() const { return lastError_; }
  virtual BVVector GetTarget() const { return target_; }
  virtual BVVector GetLastResult() const { return lastResult_; }

  // The steps of Apply; strategies replace some.
  virtual BVVector NewDeviceVector() const;  // zeros
  virtual BVVector ApplyForward(const BVVector& device);
  virtual BVVector ParamToDevice(const BVVector& parameters) { return parameters; }
  virtual BVVector DeviceToParam(const BVVector& device) { return device; }
  virtual void PrepareTarget(const BVVector& color);
  virtual BVVector GetInitialGuess();
  virtual BVVector Minimize(const BVVector& start);
  // How far a device value is from the target, once it is limited.
  double CalcDeviceError(BVVector& difference, BVVector& device);
  double CalcError(BVVector& residuals, BVVector& parameters) override;

 protected:
  static constexpr double kErrorLimit = 0.1;
  static constexpr double kRho = 0.7;

  // A copy for another thread; what it holds may be shared. Null when there is none.
  virtual BVPtr<BVInvColorTrafo> Copy() const { return BVNew<BVInvColorTrafo>(*this); }
  BVVector Invert(const BVVector& color);
  // For a device value that the limits leave as it is.
  double CalcLimitedError(BVVector& difference, const BVVector& device);

  BVColorDifference difference_;
  BVPtr<BVTrafo> limit_;
  BVVector target_, lastResult_, start_;

 private:
  class Tries;

  double CompareWithTarget(BVVector& difference, const BVVector& device);
  double SaveInk(double error, const BVVector& device) const;
  bool IsBlack() const;

  double chromaticSaving_ = 0, neutralSaving_ = 0;
  double targetChroma_ = 0, hueWeight_ = 0, farHueWeight_ = 0, chromaWeight_ = 0;
  BVStraightHue targetHue_ = {0, 0};
  double lastError_ = 0, errorLimit_ = kErrorLimit;
  double startStep_ = 0, precision_ = 0, rho_ = 0, refWeight_ = 0;
  BVPtr<BVTrafo> approach_;            // or null
  BVVector blackColor_, blackDevice_;  // empty without the short way to black
  Tries* tries_ = nullptr;             // while a search runs
};

// Finds the colour of a grid, or of the surface of the device's range, that is nearest to another.
class BVFindNextColorTrafo : public BVTrafo {
 public:
  BV_CLASS_NAME(BVFindNextColorTrafo, BVTrafo)

  // Codes are those of CalcGridPoints. Without a transform the object is empty.
  virtual void Init(BVTrafo* forward, i32 gridCode, i32 surfaceCode);
  virtual void BuildGrid(BVTrafo* forward, i32 code);
  virtual void BuildSurface(BVTrafo* forward, i32 code);
  void SetDeltaMethod(i32 method) { difference_.SetMethod(method); }

  i32 GetSrcDim() const override { return surfaceColors_.GetRows(); }
  i32 GetDstDim(i32 srcDim) const override { return surfaceDevice_.GetRows(); }
  u32 GetSrcType() const override { return surfaceColors_.GetType(); }
  u32 GetDstType(u32 srcType) const override { return surfaceDevice_.GetType(); }
  BVVector Apply(const BVVector& in) override;  // a device value
  // Steps for each channel of the set that gave the last result.
  i32 GetLastSteps() const { return lastSteps_; }

 private:
  BVMatrix gridDevice_, surfaceDevice_, surfaceColors_;
  i32 gridSteps_ = 0, surfaceSteps_ = 0, lastSteps_ = 0;
  BVKDVectorTree tree_;  // of the grid's colours
  BVColorDifference difference_;
  double threshold_ = 0;  // how far the grid may be off before the surface is searched
};

// Starts each search from the nearest of many device values.
class BVInvColorTrafoEx : public BVInvColorTrafo {
 public:
  BV_CLASS_NAME(BVInvColorTrafoEx, BVInvColorTrafo)

  void SetRefTrafo(BVTrafo* trafo, bool takeOver) override;
  BVVector GetInitialGuess() override;
  // Done for the first colour; a code of CalcGridPoints.
  virtual void PrepareStartSearch(i32 gridCode);
  BVPtr<BVTrafo> CloneForThread() override;

 protected:
  BVPtr<BVInvColorTrafo> Copy() const override { return BVNew<BVInvColorTrafoEx>(*this); }

 private:
  BVFindNextColorTrafo search_;
};
