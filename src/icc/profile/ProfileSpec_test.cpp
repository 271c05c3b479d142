/*
 * Checks IsSame on pairs of specs that are empty, name a path, hold a profile or do both.
 */
#include "icc/profile/ProfileSpec.h"

#include <gtest/gtest.h>

namespace {

TEST(ProfileSpec, IsTheSameByProfileOrPath) {
  const BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>(), other = BVNew<BVICCProfile>();
  BVProfileSpec loaded(BVFileSpec("/profiles/a.icc"));
  loaded.SetProfile(profile);
  const BVProfileSpec none, a(BVFileSpec("/profiles/a.icc")), b(BVFileSpec("/profiles/b.icc")),
      held(profile), otherHeld(other);
  // loaded has a path and a profile: it matches a by path and held by pointer, though a and held
  // have nothing in common.
  const struct {
    const BVProfileSpec &first, &second;
    bool isSame;
  } cases[] = {
      {a, a, true},       {a, b, false},       {a, loaded, true},   {loaded, held, true},
      {held, held, true}, {held, b, false},    {none, none, true},  {none, a, false},
      {a, none, false},   {none, held, false}, {held, none, false}, {held, otherHeld, false},
  };
  for (const auto& c : cases) EXPECT_EQ(c.first.IsSame(c.second), c.isSame) << &c - cases;
}

}  // namespace
