#include "base/core/Encryption.h"

#include <gtest/gtest.h>
#include <string>

#include "base/core/Error_test.h"

namespace {

TEST(Encryption, PackedTextsComeBackAndDamageShows) {
  BVRandom random;
  random.Seed(3);
  for (i32 length = 0; length < 300; ++length) {
    BVString text;
    for (i32 i = 0; i < length; ++i) text += static_cast<char>(random.NextInt(1, 255));
    BVString packed = text;
    BVEncryption::EncodeString(packed);
    ASSERT_EQ(packed.GetLength(), length + 4);
    if (length > 8) {
      EXPECT_EQ(packed.Find(text.Mid(0, 8)), -1);
    }

    BVString damaged = packed;
    char& character = damaged.ElementAt(random.NextInt(0, length + 3));
    character = static_cast<char>(character == 'x' ? 'y' : 'x');
    const BVString before = damaged;
    EXPECT_FALSE(BVEncryption::DecodeString(damaged));
    EXPECT_EQ(damaged, before);

    ASSERT_TRUE(BVEncryption::DecodeString(packed));
    ASSERT_EQ(packed, text);
  }
  BVString shortText = "abc";
  EXPECT_FALSE(BVEncryption::DecodeString(shortText));
}

// Stored files and profiles hold such texts: these values may never change.
TEST(Encryption, StoredTextsStayReadable) {
  EXPECT_EQ(BVEncryption::HashString("Tintora"), 247916669);
  BVString text = "Type = Settings\r\n";
  BVEncryption::EncodeString(text);
  EXPECT_EQ(text, "c+9 &sGt}Sm`U`J\r\nN]uk");
  EXPECT_EQ(BVEncryption::HashString(""), 0);
  EXPECT_EQ(BVEncryption::HashString(nullptr), 0);
}

TEST(Encryption, CharactersKeepTheirKind) {
  std::string all;
  for (int i = 1; i < 256; ++i) all += static_cast<char>(i);
  for (const u32 mode : {1u, 2u}) {
    BVString text(all.data(), 255);
    BVEncryption scrambler;
    scrambler.SetMode(mode);
    scrambler.SetSeed(77);
    scrambler.EncodeText(text);
    for (i32 i = 0; i < 255; ++i) {
      const u8 from = static_cast<u8>(all[i]), to = static_cast<u8>(text.GetAt(i));
      EXPECT_TRUE(from < 32 ? to == from : from < 128 ? to >= 32 && to < 128 : to >= 128) << i;
    }
    BVString wrong = text;
    scrambler.DecodeText(wrong);
    EXPECT_NE(std::string(wrong.CStr()), all) << "the generator went on";
    scrambler.SetSeed(77);
    scrambler.DecodeText(text);
    EXPECT_EQ(std::string(text.CStr()), all);

    std::string bytes = all + '\0';
    scrambler.SetSeed(78);
    scrambler.EncodeBytes(bytes.data(), 256);
    EXPECT_NE(bytes, all + '\0');
    scrambler.SetSeed(78);
    scrambler.DecodeBytes(bytes.data(), 256);
    EXPECT_EQ(bytes, all + '\0');
  }
}

TEST(Encryption, UnknownModesAreRefused) {
  BVEncryption scrambler;
  scrambler.SetMode(3);
  BVString empty, text = "a";
  scrambler.EncodeText(empty);
  EXPECT_ERROR(BVError::UndefProc, scrambler.EncodeText(text));
}

}  // namespace
