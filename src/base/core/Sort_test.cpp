/*
 * Runs both sorts over the same inputs and checks three things: that the result is ordered, that
 * items outside the range or already in order stay put, and that equal items end up in one fixed
 * order. Most tests go through Items, which counts its swaps, and kSorts, which lets one loop
 * drive both methods. The last test covers the array wrapper.
 */
#include "base/core/Sort.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <vector>

namespace {

// Letters with a number behind each, compared by letter alone, so that the order of equal ones
// shows.
class Items : public BVSortClass {
 public:
  explicit Items(std::vector<std::string> items) : items(std::move(items)) {}
  i32 GetCount() const override { return static_cast<i32>(items.size()); }
  i32 Compare(i32 a, i32 b) const override { return At(a)[0] - At(b)[0]; }
  void Swap(i32 a, i32 b) override {
    ++swaps;
    std::swap(items[static_cast<u32>(a)], items[static_cast<u32>(b)]);
  }
  std::vector<std::string> items;
  i32 swaps = 0;

 private:
  const std::string& At(i32 index) const { return items[static_cast<u32>(index)]; }
};

using Sorter = void (BVSortClass::*)(i32, i32);
// Default arguments do not work through a member pointer, so callers pass 0 and -1 themselves; -1
// lies before 0 and selects everything.
const Sorter kSorts[] = {&BVSortClass::Sort, &BVSortClass::ShellSort};

TEST(Sort, OrdersRandomItems) {
  std::mt19937 random(3);
  for (i32 run = 0; run < 3000; ++run) {
    std::vector<std::string> items(random() % 60);
    // The alphabet grows from one letter to 26 with the run, so the inputs range from all equal to
    // mostly distinct. Equal items are identical here, which makes std::sort a valid judge.
    for (std::string& item : items) item = {static_cast<char>('a' + random() % (1 + run % 26))};
    std::vector<std::string> sorted = items;
    std::sort(sorted.begin(), sorted.end());
    for (const Sorter sort : kSorts) {
      Items mine(items);
      (mine.*sort)(0, -1);
      ASSERT_EQ(mine.items, sorted);
    }
  }
}

TEST(Sort, LeavesTheRestAndWhatIsInOrder) {
  for (const Sorter sort : kSorts) {
    Items part({"e", "d", "c", "b", "a"});
    (part.*sort)(1, 3);
    EXPECT_EQ(part.items, (std::vector<std::string>{"e", "b", "c", "d", "a"}));
    Items ordered({"a1", "a2", "b", "c1", "c2"});
    (ordered.*sort)(0, -1);
    // Both sorts look for a pair in the wrong order before they move anything, and equal
    // neighbours such as a1 and a2 do not count as one.
    EXPECT_EQ(ordered.swaps, 0);
    Items none({});
    (none.*sort)(0, -1);
  }
}

// Files written long ago hold patches in this order.
TEST(Sort, OrderOfEqualItemsStays) {
  const std::vector<std::string> items{"b1", "a1", "b2", "a2", "c1", "a3", "b3", "a4",
                                       "c2", "a5", "b4", "c3", "a6", "b5", "c4", "a7"};
  // Quick sort starts with the pivot at index 7, a4, and first exchanges b1 and a7, which puts a7
  // in front. For 16 items the gaps of the shell sort are 13, 4 and 1; the first pass exchanges
  // only b2 and a7. Another pivot or gap would change the lists below.
  Items quick(items), shell(items);
  quick.Sort();
  shell.ShellSort();
  EXPECT_EQ(quick.items,
            (std::vector<std::string>{"a7", "a6", "a5", "a4", "a3", "a1", "a2", "b4", "b5", "b1",
                                      "b2", "b3", "c1", "c3", "c4", "c2"}));
  EXPECT_EQ(shell.items,
            (std::vector<std::string>{"a6", "a1", "a7", "a2", "a3", "a4", "a5", "b1", "b3", "b4",
                                      "b2", "b5", "c1", "c2", "c4", "c3"}));
}

TEST(Sort, ArraysByTheirElements) {
  BVArray<BVString> names{"c", "a", "d", "b"};
  // The copy must keep its order while the array it was taken from is sorted.
  const BVArray<BVString> before = names;
  BVSortArrayClass<BVString>(&names).Sort();
  EXPECT_EQ(std::vector<BVString>(names.begin(), names.end()),
            (std::vector<BVString>{"a", "b", "c", "d"}));
  EXPECT_EQ(before.GetAt(0), "c");
}

}  // namespace
