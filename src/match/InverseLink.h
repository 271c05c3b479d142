// The way back from a press: a device link from the inks that a conversion answers to those that
// have to enter it. With it colours that are inks of the press already can join a document whose
// own inks are still to be converted, and come out as what they were.
#pragma once

#include "icc/profile/ICCProfile.h"

class BVICCTrafoMgr;
class BVMatrix;
class BVTrafo;

class BVInverseLink {
 public:
  // Both sides of the conversion are CMYK; `press` is the one that it leads to.
  BVInverseLink(const BVPtr<BVTrafo>& conversion, const BVPtr<BVICCProfile>& press);

  // How far colours of the press are off when they have gone back and come again (dE2000): one in
  // twenty is further away. Each column has the inks of one.
  double CalcError(const BVMatrix& colors) const;
  // Calculated in some tenths of a second, and kept as long as the cache can.
  BVPtr<BVICCProfile> GetProfile(BVICCTrafoMgr& cache) const;

 private:
  class Kept;

  const BVPtr<BVTrafo> shared_, conversion_, print_;  // the conversion, and a copy for this job
};
