// The outcome of a test run, as profile and link quality tests record it: a store with the "Name"
// and "Description" of the run and a block "Tests" with one entry for each test. These functions
// know the keys; the store belongs to the caller, who saves and guards it.
#pragma once

#include "base/settings/DataBase.h"

class BVTestResult {
 public:
  BVTestResult() = delete;

  // Null when there is none and none is to be added.
  static BVDataBase* FindTest(BVDataBase& result, const BVString& name, bool add = false);
  static BVDataBase* GetTest(BVDataBase& result, const BVString& name);  // `name` may be a path
  static bool HasTest(BVDataBase& result, const BVString& name);
  static i32 GetTestCount(const BVDataBase& result);
  // These three raise error 9 for a test that there is not.
  static BVString GetTestName(const BVDataBase& result, i32 index);
  static bool IsSuccess(BVDataBase& result, const BVString& name);  // true unless set otherwise
  static BVString GetResultText(BVDataBase& result, const BVString& name);
  static bool HasResult(BVDataBase& result, const BVString& name);  // success or not was set

  // These add the test when it is missing.
  static void SetSuccess(BVDataBase& result, const BVString& name, bool success);
  static void SetResultText(BVDataBase& result, const BVString& name, const BVString& text);
  static void SetErrorText(BVDataBase& result, const BVString& name, const BVString& text);
  // The whole entry at once; null does nothing. With `adopt` the caller's reference passes over.
  static void SetTestData(BVDataBase& result, const BVString& name, BVDataBase* data,
                          bool adopt = false);

  static void SetName(BVDataBase& result, const BVString& name);
  static void SetDescription(BVDataBase& result, const BVString& description);
};
