/*
 * Fills a BVLongBuffer beyond its memory limit, then checks that the data survive the move to a
 * file and that the file lies in the folder TMPDIR names.
 */
#include "base/io/LongBuffer.h"

#include <filesystem>

#include "base/platform/Platform_test.h"

namespace {

TEST(BVLongBuffer, GivesBackWhatItGot) {
  // Four bytes each make 8392608, which is 4000 above the limit of 8388608.
  constexpr u64 kCount = BVLongBuffer::kMaxMemory / 4 + 1000;  // more than stays in memory
  BVLongBuffer buffer;
  for (u32 i = 0; i < kCount; ++i) BVStream::WriteUInt32(&buffer, i);
  EXPECT_EQ(buffer.Tell(), 4 * kCount);
  // The first number was written to memory and moved, the last went straight to the file.
  for (const u32 place : {0u, static_cast<u32>(kCount) - 1}) {
    buffer.Seek(i64{4} * place, BVStream::kFromStart);
    u8 bytes[4] = {};
    EXPECT_EQ(buffer.Read(bytes, 4), 4u);
    EXPECT_EQ(u32{bytes[0]} << 24 | u32{bytes[1]} << 16 | u32{bytes[2]} << 8 | bytes[3], place);
  }
}

using LongBufferFolder = TestFolder;

TEST_F(LongBufferFolder, WaitsWhereTemporaryFilesAreWanted) {
  const TestVariable variable("TMPDIR", folder);
  const BVArray<u8> bytes(BVLongBuffer::kMaxMemory);
  BVLongBuffer buffer;
  // The first write fills the memory exactly and stays there; the second causes the move.
  for (int i = 0; i < 2; ++i) buffer.Write(bytes.GetData(), BVLongBuffer::kMaxMemory);
  bool isThere = false;
  // The file has no name left in its folder, so it is looked for among the open descriptors of the
  // process. Linux adds a mark to the path of a deleted file, hence the comparison of the
  // beginning alone.
  for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd")) {
    std::error_code error;
    isThere |= std::filesystem::read_symlink(file, error).string().find(folder) == 0;
  }
  EXPECT_TRUE(isThere);
}

}  // namespace
