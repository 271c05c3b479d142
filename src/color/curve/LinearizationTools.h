// Builds tone curves from other things, and shapes those that stand. Plain functions without state;
// a null linearisation or transform is nothing to do.
#pragma once

#include "color/curve/VectorLinearization.h"

// The patches that tell how a device prints its tones: for each channel `steps` columns from paper
// to its solid, then as many with the first three channels together. Fewer than 2 steps take a
// fixed ramp of 21 that is denser at both ends.
BVMatrix NewLinearizationRamps(u32 type, i32 steps = 0);

// How far the colours of a ramp between two device colours have travelled, as it is seen. The
// identity without a transform or for equal colours.
BVCurveLinearization NewToneCurveFromTrafo(BVTrafo* trafo, const BVVector& from, const BVVector& to,
                                           i32 deltaMethod);
BVCurveLinearization NewBlackToneCurveFromTrafo(BVTrafo* trafo, i32 deltaMethod);
// What a transform does to each channel while the others stay at their lowest value; the rest of it
// is lost. Null for a null transform or one without channels; error 3 when it changes the type.
BVPtr<BVColorLinearization> NewLinearizationFromTrafo(BVTrafo* trafo);

inline constexpr i32 kAllCurves = -1;
// 1 leaves a straight line, 0.5 eleven points, 0 and less the curve as it was. Curves that are no
// tables are smooth already.
void SmoothLinearization(BVVectorLinearization* curves, double amount, i32 channel = kAllCurves);
// Slopes count in relation to the range of the curve: 1 is the straight line.
void LimitLinearizationSlope(BVVectorLinearization* curves, double lowest, double highest);
void AverageLinearizationCurves(BVVectorLinearization* curves, i32 first, i32 last);
// Curves through points that lie `offsets` beside the straight line. Of several points the first
// and the last stay on it; a single one stands between 0 and 1.
void ShiftLinearizationPoints(BVVectorLinearization* curves, i32 channel, const BVVector& positions,
                              const BVVector& offsets);

enum ToneLimitFlags : u32 {
  kSoftToneLimits = 1,  // bends where the plain limits have corners
  kKeepLightest = 16,   // 0 stays 0
  kKeepDarkest = 32,    // 1 stays 1
};
// Tones below a lower limit are raised to it, those above an upper limit lowered. A negative lower
// limit drops the tones under its size to 0 instead; an upper limit of 1.1 makes those above 0.9
// full. Channels without a limit of their own take that of the channel before.
BVPtr<BVColorLinearization> NewToneLimitLinearization(u32 type, const BVVector& lower,
                                                      const BVVector& upper, u32 flags);
