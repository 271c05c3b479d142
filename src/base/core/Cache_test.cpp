#include "base/core/Cache.h"

#include <gtest/gtest.h>
#include <map>
#include <utility>

#include "base/core/Error_test.h"
#include "base/core/Random.h"

namespace {

TEST(Cache, FindsWhatAMapFinds) {
  BVCache<i32> cache;
  cache.AddKeyName("Name");
  cache.AddKeyName("Intent");
  cache.AddKeyName("Name");
  EXPECT_EQ(cache.GetKeyNameCount(), 2);
  std::map<std::pair<i32, i32>, i32> judge;
  BVRandom random;
  random.Seed(1);
  for (i32 i = 0; i < 5000; ++i) {
    const i32 name = random.NextInt(0, 30), intent = random.NextInt(0, 30);
    cache.SetKeyValue("Name", BVString().FromInt(name));
    cache.SetKeyValue("Intent", BVString().FromInt(intent));
    cache.SetKeyValue("Unknown", "x");
    const auto found = judge.find({name, intent});
    ASSERT_EQ(cache.Search(), found != judge.end());
    if (found != judge.end()) {
      ASSERT_EQ(cache.Get(), found->second);
    }
    if (i % 3) continue;
    cache.Set(i);
    judge[{name, intent}] = i;
    ASSERT_EQ(cache.Get(), i);
  }
  EXPECT_EQ(cache.GetCount(), static_cast<i32>(judge.size()));
}

TEST(Cache, ShorterKeysComeFirstAndMissingOnesAreErrors) {
  const BVArray<BVString> a = {"a"}, ab = {"a", "b"}, b = {"b"};
  EXPECT_LT(BVCacheKeys::CompareKeys(a, ab), 0);
  EXPECT_LT(BVCacheKeys::CompareKeys(ab, b), 0);
  EXPECT_EQ(BVCacheKeys::CompareKeys(ab, ab), 0);
  BVCache<i32> cache;
  EXPECT_ERROR(BVError::NotFound, cache.Get());
  cache.AddKeyName("Name");
  cache.SetKeyValue("Name", "x");
  EXPECT_EQ(cache.GetKeyValue("Name"), "x");
  EXPECT_EQ(cache.GetKeyValue("Other"), "");
}

TEST(Cache, HoldsItsObjects) {
  const i64 living = BVObject::CountLiving();
  {
    BVObjectPtrCache<BVObject*> cache;
    cache.AddKeyName("Name");
    const BVPtr<BVObject> first = BVNew<BVObject>(), second = BVNew<BVObject>();
    cache.SetKeyValue("Name", "x");
    cache.Set(first.Get());
    cache.Set(first.Get());
    EXPECT_EQ(first->GetRefCount(), 2u);
    cache.Set(second.Get());
    EXPECT_EQ(first->GetRefCount(), 1u);
    EXPECT_EQ(cache.Get(), second.Get());
    EXPECT_EQ(second->GetRefCount(), 2u);
    cache.SetKeyValue("Name", "empty");
    cache.Set(nullptr);
    EXPECT_EQ(cache.Get(), nullptr);
  }
  EXPECT_EQ(BVObject::CountLiving(), living);
}

}  // namespace
