/*
 * Builds the table from the connection space to gray ink without a search. 256 grays go through
 * the device's forward transform, and the lightness found for each becomes a curve from L to a
 * place on the grid's first axis. That curve stands in front of the grid, whose transform turns
 * places into ink along a straight line.
 */
#include "device/profile/GrayTable.h"

#include <algorithm>

#include "color/cie/XYZTrafoBase.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/profile/LutStages.h"

namespace {

// From L along a curve to gray: the grid only leads on.
class GrayOfPlace : public BVTrafo {
 public:
  explicit GrayOfPlace(double black) : black_(black) {}  // the place where gray has all its ink
  i32 GetSrcDim() const override { return 3; }
  i32 GetDstDim(i32) const override { return 1; }
  u32 GetSrcType() const override { return kColorLab; }
  u32 GetDstType(u32) const override { return kColorGray; }
  BVVector Apply(const BVVector& in) override {
    // The place of the black gives 0 and so all the ink; places below it go negative and are
    // clamped to 100 as well.
    const double light = (in[0] * 0.01 - black_) / (1 - black_);
    return BVVector(1, kColorGray, 100 * std::clamp(1 - light, 0.0, 1.0));
  }

 private:
  double black_;
};

}  // namespace

void AddGrayTable(BVICCProfile& profile, u32 signature, BVTrafo& forward, i32 gridSize,
                  bool hasLiftedBlack, BVProgress* progress) {
  constexpr i32 kSteps = 256;
  BVMatrix grays(1, kSteps, kColorGray);
  for (i32 i = 0; i < kSteps; ++i) grays.At(0, i) = 100 - 100.0 * i / (kSteps - 1);
  BVMatrix colors = ConvertColors(kColorLab, forward.ApplyMatrix(grays));
  if (hasLiftedBlack) {
    for (i32 i = 0; i < kSteps; ++i) colors.At(1, i) = colors.At(2, i) = 0;
    colors = ConvertColors(kColorLab, BVZeroToICC4PerceptualBlackPointTrafo().ApplyMatrix(colors));
  }
  // Colours below the device's black have the first cell of the grid.
  constexpr double kLeastBlack = 0.01;
  const double darkest = colors.At(0, 0) * 0.01;
  // Puts the black on the second grid point, 1/32 for 33 points, so that the bend in the ink falls
  // on a point and not within a cell.
  const double black = darkest > kLeastBlack && gridSize > 2 ? 1.0 / (gridSize - 1) : 0;
  BVVector lightness(1), places(1);
  const auto add = [&](double l, double place) {
    // Keeps the curve rising: a tone no lighter than the one before is dropped.
    if (l <= lightness[lightness.GetDim() - 1]) return;
    lightness.InsertAt(lightness.GetDim(), l);
    places.InsertAt(places.GetDim(), place);
  };
  for (i32 i = 0; i < kSteps - 1; ++i) {
    const double l = colors.At(0, i) * 0.01;
    if (l < 1) add(l, black + (1 - black) * i / (kSteps - 1));
  }
  // White is pinned to the end whatever lightness the device reaches, so the loop stops one step
  // early and takes only values below 1.
  add(1, 1);
  const BVPtr<BVColorLinearization> curves = BVNew<BVColorLinearization>(kColorLab);
  constexpr i32 kSamples = 4096;
  curves->GetCurve(0).SetComposed(lightness, places, kSamples);
  LutStages stages;
  stages.input.Append(curves);
  stages.grid.Append(BVNew<GrayOfPlace>(black));
  AddLutTag(profile, signature, kColorLab, kColorGray, {gridSize, kLabEntries, 2}, stages,
            progress);
}
