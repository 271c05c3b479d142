/*
 * Checks the MD5 functions against known digests and that the context is cleared afterwards.
 * Digest runs MD5Init, MD5Update and MD5Final on a fresh context and turns the 16 bytes into hex.
 * Each text is fed in several piece sizes, since only the bytes may count and not how the calls
 * divide them.
 */
#include "base/core/MD5.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <string>

namespace {

std::string Digest(const std::string& text, size_t piece) {
  MD5Context context;
  MD5Init(context);
  // An empty text makes no call of MD5Update at all, and the last piece is cut to what is left.
  // `piece` must not be 0, or the loop would not advance.
  for (size_t done = 0; done < text.size(); done += piece)
    MD5Update(context, text.data() + done, std::min(piece, text.size() - done));
  u8 digest[16];
  MD5Final(digest, context);
  std::string hex;
  for (u8 byte : digest) {
    char digits[3];
    std::snprintf(digits, sizeof digits, "%02x", byte);
    hex += digits;
  }
  return hex;
}

std::string Zeros(size_t count) {
  return std::string(count, '\0');
}

TEST(MD5, DigestsAreStandardHoweverTheBytesArrive) {
  const std::pair<std::string, const char*> cases[] = {
      // the suite of RFC 1321
      {"", "d41d8cd98f00b204e9800998ecf8427e"},
      {"a", "0cc175b9c0f1b6a831c399e269772661"},
      {"abc", "900150983cd24fb0d6963f7d28e17f72"},
      {"message digest", "f96b697d7cb7938d525a2f31aaf161d0"},
      {"abcdefghijklmnopqrstuvwxyz", "c3fcd3d76192e4007dfb496cca67e13b"},
      {"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789",
       "d174ab98d277d9f5a5611c2c9f419d9f"},
      {"12345678901234567890123456789012345678901234567890123456789012345678901234567890",
       "57edf4a22be3c955ac49da2e2107b67a"},
      // md5sum, at the sizes where the padding needs one block more
      {Zeros(55), "c9ea3314b91c9fd4e38f9432064fd1f2"},
      {Zeros(56), "e3c4dd21a9171fd39d208efa09bf7883"},
      {Zeros(63), "65cecfb980d72fde57d175d6ec1c3f64"},
      {Zeros(64), "3b5d3c7d207e37dceeedd301e35e2e58"},
      {Zeros(65), "1ef5e829303a139ce967440e0cdca10c"},
      {Zeros(1000), "ede3d3b685b4e137ba4cb2521329a75e"},
  };
  // 55 bytes, the end mark and the 8 bytes of length fill a block of 64 exactly; with 56 a second
  // block is needed.
  for (const auto& [text, digest] : cases)
    for (size_t piece : {1, 55, 63, 64, 65, 4096})
      EXPECT_EQ(Digest(text, piece), digest) << text.size() << " bytes by " << piece;
}

TEST(MD5, ContextIsWiped) {
  MD5Context context;
  MD5Init(context);
  MD5Update(context, "secret", 6);
  u8 digest[16];
  MD5Final(digest, context);
  const MD5Context wiped{};
  EXPECT_EQ(std::memcmp(&context, &wiped, sizeof context), 0);
}

}  // namespace
