/*
 * Tests Exif data by themselves and as they pass through JPEG, TIFF and Photoshop files. The first
 * tests turn pictures upright and check that pixels, resolution, path, guides and slices go along.
 * The next ones write pictures and read them again to see what becomes of orientation, texts and
 * entries about the camera. The last ones work on blocks given byte by byte: the marks of the
 * colour space, an order of bytes in texts, and data that are cut off or damaged.
 */
#include "image/codec/Exif.h"

#include <algorithm>

#include "base/core/Error_test.h"
#include "base/io/File.h"
#include "color/space/ColorTypes.h"
#include "image/codec/PixMapJpeg.h"
#include "image/codec/PixMapPSD.h"
#include "image/codec/PixMapTiff.h"

namespace {

using Resource = BVPhotoShopImageResource;

// An upright "F" of 3 by 5 pixels, turned as a camera that lay on its side would have it.
constexpr u8 kTurned[8][15] = {
    {1, 1, 1, 1, 0, 0, 1, 1, 0, 1, 0, 0, 1, 0, 0}, {1, 1, 1, 0, 0, 1, 0, 1, 1, 0, 0, 1, 0, 0, 1},
    {0, 0, 1, 0, 0, 1, 0, 1, 1, 0, 0, 1, 1, 1, 1}, {1, 0, 0, 1, 0, 0, 1, 1, 0, 1, 0, 0, 1, 1, 1},
    {1, 1, 1, 1, 1, 1, 0, 1, 0, 0, 1, 0, 0, 0, 0}, {1, 0, 0, 0, 0, 1, 0, 1, 0, 0, 1, 1, 1, 1, 1},
    {0, 0, 0, 0, 1, 0, 0, 1, 0, 1, 1, 1, 1, 1, 1}, {1, 1, 1, 1, 1, 0, 0, 1, 0, 1, 0, 0, 0, 0, 1}};

// Orientations from 5 on swap the sides, so the picture is stored as 5 by 3 and its resolutions
// are swapped as well. Turned upright, all eight give 3 by 5 pixels with 300 by 100 dots per inch.
void MakeTurned(BVPixMap& image, i32 orientation) {
  const bool isLying = orientation > 4;
  image.Create(isLying ? 5 : 3, isLying ? 3 : 5, kColorGray);
  for (i32 i = 0; i < 15; ++i) image.LockWrite()[i] = kTurned[orientation - 1][i];
  image.SetOrientation(orientation);
  image.SetResolutionX(isLying ? 100 : 300);
  image.SetResolutionY(isLying ? 300 : 100);
}

TEST(Exif, PicturesAreTurnedUpright) {
  for (i32 orientation = 1; orientation <= 8; ++orientation) {
    BVPixMap image;
    MakeTurned(image, orientation);
    image.TurnUpright();
    EXPECT_EQ(image.GetWidth(), 3);
    EXPECT_EQ(image.GetResolutionX(), 300);
    // The first row of the table is the upright picture, which every orientation must lead back
    // to.
    EXPECT_TRUE(std::equal(kTurned[0], kTurned[0] + 15, image.LockRead())) << orientation;
  }
}

// One slice of a pixel, as the older and as the newer programs know it.
constexpr u16 kSlices = 1050;
// Both forms of the slice are in one block, and each has its own copy of the box, so a turn has to
// change both.
constexpr i32 kSlice = 48, kNewSlice = 100;  // their places
// Makes a box of one pixel, from x, y to x + 1, y + 1. The older form lists left, top, right and
// bottom in turn; the newer one has a name of 8 bytes before each number.
BVArray<u8> MakeSlices(u32 x, u32 y) {
  BVArray<u8> slices(kNewSlice + 64);
  slices[3] = 6;
  slices[27] = 1;  // of them
  const u32 box[] = {x, y, x + 1, y + 1};
  for (i32 i = 0; i < 4; ++i) WriteU32(&slices[kSlice + 4 * i], box[i]);
  const char* const names[] = {"Leftlong", "Top long", "Rghtlong", "Btomlong"};
  // The order differs from that of `box`: the top comes first, then left, bottom and right. The
  // left edge is thus at kNewSlice + 16 + 8 and the top at kNewSlice + 8, where GetMarkedPixels
  // reads them.
  const i32 places[] = {16, 0, 48, 32};
  for (i32 i = 0; i < 4; ++i) {
    std::copy_n(names[i], 8, &slices[kNewSlice + places[i]]);
    WriteU32(&slices[kNewSlice + places[i] + 8], box[i]);
  }
  return slices;
}

// The pixel below the first knot of the path, the one where two guides cross, and those of slices.
std::string GetMarkedPixels(const BVPixMap& image) {
  const BVArray<u8> path = image.GetImageResources()->GetData(Resource::kFirstPath),
                    guides = image.GetImageResources()->GetData(Resource::kGuides),
                    slices = image.GetImageResources()->GetData(kSlices);
  const auto getPixel = [&](i64 x, i64 y) {
    const u16* const pixel =
        reinterpret_cast<const u16*>(image.GetRow(static_cast<i32>(y))) + 3 * x;
    return std::to_string(pixel[0]) + "," + std::to_string(pixel[1]) + " ";
  };
  // Places in a path are fractions of the side, with 24 bits behind the point, and the vertical
  // one comes first. For column 100 of 1100 the stored number is 1532827, and 1100 * 1532827 >> 24
  // is 100 again.
  const auto getPlace = [&](i32 place, i64 size) { return size * ReadU32(&path[place]) >> 24; };
  // The byte behind a guide's place tells its direction. After a quarter turn the first guide has
  // changed from upright to level, so the two change roles as x and y.
  const bool isLying = guides[20] != 0;
  // Guides count in 32nds of a pixel: 100 * 32 + 16 is the middle of pixel 100, and the division
  // drops the half.
  const i64 first = ReadU32(&guides[16]) / 32, second = ReadU32(&guides[21]) / 32;
  return getPixel(getPlace(32, image.GetWidth()), getPlace(28, image.GetHeight())) +
         getPixel(isLying ? second : first, isLying ? first : second) +
         getPixel(ReadU32(&slices[kSlice]), ReadU32(&slices[kSlice + 4])) +
         getPixel(ReadU32(&slices[kNewSlice + 24]), ReadU32(&slices[kNewSlice + 8]));
}

// The colour of each pixel is the place that it comes from.
TEST(Exif, LargePicturesAreTurnedAsSmallOnesAre) {
  constexpr i32 kWidth = 1100, kHeight = 70;
  for (i32 orientation = 1; orientation <= 8; ++orientation) {
    BVPixMap image;
    image.Create(kWidth, kHeight, kColorRGB, BVPixMap::k16Bits);
    u16* samples = reinterpret_cast<u16*>(image.LockWrite());
    for (i32 i = 0; i < kWidth * kHeight; ++i, samples += 3) {
      // Red holds the column and green the line in the stored picture, so any pixel tells after
      // the turn where it came from.
      samples[0] = static_cast<u16>(i % kWidth);
      samples[1] = static_cast<u16>(i / kWidth);
    }
    // Behind the record that tells of its length, the path has a knot in the pixel 100,20. The
    // guides lie there as well.
    BVArray<u8> path(2 * 26), guides(16 + 2 * 5);
    path[26 + 1] = 1;
    // The knot lies in the middle of its pixel: (20 + 1/2) / 70 of the height, times 2^24.
    // Rounding then cannot push it into the next pixel.
    WriteU32(&path[28], (20 * 2 + 1) * (1 << 23) / kHeight);
    WriteU32(&path[32], (100 * 2 + 1) * (1 << 23) / kWidth);
    WriteU32(&guides[16], 100 * 32 + 16);
    WriteU32(&guides[21], 20 * 32 + 16);
    guides[25] = 1;
    Resource resources;
    resources.SetData(Resource::kFirstPath, path);
    resources.SetData(Resource::kGuides, guides);
    resources.SetData(kSlices, MakeSlices(100, 20));
    image.SetImageResources(&resources);
    image.SetOrientation(orientation);
    image.TurnUpright();
    // These lists name the orientations that mirror the stored columns or lines. A digit that is
    // missing gives npos, which is far above 4.
    const bool isLying = orientation > 4,
               isMirroredX = std::string("2378").find('0' + orientation) < 4,
               isMirroredY = std::string("3467").find('0' + orientation) < 4;
    // Counted and checked once, so that a fault does not print a message for each of the 77000
    // pixels.
    i32 wrong = 0;
    for (i32 y = 0; y < image.GetHeight(); ++y) {
      const u16* row = reinterpret_cast<const u16*>(image.GetRow(y));
      for (i32 x = 0; x < image.GetWidth(); ++x, row += 3) {
        // In a lying picture the rows of the result run along the stored columns.
        const i32 column = isLying ? y : x, line = isLying ? x : y;
        wrong += row[0] != (isMirroredX ? kWidth - 1 - column : column) ||
                 row[1] != (isMirroredY ? kHeight - 1 - line : line);
      }
    }
    EXPECT_EQ(wrong, 0) << orientation;
    EXPECT_EQ(GetMarkedPixels(image), "100,20 100,20 100,20 100,20 ") << orientation;
    if (!isLying) continue;
    // Twice the width and three times the height: the marks must grow with the picture, each by
    // the factor of its own side, to still point at the same colour.
    image.Resample(kHeight * 2, kWidth * 3, BVPixMap::kNearest);
    EXPECT_EQ(GetMarkedPixels(image), "100,20 100,20 100,20 100,20 ") << orientation;
  }
}

// Each format has its own way to say how a picture lies, or none.
TEST(Exif, PicturesLieTheSameInAllFormats) {
  // The picture goes from JPEG to TIFF to Photoshop, each time from what was read before, so a
  // loss in one format shows in those after it.
  BVPixMapJpeg jpeg, jpegAgain;
  MakeTurned(jpeg, 6);
  BVBuffer file, tiffFile, psdFile, jpegFile;
  jpeg.WriteStream(&file);
  jpegAgain.ReadStream(&file, true);
  EXPECT_EQ(jpegAgain.GetOrientation(), 6);

  BVPixMapTiff tiff, tiffAgain;
  tiff.CopyFrom(jpegAgain);
  tiff.WriteStream(&tiffFile);
  tiffAgain.ReadStream(&tiffFile, true);
  EXPECT_EQ(tiffAgain.GetOrientation(), 6);

  const BVFileSpec name = BVFileSpec::MakeTemporary("TURNED", BVFileSpec::kPhotoshop);
  BVPixMapPSD document;
  document.CopyFrom(tiffAgain);
  document.Write(name);
  BVPixMapPSD read;
  read.Read(name);
  std::remove(name.GetPath().CStr());
  // The Photoshop document comes back upright, with a width of 3 instead of the stored 5. Its Exif
  // data must then say 1, or the picture would be turned twice.
  EXPECT_EQ(read.GetWidth(), 3);
  EXPECT_EQ(GetExifView(read.GetImageResources()->GetData(Resource::kExif)).orientation, 1);
}

ExifEntry MakeText(u16 tag, const char* text) {
  // The count of a text includes its closing 0.
  const i32 size = static_cast<i32>(std::strlen(text)) + 1;
  return {tag, kExifText, static_cast<u64>(size),
          BVArray<u8>(reinterpret_cast<const u8*>(text), size)};
}

TEST(Exif, WhatTheCameraToldStaysWithThePicture) {
  ExifData data;
  data.main = {MakeText(33432, "© Jane"), MakeText(271, "Cam")};
  // The fraction is 28 / 10, and the width is 3 + 256 = 259. The picture is really 5 pixels wide,
  // so the writer has to correct that number.
  data.camera = {MakeText(36867, "2020:01:02 03:04:05"),
                 {33437, 5, 1, {28, 0, 0, 0, 10, 0, 0, 0}},
                 {40962, 4, 1, {3, 1, 0, 0}}};
  data.place = {MakeText(1, "N")};
  BVPixMapTiff image;
  MakeTurned(image, 8);
  BVPhotoShopImageResource resources;
  // Orientation and resolution differ from those of the picture on purpose: what is read back must
  // come from the picture, not from this block.
  resources.SetData(Resource::kExif, MakeExif(data, {1, 72, 72}));
  image.SetImageResources(&resources);

  BVBuffer file;
  image.WriteStream(&file);
  BVPixMapTiff again;
  again.ReadStream(&file, false);
  const BVArray<u8> exif = again.GetImageResources()->GetData(Resource::kExif);
  const ExifView view = GetExifView(exif);
  EXPECT_EQ(view.orientation, 8);
  EXPECT_EQ(view.resolutionX, 100);
  const ExifData read = ParseExif(exif);
  // Two texts went in and a third was added on writing. They come back sorted by tag, which puts
  // 271 first and 33432 last.
  ASSERT_EQ(read.main.GetCount(), 3);
  EXPECT_EQ(read.main.GetAt(0).tag, 271);
  EXPECT_EQ(read.main.GetAt(1).tag, 305) << "and who wrote the file";
  EXPECT_STREQ(reinterpret_cast<const char*>(read.main.GetAt(2).data.GetData()), "© Jane");
  ASSERT_EQ(read.camera.GetCount(), 3);
  // Byte 4 is the lowest one of the denominator, after the four bytes of the numerator.
  EXPECT_EQ(read.camera.GetAt(0).data.GetAt(4), 10);
  EXPECT_EQ(read.camera.GetAt(2).data.GetAt(0), 5) << "the width of the picture as it is now";
  EXPECT_EQ(read.camera.GetAt(2).data.GetAt(1), 0);
  EXPECT_EQ(read.place.GetCount(), 1);
}

// What comes from a TIFF file lacks some of it; data of cameras stay byte for byte.
TEST(Exif, JpegFilesTellWhatTheyMust) {
  ExifData data;
  data.main = {MakeText(271, "Cam")};
  data.camera = {MakeText(36867, "2020:01:02 03:04:05")};
  // Takes `data` by reference, so the entry added further down is in the last picture that is
  // written.
  const auto write = [&](u32 colorType) {
    BVPixMapJpeg image, again;
    image.Create(5, 3, colorType);
    std::memset(image.LockWrite(), 90, static_cast<size_t>(15 * image.GetChannelCount()));
    BVPhotoShopImageResource resources;
    resources.SetData(Resource::kExif, MakeExif(data, ExifView()));
    image.SetImageResources(&resources);
    BVBuffer file;
    image.WriteStream(&file);
    again.ReadStream(&file, false);
    return again.GetImageResources()->GetData(Resource::kExif);
  };
  for (const u32 colorType : {kColorRGB, kColorGray, kColorCMYK}) {
    const BVArray<u8> exif = write(colorType);
    // The view given to MakeExif has no resolution, so CompleteExifOfJPEG puts in 72.
    EXPECT_EQ(GetExifView(exif).resolutionX, 72);
    std::string tags;
    for (const ExifEntry& entry : ParseExif(exif).camera) tags += std::to_string(entry.tag) + " ";
    // The date, 36867, was there before; the other four were added. The list is the same for
    // three, one and four colours.
    EXPECT_EQ(tags, "36864 36867 37121 40962 40963 ");
  }
  // With this entry CanBeMadeAnew refuses, and the block keeps its two entries in the camera
  // directory, without the additions checked above.
  data.camera.Add({37500, 7, 8, {1, 2, 3, 4, 5, 6, 7, 8}});
  EXPECT_EQ(ParseExif(write(kColorRGB)).camera.GetCount(), 2)
      << "the notes of its maker hold places";
}

// The strings are directories that must stand exactly behind each other: `start` has 26 bytes and
// leads to 0x1A, where `camera` begins. Its 30 bytes end at 0x38, the place that it gives for the
// rules. A change of length in one of them needs new places.
TEST(Exif, ColorsAreCalledSRGBOnlyWhereTheyAre) {
  const std::string camera("\2\0\1\xA0\3\0\1\0\0\0\1\0\0\0\5\xA0\4\0\1\0\0\0\x38\0\0\0\0\0\0\0",
                           30),
      index("\1\0\2\0\4\0\0\0R98\0", 12),
      version(
          "\2\0\7\0\4\0\0\0"
          "0100",
          12),
      start = std::string("II*\0\x8\0\0\0\1\0\x69\x87\4\0\1\0\0\0\x1A\0\0\0\0\0\0\0", 26);
  // The letters at the end stand where the place of the next directory belongs, so that the test
  // sees whether they move along.
  const std::string before = start + camera + std::string("\2\0", 2) + index + version + "next";
  const auto parse = [](const std::string& data) {
    return BVArray<u8>(reinterpret_cast<const u8*>(data.data()), static_cast<i32>(data.size()));
  };
  const auto change = [&](bool isSRGB) {
    BVArray<u8> exif = parse(before);
    SetExifColors(exif, isSRGB);
    return std::string(reinterpret_cast<const char*>(exif.GetData()), before.size());
  };
  // Space and index already say sRGB, so not a byte may change.
  EXPECT_EQ(change(true), before);
  std::string other = camera;
  // The value of the first entry: 2 bytes of count and 8 bytes into the entry.
  other[10] = other[11] = '\xFF';
  // The index is taken out and the rest moves down by 12 bytes. The last 12 bytes of the block are
  // leftovers and are not compared.
  EXPECT_EQ(change(false).substr(0, before.size() - 12),
            start + other + std::string("\1\0", 2) + version + "next");

  // The index of Adobe RGB only counts where the space is another one.
  std::string adobe = before;
  adobe.replace(adobe.find("R98"), 3, "R03");
  EXPECT_EQ(GetExifColors(parse(adobe)), ExifColors::kSRGB);
  adobe.replace(start.size(), camera.size(), other);
  EXPECT_EQ(GetExifColors(parse(adobe)), ExifColors::kAdobeRGB);
  BVArray<u8> exif = parse(adobe);
  SetExifColors(exif, true);
  EXPECT_EQ(GetExifColors(exif), ExifColors::kSRGB);
  // This byte is the count of the rules directory, which was 2.
  EXPECT_EQ(exif.GetAt(static_cast<i32>(start.size() + camera.size())), 1) << "the index is gone";
}

TEST(Exif, TextsOfPicturesComeInTheOrderOfTheirBytes) {
  BVPixMapTiff image;
  image.Open(BVFileSpec(TINTORA_SOURCE_DIR "/tests/data/image/iptc-as-numbers.tif"));
  const BVArray<u8> texts = image.GetImageResources()->GetData(Resource::kIPTC);
  // Two IPTC records: a mark, two numbers and a length of two bytes, then the content. The first
  // holds the 3 letters "cap", the second the 2 bytes 0 and 4.
  const u8 kExpected[] = {0x1C, 2, 120, 0, 3, 'c', 'a', 'p', 0x1C, 2, 0, 0, 2, 0, 4};
  // Stops the test when the lengths differ, as the comparison below would run past the end of
  // kExpected.
  ASSERT_EQ(texts.GetCount(), i32{sizeof kExpected});
  EXPECT_TRUE(std::equal(texts.begin(), texts.end(), kExpected));
}

// Cameras often write this order, and every field may point anywhere.
TEST(Exif, DamagedDataTellLess) {
  // Two entries: the orientation 3 within its entry, and a horizontal resolution whose fraction
  // 300 / 1 stands at place 38. The four bytes from 34 on are the place of the next directory.
  const u8 kBig[] = {'M', 'M', 0, 42, 0, 0, 0, 8,    0, 2,  1, 0x12, 0, 3, 0, 0,
                     0,   1,   0, 3,  0, 0, 1, 0x1A, 0, 5,  0, 0,    0, 1, 0, 0,
                     0,   38,  0, 0,  0, 0, 0, 0,    1, 44, 0, 0,    0, 1};
  const BVArray<u8> whole(kBig, sizeof kBig);
  EXPECT_EQ(GetExifView(whole).orientation, 3);
  EXPECT_EQ(GetExifView(whole).resolutionX, 300);
  BVArray<u8> changed = whole;
  changed[37] = 38;  // a second directory
  RemoveExifPreview(changed);
  EXPECT_EQ(changed.GetAt(37), 0);
  // Both resolutions are given although the block has just one entry for them, since SetExifView
  // changes neither unless both are above 0. The value is stored as 1505000 / 10000.
  SetExifView(changed, {5, 150.5, 150.5});
  EXPECT_EQ(GetExifView(changed).orientation, 5);
  EXPECT_EQ(GetExifView(changed).resolutionX, 150.5);
  // Cuts the block at every length. With 0 bytes SetExifView makes a new block, below 14 IsExif
  // turns it away, and from there on directories reach beyond the end.
  for (i32 size = 0; size < whole.GetCount(); ++size) {
    BVArray<u8> cut(kBig, size);
    SetExifView(cut, {2, 72, 72});
    RemoveExifPreview(cut);
    ParseExif(cut);
  }
  // The first four bytes stay whole, as IsExif would otherwise refuse the block and the code
  // behind it would not run. There is nothing to compare: the calls just have to return.
  for (i32 i = 4; i < whole.GetCount(); ++i) {
    for (const u8 value : {0x00, 0x7F, 0xFF}) {
      BVArray<u8> broken = whole;
      broken[i] = value;
      SetExifView(broken, {2, 72, 72});
      RemoveExifPreview(broken);
      ParseExif(broken);
    }
  }
}

}  // namespace
