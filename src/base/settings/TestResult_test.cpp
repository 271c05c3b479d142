/*
 * Fills a store through the setters and reads it back, checking that lookups of unknown tests
 * leave the number of entries alone.
 */
#include "base/settings/TestResult.h"

#include "base/core/Error_test.h"

namespace {

TEST(TestResult, WritingAddsATestAndReadingNeverDoes) {
  BVDataBase result;
  EXPECT_EQ(BVTestResult::GetTestCount(result), 0);
  EXPECT_ERROR(BVError::NotFound, BVTestResult::GetTestName(result, 0));
  BVTestResult::SetSuccess(result, "white point", false);
  BVTestResult::SetResultText(result, "gray axis", "2.1");
  BVPtr<BVDataBase> whole = BVNew<BVDataBase>();
  whole->SetBool("Success", true);
  // Without adoption the store keeps this very object, not a copy, and the pointer here holds its
  // own reference, so GetTest below returns the same address.
  BVTestResult::SetTestData(result, "inks", whole.Get());

  ASSERT_EQ(BVTestResult::GetTestCount(result), 3);
  EXPECT_EQ(BVTestResult::GetTestName(result, 1), "gray axis");
  EXPECT_FALSE(BVTestResult::IsSuccess(result, "white point"));
  // Only a text was set for this test: it counts as passed, yet has no result.
  EXPECT_TRUE(BVTestResult::IsSuccess(result, "gray axis"));
  EXPECT_FALSE(BVTestResult::HasResult(result, "gray axis"));
  EXPECT_EQ(BVTestResult::GetTest(result, "inks"), whole.Get());
  EXPECT_FALSE(BVTestResult::HasTest(result, "other"));
  EXPECT_ERROR(BVError::NotFound, BVTestResult::IsSuccess(result, "other"));
  EXPECT_EQ(BVTestResult::GetTestCount(result), 3);
}

}  // namespace
