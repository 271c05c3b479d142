/*
 * Picks the grid points of a channel from a table with a row for each request and a column for
 * each channel count.
 */
#include "math/grid/GridPoints.h"

#include <algorithm>

#include "base/core/Error.h"

i32 CalcGridPoints(i32 channels, i32 request) {
  constexpr i32 kChannels = 15;
  static constexpr u8 kPoints[][kChannels] = {
      {65, 33, 17, 11, 7, 5, 4, 3, 3, 2, 2, 2, 2, 2, 2},   // 0
      {33, 17, 9, 6, 5, 4, 3, 3, 2, 2, 2, 2, 2, 2, 2},     // -1
      {65, 65, 33, 17, 9, 7, 5, 4, 3, 3, 2, 2, 2, 2, 2},   // -2
      {},                                                  // -3
      {17, 9, 5, 3, 3, 3, 3, 2, 2, 2, 2, 2, 2, 2, 2},      // -4
      {65, 65, 65, 25, 13, 9, 6, 5, 4, 3, 3, 3, 2, 2, 2},  // -5
      {65, 65, 25, 13, 7, 6, 5, 4, 3, 3, 2, 2, 2, 2, 2},   // -6
      {65, 33, 17, 11, 7, 5, 4, 3, 3, 2, 2, 2, 2, 2, 2},   // -7
  };
  // -3 has to leave here, as its row is empty.
  if (request > 0 || request == -3) return request;
  if (request < -7) BVRaise(BVError::ArgErr, "CalcGridPoints", __LINE__);
  // Four channels at -5 read row 5, column 3: 25. Counts outside 1 to 15 use the nearest column.
  return kPoints[-request][std::clamp(channels, 1, kChannels) - 1];
}
