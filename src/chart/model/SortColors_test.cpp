/*
 * Checks how chart patches are sorted, through SortColorSet and through the two classes that
 * reorder a matrix directly. Small sets of letters or ink values go in, and the order that comes
 * out is compared with an expected one. Texts and a companion matrix have to move along with their
 * patches. The width is passed by reference, so the tests also look at what it holds afterwards.
 */
#include "chart/model/SortColors.h"

#include <gtest/gtest.h>

#include "base/core/Error_test.h"
#include "color/space/Colors.h"

namespace {

// Sorts patches that are told by letters; their rows of texts must go the same way.
std::string Arrange(const char* letters, i32& width, i32 mode) {
  const i32 count = static_cast<i32>(std::strlen(letters));
  BVMatrix set(1, count, kColorGray);
  BVSampleTable rows;
  for (i32 i = 0; i < count; ++i) {
    // Letters start at 1, so that 0 is left for the patches that fill up a layout; these show as
    // dots.
    set.At(0, i) = letters[i] - 'a' + 1;
    rows.Add({BVString(letters[i])});
  }
  const BVMatrix result = SortColorSet(set, width, mode, &rows);
  std::string text, names;
  for (i32 i = 0; i < result.GetCols(); ++i) {
    const i32 value = static_cast<i32>(result.Get(0, i));
    text += value ? static_cast<char>('a' + value - 1) : '.';
    // A filler patch must come with an empty row of texts, or the two strings differ.
    names += i < rows.GetCount() && rows[i].GetCount() ? rows[i][0].CStr() : ".";
  }
  EXPECT_EQ(text, names);
  EXPECT_EQ(rows.GetCount(), result.GetCols());
  return text;
}

TEST(SortColorSet, Layouts) {
  // With width 3, abcdef stands as abc over def; mode 2 reads it as ad, be, cf, which makes the
  // new width 2. Width 0 leaves the choice to the sort: ten patches get 3, and mode 2 turns their
  // four rows into width 4. Mode 12 keeps the first of equal patches.
  const struct {
    const char* patches;
    i32 width, mode;
    const char* result;
    i32 newWidth;
  } cases[] = {
      {"abcdef", 3, 0, "abcdef", 3},
      {"abcdef", 3, 1, "fedcba", 3},
      {"abcdef", 3, 2, "adbecf", 2},
      {"abcdef", 3, 3, "daebfc", 2},
      {"abcdef", 3, 4, "fedcba", 3},
      {"abcdef", 3, 5, "cfbead", 2},
      {"abcdef", 3, 6, "cbafed", 3},
      {"abcdef", 3, 7, "defabc", 3},
      {"abcdef", -3, 3, "cfbead", -2},
      {"abcdef", -3, 7, "cbafed", -3},
      {"abcdefghij", 0, 2, "adgjbeh.cfi.", 4},
      {"abcdefghij", 0, 6, "cbafedihg..j", 3},
      {"cabac", 0, 8, "aabcc", 2},
      {"cabac", 5, 12, "cab", 5},
  };
  for (const auto& c : cases) {
    i32 width = c.width;
    EXPECT_EQ(Arrange(c.patches, width, c.mode), c.result) << c.mode;
    EXPECT_EQ(width, c.newWidth) << c.mode;
  }
  i32 width = 5;
  EXPECT_ERROR(1, SortColorSet(BVMatrix(1, 1), width, 19, nullptr));
  // Without patches the mode is not refused, and the width stays as it was.
  EXPECT_TRUE(SortColorSet(BVMatrix(), width, 19, nullptr).IsEmpty());
  EXPECT_EQ(width, 5);
  width = INT32_MAX;
  EXPECT_ERROR(3, SortColorSet(BVMatrix(1, 1), width, kOrderTranspose, nullptr));
}

// Each patch is named by the place that it should get.
TEST(SortColorSet, Orders) {
  // In mode 8 cyan weighs most and yellow settles the tie of the last two; mode 9 starts from
  // black, so 90 9 0 0 comes first.
  const struct {
    i32 mode;
    const char* patches;  // C M Y K
  } cases[] = {
      {8, "0 0 0 90  0 5 0 0  10 0 0 0  10 0 1 0"},
      {9, "90 9 0 0  0 0 1 0  0 0 0 5  0 1 0 5"},
      {13, "0 0 0 0  50 0 0 0  0 30 0 0  10 10 0 0  0 0 0 5  3 0 0 1"},
      {14, "0 0 0 0  50 0 0 0  0 30 0 0  0 0 0 5  10 10 0 0  3 0 0 1"},
      {15, "0 0 0 100  0 0 100 20  0 0 50 50  0 50 50 50  10 10 10 10  50 50 50 50"},
      {16, "0 0 0 0  0 0 100 0  0 0 0 100  0 100 100 100  0 0 0 50  40 60 50 50"},
  };
  for (const auto& c : cases) {
    const BVArray<i32> values((BVString(c.patches)));
    const i32 count = values.GetCount() / 4;
    BVMatrix sorted(4, count, kColorCMYK);
    for (i32 i = 0; i < values.GetCount(); ++i) sorted.At(i % 4, i / 4) = values.GetAt(i);
    BVArray<i32> mixed;
    // Five shares no factor with the 4 or 6 patches used here, so each index comes once: 3 2 1 0 5
    // 4 for six. With five patches every index would be 3.
    for (i32 i = 0; i < count; ++i) mixed.Add((i * 5 + 3) % count);
    i32 width = 2;
    EXPECT_EQ(SortColorSet(SelectPatches(sorted, mixed), width, c.mode, nullptr), sorted) << c.mode;
  }
}

// Orders that a plain program of its own found, with the same draws.
TEST(SortColorSet, FixedShufflesNeverChange) {
  const BVMatrix grid = MakeGridPatches(kColorRGB, 3);
  const struct {
    i32 mode;
    const char* order;
  } cases[] = {
      {kOrderFixedRandom, "21 24 10 8 1 11 3 5 9 25 7 23 2 18 20 22 19 26 13 15 16 14 17 4 0 6 12"},
      {kOrderFixedStrips, "11 21 5 3 24 15 1 22 8 9 10 26 12 23 6 7 20 17 0 13 18 4 19 16 2 25 14"},
  };
  for (const auto& c : cases) {
    i32 width = 5;
    EXPECT_EQ(SortColorSet(grid, width, c.mode, nullptr),
              SelectPatches(grid, BVArray<i32>(c.order)));
    EXPECT_EQ(width, 5);
  }
  i32 width = 5;
  const BVMatrix first = SortColorSet(grid, width, kOrderRandom, nullptr);
  // Two free draws among 27 patches practically never agree.
  EXPECT_FALSE(first == SortColorSet(grid, width, kOrderRandom, nullptr));
}

TEST(SortColors, CompanionFollowsAndOrderReverses) {
  BVMatrix data(1, 3, kColorGray), companion(1, 3), other(1, 2);
  for (i32 i = 0; i < 3; ++i) data.At(0, i) = companion.At(0, i) = (i + 2) % 3;
  BVSortColorsByChannel(&data, &companion, nullptr, 0).Reorder(true);
  EXPECT_EQ(companion.GetRow(0), BVVector::Of(2, 1, 0));
  // The data are 2 1 0 by now. Their distances from 0.9 are 1.1, 0.1 and 0.9, which gives 1 0 2; a
  // companion with too few columns does not stop the sort.
  BVSortColorsByDistance(&data, &other, BVVector::Of(0.9)).Reorder(false);
  EXPECT_EQ(data.GetRow(0), BVVector::Of(1, 0, 2));
  EXPECT_ERROR(7, BVSortColorsByChannel(&data, nullptr, nullptr, 1).Reorder(false));
}

}  // namespace
