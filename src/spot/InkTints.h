// The tints of an ink in equal steps, from none of it on. Guides have thousands of inks, and the
// tints of most lie on a line: of these only the ends are kept, and what rounding has added in
// between. All come back to the last bit.
#pragma once

#include "math/linear/Matrix.h"

class BVInkTints {
 public:
  BVInkTints() = default;
  explicit BVInkTints(const BVMatrix& tints);  // a column each

  bool IsEmpty() const { return kept_.IsEmpty(); }
  BVMatrix GetTints() const;

 private:
  BVMatrix kept_;         // all, or the first and the last one
  BVArray<i8> rounding_;  // for each value, in steps of its last bit
};
