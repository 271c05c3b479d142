// Inverses that search fewer channels than the device has. The reference vector (SetRefVector), a
// device value or a colour, says what the others are: each strategy keeps something of it.
#pragma once

#include "color/separation/ColorSeparation.h"
#include "device/inverse/InvColorTrafo.h"

class BVParametricInvColorTrafo : public BVInvColorTrafo {
 public:
  BV_CLASS_NAME(BVParametricInvColorTrafo, BVInvColorTrafo)

  // The reference becomes the middle of the device's range.
  void SetRefTrafo(BVTrafo* trafo, bool takeOver) override;
  void SetRefVector(const BVVector& vector) override;
  BVVector GetInitialGuess() override;
  double CalcError(BVVector& residuals, BVVector& parameters) override;
  virtual BVVector ClipParams(const BVVector& parameters) const;

 protected:
  BVPtr<BVInvColorTrafo> Copy() const override { return BVNew<BVParametricInvColorTrafo>(*this); }
  // The limited reference with the first channels replaced.
  BVVector WithInks(const BVVector& parameters) const;

  BVVector refDevice_;  // the reference as a device value
  BVVector limitedRef_;
  BVPtr<BVTrafo> extraInks_;  // how much of its further inks a device needs for a colour
};

// Gives a strategy its class name and its copies.
#define BV_INVERSION_STRATEGY(Class)              \
 public:                                          \
  BV_CLASS_NAME(Class, BVParametricInvColorTrafo) \
                                                  \
 protected:                                       \
  BVPtr<BVInvColorTrafo> Copy() const override {  \
    return BVNew<Class>(*this);                   \
  }                                               \
                                                  \
 public:

class BVInvColorTrafoOptimizeBlack : public BVParametricInvColorTrafo {
  BV_INVERSION_STRATEGY(BVInvColorTrafoOptimizeBlack)
  BVVector DeviceToParam(const BVVector& device) override;
  BVVector ParamToDevice(const BVVector& parameters) override;
};

// Keeps black and all further inks of the reference.
class BVInvColorTrafoOptimizeCMY : public BVParametricInvColorTrafo {
  BV_INVERSION_STRATEGY(BVInvColorTrafoOptimizeCMY)
  BVVector DeviceToParam(const BVVector& device) override;
  BVVector ParamToDevice(const BVVector& parameters) override { return WithInks(parameters); }
};

class BVInvColorTrafoNoBlack : public BVParametricInvColorTrafo {
  BV_INVERSION_STRATEGY(BVInvColorTrafoNoBlack)
  BVVector DeviceToParam(const BVVector& device) override;
  BVVector ParamToDevice(const BVVector& parameters) override;
};

// Searches the channels that are listed.
class BVInvColorTrafoChannels : public BVParametricInvColorTrafo {
  BV_INVERSION_STRATEGY(BVInvColorTrafoChannels)
  void AddChannel(i32 channel);
  void SetChannels(const BVArray<i32>& channels);
  void ClearChannels() { channels_.RemoveAll(); }
  BVVector DeviceToParam(const BVVector& device) override;
  BVVector ParamToDevice(const BVVector& parameters) override;

 private:
  BVArray<i32> channels_;
};

// Searches CMY; a separation makes CMYK of it.
class BVInvColorTrafoSeparation : public BVParametricInvColorTrafo {
 public:
  BV_CLASS_NAME(BVInvColorTrafoSeparation, BVParametricInvColorTrafo)

  BVInvColorTrafoSeparation(BVColorTrafo* separation, bool takeOver)
      : separation_(separation, takeOver) {}
  BVVector DeviceToParam(const BVVector& device) override;
  BVVector ParamToDevice(const BVVector& parameters) override;
  double CalcError(BVVector& residuals, BVVector& parameters) override;

 protected:
  BVPtr<BVInvColorTrafo> Copy() const override;

 private:
  BVPtr<BVColorTrafo> separation_;
};

// Keeps the part of the gray that is black in the reference, within limits.
class BVInvColorTrafoBlackAmount : public BVParametricInvColorTrafo {
  BV_INVERSION_STRATEGY(BVInvColorTrafoBlackAmount)
  virtual void SetBlackRange(double lowest, double highest) {
    lowestBlack_ = lowest;
    highestBlack_ = highest;
  }
  BVVector DeviceToParam(const BVVector& device) override;
  BVVector ParamToDevice(const BVVector& parameters) override;

 private:
  double lowestBlack_ = 0, highestBlack_ = 100;
};

// Keeps the black of the reference as far as the colour allows it.
class BVInvColorTrafoPreferBlack : public BVParametricInvColorTrafo {
  BV_INVERSION_STRATEGY(BVInvColorTrafoPreferBlack)
  BVInvColorTrafoPreferBlack(double refMaximum, double refMinimum, double limitA, double limitB)
      : refMaximum_(refMaximum), refMinimum_(refMinimum), limitA_(limitA), limitB_(limitB) {}
  virtual void SetRefBlackRange(double highest, double lowest) {
    refMaximum_ = highest;
    refMinimum_ = lowest;
  }
  virtual void SetBlackLimits(double a, double b) {
    limitA_ = a;
    limitB_ = b;
  }
  void SetRefVector(const BVVector& vector) override;
  BVVector DeviceToParam(const BVVector& device) override;
  BVVector ParamToDevice(const BVVector& parameters) override;

 private:
  double refMaximum_, refMinimum_, limitA_, limitB_;
};

// Keeps the ratio of black to gray.
class BVInvColorTrafoKeepSeparation : public BVParametricInvColorTrafo {
  BV_INVERSION_STRATEGY(BVInvColorTrafoKeepSeparation)
  // Gray is the least of three inks (0), or more where the others have more (1). Another mode is
  // error 3 when it is used.
  explicit BVInvColorTrafoKeepSeparation(u32 mode) : mode_(mode) {}
  virtual void SetBlackRatio(double gray, double black);
  void SetRefVector(const BVVector& vector) override;
  BVVector DeviceToParam(const BVVector& device) override;
  BVVector ParamToDevice(const BVVector& parameters) override;

 private:
  double blackRatio_ = 0;
  u32 mode_;
};

// Searches all four inks along ways that keep the gray component.
class BVInvColorTrafoOptimizeCMYK : public BVParametricInvColorTrafo {
  BV_INVERSION_STRATEGY(BVInvColorTrafoOptimizeCMYK)
  void SetRefVector(const BVVector& vector) override;
  BVVector ClipParams(const BVVector& parameters) const override;
  BVVector DeviceToParam(const BVVector& device) override;
  BVVector ParamToDevice(const BVVector& parameters) override;

 private:
  double blackRatio_ = 0;
};

// Keeps the sum of the first three inks.
class BVInvColorTrafoBalanceColorants : public BVParametricInvColorTrafo {
  BV_INVERSION_STRATEGY(BVInvColorTrafoBalanceColorants)
  // With `isFree` inks may leave their range on the way.
  explicit BVInvColorTrafoBalanceColorants(bool isFree) : isFree_(isFree) {}
  virtual void SetBalance(bool isFree) { isFree_ = isFree; }
  BVVector ClipParams(const BVVector& parameters) const override;
  BVVector LimitDevice(const BVVector& device) override;
  BVVector DeviceToParam(const BVVector& device) override;
  BVVector ParamToDevice(const BVVector& parameters) override;
  double CalcError(BVVector& residuals, BVVector& parameters) override;

 private:
  bool isFree_;
};
