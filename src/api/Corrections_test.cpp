/*
 * Drives the exported correction functions through one handle per test, fed with a made-up CMYK
 * chart of 16 patches whose inks and Lab values come from two callbacks. The tests send text
 * commands, read samples back, write the data as text and rescale it, mostly by comparing the
 * returned codes. The order of calls counts: settings and data stay in the handle, and a later
 * command works on what the earlier ones left there.
 */
#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <vector>

#include "TintoraProfiler.h"

namespace {

constexpr uint32_t kCMYK = BV_SIGNATURE('C', 'M', 'Y', 'K'),
                   kLab = BV_SIGNATURE('L', 'a', 'b', ' ');

// The low four bits of the index switch the inks, so the indices 0 to 15 give every combination of
// 0 and 100. Index 5 is 0101 in binary and gives 100 0 100 0.
int32_t GetInk(int32_t index, double* values, void*) {
  for (int i = 0; i < 4; ++i) values[i] = index >> i & 1 ? 100 : 0;
  return 0;
}

// Neutral colours that get darker by 5 with each index: 95 for the first patch, 20 for the
// sixteenth.
int32_t GetLab(int32_t index, double* values, void*) {
  values[0] = 95 - 5 * index;
  values[1] = values[2] = 0;
  return 0;
}

int32_t Do(BVCorrectionRef correction, const char* command, const char* value = "") {
  return BVDoCorrection(correction, command, value, nullptr, nullptr);
}

TEST(Corrections, CommandsChangeTheData) {
  const BVCorrectionRef correction = BVNewBVCorrectionRef();
  EXPECT_EQ(BVCorrectionGetDataInfo(correction, nullptr, nullptr, nullptr, nullptr, nullptr), 7);
  EXPECT_EQ(Do(correction, "Smooth"), 3);
  const BVVectorDataSet device{kCMYK, GetInk, nullptr}, colors{kLab, GetLab, nullptr};
  ASSERT_EQ(BVCorrectionSetData(correction, 16, &device, &colors), 0);

  uint32_t samples = 0, channels = 0, type = 0;
  EXPECT_EQ(BVCorrectionGetDataInfo(correction, &samples, &channels, nullptr, nullptr, &type), 0);
  EXPECT_EQ(samples, 16u);
  EXPECT_EQ(channels, 4u);
  EXPECT_EQ(type, kLab);

  // The inner call makes the handle and the outer one returns the same handle, so a single free is
  // enough.
  const BVFileSpecRef profile =
      BVName2FileSpec(BVNewFileSpecRef(), "/usr/share/color/icc/ghostscript/srgb.icc");
  EXPECT_EQ(BVCorrectionReadData(correction, profile), 19);  // nothing was measured there
  BVFreeFileSpecRef(profile);

  EXPECT_EQ(Do(correction, ""), 0);
  EXPECT_EQ(Do(correction, "Merge"), 0);
  EXPECT_EQ(Do(correction, "smooth"), 3);
  EXPECT_EQ(Do(correction, "AveragingMode", "Sideways"), 0);
  EXPECT_EQ(Do(correction, "Averaging"), 3);
  // The setting is accepted as it stands. Only the command that uses it, on the next line, returns
  // 46.
  EXPECT_EQ(Do(correction, "ColorSpacePCS", "CMYK"), 0);
  EXPECT_EQ(Do(correction, "ColorSpace"), 46);
  EXPECT_EQ(Do(correction, "ColorSpacePCS", "XYZ"), 0);
  EXPECT_EQ(Do(correction, "ColorSpace"), 0);

  double ink[4], xyz[3];
  // The data have four inks, so room for three is refused. In the next call 16 is one past the
  // last index.
  EXPECT_EQ(BVCorrectionGetDataSample(correction, 1, 3, 3, ink, xyz), 23);
  EXPECT_EQ(BVCorrectionGetDataSample(correction, 16, 0, 3, ink, xyz), 7);
  EXPECT_EQ(BVCorrectionGetDataSample(correction, 1, 4, 3, ink, xyz), 0);
  EXPECT_EQ(ink[0], 100);
  // Sample 1 was given as Lab 90 0 0, and the data are XYZ by now: Y = 100 * ((90 + 16) / 116)^3 =
  // 76.3.
  EXPECT_NEAR(xyz[1], 76.3, 0.1);
  BVFreeBVCorrectionRef(correction);
}

TEST(Corrections, WriteTextForTheHost) {
  const BVCorrectionRef correction = BVNewBVCorrectionRef();
  const BVVectorDataSet device{kCMYK, GetInk, nullptr}, colors{kLab, GetLab, nullptr};
  // Starts at 1 so that the check below shows that a call without data sets the size to 0.
  uint32_t size = 1;
  EXPECT_EQ(BVCorrectionWriteToMemory(correction, &size), nullptr);
  EXPECT_EQ(size, 0u);
  ASSERT_EQ(BVCorrectionSetData(correction, 16, &device, &colors), 0);
  std::vector<std::string> texts;
  for (const char* format : {"CGATS", "cxf"}) {
    Do(correction, "Format", format);
    void* const text = BVCorrectionWriteToMemory(correction, &size);
    ASSERT_NE(text, nullptr);
    // Reads up to the null, so the next check also proves that the text is terminated and that the
    // size leaves out the null. The copy must be made before the memory is freed.
    texts.emplace_back(static_cast<char*>(text));
    EXPECT_EQ(texts.back().size(), size);
    BVFreeMemory(text);
  }
  EXPECT_NE(texts[0].find("BEGIN_DATA"), std::string::npos);
  EXPECT_NE(texts[1].find("<cc:CxF"), std::string::npos);
  Do(correction, "Format", "PDF");
  EXPECT_EQ(BVCorrectionWriteToMemory(correction, &size), nullptr);
  // The CGATS text from the first round of the loop goes back into the same handle.
  EXPECT_EQ(Do(correction, "AddData", texts[0].c_str()), 0);
  EXPECT_EQ(Do(correction, "Averaging"), 0);
  BVFreeBVCorrectionRef(correction);
}

TEST(Corrections, RescaleToWhatWasNamedLast) {
  const BVCorrectionRef correction = BVNewBVCorrectionRef();
  const BVVectorDataSet device{kCMYK, GetInk, nullptr}, colors{kLab, GetLab, nullptr};
  ASSERT_EQ(BVCorrectionSetData(correction, 16, &device, &colors), 0);
  // Naming something useless is no error yet; Rescale reports it with 19. The profile named
  // afterwards takes its place, and the same command succeeds.
  EXPECT_EQ(Do(correction, "RescaleData", "no chart"), 0);
  EXPECT_EQ(Do(correction, "Rescale"), 19);
  Do(correction, "RescaleProfile", "/usr/share/color/icc/ghostscript/default_cmyk.icc");
  EXPECT_EQ(Do(correction, "Rescale"), 0);
  BVFreeBVCorrectionRef(correction);
}

}  // namespace
