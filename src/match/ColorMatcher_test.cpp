/*
 * Checks that the simple matcher keeps use and type apart, that a later transform replaces an
 * earlier one, and that an embedded profile overrules the type of a request.
 */
#include "match/ColorMatcher.h"

#include <gtest/gtest.h>

#include "color/space/ColorTypes.h"

namespace {

TEST(SimpleColorMatcher, AnswersWhatWasPutIn) {
  BVSimpleColorMatcher matcher;
  const BVPtr<BVTrafo> first = BVNew<BVTrafo>(), second = BVNew<BVTrafo>();
  EXPECT_FALSE(matcher.GetTrafo(kUseImage, kColorCMYK));
  matcher.SetTrafo(kUseImage, kColorCMYK, first);
  EXPECT_EQ(matcher.GetTrafo(kUseImage, kColorCMYK), first);
  EXPECT_FALSE(matcher.GetTrafo(kUseVector, kColorCMYK));
  matcher.SetTrafo(kUseImage, kColorCMYK, second);
  matcher.SetTrafo(kUseImage, kColorRGB, first);
  EXPECT_EQ(matcher.GetTrafo(kUseImage, kColorCMYK), second);

  // An embedded profile knows better what the colours are.
  BVColorSpaceRequest request;
  request.type = kColorCMYK;
  // This relies on a new profile having RGB as its colour space; the CMYK entry would give
  // `second`.
  request.embedded = BVNew<BVICCProfile>();
  EXPECT_EQ(matcher.GetColorSpaceTrafo(request), first);
  EXPECT_EQ(request.type, kColorRGB);
}

}  // namespace
