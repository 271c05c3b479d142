// Tone curves and corrections, which stand behind the conversion. Where colours of several kinds
// are mixed, they meet in the inks of the press, and these come last: what is transparent gets them
// like all else. The conversion is done in two halves then, and the flattening between.
#pragma once

#include "convert/job/Job.h"
#include "match/ICCColorMatcher.h"

class PressCurves {
 public:
  // Takes them out of the matcher. False, and nothing done, where there are none, or where some
  // colours are to get others than the rest.
  bool TakeFrom(BVICCColorMatcher& matcher, const ConversionSettings& job);
  bool IsEmpty() const { return !isTaken_; }

  // The settings of the first half, without what can be done only once, at the end.
  static ConversionSettings GetFirstHalf(const ConversionSettings& job);
  // The second half: the current file has the colours of the result, and is flattened.
  void Apply(ProcessingInfo& info, const ConversionSettings& job, BVProgress* progress) const;

 private:
  bool isTaken_ = false;
  BVProfileSpec destination_;
  BVDataBase gradations_;
  BVProfileSpec correction_;
};
