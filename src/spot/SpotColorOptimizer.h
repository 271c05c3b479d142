// Device values for given colours, by the colour difference that remains and with as few inks as a
// tolerance allows. One object serves one thread at a time.
#pragma once

#include <algorithm>

#include "color/cie/ColorDifference.h"
#include "icc/profile/ICCProfile.h"
#include "math/trafo/Trafo.h"
#include "spot/SpotColorRule.h"

class SpotColorOptimizer {
 public:
  // A profile that lacks one of the two directions is error 20.
  void SetProfile(const BVICCProfile* profile, i32 intent);
  // Less than that of the profile.
  void LimitInk(double percent) { inkTotal_ = std::min(inkTotal_, percent); }
  bool HasProfile() const { return static_cast<bool>(forward_); }
  // `variableChannels` has a bit for each channel that may be used. An ink is left out when the
  // difference then stays below `absoluteTolerance`, or grows by less than `relativeTolerance` of
  // itself. At most `maxChannels` inks remain, 0 for any number. kDeltaE2000 is made for colours
  // that lie near each other: what stays far off is searched with another formula.
  void SetOptions(u32 variableChannels, i32 deltaMethod, double absoluteTolerance,
                  double relativeTolerance, i32 maxChannels);

  // Without a start the profile's own answer is improved. The press gets no more ink than its
  // profile prints.
  BVVector OptimizeColor(const BVVector& target, const BVVector& start = BVVector());
  // The nearest colour with no other inks than those of a solid.
  BVVector OptimizeTone(const BVVector& target, const BVVector& start, const BVVector& solid);
  BVMatrix OptimizeColors(const BVMatrix& targets, const BVMatrix& starts,
                          BVProgress* progress = nullptr);
  BVTrafo* GetForwardTrafo() const { return forward_.Get(); }

 private:
  struct Candidate {
    BVVector device;
    double error;
  };
  Candidate FindFewestInks(i32 deltaMethod, const BVVector& target, const BVVector& start);
  Candidate Search(i32 deltaMethod, const BVVector& target, const BVVector& start, u32 channels,
                   double errorLimit = 0.01, double startStep = 0.05);

  BVPtr<BVTrafo> forward_, inverse_;
  double inkTotal_ = 0;  // 0 for a device that prints no ink
  i32 deltaMethod_ = kDeltaE2000;
  u32 variableChannels_ = 0xFFFFFFFF;
  double absoluteTolerance_ = 0, relativeTolerance_ = 0;
  i32 maxChannels_ = 0;
};

// Completes the rule of a spot colour by what the device makes of the colour.
class BVSpotColorSolver {
 public:
  // All may be null: without a profile a rule only gets its target. The transform adapts colours of
  // libraries; measurements of what the press printed correct the result. Colours that a library
  // holds as device values are those of the first profile that has such values.
  BVSpotColorSolver(const BVICCProfile* device, i32 intent, BVTrafo* spotTrafo,
                    const BVLib<BVSpotMeasurement>* measurements,
                    const BVICCProfile* document = nullptr);
  void SetInkLimit(double percent) { inkLimit_ = percent; }  // 0 for that of the device
  // The colour that is wanted, in Lab; empty when there is none.
  BVVector FindTarget(const BVSpotColor& color) const;
  // Answers the device value, an empty one without a profile or a colour.
  BVVector Solve(BVSpotColorRule& rule, const BVSpotColor& color);
  SpotColorOptimizer& GetOptimizer();  // ready for the device

 private:
  BVVector Search(const BVSpotColorRule& rule, const BVVector& target);

  SpotColorOptimizer optimizer_;  // without a profile until it is needed
  i32 intent_;
  double inkLimit_ = 0;
  BVPtr<BVTrafo> spotTrafo_;
  const BVLib<BVSpotMeasurement>* measurements_;
  const BVICCProfile *device_, *document_;
};
