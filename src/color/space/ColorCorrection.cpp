/*
 * Corrects colours in two ways: by scaling chroma and moving lightness according to hue, and by
 * pushing colours near a line along a fixed offset. Both convert the input to a working type,
 * change it there and answer in the type they were set up with. The inverse of the push has no
 * direct formula and is searched for, using the forward push as its measure.
 */
#include "color/space/ColorCorrection.h"

#include <algorithm>
#include <cmath>

#include "color/cie/LcsConversion.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "math/fit/Minimize.h"

namespace {

constexpr char kSource[] = "BVColorTrafoTools";
constexpr double kDegrees = 180 / 3.14159265358979323846;

// Where a type has lightness, chroma and hue; -1 for the hue of types with right angles, whose
// chroma is spread over the channels 1 and 2.
struct Layout {
  u32 type;
  i32 lightness, chroma, hue;
};
constexpr Layout kLayouts[] = {
    {kColorLab, 0, 1, -1}, {kColorLcs, 0, 1, -1}, {kColorLuv, 0, 1, -1},
    {kColorJab, 0, 1, -1}, {kColorLCh, 0, 1, 2},  {kColorLChuv, 0, 1, 2},
    {kColorJCh, 0, 1, 2},  {kColorHLS, 1, 2, 0},  {kColorHSV, 2, 1, 0},
};

// The stored space stays RGB, so Apply still answers in RGB.
u32 GetWorkingType(u32 space) {
  return space == kColorRGB ? kColorHSV : space;
}

const Layout* FindLayout(u32 space) {
  for (const Layout& layout : kLayouts) {
    if (layout.type == GetWorkingType(space)) return &layout;
  }
  return nullptr;
}

}  // namespace

void BVColorCorrection::Reset() {
  chromaFactors_ = chromaRanges_ = lightnessShifts_ = BVVector();
  space_ = kColorLab;
  mode_ = kEverywhere;
  clips_ = false;
}

void BVColorCorrection::SetColorSpace(u32 type) {
  // Raised before space_ changes, so Apply may use the result of FindLayout without a null check.
  if (!FindLayout(type)) BVRaise(BVError::WrongDataType, kSource, 2620);
  space_ = type;
}

void BVColorCorrection::SetLightnessShift(double shift) {
  // An empty table makes Apply skip the lightness step.
  lightnessShifts_ = shift != 0 ? BVVector::Of(shift) : BVVector();
}

double BVColorCorrection::GetFactor(double chroma, double hue) const {
  const double place = hue / 360;
  const double factor = chromaFactors_.GetDim() > 0 ? chromaFactors_.GetAtPosition(place) : 1;
  const double range = chromaRanges_.GetDim() > 0 ? chromaRanges_.GetAtPosition(place) : 100;
  if (mode_ == kEverywhere || !(range > 0)) return factor;
  // Capped at 1, so colours beyond the range get the factor reached there: for 1.2 about 1.173 in
  // kFast and kSmooth, and 1.1 in kSlow.
  const double t = std::min(chroma / range, 1.0);
  switch (mode_) {
    case kFast:
      return 1 + (1 - std::exp(-2 * t)) * (factor - 1);
    case kSmooth:
      return 1 + (1 - std::exp(-2 * t * t)) * (factor - 1);
    case kSlow:
      return 1 + (factor - 1) * t / (1 + t * t);
    default:
      BVRaise(BVError::ArgErr, kSource, 2480);
  }
}

BVVector BVColorCorrection::Apply(const BVVector& in) {
  const Layout& layout = *FindLayout(space_);
  const BVVector white = BVColors::GetD50White();
  BVVector color = space_ == kColorLcs ? XYZ2LcsBase(ConvertColor(kColorXYZ, in), white)
                                       : ConvertColor(layout.type, in);
  double chroma, hue;
  if (layout.hue >= 0) {
    chroma = color[layout.chroma];
    hue = color[layout.hue];
  } else {
    chroma = std::hypot(color[1], color[2]);
    hue = std::atan2(color[2], color[1]) * kDegrees;
    // atan2 answers -180 to 180, but the tables are read from 0 to 360: -90 becomes 270.
    if (hue < 0) hue += 360;
  }
  const double factor = GetFactor(chroma, hue);
  color[layout.chroma] *= factor;
  // Both right-angled channels need the same factor, or the hue would turn.
  if (layout.hue < 0) color[2] *= factor;
  if (lightnessShifts_.GetDim() > 0) {
    double& lightness = color[layout.lightness];
    // Uses the chroma from before scaling. Lab(50, 30, 40) has chroma 50; a shift of 0.2 gives
    // 0.1, and 0.1 * 50 raises lightness to 55. The smaller distance to 0 or 100 keeps both ends
    // fixed.
    const double shift = lightnessShifts_.GetAtPosition(hue / 360) * chroma * 0.01;
    lightness += std::min(lightness, 100 - lightness) * shift;
  }
  // Must mirror the conversion above: values of the base model go back through its own inverse.
  color = space_ == kColorLcs ? ConvertColor(space_, LcsBase2XYZ(color, white))
                              : ConvertColor(space_, color);
  if (clips_) BVColors::ClipColor(color);
  return color;
}

void BVCurveCorrectionTrafo::SetCorrection(const BVVector& start, const BVVector& end,
                                           const BVVector& offset, u32 mode) {
  const u32 type = start.GetType();
  start_ = start;
  end_ = ConvertColor(type, end);
  const BVVector middle = 0.5 * (start_ + end_);
  shift_ = ConvertColor(type, ConvertColor(offset.GetType(), middle) + offset) - middle;
  // Four times the shift makes the fall-off across the line gentle enough that neighbouring
  // colours keep their order.
  radius_ = 4 * shift_.Length() + 0.1 * Distance(start_, end_);
  mode_ = mode;
}

double BVCurveCorrectionTrafo::GetShift(const BVVector& color) const {
  // Zero when the ends coincide and nothing is shifted; returning here avoids dividing by it.
  if (!(radius_ > 0)) return 0;
  const BVVector line = end_ - start_;
  const double length = line.SquaredLength();
  const double t = length > 0 ? Dot(line, color - start_) / length : 0.5;
  if (!(t > 0 && t < 1)) return 0;
  const double q = Distance(color, start_ + t * line) / radius_;
  // The product 4 * t * (1 - t) is 1 in the middle and 0.75 at a quarter; half a radius away, the
  // second factor halves it.
  return q < 1 ? 4 * t * (1 - t) * (1 - q * q * (3 - 2 * q)) : 0;
}

namespace {

// How far the shift of a colour misses the given one.
class ShiftError : public BVErrorFunc {
 public:
  ShiftError(const BVCurveCorrectionTrafo& trafo, const BVVector& color)
      : trafo_(trafo), color_(color) {}

  double CalcError(BVVector& residuals, BVVector& parameters) override {
    parameters.Clip(0, 1);
    // Steps back by the tried part; the right source is one whose own forward shift leads to
    // color_ again.
    const BVVector source = trafo_.ApplyShift(color_, -parameters[0]);
    residuals = color_ - trafo_.ApplyShift(source, trafo_.GetShift(source));
    return residuals.Length();
  }

 private:
  const BVCurveCorrectionTrafo& trafo_;
  const BVVector& color_;
};

}  // namespace

BVVector BVCurveCorrectionTrafo::Apply(const BVVector& in) {
  const BVVector color = ConvertColor(start_.GetType(), in);
  if (!(mode_ & kInverse)) return ApplyShift(color, GetShift(color));
  BVVector part(1);
  ShiftError error(*this, color);
  // The search is local to the call, so threads can share the transform.
  BVMinimizeHookeEx search;
  search.SetStartStep(0.5);
  search.SetErrorLimit(0.01);
  search.SetMaxIterations(100);
  search.Minimize(error, part);
  return ApplyShift(color, -part[0]);
}
