// Tags that hold a few numbers: colours, a matrix and tone curves. Threads and errors as in
// ICCTag.h.
#pragma once

#include "icc/tag/ICCTag.h"
#include "math/linear/Matrix.h"

// The 16.16 numbers of ICC files. Numbers out of their range become the nearest one.
constexpr double FromS15Fixed16(u32 number) {
  return static_cast<i32>(number) / 65536.0;
}
u32 ToS15Fixed16(double value);

class BVICCXYZTag : public BVICCTag {
 public:
  BV_CLASS_NAME(BVICCXYZTag, BVICCTag)

  explicit BVICCXYZTag(u32 signature = 0) : BVICCTag(signature, FourCC("XYZ ")) {}

  // As in the file, where white is 1. Black without data.
  BVVector GetXYZ() const;
  void SetXYZ(const BVVector& color);  // of any colorimetric type; not scaled

  void Dump(BVXStream& text) const override;
  void SetText(const BVString& text) override;
  BVString GetSummary() const override;
};

// How the colours of a profile were adapted to D50.
class BVChromaticAdaptationTag : public BVICCTag {
 public:
  BV_CLASS_NAME(BVChromaticAdaptationTag, BVICCTag)

  explicit BVChromaticAdaptationTag(u32 signature = 0) : BVICCTag(signature, FourCC("sf32")) {}

  BVMatrix GetMatrix() const;  // the identity without data
  void SetMatrix(const BVMatrix& matrix);

  void Dump(BVXStream& text) const override;
};

class BVICCCurveTag : public BVICCTag {
 public:
  BV_CLASS_NAME(BVICCCurveTag, BVICCTag)

  explicit BVICCCurveTag(u32 signature = 0) : BVICCTag(signature, FourCC("curv")) {}

  // The samples between `min` and `max`. An empty vector is the identity, a single element the
  // exponent of a power function, whatever the limits.
  BVVector GetCurve(double min = 0, double max = 1) const;

  void Dump(BVXStream& text) const override;
};

class BVICCParametricCurveTag : public BVICCTag {
 public:
  BV_CLASS_NAME(BVICCParametricCurveTag, BVICCTag)

  explicit BVICCParametricCurveTag(u32 signature = 0) : BVICCTag(signature, FourCC("para")) {}

  BVVector GetParameters(i32& functionType) const;
  static i32 GetParameterCount(i32 functionType);  // error 3 for a function that is not known

  void Dump(BVXStream& text) const override;
};
