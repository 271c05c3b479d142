// Finds out which channels of its result a transform fills for some of its inks, by trying tints of
// them alone and over each other.
#pragma once

#include "base/core/Progress.h"
#include "color/space/InkColorSpace.h"
#include "math/trafo/Trafo.h"

class PDFChannelProbe {
 public:
  // `inks` and `output` name the channels on both sides of the transform.
  // The progress may be null; it can end the search.
  PDFChannelProbe(BVTrafo& trafo, const BVInkColorSpace& inks, const BVInkColorSpace& output,
                  BVProgress* progress = nullptr)
      : trafo_(trafo), inks_(inks), output_(output), progress_(progress) {
    isUsed_.SetSize(output.GetChannelCount());
  }

  // Tries so many tints of each of these inks, in all combinations. Where they are too many, all
  // channels count as used.
  void Try(const BVInkColorSpace& varied, i32 tints);
  bool AreAllUsed() const { return isUsed_.Find(0) < 0; }
  BVInkColorSpace GetUsed() const;

 private:
  void TryBlock(const BVArray<i32>& varied, i32 tints, i32 start, i32 count);

  BVTrafo& trafo_;
  const BVInkColorSpace inks_, output_;
  BVProgress* const progress_;
  BVArray<u8> isUsed_;
};
