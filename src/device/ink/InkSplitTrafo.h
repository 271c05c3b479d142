// For presses that print an ink in a light and a dark version: colours know one channel for both,
// and this transform shares its amount between them. It finds such pairs by the colours of the
// solids, and curves for them that keep the tones even.
//
// Set up by one thread; then threads may share it.
#pragma once

#include "color/curve/VectorLinearization.h"
#include "math/trafo/MatrixTrafo.h"
#include "math/trafo/TrafoList.h"

class BVInkSplitBaseTrafo : public BVMatrixTrafo {
 public:
  using BVMatrixTrafo::BVMatrixTrafo;
  virtual void SetFactor(i32 source, i32 destination, double factor);
};

// How the tones of a pair are shared, in percent; negative values are worked out.
struct BVInkSplitLimits {
  double limitDark = 100;  // up to which tone of the dark ink the light one alone reaches
  double solidDark = 100;  // amounts of both in full colours, and the most of the light one
  double peakLight = 100;
  double endLight = 0;
  double blend = -100;  // how gently the light ink gives way
};

class BVInkSplitTrafo : public BVInkSplitBaseTrafo {
 public:
  enum Flags : u32 {
    // The lowest four bits: towards the dark ink alone where much other ink is printed.
    kPlain = 0,
    kBlendByTotal = 1,
    kBlendByOthers = 2,
    kBlendByLargestOther = 3,
    kWithDiagonal = 0x100,   // channels without a pair stay as they are
    kPairsAlone = 0x200,     // nothing else prints with the inks of a pair
    kKeepPrimaries = 0x400,  // no pairs among cyan, magenta, yellow and black
    kPrimariesFirst = 0x800,
    kTrimSources = 0x1000,
  };

  BVInkSplitTrafo() { ResetMatrix(0, 0); }
  void SetFlags(u32 flags) { flags_ = flags; }
  u32 GetFlags() const { return flags_; }
  u32 GetSplitMode() const { return flags_ & 15; }
  void ResetMatrix(i32 sources, i32 destinations);

  BVVector Apply(const BVVector& in) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override { return BVTrafo::ApplyColumns(in); }
  // What this transform does, as one entry or as several that a link table can make curves of.
  virtual void AppendTrafos(BVTrafoList* list);

  virtual void SetSplitPair(i32 source, i32 dark, i32 light, double factor);  // -1: the lower one
  // Curves by parameters in percent: where the dark ink begins and how far it goes, how fast the
  // light one grows and where it ends. Equal channels have a curve of one ink.
  virtual void CalcSplitCurve(i32 dark, i32 light, double darkStart, double darkMaximum,
                              double lightSlope, double lightEnd);
  virtual void SetSplitCurves(BVColorLinearization* curves, bool takeOver) {
    splitCurves_ = BVPtr<BVColorLinearization>(curves, takeOver);
  }
  // Curves by what the device prints.
  virtual void OptimizeSplitCurve(BVTrafo* device, i32 dark, i32 light, BVInkSplitLimits limits);
  // Finds all pairs among the channels of the mask, and answers how many there are.
  virtual i32 Calc(BVTrafo* device, u32 mask, const BVInkSplitLimits& limits);
  // Makes the tones of the sources even, up to limits for the inks.
  virtual void CalcLinearization(BVTrafo* data, const BVVector& inkLimits);

  BVArray<i32> GetSourceChannels() const;
  BVArray<i32> GetSplitOutputs(i32 source) const;
  bool IsSplitChannel(i32 channel) const;
  void ReorderPrimaries(BVTrafo* device);
  void TrimSources(i32 count);  // below 1: behind the last that prints

 private:
  struct Candidate {
    i32 dark, light;
    double quality;
  };

  BVArray<Candidate> FindCandidates(BVTrafo* device, u32 mask,
                                    const BVInkSplitLimits& limits) const;
  BVColorLinearization& GetCurves();
  BVPtr<BVTrafoList> NewPlainList() const;

  u32 flags_ = kWithDiagonal | kKeepPrimaries;
  BVMatrix darkOnly_;  // the matrix with the dark ink of each pair alone
  BVPtr<BVColorLinearization> inputCurves_, splitCurves_;  // either may be null
};

// From 0 to 1, how well `light` serves as a light version of `solid`; `amount` gets how much of the
// solid ink it looks like.
double RateInkSplitPair(BVTrafo* device, i32 solid, i32 light, double* amount = nullptr);
