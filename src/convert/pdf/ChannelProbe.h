// Finds out which channels of its result a transform fills for some of its inks, by trying tints of
// them alone and over each other.
#pragma once

#include "color/space/InkColorSpace.h"
#include "math/trafo/Trafo.h"

class PDFChannelProbe {
 public:
  // `inks` and `output` name the channels on both sides of the transform.
  PDFChannelProbe(BVTrafo& trafo, const BVInkColorSpace& inks, const BVInkColorSpace& output)
      : trafo_(trafo), inks_(inks), output_(output) {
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
  BVArray<u8> isUsed_;
};
