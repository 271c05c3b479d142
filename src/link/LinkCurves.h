// What a device link needs to know of the tones of its devices, and two settings that are found by
// trying the finished chain. Chains lead from device values to colours, `source` from those of the
// source and `destination` from those of the destination; null ones are allowed where it says so.
#pragma once

#include "color/curve/VectorLinearization.h"
#include "link/ColorException.h"

class BVCompensateTACSetRefColorTrafo;
class BVInvColorTrafo;

// What even tones are: they look even, or those of several inks on top of each other add up. Grids
// over many inks have so few points that only the second ones come out right between them.
enum class BVToneScale { kLooks, kAddsUp };

// From even tones to the device values that show them. Null without a transform.
BVPtr<BVColorLinearization> CalcDeviceLinearization(BVTrafo* trafo,
                                                    BVToneScale scale = BVToneScale::kLooks);
// The same for a source: the tones begin and end where its colours do.
BVPtr<BVColorLinearization> CalcSourceLinearization(BVTrafo* trafo, BVToneScale scale);
// From tones of the source to those of the destination that look alike, behind the source's own
// curves, which may be null. Null without a destination, error 3 without a source.
BVPtr<BVColorLinearization> CalcLinkLinearization(BVTrafo* source, BVTrafo* destination,
                                                  const BVColorLinearization* sourceCurves,
                                                  i32 intent,
                                                  BVToneScale scale = BVToneScale::kLooks);
// From black ink of the source to that of the destination, with the curves of the two above, which
// may be null. The identity without both chains, error 3 without one.
BVCurveLinearization CalcBlackTransferCurve(BVTrafo* source, BVTrafo* destination,
                                            const BVColorLinearization* sourceCurves,
                                            const BVColorLinearization* linkCurves, i32 intent);

// From how much black on, in percent, colours hardly change when black passes the link by. 100 for
// link types that make their own black.
double CalcBypassBlackLevel(const BVPtr<BVTrafo>& link, BVTrafo* destination, u32 linkType,
                            i32 intent);
// The level at which the darkest mixture of three inks comes out best. Nothing without a stage,
// error 3 without one of the others.
void OptimizeTACCompensation(BVTrafo* link, const BVInvColorTrafo* inverse,
                             BVCompensateTACSetRefColorTrafo* stage);

// For the front of a link: changes single inks and grays so that the destination prints them with
// the tone values of the source. Null without one of the transforms.
BVPtr<BVColorException> NewToneValueException(BVTrafo* link, BVTrafo* source, BVTrafo* destination);
// The same from measured ramps.
BVPtr<BVColorException> NewLinearizationException(const BVMatrix& srcDevice,
                                                  const BVMatrix& srcColors,
                                                  const BVMatrix& dstDevice,
                                                  const BVMatrix& dstColors);
