/*
 * Transforms both ends and then each colour between them, and divides its distance from the first
 * end by the sum of its distances to both.
 */
#include "math/trafo/RelativePositions.h"

#include "math/trafo/Trafo.h"

BVVector CalcRelativePositions(BVTrafo* trafo, const BVVector& a, const BVVector& b, i32 count) {
  const BVVector first = trafo->Apply(a), last = trafo->Apply(b);
  BVVector result(count);
  for (i32 i = 0; i < count; ++i) {
    // A single colour is a itself; this avoids dividing by 0.
    const double t = count > 1 ? i / (count - 1.0) : 0;
    const BVVector color = trafo->Apply((1 - t) * a + t * b);
    const double fromFirst = Distance(color, first), toLast = Distance(color, last);
    // When both distances are 0, the position stays 0.
    if (fromFirst + toLast > 0) result[i] = fromFirst / (fromFirst + toLast);
  }
  return result;
}
