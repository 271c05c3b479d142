// Repairs what measurements of a chart bring along: noise, repeated patches that differ, values in
// the wrong order, patches lighter than the paper. Each function takes device values and what was
// measured, column by column, and answers new measurements; the patches stay. Progress may be null.
#pragma once

#include "math/linear/Matrix.h"

class BVProgress;

// Gives colours the spectra of a reference, column by column, changed as little as the colours ask
// for. Colours that are spectra, and references that are none, change nothing.
BVMatrix AdaptColorValues(const BVMatrix& reference, const BVMatrix& colors, BVProgress* progress);

// One value for the paper and for each repeated tint, and tints in the order of their ink.
BVMatrix CorrectRampMeasurements(const BVMatrix& device, const BVMatrix& measured);

// Nothing is lighter than the paper, or below black; then the answer is Lab.
BVMatrix ClampToPaperWhite(const BVMatrix& device, const BVMatrix& measured, BVProgress* progress);

// More of every ink never gives a lighter colour, unless a model of the whole chart says so.
BVMatrix EnforceInkMonotony(const BVMatrix& device, const BVMatrix& measured, BVProgress* progress);

// The source's values near the paper, up to `limit` of the device's range, the target's behind it.
BVMatrix BlendByWhiteDistance(const BVMatrix& device, const BVMatrix& target,
                              const BVMatrix& source, double limit);

// Works out anew what black ink does to each colour. Without a black channel it is error 10.
enum BVBlackMixing : u32 {
  kMixMeasuredBlack = 1,  // the colour without black, printed over by the black as it was measured
  kMixNeutralBlack = 2,   // by a black of the same lightness on the way to the solid
  kMixGrayBlack = 3,      // by a gray of the same lightness
  kMixByLightness = 4,    // the colour without black, as light as measured
  kMixScaled = 5,         // the measured colour, with the lightness that both suggest
};
BVMatrix RebuildBlackMixing(const BVMatrix& patches, const BVMatrix& measured, u32 mode,
                            BVProgress* progress);
