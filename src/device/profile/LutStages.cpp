#include "device/profile/LutStages.h"

#include <algorithm>

#include "color/curve/LinearizeGridPoints.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"
#include "color/space/NormTrafo.h"
#include "icc/profile/ICCProfile.h"
#include "icc/trafo/ICCLutTrafos.h"
#include "icc/trafo/LutWriter.h"
#include "math/grid/HyperSquareWeights.h"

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

namespace {

bool IsCurve(BVTrafo& trafo) {
  return trafo.GetParam(BVTrafo::kChannelwise) == 1 || dynamic_cast<BVAdaptICC4LabNorm*>(&trafo);
}

// What stands between curves, a matrix above all, becomes part of the grid.
BVPtr<BVICCLutTag> NewLutTag(BVICC4LutTag& table, u32 srcType, u32 dstType) {
  BVTrafoList elements, input, grid, output;
  AppendLutTag(elements, BVPtr<BVICC4LutTag>(&table, false), BVHyperSquareWeights::kMultilinear,
               srcType, dstType);
  const i32 count = elements.GetCount();
  i32 first = 0, last = count;
  while (first < last && IsCurve(*elements.GetTrafo(first))) ++first;
  while (last > first && IsCurve(*elements.GetTrafo(last - 1))) --last;
  for (i32 i = 0; i < count; ++i) {
    (i < first ? input : i < last ? grid : output).Append(elements.GetTrafo(i), false);
  }

  i32 gridSize = 2;
  const BVCLUT samples = table.GetGrid();
  for (const i32 size : samples.GetGridSizes()) gridSize = std::max(gridSize, size);
  constexpr i32 kSampledSize = 33;
  if (grid.GetCount() > 1 || (grid.GetCount() == 1 && samples.GetInputChannelCount() == 0)) {
    gridSize = std::max(gridSize, table.GetInputCount() > 3 ? 17 : kSampledSize);
  }
  const BVPtr<BVICCLutTag> tag = BVNew<BVICCLutTag>(table.GetSignature());
  SetLutShape(*tag,
              {table.GetInputCount(), table.GetOutputCount(), gridSize, kLabEntries, kLabEntries});
  InitLut(*tag, srcType, dstType);
  if (grid.GetCount() > 0) WriteLutGrid(*tag, grid);
  WriteLutInput(*tag, &input, srcType, dstType);
  WriteLutOutput(*tag, &output, srcType, dstType);
  return tag;
}

}  // namespace

BVPtr<BVICCLutTag> GetLutTag(const BVICCProfile& profile, u32 signature) {
  BVICCTag* const tag = profile.FindTag(signature);
  if (auto* table4 = BVCast<BVICC4LutTag>(tag)) {
    if (table4->GetInputCount() < 1) return nullptr;
    return NewLutTag(*table4, GetLutTagInputSpace(*tag, &profile),
                     GetLutTagOutputSpace(*tag, &profile));
  }
  return BVPtr<BVICCLutTag>(BVCast<BVICCLutTag>(tag), false);
}

namespace {

class LutTagOnDemand : public BVICCLutTag {
 public:
  using BVICCLutTag::BVICCLutTag;

  void SetTrafo(const BVTrafoList& trafo) {
    trafo_.RemoveAll();
    trafo_.AppendList(&trafo, false);
    isKnown_.SetSize(CheckedIntCast(GetShape().GetGridPointCount()));
  }
  bool HasWholeGrid() const override { return isKnown_.IsEmpty(); }  // when there is nothing in it
  void NeedGridPoints(const BVArray<i32>& points) override {
    BVArray<i32> missing;
    for (const i32 point : points) {
      if (isKnown_[point]) continue;
      isKnown_[point] = 1;
      missing.Add(point);
    }
    try {
      WriteLutGridPoints(*this, trafo_, missing);
    } catch (...) {
      for (const i32 point : missing) isKnown_[point] = 0;
      throw;
    }
  }

 private:
  BVTrafoList trafo_;
  BVArray<u8> isKnown_;  // for each point
};

BVTrafo* WrapStage(BVTrafoList& list) {
  if (list.GetCount() == 0) return nullptr;
  WrapInNormTrafos(&list);
  return &list;
}

// `writeGrid` gets the list for the grid, which is not empty.
template <class WriteGrid>
void AddTag(BVICCProfile& profile, const BVPtr<BVICCLutTag>& tag, u32 srcType, u32 dstType,
            LutSizes sizes, LutStages& stages, WriteGrid writeGrid) {
  // Tables begin Lab with a lightness of 100 at 0xFF00. A line of two samples cannot bend there.
  if (srcType == kColorLab && dstType != kColorLab) {
    sizes.inputEntries = std::max(sizes.inputEntries, 256);
  }
  SetLutShape(*tag, {BVColors::GetChannelCount(srcType), BVColors::GetChannelCount(dstType),
                     std::max(sizes.grid, 2), std::max(sizes.inputEntries, 2),
                     std::max(sizes.outputEntries, 2)});
  if (WrapStage(stages.grid)) {
    writeGrid(stages.grid);
  } else {
    InitLut(*tag, srcType, dstType);
  }
  WriteLutInput(*tag, WrapStage(stages.input), srcType, dstType);
  WriteLutOutput(*tag, WrapStage(stages.output), srcType, dstType);
  profile.AddTag(tag);
}

}  // namespace

BVPtr<BVICCLutTag> AddLutTag(BVICCProfile& profile, u32 signature, u32 srcType, u32 dstType,
                             LutSizes sizes, LutStages& stages, BVProgress* progress) {
  const BVPtr<BVICCLutTag> tag = BVNew<BVICCLutTag>(signature);
  AddTag(profile, tag, srcType, dstType, sizes, stages,
         [&](BVTrafoList& grid) { WriteLutGrid(*tag, grid, progress); });
  return tag;
}

void AddLutTagOnDemand(BVICCProfile& profile, u32 signature, u32 srcType, u32 dstType,
                       LutSizes sizes, LutStages& stages) {
  const BVPtr<LutTagOnDemand> tag = BVNew<LutTagOnDemand>(signature);
  AddTag(profile, tag, srcType, dstType, sizes, stages,
         [&](BVTrafoList& grid) { tag->SetTrafo(grid); });
}
