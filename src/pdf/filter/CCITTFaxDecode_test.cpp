#include "pdf/filter/CCITTFaxDecode.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "pdf/filter/Filter_test.h"

namespace {

// The image of the fixtures: 100 x 20 pixels, 1 is black.
std::string MakeFax() {
  std::string image;
  for (int y = 0; y < 20; ++y) {
    for (int x = 0; x < 104; x += 8) {
      int byte = 0;
      for (int i = x; i < x + 8; ++i) byte = byte << 1 | (i < 100 && (i * i + 3 * y * y) / 64 % 2);
      image += static_cast<char>(byte);
    }
  }
  return image;
}

std::string DecodeFax(const std::string& data, i32 rows, i32 k, bool invert = false,
                      bool endOfLine = false, bool byteAligned = false) {
  CCITTFaxDecode filter;
  filter.SetParameters(100, rows, k, invert, endOfLine, byteAligned);
  return Decode(filter, data, 33);
}

TEST(CCITTFaxDecode, UnpacksWhatOtherProgramsPacked) {
  const std::string image = MakeFax();
  EXPECT_TRUE(DecodeFax(ReadFixture("fax.g4"), 20, -1) == image);
  EXPECT_TRUE(DecodeFax(ReadFixture("fax.g3"), 20, 0, false, true) == image);
  EXPECT_TRUE(DecodeFax(ReadFixture("fax.g3"), 20, 0) == image) << "undeclared line ends";
  EXPECT_TRUE(DecodeFax(ReadFixture("fax.g3-mixed"), 20, 4, false, true) == image);
  EXPECT_TRUE(DecodeFax(ReadFixture("fax.rows"), 20, 0) == image);
  EXPECT_TRUE(DecodeFax(ReadFixture("fax.aligned-rows"), 20, 0, false, false, true) == image);

  std::string inverted = image;
  for (char& byte : inverted) byte = static_cast<char>(~byte);
  EXPECT_TRUE(DecodeFax(ReadFixture("fax.g4"), 20, -1, true) == inverted);
}

TEST(CCITTFaxDecode, FillsMissingRowsWithWhite) {
  const std::string image = MakeFax(), data = ReadFixture("fax.g4");
  EXPECT_TRUE(DecodeFax(data, 25, -1) == image + std::string(5 * 13, 0));
  const std::string cut = DecodeFax(ReadFixture("fax.rows").substr(0, 300), 20, 0);
  EXPECT_EQ(cut.size(), image.size());
  EXPECT_EQ(cut.substr(0, 5 * 13), image.substr(0, 5 * 13));
  EXPECT_EQ(cut.substr(15 * 13), std::string(5 * 13, 0));
  EXPECT_EQ(DecodeFax("", 2, -1), std::string(2 * 13, 0));
}

TEST(CCITTFaxDecode, RefusesWhatNoFaxIs) {
  EXPECT_ERROR(BVError::ArgErr, DecodeFax("x", 0, -1));
  EXPECT_ERROR(BVError::ArgErr, DecodeFax("x", INT32_MAX, -1));
  EXPECT_ERROR(BVError::FormatErr, DecodeFax("no fax at all", 20, -1));
  CCITTFaxDecode filter;
  filter.SetParameters(INT32_MAX, 1, -1, false);
  EXPECT_ERROR(BVError::ArgErr, Decode(filter, "x"));
}

}  // namespace
