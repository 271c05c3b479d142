#include "pdf/document/PageRange.h"

#include "base/core/Error_test.h"

namespace {

TEST(PDFPageRange, WhatTextsList) {
  const struct {
    const char* text;
    const char* pages;  // of ten
    bool isValid;
  } kCases[] = {
      {"2, 4-6 ;9-last", "2,4-6,9-10", true},
      {"[last/4]", "3", true},
      {"mid-end", "5-10", true},
      {"FIRST-Last", "1-10", true},
      {"[last/2]-[last/2+1]", "5-6", true},
      {"2 - 5", "2-5", true},
      {"10", "10", true},
      {"5,99999999999-99999999999", "5", true},
      {"2,20-last,4", "2,4", true},
      {"", "", true},
      // An empty item ends the list, and nothing may follow it.
      {"1,,", "1", true},
      {"1,,3", "1", false},
      {", 3", "", false},
      {"3-", "", false},
      {"-3", "", false},
      {"5-3", "", false},
      {"1\t", "", false},
      {"1-2-3", "", false},
      {"[1/0]", "", false},
      {"2,[", "2", false},
  };
  for (const auto& [text, pages, isValid] : kCases) {
    const PDFPageRange range(text, PDFPageRange::kListed);
    i32 count = 0;
    EXPECT_EQ(range.GetSelectedPagesText(10, &count), pages) << text;
    EXPECT_EQ(range.IsValid(), isValid) << text;
    bool stillValid = !isValid;
    EXPECT_EQ(range.Matches(2, 10, &stillValid), isValid && range.Contains(2, 10)) << text;
    EXPECT_EQ(stillValid, isValid);
  }
  EXPECT_TRUE(PDFPageRange("nonsense", PDFPageRange::kAll).IsValid());
}

TEST(PDFPageRange, Options) {
  const struct {
    i32 option;
    const char* selected;
    const char* removed;
  } kCases[] = {
      {0, "2-3", ""}, {1, "2-3", ""}, {2, "1,4", ""}, {3, "2-3", "1,4"}, {4, "1,4", "2-3"}};
  for (const auto& [option, selected, removed] : kCases) {
    const PDFPageRange range("2-3", option);
    EXPECT_EQ(range.GetSelectedPagesText(4), selected) << option;
    EXPECT_EQ(range.GetRemovedPagesText(4), removed) << option;
    EXPECT_EQ(range.Contains(1, 4), option % 2 == 0) << option;
    EXPECT_EQ(range.IsRemoved(1, 4), option == 3) << option;
    EXPECT_EQ(range.IsRemoved(2, 4), option == 4) << option;
  }
  for (const i32 option : {-1, 5}) {
    const PDFPageRange range("1", option);
    EXPECT_ERROR(BVError::ArgErr, range.Contains(1, 1));
    EXPECT_ERROR(BVError::ArgErr, range.IsRemoved(1, 1));
    EXPECT_ERROR(BVError::ArgErr, range.GetSelectedPagesText(1));
    EXPECT_ERROR(BVError::ArgErr, range.GetRemovedPagesText(1));
  }
}

}  // namespace
