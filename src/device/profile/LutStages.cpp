#include "device/profile/LutStages.h"

#include <algorithm>

#include "color/curve/LinearizeGridPoints.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"
#include "color/space/NormTrafo.h"
#include "icc/profile/ICCProfile.h"
#include "icc/trafo/LutWriter.h"

void SetGridPlaces(LutStages& stages, i32 gridSize, const BVMatrix& samples) {
  BVLinearizeGridPoints places;
  places.SetFromData(gridSize, samples, BVLinearizeGridPoints::kFirstThree);
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(samples.GetType());
  places.CurvesToGridIndex(*curves);
  stages.input.Append(curves);
  const BVPtr<BVColorLinearization> inverse = BVNew<BVColorLinearization>(*curves);
  inverse->InvertCurves();
  stages.grid.Prepend(inverse);
}

BVPtr<BVICCLutTag> AddLutTag(BVICCProfile& profile, u32 signature, u32 srcType, u32 dstType,
                             LutSizes sizes, LutStages& stages, BVProgress* progress) {
  // Tables begin Lab with a lightness of 100 at 0xFF00. A line of two samples cannot bend there.
  if (srcType == kColorLab && dstType != kColorLab) {
    sizes.inputEntries = std::max(sizes.inputEntries, 256);
  }
  const BVPtr<BVICCLutTag> tag = BVNew<BVICCLutTag>(signature);
  SetLutShape(*tag, {BVColors::GetChannelCount(srcType), BVColors::GetChannelCount(dstType),
                     std::max(sizes.grid, 2), std::max(sizes.inputEntries, 2),
                     std::max(sizes.outputEntries, 2)});
  const auto prepare = [](BVTrafoList& list) -> BVTrafo* {
    if (list.GetCount() == 0) return nullptr;
    WrapInNormTrafos(&list);
    return &list;
  };
  if (BVTrafo* grid = prepare(stages.grid)) {
    WriteLutGrid(*tag, *grid, progress);
  } else {
    InitLut(*tag, srcType, dstType);
  }
  WriteLutInput(*tag, prepare(stages.input), srcType, dstType);
  WriteLutOutput(*tag, prepare(stages.output), srcType, dstType);
  profile.AddTag(tag);
  return tag;
}
