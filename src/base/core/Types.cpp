#include "base/core/Types.h"

#include <limits>

// What the file formats and the number conversions take for granted.
static_assert(sizeof(void*) == 8, "the library is built for 64-bit machines");
static_assert(std::numeric_limits<double>::is_iec559 && std::numeric_limits<float>::is_iec559);
static_assert(static_cast<signed char>(static_cast<unsigned char>(0x80)) == -128);
