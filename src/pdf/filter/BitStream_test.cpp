#include "pdf/filter/BitStream.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "base/core/Random.h"

namespace {

TEST(BitStream, ReadsTheHighestBitFirst) {
  const u8 data[] = {0xAB, 0xCD, 0xE5, 0x12};
  auto buffer = BVNew<BVBuffer>(data, sizeof data);
  bool ok = false;
  BVBitStream bits;
  EXPECT_ERROR(BVError::ArgErr, bits.ReadBits(1));
  bits.SetStream(buffer.Get());
  EXPECT_EQ(bits.ReadBits(12, &ok), 0xABCu);
  EXPECT_TRUE(ok);
  bits.SkipToByte();
  EXPECT_EQ(bits.ReadBits(0, &ok), 0u);
  EXPECT_TRUE(ok);
  EXPECT_ERROR(BVError::ArgErr, bits.ReadBits(33));
  EXPECT_EQ(bits.ReadBits(3), 7u);
  bits.SetStream(nullptr);
  EXPECT_EQ(buffer->Tell(), 3u) << "the stream stands behind the last byte that was needed";

  bits.SetStream(buffer.Get());
  EXPECT_EQ(bits.ReadBits(5), 2u);
  EXPECT_EQ(bits.ReadBits(8, &ok), 2u) << "the three bits that were left";
  EXPECT_FALSE(ok);
}

TEST(BitStream, ReadsWhatItWrote) {
  BVRandom random;
  auto buffer = BVNew<BVBuffer>();
  BVBitStream bits;
  bits.SetStream(buffer.Get());
  u64 total = 0;
  for (u32 i = 0; i < 5000; ++i) {
    const u32 count = i % 33;
    bits.WriteBits(count, static_cast<u32>(random.Next()) * 2 + 1);
    total += count;
    ASSERT_EQ(buffer->GetSize(), total / 8) << "whole bytes are written at once";
  }
  bits.Flush();
  bits.Flush();
  EXPECT_EQ(buffer->GetSize(), (total + 7) / 8);
  random = BVRandom();
  buffer->Seek(0, BVStream::kFromStart);
  bits.SetStream(buffer.Get());
  for (u32 i = 0; i < 5000; ++i) {
    const u64 value = static_cast<u32>(random.Next()) * 2 + 1;
    ASSERT_EQ(bits.ReadBits(static_cast<i32>(i % 33)), value & ((u64{1} << i % 33) - 1));
  }
}

}  // namespace
