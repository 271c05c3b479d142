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
  // The same on three numbers; both may be in one place.
  void Forward(const double* xyz, double* jch) const;
  void Inverse(const double* jch, double* xyz) const;

 private:
  // The compressed responses, as if the white were that of equal energy.
  void CalcResponses(const double* xyz, double* responses) const;
  double CalcAchromatic(const double* responses) const;
  double CalcChromaFactor(double hue) const;

  double gains_[3];         // adapt the cone responses to the white
  double luminance_;        // FL
  double induction_;        // Nbb = Ncb
  double chromaFactor_;     // 50000/13 Nc Ncb
  double exponent_;         // c z
  double chromaScale_;      // (1.64 - 0.29^n)^0.73
  double whiteAchromatic_;  // Aw
};

// `conditions` are the five numbers above; those that are missing have their defaults.
BVVector XYZ2JCh(const BVVector& xyz, const BVVector& white, const BVVector& conditions);
BVVector JCh2XYZ(const BVVector& jch, const BVVector& white, const BVVector& conditions);
BVCIECAM02Model MakeCIECAM02Model(const BVVector& white, const BVVector& conditions);
