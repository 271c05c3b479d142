#include "pdf/filter/PredictorDecode.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <vector>

#include "base/core/Error_test.h"
#include "base/core/Random.h"
#include "base/io/Flate.h"
#include "pdf/filter/Filter_test.h"

namespace {

std::string DecodeFixture(const std::string& name, i32 predictor, i32 colors, i32 columns,
                          i32 bits) {
  auto unpacked = BVNew<FlateDecode>();
  unpacked->SetStream(MakeStream(ReadFixture(name)).Get());
  PredictorDecode filter;
  filter.SetParameters(predictor, colors, columns, bits);
  filter.SetStream(unpacked.Get());
  return ReadToEnd(filter, 333);
}

std::string DecodeRows(i32 predictor, i32 colors, i32 columns, i32 bits, const std::string& data) {
  PredictorDecode filter;
  filter.SetParameters(predictor, colors, columns, bits);
  return Decode(filter, data);
}

TEST(PredictorDecode, UndoesWhatPNGAndTIFFToolsDid) {
  EXPECT_TRUE(DecodeFixture("rgb8.flate-png", 15, 3, 90, 8) == MakeImage(90, 40, 3, 8));
  EXPECT_TRUE(DecodeFixture("gray16.flate-png", 15, 1, 30, 16) == MakeImage(30, 9, 1, 16));
  EXPECT_TRUE(DecodeFixture("rgb16.flate-differences", 2, 3, 30, 16) == MakeImage(30, 9, 3, 16));
}

TEST(PredictorDecode, UndoesEachKindOfRow) {
  using namespace std::string_literals;
  struct {
    i32 predictor, colors, columns, bits;
    std::string data, expected;
  } const cases[] = {
      {1, 1, 1, 8, "abcde", "abcde"},
      // A row of each type; the second pixel of three bytes wide rows leans on the first.
      {10, 3, 2, 8,
       "\1\1\2\3\1\1\1"
       "\2\1\1\1\1\1\1"
       "\3\1\1\1\1\1\1"
       "\4\1\1\1\1\1\1"
       "\0abcdef"s,
       "\1\2\3\2\3\4"
       "\2\3\4\3\4\5"
       "\2\2\3\3\4\5"
       "\3\3\4\4\5\6"
       "abcdef"},
      // The last row may be short; a filter type alone is no row.
      {12, 1, 3, 8,
       "\2abc"
       "\2\1"s,
       "abc"
       "b"},
      {12, 1, 3, 8,
       "\2abc"
       "\n"s,
       "abc"},
      {2, 1, 4, 8,
       "\1\1\1\1"
       "\5\1\377"s,
       "\1\2\3\4"
       "\5\6\5"},
      {2, 1, 5, 1, "\xA8\xFF"s, "\xC8\xAF"},
      {2, 2, 3, 2, "\x1B\x40"s, "\x18\xC0"},
      {2, 1, 3, 4, "\x1F\x20"s, "\x10\x20"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(DecodeRows(c.predictor, c.colors, c.columns, c.bits, c.data), c.expected)
        << c.predictor << " " << c.bits;
  }
}

// Against the formulas of the PNG specification, for every size of pixels and short last ones.
TEST(PredictorDecode, UndoesPixelsOfEverySize) {
  BVRandom random;
  for (u64 pixel = 1; pixel <= 9; ++pixel) {
    for (u8 type = 0; type <= 4; ++type) {
      std::vector<u8> row(100), above(100);
      for (u8& byte : row) byte = static_cast<u8>(random.Next());
      for (u8& byte : above) byte = static_cast<u8>(random.Next());
      std::vector<u8> expected = row;
      for (u64 i = 0; i < row.size(); ++i) {
        const int left = i < pixel ? 0 : expected[i - pixel], up = above[i];
        const int upLeft = i < pixel ? 0 : above[i - pixel], p = left + up - upLeft;
        const int a = std::abs(p - left), b = std::abs(p - up), c = std::abs(p - upLeft);
        const int paeth = a <= b && a <= c ? left : b <= c ? up : upLeft;
        const int predicted[] = {0, left, up, (left + up) / 2, paeth};
        expected[i] = static_cast<u8>(expected[i] + predicted[type]);
      }
      UndoPNGPredictor(type, row.data(), above.data(), row.size(), pixel);
      EXPECT_EQ(row, expected) << pixel << " " << int{type};
    }
  }
}

TEST(PredictorDecode, RefusesWhatNoImageHas) {
  struct {
    i32 predictor, colors, columns, bits, error;
  } const cases[] = {{12, 0, 1, 8, BVError::ArgErr},           {12, 65, 1, 8, BVError::ArgErr},
                     {15, 1, 0, 8, BVError::ArgErr},           {15, 1, 1, 7, BVError::ArgErr},
                     {2, 1, 1, 12, BVError::UndefProc},        {2, 1, 1, 0, BVError::ArgErr},
                     {12, 64, INT32_MAX, 16, BVError::ArgErr}, {1, -5, -5, 77, 0}};
  for (const auto& c : cases) {
    PredictorDecode filter;
    EXPECT_ERROR(c.error, filter.SetParameters(c.predictor, c.colors, c.columns, c.bits));
  }
  EXPECT_ERROR(BVError::ArgErr, DecodeRows(12, 1, 1, 8, "\5a"));
  // Rows as long as a file claims cost only what comes.
  EXPECT_EQ(DecodeRows(12, 1, 1 << 30, 8, "\2abc"), "abc");
}

}  // namespace
