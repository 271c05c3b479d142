/*
 * Checks reading and writing of images on small documents that are built in memory. OpenImage
 * makes a document with one image, and ReadImage gives its pix map and mask; GetSamples turns
 * either sample size into plain integers for comparison. The first tests pin exact samples, masks
 * and error codes. The later ones write pix maps into documents and compare entries, or the
 * samples read again after saving.
 */
#include "pdf/document/ImageXObject.h"

#include "base/core/Error_test.h"
#include "color/space/ColorTypes.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/filter/Filter_test.h"
#include "pdf/object/Doc_test.h"

namespace {

using Samples = std::vector<int>;

template <class Sample>
Samples ToSamples(const BVPixMap& pixMap) {
  const Sample* samples = reinterpret_cast<const Sample*>(pixMap.LockRead());
  pixMap.UnlockData();
  // Takes the picture as one unbroken run, so it counts on rows that follow each other without
  // padding.
  const i32 count = pixMap.GetWidth() * pixMap.GetHeight() * pixMap.GetChannelCount();
  return Samples(samples, samples + count);
}

// Integers for both depths, so that a single table can hold the expected values.
Samples GetSamples(const BVPixMap& pixMap) {
  return pixMap.GetDataType() == BVPixMap::k16Bits ? ToSamples<u16>(pixMap) : ToSamples<u8>(pixMap);
}

BVPtr<PDFDoc> OpenImage(const std::string& entries, const std::string& data) {
  const BVPtr<PDFDoc> doc = BVNew<PDFDoc>();
  // The catalog is object 1 and the image object 2, hence MakeRef(2) throughout. An image added
  // later becomes object 3.
  doc->Open(MakeInput(MakePDF({"<</Type/Catalog>>", MakeStreamObject(entries, data)})));
  return doc;
}

struct Image {
  BVPtr<BVPixMap> pixMap;
  BVArray<u16> mask;
};

// The document is released on return, so the pix map and the mask have to stand on their own.
Image ReadImage(const std::string& entries, const std::string& data) {
  const BVPtr<PDFDoc> doc = OpenImage(entries, data);
  Image image;
  image.pixMap = ReadPDFImage(doc->MakeRef(2), image.mask);
  return image;
}

// Expected values can be worked out by hand. In the first case a row of 10 bits takes 2 bytes: A5
// 40 is 1010 0101 01, which gives 255 0 255 0 0 255 0 255 0 255, and the last six bits are
// padding. The second row starts at the next byte.
TEST(PDFImage, SamplesOfAllKinds) {
  const struct {
    const char* entries;
    // Not a plain literal pointer, because some data contain a zero byte. Those are built with an
    // explicit length, or they would end at the zero.
    std::string data;
    u32 type;
    // As the pix map has them, after Decode and the palette. With 16 bits and Decode [1 0], 0x1234
    // turns into 0xFFFF - 0x1234 = 0xEDCB. In Lab without a range, 0xFF means 100 and is stored as
    // 100 + 128 = 228, and 0 means -100 and is stored as 28.
    Samples samples;
    // Empty where the entries have no Mask. Limits are scaled like samples, so 1 and 2 of 2 bits
    // are expected as 85 and 170.
    Samples mask;
  } kCases[] = {
      {"/Width 10/Height 2/BitsPerComponent 1/ColorSpace/DeviceGray",
       "\xA5\x40\x01\x80",
       kColorGray,
       {255, 0, 255, 0, 0, 255, 0, 255, 0, 255, 0, 0, 0, 0, 0, 0, 0, 255, 255, 0},
       {}},
      {"/Width 1/Height 2/BitsPerComponent 2/ColorSpace/DeviceRGB",
       "\x1B\xE4",
       kColorRGB,
       {0, 85, 170, 255, 170, 85},
       {}},
      {"/Width 3/Height 1/BitsPerComponent 4/ColorSpace/DeviceGray",
       "\x5F\x0F",
       kColorGray,
       {85, 255, 0},
       {}},
      {"/Width 2/Height 1/BitsPerComponent 16/ColorSpace/DeviceGray",
       "\x12\x34\xFF\xFE",
       kColorGray,
       {0x1234, 0xFFFE},
       {}},
      {"/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceCMYK/Decode[1 0 1 0 1 0 1 0]"
       "/Mask[1 2 3 4 5 6 7 8]",
       "\x01\x02\x03\x04",
       kColorCMYK,
       {254, 253, 252, 251},
       {253, 254, 251, 252, 249, 250, 247, 248}},
      {"/Width 1/Height 1/BitsPerComponent 2/ColorSpace/DeviceGray/Mask[1 2]",
       "\x40",
       kColorGray,
       {85},
       {85, 170}},
      {"/Width 1/Height 1/BitsPerComponent 16/ColorSpace/DeviceGray/Decode[1 0]",
       "\x12\x34",
       kColorGray,
       {0xEDCB},
       {}},
      {"/Width 2/Height 1/BitsPerComponent 8/ColorSpace[/Indexed/DeviceRGB 2(abcdefghi)]"
       "/Mask[1 2]",
       std::string("\x02\x00", 2),
       kColorRGB,
       {'g', 'h', 'i', 'a', 'b', 'c'},
       {'d', 'g', 'e', 'h', 'f', 'i'}},
      {"/Width 4/Height 1/BitsPerComponent 2/ColorSpace[/Indexed/DeviceGray 3(abcd)]",
       "\x1B",
       kColorGray,
       {'a', 'b', 'c', 'd'},
       {}},
      // Behind the palette there is its last colour.
      {"/Width 4/Height 1/BitsPerComponent 2/ColorSpace[/Indexed/DeviceGray 1(abcd)]",
       "\x1B",
       kColorGray,
       {'a', 'b', 'b', 'b'},
       {}},
      {"/Width 4/Height 1/BitsPerComponent 2/ColorSpace[/Indexed/DeviceGray 3(abcd)]/Decode[3 0]",
       "\x1B",
       kColorGray,
       {'d', 'c', 'b', 'a'},
       {}},
      {"/Width 2/Height 1/BitsPerComponent 4/ColorSpace[/Indexed/DeviceGray 15(0123456789abcdef)]"
       "/Decode[15 0]",
       "\x1B",
       kColorGray,
       {'e', '4'},
       {}},
      // Lab without a range goes from -100 to 100, with the usual one samples stay as they are.
      {"/Width 1/Height 1/BitsPerComponent 8/ColorSpace[/Lab<</WhitePoint[1 1 1]>>]",
       std::string("\x80\xFF\x00", 3),
       kColorLab,
       {128, 228, 28},
       {}},
      {"/Width 1/Height 1/BitsPerComponent 8/ColorSpace[/Lab<</Range[-128 127 -128 127]>>]",
       "\x80\xFF\x80",
       kColorLab,
       {128, 255, 128},
       {}},
      // Rows that are missing are black, but for images of 8 bits and more.
      {"/Width 3/Height 2/BitsPerComponent 4/ColorSpace/DeviceGray",
       "\xFF",
       kColorGray,
       {255, 255, 0, 0, 0, 0},
       {}},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.entries);
    const Image image = ReadImage(c.entries, c.data);
    // The lines below dereference the pix map. A failure here ends the whole test, so later cases
    // do not run.
    ASSERT_TRUE(image.pixMap);
    EXPECT_EQ(image.pixMap->GetColorType(), c.type);
    EXPECT_EQ(GetSamples(*image.pixMap), c.samples);
    EXPECT_EQ(Samples(image.mask.begin(), image.mask.end()), c.mask);
  }
}

TEST(PDFImage, WhatIsNotRead) {
  // Cases that name Width, Height or BitsPerComponent again rely on the later entry taking the
  // place of this one.
  const std::string start = "/Width 2/Height 1/BitsPerComponent 8";
  // The huge pictures have only two bytes of data. The one of 1 bit matters most: ReadRow would
  // fill its short rows with zeros, so only CheckData can refuse it.
  const struct {
    const char* entries;
    // 0 stands for no error at all: the image is then simply not read, and the pix map is null.
    i32 error;
  } kCases[] = {
      {"/ImageMask true", 0},
      {"/ColorSpace/Pattern", 0},
      {"/ColorSpace[/Indexed/Pattern 1(ab)]", 0},
      {"/ColorSpace/DeviceRGB", BVError::FormatErr},
      {"", BVError::PDFError},
      {"/ColorSpace[/Indexed/DeviceGray 1(ab)]/BitsPerComponent 16", BVError::UndefProc},
      {"/ColorSpace/DeviceGray/BitsPerComponent/None", BVError::PDFError},
      {"/ColorSpace/DeviceGray/BitsPerComponent 0", BVError::PDFError},
      {"/ColorSpace/DeviceGray/BitsPerComponent 40", BVError::PDFError},
      {"/ColorSpace/DeviceGray/Width 0", BVError::FormatErr},
      {"/ColorSpace/DeviceGray/Width -7", BVError::FormatErr},
      {"/ColorSpace/DeviceGray/Width 2147483647", BVError::FormatErr},
      {"/ColorSpace/DeviceCMYK/Width 200000/Height 200000", BVError::FormatErr},
      {"/ColorSpace/DeviceGray/BitsPerComponent 1/Width 200000/Height 200000", BVError::FormatErr},
      {"/ColorSpace/DeviceGray/Filter/JPXDecode", BVError::GeneralErr},
      {"/ColorSpace/DeviceGray/Filter/JBIG2Decode", BVError::PDFError},
  };
  for (const auto& c : kCases) {
    // Declared outside the macro, so that it can still be looked at after an error. If ReadImage
    // throws, nothing is assigned and both members stay empty.
    Image image;
    EXPECT_ERROR(c.error, image = ReadImage(start + c.entries, "\x01\x05")) << c.entries;
    EXPECT_FALSE(image.pixMap) << c.entries;
    EXPECT_TRUE(image.mask.IsEmpty()) << c.entries;
  }
}

// Masks have no colour space that tells how long a row is.
TEST(PDFImage, FaxMaskWithoutRows) {
  const BVPtr<PDFDoc> doc = OpenImage(
      "/ImageMask true/Width 100/Height 20/Filter/CCITTFaxDecode/DecodeParms<</K -1/Columns 100>>",
      ReadFixture("fax.g4"));
  // 100 columns of 1 bit take 13 bytes a row, so the 20 rows of Height make 260 bytes.
  EXPECT_EQ(ReadData(doc->MakeRef(2)).size(), 20u * 13);
}

// They say more of themselves than the document does.
TEST(PDFImage, JPEG2000) {
  const std::string size = "/Filter/JPXDecode/Width 17/Height 11";
  const std::string wide = ReadFixture("gray12.jp2"), rgb = ReadFixture("rgb8.jp2");
  // There is no ColorSpace entry, so the space comes from the data. The depth does too, which is
  // why 8 in the document still gives 16 bits.
  EXPECT_EQ(ReadImage(size + "/BitsPerComponent 8", wide).pixMap->GetDataType(), BVPixMap::k16Bits);
  EXPECT_EQ(ReadImage(size + "/ColorSpace/DeviceRGB", rgb).pixMap->GetColorType(), kColorRGB);
  // Three components do not fit a space that has one.
  EXPECT_ERROR(BVError::FormatErr, ReadImage(size + "/ColorSpace/DeviceGray", rgb));
  // The space would do here, but the height in the data is 11 and not 12.
  EXPECT_ERROR(BVError::FormatErr, ReadImage("/Filter/JPXDecode/Width 17/Height 12", rgb));
}

BVPtr<BVPixMap> MakePixMap(u32 type, u32 dataType) {
  const BVPtr<BVPixMap> pixMap = BVNew<BVPixMap>();
  pixMap->Create(20, 20, type, dataType);
  u8* const bytes = pixMap->LockWrite();
  // A fixed pattern that varies from byte to byte (0, 8, 30, 66 and so on), so that swapped bytes
  // or shifted rows would show in the comparison.
  for (u64 i = 0; i < pixMap->GetRowOffset(20); ++i) bytes[i] = static_cast<u8>(i * i * 7 + i);
  pixMap->UnlockData();
  return pixMap;
}

TEST(PDFImage, WrittenAndReadAgain) {
  const struct {
    u32 type, dataType;
    const char* colorSpace;
    const char* filter;
    // Both ways of keeping samples are covered. The 400 bytes of the gray picture stay in memory
    // under 10000, -1 means no limit, and 0 and 100 are too little for their pictures and lead to
    // a temporary file.
    i32 memoryLimit;
  } kCases[] = {
      {kColorGray, BVPixMap::k8Bits, "null", "null", 10000},
      {kColorRGB, BVPixMap::k16Bits, "null", "/FlateDecode", -1},
      {kColorCMYK, BVPixMap::k16Bits, "null", "/FlateDecode", 100},
      {kColorRGB, BVPixMap::k8Bits, "null", "[/ASCIIHexDecode/FlateDecode]", 0},
      {kColorLab, BVPixMap::k8Bits,
       "[/Lab<</WhitePoint[0.9642 1 0.825]/Range[-128 127 -128 127]>>]", "/FlateDecode", 100},
  };
  for (const auto& c : kCases) {
    const BVPtr<BVPixMap> pixMap = MakePixMap(c.type, c.dataType);
    const Samples original = GetSamples(*pixMap);
    // Once as a new image, once in place of another one.
    for (const bool isNew : {true, false}) {
      // The old entries contradict the new picture on purpose. Decode [1 0] would invert the
      // samples if it were left in place.
      const BVPtr<PDFDoc> doc =
          OpenImage("/Width 1/Height 1/ColorSpace/DeviceGray/Decode[1 0]/DecodeParms null", "a");
      PDFImageOptions options;
      options.colorSpace = doc->ParseString(c.colorSpace);
      options.filter = doc->ParseString(c.filter);
      options.memoryLimit = c.memoryLimit;
      // Two values for each channel, the only count for which a mask is written.
      const BVArray<u16> mask(2 * pixMap->GetChannelCount(), 7);
      const PDFObj image =
          WritePDFImage(*pixMap, mask, doc.Get(), isNew ? PDFObj() : doc->MakeRef(2), options);
      EXPECT_EQ(image.GetObjNum(), isNew ? 3u : 2u);
      // Writing must leave the source as it was, also where 16-bit samples change their byte order
      // on the way out.
      EXPECT_EQ(GetSamples(*pixMap), original);

      const BVPtr<BVBuffer> file = BVNew<BVBuffer>();
      // The image is read from a saved and reopened document, so the filters have to encode and
      // decode the samples as well.
      doc->Save(file.Get());
      const BVPtr<PDFDoc> saved = BVNew<PDFDoc>();
      saved->Open(file);
      BVArray<u16> savedMask;
      const BVPtr<BVPixMap> copy = ReadPDFImage(saved->MakeRef(image.GetObjNum()), savedMask);
      EXPECT_EQ(copy->GetColorType(), c.type);
      EXPECT_EQ(GetSamples(*copy), original);
      EXPECT_EQ(savedMask.GetCount(), mask.GetCount());
    }
  }
}

TEST(PDFImage, EntriesFollowThePicture) {
  const BVPtr<PDFDoc> doc = OpenImage("/ColorSpace/DeviceRGB/Mask[1 2 3 4 5 6]", "");
  const PDFObj image = doc->MakeRef(2);
  PDFImageOptions options;
  options.filter = doc->ParseString("[/FlateDecode/DCTDecode]");
  options.quality = 75;
  // Six values would suit three channels, but the picture below has four. The new mask is
  // therefore not written, and the old one has to go.
  const BVArray<u16> mask(6, 9);
  WritePDFImage(*MakePixMap(kColorCMYK, 0), mask, doc.Get(), image, options);
  EXPECT_TRUE(image.DictGet("ColorSpace"_pdf).IsName("DeviceCMYK"_pdf));
  EXPECT_TRUE(image.DictGet("_BV_DCTQUALITY"_pdf).IsIntValue(75));
  EXPECT_FALSE(image.DictHas("Mask"_pdf));  // none for four channels
  // No device has these colours.
  EXPECT_ERROR(BVError::ArgErr, WritePDFImage(*MakePixMap(kColorLab, 0), {}, doc.Get(), image, {}));
  // The missing document is reported before anything else, although Lab goes without a device
  // space here too.
  EXPECT_ERROR(BVError::PtrInvalid,
               WritePDFImage(*MakePixMap(kColorLab, 0), {}, nullptr, image, options));
}

}  // namespace
