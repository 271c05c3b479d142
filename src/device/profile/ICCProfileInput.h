// Profiles of scanners and cameras, out of a transform from device colours to colorimetric ones.
// Each rendering intent gets a table of its own; what the perceptual and the saturation table do to
// colours is set before.
#pragma once

#include "icc/profile/ICCProfile.h"
#include "math/trafo/Trafo.h"

class BVProgress;
class BVTrafoList;

// From so many on, tables have few points for each ink.
inline constexpr i32 kManyInks = 6;

class BVICCProfileInput : public BVICCProfile {
 public:
  // An intent (ICCIntent.h), or two of which the second one has the weight `mergeFactor`, and what
  // is corrected besides.
  struct Mapping {
    i32 intent = 0;
    double chromaFactor = 1;
    double lightnessCorrection = 0;
    BVVector grayCorrection{};  // for a medium gray; see BVCurveCorrectionTrafo
    i32 secondIntent = 0;
    double mergeFactor = 0;

    friend bool operator==(const Mapping&, const Mapping&) = default;
  };

  BVICCProfileInput();  // with Lab as connection space

  void SetPerceptualMapping(const Mapping& mapping) { perceptual_ = mapping; }
  void SetSaturationMapping(const Mapping& mapping) { saturation_ = mapping; }
  // Whether perceptual tables and those for saturation are made for the same.
  bool HasOneMapping() const { return perceptual_ == saturation_; }
  // The gamut that kIntentGamutCompression compares with, as a transform from device colours; null
  // for none.
  void SetRefGamutTrafo(BVTrafo* trafo, bool takeOver) { refGamut_.Set(trafo, takeOver); }

  // Makes the tables, white and black point, and the tone curve of the grays. A table of fewer than
  // two grid points is left out. Error 35 for a null model.
  void CalcInputTables(BVTrafo* model, i32 gridA2B0, i32 gridA2B1, i32 gridA2B2,
                       BVProgress* progress = nullptr);
  // The same from a chart, one patch in each column.
  void CalcInputTablesFromData(const BVMatrix& device, const BVMatrix& measured, i32 gridA2B0,
                               i32 gridA2B1, i32 gridA2B2, BVProgress* progress = nullptr);

  // A single table, from the device to the PCS. With device colours of a chart in `samples`, one in
  // each column, the grid points lie where the chart has its patches.
  void SetA2BTag(BVTrafo* chain, u32 signature, i32 gridSize, const BVMatrix& samples = BVMatrix(),
                 BVProgress* progress = nullptr);
  // What an intent does to XYZ on the way from the medium to the PCS, or back.
  BVPtr<BVTrafo> NewIntentMapping(i32 intent, bool toPCS) const;
  // The model, step by step, and the mapping behind it.
  BVPtr<BVTrafoList> NewPCSChain(BVTrafo* model, i32 intent) const;

 private:
  BVPtr<BVTrafo> NewGamutCorrection(bool toPCS) const;

  Mapping perceptual_, saturation_;
  BVPtr<BVTrafo> refGamut_;
};
