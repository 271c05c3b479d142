// Rendering intents as transforms from XYZ to XYZ. Each knows the black and the white of a source
// and of a destination medium, and carries colours measured on the one over to the other.
//
// What follows from the four points is worked out at the first colour after a change, or by Update.
// After that applying changes nothing, so that threads share a transform. Nobody may set points
// while another thread applies it.
#pragma once

#include <atomic>

#include "math/trafo/Trafo.h"

class BVXYZTrafoBase : public BVTrafo {
 public:
  // The transform of an intent (ICCIntent.h), with blacks of 0 and the white of D50. Unknown codes
  // leave colours as they are.
  static BVPtr<BVXYZTrafoBase> Create(i32 intent, u32 mode);

  // Blacks of real media have a tint. With this mode a mapping works on neutral blacks of the same
  // brightness, and only the darkest colours are moved from and to the real ones.
  static constexpr u32 kChromaticBlacks = 1;

  // The class itself scales X, Y and Z, so that black and white fall on those of the destination.
  explicit BVXYZTrafoBase(u32 mode = 0);

  i32 GetSrcDim() const override { return 3; }
  i32 GetDstDim(i32) const override { return 3; }
  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override;
  // Takes any colorimetric or spectral colour and answers XYZ.
  BVVector Apply(const BVVector& in) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override;
  BVPtr<BVTrafo> CloneForThread() override;
  // The same on three numbers, in place.
  void ApplyXYZ(double* xyz);

  // Any colorimetric or spectral colours.
  virtual void SetSrcBlack(const BVVector& color);
  virtual void SetSrcWhite(const BVVector& color);
  virtual void SetDstBlack(const BVVector& color);
  virtual void SetDstWhite(const BVVector& color);
  void SetBlackAndWhite(const BVVector& srcBlack, const BVVector& srcWhite,
                        const BVVector& dstBlack, const BVVector& dstWhite);
  // Does nothing while all is up to date. What is wrong with the points is told here.
  void Update() {
    if (isDirty_.load(std::memory_order_acquire)) [[unlikely]]
      UpdateGuarded();
  }

 protected:
  // Derives everything that MapColor needs from the points; overrides call the base first.
  virtual void Prepare();
  // Maps from the blacks of mapping (below) and the source white to those of the destination.
  virtual void MapColor(double* xyz) const;
  void SetDirty() { isDirty_.store(true, std::memory_order_relaxed); }
  // For channels that the curve of a mapping does not reach.
  double MapLinear(i32 channel, double x) const {
    return mapDstBlack_[channel] + (dstWhite_[channel] - mapDstBlack_[channel]) *
                                       (x - mapSrcBlack_[channel]) /
                                       (srcWhite_[channel] - mapSrcBlack_[channel]);
  }

  double srcBlack_[3], srcWhite_[3], dstBlack_[3], dstWhite_[3];
  double mapSrcBlack_[3], mapDstBlack_[3];  // neutral where the mode asks for it
  const u32 mode_;

 private:
  void UpdateGuarded();
  void MapWithBlacks(double* xyz) const;
  void SetPoint(double* point, const BVVector& color);

  std::atomic<bool> isDirty_ = true;
};

// Leaves colours as they are.
class BVDummyXYZTrafo : public BVXYZTrafoBase {
 protected:
  void MapColor(double*) const override {}
};

// Adapts from white to white; the blacks do not count.
class BVWhiteXYZTrafo : public BVXYZTrafoBase {
 public:
  // Which responses of the eye are scaled. Others are error 2.
  enum Method : u32 {
    kScaleXYZ = 0,
    kVonKries = 1,
    kBradford = 2,
    kHuntPointerEstevez = 3,
    kCAT02 = 4,
    kSharpened = 6,
    kCustom = 7,  // has no matrix yet: error 23
  };

  BVWhiteXYZTrafo(const BVVector& srcWhite, const BVVector& dstWhite, u32 method);
  // A wrong method is found at the next Update.
  void Init(const BVVector& srcWhite, const BVVector& dstWhite, u32 method);
  BVMatrix GetMatrix();

 protected:
  void Prepare() override;
  void MapColor(double* xyz) const override;

 private:
  double matrix_[9];
  u32 method_;
};

// Scales the brightness of white, and keeps its tint.
class BVWhiteYTrafo : public BVXYZTrafoBase {
 protected:
  void Prepare() override;
  void MapColor(double* xyz) const override;

 private:
  double factor_ = 1;
};

// Scales as the base does, between blacks that have the luminance of the real ones and the tint of
// white.
class BVBlackCompensationTrafo : public BVXYZTrafoBase {
 public:
  using BVXYZTrafoBase::BVXYZTrafoBase;

 protected:
  void Prepare() override;
};

// Scales as the base does; a white as dark as the black is error 22.
class BVTestCompressionTrafo : public BVXYZTrafoBase {
 public:
  using BVXYZTrafoBase::BVXYZTrafoBase;

 protected:
  void Prepare() override;
  void MapColor(double* xyz) const override;
};

// A straight line between black and white in each channel.
class BVXYZLinearBlackWhiteTrafo : public BVXYZTrafoBase {
 protected:
  void MapColor(double* xyz) const override;
};

// Perceptual tables of version 4 profiles count on a medium whose black is not 0. These two lead
// from and to it.
class BVICC4ToZeroPerceptualBlackPointTrafo : public BVXYZLinearBlackWhiteTrafo {
 public:
  BVICC4ToZeroPerceptualBlackPointTrafo();
};
class BVZeroToICC4PerceptualBlackPointTrafo : public BVXYZLinearBlackWhiteTrafo {
 public:
  BVZeroToICC4PerceptualBlackPointTrafo();
};

// Moves a colour near a black point by the way from that point to another one; colours that are a
// tenth of white above it, at most, stay where they are.
BVVector ApplyBlackShift(const BVVector& color, const BVVector& fromBlack, const BVVector& toBlack,
                         const BVVector& white);
// The same in place, for XYZ as plain numbers.
void ApplyBlackShift(double* xyz, const double* fromBlack, const double* toBlack,
                     const double* white);
