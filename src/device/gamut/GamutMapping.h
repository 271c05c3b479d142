// What happens to colours that a device cannot print: they are brought near its gamut, or all
// colours are compressed so that the source's gamut fits. Threads may share a transform that is set
// up.
#pragma once

#include "color/cie/XYZTrafoBase.h"
#include "color/space/ColorCorrection.h"
#include "color/space/ColorTypeTrafo.h"
#include "math/fit/SupportHull.h"

class BVColorSeparationBase;
class BVMultiColorGeneration;

// Moves colours that lie far outside towards the gamut, along their hue, and leaves them near it:
// what is left to do belongs to an inverse transform. Colours inside stay.
class BVOOGMappingTrafo : public BVColorTypeTrafo {
 public:
  // Full yellow needs some cyan for smooth tones on its way to lime, and more to keep its hue.
  enum Yellow { kPure, kSmooth, kTrue };

  // From device values to colours. Separation and inks say which device values are in use; either
  // may be null. The method of colour difference decides how near is near.
  BVOOGMappingTrafo(BVTrafo* device, BVTrafo* separation, BVMultiColorGeneration* inks,
                    i32 deltaMethod, Yellow yellow = kPure);

  i32 GetSrcDim() const override { return 0; }
  i32 GetDstDim(i32 srcDim) const override { return 3; }
  u32 GetDstType(u32 srcType) const override { return kColorLab; }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

 private:
  BVSupportHull hull_;  // in Lcs without its bends
  double limit_;        // how far from the gamut colours end at most
  Yellow yellow_;
};

// Maps black and white of a source to those of a destination, as a rendering intent does; with the
// intent "GamutCompression" also the chroma of each hue.
class BVGamutCompressionTrafo : public BVColorTypeTrafo {
 public:
  i32 GetSrcDim() const override { return 3; }
  i32 GetDstDim(i32 srcDim) const override { return 3; }
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  // Transforms from device values (or colours) to colours, either of which may be null. Blacks are
  // device values of these, or colours.
  virtual void Setup(BVTrafo* src, BVTrafo* dst, i32 intent, const BVVector& srcBlack,
                     const BVVector& dstBlack);

 private:
  BVPtr<BVXYZTrafoBase> intent_;
  BVPtr<BVColorCorrection> chroma_;
};

// How far a colour is from what two transforms, there and back, make of it: a gray of one channel.
class BVCalcIntegrityTrafo : public BVColorTypeTrafo {
 public:
  i32 GetSrcDim() const override;
  i32 GetDstDim(i32 srcDim) const override { return 1; }
  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override { return kColorGray; }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override;
  virtual void SetTrafos(BVTrafo* first, BVTrafo* second, bool takeOver);

 private:
  BVPtr<BVTrafo> first_, second_;
};
