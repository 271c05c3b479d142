// How far two colours lie apart. A method gives a vector, whose length is the difference: it tells
// lightness from chroma and hue, or one channel from another. Options and reports know the methods
// by their names.
//
// Asking changes nothing: threads may share an object.
#pragma once

#include "color/space/ColorTypes.h"
#include "math/linear/Matrix.h"

// Constant, long name, short name, the type in which callers best keep their colours, and the type
// that the formula works on. The codes count up from 0. A type of 0 takes colours as they are.
#define BV_DELTA_METHODS(X)                                                    \
  X(kDeltaAuto, "Delta-Auto", "Delta", 0, 0)                                   \
  X(kDeltaRaw, "Delta-Raw", "dRaw", 0, 0)                                      \
  X(kDeltaE76, "DeltaE-76", "dE76", kColorLab, kColorLab)                      \
  X(kDeltaLCh, "Delta-LCh", "dLCh", kColorLab, kColorLab)                      \
  X(kDeltaLuv, "Delta-Luv", "dLuv", kColorLuv, kColorLuv)                      \
  X(kDeltaJCh, "Delta-JCh", "dJCh", kColorJab, kColorJab)                      \
  X(kDeltaJab, "Delta-Jab", "dJab", kColorJab, kColorJab)                      \
  X(kDeltaE94, "DeltaE-94", "dE94", kColorLab, kColorLab)                      \
  X(kDeltaE2000, "DeltaE-2000", "dE00", kColorLab, kColorLab)                  \
  X(kDeltaDIN99, "DeltaE-DIN99", "dE99", kColorLab, kColorLab)                 \
  X(kDeltaDIN99d, "DeltaE-DIN99d", "dE99d", kColorXYZ, kColorXYZ)              \
  X(kDeltaE94Kuehni, "DeltaE-94-Kuehni", "dE94K", kColorXYZ, kColorXYZ)        \
  X(kDeltaXYZ, "Delta-XYZ", "dXYZ", kColorXYZ, kColorXYZ)                      \
  X(kDeltaAB, "Delta-ab", "dab", kColorLab, kColorLab)                         \
  X(kDeltaLC, "Delta-LC", "dLC", kColorLab, kColorLab)                         \
  X(kDeltaLH, "Delta-Lh", "dLh", kColorLab, kColorLab)                         \
  X(kDeltaL, "Delta-L", "dL", kColorLab, kColorLab)                            \
  X(kDeltaC, "Delta-C", "dC", kColorLab, kColorLab)                            \
  X(kDeltaH, "Delta-H", "dH", kColorLab, kColorLab)                            \
  X(kDeltaLcsh, "Delta-Lcsh", "dLcsh", kColorLcs, kColorLcs)                   \
  X(kDeltaOutOfGamut, "Delta-OOGv1", "dOOGv1", kColorLcs, kColorLcs)           \
  X(kDeltaPerceptual, "Delta-Perceptual", "dPerc", kColorLcs, kColorLcs)       \
  X(kDeltaColorimetric, "Delta-Colorimetric", "dCol", kColorLcs, kColorLcs)    \
  X(kDeltaSaturation, "Delta-Saturation", "dSat", kColorLcs, kColorLcs)        \
  X(kDeltaLcs, "Delta-Lcs", "dLcs", kColorLcs, kColorLcs)                      \
  X(kDeltaRGB, "Delta-RGB", "dRGB", kColorRGB, kColorRGB)                      \
  X(kDeltaDensity, "Delta-Density", "dDens", kColorDensity, kColorCMYKDensity) \
  X(kDeltaCMC11, "Delta-CMC 1:1", "dCMC11", kColorLab, kColorLab)              \
  X(kDeltaCMC21, "Delta-CMC 2:1", "dCMC21", kColorLab, kColorLab)              \
  X(kDeltaSort, "Delta-Sort", "dSort", kColorXYZ, kColorXYZ)                   \
  X(kDeltaTest, "Delta-Test", "dTest", kColorLcs, kColorXYZ)                   \
  X(kDeltaMetamerism, "Metamerism (D65/A)", "dMetam", kColorReflectance, 0)    \
  X(kDeltaLabWeighted, "Delta-Lab-Weighted", "dLabW", kColorLab, kColorLab)    \
  X(kDeltaISO20654, "Delta-ISO20654", "dISO20654", kColorXYZ, kColorXYZ)       \
  X(kDeltaSpot, "Delta-Spot", "dSpot", kColorLab, kColorLab)                   \
  X(kDeltaSum, "Delta-Sum", "dSum", 0, 0)

enum BVDeltaMethod : i32 {
  kDeltaUndefined = -1,
#define BV_DELTA_METHOD(constant, ...) constant,
  BV_DELTA_METHODS(BV_DELTA_METHOD)
#undef BV_DELTA_METHOD
      kDeltaMethodCount
};

class BVColorDifference {
 public:
  explicit BVColorDifference(i32 method = kDeltaAuto) : method_(method) {}
  virtual ~BVColorDifference() = default;

  // An unknown method is error 3 when colours are compared.
  i32 GetMethod() const { return method_; }
  void SetMethod(i32 method) { method_ = method; }
  // Colours that are compared often are best converted to this type once; `otherwise` is the answer
  // of methods that take any.
  u32 GetWorkingType(u32 otherwise) const;

  virtual BVVector CalcDeltaVector(const BVVector& a, const BVVector& b) const;
  virtual double CalcDelta(const BVVector& a, const BVVector& b) const;
  virtual double CalcNorm(const BVVector& delta) const;
  // Column by column.
  virtual BVMatrix CalcDeltaVectors(const BVMatrix& a, const BVMatrix& b) const;
  virtual BVVector CalcDeltas(const BVMatrix& a, const BVMatrix& b) const;

  static const char* GetMethodName(i32 method);
  static const char* GetMethodShortName(i32 method);
  // Takes long and short names, a number from 1 on, and a few aliases; else kDeltaUndefined.
  static i32 GetMethodFromName(const char* name);

 private:
  BVMatrix ConvertForFormula(const BVMatrix& colors) const;

  i32 method_;
};

// How much of a solid ink, mixed with a second colour, comes closest to the target: 1 is the solid
// itself, and more than 1 takes the second colour away. `best` becomes the mixture.
double FindBestMatchFactor(const BVVector& target, const BVVector& solid, const BVVector& second,
                           BVVector& best, const BVColorDifference& difference);
