// Colours pulled towards the middle of their range, and what a device would make of values beyond
// its range. Together they tell which colours a device would have with less contrast or chroma.
//
// Once set up, both may be shared by threads as far as the transform within allows it.
#pragma once

#include "color/space/ColorTrafo.h"

class BVColorCompressionTrafo : public BVColorTrafo {
 public:
  enum Mode : u32 {
    kToMiddle = 0,
    kKeepLightest = 1,  // of device colours: the channel with the most light stays nearly as it is
    kToGray = 2,        // channels come closer to each other
  };

  BVColorCompressionTrafo(u32 srcType, u32 dstType) : BVColorTrafo(srcType, dstType) {}
  // `amount` is the part of the way, 0 for none; a negative one leads away from the middle.
  void SetCompression(double amount, u32 mode);
  BVVector Apply(const BVVector& in) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override { return BVTrafo::ApplyColumns(in); }
  u32 GetParam(u32 index) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  double amount_ = 0;
  u32 mode_ = kToMiddle;
};

// Continues a transform beyond the range of its source type.
class BVExtrapolationTrafo : public BVColorTypeTrafo {
 public:
  enum Mode : u32 {
    kReflect = 0,  // at the nearest point within the range
    kClip = 1,
    kReflectChannels = 2,  // each for itself
    kInksToBlack = 3,      // for CMY to CMYK: what is too much goes into black as well
    kStraight = 4,         // each channel from the middle of its range on
    kRadial = 5,           // all channels from there on
  };

  u32 GetSrcType() const override { return trafo_ ? trafo_->GetSrcType() : 0; }
  u32 GetDstType(u32 srcType) const override { return trafo_ ? trafo_->GetDstType(srcType) : 0; }
  BVVector Apply(const BVVector& in) override;  // error 3 without a transform
  BVPtr<BVTrafo> CloneForThread() override;

  virtual void SetTrafo(BVTrafo* trafo, bool takeOver) { trafo_ = BVPtr<BVTrafo>(trafo, takeOver); }
  virtual void SetMode(u32 mode) { mode_ = mode; }  // another is error 1 when it is used

 private:
  BVPtr<BVTrafo> trafo_;
  u32 mode_ = kReflect;
};
