/*
 * Runs ReadAll with lengths around the size of its first part and one long enough to reach the
 * largest, then once more with a limit one byte too low.
 */
#include "base/io/ReadAll.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "base/io/Stream.h"

namespace {

TEST(ReadAll, AppendsWhatFollowsUpToALimit) {
  // 4095 ends within the first part of 4096 bytes; 4096 fills it, so a second, empty read must
  // find the end.
  for (u64 size : {0, 1, 4095, 4096, 5000000}) {
    BVBuffer source(nullptr, size + 3), target;
    // A period of 251 does not divide the part sizes, so a part put in the wrong place would show.
    for (u64 i = 0; i < source.GetSize(); ++i) source.GetData()[i] = static_cast<u8>(i % 251);
    source.Seek(3, BVStream::kFromStart);
    target.Write("ab", 2);
    ReadAll(&source, target, size);
    ASSERT_EQ(target.GetSize(), size + 2);
    EXPECT_EQ(target.Tell(), size + 2);
    EXPECT_EQ(std::memcmp(target.GetData(), "ab", 2), 0);
    EXPECT_EQ(std::memcmp(target.GetData() + 2, source.GetData() + 3, size), 0);
    if (size == 0) continue;
    source.Seek(3, BVStream::kFromStart);
    // The target still holds the first result; the limit counts what this call reads, not what was
    // there.
    EXPECT_ERROR(BVError::OutOfRange, ReadAll(&source, target, size - 1));
  }
}

}  // namespace
