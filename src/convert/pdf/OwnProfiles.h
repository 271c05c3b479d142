// The profiles of a document's own colour spaces. Each needs a link to the press, which takes some
// hundredth of a second for the first colour and seconds for a picture. Real documents have a few
// dozen; a small file may hold thousands that differ in one number.
#pragma once

#include "icc/profile/ICCProfile.h"
#include "math/linear/Matrix.h"

class PDFDoc;

class PDFOwnProfiles {
 public:
  explicit PDFOwnProfiles(const PDFDoc& document);

  // Null: the profile is to be converted as it is. Once the document has more than its size allows,
  // `profile` becomes the one among the first that is most like it, and the answer leads there.
  BVPtr<BVTrafo> FindWay(BVPtr<BVICCProfile>& profile);

 private:
  struct Known {
    BVPtr<BVICCProfile> profile;
    BVMatrix looks;  // Lab
  };

  const i64 most_;
  i64 count_ = 0;
  BVArray<Known> known_;  // those that colours can be converted to
};
