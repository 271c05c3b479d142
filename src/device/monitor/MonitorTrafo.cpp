/*
 * Turns pixel RGB into XYZ through calibration curves, an optional correction table, tone curves
 * and a matrix, and goes back through the inverses in reverse order. Fitting starts at the matrix:
 * the primaries come first, the tone curves are fitted to grays seen through that matrix, and the
 * table to what both still leave. A step therefore rests on those before it, and repeating an
 * early one outdates the later ones. Moving the primaries afterwards is a search that works
 * directly on the model's own matrix.
 */
#include "device/monitor/MonitorTrafo.h"

#include "color/curve/LinearizationTools.h"
#include "color/space/Colors.h"
#include "device/model/ColorLutTrafo.h"
#include "math/fit/Minimize.h"
#include "math/linear/PointSet.h"

BVMonitorTrafo::BVMonitorTrafo()
    : BVColorTrafo(kColorRGB, kColorXYZ), curves_(kColorRGB), preLinearization_(kColorRGB) {
  Reset();
}

BVVector BVMonitorTrafo::RGB2XYZ(const BVVector& rgb) {
  BVVector color = preLinearization_.ApplyCurves(rgb);
  if (correction_) color = correction_->Apply(color);
  return matrix_.RGB2XYZ(curves_.ApplyCurves(color));
}

BVVector BVMonitorTrafo::XYZ2RGB(const BVVector& xyz) {
  BVVector color = curves_.ApplyInverseCurves(matrix_.XYZ2RGB(xyz));
  if (inverse_) color = inverse_->Apply(color);
  return preLinearization_.ApplyInverseCurves(color);
}

BVPtr<BVTrafo> BVMonitorTrafo::CloneForThread() {
  // Without a table the object itself is handed out. With one, the copy gets its own clone of the
  // inverse, while its forward table is taken over from this model.
  if (!inverse_) return BVPtr<BVTrafo>(this, false);
  const BVPtr<BVMonitorTrafo> copy = BVNew<BVMonitorTrafo>(*this);
  const BVPtr<BVTrafo> inverse = inverse_->CloneForThread();
  copy->inverse_ = BVPtr<BVInvColorTrafo>(BVCast<BVInvColorTrafo>(inverse.Get()), false);
  return copy;
}

void BVMonitorTrafo::Reset() {
  matrix_ = BVRGBXYZMatrixTrafo();
  matrix_.SetWhitePoint(BVColors::GetD50White());
  matrix_.SetBlackPoint(BVColors::GetXYZBlack());
  curves_.SetIdentity();
  preLinearization_.SetIdentity();
  correction_ = nullptr;
  inverse_ = nullptr;
}

void BVMonitorTrafo::SetFromMeasurements(const BVMatrix& rgbPoints, const BVMatrix& xyzPoints) {
  const auto measured = [&](const BVVector& rgb) {
    return xyzPoints.GetColumn(FindNearestColumn(rgbPoints, rgb));
  };
  matrix_.SetPrimaries(measured(BVColors::GetRGBRed()), measured(BVColors::GetRGBGreen()),
                       measured(BVColors::GetRGBBlue()));
  matrix_.SetWhitePoint(measured(BVColors::GetRGBWhite()));
  matrix_.SetBlackPoint(measured(BVColors::GetRGBBlack()));
}

void FitToneCurve(BVCurveLinearization& curve, const BVVector& x, const BVVector& y) {
  constexpr i32 kTableSize = 256;
  if (x.GetDim() < 10) {
    curve.SetFromPointsGamma(x, y, kTableSize);
  } else {
    curve.SetFromPoints(x, y, BVCurveLinearization::kSmooth, kTableSize);
  }
}

void BVMonitorTrafo::FitCurves(const BVMatrix& rgbPoints, const BVMatrix& xyzPoints) {
  constexpr double kGrayTolerance = 0.5;
  BVMatrix grays;  // the mean of the channels, then linear RGB
  for (i32 i = 0; i < rgbPoints.GetCols(); ++i) {
    const BVVector rgb = rgbPoints.GetColumn(i);
    if (rgb.GetMax() - rgb.GetMin() > kGrayTolerance) continue;
    // The matrix alone undoes the mixing of the channels, so SetFromMeasurements must have run
    // before; what remains in each channel is its tone curve.
    const BVVector linear = matrix_.Convert(kColorRGB, xyzPoints.GetColumn(i));
    grays.InsertColumn(-1, BVVector::Of(rgb.GetMean(), linear[0], linear[1], linear[2]));
  }
  BVVector x = grays.IsEmpty() ? BVVector() : grays.GetRow(0);
  x /= x.GetMax();
  // Sorting x and y apart makes both ascend, so noise that swaps two neighbouring grays cannot
  // make the curve fall.
  x.Sort();
  for (i32 channel = 0; channel < 3; ++channel) {
    BVVector y = grays.GetRow(channel + 1);
    // The darkest gray becomes 0 and the brightest 1, so black and scale stay with the matrix.
    // Values of 2, 52 and 202 give 0, 0.25 and 1.
    y -= y.GetMin();
    y /= y.GetMax();
    y.Sort();
    FitToneCurve(curves_.GetCurve(channel), x, y);
  }
  LimitLinearizationSlope(&curves_, 0.01, 100);
}

void BVMonitorTrafo::CalcLutCorrection(const BVMatrix& rgbPoints, const BVMatrix& xyzPoints) {
  constexpr i32 kFewestColors = 30, kManyColors = 700, kFirstGrid = 3;
  if (rgbPoints.GetRows() != 3) return;
  const BVVector limit = preLinearization_.ApplyCurves(BVColors::GetRGBWhite());
  BVMatrix source, target;
  for (i32 i = 0; i < rgbPoints.GetCols(); ++i) {
    BVVector rgb = rgbPoints.GetColumn(i);
    rgb.SetType(kColorRGB);
    // Leaves out a colour if a channel lies more than 1 above the limit: with 255, 240, 200 a blue
    // of 230 goes, one of 201 stays.
    if ((rgb - limit).GetMax() > 1) continue;
    source.InsertColumn(-1, preLinearization_.ApplyInverseCurves(rgb));
    // What the curves and the matrix would need as input to give the measured XYZ; the table
    // learns to supply it.
    target.InsertColumn(
        -1, curves_.ApplyInverseCurves(matrix_.Convert(kColorRGB, xyzPoints.GetColumn(i))));
  }
  // Cleared before the count is checked, so too few colours leave no table rather than an old one.
  // A matrix of other than three rows returns earlier and keeps it.
  correction_ = nullptr;
  inverse_ = nullptr;
  if (source.GetCols() < kFewestColors) return;
  const BVPtr<BVColorLutTrafo> table = BVNew<BVColorLutTrafo>(kColorRGB);
  table->SetTrafo(BVNew<BVDefaultColorTrafo>(kColorRGB, kColorRGB),
                  BVArray<i32>{kFirstGrid, kFirstGrid, kFirstGrid}, BVTrafoLutTrafo::kPrecomputed);
  table->GrowToPoints(source, target, source.GetCols() < kManyColors ? 5 : 9,
                      BVColorLutTrafo::kUsualFit);
  correction_ = table;
  // inverse_ works on the table that correction_ holds, so the two are set and cleared together.
  inverse_ = BVNew<BVInvColorTrafo>();
  inverse_->SetRefTrafo(table.Get(), false);
}

namespace {

// How far a matrix model is from measured colours, for nine parameters: the XYZ of its primaries.
class BVOptimizeColorants : public BVErrorFunc {
 public:
  BVOptimizeColorants(BVRGBXYZBaseTrafo& trafo, const BVMatrix& device, const BVMatrix& colors,
                      bool zeroBlack)
      : trafo_(trafo),
        device_(device),
        white_(trafo.RGB2XYZ(BVColors::GetRGBWhite())),
        black_(zeroBlack ? BVColors::GetXYZBlack() : trafo.RGB2XYZ(BVColors::GetRGBBlack())) {
    toLab_.SetWhite(white_);
    targets_ = toLab_.ConvertMatrix(kColorLab, colors);
  }

  void Optimize() {
    BVVector primaries[3];
    trafo_.GetPrimaries(primaries[0], primaries[1], primaries[2]);
    BVVector parameters(9);
    for (i32 i = 0; i < 9; ++i) parameters[i] = primaries[i / 3].Get(i % 3);
    BVMinimizeHookePlus minimizer;
    minimizer.Minimize(*this, parameters);
    // CalcError leaves the trafo at the set tried last, so the result is written once more.
    SetParameters(parameters);
  }

  double CalcError(BVVector& residuals, BVVector& parameters) override {
    SetParameters(parameters);
    const i32 count = device_.GetCols();
    BVVector errors(count);
    for (i32 i = 0; i < count; ++i) {
      const BVVector color = toLab_.Convert(kColorLab, trafo_.RGB2XYZ(device_.GetColumn(i)));
      errors[i] = Distance(color, targets_.GetColumn(i));
    }
    // A single measurement that failed must not decide.
    if (count > 3) {
      // The worst error counts as failed if it exceeds the next two together: of 1, 1, 1.2 and 6
      // the 6 becomes 1.2. The result is then the mean 1.1 plus twice 1.2, or 3.5.
      errors.Sort();
      const double second = errors[count - 2];
      if (errors[count - 1] > second + errors[count - 3]) errors[count - 1] = second;
    }
    residuals = BVVector::Of(errors.GetMean(), 2 * errors.GetMax());
    return residuals.GetSum();
  }

 private:
  void SetParameters(const BVVector& parameters) {
    const double* values = parameters.GetData();
    trafo_.SetPrimaries(BVVector(3, kColorXYZ, values), BVVector(3, kColorXYZ, values + 3),
                        BVVector(3, kColorXYZ, values + 6));
    trafo_.SetWhitePoint(white_);
    trafo_.SetBlackPoint(black_);
  }

  BVRGBXYZBaseTrafo& trafo_;
  BVMatrix device_, targets_;
  BVVector white_, black_;
  BVCIETrafo toLab_;
};

}  // namespace

void BVMonitorTrafo::OptimizePrimaries(const BVMatrix& rgbPoints, const BVMatrix& xyzPoints,
                                       bool zeroBlack) {
  if (rgbPoints.GetRows() != 3) return;
  BVMatrix device = rgbPoints;
  for (i32 i = 0; i < device.GetCols(); ++i) {
    // The matrix expects linear values, so the device colours first pass the curves in front of
    // it. The table takes no part.
    device.SetColumn(i, curves_.ApplyCurves(preLinearization_.ApplyCurves(rgbPoints.GetColumn(i))));
  }
  BVOptimizeColorants(matrix_, device, xyzPoints, zeroBlack).Optimize();
}
