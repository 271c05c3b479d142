// Profiles whose class follows from what they hold: device links, abstract profiles, and lists of
// named colours.
#pragma once

#include "icc/profile/ICCProfile.h"

class BVColorChart;
class BVProgress;

class BVICCProfileAuto : public BVICCProfile {
 public:
  // The parts of a table as they are; null for one that does nothing. A device link goes from
  // device to device, all others are abstract. Error 3 when no part knows a colour type.
  void SetTrafos(BVTrafo* grid, BVTrafo* input, BVTrafo* output, i32 gridSize, i32 inputEntries,
                 i32 outputEntries, BVProgress* progress = nullptr);
  // Finds the parts itself. Only colorimetric colours on both sides make it abstract. `gridSize`
  // may be a request of CalcGridPoints. Nothing happens for a null transform.
  void SetTrafo(BVTrafo* trafo, i32 gridSize, i32 inputEntries, i32 outputEntries,
                BVProgress* progress = nullptr);
  void SetNamedColors(const BVColorChart& colors);

 private:
  void SetSpaces(u32 deviceClass, u32 srcType, u32 dstType);
};
