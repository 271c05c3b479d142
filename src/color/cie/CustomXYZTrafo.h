// Five rendering intents that options of the whole process define: "CustomIntent0/mode" and its
// neighbours are those of kIntentCustom1. They are read when the transform is brought up to date
// after a change of its points; missing ones take their defaults.
//
// Mode 0 moves white a part of its way to the destination ("/factor", one half at first), mode 1
// scales all colours by "/factor". Mode 2 adapts to "/refWhite" (D50 when empty), makes the black
// neutral, maps the gamut, and goes back the same way: "/whiteMethod", "/blackMethod" and
// "/gamutMethod" are the intents that do it.
#pragma once

#include "color/cie/XYZTrafoBase.h"

class BVCustomXYZTrafo : public BVXYZTrafoBase {
 public:
  // The mode is that of its stages. An option that makes no sense is an error at the first colour.
  BVCustomXYZTrafo(i32 intent, u32 mode);

 protected:
  void Prepare() override;
  void MapColor(double* xyz) const override;

 private:
  void BuildPipeline(const BVString& prefix);

  const i32 intent_;
  const u32 stageMode_;
  BVArray<BVPtr<BVXYZTrafoBase>> stages_;
};
