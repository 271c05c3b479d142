#include "pdf/filter/Crypt.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "pdf/filter/Filter_test.h"

namespace {

const BVArray<u8> kKey = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};

std::string Encode(BVFilter& filter, const std::string& data, u64 portion) {
  auto buffer = BVNew<BVBuffer>();
  filter.SetStream(buffer.Get());
  for (u64 at = 0; at < data.size(); at += portion) {
    filter.Write(data.data() + at, std::min<u64>(portion, data.size() - at));
  }
  filter.Finish();
  filter.Finish();
  return std::string(reinterpret_cast<const char*>(buffer->GetData()), buffer->GetSize());
}

TEST(Crypt, WhatIsEncipheredComesBack) {
  AESEncode encode(kKey);
  AESDecode decode(kKey);
  RC4Decode writer(kKey), reader(kKey);
  for (u64 size : {0, 1, 15, 16, 17, 496, 512, 528, 16384, 16896, 40000}) {
    std::string data;
    for (u64 i = 0; i < size; ++i) data += static_cast<char>(i * 7 + i / 256);
    const std::string packed = Encode(encode, data, 1000);
    EXPECT_EQ(packed.size(), size / 16 * 16 + 32);
    EXPECT_TRUE(Decode(decode, packed, 777) == data) << size;
    EXPECT_TRUE(Decode(decode, packed + "\r\n", 1 << 16) == data) << "an incomplete block behind";
    EXPECT_NE(Encode(encode, data, 1000), packed) << "the same start vector twice";

    const std::string ciphered = Encode(writer, data, 5000);
    EXPECT_EQ(ciphered.size(), size);
    EXPECT_TRUE(Decode(reader, ciphered, 777) == data) << size;
  }
}

// openssl enc -aes-128-cbc -K 000102..0f -iv 30313233343536373839616263646566
TEST(Crypt, AgreesWithOtherPrograms) {
  const BVArray<u8> start(reinterpret_cast<const u8*>("0123456789abcdef"), 16);
  AESEncode encode(kKey, start);
  const std::string packed = Encode(encode, "colours of the page", 4);
  const u8 expected[] = {0x4f, 0x59, 0xab, 0x5b, 0x07, 0x6c, 0x45, 0x22, 0xd3, 0xb4, 0xd4,
                         0x34, 0xe8, 0x1c, 0x1d, 0x9a, 0xd0, 0x09, 0xab, 0xa6, 0xe6, 0xd8,
                         0x1f, 0x0b, 0xe1, 0x41, 0x2a, 0xba, 0x13, 0xae, 0x58, 0xd2};
  EXPECT_EQ(packed.substr(0, 16), "0123456789abcdef");
  EXPECT_EQ(packed.substr(16), std::string(std::begin(expected), std::end(expected)));
}

TEST(Crypt, TakesShortAESData) {
  AESDecode decode(kKey);
  EXPECT_EQ(Decode(decode, ""), "") << "many writers leave empty strings as they are";
  EXPECT_EQ(Decode(decode, std::string(16, 'x')), "");
  EXPECT_ERROR(BVError::IOErr, Decode(decode, std::string(15, 'x')));
  EXPECT_ERROR(BVError::ArgErr, AESDecode(BVArray<u8>(5)));
  EXPECT_ERROR(BVError::ArgErr, AESEncode(kKey).Write("a", 1));
}

}  // namespace
