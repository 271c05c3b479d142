// Checks a profile or device link and keeps what it finds: round trips, precision against the
// measurements that the profile carries, black and white points, purity and ink use of device
// links. The results stand in a store as BVTestResult keeps them, an entry for each check.
//
// A test object serves one thread. It only reads the profile, unless it is to repair it.
#pragma once

#include "base/core/Error.h"
#include "base/io/FileSpec.h"
#include "base/settings/DataBase.h"
#include "color/cie/ICCIntent.h"
#include "icc/profile/ICCProfile.h"
#include "math/linear/Matrix.h"

// Constant, name, the key and text of what people read, and the key and text of an explanation. The
// numbers count up from 0, and stored results know the names as they stand here.
#define BV_PROFILE_TESTS(X)                                                                       \
  X(kTestStandard, "Standard", "ICCTestStandard", "Standard", "ICCTestHelpStandard",              \
    "Some automatically selected tests.")                                                         \
  X(kTestIntegrityPCS, "IntegrityPCS", "ICCTestIntegrity(PCS)", "Integrity (PCS)",                \
    "ICCTestHelpPCSIntegrity", "In-Gamut Roundtrip test in Lab for the given rendering intent.")  \
  X(kTestIntegrityDCS, "IntegrityDCS", "ICCTestIntegrity(DCS)", "Integrity (DCS)",                \
    "ICCTestHelpDCSIntegrity",                                                                    \
    "Roundtrip test in device color space for the given rendering intent, without amiguities in " \
    "the 4+ channels case.")                                                                      \
  X(kTestHueConsistency, "HueConsitency", "ICCTestHueConsitency", "Hue-Consitency",               \
    "ICCTestHelpHueConsistency", "Hue Consistency for the given rendering intent")                \
  X(kTestPrecisionDCS2PCS, "PrecisionDCS2PCS", "ICCTestPrecision(DCS-to-PCS)",                    \
    "Precision (DCS-to-PCS)", "ICCTestHelpDCS2PCSPrecision",                                      \
    "DCS to PCS with embedded measurement data (absolute colorimetric)")                          \
  X(kTestPrecisionPCS2DCS, "PrecisionPCS2DCS", "ICCTestPrecision(PCS-to-DCS)",                    \
    "Precision (PCS-to-DCS)", "ICCTestHelpPCS2DCSPrecision",                                      \
    "PCS to DCS with embedded measurement data (absolute colorimetric)")                          \
  X(kTestDeviceLinkIntegrityDCS, "DeviceLinkIntegrityDCS", "ICCTestDeviceLinkIntegrity(DCS)",     \
    "DeviceLink-Integrity (DCS)", "ICCTestHelpDLOutputDCSIntegrity",                              \
    "Compares Device Link trafo with original source and destination profile for the given "      \
    "rendering intent. Makes sense only simple concatenations only.")                             \
  X(kTestDeviceLinkIntegrityPCS, "DeviceLinkIntegrityPCS", "ICCTestDeviceLinkIntegrity(PCS)",     \
    "DeviceLink-Integrity (PCS)", "ICCTestHelpDLOutputPCSIntegrity",                              \
    "Compares Device Link trafo with original source and destination profile for the given "      \
    "rendering intent. The comparision is done in destination PCS.")                              \
  X(kTestCompareDCS2PCS, "CompareProfilesDCS2PCS", "ICCTestCompare-Profiles(DCS-to-PCS)",         \
    "Compare-Profiles (DCS-to-PCS)", "ICCTestHelpCompareProfilesDCS2PCS",                         \
    "DCS to PCS trafo comparision of 2 profiles for the given rendering intent")                  \
  X(kTestComparePCS2DCS, "CompareProfilesPCS2DCS", "ICCTestCompare-Profiles(PCS-to-DCS)",         \
    "Compare-Profiles (PCS-to-DCS)", "ICCTestHelpCompareProfilesPCS2DCS",                         \
    "PCS to DCS trafo comparision of 2 profiles for the given rendering intent")                  \
  X(kTestBlackPointPCS2DCS, "BlackPointPCS2DCS", "ICCTestBlackPoint(PCS-to-DCS)",                 \
    "BlackPoint (PCS-to-DCS)", "ICCTestHelpBlackPointPCS2DCS",                                    \
    "Lab-Black -> DCS for the given rendering intent")                                            \
  X(kTestBlackPointPCS2PCS, "BlackPointPCS2PCS", "ICCTestBlackPoint(PCS-to-PCS)",                 \
    "BlackPoint (PCS-to-PCS)", "ICCTestHelpBlackPointPCS2PCS",                                    \
    "Lab-Black -> DCS -> Lab for the given rendering intent")                                     \
  X(kTestWhitePointPCS2DCS, "WhitePointPCS2DCS", "ICCTestWhitePoint(PCS-to-DCS)",                 \
    "WhitePoint (PCS-to-DCS)", "ICCTestHelpWhitePointPCS2DCS",                                    \
    "Lab-White -> DCS for the given rendering intent")                                            \
  X(kTestWhitePointDCS2PCS, "WhitePointDCS2PCS", "ICCTestWhitePoint(DCS-to-PCS)",                 \
    "WhitePoint (DCS-to-PCS)", "ICCTestHelpWhitePointDCS2PCS",                                    \
    "DCS-White -> Lab for the given rendering intent")                                            \
  X(kTestSaveInk, "SaveInk", "ICCTestSaveInk", "SaveInk", "ICCTestHelpSaveInk", "Save ink")       \
  X(kTestDeviceLinkPurity, "DeviceLinkPurity", "ICCTestDeviceLinkPurity", "Device Link Purity",   \
    "", "")                                                                                       \
  X(kTestSlopeDCS2PCS, "SlopeDCS2PCS)", "ICCTestSlope(DCS-to-PCS)", "Slope (DCS-to-PCS)",         \
    "ICCTestHelpSlopeDCS2PCS",                                                                    \
    "Slope (DCS-to-PCS) calculates the slope when converting from DCS to PCS for the given "      \
    "rendering intent")                                                                           \
  X(kTestSlopePCS2DCS, "SlopePCS2DCS)", "ICCTestSlope(PCS-to-DCS)", "Slope (PCS-to-DCS)",         \
    "ICCTestHelpSlopePCS2DCS",                                                                    \
    "Slope (PCS-to-DCS) calculates the slope when converting from PCS to DCS for the given "      \
    "rendering intent")                                                                           \
  X(kTestConformance, "ICCConformance", "ICCTestICCConformance", "ICC Conformance",               \
    "ICCTestHelpConformance", "Conformance to ICC profile format spec")                           \
  X(kTestColorantsA2B, "ColorantsA2B", "ICCTestColorantsA2B", "ColorantsA2B", "", "")             \
  X(kTestGrayBalance, "GrayBalance", "ICCTestGrayBalance", "Gray Balance",                        \
    "ICCTestHelpGrayBalance", "Gray Balance")                                                     \
  X(kTestGamutVolume, "GamutVolume", "ICCTestGamutVolume", "Gamut Volume",                        \
    "ICCTestHelpGamutVolume", "Gamut Volume")                                                     \
  X(kTestMergeDeviceLink, "MergeDeviceLink", "ICCTestMergeDeviceLink", "Merge Device Link", "", "")

// The numbers follow the order of the list: kTestStandard is 0, kTestSaveInk is 14, and
// kProfileTestCount comes out as 23. A row put in the middle shifts those after it, so code that
// keeps numbers instead of names would run another test.
enum BVProfileTestIndex : i32 {
#define BV_PROFILE_TEST(constant, ...) constant,
  BV_PROFILE_TESTS(BV_PROFILE_TEST)
#undef BV_PROFILE_TEST
      kProfileTestCount
};

// Set the intent, limits and reference profile first, then run tests and fetch the results.
// RunTestByIndex does not empty results_, so the checks of a standard run can gather in one store,
// while the description and the name are written anew by each run.
class BVICCProfileTest : public BVObject {
 public:
  BV_CLASS_NAME(BVICCProfileTest, BVObject)

  // With `adopt` the caller's reference passes over.
  BVICCProfileTest(BVICCProfile* profile, bool adopt);

  static i32 GetTestCount() { return kProfileTestCount; }
  // Empty for a number that no test has.
  static BVString GetTestName(i32 test);
  static BVString GetTestDisplayName(i32 test);
  // Also empty for a test without an explanation, such as kTestDeviceLinkPurity.
  static BVString GetTestHelpText(i32 test);

  // Holds for the tests that follow. The standard test goes through intents of its own and may
  // leave another one here, so set it again before the next single test.
  void SetRendering(i32 intent) { intent_ = intent; }
  void SetFix(bool repairs) { repairs_ = repairs; }
  // Limits of single tests, and switches of the standard ones, by their names.
  void SetLimit(const BVString& name, double value) { options_.SetDouble(name, value); }
  // For tests that compare two profiles; false when it cannot be read.
  bool SetReferenceProfile(const BVFileSpec& file);

  // Answers whether it passed. Tests that only inform always do; for others the entries tell more.
  // Another number is error 7.
  bool RunTest(i32 test) { return RunTestByIndex(test); }
  // False before the first run, as lastPassed_ starts at -1. After a standard test it is true even
  // if single checks failed, because TestStandard answers true.
  bool LastTestPassed() const { return lastPassed_ >= 0; }
  void GetResults(BVDataBase& results) const { results = results_; }
  // The colours that the last comparison was made with, column by column.
  const BVMatrix& GetTestedValues() const { return tested_; }
  const BVMatrix& GetReferenceValues() const { return expected_; }

  // Needs SetReferenceProfile first. It is no case of RunTestByIndex, so no test number leads
  // here.
  bool CompareAllTables();  // with the reference profile

 private:
  struct Check;
  // Nested so that it reaches the private helpers and results_ of the test, and defined beside
  // FindFaults, which keeps the includes it needs out of this header.
  struct Faults;
  struct PurityChecks;

  // Runs within itself when TestStandard calls it for single checks. The outer call writes
  // lastPassed_ and the name after the inner ones, so theirs do not stay.
  bool RunTestByIndex(i32 test);
  bool TestStandard();
  bool TestIntegrityDCS();
  bool TestIntegrityPCS();
  bool TestPrecisionDCS2PCS();
  bool TestPrecisionPCS2DCS();
  bool CompareProfiles(i32 test, i32 intent);
  bool TestBlackPoint(i32 test);
  bool TestWhitePointPCS2DCS();
  bool TestWhitePointDCS2PCS();
  bool TestDeviceLinkIntegrityDCS();
  bool TestDeviceLinkIntegrityPCS();
  bool TestDeviceLinkPurity();
  bool TestMergeDeviceLink();
  bool TestSaveInk();
  bool TestSlope(i32 test);
  bool TestConformance();
  bool TestA2BCornerColors();
  bool TestGamutVolume();
  // Looks at RGB displays and at printers of RGB or inks, and returns at once for others. Where
  // the table from PCS to device has fewer than 9 points, or 12 for RGB printers, only the solids
  // are checked, and those not for RGB. Only faults make entries, so no entry can also mean that
  // nothing was examined. Cancelling and lack of memory are passed on; other errors end the
  // search, and what was found before stays.
  void FindFaults();

  // What tests have in common.
  BVString BeginResult(i32 test, i32 intent);
  // What the work answers, or `otherwise` when it ends in an error, which the entry then tells.
  template <class Work>
  bool Guard(const BVString& key, bool otherwise, Work&& work) {
    // Just BVError is caught, so other exceptions pass through. The caller chooses what an error
    // counts for: with false for the second argument a check that breaks off fails, with true it
    // passes.
    try {
      return work();
    } catch (const BVError& error) {
      RecordError(key, error);
      return otherwise;
    }
  }
  void RecordError(const BVString& key, const BVError& error);
  bool EvaluateDistances(const BVMatrix& expected, const BVMatrix& tested, const BVString& key,
                         double averageLimit, double maximumLimit);
  // Takes names of options in place of numbers. A plain 0 for both limits fits either overload and
  // does not compile; write 0.0 for numbers.
  bool EvaluateDistances(const BVMatrix& expected, const BVMatrix& tested, const BVString& key,
                         const char* averageOption, const char* maximumOption);
  // Expected comes first and tested second, as in EvaluateDistances but unlike the order of the
  // fields. Both have the same type, so swapped arguments compile and show each colour on the
  // wrong side.
  void SetColorValues(const BVMatrix& expected, const BVMatrix& tested);
  // Two empty matrices, so that a test without a comparison does not leave the colours of an
  // earlier one to the getters.
  void ClearColorValues() { SetColorValues(BVMatrix(), BVMatrix()); }
  // Faults takes these as its sample of inks. It keeps those that print more than 10 L* lighter
  // than the black and use no more ink than it, nor more than 250 percent: with a black of L* 12,
  // what is above 22.
  BVMatrix GetTestColors() const;
  BVString SetColorResult(const BVString& key, const BVVector& color, const BVString& more = "");
  void JudgeWhite(const BVString& key, const BVVector& white);
  // From device colours to the PCS. The colours must already stand in the profile's own space,
  // which is why Faults converts on both sides: for an RGB printer from CMY to RGB before, and
  // from the PCS to Lab after.
  BVPtr<BVTrafo> GetForward(const BVICCProfile& profile, i32 intent) const;
  // The other way, with PCS colours in and device colours out. Put between two uses of GetForward
  // with one intent, it makes the round trip that FindWrongColors measures.
  BVPtr<BVTrafo> GetInverse(const BVICCProfile& profile, i32 intent) const;
  bool ReadLinkProfiles(i32 intent, BVFileSpec& source, BVFileSpec& destination) const;
  BVDataBase& NewEntry(const BVString& key, const BVString& tag, const BVString& title);
  u32 GetPromises() const;
  void AddCheck(const Check& check, bool isPromised);
  void AddPurity(const BVMatrix& colors, const BVMatrix& results);
  void AddInkAmounts(const BVMatrix& colors, const BVMatrix& results);
  void AddSavedInk(const BVMatrix& colors, const BVMatrix& results);
  void AddRepeatedChanges(BVTrafo& link, const BVMatrix& colors, const BVMatrix& results);
  void AddErrorsToReference(const BVMatrix& colors, const BVMatrix& results);
  void AddIncrease(const BVMatrix& colors, const BVMatrix& results, i32 channels, double mark,
                   const char* kind, BVMatrix& marks);

  BVPtr<BVICCProfile> profile_, reference_;
  BVFileSpec referenceFile_;
  // SetLimit puts limits and switches side by side into options_, so their names must differ.
  BVDataBase options_, results_;
  // Asked without a look for null, so the constructor puts an empty store here when there is no
  // profile. An empty "InkTotal" means that no limit is known, and FindTooMuchInk then looks for
  // ink that makes nothing darker.
  BVPtr<BVDataBase> settings_;  // that the profile was made with
  i32 intent_ = kIntentRelative, lastPassed_ = -1;
  bool repairs_ = false;
  BVMatrix tested_, expected_;
};
