// Which colour exceptions do a link good? Keeping a colour pure does harm when it changes how the
// colour looks. The analysis builds a link with and without groups of exceptions, and compares what
// both make of the colours that each one is about.
#pragma once

#include "link/DeviceLinkParams.h"

struct BVExceptionAnalysis {
  u32 passed = 0;    // with all that follows from them
  u32 rejected = 0;  // tried, or impossible between these devices
  BVString report;   // a section for each exception
};
// The parameters must know the absolute colours of the destination (Setup): error 20 without them.
BVExceptionAnalysis AnalyzeAutoExceptions(const BVDeviceLinkParamsEx& params);
// What a choice of exceptions becomes: AutoOn adds some, AutoOff takes the rejected ones away.
u32 ApplyAutoExceptionFlags(u32 flags, u32 added, u32 rejected);

// How far two links lie apart.
enum BVLinkMeasure : i32 {
  kLinkDeltaDevice = 0,  // percent of a channel
  kLinkDeltaE76 = 1,
  kLinkDeltaE2000 = 2,
  kLinkDeltaLightness = 3,  // of the last one
  kLinkDeltaHue = 4,
  kLinkWorstPart = 5,  // of a limit, in percent
  kLinkMeasures = 6
};
// A grid from `base` on, along three directions; a count of 1 leaves one out.
struct BVTestDirection {
  const BVVector& way;
  i32 count;
};
BVMatrix MakeExceptionTestColors(const BVVector& base, const BVTestDirection& first,
                                 const BVTestDirection& second, const BVTestDirection& third);
// Compares device values and their colours, column by column. Limits below 0 are not judged.
BVVector CompareLinkResults(const BVMatrix& deviceA, const BVMatrix& colorsA,
                            const BVMatrix& deviceB, const BVMatrix& colorsB,
                            const BVVector& limits);
// Without measures the test counts as left out.
BVString FormatExceptionReport(const BVVector& limits, const BVVector& measures);
