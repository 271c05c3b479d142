// The colours that a device can show, by a mesh of triangles and a cloud of points on their
// surface. It is made once from a transform and then only read; threads may share it.
//
// Points are kept in the rectangular form of a colorimetric type, Lab as a rule. Answers are of the
// type of the colour that was asked with.
#pragma once

#include "base/core/Templates.h"
#include "math/fit/Triangle.h"
#include "math/trafo/TrafoList.h"

class BVGamut : public BVObject {
 public:
  BV_CLASS_NAME(BVGamut, BVObject)

  // Grid points are requests of CalcGridPoints; a type of 0 takes that of the transform's colours.
  // Without a transform points and triangles go, and black and white stay.
  void Calc(BVTrafo* trafo, i32 gridPoints = 0, u32 type = 0);

  const BVVector& GetBlack() const { return black_; }
  const BVVector& GetWhite() const { return white_; }
  // Above 0 outside. The surface is sought on the line from a centre, which may be empty, through
  // the colour.
  double GetBoundaryDistance(const BVVector& color, const BVVector& center = BVVector(),
                             BVVector* boundary = nullptr) const;
  // On the line through the colour, as far along the direction as it goes; for an empty direction
  // the nearest point. A direction of another type is error 10.
  BVVector FindBoundaryPoint(const BVVector& color, const BVVector& direction) const;
  BVVector FindNearestBoundaryPoint(const BVVector& color) const;
  // The colour with the most chroma of a hue, `shift` farther from the middle.
  BVVector GetCuspAtHue(const BVVector& color, double shift = 0) const;
  // For 17 hues the chroma of a source, and by which factor it fits into this gamut.
  void CalcChromaRatios(const BVGamut& source, u32 type, BVVector& chroma, BVVector& ratios) const;

 private:
  void CalcMesh(BVTrafo& trafo, i32 gridPoints);
  void CalcBlackAndWhite(BVTrafo& trafo);
  void CalcCusps();
  BVVector FindByPoints(const BVVector& color, const BVVector& direction) const;

  BVMatrix points_;
  BVVector minimum_, maximum_, median_;
  BVVector black_, white_;
  BVMatrix cusps_, hueExtremes_;
  BVArray<BVTriangle> triangles_;
};

extern template class BVArray<BVTriangle>;

// In cubic units of Lab; 0 without a transform.
double CalcGamutVolume(BVTrafo* trafo, i32 gridPoints = 0);

// The transform behind what makes its inks of RGB, if it takes device values.
BVPtr<BVTrafoList> NewRGBChain(BVTrafo* trafo);
