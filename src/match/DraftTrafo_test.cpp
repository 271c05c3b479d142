/*
 * Checks that a draft and the whole link give the same values, however many pixels come and from
 * however many threads, that matchers hand out drafts for embedded profiles, and that a host can
 * cancel while the link is built. All tests work on profiles of a screen and a press and are
 * skipped where there are none.
 */
#include "match/DraftTrafo.h"

#include <thread>
#include <vector>

#include "base/core/AskHost.h"
#include "base/core/Error_test.h"
#include "base/core/Progress.h"
#include "base/platform/Platform_test.h"
#include "chart/model/ColorSet.h"
#include "color/cie/ICCIntent.h"
#include "color/space/Colors.h"
#include "link/Profiles_test.h"
#include "match/ICCColorMatcher.h"

namespace {

// The folders and the transform manager belong to the process, so both are set up before each test
// and put back after it.
class DraftTrafo : public TestFolder {
 protected:
  DraftTrafo() {
    BVFileSpec::SetSpecialFolderPath(BVFileSpec::kDataFolder, (folder + "data/").c_str());
    BVFileSpec::SetSpecialFolderPath(BVFileSpec::kSharedFolder, (folder + "shared/").c_str());
    BVTrivoCMM::Get()->InitPresets(nullptr, "");
    BVICCTrafoMgr::Get()->Reset();
  }
  ~DraftTrafo() override {
    BVFileSpec::SetSpecialFolderPath(BVFileSpec::kDataFolder, "");
    BVFileSpec::SetSpecialFolderPath(BVFileSpec::kSharedFolder, "");
    BVICCTrafoMgr::Get()->Reset();
  }
  static BVTrafoRequest MakeRequest() {
    const auto read = [](const BVFileSpec& file) {
      BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
      profile->ReadFile(file);
      return profile;
    };
    BVTrafoRequest request;
    request.chain.steps.Add(
        {read(kScreenFile), kIntentBlackCompensation, BVProfileChain::kAutomaticLink});
    request.chain.steps.Add({read(kPressFile), 0, 0});
    return request;
  }
  // Three bytes for each pixel go in and four come out.
  static std::vector<u8> Convert(BVTrafo& trafo, const std::vector<u8>& rgb) {
    const i32 count = static_cast<i32>(rgb.size() / 3);
    std::vector<u8> cmyk(static_cast<size_t>(count) * 4);
    trafo.Convert8(count, 1, rgb.data(), cmyk.data(), 0, 0);
    return cmyk;
  }
};

// Text, small pictures and large ones meet in one document, and in several jobs at once.
TEST_F(DraftTrafo, ThreadsSeeOneLinkWhateverTheyConvert) {
  if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
  const BVPtr<BVTrafo> trafo = BVICCTrafoMgr::Get()->GetTrafo(MakeRequest());
  ASSERT_EQ(trafo->ClassName(), std::string("BVDraftTrafo"));
  std::vector<u8> few, many;
  // 60000 bytes are 20000 pixels, more than the 10000 up to which the draft serves; `few` has only
  // 100. The numbers are the same in each run. Their top 8 bits are taken, as the low bits of such
  // a generator repeat soon.
  for (u32 i = 0, x = 1; i < 60000; ++i) many.push_back(static_cast<u8>((x = x * 69069 + 1) >> 24));
  few.assign(many.begin(), many.begin() + 300);
  const BVMatrix colors = MakeRandomPatches(kColorRGB, 30, 0, 3);
  const BVMatrix text = trafo->ApplyMatrix(colors, nullptr);

  constexpr size_t kThreads = 6;
  std::vector<std::vector<u8>> results(kThreads);
  std::vector<BVMatrix> texts(kThreads);
  std::vector<std::thread> threads;
  // The threads share one count of pixels, so those with few may meet the draft or the whole link,
  // depending on who comes first. Their results must not show which it was.
  for (size_t i = 0; i < kThreads; ++i) {
    threads.emplace_back([&, i] {
      results[i] = Convert(*trafo, i % 2 ? many : few);
      texts[i] = trafo->ApplyMatrix(colors, nullptr);
    });
  }
  for (std::thread& thread : threads) thread.join();

  BVTrafoRequest request = MakeRequest();
  request.hasManyPixels = true;
  BVICCTrafoMgr::Get()->Reset();
  const BVPtr<BVTrafo> whole = BVICCTrafoMgr::Get()->GetTrafo(request);
  ASSERT_NE(whole->ClassName(), std::string("BVDraftTrafo"));
  EXPECT_EQ(whole->ApplyMatrix(colors, nullptr), text);
  for (size_t i = 0; i < kThreads; ++i) {
    // Bytes must be equal, not just close: a document could otherwise show two versions of one
    // colour.
    EXPECT_EQ(results[i], Convert(*whole, i % 2 ? many : few)) << i;
    EXPECT_EQ(texts[i], text) << i;
  }
}

// Documents have many small ones.
TEST_F(DraftTrafo, ServesPicturesWithProfilesOfTheirOwnFirst) {
  if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
  const BVTrafoRequest profiles = MakeRequest();
  BVICCColorMatcher matcher(BVICCTrafoMgr::Get());
  matcher.settings.docColorSpaceProfile = BVProfileSpec(profiles.chain.steps.GetAt(1).profile);
  BVColorSpaceEntry& entry = matcher.GetColorSpaceEntry(kUseImage, kColorRGB);
  // Every switch that might keep this entry from using the embedded profile is on.
  entry.converts = entry.convertsToDocument = entry.appliesEmbedded = entry.usesTrivoCMM = true;
  BVColorSpaceRequest request;
  request.use = kUseImage;
  request.embedded = profiles.chain.steps.GetAt(0).profile;
  EXPECT_EQ(matcher.GetColorSpaceTrafo(request)->ClassName(), std::string("BVDraftTrafo"));
}

// Threads that share pixels have no progress of the job.
TEST_F(DraftTrafo, HostsMayStopTheLinkOfTheFirstPixels) {
  if (!HasProfiles()) GTEST_SKIP() << "no profiles here";
  class StoppingHost : public BVProgress {
    void SetProgress(double) override { BVRaise(BVError::Cancel, "Test", __LINE__); }
  };
  StoppingHost host;
  const BVPtr<BVTrafo> trafo = BVICCTrafoMgr::Get()->GetTrafo(MakeRequest());
  const BVHostScope scope(&host);
  // Convert passes no progress, so the draft makes one that asks the host of this thread. 60000
  // zeros are 20000 pixels, enough to have the whole link built, and the error of the host must
  // come through.
  EXPECT_ERROR(BVError::Cancel, Convert(*trafo, std::vector<u8>(60000)));
}

}  // namespace
