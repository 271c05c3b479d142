// The colour-appearance model CIECAM02 for one white and one set of viewing conditions, and the
// cone matrices that chromatic adaptation uses. A model never changes: threads may share it.
#pragma once

#include "math/linear/Matrix.h"

// XYZ to the responses of the eye.
const BVMatrix& GetCAT02Matrix();
const BVMatrix& GetHPEMatrix();
const BVMatrix& GetHPECAT02InvMatrix();  // from those of CAT02 to those of Hunt, Pointer, Estevez
const BVMatrix& GetBradfordMatrix();
const BVMatrix& GetVonKriesMatrix();

class BVCIECAM02Model {
 public:
  // Luminance of the adapting field in cd/m2, luminance of the background in percent of white, and
  // the surround: degree of adaptation, impact, chromatic induction.
  BVCIECAM02Model(const BVVector& white, double la, double yb, double f, double c, double nc);

  BVVector Forward(const BVVector& xyz) const;  // JCh
  BVVector Inverse(const BVVector& jch) const;  // XYZ

 private:
  void CalcAdapted(const double* xyz, double* response) const;
  double CalcAchromatic(const double* response) const;

  double gain_[3];  // adapts the cone responses to the white
  double whiteResponse_, luminance_, exponent_, induction_, chroma_, chromaFactor_;
};

// `conditions` are the five numbers above; those that are missing have their defaults.
BVVector XYZ2JCh(const BVVector& xyz, const BVVector& white, const BVVector& conditions);
BVVector JCh2XYZ(const BVVector& jch, const BVVector& white, const BVVector& conditions);
