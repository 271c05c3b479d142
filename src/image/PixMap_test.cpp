/*
 * Exercises BVPixMap and its helpers for storage, conversion, resampling, sharpening, drawing,
 * streaming and comparison, mostly on small synthetic images. Fill writes a reproducible byte
 * pattern straight into the locked samples, and GetSamples copies an image's bytes out, so that
 * two images can be compared whole whether their pixels stand in memory or in a file. Where a
 * result can be calculated, the tests derive it from a formula or a known edge instead and allow a
 * tolerance for rounding to samples. Nearly every test builds its own images and can run alone,
 * but the one about full disks changes the limits and signal handling of the whole process while
 * it runs.
 */
#include "image/PixMap.h"

#include <cmath>
#include <csignal>
#include <cstring>
#include <numeric>
#include <sys/resource.h>
#include <vector>

#include "base/core/Error_test.h"
#include "base/platform/Platform_test.h"
#include "chart/model/ColorChart.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "image/codec/PixMapCodecs.h"
#include "image/PixMapStream.h"
#include "image/PixMapTools.h"

namespace {

// Samples that differ from one another, in any format.
void Fill(BVPixMap& image, i32 width, i32 height, u32 colorType, u32 dataType = BVPixMap::k8Bits) {
  image.Create(width, height, colorType, dataType);
  u8* samples = image.LockWrite();
  // The offset of the row after the last is the size of all pixels in bytes, whatever the format.
  // The term i / 7 keeps the pattern from repeating every 256 bytes, as i * 89 alone would.
  for (u64 i = 0; i < image.GetRowOffset(height); ++i) samples[i] = static_cast<u8>(i * 89 + i / 7);
}

std::vector<u8> GetSamples(const BVPixMap& image) {
  const u8* samples = image.LockRead();
  // Copies the bytes, so the result stays valid when the image is later converted or loses its
  // pixels.
  return std::vector<u8>(samples, samples + image.GetRowOffset(image.GetHeight()));
}

TEST(PixMap, KeepsPixelsInTheUnitsOfTheirType) {
  const BVVector colors[] = {BVVector(3, kColorRGB, 255, 0, 128), BVVector(1, kColorGray, 100),
                             BVVector(4, kColorCMYK, 100, 0, 40, 60),
                             BVVector(3, kColorLab, 100, 0, -128)};
  // Inks and gray go from 0..100 to 0..255, so 40 becomes 102 and 60 becomes 153. In Lab the a and
  // b values are shifted by 128, so 0 is stored as 128 and -128 as 0.
  const std::vector<u8> stored[] = {{255, 0, 128}, {255}, {255, 0, 102, 153}, {255, 128, 0}};
  for (i32 i = 0; i < 4; ++i) {
    BVPixMap image;
    image.Create(3, 2, colors[i].GetType());
    image.SetPixel(2, 1, colors[i]);
    EXPECT_LT(MaxDistance(image.GetPixel(2, 1), colors[i]), 1e-9);
    EXPECT_EQ(image.GetPixel(2, 1).GetType(), colors[i].GetType());
    std::vector<u8> samples(stored[i].size());
    image.ReadRows(2, 1, 1, 1, samples.data());
    EXPECT_EQ(samples, stored[i]);
    // Column 3 is the first one past a width of 3, and row -1 the last one before the image.
    EXPECT_ERROR(BVError::IndexError, image.GetPixel(3, 0));
    EXPECT_ERROR(BVError::IndexError, image.GetPixel(0, -1));
  }
}

TEST(PixMap, RefusesSizesThatNoImageHas) {
  BVPixMap image;
  // An image has no pixels to lock before Create has run.
  EXPECT_ERROR(BVError::GeneralErr, image.LockRead());
  EXPECT_ERROR(BVError::FormatErr, image.Create(0, 1, kColorRGB));
  EXPECT_ERROR(BVError::FormatErr, image.Create(INT32_MAX, 1, kColorRGB));
  EXPECT_ERROR(BVError::FormatErr, image.Create(1, 1, FourCC("what")));
  EXPECT_ERROR(BVError::UndefProc, image.Create(1, 1, kColorRGB, 3));
  EXPECT_ERROR(BVError::UndefProc, image.Read(BVFileSpec("x.tif")));
}

TEST(PixMap, LargeImagesStandInAFile) {
  BVPixMap inMemory, inFile;
  inFile.SetAllocationLimit(1);
  Fill(inMemory, 1000, 1000, kColorCMYK);
  Fill(inFile, 1000, 1000, kColorCMYK);
  EXPECT_EQ(BVCast<BVPixMapDataFile>(inMemory.GetData()), nullptr);
  BVPixMapDataFile* file = BVCast<BVPixMapDataFile>(inFile.GetData());
  ASSERT_NE(file, nullptr);
  // The cache is far smaller than the 4,000,000 bytes of the image, so comparing the samples
  // afterwards tests reading them back from the file.
  file->SetCacheSize(1000);
  inFile.UnlockData();  // all of it leaves the memory
  EXPECT_EQ(GetSamples(inFile), GetSamples(inMemory));
  BVPixMap impossible;
  impossible.SetAllocationLimit(0);
  // The width alone is acceptable here, but 2^26 pixels of 4 bytes in 2^31 - 1 rows are nearly
  // 2^59 bytes. The failure must therefore come from making the file, not from the check of the
  // format.
  EXPECT_ERROR(BVError::FileWriteFailed, impossible.Create(1 << 26, INT32_MAX, kColorCMYK));
}

// What finds no room on the disk does, and what stands there may leave the memory.
TEST(PixMap, LargeImagesMayStandInMemory) {
  constexpr i32 kSide = 6000;
  // Writing past the file size limit raises SIGXFSZ, which by default ends the process. When the
  // signal is ignored, the write fails with an error that the image can handle.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  rlimit usual;
  ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &usual), 0);
  // Only the soft limit is lowered. An unprivileged process could not raise the hard limit again,
  // and then the usual one could not be restored.
  const rlimit little = {1 << 20, usual.rlim_max};
  // A row has 24,000 bytes, so the limit of 1 MiB is reached within 44 rows. The first round has
  // it in force from the start, the second only after 2000 rows, or 48 MB, have been filled.
  for (const i32 rowsOnDisk : {0, kSide / 3}) {
    BVPixMap image;
    image.SetAllocationLimit(1);
    image.Create(kSide, kSide, kColorCMYK);
    const auto fill = [&](i32 first, i32 end) {
      for (i32 row = first; row < end; ++row) {
        u8* const samples = image.LockWrite(image.GetRowOffset(row), image.GetRowSize());
        // The values run from 1 to 251 and are never 0, so a row that was lost and reads as zeros
        // is noticed, as is a row mistaken for its neighbour.
        std::memset(samples, row % 251 + 1, image.GetRowSize());
      }
    };
    fill(0, rowsOnDisk);
    setrlimit(RLIMIT_FSIZE, &little);
    fill(rowsOnDisk, kSide);
    // The limit holds for the whole process, so it is lifted before the first check that can leave
    // the test.
    setrlimit(RLIMIT_FSIZE, &usual);
    BVPixMapDataFile* const file = BVCast<BVPixMapDataFile>(image.GetData());
    ASSERT_NE(file, nullptr);
    file->SetCacheSize(0);
    image.UnlockData();
    for (i32 row = 0; row < kSide; ++row) {
      const u8* const samples = image.GetRow(row);
      ASSERT_EQ(samples[0], row % 251 + 1) << rowsOnDisk << " " << row;
      ASSERT_EQ(samples[image.GetRowSize() - 1], row % 251 + 1) << rowsOnDisk << " " << row;
    }
  }
  std::signal(SIGXFSZ, handler);
}

TEST(PixMap, ConvertsPixelsLikeSingleColors) {
  for (const u32 dataType : {BVPixMap::k8Bits, BVPixMap::k16Bits}) {
    BVPixMap source, result;
    Fill(source, 300, 200, kColorRGB, dataType);
    BVDefaultColorTrafo trafo(0, kColorCMYK);
    result.ApplyTrafo(source, &trafo);
    EXPECT_EQ(result.GetColorType(), kColorCMYK);
    EXPECT_EQ(result.GetDataType(), dataType);
    for (const i32 x : {0, 17, 299}) {
      const BVVector wanted = trafo.Apply(source.GetPixel(x, x / 2));
      // With 8 bits a step of ink is 100 / 255, about 0.39, so rounding alone may cost 0.196. The
      // tolerance of 0.2 leaves room for hardly more than that.
      EXPECT_LT(MaxDistance(result.GetPixel(x, x / 2), wanted), 0.2) << x;
    }
    // Row by row, and in place, the result is the same.
    BVPixMap streamed;
    ApplyTrafoStreamed(streamed, source, &trafo);
    EXPECT_EQ(GetSamples(streamed), GetSamples(result));
    // Source and target are one image here, so the old pixels have to outlive the allocation of
    // the new ones. This comes last because it overwrites the source of the other comparisons.
    source.ApplyTrafo(source, &trafo);
    EXPECT_EQ(GetSamples(source), GetSamples(result));
  }
  // Pixels that nobody needs any more go on the way, from memory as from a file.
  for (const i32 limit : {-1, 1}) {
    BVPixMap large, expected, result;
    large.SetAllocationLimit(limit);
    // 4.5 million pixels take five bands of at most 1,048,576 pixels on the way from RGB to CMYK,
    // so the source is given up in several pieces and not all at once.
    Fill(large, 3000, 1500, kColorRGB);
    BVDefaultColorTrafo toCMYK(0, kColorCMYK);
    // The expected result has to be made first, since consuming the image takes its pixels away.
    expected.ApplyTrafo(large, &toCMYK);
    result.ConsumeWithTrafo(large, &toCMYK);
    EXPECT_FALSE(large.HasPixels());
    EXPECT_TRUE(GetSamples(result) == GetSamples(expected));
  }

  BVPixMap gray;
  Fill(gray, 2, 2, kColorGray);
  BVDefaultColorTrafo wrong(kColorRGB, kColorCMYK);
  wrong.SetParam(BVTrafo::kSharedByThreads, 1);
  gray.ConvertColorType(kColorRGB);
  // The first sample of the pattern is 0, which in gray means no ink and so becomes white.
  EXPECT_EQ(gray.GetPixel(0, 0), BVColors::GetRGBWhite());
}

TEST(PixMap, SamplesWithSixteenBitsAndBack) {
  BVPixMap image;
  Fill(image, 256, 1, kColorGray);
  const std::vector<u8> samples = GetSamples(image);
  image.ConvertDataType(BVPixMap::k16Bits);
  // The factor 257 takes 255 exactly to 65535. The second sample of the pattern is 89 and becomes
  // 22873, which rounds back to 89.
  EXPECT_EQ(reinterpret_cast<const u16*>(image.LockRead())[1], samples[1] * 257);
  image.ConvertDataType(BVPixMap::k8Bits);
  EXPECT_EQ(GetSamples(image), samples);
  EXPECT_ERROR(BVError::FormatErr, image.ConvertDataType(7));
}

TEST(PixMap, ResamplingKeepsTonesAndPlaces) {
  // Counting through the modes needs their values to be consecutive. The value 5, tried at the end
  // of the test, must stay outside them.
  for (i32 mode = BVPixMap::kNearest; mode <= BVPixMap::kLanczos; ++mode) {
    for (const u32 dataType : {BVPixMap::k8Bits, BVPixMap::k16Bits}) {
      // A slope in both directions stays one, in whatever size.
      BVPixMap image;
      image.Create(120, 80, kColorRGB, dataType);
      for (i32 y = 0; y < 80; ++y) {
        for (i32 x = 0; x < 120; ++x)
          image.SetPixel(x, y, BVVector(3, kColorRGB, x * 2, y * 3, 99));
      }
      // The widths halve the image, shrink it by an uneven factor and enlarge it, while the height
      // is halved each time.
      for (const i32 width : {60, 37, 250}) {
        BVPixMap other;
        other.CopyFrom(image);
        other.Resample(width, 40, mode);
        for (const i32 x : {width / 4, width / 2, width * 3 / 4}) {
          const BVVector color = other.GetPixel(x, 20);
          // Nearest takes a whole pixel that may lie half a pixel beside the wanted place, and red
          // rises by 2 per pixel, so it needs more room than the modes that interpolate.
          const double tolerance =
              mode == BVPixMap::kNearest || mode == BVPixMap::kAverage ? 2.1 : 1;
          // Places are matched at the centers of pixels. For width 60 and x = 30 the source place
          // is 30.5 * 2 - 0.5 = 60.5, where red is 121.
          EXPECT_NEAR(color[0], ((x + 0.5) * 120 / width - 0.5) * 2, tolerance) << mode;
          EXPECT_NEAR(color[1], (20.5 * 2 - 0.5) * 3, tolerance * 1.5) << mode;
          // A constant channel shows whether the weights of the filter add up to one.
          EXPECT_NEAR(color[2], 99, 0.01) << mode;
        }
      }
    }
  }
  BVPixMap image;
  Fill(image, 4, 4, kColorRGB);
  EXPECT_ERROR(BVError::ArgErr, image.Resample(2, 2, 5));
  EXPECT_ERROR(BVError::FormatErr, image.Resample(0, 2, 1));
}

TEST(PixMap, SharpeningRaisesEdgesAndLeavesAreasAlone) {
  BVPixMap image;
  image.Create(64, 8, kColorGray);
  for (i32 i = 0; i < 64 * 8; ++i) image.LockWrite()[i] = i % 64 < 32 ? 100 : 150;
  BVPixMap sharp;
  sharp.CopyFrom(image);
  sharp.Sharpen(2, 1, 0, BVPixMap::kUnsharpMask);
  const u8* row = sharp.LockRead();
  // Half a pixel beside the edge the blur gives about 120 instead of 100, so sharpening by its
  // full difference yields 200 - 120 = 80. On the other side it is 300 - 130 = 170.
  EXPECT_LT(row[31], 85);
  EXPECT_GT(row[32], 165);
  // The halo is as deep on one side as it is high on the other, so the sum stays 100 + 150.
  EXPECT_EQ(row[31] + row[32], 250);
  EXPECT_EQ(row[0], 100);
  EXPECT_EQ(row[63], 150);
  // Differences below the threshold are noise.
  BVPixMap same;
  same.CopyFrom(image);
  // Of a full scale of 255 the threshold 0.2 is 51 levels, more than the whole step of 50.
  same.Sharpen(2, 1, 0.2, BVPixMap::kUnsharpMask);
  EXPECT_EQ(GetSamples(same), GetSamples(image));
  EXPECT_ERROR(BVError::ArgErr, image.Sharpen(2, 1, 0, 1));
}

TEST(PixMap, DrawsWhatFits) {
  BVPixMap paper, mark;
  paper.Create(4, 3, kColorRGB);
  std::memset(paper.LockWrite(), 200, 36);
  mark.Create(2, 2, kColorGray);
  mark.SetPixel(0, 0, BVVector(1, kColorGray, 100));
  // Only the upper left pixel of the mark falls on the paper, on its last pixel. The rest hangs
  // over the edge and is cut off.
  paper.Draw(mark, 3, 2, BVPixMap::kDarkest);
  paper.Draw(mark, -1, -1, BVPixMap::kDarkest);  // its white corner
  paper.Draw(mark, 10, 10, BVPixMap::kDarkest);
  EXPECT_EQ(paper.GetPixel(3, 2), BVVector(3, kColorRGB, 0, 0, 0));
  EXPECT_EQ(paper.GetPixel(0, 0), BVVector(3, kColorRGB, 200, 200, 200));
  // Replacing copies even white, whereas the darkest of white and 200 left the paper as it was.
  paper.Draw(mark, -1, -1, BVPixMap::kReplace);
  EXPECT_EQ(paper.GetPixel(0, 0), BVColors::GetRGBWhite());
}

TEST(PixMap, NamesOfChannels) {
  BVPixMap image;
  image.Create(1, 1, kColorCMYK);
  EXPECT_TRUE(image.GetChannelNames().IsEqual(BVInkColorSpace::MakeCMYK()));
  image.Create(1, 1, BVColors::GetNColorType(6));
  BVPhotoShopImageResource resources;
  // One name is given for two channels beyond CMYK. It goes to index 4, and index 5 gets a made-up
  // name that counts from 1.
  resources.SetChannelNames({"Grün 1"});
  image.SetImageResources(&resources);
  BVInkColorSpace names = image.GetChannelNames();
  EXPECT_TRUE(names.IsCMYKBased(false));
  EXPECT_EQ(names.GetChannelName(4), "Grün 1");
  EXPECT_EQ(names.GetChannelName(5), "Channel 6");
  // The flag outweighs both the number of channels and the names set before.
  image.codec.isRGBX = true;
  EXPECT_TRUE(image.GetChannelNames().IsRGBBased(false));
}

TEST(PixMap, StoresHoldSmallPictures) {
  BVPixMap image, copy;
  Fill(image, 5, 3, kColorLab, BVPixMap::k16Bits);
  BVDataBase store, parsed;
  image.WriteToDataBase(store);
  parsed.Parse(store.ToText());
  copy.ReadFromDataBase(parsed);
  EXPECT_EQ(copy.GetColorType(), kColorLab);
  EXPECT_EQ(GetSamples(copy), GetSamples(image));
  // The stored samples are those of 5 x 3 pixels and no longer match the changed width.
  parsed.SetInt("Width", 6);
  EXPECT_ERROR(BVError::FormatErr, copy.ReadFromDataBase(parsed));
}

TEST(PixMapStream, GivesTheRows) {
  const BVPtr<BVPixMap> image = BVNew<BVPixMap>();
  Fill(*image, 50, 30, kColorRGB);
  BVPixMapStream stream(image);
  // The image has 50 * 30 * 3 = 4500 bytes. The room beyond lets the last reads ask for 77 bytes
  // without passing the end of the buffer.
  std::vector<u8> samples(5000);
  u64 size = 0;
  while (const u64 count = stream.Read(samples.data() + size, 77)) size += count;
  samples.resize(size);
  EXPECT_EQ(samples, GetSamples(*image));
  stream.Seek(100, BVStream::kFromEnd);
  // 100 bytes before the end of 4500 is index 4400.
  EXPECT_EQ(BVStream::ReadUInt8(&stream, true), samples[4400]);
}

TEST(PixMapTools, SamplesColorsOnAGrid) {
  BVPixMap image;
  image.Create(100, 100, kColorCMYK);
  std::memset(image.LockWrite(), 255, 40000);
  const BVVector light(4, kColorCMYK, 0, 20, 0, 0);
  image.SetPixel(6, 4, light);  // a step away on a diagonal from the first of 10 x 10 places
  EXPECT_LT(MaxDistance(SamplePixMapColors(image, kSmallestSum, 10, 10).GetColumn(0), light), 1e-9);
  // The grid point itself is fully inked, so only the search around it finds the light pixel.
  EXPECT_EQ(SamplePixMapColors(image, kGridPoint, 10, 10).GetColumn(0)[1], 100);
  EXPECT_EQ(SamplePixMapColors(image, kSmallestSum, 10, 10).GetCols(), 100);
  // Close places stay where they are, and small images have more places than pixels.
  EXPECT_EQ(SamplePixMapColors(image, kSmallestSum, 25, 25).GetMin(), 100);
  EXPECT_EQ(SamplePixMapColors(image, kSmallestSum, 200, 200).GetCols(), 40000);
  EXPECT_ERROR(BVError::IndexError, SamplePixMapColors(image, 0, 2, 2, {90, 0, 11, 5}));
}

TEST(PixMapTools, ComparesWithinARadius) {
  BVPixMap a, b, difference;
  Fill(a, 20, 10, kColorRGB);
  b.Create(20, 10, kColorRGB);
  for (i32 y = 0; y < 10; ++y) {  // a column further
    for (i32 x = 0; x < 20; ++x) b.SetPixel(x, y, a.GetPixel(x ? x - 1 : 0, y));
  }
  EXPECT_TRUE(BVComparePixMaps::Compare(a, a, 0, 0));
  EXPECT_FALSE(BVComparePixMaps::Compare(a, b, 0, 0));
  // A color from the far end of the row is put in the corner, so a radius of one column no longer
  // explains every pixel.
  b.SetPixel(0, 0, a.GetPixel(19, 0));
  BVArray<i32> histogram;
  EXPECT_FALSE(BVComparePixMaps::Compare(a, b, 1, 0, &difference, &histogram));
  // Each of the 20 x 10 pixels is counted once in the histogram.
  EXPECT_EQ(std::accumulate(histogram.begin(), histogram.end(), 0), 200);
  // This pixel of b equals the one a column to the left in a, which the radius of 1 reaches.
  EXPECT_EQ(difference.GetPixel(5, 5)[0], 0);
  EXPECT_TRUE(BVComparePixMaps::Compare(a, b, 1, 255));
  b.Create(19, 10, kColorRGB);
  // Even a tolerance that admits any difference of samples does not make up for a different size.
  EXPECT_FALSE(BVComparePixMaps::Compare(a, b, 1, 255));
}

using PixMapFiles = TestFolder;

TEST_F(PixMapFiles, ChartsBecomeImages) {
  BVColorChart chart;
  BVMatrix colors(3, 10, kColorRGB);
  for (i32 i = 0; i < 10; ++i) colors.At(0, i) = 20 * i;
  chart.SetData(colors, BVColorChart::kReplaceClass);
  const BVFileSpec file((folder + "chart.ppm").c_str());
  chart.SaveFile(file);
  const BVPtr<BVPixMap> image = NewPixMapForFile(file);
  image->Read(file);
  // The test leaves open how many patches stand in a row, and finds patch i from the width that
  // was read.
  EXPECT_GE(image->GetWidth() * image->GetHeight(), 10);
  const i32 width = image->GetWidth();
  for (i32 i = 0; i < 10; ++i) EXPECT_EQ(image->GetPixel(i % width, i / width)[0], 20 * i);
  for (const char* name : {"chart.png", "chart.gif", "chart.tga", "chart.pict", "chart.sct"}) {
    const BVFileSpec other((folder + name).c_str());
    ASSERT_TRUE(IsImageFileType(other.GetFileKind())) << name;
    EXPECT_ERROR(BVError::PtrInvalid, chart.SaveFile(other));
    // A refused export must not leave an empty or partial file behind.
    EXPECT_FALSE(Exists(name)) << name;
  }
}

TEST(PixMapTools, FillsAnImageWithPatches) {
  BVPixMap image;
  BVMatrix colors(4, 5, kColorCMYK);
  colors.At(2, 4) = 100;
  FillPatchImage(image, colors, 3);
  // Five patches in rows of three need two rows. Patch 4 lands at (1, 1), and the sixth place has
  // no patch and stays without ink.
  EXPECT_EQ(image.GetWidth(), 3);
  EXPECT_EQ(image.GetHeight(), 2);
  EXPECT_EQ(image.GetPixel(1, 1)[2], 100);
  EXPECT_EQ(image.GetPixel(2, 1).GetSum(), 0);
}

// Else a red ground becomes an edge around the green that stands before it.
TEST(PixMap, ColorsBelowTransparentGroundsStayUnseen) {
  for (const u32 dataType : {BVPixMap::k8Bits, BVPixMap::k16Bits}) {
    BVPixMap picture;
    picture.Create(40, 40, BVColors::GetNCLRColorType(4), dataType);
    BVInkColorSpace names = BVInkColorSpace::MakeRGB();
    names.AddChannel("Transparency");
    picture.SetChannelNames(names);
    for (i32 i = 0; i < 1600; ++i) {
      // The green square begins at column and row 13, and 100 in the fourth channel means fully
      // transparent.
      const bool isSeen = i % 40 > 12 && i / 40 > 12;
      picture.SetPixel(i % 40, i / 40,
                       BVVector(4, picture.GetColorType(), isSeen ? 0 : 100, isSeen ? 100 : 0, 0,
                                isSeen ? 0 : 100));
    }
    const auto expectGreen = [](const BVPixMap& image) {
      for (i32 i = 0; i < image.GetWidth() * image.GetHeight(); ++i) {
        const BVVector color = image.GetPixel(i % image.GetWidth(), i / image.GetWidth());
        // Where at least a tenth is visible, no red may have got in from the ground.
        if (color[3] < 90) {
          EXPECT_NEAR(color[0], 0, 1) << i;
        }
        // Red and green together stay 100 in both areas, so a smaller sum would show that
        // transparency had darkened the stored color.
        EXPECT_NEAR(color[0] + color[1], 100, 1) << i << " has a color of its own";
      }
    };
    for (i32 mode = BVPixMap::kNearest; mode <= BVPixMap::kLanczos; ++mode) {
      BVPixMap small;
      small.CopyFrom(picture);
      // The factor 40 / 17 is uneven, so pixel 5 covers source columns 11.8 to 14.1 and mixes
      // ground and green.
      small.Resample(17, 17, mode);
      expectGreen(small);
    }
    picture.Sharpen(3, 1, 0, BVPixMap::kUnsharpMask);
    expectGreen(picture);
  }
}

// An edge gets the halo of a Gaussian blur, however wide that is.
TEST(PixMap, SharpeningReachesAsFarAsItsRadius) {
  for (const double radius : {1.5, 3.9, 4.1, 30.0}) {
    BVPixMap image;
    image.Create(400, 20, kColorGray);
    u8* const samples = image.LockWrite();
    // With 80 and 160 the sharpened values stay between 40 and 200, so no halo is cut off at 0 or
    // 255.
    for (i32 i = 0; i < 8000; ++i) samples[i] = i % 400 < 200 ? 80 : 160;
    image.UnlockData();
    image.Sharpen(radius, 1, 0, BVPixMap::kUnsharpMask);
    // The columns checked keep 100 pixels away from both borders, more than three times the
    // largest radius.
    for (i32 x = 100; x < 300; ++x) {
      const double value = x < 200 ? 80 : 160;
      // This is an ideal step blurred by a Gaussian, taken at the center of the pixel. For radius
      // 30 and x = 200 it gives about 120.5, so the expected value is 320 - 120.5 = 199.5.
      const double blurred = 120 + 40 * std::erf((x + 0.5 - 200) / radius / std::sqrt(2));
      EXPECT_NEAR(image.LockRead()[10 * 400 + x], 2 * value - blurred, 1.6) << radius << " " << x;
    }
  }
}

// In a small strip a wide blur works with few means, whose borders fall between samples.
TEST(PixMap, SharpeningIsExactInSmallStrips) {
  for (const i32 width : {15, 22, 50}) {
    BVPixMap image;
    image.Create(width, 40, kColorGray);
    u8* const samples = image.LockWrite();
    // Only the last two columns are bright, so the edge and the border of the image lie within the
    // same blur.
    const i32 edge = width - 2;
    for (i32 i = 0; i < width * 40; ++i) samples[i] = i % width < edge ? 80 : 160;
    image.UnlockData();
    constexpr double kRadius = 4.5;
    image.Sharpen(kRadius, 1, 0, BVPixMap::kUnsharpMask);
    for (i32 x = 0; x < width; ++x) {
      double sum = 0, weights = 0;
      for (i32 i = 0; i < width; ++i) {
        const double weight = std::exp(-(i - x) * (i - x) / (2 * kRadius * kRadius));
        sum += weight * (i < edge ? 80 : 160);
        // Dividing by the weights inside the image means that nothing beyond the border counts,
        // neither as black nor as white.
        weights += weight;
      }
      const double expected = 2 * (x < edge ? 80 : 160) - sum / weights;
      EXPECT_NEAR(image.LockRead()[20 * width + x], expected, 3) << width << " " << x;
    }
  }
}

// Below the threshold nothing changes, from twice that on an edge counts fully, and in between more
// and more: else noise around the threshold would become grain.
TEST(PixMap, SharpeningComesInByAndBy) {
  // Each pair is a step and the darkening expected beside it. A step of 14 differs from its blur
  // by 6.3, below the threshold of 8, and gives 0. A step of 60 differs by 27, more than twice the
  // threshold, and counts fully. A step of 28 differs by 12.6 and gives only 9.
  const i32 cases[][2] = {{14, 0}, {20, 2}, {28, 9}, {34, 15}, {60, 27}};
  for (const auto& [step, growth] : cases) {
    BVPixMap image;
    image.Create(64, 8, kColorGray);
    for (i32 i = 0; i < 64 * 8; ++i)
      image.LockWrite()[i] = static_cast<u8>(i % 64 < 32 ? 90 : 90 + step);
    // Beside the edge a blur this wide is 0.45 steps away.
    image.Sharpen(4, 1, 8 / 255.0, BVPixMap::kUnsharpMask);
    EXPECT_NEAR(90 - image.LockRead()[31], growth, 1) << step;
  }
}

}  // namespace
