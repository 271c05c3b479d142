#include "pdf/filter/Ciphers.h"

#include <gtest/gtest.h>
#include <string>

#include "base/core/Random.h"

// The expected values are the published vectors of FIPS 197, SP 800-38A and RFC 6229.
namespace {

std::string FromHex(const char* text) {
  std::string bytes;
  for (; *text; text += 2) bytes += static_cast<char>(std::stoi(std::string(text, 2), nullptr, 16));
  return bytes;
}

u8* Bytes(std::string& text) {
  return reinterpret_cast<u8*>(text.data());
}

TEST(AES, CiphersThePublishedBlocks) {
  struct {
    i32 keyLength;
    const char* cipher;
  } const cases[] = {{16, "69c4e0d86a7b0430d8cdb78070b4c55a"},
                     {128, "69c4e0d86a7b0430d8cdb78070b4c55a"},
                     {24, "dda97ca4864cdfe06eaf70a0ec0d7191"},
                     {32, "8ea2b7ca516745bfeafc49904b496089"}};
  std::string key, plain = FromHex("00112233445566778899aabbccddeeff");
  for (int i = 0; i < 32; ++i) key += static_cast<char>(i);
  for (const auto& c : cases) {
    AESKey schedule;
    std::string block = plain;
    ASSERT_EQ(AESSetEncryptKey(schedule, Bytes(key), c.keyLength), 0);
    ASSERT_EQ(AESEncryptBlock(schedule, Bytes(block), Bytes(block)), 0);
    EXPECT_EQ(block, FromHex(c.cipher)) << c.keyLength;
    ASSERT_EQ(AESSetDecryptKey(schedule, Bytes(key), c.keyLength), 0);
    ASSERT_EQ(AESDecryptBlock(schedule, Bytes(block), Bytes(block)), 0);
    EXPECT_EQ(block, plain) << c.keyLength;
  }
  AESKey schedule;
  std::string block = plain;
  EXPECT_EQ(AESSetEncryptKey(schedule, Bytes(key), 5), 1);
  EXPECT_EQ(AESEncryptBlock(schedule, Bytes(block), Bytes(block)), 1);
  EXPECT_EQ(block, plain);
}

TEST(AES, ChainsThePublishedBlocks) {
  std::string key = FromHex("2b7e151628aed2a6abf7158809cf4f3c");
  const std::string start = FromHex("000102030405060708090a0b0c0d0e0f");
  const std::string plain = FromHex(
      "6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51"
      "30c81c46a35ce411e5fbc1191a0a52eff69f2445df4f9b17ad2b417be66c3710");
  const std::string cipher = FromHex(
      "7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b2"
      "73bed6b8e3c1743b7116e69e222295163ff1caa1681fac09120eca307586e1a7");
  for (bool portable : {false, true}) {
    AESKey schedule;
    std::string chain = start, data = plain;
    AESSetEncryptKey(schedule, Bytes(key), 16);
    AESEncryptChain(schedule, Bytes(chain), Bytes(data), 4, portable);
    EXPECT_EQ(data, cipher) << portable;
    EXPECT_EQ(chain, cipher.substr(48));
    AESSetDecryptKey(schedule, Bytes(key), 16);
    chain = start;
    AESDecryptChain(schedule, Bytes(chain), Bytes(data), 4, portable);
    EXPECT_EQ(data, plain) << portable;
    EXPECT_EQ(chain, cipher.substr(48));
  }
}

TEST(AES, BothWaysOfChainingGiveTheSame) {
  BVRandom random;
  std::string data, key;
  for (int i = 0; i < 16 * 37; ++i) data += static_cast<char>(random.Next());
  for (int i = 0; i < 32; ++i) key += static_cast<char>(random.Next());
  for (i32 length : {16, 24, 32}) {
    AESKey encrypt, decrypt;
    AESSetEncryptKey(encrypt, Bytes(key), length);
    AESSetDecryptKey(decrypt, Bytes(key), length);
    std::string fast = data, slow = data, chain(16, 'x'), otherChain(16, 'x');
    AESEncryptChain(encrypt, Bytes(chain), Bytes(fast), 37);
    AESEncryptChain(encrypt, Bytes(otherChain), Bytes(slow), 37, true);
    ASSERT_EQ(fast, slow) << length;
    chain = otherChain = std::string(16, 'x');
    AESDecryptChain(decrypt, Bytes(chain), Bytes(fast), 37);
    AESDecryptChain(decrypt, Bytes(otherChain), Bytes(slow), 37, true);
    EXPECT_EQ(fast, data) << length;
    EXPECT_EQ(slow, data) << length;
  }
}

TEST(RC4, GivesThePublishedKeyStreams) {
  struct {
    u64 keyLength;
    const char *begin, *at4096;
  } const cases[] = {
      {5, "b2396305f03dc027ccc3524a0a1118a8", "ff25b58995996707e51fbdf08b34d875"},
      {16, "9ac7cc9a609d1ef7b2932899cde41b97", "a36a4c301ae8ac13610ccbc12256cacc"},
  };
  u8 key[16];
  for (u8 i = 0; i < 16; ++i) key[i] = static_cast<u8>(i + 1);
  for (const auto& c : cases) {
    RC4State state;
    RC4SetKey(state, key, c.keyLength);
    std::string stream(4112, '\0');
    RC4Crypt(state, Bytes(stream), 100, Bytes(stream));  // in two steps, as a stream comes
    RC4Crypt(state, Bytes(stream) + 100, stream.size() - 100, Bytes(stream) + 100);
    EXPECT_EQ(stream.substr(0, 16), FromHex(c.begin));
    EXPECT_EQ(stream.substr(4096), FromHex(c.at4096));
  }
}

}  // namespace
