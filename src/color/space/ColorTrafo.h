// Converts a colour of any type into any other. To the colorimetric conversions this adds simple
// ones between device colours: a standard RGB, inks by their complement, black for gray. Subclasses
// that know a device replace single steps; Convert finds the road.
//
// Converting changes nothing in the object, so that threads may share it.
#pragma once

#include "color/cie/CIETrafo.h"

class BVColorTrafo : public BVCIETrafo {
 public:
  using BVCIETrafo::BVCIETrafo;

  void LoadSettings(const BVDataBase& settings) override;
  void SaveSettings(BVDataBase& settings) override;
  u32 GetParam(u32 index) override;

  // For a type of 0 the object's own destination type counts, then its source type. A colour
  // without type is taken as one of the source type. Scaled channels ("nm..") are only scaled,
  // whatever the other type is.
  BVVector Convert(u32 type, const BVVector& color) override;

  virtual BVVector RGB2XYZ(const BVVector& rgb);
  virtual BVVector XYZ2RGB(const BVVector& xyz);
  virtual BVVector RGB2CMY(const BVVector& rgb);
  virtual BVVector CMY2RGB(const BVVector& cmy);
  virtual BVVector RGB2Gray(const BVVector& color);  // of any three channels, in their scale
  virtual BVVector Gray2CMY(const BVVector& gray);
  virtual BVVector CMY2CMYK(const BVVector& cmy);
  virtual BVVector CMYK2CMY(const BVVector& cmyk);
  virtual BVVector CMYK2NColor(const BVVector& cmyk, u32 type);
  virtual BVVector NColor2CMYK(const BVVector& color);
  virtual BVVector NColor2CMY(const BVVector& color);
  virtual BVVector CMY2NColor(const BVVector& color, u32 type);
  // What an ink of an n-colour device looks like. Inks that are not told count as cyan, magenta,
  // yellow, black, red, green, blue and black.
  virtual void SetInkColor(i32 index, const BVVector& color);

  static BVVector HLS2RGB(const BVVector& hls);
  static BVVector HSV2RGB(const BVVector& hsv);
  static BVVector RGB2HLS(const BVVector& rgb);
  static BVVector RGB2HSV(const BVVector& rgb);

 private:
  BVVector DoStep(const BVVector& color, u32 type);

  BVArray<BVVector> inkColors_;  // CMYK; an empty colour is not told
};

// The conversion as it stands, for chains of transforms.
class BVDefaultColorTrafo : public BVColorTrafo {
 public:
  using BVColorTrafo::BVColorTrafo;
  u32 GetParam(u32 index) override;
  BVPtr<BVTrafo> CloneForThread() override;
  BVMatrix ConvertMatrix(u32 type, const BVMatrix& colors) override;
  BVMatrix ApplyColumns(const BVMatrix& in) override;
};

// The object behind the next two; never change it.
BVDefaultColorTrafo* GetSharedDefaultColorTrafo();
// Convert for D50 and the observer of 2 degrees. A type of 0 leaves the colour as it is.
BVVector ConvertColor(u32 type, const BVVector& color);
BVMatrix ConvertColors(u32 type, const BVMatrix& colors);
// Angles have no mean. Colours that hold their hue become those with axes, such as Lab for LCh.
BVMatrix ConvertHuesToAxes(const BVMatrix& colors);
// A channel at its full amount and no other; printers that take RGB are asked for the ink.
BVVector GetSolidInk(u32 type, i32 channel);

// Channels scaled from the range of their type to 0..1, and back.
BVVector NormalizeColor(const BVVector& color);
BVVector DenormalizeColor(const BVVector& color, u32 type);
