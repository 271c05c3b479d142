/*
 * Checks BVArray against std::vector in a long random run, then its growth, limits, errors, number
 * parsing and sharing in separate tests. The random run covers three kinds of element, among them
 * one that breaks when moved as bytes. Much of the rest compares block addresses and capacities,
 * since an unwanted copy would not show in the values.
 */
#include "base/core/Array.h"

#include <random>
#include <thread>
#include <vector>

#include "base/core/Error_test.h"
#include "base/core/String.h"

namespace {

// Counts its living values, and cannot be moved by copying its bytes: it knows its own address.
class Tracked {
 public:
  Tracked(i32 number = 0) : number_(number), self_(this) { ++living; }
  // No move constructor is declared, so moving an element copies it and destroys the old one
  // later. The address checks fail if the array ever shifts such an element as raw bytes.
  Tracked(const Tracked& other) : Tracked(other.number_) { EXPECT_EQ(other.self_, &other); }
  Tracked& operator=(const Tracked& other) {
    EXPECT_EQ(self_, this);
    number_ = other.number_;
    return *this;
  }
  ~Tracked() {
    EXPECT_EQ(self_, this);
    --living;
  }
  bool operator==(const Tracked& other) const { return number_ == other.number_; }
  static i32 living;

 private:
  i32 number_;
  Tracked* self_;
};
i32 Tracked::living = 0;

template <class T>
T MakeValue(i32 number) {
  if constexpr (std::is_same_v<T, BVString>) {
    return BVString::Format("value %d", number);
  } else {
    return T(number);
  }
}

template <class T>
class ArrayOf : public testing::Test {};
using Elements = testing::Types<i32, BVString, Tracked>;
TYPED_TEST_SUITE(ArrayOf, Elements, );

// Random steps on a few arrays that copy each other, against std::vector.
TYPED_TEST(ArrayOf, BehavesAsAVectorWhoeverShares) {
  using T = TypeParam;
  // A fixed seed repeats the same steps on every run, so the step printed on failure can be
  // reached again.
  std::mt19937 random(1);
  {
    BVArray<T> arrays[3];
    std::vector<T> vectors[3];
    for (i32 step = 0; step < 20000; ++step) {
      const u32 which = random() % 3, from = random() % 3;
      BVArray<T>& array = arrays[which];
      std::vector<T>& vector = vectors[which];
      const i32 count = static_cast<i32>(vector.size());
      // May equal count, which InsertAt takes as appending; the cases that need an existing
      // element test for it.
      const i32 index = static_cast<i32>(random() % static_cast<u32>(count + 1));
      const T value = MakeValue<T>(step);
      switch (random() % 9) {
        case 0:
          array = arrays[from];
          vector = std::vector<T>(vectors[from]);
          break;
        case 1:
        case 2:
          array.Add(value);
          vector.push_back(value);
          break;
        case 3:
          array.InsertAt(index, value);
          vector.insert(vector.begin() + index, value);
          break;
        case 4:
          if (count) {  // an element of its own
            // The argument refers into the block that is about to shift or be replaced. It works
            // because InsertAt takes its value as a copy.
            array.InsertAt(index, array.GetAt(count - 1));
            vector.insert(vector.begin() + index, T(vector.back()));
          }
          break;
        case 5:
          if (index < count) {
            array.RemoveAt(index);
            vector.erase(vector.begin() + index);
          }
          break;
        case 6:
          if (index < count) array[index] = vector[static_cast<u32>(index)] = value;
          break;
        case 7:
          array.SetSize(index);
          vector.resize(static_cast<u32>(index));
          // The places between hold remains of old elements; the new ones must still read as zero
          // or default, as in the vector.
          array.SetSize(index + 3);  // shows what is left behind
          vector.resize(static_cast<u32>(index + 3));
          break;
        case 8:
          if (count) array.Add(array.GetAt(0)), vector.push_back(T(vector[0]));
          if (count > 200) array.RemoveAll(), vector.clear();
          break;
      }
      // Looks at all three arrays, not just the changed one: a write that reached a shared block
      // would show in another.
      for (i32 a = 0; a < 3; ++a) {
        ASSERT_EQ(arrays[a].GetCount(), static_cast<i32>(vectors[a].size()));
        ASSERT_LE(arrays[a].GetCount(), arrays[a].GetCapacity());
        ASSERT_TRUE(std::equal(vectors[a].begin(), vectors[a].end(), arrays[a].begin())) << step;
      }
    }
  }
  // The inner scope has ended, so arrays and vectors are gone. A remainder means a lost or doubly
  // destroyed element.
  EXPECT_EQ(Tracked::living, 0);
}

TEST(Array, GrowsGenerously) {
  BVArray<i32> array;
  std::vector<i32> capacities;
  for (i32 i = 0; i < 100000; ++i) {
    if (array.GetCount() == array.GetCapacity()) {
      array.Add(i);
      capacities.push_back(array.GetCapacity());
    } else {
      array.Add(i);
    }
  }
  // The first block is exact, then twice the new count: full at 4, the fifth element gives 10.
  // From 12286 on 10000 is added, later half the count.
  EXPECT_EQ(capacities, (std::vector<i32>{1, 4, 10, 22, 46, 94, 190, 382, 766, 1534, 3070, 6142,
                                          12286, 22287, 33432, 50149, 75225, 112839}));
  for (i32 i = 0; i < 100000; ++i) ASSERT_EQ(array.GetAt(i), i);
}

TEST(Array, SizeAndCapacity) {
  BVArray<u8> array(10, u8{7});
  const u8* data = array.GetData();
  array.SetSize(5);
  array.SetSize(10);
  EXPECT_EQ(array.GetData(), data) << "the block is kept";
  for (i32 i = 5; i < 10; ++i) EXPECT_EQ(array.GetAt(i), 0);
  // Shrinking honours the capacity only when the count falls below a third of the old one: 3 * 3 =
  // 9 is less than 10, so the block shrinks to 4.
  array.SetSize(3, 4);
  EXPECT_EQ(array.GetCapacity(), 4);
  // Raised before anything is touched, hence still 3 elements.
  EXPECT_ERROR(BVError::ArgErr, array.SetSize(6, 5));
  EXPECT_EQ(array.GetCount(), 3);
  array.SetSize(0, 0);
  EXPECT_EQ(array.GetData(), nullptr);
  array.SetSize(-5);
  EXPECT_EQ(array.GetCount(), 0);
  array.SetSizeUninitialized(3);
  EXPECT_EQ(array.GetCount(), 3);
}

TEST(Array, ReadingNeverCopies) {
  const BVArray<double> array(1000, 1.5);
  BVArray<double> copy = array;
  double sum = copy.GetAt(3);
  // The loop uses the constant begin and end even though copy is writable, so the block stays
  // shared.
  for (const double value : copy) sum += value;
  EXPECT_EQ(copy.GetData(), array.GetData());
  copy[3] = 0;
  EXPECT_NE(copy.GetData(), array.GetData());
  EXPECT_EQ(copy.GetCapacity(), 1000);
  EXPECT_EQ(array.GetAt(3), 1.5);
  // One element plus the sum of a thousand: 1.5 + 1500.
  EXPECT_EQ(sum, 1501.5);
}

TEST(Array, PlacesOutsideAreRefused) {
  BVArray<i32> array;
  EXPECT_ERROR(7, array.GetAt(0));
  // Index -1 turns into a huge unsigned number, so one comparison catches both ends.
  EXPECT_ERROR(7, array.Last());
  EXPECT_ERROR(7, array.RemoveLast());
  EXPECT_ERROR(7, array.InsertAt(1, 5));
  EXPECT_ERROR(7, array.SetAtGrow(-1, 5));
  array.InsertAt(0, 5);
  EXPECT_ERROR(7, array.InsertAt(2, 5));
  EXPECT_ERROR(7, array.InsertAt(-1, 5));
  EXPECT_ERROR(7, array.RemoveAt(-1));
  EXPECT_ERROR(7, array.RemoveAt(1));
  EXPECT_ERROR(7, array[1]);
  // INT32_MAX + 1 elements do not fit an i32, so the size conversion fails before any memory is
  // requested.
  EXPECT_ERROR(51, array.SetAtGrow(INT32_MAX, 1));
  // The array is now 5, 0, 0, 8, which explains the three positions below.
  array.SetAtGrow(3, 8);
  EXPECT_EQ(array.Find(8), 3);
  EXPECT_EQ(array.Find(0), 1);
  EXPECT_EQ(array.Find(5, 1), -1);
}

TEST(Array, RemovesAnIncreasingList) {
  BVArray<BVString> array{"a", "b", "c", "d", "e"};
  const BVArray<BVString> all = array;
  array.RemoveAt(BVArray<i32>{0, 2, 4});
  ASSERT_EQ(array.GetCount(), 2);
  EXPECT_EQ(array.GetAt(0), "b");
  EXPECT_EQ(array.GetAt(1), "d");
  EXPECT_EQ(all.GetCount(), 5);
  // Two elements are left, so 2 lies outside. The whole list is checked before the first removal,
  // and the count stays 2.
  for (const BVArray<i32>& wrong : {BVArray<i32>{1, 0}, {0, 0}, {-1}, {0, 2}}) {
    EXPECT_ERROR(7, array.RemoveAt(wrong));
  }
  EXPECT_EQ(array.GetCount(), 2);
  BVArray<i32> own{0, 1};
  // The parameter shares the block being changed. RemoveAt detaches before it moves elements, so
  // the indices it reads stay intact.
  own.RemoveAt(own);
  EXPECT_TRUE(own.IsEmpty());
}

TEST(Array, ReadsNumbersFromText) {
  const BVArray<i32> whole(" 1\t-2\r\n+3 x ");
  // A word that is no number still takes a place, as 0.
  EXPECT_EQ(std::vector<i32>(whole.begin(), whole.end()), (std::vector<i32>{1, -2, 3, 0}));
  BVArray<double> real(5);
  real.SetFromString(BVString("1.5 2,5"));
  EXPECT_EQ(std::vector<double>(real.begin(), real.end()), (std::vector<double>{1.5, 2.5}));
}

TEST(Array, ThreadsShareABlock) {
  BVArray<BVString> shared(100, BVString("text"));
  std::vector<std::thread> threads;
  for (i32 t = 0; t < 8; ++t) {
    // Each thread captures a share of its own; writing to mine must detach both the array and the
    // string inside it.
    threads.emplace_back([shared] {
      for (i32 i = 0; i < 2000; ++i) {
        BVArray<BVString> mine = shared;
        mine[i % 100] += 'x';
        ASSERT_EQ(mine.GetAt(i % 100), "textx");
        ASSERT_EQ(shared.GetAt(i % 100), "text");
      }
    });
  }
  // Gives up the main thread's share while the others may still run; the block lives on until the
  // last captured copy is gone.
  shared.RemoveAll();
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
