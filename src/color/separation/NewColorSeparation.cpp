// Strategies by name.
#include <algorithm>
#include <cmath>

#include "base/core/Error.h"
#include "color/separation/BlackCurve.h"
#include "color/separation/InkLimitSeparation.h"

namespace {

// An experiment that settings may name: under-colour removal with blended inks.
class BVTestSeparation : public BVColorSeparationBase {
 public:
  BVTestSeparation(const BVVector& inkMaximum, double curve, double blackStart, double blackWidth,
                   double gamma, double thresholdComplement)
      : inks_{gamma, 100 - thresholdComplement},
        inkMaximum_(inkMaximum),
        curve_(curve),
        blackStart_(blackStart),
        blackWidth_(blackWidth) {}

  double CalcBlack(const BVVector& cmy) override {
    const BlackCurveInks inks(cmy);
    const double start = blackStart_ / 100;
    const double x = inks.CalcGrowth(curve_, start, true) * inks.GetWidthFactor(blackWidth_);
    return 100 * SoftLimit(x, start, inkMaximum_[3]);
  }

  // Takes the whole gray out of the inks, then puts back the part that black does not cover. Gray
  // 70 under black 50 leaves (70 - 50) / 0.5 = 40, a rest of 0.4.
  BVVector CMY2CMYK(const BVVector& cmy) override {
    const double black = CalcBlack(cmy), gray = std::min({cmy[0], cmy[1], cmy[2]});
    BVVector result(4, kColorCMYK);
    for (i32 i = 0; i < 3; ++i) result[i] = CombineInk(inks_, cmy[i], -gray, 0);
    const double rest = CombineInk(inks_, gray, -black, 100) / 100;
    // More black than gray makes the rest negative, and then nothing is put back.
    for (i32 i = 0; rest > 0 && i < 3; ++i) {
      // Light grays may use nearly full ink, dark ones approach the maximum: with 80 and a gray of
      // 50 it is 90.
      const double maximum = inkMaximum_[i] + (100 - inkMaximum_[i]) * (1 - gray / 100);
      result[i] = CombineInk(inks_, result[i], rest * maximum, 0);
    }
    result[3] = black;
    return result;
  }

  BVVector CMYK2CMY(const BVVector& cmyk) override {
    BVVector result(3, kColorCMY, cmyk[0], cmyk[1], cmyk[2]);
    double black = cmyk[3];
    // The ratios below need maxima above 0. The lowest ratio is the neutral part: three inks at 40
    // of 80 have 0.5 and are raised by 20 * 0.5 to 50 before the black goes over them.
    if (inkMaximum_.GetMin(0, 2) > 0) {
      double part = 1;
      for (i32 i = 0; i < 3; ++i) part = std::min(part, result[i] / inkMaximum_[i]);
      for (i32 i = 0; i < 3; ++i) {
        result[i] = CombineInk(inks_, result[i] + (100 - inkMaximum_[i]) * part, black, 100);
      }
      return result;
    }
    // SoftLimit turned round, in percent and with offset 0: for a maximum of 80 the knee is 60,
    // and 77.14 goes back to 90. The maximum itself gives 100.
    const double most = inkMaximum_[3], knee = std::max(most / 2, 2 * most - 100);
    if (most < 100 && black > knee) {
      black = knee +
              (black - knee) / (1 - (100 - most) / ((most - knee) * (100 - knee)) * (black - knee));
    }
    for (i32 i = 0; i < 3; ++i) result[i] = CombineInk(inks_, result[i], black, inkMaximum_[i]);
    return result;
  }

 private:
  BVInkCombineParams inks_;
  BVVector inkMaximum_;
  double curve_, blackStart_, blackWidth_;
};

struct Curve {
  const char* name;
  double exponent;
  bool isSmooth;
};
// A lower exponent gives more black: without a start, gray 50 gets 13.7 from UCR, 27.0 from GCR
// and 52.6 from GCRMax.
constexpr Curve kCurves[] = {
    {"UCR", 3, false},         {"GCR", 2, false},         {"GCR2", 1.5, false},
    {"GCRMax", 1, false},      {"UCRSmooth", 3, true},    {"GCRSmooth", 2, true},
    {"GCR2Smooth", 1.5, true}, {"GCRMaxSmooth", 1, true}, {"Auto", 2, true}};

}  // namespace

BVPtr<BVColorSeparationBase> NewColorSeparation(const BVString& name, const BVVector& inkLimits,
                                                double blackStart, double blackWidth,
                                                double inkTotal) {
  const auto newCurve = [&](double exponent, bool isSmooth) -> BVPtr<BVColorSeparationBase> {
    if (isSmooth) {
      return BVNew<BVSmoothSeparation>(inkLimits, exponent, blackStart, blackWidth, inkTotal);
    }
    return BVNew<BVGCRSeparation>(inkLimits, exponent, blackStart, blackWidth, inkTotal);
  };
  if (name.IsEmpty() || name == "None") return nullptr;
  // Names must match in full and in case. What matches none is read as a number at the end, so a
  // new name has to be tested before that.
  for (const Curve& curve : kCurves) {
    if (name == curve.name) return newCurve(curve.exponent, curve.isSmooth);
  }
  if (name == "LinK") {
    return BVNew<BVLinearKSeparation>(inkLimits, blackStart, blackWidth, inkTotal);
  }
  if (name == "InkLimit") return BVNew<BVInkLimitSeparation>(inkLimits, inkTotal);
  if (name == "NoK") return BVNew<BVNoKSeparation>();
  // Start and width are dropped here, since MinK sets its own; the next two keep the start and fix
  // the width at 100.
  if (name == "MinK") return BVNew<BVMinKSeparation>(inkLimits, inkTotal);
  if (name == "MaxK") return BVNew<BVMaxKSeparation>(inkLimits, inkTotal, blackStart);
  if (name == "MuchK") return BVNew<BVMuchKSeparation>(inkLimits, inkTotal, blackStart);
  if (name == "FullUCR") return BVNew<BVFullUCRSeparation>();
  // Here the limits are read as the device's black colour, not as amounts of ink.
  if (name == "RGB") return BVNew<BVRGBSeparation>(inkLimits);
  if (name == "Select") {
    return BVNew<BVSelectSeparation>(inkLimits, BVSelectSeparation::kByInkLimits);
  }
  if (name == "Test") {
    return BVNew<BVTestSeparation>(inkLimits, blackStart, blackWidth, inkTotal, 4, 50);
  }
  // The sign picks the kind of curve: "-1.5" is the same as GCR2Smooth. Text that is no number
  // reads as 0, so "0" is refused as well.
  const double exponent = name.ToDouble();
  if (exponent == 0) BVRaise(BVError::ArgErr, "BVColorSeparation", __LINE__);
  return newCurve(std::fabs(exponent), exponent < 0);
}
