/*
 * Stores names full of slashes and backslashes, and checks that they come back unchanged and in
 * order.
 */
#include "base/settings/Key.h"

#include <gtest/gtest.h>

#include "base/settings/DataBase.h"

namespace {

TEST(Key, NamesAreSingleKeysWhateverTheyHold) {
  BVDataBase store;
  const char* const names[] = {"Sky/2", R"(Sky\/2)", R"(Sky\)", "Sky", "/", R"(\\/a//)"};
  for (const char* name : names) store.SetString(KeyFromName(name), name);
  // Taken for a step, the slash of "Sky/2" would put it under "Sky", and the count would fall
  // short.
  ASSERT_EQ(store.GetCount(), static_cast<i32>(std::size(names)));
  for (i32 i = 0; i < store.GetCount(); ++i) {
    EXPECT_STREQ(NameFromKey(store.GetKeyAt(i)).CStr(), names[i]);
    EXPECT_STREQ(store.GetString(KeyFromName(names[i])).CStr(), names[i]);
  }
}

}  // namespace
