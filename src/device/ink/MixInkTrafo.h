// Predicts the colour of a print from the amounts of its inks: each is printed over what lies below
// it, beginning with the paper. An ink has the colour of its solid, a tone scale, an opacity, and a
// factor for the light that the paper scatters. Ink i is channel i of the device.
//
// Applying a model changes nothing in it: threads may share one that is set up. An index of -1 sets
// all inks, and asks for the mean of them all.
#pragma once

#include "math/trafo/Trafo.h"

struct BVInkRecord {
  enum CurveType : u32 {
    kAutomatic = 0,  // the measured curve, else Yule-Nielsen
    kLab = 1,
    kXYZ = 2,
    kYuleNielsen = 3,
    kLcs = 4,
    kMeasured = 5,
  };

  BVVector color;  // of the solid, a reflectance
  BVVector substrateParam{1, 0, 0.18};
  double opacity = 0;
  double yuleNielsenGamma = 2;
  double curveCorrection = 0;
  u32 replacesBelow = 0;  // 1: nothing below the ink is seen
  u32 curveType = kAutomatic;
  BVVector toneValues;  // of the measured tone scale, whose colours are Lab
  BVMatrix toneCurve;
};

class BVMixInkTrafo : public BVTrafo {
 public:
  BV_CLASS_NAME(BVMixInkTrafo, BVTrafo)

  BVMixInkTrafo();  // perfect white paper without inks

  i32 GetSrcDim() const override { return inks_.GetCount(); }
  i32 GetDstDim(i32 srcDim) const override;
  u32 GetSrcType() const override;
  u32 GetDstType(u32 srcType) const override;
  BVVector Apply(const BVVector& in) override { return Mix(in); }
  BVPtr<BVTrafo> CloneForThread() override { return BVPtr<BVTrafo>(this, false); }

  i32 AddInk(const BVVector& color);  // answers its index; error 3 for a colour without type
  void SetInkColor(i32 ink, const BVVector& color);
  const BVVector& GetInkColor(i32 ink) const { return inks_.GetAt(ink).color; }
  void SetSubstrate(const BVVector& color);
  const BVVector& GetSubstrate() const { return substrate_; }
  void SetInkOpacity(i32 ink, double opacity);
  double GetInkOpacity(i32 ink) const;
  void SetYuleNielsenGamma(i32 ink, double gamma);
  double GetYuleNielsenGamma(i32 ink) const;
  void SetCurveCorrection(i32 ink, double correction);
  double GetCurveCorrection(i32 ink) const;
  void SetInkMode(i32 ink, u32 curveType);
  u32 GetInkMode(i32 ink) const { return inks_.GetAt(ink).curveType; }
  void SetSubstrateMode(i32 ink, u32 mode);
  u32 GetSubstrateMode(i32 ink) const { return inks_.GetAt(ink).replacesBelow; }
  void SetSubstrateParam(i32 ink, const BVVector& param);  // an empty one is the default
  BVVector GetSubstrateParam(i32 ink) const;

  virtual void CopyInk(i32 ink, const BVMixInkTrafo* other, i32 otherInk);
  virtual void Dump(BVString& text) const;
  virtual BVVector MixAdditive(const BVVector& amounts);  // the inks' colours added up
  // Prints the inks in an order; those that it does not name follow as they are.
  virtual BVVector MixInks(const BVVector& amounts, const BVArray<i32>& order);
  virtual BVVector Mix(const BVVector& amounts) { return MixInks(amounts, BVArray<i32>()); }
  virtual BVVector GetToneColor(i32 ink, double toneValue);  // printed alone, from 0 to 1
  virtual BVVector AddColors(const BVVector& a, const BVVector& b);
  // An ink in one of its tones over another colour.
  virtual BVVector CalcMix(const BVVector& below, const BVVector& tone, const BVVector& substrate,
                           double coverage, const BVVector& solid, const BVVector& param);
  virtual BVVector MixChannels(const BVVector& below, const BVVector& tone,
                               const BVVector& substrate, double scatterBelow, double scatterTone);

 protected:
  template <class Function>
  void ForInks(i32 ink, Function function);
  template <class Function>
  double GetMeanOf(i32 ink, Function function) const;
  // One ink over a colour, as MixInks does it. The tone colour is worked out when it is empty.
  BVVector PrintOver(const BVVector& below, i32 ink, double amount, const BVVector& tone);
  static BVVector GetAmounts(const BVVector& device);  // from 0 to 1

  BVArray<BVInkRecord> inks_;
  BVVector substrate_;
};

extern template class BVArray<BVInkRecord>;

// The share of light that an ink hides, from its colour over paper and over black.
double CalcInkOpacity(const BVVector& inkOnPaper, const BVVector& paper, const BVVector& black,
                      const BVVector& inkOverBlack);
