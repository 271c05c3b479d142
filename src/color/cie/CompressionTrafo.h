// Rendering intents that compress the tones of one medium into those of another, in place of
// scaling them evenly. See XYZTrafoBase.h for what all intents share.
#pragma once

#include "color/cie/XYZTrafoBase.h"
#include "math/linear/CompressionCurve.h"

// Scales the responses of the eye between black and white. Where the range of tones shrinks, dark
// colours are lightened, and the brightest response of a colour counts for all three.
class BVPercCompressionTrafo : public BVXYZTrafoBase {
 public:
  using BVXYZTrafoBase::BVXYZTrafoBase;

 protected:
  void Prepare() override;
  void MapColor(double* xyz) const override;

 private:
  double coneSrcBlack_[3], coneDstBlack_[3], coneSrcSpan_[3], coneDstSpan_[3];
  BVGainCurve curve_;
};

// Keeps the middle tones and bends only the ends.
class BVAbsCompressionTrafo : public BVXYZTrafoBase {
 public:
  using BVXYZTrafoBase::BVXYZTrafoBase;

 protected:
  void Prepare() override;
  void MapColor(double* xyz) const override;

 private:
  struct Channel {
    double black, white, middle;  // of the source, as bright as the destination
    BVCompressionCurve dark, light;
  };
  Channel channels_[3];
  double scale_, srcExponent_, dstExponent_;
};

// Keeps the contrast of light colours and lets the dark ones give way.
class BVRelCompressionTrafo : public BVXYZTrafoBase {
 public:
  using BVXYZTrafoBase::BVXYZTrafoBase;

 protected:
  void Prepare() override;
  void MapColor(double* xyz) const override;

 private:
  BVCompressionCurve curves_[3];
};

// Moves only colours near the black or the white, as asked for; all others stay as they are.
class BVMinCompressionTrafo : public BVXYZTrafoBase {
 public:
  BVMinCompressionTrafo(u32 mode, bool compressesBlack, bool compressesWhite);

 protected:
  void Prepare() override;
  void MapColor(double* xyz) const override;

 private:
  const bool compressesBlack_, compressesWhite_;
  double blackKnee_[3], whiteKnee_[3];
};
