#include "base/io/Stream.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <string>

#include "base/core/Error_test.h"
#include "base/io/Filter.h"

namespace {

std::string Contents(const BVBuffer& buffer) {
  return std::string(reinterpret_cast<const char*>(buffer.GetData()), buffer.GetSize());
}

// Takes three bytes at a time, and only so many in all.
class NarrowStream : public BVStreamImplemented {
 public:
  explicit NarrowStream(u64 room) : room_(room) {}
  u64 Write(const void* bytes, u64 size) override {
    const u64 taken = std::min({size, room_ - text.size(), u64{3}});
    text.append(static_cast<const char*>(bytes), taken);
    return taken;
  }
  std::string text;

 private:
  u64 room_;
};

TEST(Buffer, ReadsAndWritesAtOnePosition) {
  BVBuffer buffer;
  buffer.PutText("hello");
  buffer.Seek(1, BVStream::kFromStart);
  buffer.PutText("ipp");
  char text[10];
  EXPECT_EQ(buffer.Read(text, 10), 1u);
  EXPECT_EQ(text[0], 'o');
  EXPECT_EQ(buffer.Read(text, 10), 0u);
  EXPECT_EQ(Contents(buffer), "hippo");
  EXPECT_EQ(buffer.GetString(), "hippo");
  EXPECT_EQ(buffer.GetBytes().GetCount(), 5);
  buffer.FreeData();
  EXPECT_EQ(buffer.Read(text, 10), 0u);
  EXPECT_EQ(buffer.GetString(), "");
}

TEST(Buffer, SeeksWithinItsRules) {
  BVBuffer buffer("12345", 5);
  const struct {
    u64 from;
    i64 offset;
    u32 origin;
    i32 error;
    u64 position;
  } cases[] = {
      {0, 0, BVStream::kFromEnd, 0, 5},    {0, 5, BVStream::kFromEnd, 0, 0},
      {0, 6, BVStream::kFromEnd, 3, 0},    {0, -1, BVStream::kFromEnd, 3, 0},
      {0, -1, BVStream::kFromHere, 3, 0},  {4, -4, BVStream::kFromHere, 0, 0},
      {4, 3, BVStream::kFromHere, 0, 7},   {4, INT64_MIN, BVStream::kFromHere, 3, 4},
      {2, -1, BVStream::kFromStart, 3, 2}, {0, 0, 3, 3, 0},
  };
  for (const auto& row : cases) {
    buffer.Seek(static_cast<i64>(row.from), BVStream::kFromStart);
    EXPECT_ERROR(row.error, buffer.Seek(row.offset, row.origin)) << row.offset;
    EXPECT_EQ(buffer.Tell(), row.position) << row.offset;
  }
}

TEST(Buffer, FixedSizeHolds) {
  BVBuffer buffer("1234", 4);
  buffer.Seek(2, BVStream::kFromStart);
  EXPECT_ERROR(BVError::BufferTooSmall, buffer.Write("abc", 3));
  EXPECT_EQ(Contents(buffer), "1234");
  buffer.Write("ab", 2);
  EXPECT_EQ(Contents(buffer), "12ab");
}

TEST(Buffer, BytesThatNobodyWroteAreZero) {
  BVBuffer buffer;
  buffer.SetCapacity(4096);
  std::memset(buffer.GetData(), 'x', 4096);
  buffer.Seek(10, BVStream::kFromStart);
  char byte;
  EXPECT_EQ(buffer.Read(&byte, 1), 0u);
  buffer.Write("!", 1);
  EXPECT_EQ(Contents(buffer), std::string(10, '\0') + "!");
  buffer.SetSize(20);
  buffer.Seek(0, BVStream::kFromEnd);
  buffer.Write(nullptr, 5);
  EXPECT_EQ(Contents(buffer), std::string(10, '\0') + "!" + std::string(14, '\0'));
  EXPECT_EQ(Contents(BVBuffer(nullptr, 3)), std::string(3, '\0'));
}

TEST(Buffer, GrowsByHalfAndByTheGrowStepAtMost) {
  BVBuffer buffer;
  buffer.Write("1234567890", 10);
  EXPECT_EQ(buffer.GetCapacity(), 15u);
  buffer.SetGrowStep(100);
  buffer.Seek(1000, BVStream::kFromStart);
  buffer.PutText("x");
  EXPECT_EQ(buffer.GetCapacity(), 1101u);
  EXPECT_EQ(buffer.Tell(), 1001u);
  EXPECT_EQ(Contents(buffer), "1234567890" + std::string(990, 0) + "x");
  buffer.SetCapacity(4);
  EXPECT_EQ(Contents(buffer), "1234");
  EXPECT_EQ(buffer.Tell(), 4u);
  buffer.Seek(INT64_MAX, BVStream::kFromStart);
  buffer.Seek(INT64_MAX, BVStream::kFromHere);
  EXPECT_ERROR(BVError::MemFullErr, buffer.Write("123456", 6));
}

TEST(Stream, NumbersKeepTheirByteOrder) {
  BVBuffer buffer;
  BVStream::WriteUInt16(&buffer, 0x0102);
  BVStream::WriteUInt32(&buffer, 0x01020304, kLittleEndian);
  BVStream::WriteUInt64(&buffer, 0x0102030405060708);
  EXPECT_EQ(Contents(buffer), "\1\2\4\3\2\1\1\2\3\4\5\6\7\10");
  buffer.Seek(0, BVStream::kFromStart);
  EXPECT_EQ(BVStream::ReadUInt16(&buffer), 0x0102);
  EXPECT_EQ(BVStream::ReadUInt32(&buffer, true, kLittleEndian), 0x01020304u);
  EXPECT_EQ(BVStream::ReadUInt64(&buffer), 0x0102030405060708u);
  buffer.Seek(1, BVStream::kFromEnd);
  EXPECT_EQ(BVStream::ReadUInt32(&buffer, false, kLittleEndian), 8u);
  EXPECT_ERROR(BVError::FormatErr, BVStream::ReadUInt8(&buffer, true));
}

TEST(Stream, TextIsWrittenAsFormatted) {
  BVBuffer buffer;
  buffer.PutInt(-5).PutText(" ").PutDouble(3.14159).PutString(" x").PutUInt64(UINT64_MAX);
  EXPECT_EQ(Contents(buffer), "-5    3.14 x18446744073709551615");
  BVBuffer cut;
  BVStream::Printf(&cut, "%s", std::string(5000, 'a').c_str());
  EXPECT_EQ(cut.GetSize(), 4093u);
  BVStream::Printf(nullptr, "nowhere");
  BVStream::WriteText(&cut, nullptr);
  EXPECT_EQ(cut.GetSize(), 4093u);
}

TEST(Stream, PascalStringsNeverRunIntoWhatFollows) {
  BVBuffer buffer;
  BVStream::WritePascalString(&buffer, std::string(300, 'a').c_str());
  BVStream::WritePascalString(&buffer, "next");
  buffer.Seek(0, BVStream::kFromStart);
  EXPECT_EQ(BVStream::ReadPascalString(&buffer, true).GetLength(), 255);
  EXPECT_EQ(BVStream::ReadPascalString(&buffer, true), "next");
  BVBuffer cut("\5abc", 4);
  EXPECT_EQ(BVStream::ReadPascalString(&cut, false), "abc");
  cut.Seek(0, BVStream::kFromStart);
  EXPECT_ERROR(BVError::FormatErr, BVStream::ReadPascalString(&cut, true));
}

TEST(Stream, UnicodeStringsComeBack) {
  for (const char* text : {"", "ab",
                           "Gr\xC3\xBC\xC3\x9F"
                           "e \xF0\x9F\x8E\xA8"}) {
    for (i32 order : {kBigEndian, kLittleEndian}) {
      for (bool terminated : {false, true}) {
        BVBuffer buffer;
        BVStream::WriteUnicodeString(&buffer, text, terminated, order);
        buffer.Seek(0, BVStream::kFromStart);
        EXPECT_EQ(BVStream::ReadUnicodeString(&buffer, order, true), text);
        EXPECT_EQ(buffer.GetRemaining(), 0u);
      }
    }
  }
  BVBuffer buffer;
  BVStream::WriteUnicodeString(&buffer, "ab", true, kBigEndian);
  EXPECT_EQ(Contents(buffer), std::string("\0\0\0\3\0a\0b\0\0", 10));
  BVBuffer inner("\0\0\0\4\0a\0\0\0b\0\0", 12);
  EXPECT_EQ(BVStream::ReadUnicodeString(&inner, kBigEndian, true), "a b");
}

TEST(Stream, UnicodeCountIsNotTrusted) {
  const std::string data("\xFF\xFF\xFF\xFF\0a\0b\0", 9);
  BVBuffer buffer(data.data(), data.size());
  EXPECT_EQ(BVStream::ReadUnicodeString(&buffer, kBigEndian, false), "ab");
  buffer.Seek(0, BVStream::kFromStart);
  EXPECT_ERROR(BVError::FormatErr, BVStream::ReadUnicodeString(&buffer, kBigEndian, true));
}

TEST(Stream, CopyLosesNothing) {
  BVBuffer source("0123456789", 10);
  for (u64 chunk : {1, 3, 5, 10, 1024}) {
    NarrowStream target(100);
    source.Seek(0, BVStream::kFromStart);
    BVStream::Copy(&source, &target, 0, chunk);
    EXPECT_EQ(target.text, "0123456789") << chunk;
  }
  NarrowStream target(100);
  source.Seek(2, BVStream::kFromStart);
  BVStream::Copy(&source, &target, 4, 3);
  EXPECT_EQ(target.text, "2345");
  EXPECT_EQ(source.Tell(), 6u);
  EXPECT_ERROR(BVError::IOErr, BVStream::Copy(&source, &target, 20, 8));
  EXPECT_EQ(target.text, "23456789");
  EXPECT_ERROR(BVError::ArgErr, BVStream::Copy(&source, &target, 0, 0));
  NarrowStream full(4);
  source.Seek(0, BVStream::kFromStart);
  EXPECT_ERROR(BVError::FileWriteFailed, BVStream::Copy(&source, &full, 0, 1024));
}

TEST(Stream, FindTextStandsBehindTheText) {
  const std::string data = std::string(3000, 'E') + "EEIEIOxx%%EO%%EOFyy";
  for (bool canSeek : {true, false}) {
    auto buffer = BVNew<BVBuffer>(data.data(), data.size());
    BVSeekableStream forward;
    forward.SetStream(buffer.Get());
    BVStream* stream = canSeek ? static_cast<BVStream*>(buffer.Get()) : &forward;
    EXPECT_TRUE(BVStream::FindText(stream, "EIEIO"));
    EXPECT_EQ(buffer->Tell(), 3006u);
    EXPECT_TRUE(BVStream::FindText(stream, "%%EOF"));
    EXPECT_EQ(buffer->GetRemaining(), 2u);
    EXPECT_FALSE(BVStream::FindText(stream, "yyy"));
  }
}

TEST(Stream, AskingWhetherItSeeksIsNoError) {
  BVError::SetLastError(BVError());
  EXPECT_FALSE(NarrowStream(0).CanSeek());
  EXPECT_EQ(BVError::GetLastError().GetCode(), 0);
  EXPECT_ERROR(BVError::UndefProc, NarrowStream(0).Tell());
}

TEST(Stream, ClassesAnswerTheirNames) {
  BVBuffer buffer;
  BVNullStream nowhere;
  EXPECT_STREQ(buffer.ClassName(), "BVBuffer");
  EXPECT_EQ(BVCast<BVStream>(&buffer), &buffer);
  EXPECT_STREQ(nowhere.ClassName(), "BVStream");
  EXPECT_EQ(BVCast<BVBuffer>(&nowhere), nullptr);
}

}  // namespace
