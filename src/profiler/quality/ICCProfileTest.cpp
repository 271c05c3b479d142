/*
 * Finds a test by its number, runs the check behind it and notes how it ended. RunTestByIndex
 * sends the number to the member that does the work, and findings gather in results_. TestStandard
 * picks checks by the class of the profile and sends the numbered ones back through
 * RunTestByIndex, so the notes of the inner runs are written first and those of the standard test
 * last. The checks share intent_ and the reference profile, which must be set before a check that
 * needs them.
 */
#include "profiler/quality/ICCProfileTest.h"

#include "base/core/Error.h"
#include "base/platform/System.h"
#include "base/settings/Language.h"
#include "color/space/Colors.h"
#include "icc/profile/ProfileSettings.h"
#include "profiler/quality/TestText.h"

namespace {

struct TestInfo {
  const char *name, *key, *text, *helpKey, *help;
};
// The fields come in the order of the list's arguments after the constant, and the enum grows from
// the same list, so kTests[test] is the row of that constant.
constexpr TestInfo kTests[] = {
#define BV_PROFILE_TEST(constant, name, key, text, helpKey, help) {name, key, text, helpKey, help},
    BV_PROFILE_TESTS(BV_PROFILE_TEST)
#undef BV_PROFILE_TEST
};

bool IsTest(i32 test) {
  return test >= 0 && test < kProfileTestCount;
}

}  // namespace

BVString GetTestText(const char* key, const char* text) {
  return BVLanguage::GetInstance()->GetString(key, text);
}

BVString FillTestText(const char* key, const char* text, double number, const BVString& word) {
  return GetTestText(key, text)
      .Replace("%%", "%")
      .Replace("%.1f", BVString::Format("%.1f", number))
      .Replace("%s", word);
}

BVString DescribeTooMuchInk(double total, double limit) {
  return FillTestText("ICCTestTooMuchInk", "%.1f%% of ink, and %s%% are allowed", total,
                      BVString::Format("%.0f", limit));
}

// Without a profile the settings are an empty store, so settings_ can still be asked; running a
// test needs a profile all the same.
BVICCProfileTest::BVICCProfileTest(BVICCProfile* profile, bool adopt)
    : profile_(profile, adopt),
      settings_(profile ? GetProfileSettings(*profile) : BVNew<BVDataBase>()) {}

BVString BVICCProfileTest::GetTestName(i32 test) {
  return IsTest(test) ? kTests[test].name : "";
}

BVString BVICCProfileTest::GetTestDisplayName(i32 test) {
  return IsTest(test) ? GetTestText(kTests[test].key, kTests[test].text) : BVString();
}

BVString BVICCProfileTest::GetTestHelpText(i32 test) {
  return IsTest(test) && *kTests[test].help ? GetTestText(kTests[test].helpKey, kTests[test].help)
                                            : BVString();
}

// The file is remembered even when it is missing, because the description of a comparison names
// it. The former reference is dropped first, so a missing file leaves none.
bool BVICCProfileTest::SetReferenceProfile(const BVFileSpec& file) {
  referenceFile_ = file;
  reference_ = nullptr;
  if (!BVSystem::FileExists(file)) return false;
  reference_ = BVNew<BVICCProfile>();
  try {
    reference_->ReadFile(file);
  } catch (const BVError& error) {
    // Cancelling and lack of memory concern the whole run and go on to the caller; other errors
    // just mean that this file cannot serve as reference.
    if (error.GetCode() == BVError::Cancel || error.GetCode() == BVError::MemFullErr) throw;
    return false;
  }
  return true;
}

bool BVICCProfileTest::RunTestByIndex(i32 test) {
  if (!IsTest(test)) BVRaise(BVError::IndexError, "BVICCProfileTest", __LINE__);
  results_.SetString("Description", "Profile: " + profile_->GetName());
  // In a lambda each case can return at once, and the bookkeeping below still follows.
  const auto run = [this, test] {
    switch (test) {
      case kTestStandard:
        return TestStandard();
      case kTestIntegrityPCS:
        return TestIntegrityPCS();
      case kTestIntegrityDCS:
        return TestIntegrityDCS();
      case kTestHueConsistency:  // there is nothing to compare hues with yet
        ClearColorValues();
        return true;
      case kTestPrecisionDCS2PCS:
        return TestPrecisionDCS2PCS();
      case kTestPrecisionPCS2DCS:
        return TestPrecisionPCS2DCS();
      case kTestDeviceLinkIntegrityDCS:
        return TestDeviceLinkIntegrityDCS();
      case kTestDeviceLinkIntegrityPCS:
        return TestDeviceLinkIntegrityPCS();
      case kTestCompareDCS2PCS:
      case kTestComparePCS2DCS:
        return CompareProfiles(test, intent_);
      case kTestBlackPointPCS2DCS:
      case kTestBlackPointPCS2PCS:
        return TestBlackPoint(test);
      case kTestWhitePointPCS2DCS:
        return TestWhitePointPCS2DCS();
      case kTestWhitePointDCS2PCS:
        return TestWhitePointDCS2PCS();
      case kTestSaveInk:
        return TestSaveInk();
      case kTestDeviceLinkPurity:
        return TestDeviceLinkPurity();
      case kTestSlopeDCS2PCS:
      case kTestSlopePCS2DCS:
        return TestSlope(test);
      case kTestConformance:
        return TestConformance();
      case kTestColorantsA2B:
        return TestA2BCornerColors();
      case kTestGamutVolume:
        return TestGamutVolume();
      case kTestMergeDeviceLink:
        return TestMergeDeviceLink();
      // kTestGrayBalance ends here: FindFaults files entries under that number, but there is no
      // check to run for it alone.
      default:
        return false;
    }
  };
  const bool passed = run();
  if (test == kTestCompareDCS2PCS || test == kTestComparePCS2DCS) {
    results_.SetString("Description", GetTestText("ICCTestProfiles", "Profiles:") + " " +
                                          profile_->GetName() + ", " + referenceFile_.GetName());
  }
  // Failure needs a negative number, since 0 is kTestStandard. As -1 is no test, GetTestHelpText
  // then answers an empty string, which clears the name.
  lastPassed_ = passed ? test : -1;
  results_.SetString("Name", GetTestHelpText(lastPassed_));
  return passed;
}

// Chooses what makes sense for the profile's class.
bool BVICCProfileTest::TestStandard() {
  const BVICCHeader& header = profile_->GetHeader();
  const u32 deviceClass = header.deviceClass;
  const bool isLink = deviceClass == FourCC("link"), isNamed = deviceClass == FourCC("nmcl"),
             isOutput = deviceClass == FourCC("prtr") || deviceClass == FourCC("mntr");
  const i32 headerIntent = static_cast<i32>(header.renderingIntent);
  const BVString type = settings_->GetString("ProfileType");
  const bool isMerged = type == "MergeDeviceLink";
  // The answers are dropped, so one failed check does not end the series. {0, 1, 2} runs a test
  // three times and leaves intent_ at 2.
  const auto run = [this](i32 test, std::initializer_list<i32> intents) {
    for (const i32 intent : intents) {
      SetRendering(intent);
      RunTestByIndex(test);
    }
  };
  const auto isOn = [this](const char* name, bool standard = true) {
    return options_.GetBool(name, standard);
  };

  if (isOn("TestDCSIntegrity") && isOutput) run(kTestIntegrityDCS, {0, 1, 2});
  if (isOn("TestPCSIntegrity") && isOutput) run(kTestIntegrityPCS, {0, 1, 2});
  if (isOn("TestDCS2PCS") && BVColors::IsDeviceType(header.colorSpace) &&
      BVColors::IsCIEType(header.pcs) && !isNamed) {
    try {
      // Intent 3 is absolute colorimetric, the one that this test compares measurements in.
      run(kTestPrecisionDCS2PCS, {3});
    } catch (const BVError&) {
      // Damaged measurements say nothing about the profile.
    }
  }
  if (isLink && !isMerged) {
    if (isOn("TestDLOutputPCSIntegrity")) run(kTestDeviceLinkIntegrityPCS, {-1});
    if (isOn("TestDLOutputDCSIntegrity") && settings_->GetInt("DLType") == 0) {
      run(kTestDeviceLinkIntegrityDCS, {headerIntent});
    }
  }
  if (isOutput) {
    if (isOn("TestBlackPointPCS2DCS")) run(kTestBlackPointPCS2DCS, {0, 1});
    if (isOn("TestBlackPointPCS2PCS")) run(kTestBlackPointPCS2PCS, {0, 1});
    if (isOn("TestWhitePointPCS2DCS")) run(kTestWhitePointPCS2DCS, {0, 1});
  }
  if (!isNamed && isOn("TestWhitePointDCS2PCS")) {
    // A device link gets intent 0 alone; printers, displays and scanners get 0, 1 and 3.
    run(kTestWhitePointDCS2PCS, {0});
    if (isOutput || deviceClass == FourCC("scnr")) run(kTestWhitePointDCS2PCS, {1, 3});
  }
  // In a device link the pcs field holds the output space, so this asks for links within one
  // space, such as CMYK to CMYK.
  if (isLink && header.pcs == header.colorSpace && isOn("TestSaveInk")) {
    bool hasSource = false, hasDestination = false;
    const BVFileSpec source(GetDeviceLinkProfile(*profile_, false, false, &hasSource)),
        destination(GetDeviceLinkProfile(*profile_, true, false, &hasDestination));
    // With one name at both ends the link leads back to the profile it started from. That one
    // becomes the reference, in place of any that the caller had set.
    if (hasSource && hasDestination && source.GetName() == destination.GetName()) {
      SetReferenceProfile(source);
      run(kTestSaveInk, {headerIntent});
    }
  }
  if (isLink && isOn("TestDeviceLinkPurity")) run(kTestDeviceLinkPurity, {headerIntent});
  if (isLink && isOn("TestMergeDeviceLink", false)) run(kTestMergeDeviceLink, {headerIntent});
  // Has no number of its own and files what it finds under those of other tests.
  if (isOn("TestFaults", false)) FindFaults();
  if (isOn("TestConformance")) RunTestByIndex(kTestConformance);
  // Passing means that the selection has run; failures of single checks do not change this answer.
  return true;
}
