// Link tables as a host uses them.
#include <cstdlib>
#include <gtest/gtest.h>
#include <random>
#include <vector>

#include "base/io/FileSpec.h"
#include "base/platform/Platform_test.h"
#include "color/space/ColorTrafo.h"
#include "color/space/NormTrafo.h"
#include "icc/profile/ICCProfile.h"
#include "icc/tag/ICCLutTag.h"
#include "icc/trafo/LutWriter.h"
#include "math/trafo/TrafoList.h"
#include "TintoraProfiler.h"

namespace {

constexpr uint32_t kRGB = BV_SIGNATURE('R', 'G', 'B', ' ');
constexpr uint32_t kCMYK = BV_SIGNATURE('C', 'M', 'Y', 'K');

template <class Sample>
std::vector<Sample> RandomSamples(size_t count) {
  // The fixed seed gives the same samples on every run, so a failure can be repeated. The
  // generator yields 32 bits, of which the cast keeps the low 8 or 16, so the samples cover the
  // whole range of their type.
  std::mt19937 random(5);
  std::vector<Sample> samples(count);
  for (Sample& sample : samples) sample = static_cast<Sample>(random());
  return samples;
}

using Links = TestFolder;

// Sends the same colors through one link as packed bytes, as planes and as 16-bit samples. The
// packed result is compared with the transform itself, the other two with the packed one.
TEST_F(Links, ConvertPixelsAsTheTransformDoes) {
  constexpr uint32_t kPixels = 500;
  const BVTrafoCallback print = [](const double* in, double* out, void*) {
    // Takes RGB from 0 to 255 and gives ink from 0 to 100: white makes 100 - 255 * 510 / 1300.5 =
    // 0, black makes 100. The product of two channels bends the function, so the link has
    // something to interpolate.
    for (int i = 0; i < 4; ++i) out[i] = 100 - in[i % 3] * (in[1] + 255) / 1300.5;
    return 0;
  };
  BVTrafoRef trafo = BVNewCustomTrafoRef(0, 0, kRGB, kCMYK, print, nullptr);
  BVTrafoRef link = BVNewBVLink8Ref();
  EXPECT_EQ(BVColorTrafo2Link8(link, trafo, 5), 0);
  const std::vector<uint8_t> rgba = RandomSamples<uint8_t>(4 * kPixels);
  // The ones passed to the match below are spare bytes per pixel: four bytes in for three
  // channels, five out for four inks. The filler 9 shows that the fifth byte is left alone.
  std::vector<uint8_t> cmyk(5 * kPixels, 9);
  EXPECT_EQ(BVLink8Match(link, kPixels, rgba.data(), cmyk.data(), 1, 1, nullptr, nullptr), 0);
  std::vector<uint8_t> planes[7];
  std::vector<uint16_t> rgb16(3 * kPixels), cmyk16(4 * kPixels);
  for (std::vector<uint8_t>& plane : planes) plane.resize(kPixels);
  for (size_t i = 0; i < kPixels; ++i) {
    double in[3], out[4];
    for (size_t c = 0; c < 3; ++c) {
      in[c] = planes[c][i] = rgba[4 * i + c];
      // 255 * 257 is 65535, so the full 8-bit value becomes the full 16-bit one.
      rgb16[3 * i + c] = static_cast<uint16_t>(rgba[4 * i + c] * 257);
    }
    EXPECT_EQ(BVDoTrafo(trafo, in, out), 0);
    // Ink of 100 percent is the byte 255, hence the factor. The tolerance of 2 leaves room for
    // interpolation and rounding.
    for (size_t c = 0; c < 4; ++c) EXPECT_NEAR(cmyk[5 * i + c], out[c] * 2.55, 2);
    EXPECT_EQ(cmyk[5 * i + 4], 9);
  }
  const uint8_t* src[] = {planes[0].data(), planes[1].data(), planes[2].data()};
  uint8_t* dst[] = {planes[3].data(), planes[4].data(), planes[5].data(), planes[6].data()};
  // Here 1 is the step from one sample of a plane to the next, not a number of spare bytes: each
  // plane holds just kPixels bytes.
  EXPECT_EQ(BVLink8MatchPlanes(link, kPixels, src, dst, 1, 1, nullptr, nullptr), 0);
  EXPECT_EQ(BVLink16Match(link, kPixels, rgb16.data(), cmyk16.data(), 0, 0, nullptr, nullptr), 0);
  for (size_t i = 0; i < 4 * kPixels; ++i) {
    // Sample 6 is ink 2 of pixel 1: dst[2][1] in the planes, and cmyk[7] in the pixels of five
    // bytes.
    ASSERT_EQ(dst[i % 4][i / 4], cmyk[i / 4 * 5 + i % 4]);
    // The integer division keeps the high byte of the 16 bits.
    ASSERT_NEAR(cmyk16[i] / 256, cmyk[i / 4 * 5 + i % 4], 1);
  }
  BVFreeBVLink8Ref(link);
  BVFreeBVTrafoRef(trafo);
}

TEST_F(Links, RefuseWhatDoesNotFit) {
  BVTrafoRef trafo = BVNewCustomTrafoRef(0, 0, kRGB, kCMYK, nullptr, nullptr);
  BVTrafoRef link = BVNewBVLink16Ref();
  uint8_t pixel[4] = {};
  // Neither a chain without a table nor an empty table converts pixels.
  EXPECT_EQ(BVLink8Match(trafo, 1, pixel, pixel, 0, 0, nullptr, nullptr), 3);
  EXPECT_EQ(BVLink8Match(link, 1, pixel, pixel, 0, 0, nullptr, nullptr), 3);
  EXPECT_EQ(BVLink8Match(nullptr, 1, pixel, pixel, 0, 0, nullptr, nullptr), 3);
  EXPECT_EQ(BVColorTrafo2Link16(link, nullptr, 4), 3);
  EXPECT_EQ(BVColorTrafo2Link16(trafo, trafo, 4), 3);
  // As unsigned numbers -3 and -8 are above four billion, so they have to be refused as too large.
  for (const int32_t exponent : {7, 32, -3, -8}) {
    EXPECT_EQ(BVColorTrafo2Link16(link, trafo, static_cast<uint32_t>(exponent)), 3) << exponent;
  }
  // From here on the link has a table, so the calls below are refused for their null pointers and
  // not for an empty table.
  EXPECT_EQ(BVColorTrafo2Link16(link, trafo, 0), 0);
  EXPECT_EQ(BVLink8Match(link, 1, nullptr, pixel, 0, 0, nullptr, nullptr), 3);
  // As a source this list is complete, since RGB needs three planes. As a destination it lacks the
  // one for the fourth ink.
  uint8_t* planes[] = {pixel, pixel, pixel, nullptr};
  EXPECT_EQ(BVLink8MatchPlanes(link, 1, planes, planes, 1, 1, nullptr, nullptr), 3);
  // So many pixels that the callback is asked before the work is done. Its 56 stops the match and
  // comes back as the result.
  const std::vector<uint8_t> rgb(3 * 200000);
  std::vector<uint8_t> cmyk(4 * 200000);
  const BVProgressCallback cancel = [](int32_t, int32_t, void*) { return 56; };
  EXPECT_EQ(BVLink8Match(link, 200000, rgb.data(), cmyk.data(), 0, 0, cancel, nullptr), 56);
  BVFreeBVLink16Ref(link);
  BVFreeBVTrafoRef(trafo);
}

TEST_F(Links, GoThroughFilesAndMemory) {
  BVTrafoRef trafo = BVNewCustomTrafoRef(0, 0, kRGB, kCMYK, nullptr, nullptr);
  BVTrafoRef link = BVNewBVLink16Ref(), loaded = BVNewBVLink16Ref();
  EXPECT_EQ(BVColorTrafo2Link16(link, trafo, 3), 0);
  uint32_t size = 0;
  // Without a buffer the call just tells the size.
  EXPECT_EQ(BVSaveLink16ToMemory(link, nullptr, 0, &size), 0);
  std::vector<char> bytes(size);
  // One byte too few is an error. The next call relies on size holding the whole length again
  // afterwards.
  EXPECT_EQ(BVSaveLink16ToMemory(link, bytes.data(), size - 1, &size), 6);
  EXPECT_EQ(BVSaveLink16ToMemory(link, bytes.data(), size, &size), 0);
  const std::string path = folder + "a.link";
  EXPECT_EQ(BVSaveLink16(link, path.c_str()), 0);
  EXPECT_EQ(Text("a.link"), std::string(bytes.begin(), bytes.end()));

  const std::vector<uint16_t> rgb = RandomSamples<uint16_t>(3000);
  std::vector<uint16_t> expected(4000), result(4000);
  BVLink16Match(link, 1000, rgb.data(), expected.data(), 0, 0, nullptr, nullptr);
  const int32_t count = static_cast<int32_t>(size);
  EXPECT_EQ(BVLoadLink16FromMemory(loaded, bytes.data(), count), 0);
  // Bytes cut short and a negative count are refused after a good load. The match below shows that
  // the table loaded before survives both.
  EXPECT_EQ(BVLoadLink16FromMemory(loaded, bytes.data(), count - 1), 19);
  EXPECT_EQ(BVLoadLink16FromMemory(loaded, bytes.data(), -1), 3);
  EXPECT_EQ(BVLink16Match(loaded, 1000, rgb.data(), result.data(), 0, 0, nullptr, nullptr), 0);
  EXPECT_EQ(result, expected);
  EXPECT_EQ(BVLoadLink16(link, path.c_str()), 0);
  EXPECT_NE(BVLoadLink16(link, (folder + "none").c_str()), 0);
  EXPECT_EQ(BVLoadLink16(trafo, path.c_str()), 3);
  for (BVTrafoRef handle : {trafo, link, loaded}) BVFreeBVTrafoRef(handle);
}

// Six inks: the first link takes CMYK, the second one adds two more.
TEST_F(Links, MergeForMoreInks) {
  const BVTrafoCallback addInks = [](const double* in, double* out, void*) {
    // Halves the process inks, whereas the first part passes them on. So the result tells which
    // part a pixel took: ink of 100 without extra inks stays 100 and does not become 50.
    for (int i = 0; i < 4; ++i) out[i] = in[i] * 0.5 + (in[4] + in[5]) * 0.25;
    return 0;
  };
  BVTrafoRef process = BVNewCustomTrafoRef(0, 0, kCMYK, kCMYK, nullptr, nullptr);
  BVTrafoRef inks =
      BVNewCustomTrafoRef(6, 4, BV_SIGNATURE('6', 'C', 'L', 'R'), kCMYK, addInks, nullptr);
  BVTrafoRef merged = BVNewBVMCLink8Ref();
  // The null in the middle is passed over, but it has its place in the list of exponents.
  const BVTrafoRef parts[] = {process, nullptr, inks};
  const uint32_t exponents[] = {3, 0, 1};
  EXPECT_EQ(BVDLTrafos2MCLink8(merged, 3, parts, exponents), 0);
  EXPECT_EQ(BVGetTrafoSrcDim(merged), 6u);
  EXPECT_EQ(BVGetTrafoDstDim(merged), 4u);

  // Every third pixel has no extra ink, and must not depend on its neighbours.
  constexpr uint32_t kPixels = 300;
  std::vector<uint8_t> pixels = RandomSamples<uint8_t>(6 * kPixels), result(4 * kPixels);
  for (size_t i = 0; i < kPixels; i += 3) pixels[6 * i + 4] = pixels[6 * i + 5] = 0;
  EXPECT_EQ(BVLink8Match(merged, kPixels, pixels.data(), result.data(), 0, 0, nullptr, nullptr), 0);
  for (size_t i = 0; i < kPixels; ++i) {
    // Each pixel is converted again by itself, which must give exactly the bytes that it got among
    // the others.
    uint8_t alone[4];
    EXPECT_EQ(BVLink8Match(merged, 1, &pixels[6 * i], alone, 0, 0, nullptr, nullptr), 0);
    double in[6], out[4];
    for (size_t c = 0; c < 6; ++c) in[c] = pixels[6 * i + c] / 2.55;
    EXPECT_EQ(BVDoTrafo(merged, in, out), 0);
    for (size_t c = 0; c < 4; ++c) {
      EXPECT_EQ(result[4 * i + c], alone[c]);
      EXPECT_NEAR(alone[c], out[c] * 2.55, 2);
      if (i % 3 == 0) {
        EXPECT_NEAR(alone[c], pixels[6 * i + c], 1);
      }
    }
  }

  BVTrafoRef other = BVNewCustomTrafoRef(0, 0, kCMYK, kRGB, nullptr, nullptr);
  const BVTrafoRef mixed[] = {process, other};
  // This part ends in RGB and the first one in CMYK, so they cannot share a link.
  EXPECT_EQ(BVDLTrafos2MCLink16(merged, 2, mixed, nullptr), 34);
  // No parts at all are no error: the link is emptied and has no dimensions any more.
  EXPECT_EQ(BVDLTrafos2MCLink16(merged, 0, mixed, nullptr), 0);
  EXPECT_EQ(BVGetTrafoSrcDim(merged), 0u);
  EXPECT_EQ(BVDLTrafos2MCLink16(process, 1, mixed, nullptr), 3);
  EXPECT_EQ(BVDLProfiles2MCLink16(merged, 1, nullptr, nullptr), 3);
  for (BVTrafoRef handle : {process, inks, merged, other}) BVFreeBVTrafoRef(handle);
}

TEST_F(Links, MergeFromProfiles) {
  BVICCProfile profile;
  profile.GetHeader().deviceClass = FourCC("link");
  profile.GetHeader().colorSpace = profile.GetHeader().pcs = kCMYK;
  BVTrafoList identity({BVNew<BVDefaultColorTrafo>(kCMYK, kCMYK)});
  WrapInNormTrafos(&identity);
  const BVPtr<BVICCLutTag> tag = BVNew<BVICCLutTag>(FourCC("A2B0"));
  // Four inks in, four out and three grid points for each: 3 * 3 * 3 * 3 = 81 nodes are enough, as
  // an identity is linear.
  SetLutShape(*tag, {4, 4, 3, 2, 2});
  InitLut(*tag, kCMYK, kCMYK);
  WriteLutGrid(*tag, identity);
  profile.AddTag(tag);
  const std::string path = folder + "link.icc";
  profile.WriteFile(BVFileSpec(path.c_str()));

  BVTrafoRef merged = BVNewBVMCLink16Ref();
  const char* paths[] = {nullptr, path.c_str()};
  const uint32_t exponents[] = {2, 99};  // that of a missing path is missing, too
  EXPECT_EQ(BVDLProfiles2MCLink16(merged, 2, paths, exponents), 0);
  // Four different values, so that exchanged channels would show.
  const uint8_t cmyk[] = {20, 120, 220, 70};
  uint8_t result[4];
  EXPECT_EQ(BVLink8Match(merged, 1, cmyk, result, 0, 0, nullptr, nullptr), 0);
  for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(result[i], cmyk[i], 1);
  // The first path is good, the second is not. The call fails as a whole, and the link still has
  // the four source channels from the call before.
  const char* missing[] = {path.c_str(), "none.icc"};
  EXPECT_NE(BVDLProfiles2MCLink16(merged, 2, missing, nullptr), 0);
  EXPECT_EQ(BVGetTrafoSrcDim(merged), 4u);
  BVFreeBVTrafoRef(merged);
}

}  // namespace
