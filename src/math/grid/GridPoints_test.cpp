/*
 * Checks single entries of the table, channel counts beyond both of its ends, requests that come
 * back unchanged and the error below -7.
 */
#include "math/grid/GridPoints.h"

#include "base/core/Error_test.h"

namespace {

TEST(GridPoints, FollowTheRequest) {
  const i32 cases[][3] = {{3, 0, 17},  {4, 0, 11},  {3, -1, 9},  {4, -5, 25},
                          {1, 0, 65},  {16, -5, 2}, {4, 33, 33}, {0, -4, 17},
                          {3, -3, -3}, {2, -2, 65}, {3, -6, 25}, {3, -7, 17}};
  for (const auto& [channels, request, points] : cases) {
    EXPECT_EQ(CalcGridPoints(channels, request), points) << channels << ", " << request;
  }
  EXPECT_ERROR(BVError::ArgErr, CalcGridPoints(3, -8));
}

}  // namespace
