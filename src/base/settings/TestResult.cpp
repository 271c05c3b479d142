/*
 * Reads and writes the entries of tests in a caller's store. Nearly all access goes through
 * FindTest, which knows an entry by its key or by its "Name". Setters let it add a missing entry,
 * while readers get null and either report that or raise an error.
 */
#include "base/settings/TestResult.h"

#include "base/core/Error.h"

namespace {

BVDataBase& GetExisting(BVDataBase* test, i32 line) {
  if (!test) BVRaise(BVError::NotFound, "BVTestResult", line);
  return *test;
}

}  // namespace

// A key equal to the name wins, as SetTestData writes it. Otherwise the entries are searched for
// their "Name", which is how those added here are found. The block "Tests" is created even for a
// mere lookup, so the store cannot be const.
BVDataBase* BVTestResult::FindTest(BVDataBase& result, const BVString& name, bool add) {
  BVDataBase* tests = result.GetSubDataBase("Tests", true);
  if (BVDataBase* test = tests->FindSubDataBase(name)) return test;
  for (i32 i = 0; i < tests->GetCount(); ++i) {
    BVDataBase* test = tests->GetSubDataBaseAt(i);
    // An entry may be a plain value instead of a block, which gives null here.
    if (test && test->HasKey("Name") && test->GetString("Name") == name) return test;
  }
  if (!add) return nullptr;
  // The key is the number of entries so far: with two tests present the new one gets "2".
  BVDataBase* test = tests->GetSubDataBase(BVString::Format("%d", tests->GetCount()), true);
  test->SetString("Name", name);
  return test;
}

BVDataBase* BVTestResult::GetTest(BVDataBase& result, const BVString& name) {
  BVDataBase* test = result.FindSubDataBase("Tests/" + name);
  return test ? test : FindTest(result, name);
}

bool BVTestResult::HasTest(BVDataBase& result, const BVString& name) {
  return FindTest(result, name) != nullptr;
}

i32 BVTestResult::GetTestCount(const BVDataBase& result) {
  const BVDataBase* tests = result.FindSubDataBase("Tests");
  return tests ? tests->GetCount() : 0;
}

BVString BVTestResult::GetTestName(const BVDataBase& result, i32 index) {
  if (index < 0 || index >= GetTestCount(result)) {
    BVRaise(BVError::NotFound, "BVTestResult", __LINE__);
  }
  const BVDataBase* test = result.FindSubDataBase("Tests")->GetSubDataBaseAt(index);
  // An entry stored whole by SetTestData may have no "Name" and then reads as empty.
  return test ? test->GetString("Name") : BVString();
}

bool BVTestResult::IsSuccess(BVDataBase& result, const BVString& name) {
  return GetExisting(FindTest(result, name), __LINE__).GetBool("Success", true);
}

BVString BVTestResult::GetResultText(BVDataBase& result, const BVString& name) {
  return GetExisting(FindTest(result, name), __LINE__).GetString("ResultText");
}

bool BVTestResult::HasResult(BVDataBase& result, const BVString& name) {
  const BVDataBase* test = FindTest(result, name);
  // IsSuccess gives true for a missing "Success", so only this tells a passed test from one
  // without a verdict.
  return test && test->HasKey("Success");
}

void BVTestResult::SetSuccess(BVDataBase& result, const BVString& name, bool success) {
  FindTest(result, name, true)->SetBool("Success", success);
}

void BVTestResult::SetResultText(BVDataBase& result, const BVString& name, const BVString& text) {
  FindTest(result, name, true)->SetString("ResultText", text);
}

void BVTestResult::SetErrorText(BVDataBase& result, const BVString& name, const BVString& text) {
  FindTest(result, name, true)->SetString("ErrorText", text);
}

void BVTestResult::SetTestData(BVDataBase& result, const BVString& name, BVDataBase* data,
                               bool adopt) {
  // Replaces what stands under this key and leaves the "Name" inside the data to the caller.
  if (data) result.SetSubDataBase("Tests/" + name, data, adopt);
}

void BVTestResult::SetName(BVDataBase& result, const BVString& name) {
  result.SetString("Name", name);
}

void BVTestResult::SetDescription(BVDataBase& result, const BVString& description) {
  result.SetString("Description", description);
}
