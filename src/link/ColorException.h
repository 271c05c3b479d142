// The last link of a chain from device to device. It knows the colour that entered the chain and
// what the chain made of it, and where the first is special (ExceptionFlags.h) it moves the second
// towards a colour that stays special. How far depends on how near the source is to the special
// colour, so that tables show no steps.
//
// The source comes as the reference vector, which a BVSetRefVectorTrafo in front of the chain sets;
// without one a referenced transform is applied to the source, and its result is corrected. One
// thread at a time: CloneForThread answers a copy.
#pragma once

#include "color/curve/VectorLinearization.h"
#include "color/space/InkLimitTrafo.h"
#include "link/ExceptionFlags.h"
#include "math/trafo/RefTrafo.h"

// Colours that a user protects: a box, and all that is less than `radius` away from it.
struct BVExceptionArea {
  using BVRelocatable = BVExceptionArea;

  BVVector low, high;
  double softWidth = 0;  // how far outside the exception fades away
  double radius = 0;
  bool keepsInkLimit = true;
};

class BVColorException : public BVRefTrafo {
 public:
  BVColorException(u32 srcType, u32 dstType);

  void SetColorTypes(u32 srcType, u32 dstType);  // drops the linearisations
  // Curves of the two devices: what is taken over straight from the source passes the inverse of
  // the first and then the second. Null is none; with `takeOver` the caller's own references pass
  // over. The gray curve leads grays of the source to black ink, 0..1.
  virtual void SetLinearizations(BVColorLinearization* source, BVColorLinearization* destination,
                                 const BVCurveLinearization& grayCurve, bool takeOver);
  virtual void SetFlags(u32 flags) { flags_ = flags, view_ = {}; }
  virtual u32 GetFlags() const { return flags_; }
  virtual void SetMultiColorOptions(u32 options) { multiColorOptions_ = options, view_ = {}; }
  virtual u32 GetMultiColorOptions() const { return multiColorOptions_; }
  // How near is near, as a part of the range of a channel.
  virtual void SetTolerance(double tolerance) { tolerance_ = tolerance, view_ = {}; }
  virtual double GetTolerance() const { return tolerance_; }
  // A bit for each source channel; colours with ink in another are no exceptions.
  virtual void SetChannelMask(u32 mask) { channelMask_ = mask; }
  virtual u32 GetChannelMask() const { return channelMask_; }
  // Lines such as "Spot CMYK 0 100 100 0 Radius 5"; docs/links.md has all of them. What cannot be
  // read is left out. Set the tolerance first.
  virtual void SetExceptionList(const BVString& text);
  virtual void SetInkLimit(const BVVector& channelLimits, double inkTotal);
  // How far from the full yellow of a screen the other inks are all there, as a part of yellow.
  virtual void SetWidthOfYellow(double width) { widthOfYellow_ = width, view_ = {}; }
  // How much yellow ink it gets, in percent. Without it lime comes near full ink, and orange keeps
  // its own.
  void SetFullYellow(double ink) { fullYellow_ = ink; }

  i32 GetSrcDim() const override { return srcDim_; }
  i32 GetDstDim(i32) const override { return dstDim_; }
  u32 GetSrcType() const override { return srcType_; }
  u32 GetDstType(u32) const override { return dstType_; }
  BVVector Apply(const BVVector& in) override;
  u32 GetParam(u32 index) override;
  BVPtr<BVTrafo> CloneForThread() override;

  bool IsActive() const;
  virtual BVVector ApplyExceptions(const BVVector& source, const BVVector& result);
  // Column by column, as many as both have; further results stay.
  virtual BVMatrix ApplyExceptionsToMatrix(const BVMatrix& source, const BVMatrix& result);
  // Which of these colours are exceptions, or with `invert` which are not.
  virtual BVArray<i32> FindAffectedColors(const BVMatrix& colors, bool invert);

  // The steps of ApplyExceptions. Weights run from 0 to 1.
  virtual double GetListWeight(const BVVector& source, bool& keepsInkLimit) const;
  virtual double CalcWeight(double distance, double width) const;
  // The inks of the source, as they are.
  virtual BVVector CalcDirectColor(const BVVector& source, const BVVector& result);
  // The result without inks that are foreign to the source.
  virtual BVVector CalcPurifiedColor(const BVVector& source, const BVVector& result);
  virtual BVVector ApplyGrayExceptions(const BVVector& source, const BVVector& result,
                                       const BVVector& target);
  virtual BVVector ApplyRGBExceptions(const BVVector& source, const BVVector& result,
                                      const BVVector& target);
  virtual BVVector ApplyCMYKExceptions(const BVVector& source, const BVVector& result,
                                       const BVVector& target);
  virtual BVVector ApplyMultiColorExceptions(const BVVector& source, const BVVector& result);
  // For each channel what is farther from the reference; a for equal ones.
  virtual BVVector PickFarther(const BVVector& reference, const BVVector& a,
                               const BVVector& b) const;

 private:
  // The special colours of a type. They take a conversion each, and every node of a link table
  // needs them.
  enum Solid { kCyan, kMagenta, kYellow, kRed, kGreen, kBlue, kSolids };
  struct SourceColors {
    u32 type = 0;
    BVVector white, black, fullBlack, solids[kSolids];
  };
  struct TargetColors {
    u32 type = 0;
    BVVector white, black, fullBlack;
  };
  const SourceColors& GetSourceColors(u32 type);
  const TargetColors& GetTargetColors(u32 type);

  // What a colour is moved to, and how far.
  struct Correction {
    BVVector aim;
    double weight;

    void Raise(double to) { weight = to > weight ? to : weight; }
    void MoveAim(const BVVector& special, double nearness);
  };

  // How near a colour is to each structure of inks.
  struct Structure {
    double solids[kSolids] = {};
    double primary = 0, secondary = 0, duplex = 0, triplex = 0;
  };

  // What the exceptions say of a source before there is a result. A search tries hundreds of
  // results for one source.
  struct SourceView {
    BVVector source;  // empty for no view
    u32 dstType = 0;
    BVVector inks, direct;
    double listWeight = 0, gray = 0, black = 0, white = 0;
    bool keepsInkLimit = false;
    Structure structure;
  };
  const SourceView& LookAt(const BVVector& source, const BVVector& result);

  bool Has(u32 flags) const { return (flags_ & flags) != 0; }
  bool IsOnlyAboutWhite() const;
  void AddSpot(const BVArray<BVString>& words, i32 gridSize, bool keepsInkLimit);
  // Grays and colorimetric values have no solid inks to compare with.
  static bool HasSolids(const BVVector& source);
  void KeepSolids(const BVVector& source, double width, double shareOfPrimaries,
                  Correction& correction);
  // Inks in any scale.
  void KeepPureInks(double c, double m, double y, double k, double width,
                    Correction& correction) const;
  Structure FindStructure(const BVVector& inks, bool isRGB);
  BVVector SeparateGray(const BVVector& inks);
  BVVector FindGray(const SourceView& view, const BVVector& result);
  BVVector KeepExtraInks(const BVVector& source, const BVVector& result,
                         const BVVector& corrected) const;
  BVVector StrengthenSecondary(const BVVector& source, const BVVector& color);
  BVVector ClipEdges(const BVVector& color, const BVVector& source, bool keepsInkLimit);
  // The rules that hold for every colour, special or not.
  BVVector LimitInks(const BVVector& color, const BVVector& source, double black,
                     bool keepsInkLimit);

  u32 flags_ = 0, multiColorOptions_ = 0, channelMask_ = 0xFFFF;
  double tolerance_ = 0.01, widthOfYellow_ = 0.19, fullYellow_ = 0;
  u32 srcType_ = 0, dstType_ = 0;
  i32 srcDim_ = 0, dstDim_ = 0;
  SourceColors sourceColors_[2];  // of the source type, and of the one it is converted to
  TargetColors targetColors_;
  BVInkLimitTrafo inkLimit_;
  BVPtr<BVColorLinearization> srcCurves_, dstCurves_;
  BVCurveLinearization grayCurve_;
  BVArray<BVExceptionArea> areas_;
  double lowestInkTotal_ = -1, highestInkTotal_ = -1;  // a band of exceptions, or none
  SourceView view_;                                    // of the last source
};
