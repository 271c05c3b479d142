#include "base/core/Atomic.h"

#include <cstdlib>
#include <cstring>

#include "base/core/Error_test.h"

namespace {

TEST(Atomic, BytesAreReversedInPlace) {
  EXPECT_EQ(SwapBytes32(0x11223344), 0x44332211u);
  EXPECT_EQ(SwapBytes64(0x1122334455667788), 0x8877665544332211u);
  u16 words[] = {0x1122, 0x3344, 0x5566};
  EXPECT_EQ(SwapBytes16Array(words, 0), words);
  EXPECT_EQ(words[0], 0x1122);
  SwapBytes16Array(words, 2);
  EXPECT_EQ(words[1], 0x4433);
  EXPECT_EQ(words[2], 0x5566);
  EXPECT_EQ(SwapBytes32Array(nullptr, 3), nullptr);
}

TEST(Atomic, NumbersThatDoNotFitAreRefused) {
  EXPECT_EQ(CheckedIntCast(-1), -1);
  EXPECT_EQ(CheckedIntCast(INT32_MIN), INT32_MIN);
  EXPECT_ERROR(BVError::OutOfRange, CheckedIntCast(i64{1} << 31));
  EXPECT_ERROR(BVError::OutOfRange, CheckedIntCast(i64{1} << 32));
}

TEST(Atomic, DuplicatesAreForFree) {
  void* copy = DuplicateMemory("abc", 4);
  EXPECT_STREQ(static_cast<char*>(copy), "abc");
  std::free(copy);
}

}  // namespace
