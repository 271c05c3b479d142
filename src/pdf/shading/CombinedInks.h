// Two shadings that lie over each other become one, whose colour space has the inks of both. An ink
// takes its value from the first shading when that has an ink of the name, else from the second.
#pragma once

#include "color/space/InkColorSpace.h"
#include "math/linear/Vector.h"

class PDFCombinedInks {
 public:
  // An ink of the combined space that neither of the others has is error 7.
  PDFCombinedInks(const BVInkColorSpace& first, const BVInkColorSpace& second,
                  const BVInkColorSpace& combined);

  i32 GetCount() const { return sources_.GetCount(); }
  u32 GetNormType() const { return normType_; }

  // The colour for all inks; colours that are too short are error 7.
  BVVector MergeColorsByChannel(const BVVector& first, const BVVector& second) const;
  // The same for a pair of values for each ink.
  BVVector MergeRanges(const BVVector& first, const BVVector& second) const;

 private:
  struct Source {
    i32 channel;
    bool isSecond;
  };

  BVArray<Source> sources_;
  u32 normType_;
};
