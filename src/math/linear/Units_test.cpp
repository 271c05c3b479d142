/*
 * Runs conversions from a table of cases, then pairs of codes that must be refused, then the
 * lookup of names.
 */
#include "math/linear/Units.h"

#include <cmath>
#include <utility>

#include "base/core/Error_test.h"

namespace {

TEST(Units, Convert) {
  // Flag 1 rounds 26 mm, about 1.02 inches, to 1, but leaves 2.7 alone where the unit does not
  // change.
  const struct {
    double value;
    i32 from, to;
    u32 flags;
    double expected;
  } cases[] = {
      {25.4, 103, 108, 0, 1},
      {26, 103, 108, 1, 1},
      {100, 401, 402, 0, 212},
      {212, 402, 403, 0, 373.15},
      {0, 403, 401, 0, -273.15},
      {210, 103, 110, 1, 1240},
      {1, 602, 601, 0, 57.29577951308232},
      {1, 306, 304, 0, 43560},
      {12, 505, 503, 0, 5.44310844},
      {2.7, 101, 101, 1, 2.7},
      {8, 100, 100, 0, 8},
      {72, 109, 108, 0, 1},
  };
  for (const auto& c : cases) {
    // An acre in square feet is known to eight digits.
    EXPECT_NEAR(ConvertUnit(c.value, c.from, c.to, c.flags), c.expected,
                2e-8 * (1 + std::fabs(c.expected)))
        << c.from << " to " << c.to;
  }
  // In turn: two quantities, a quantity as source, one as target, an unknown target, and two
  // unknown codes that share a hundred.
  for (const auto& [from, to] : {std::pair{101, 201}, {100, 101}, {101, 100}, {101, 111}, {0, 1}}) {
    EXPECT_ERROR(BVError::ArgErr, ConvertUnit(1, from, to)) << from << " to " << to;
  }
  EXPECT_STREQ(GetUnitName(kUnitPoint150), "Point (150 dpi)");
  EXPECT_STREQ(GetUnitName(111), "");
}

}  // namespace
