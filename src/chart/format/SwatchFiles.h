// The swatch files of image editors: lists of named colours, in the exchange format (ASE) also in
// groups. A chart gets a patch for each colour; since its matrices hold one type each, colours of
// several types become Lab there, and stand beside it as they were. What is cut short or makes no
// sense is error 19.
#pragma once

#include "base/core/Templates.h"
#include "math/linear/Vector.h"

class BVBuffer;
class BVColorChart;
class BVStream;

// The source of a chart whose swatches had several types: each patch's own colour.
class BVSwatchColors : public BVObject {
 public:
  BV_CLASS_NAME(BVSwatchColors, BVObject)

  explicit BVSwatchColors(const BVArray<BVVector>& ownColors) : colors(ownColors) {}
  const BVArray<BVVector> colors;
};

// Both fill a new chart, from where the buffer stands.
void ReadASESwatches(BVColorChart& chart, BVBuffer& file);  // error 7 without colours
void ReadACOSwatches(BVColorChart& chart, BVBuffer& file);

// The colorimetric data where there are any, else those of the device. Without either it is
// error 7.
void WriteASESwatches(const BVColorChart& chart, BVStream* file);
// Two lists, of which old programs read the first one, without names. More than 65,535 colours are
// error 3.
void WriteACOSwatches(const BVColorChart& chart, BVStream* file);
