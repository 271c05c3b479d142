/*
 * Runs BVLib with a small item type through searching, merging, storing and reading from a file.
 * The index of names is checked against a plain search through all items, after random changes.
 * Other tests compare the whole list as text, so that order and values are checked together. The
 * last one lets several threads ask first for a library that has not been read.
 */
#include "base/settings/Lib.h"

#include <ctime>
#include <thread>

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"

namespace {

using LibFile = TestFolder;

// Has what BVLib asks of an item: it can be made empty, copied, compared, read and written.
// Equality takes names letter by letter, unlike the search, so two items may share a name for
// FindItem and still differ.
struct Item : BVObject {
  Item() = default;
  Item(const char* name, i32 value) : BVObject(name), value(value) {}
  void ReadFromDataBase(const BVDataBase& record) {
    SetName(record.GetString("Name"));
    value = record.GetInt("Value");
  }
  void WriteToDataBase(BVDataBase& record) const {
    record.SetString("Name", GetName());
    record.SetInt("Value", value);
  }
  friend bool operator==(const Item& a, const Item& b) {
    return a.GetName() == b.GetName() && a.value == b.value;
  }

  i32 value = 0;
};

struct Small : BVItemFilter<Item> {
  bool Accept(const Item& item) const override { return item.value < 10; }
};

// A blank follows every item, the last one too, so the expected texts end with one.
std::string List(const BVLib<Item>& lib) {
  std::string text;
  for (i32 i = 0; i < lib.GetItemCount(); ++i) {
    text +=
        std::string(lib.GetItemName(i).CStr()) + "=" + std::to_string(lib.GetItem(i).value) + " ";
  }
  return text;
}

TEST(Lib, FindsExactNamesBeforePatterns) {
  BVLib<Item> lib;
  lib.AddItemCopy(Item("*", 1));
  lib.AddItemCopy(Item("HKS 4*", 2));
  lib.AddItemCopy(Item("HKS_43", 30));
  lib.AddItemCopy(Item("HKS 43", 4));
  const Small small;
  // Both 2 and 3 have this name, as '_' counts as a blank, and the first wins. With the filter the
  // value 30 at 2 is refused, which leaves 3.
  EXPECT_EQ(lib.FindItem("hks 43 "), 2);
  EXPECT_EQ(lib.FindItem("HKS 43", 0, &small), 3);
  EXPECT_EQ(lib.FindItem("HKS 44"), -1);
  // No item has the exact name, so the patterns are tried in order, and "*" at 0 comes before "HKS
  // 4*".
  EXPECT_EQ(lib.FindItem("HKS 44", BVLibBase::kItemIsPattern), 0);
  EXPECT_EQ(lib.FindItem("hks*", BVLibBase::kNameIsPattern), 1);
  EXPECT_ERROR(79, lib.GetItemByName("HKS 44"));
}

// Whatever was changed since a name was last looked for.
TEST(Lib, FindsTheFirstItemThatFits) {
  const char* const names[] = {"Red", "red_", "Re*", "R?d", "HKS 4", "hks_4 ", "*", "Blue"};
  BVLib<Item> lib;
  u32 random = 1;
  const auto draw = [&random](i32 count) {
    // Unsigned numbers wrap round, and the start is fixed, so a step that fails can be repeated.
    random = random * 1664525 + 1013904223;
    return static_cast<i32>(random >> 16) % count;
  };
  for (i32 step = 0; step < 2000; ++step) {
    const Item item(names[draw(8)], draw(20));
    const i32 count = lib.GetItemCount(), place = count ? draw(count) : -1;
    // Below four items a step can only add, so there is a place to change later. Above twelve,
    // inserting is left out and two of four cases remove, which keeps the list short.
    switch (count < 4 ? 0 : draw(count > 12 ? 4 : 5)) {
      case 0:
        lib.AddItemCopy(item);
        break;
      case 1:
        // The name changes after GetItemForWrite has returned, so the index can learn of it no
        // sooner than the next FindItem.
        lib.GetItemForWrite(place).SetName(item.GetName());
        break;
      case 2:
      case 3:
        lib.RemoveItem(place);
        break;
      default:
        lib.InsertItemCopy(place, item);
    }
    const BVString name = names[draw(8)];
    const i32 mode = draw(3);
    const Small small;
    i32 expected = -1;
    // The same two rounds as in FindItem, exact names first, but without the index. For mode 0 the
    // second round repeats the first and finds nothing new.
    for (const bool byPattern : {false, mode != 0}) {
      for (i32 i = 0; i < lib.GetItemCount() && expected < 0; ++i) {
        const BVString own = lib.GetItemName(i);
        const bool isItemPattern = byPattern && mode == BVLibBase::kItemIsPattern;
        const bool fits = BVString::IsSimilar(
            isItemPattern ? name : own, isItemPattern ? own : name, true, true, true, byPattern);
        if (fits && small.Accept(lib.GetItem(i))) expected = i;
      }
    }
    ASSERT_EQ(lib.FindItem(name, mode, &small), expected) << name.CStr() << " " << step;
  }
}

// "A" is equal on both sides, "B" differs and "C" is new, so each case shows what its flags do
// with the three. An equal item is no conflict, and neither is one that gets added.
TEST(Lib, MergesByItsFlags) {
  struct {
    u32 flags;
    const char* result;
    i32 conflicts;
  } const cases[] = {
      {0, "A=1 B=2 C=3 ", 1},
      {BVLibBase::kAddDifferent, "A=1 B=2 B=9 C=3 ", 0},
      {BVLibBase::kAddAlways, "A=1 B=2 A=1 B=9 C=3 ", 0},
      {BVLibBase::kReplace, "A=1 B=9 C=3 ", 1},
      {BVLibBase::kReplace | BVLibBase::kOnlyCount, "A=1 B=2 ", 1},
  };
  BVDataBase other;
  BVLib<Item> source;
  for (const Item& item : {Item("A", 1), Item("B", 9), Item("C", 3)}) source.AddItemCopy(item);
  source.GetHeader().SetString("Maker", "us");
  source.WriteToDataBase(other);
  for (const auto& c : cases) {
    BVLib<Item> lib;
    lib.AddItemCopy(Item("A", 1));
    lib.AddItemCopy(Item("B", 2));
    i32 conflicts = 0;
    lib.ReadFromDataBase(other, c.flags, -1, &conflicts);
    EXPECT_EQ(List(lib), c.result);
    EXPECT_EQ(conflicts, c.conflicts) << c.flags;
    // No case sets kKeepHeader, so the header comes along with the items.
    EXPECT_EQ(lib.GetHeader().GetString("Maker"), "us");
  }
}

TEST(Lib, MergesNamesThatCountAsTheSame) {
  BVDataBase store;
  BVLib<Item> source, lib;
  for (const Item& item : {Item("HKS 43", 1), Item("hks_43 ", 1), Item("HKS 4", 1)}) {
    source.AddItemCopy(item);
  }
  source.WriteToDataBase(store);
  // The tab at the end makes no difference to the search, so "HKS 4" meets this item.
  lib.AddItemCopy(Item("hks 4\t", 7));
  i32 conflicts = 0;
  lib.ReadFromDataBase(store, 0, -1, &conflicts);
  EXPECT_EQ(List(lib), "hks 4\t=7 HKS 43=1 ");
  // One conflict is "hks_43 " with the "HKS 43" read just before it: the values agree, but the
  // spelling does not. The other is "HKS 4", with 1 against 7.
  EXPECT_EQ(conflicts, 2);
}

TEST(Lib, StoringTakesAboutAsLongAsReading) {
  constexpr i32 kItems = 50000;
  BVLib<Item> written, read;
  for (i32 i = 0; i < kItems; ++i) {
    written.AddItemCopy(Item(BVString::Format("Ink %d", i).CStr(), i));
  }
  BVDataBase store;
  const std::clock_t start = std::clock();
  written.WriteToDataBase(store);
  const std::clock_t middle = std::clock();
  read.ReadFromDataBase(store);
  const std::clock_t end = std::clock();
  // Both times are processor time. The extra second keeps short runs from failing by chance.
  EXPECT_LT(middle - start, 10 * (end - middle) + CLOCKS_PER_SEC);
  EXPECT_EQ(read.GetItem(kItems - 1).value, kItems - 1);
  // A store that has the items already keeps them in their places.
  BVDataBase few;
  BVLib<Item> two;
  for (const Item& item : {Item("A", 1), Item("B", 2)}) two.AddItemCopy(item);
  two.WriteToDataBase(few);
  two.GetItemForWrite(1).value = 3;
  // The store has a key "0" by now, so the records are written over in place. Appending again
  // would give four.
  two.WriteToDataBase(few);
  EXPECT_EQ(few.GetCount(), 2);
  EXPECT_EQ(few.GetInt("1/Value"), 3);
}

TEST_F(LibFile, IsReadWhenThreadsAskForItems) {
  const BVFileSpec file((folder + "lib.txt").c_str());
  BVLib<Item> written;
  for (i32 i = 0; i < 500; ++i) written.AddItemCopy(Item(BVString::Format("Ink %d", i).CStr(), i));
  written.SaveFile(file);

  BVLib<Item> lib;
  // Nothing is read here. The count of 500 below comes from the header, where SaveFile has put it.
  lib.SetFile(file, written.GetHeader());
  EXPECT_EQ(lib.GetItemCount(), 500);
  std::vector<std::thread> threads;
  for (i32 t = 0; t < 4; ++t) {
    // One thread reads the file under the lock while the others wait, and then they find it read.
    threads.emplace_back([&lib] { EXPECT_EQ(lib.FindItem("Ink 499"), 499); });
  }
  for (std::thread& thread : threads) thread.join();
  lib.GetHeader().SetBool("ReadOnly", true);
  // Refused before an item is touched, so the count below is still 500.
  EXPECT_ERROR(77, lib.RemoveItem(0));
  EXPECT_EQ(lib.GetItemCount(), 500);
}

}  // namespace
