// The stages of a device link that must know more than the colour that reaches them.
//
// Those named ...SetRefColorTrafo stand in front of an inverse transform. They pass colours on as
// they are, and tell the inverse which device value it should stay close to; they differ in how
// they find that value. The others stand at the end and compare the result with the source colour,
// which a BVSetRefVectorTrafo in front of the chain hands them.
//
// NewDeviceLinkTrafo puts them together. One thread at a time: CloneForThread of the whole chain
// answers a copy.
#pragma once

#include "color/curve/CurveLinearization.h"
#include "color/separation/ColorSeparation.h"
#include "color/space/InkLimitTrafo.h"
#include "device/inverse/InvColorTrafo.h"
#include "link/ColorException.h"

class BVCloneScope;

// What all stages have in common.
class BVLinkStage : public BVRefTrafo {
 public:
  using BVRefTrafo::BVRefTrafo;
  // They look at more than the colour, and must stay where they are in the chain.
  u32 GetParam(u32 index) override {
    return index == kChannelwise || index == kLinkCurve ? 0 : BVRefTrafo::GetParam(index);
  }
  BVPtr<BVTrafo> CloneForThread() override;

 protected:
  virtual BVPtr<BVLinkStage> Copy() const = 0;
  // Puts copies in the place of all that is held; false when there is no copy of something.
  virtual bool CloneHeld(BVCloneScope& scope);
};

// Gives a stage its copies.
#define BV_LINK_STAGE(Class)                 \
 protected:                                  \
  BVPtr<BVLinkStage> Copy() const override { \
    return BVNew<Class>(*this);              \
  }                                          \
                                             \
 public:

// The colour itself, as CMYK.
class BVSetRefColorTrafo : public BVLinkStage {
  BV_LINK_STAGE(BVSetRefColorTrafo)
  explicit BVSetRefColorTrafo(const BVPtr<BVInvColorTrafo>& inverse) : BVLinkStage(inverse) {}

  // Changes the device value before the inverse gets it; colours of another type are left alone.
  void SetColorTrafo(const BVPtr<BVTrafo>& trafo) { colorTrafo_ = trafo; }
  // The inverse gets the first four channels only.
  void SetCutToCMYK(bool cut) { cutToCMYK_ = cut; }
  // The place of each ink among CMYK, for sources of one to three inks with black among them.
  void SetInkPlaces(const BVArray<i32>& places) { inkPlaces_ = places; }

  BVVector Apply(const BVVector& in) override;
  virtual void SetRefColor(const BVVector& color);

 protected:
  bool CloneHeld(BVCloneScope& scope) override;
  // The inverse as the class that the stage works with, or null.
  template <class Inverse>
  Inverse* GetInverse() const {
    return BVCast<Inverse>(ref_.GetOrNull());
  }
  BVVector PlaceInks(const BVVector& color) const;

 private:
  BVPtr<BVTrafo> colorTrafo_;
  BVArray<i32> inkPlaces_;
  bool cutToCMYK_ = false;
};

class BVBlackMinus20SetRefColorTrafo : public BVSetRefColorTrafo {
  BV_LINK_STAGE(BVBlackMinus20SetRefColorTrafo)
  using BVSetRefColorTrafo::BVSetRefColorTrafo;
  void SetRefColor(const BVVector& color) override;
};

class BVSetBlackOnlyRefColorTrafo : public BVSetRefColorTrafo {
  BV_LINK_STAGE(BVSetBlackOnlyRefColorTrafo)
  using BVSetRefColorTrafo::BVSetRefColorTrafo;
  void SetRefColor(const BVVector& color) override;
};

// What another chain makes of the colour without its black, and the black above its gray.
class BVCMYKPlusKSetRefColorTrafo : public BVSetRefColorTrafo {
  BV_LINK_STAGE(BVCMYKPlusKSetRefColorTrafo)
  BVCMYKPlusKSetRefColorTrafo(const BVPtr<BVTrafo>& chain, const BVPtr<BVInvColorTrafo>& inverse)
      : BVSetRefColorTrafo(inverse), chain_(chain) {}
  void SetRefColor(const BVVector& color) override;

 protected:
  bool CloneHeld(BVCloneScope& scope) override;

 private:
  BVPtr<BVTrafo> chain_;
};

// Dark mixtures of three inks get the more black, the higher the level.
class BVCompensateTACSetRefColorTrafo : public BVSetRefColorTrafo {
  BV_LINK_STAGE(BVCompensateTACSetRefColorTrafo)
  BVCompensateTACSetRefColorTrafo(double level, const BVPtr<BVInvColorTrafo>& inverse)
      : BVSetRefColorTrafo(inverse), level_(level) {}
  void SetLevel(double level) { level_ = level; }
  double GetLevel() const { return level_; }
  void SetRefColor(const BVVector& color) override;

 private:
  double level_;
};

// How stages make black. Parts run from 0 to 1; the options are those of BVDeviceLinkParams.
struct BVLinkBlack {
  double replaceCMY = 0, addBlack = 0, addCMY = 0;
  double maxBlack = 100;
  u32 options = 0;

  // The most black for a colour that has `black`.
  double GetLimit(double black, double limit) const;
};

class BVInkControlSetRefColorTrafo : public BVSetRefColorTrafo {
  BV_LINK_STAGE(BVInkControlSetRefColorTrafo)
  BVInkControlSetRefColorTrafo(const BVLinkBlack& black, const BVPtr<BVInvColorTrafo>& inverse)
      : BVSetRefColorTrafo(inverse), black_(black) {}
  void SetRefColor(const BVVector& color) override;

 private:
  BVLinkBlack black_;
};

class BVInkSavingSetRefColorTrafo : public BVSetRefColorTrafo {
  BV_LINK_STAGE(BVInkSavingSetRefColorTrafo)
  BVInkSavingSetRefColorTrafo(const BVLinkBlack& black, const BVPtr<BVInvColorTrafo>& inverse)
      : BVSetRefColorTrafo(inverse), black_(black) {}
  void SetRefColor(const BVVector& color) override;
  // Black becomes its share of what the gray could take, in percent.
  virtual BVVector CalcSavedColor(const BVVector& color);

 private:
  BVLinkBlack black_;
};

class BVOverlaySeparationSetRefColorTrafo : public BVSetRefColorTrafo {
  BV_LINK_STAGE(BVOverlaySeparationSetRefColorTrafo)
  // Without a separation one is made that suits `black`.
  BVOverlaySeparationSetRefColorTrafo(const BVPtr<BVColorSeparationBase>& separation,
                                      const BVLinkBlack& black,
                                      const BVPtr<BVInvColorTrafo>& inverse);
  void SetRefColor(const BVVector& color) override;

 private:
  BVPtr<BVColorSeparationBase> separation_;
  BVLinkBlack black_;
};

// These two stand behind the source's transform: they see colours, and have the source's device
// value as reference vector.
class BVPCSSetRefColorTrafo : public BVSetRefColorTrafo {
  BV_LINK_STAGE(BVPCSSetRefColorTrafo)
  // `toDevice` makes a device value of the colour, and the exception corrects it; both may be null.
  BVPCSSetRefColorTrafo(const BVPtr<BVInvColorTrafo>& inverse, const BVPtr<BVTrafo>& toDevice,
                        const BVPtr<BVColorException>& exception)
      : BVSetRefColorTrafo(inverse), toDevice_(toDevice), exception_(exception) {}
  void SetRefColor(const BVVector& color) override;

 protected:
  bool CloneHeld(BVCloneScope& scope) override;

 private:
  BVPtr<BVTrafo> toDevice_;
  BVPtr<BVColorException> exception_;
};

// Whichever has the greater part of black: the source, or what `toDevice` makes of the colour.
class BVPCSSetNormalizedCMYKRefColorTrafo : public BVSetRefColorTrafo {
  BV_LINK_STAGE(BVPCSSetNormalizedCMYKRefColorTrafo)
  BVPCSSetNormalizedCMYKRefColorTrafo(const BVPtr<BVInvColorTrafo>& inverse,
                                      const BVPtr<BVTrafo>& toDevice, const BVLinkBlack& black)
      : BVSetRefColorTrafo(inverse), toDevice_(toDevice), black_(black) {}
  BVVector Apply(const BVVector& in) override;  // of a colour; inks come as the reference vector
  void SetRefColor(const BVVector& color) override;

 protected:
  bool CloneHeld(BVCloneScope& scope) override;

 private:
  BVPtr<BVTrafo> toDevice_;
  BVLinkBlack black_;
};

// Cleans up what an inverse found: exceptions, then no more black than the source can stand for,
// then the ink limit.
class BVDLClipColorTrafo : public BVLinkStage {
  BV_LINK_STAGE(BVDLClipColorTrafo)
  void SetInkLimit(const BVPtr<BVInkLimitTrafo>& inkLimit) { inkLimit_ = inkLimit; }
  void SetBlackCurve(const BVCurveLinearization& curve) { blackCurve_ = curve; }
  void SetException(const BVPtr<BVColorException>& exception) { exception_ = exception; }

  void SetRefVector(const BVVector& vector) override;
  BVVector Apply(const BVVector& in) override;
  double GetBlackLimit() const { return blackLimit_; }

 protected:
  bool CloneHeld(BVCloneScope& scope) override;

 private:
  BVPtr<BVInkLimitTrafo> inkLimit_;
  BVCurveLinearization blackCurve_;
  BVPtr<BVColorException> exception_;
  double blackLimit_ = 100;
};

// Lets the held transform convert the source colours that it takes: those without further inks.
class BVDLMergeTrafo : public BVLinkStage {
  BV_LINK_STAGE(BVDLMergeTrafo)
  explicit BVDLMergeTrafo(const BVPtr<BVTrafo>& merge) : BVLinkStage(merge) {}
  i32 GetDstDim(i32 srcDim) const override;
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override;
};

// Four full inks stay four full inks.
class BVFullBlackColorTrafo : public BVLinkStage {
  BV_LINK_STAGE(BVFullBlackColorTrafo)
  BVVector Apply(const BVVector& in) override;
};

// Black above a level passes the link by: the stage at its front takes it away, the one at its end
// adds it again, in proportion to what is left there.
class BVPostProcessColorTrafo : public BVLinkStage {
  BV_LINK_STAGE(BVPostProcessColorTrafo)
  // The flags are colour exceptions; the curve leads from the source's black to that of the result.
  BVPostProcessColorTrafo(u32 flags, double level, const BVCurveLinearization& blackCurve)
      : flags_(flags), level_(level), blackCurve_(blackCurve) {}
  void SetLevel(double level) { level_ = level; }
  BVVector Apply(const BVVector& in) override;

 private:
  u32 flags_;
  double level_;
  BVCurveLinearization blackCurve_;
};

class BVPreProcessColorTrafo : public BVLinkStage {
  BV_LINK_STAGE(BVPreProcessColorTrafo)
  BVPreProcessColorTrafo(u32 flags, double level, const BVPtr<BVPostProcessColorTrafo>& post)
      : BVLinkStage(post), flags_(flags), level_(level) {}
  void SetLevel(double level) { level_ = level; }
  BVVector Apply(const BVVector& in) override;

 private:
  u32 flags_;
  double level_;
};
