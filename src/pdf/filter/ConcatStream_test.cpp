#include "pdf/filter/ConcatStream.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "pdf/filter/Filter_test.h"

namespace {

TEST(ConcatStream, ReadsItsStreamsAsOne) {
  const i64 living = BVObject::CountLiving();
  {
    BVBuffer* kept = new BVBuffer("abc", 3);
    BVArray<BVStream*> parts = {kept, nullptr, new BVBuffer, new BVBuffer("defgh", 5)};
    BVConcatStream stream(parts, true);
    EXPECT_EQ(kept->GetRefCount(), 1u);
    EXPECT_EQ(ReadToEnd(stream, 2), "abcdefgh");
    EXPECT_EQ(stream.Tell(), 8u);
    stream.Seek(8, BVStream::kFromStart);
    stream.Seek(0, BVStream::kFromHere);
    EXPECT_ERROR(BVError::UndefProc, stream.Seek(0, BVStream::kFromStart));
    EXPECT_ERROR(BVError::UndefProc, stream.Seek(0, BVStream::kFromEnd));
    BVConcatStream other(parts, false);
    EXPECT_EQ(kept->GetRefCount(), 2u);
  }
  EXPECT_EQ(BVObject::CountLiving(), living);
}

}  // namespace
