// Transforms written as formulas, in the language of Evaluate.h. The channels are the variables x0
// to x9, which the formula changes: "x1 = 0; x2 = 0" takes the chroma out of a Lab colour. One that
// uses the name xi runs once for each channel first, with that channel as xi. One with a matrix in
// brackets sees the colour as the single column x: "x = [0.5 0 0; 0 1 0] * x".
//
// Further channels pass through unchanged. A formula that reads anything but its channels before it
// writes it may depend on the colour before: it gets the colours one after another. All others may
// be applied on all cores, by clones; GetVariable may then answer with the values of any colour.
// Threads that apply one object wait for each other, colour by colour.
#pragma once

#include <mutex>

#include "math/formula/Evaluate.h"
#include "math/trafo/Trafo.h"

class BVEvaluateTrafo : public BVTrafo {
 public:
  explicit BVEvaluateTrafo(const BVString& formula);  // error 19 for a character without a meaning

  BVVector Apply(const BVVector& in) override;
  BVMatrix ApplyMatrix(const BVMatrix& in, BVProgress* progress = nullptr) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override;
  BVPtr<BVTrafo> CloneForThread() override;

  virtual void SetVariable(const BVString& name, double value);
  virtual double GetVariable(const BVString& name) const;
  virtual bool UsesName(const BVString& name) const;

 protected:
  // A copy begins with a free one.
  struct Guard : std::recursive_mutex {
    Guard() = default;
    Guard(const Guard&) : std::recursive_mutex() {}
  };

  bool IsRepeatable() const;  // whether a colour always gives the same

  mutable Guard guard_;  // over the variables

 private:
  BVEvaluateDouble numbers_;
  BVEvaluateMatrix matrices_;  // in place of the other one when the formula has brackets
  bool hasMatrix_, usesXi_;
};

// With the dimensions and types of both sides, as for a formula out of a profile.
class BVEvaluateTypeTrafo : public BVEvaluateTrafo {
 public:
  BVEvaluateTypeTrafo(const BVString& formula, i32 srcDim, i32 dstDim, u32 srcType, u32 dstType)
      : BVEvaluateTrafo(formula),
        srcDim_(srcDim),
        dstDim_(dstDim),
        srcType_(srcType),
        dstType_(dstType) {}

  i32 GetSrcDim() const override { return srcDim_; }
  i32 GetDstDim(i32) const override { return dstDim_; }
  u32 GetSrcType() const override { return srcType_; }
  u32 GetDstType(u32) const override { return dstType_; }
  BVVector Apply(const BVVector& in) override;
  BVPtr<BVTrafo> CloneForThread() override;

 private:
  i32 srcDim_, dstDim_;
  u32 srcType_, dstType_;
};
