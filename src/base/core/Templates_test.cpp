/*
 * These tests pin down the edge behaviour of the number vector, the tree node and the dictionary
 * through their public calls. Expected values are worked out by hand from tiny inputs, and error
 * cases name the error number. The tree test compares the count of living objects before and
 * after. The vectors are compared through a copy of their elements, so that a failure prints
 * numbers.
 */
#include "base/core/Templates.h"

#include <vector>

#include "base/core/Dictionary.h"
#include "base/core/Error_test.h"

namespace {

template <class T>
std::vector<T> Values(const BVVectorTmpl<T>& vector) {
  return {vector.GetData(), vector.GetData() + vector.GetSize()};
}

TEST(VectorTmpl, MovesBetweenItsObjectAndTheHeap) {
  const i32 numbers[] = {1, 2, 3, 4, 5, 6};
  BVVectorTmpl<i32> vector(numbers, 4);
  // Tells by address whether the elements stand inside the object or on the heap.
  const auto inside = [&] {
    const char *data = reinterpret_cast<char*>(vector.GetData()),
               *object = reinterpret_cast<char*>(&vector);
    return data >= object && data < object + sizeof vector;
  };
  EXPECT_TRUE(inside());
  vector.SetSize(6);
  EXPECT_FALSE(inside());
  EXPECT_EQ(Values(vector), (std::vector<i32>{1, 2, 3, 4, 0, 0}));
  BVVectorTmpl<i32> copy(vector);
  // Dropping to 2 and growing again must show 0 in the third place, not the 3 that once stood
  // there.
  vector.SetSize(2);
  vector.SetSize(3);
  EXPECT_TRUE(inside());
  EXPECT_EQ(Values(vector), (std::vector<i32>{1, 2, 0}));
  vector = copy;
  EXPECT_EQ(vector, copy);
  vector.SetSize(-1);
  EXPECT_EQ(vector.GetSize(), 0);
}

TEST(VectorTmpl, Arithmetic) {
  const i32 first[] = {3, -4, 5}, second[] = {1, 1, -2};
  const BVVectorTmpl<i32> a(first, 3), b(second, 3), none;
  EXPECT_EQ(Values(a + b), (std::vector<i32>{4, -3, 3}));
  // Step by step: {-3, 4, -5}, then {-4, 3, -6}, then doubled.
  EXPECT_EQ(Values((-a - 1) * 2), (std::vector<i32>{-8, 6, -12}));
  EXPECT_EQ(Values(a / 2), (std::vector<i32>{1, -2, 2}));
  // 3 - 4 - 10.
  EXPECT_EQ(a * b, -11);
  EXPECT_EQ(a.Norm(0), 5);
  EXPECT_EQ(a.Norm(1), 12);
  EXPECT_EQ(a.Norm(2, 0, 1), 25);
  // The differences are 2, -5 and 7; below, the first two alone add up to 7 as well.
  EXPECT_EQ(a.Distance(b, 0), 7);
  EXPECT_EQ(a.Distance(b, 1, -1, 1), 7);
  EXPECT_EQ(a.Sum(1), 1);
  EXPECT_EQ(a.Min(), -4);
  EXPECT_EQ(a.Max(0, 1), 3);
  EXPECT_EQ(none.Sum(), 0);

  const u8 bytes[] = {250, 10};
  BVVectorTmpl<u8> wrapping(bytes, 2);
  EXPECT_EQ(Values(wrapping + 10), (std::vector<u8>{4, 20}));
  EXPECT_EQ(wrapping.Distance(BVVectorTmpl<u8>(2), 0), 250);

  BVVectorTmpl<i32> clamped(a);
  // The bounds for the first element cross, 1 and 0, and the upper one wins. Only one lower bound
  // exists, so the rest stays.
  clamped.Clamp(BVVectorTmpl<i32>(second, 1), BVVectorTmpl<i32>(2));
  EXPECT_EQ(Values(clamped), (std::vector<i32>{0, -4, 5}));
  clamped.Clamp(-1, 1, 1, 2);
  EXPECT_EQ(Values(clamped), (std::vector<i32>{0, -1, 1}));

  EXPECT_ERROR(7, a.GetAt(3));
  EXPECT_ERROR(7, a.Sum(2, 1));
  EXPECT_ERROR(7, a.Sum(0, 3));
  EXPECT_ERROR(22, a / 0);
  EXPECT_ERROR(23, a + none);
  EXPECT_ERROR(23, none.Max());
  EXPECT_ERROR(3, a.Norm(3));
}

TEST(Tree, FreesDeepTrees) {
  const i64 before = BVObject::CountLiving();
  {
    const BVPtr<BVTree<i32>> root = BVNew<BVTree<i32>>(0);
    BVTree<i32>* last = root.Get();
    // A zigzag chain 300000 nodes deep, which nested destructor calls could not free.
    for (i32 i = 1; i < 300000; ++i) {
      BVPtr<BVTree<i32>>& child = i % 2 ? last->left : last->right;
      child = BVNew<BVTree<i32>>(i);
      last = child.Get();
    }
    EXPECT_STREQ(root->ClassName(), "BVTree<T>");
#ifndef NDEBUG  // only such builds count
    EXPECT_EQ(BVObject::CountLiving(), before + 300000);
#endif
  }
  EXPECT_EQ(BVObject::CountLiving(), before);
}

TEST(Dictionary, KeepsTheOrderOfItsKeys) {
  BVDictionary<double> numbers;
  numbers["b"] = 1;
  numbers["a"] = 2;
  numbers["b"] += 5;
  // Merely naming a key creates it, with the value 0.
  numbers["B"];
  const BVDictionary<double> copy = numbers;
  numbers.Remove("b");
  // Sorting by character code would have put "B" here.
  EXPECT_EQ(numbers.GetKeyAt(0), "a");
  EXPECT_EQ(numbers.Get("a"), 2);
  EXPECT_EQ(numbers.Find("b"), -1);
  EXPECT_EQ(copy.Get("b"), 6);
  EXPECT_EQ(copy.Get("B"), 0);
  EXPECT_ERROR(7, numbers.Get("b"));
  EXPECT_ERROR(7, numbers.Remove("b"));
  EXPECT_ERROR(7, numbers.GetKeyAt(2));

  BVDictionary<i32, const void*> byAddress;
  byAddress[&numbers] = 3;
  EXPECT_EQ(byAddress.Get(&numbers), 3);
}

}  // namespace
