#include "pdf/filter/LZWDecode.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "pdf/filter/BitStream.h"
#include "pdf/filter/Filter_test.h"
#include "pdf/filter/PredictorDecode.h"

namespace {

std::string Pack(std::initializer_list<u32> codes) {
  auto buffer = BVNew<BVBuffer>();
  BVBitStream bits;
  bits.SetStream(buffer.Get());
  for (u32 code : codes) bits.WriteBits(9, code);
  bits.Flush();
  return std::string(reinterpret_cast<const char*>(buffer->GetData()), buffer->GetSize());
}

TEST(LZWDecode, UnpacksWhatTiffcpPacked) {
  const std::string image = MakeImage(90, 40, 3, 8);
  for (bool byteWise : {false, true}) {
    LZWDecode filter;
    filter.SetByteWiseInput(byteWise);
    EXPECT_TRUE(Decode(filter, ReadFixture("rgb8.lzw")) == image);
  }
  auto unpacked = BVNew<LZWDecode>();
  unpacked->SetStream(MakeStream(ReadFixture("rgb8.lzw-differences")).Get());
  PredictorDecode differences;
  differences.SetParameters(2, 3, 90, 8);
  differences.SetStream(unpacked.Get());
  EXPECT_TRUE(ReadToEnd(differences) == image);
}

TEST(LZWDecode, TakesDataAsTheyCome) {
  struct {
    std::string packed, expected;
  } const cases[] = {
      {Pack({256, 45, 258, 258, 65, 259, 66, 257}), "-----A---B"},  // the standard's own example
      {Pack({45, 258, 258, 65, 259, 66, 257}), "-----A---B"},       // no clear code first
      {Pack({256, 45, 258, 258, 65, 259, 66}), "-----A---B"},       // no end code
      {Pack({256, 45, 258, 256, 65, 258, 257, 66}), "---AAA"},      // cleared, and bytes behind
      {"", ""},
  };
  for (const auto& c : cases) {
    LZWDecode filter;
    EXPECT_EQ(Decode(filter, c.packed), c.expected);
  }
  LZWDecode filter;
  EXPECT_ERROR(BVError::DecodeErr, Decode(filter, Pack({256, 300})));
  EXPECT_EQ(Decode(filter, Pack({256, 45, 258, 400, 257})), "------");  // no such code yet
}

// Every code but the first makes an entry of the table.
TEST(LZWDecode, WidensEarlyOrLate) {
  for (i32 early : {0, 1}) {
    auto buffer = BVNew<BVBuffer>();
    BVBitStream bits;
    bits.SetStream(buffer.Get());
    bits.WriteBits(9, 256);
    std::string data;
    for (u32 i = 0; i < 3000; ++i) {
      const u32 known = 257 + i + static_cast<u32>(early);  // codes that the decoder knows by now
      const u32 width = known < 512 ? 9 : known < 1024 ? 10 : known < 2048 ? 11 : 12;
      bits.WriteBits(width, i * 31 % 256);
      data += static_cast<char>(i * 31);
    }
    bits.WriteBits(12, 257);
    bits.Flush();
    LZWDecode filter;
    filter.SetEarlyChange(early);
    filter.SetStream(buffer.Get());
    buffer->Seek(0, BVStream::kFromStart);
    EXPECT_TRUE(ReadToEnd(filter) == data) << early;
  }
}

}  // namespace
