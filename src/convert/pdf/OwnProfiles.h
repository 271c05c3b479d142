// The profiles of a document's own colour spaces. Each needs a link to the press, which takes some
// hundredth of a second for the first colour and seconds for a picture. Real documents have a few
// dozen; a small file may hold thousands that differ in one number.
#pragma once

#include <map>

#include "icc/profile/ICCProfile.h"
#include "math/linear/Matrix.h"

class PDFDoc;
class PDFObj;

class PDFOwnProfiles {
 public:
  explicit PDFOwnProfiles(const PDFDoc& document);

  // Null: the profile is to be converted as it is. Once the document has more than its size allows,
  // `profile` becomes the one among the first that is most like it, and the answer leads there.
  BVPtr<BVTrafo> FindWay(BVPtr<BVICCProfile>& profile);
  // The same for a CalGray space, whose profile takes long to make.
  BVPtr<BVTrafo> FindGrayWay(const PDFObj& space, BVPtr<BVICCProfile>& profile);

 private:
  struct Known {
    BVPtr<BVICCProfile> profile;
    BVMatrix looks;  // Lab
  };

  const i64 most_;
  i64 count_ = 0;
  BVArray<Known> known_;                         // those that colours can be converted to
  std::map<double, BVPtr<BVICCProfile>> grays_;  // by their gamma
};
