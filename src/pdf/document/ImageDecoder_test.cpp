/*
 * Builds decoders from arrays in PDF syntax and compares what they make of a few samples, in
 * place, with numbers worked out beforehand. One test covers 8 bits with several colour types, the
 * other 16 bits and the errors.
 */
#include "pdf/document/ImageDecoder.h"

#include "base/core/Error_test.h"
#include "color/space/ColorTypes.h"
#include "pdf/object/Doc.h"

namespace {

TEST(ImageDecoder, Samples) {
  const struct {
    const char* decode;
    u32 type;
    i32 bits;
    bool isIndexed;
    bool isIdentity;
    BVArray<u8> in, out;
  } kCases[] = {
      {"[0 1]", kColorGray, 8, false, true, {}, {}},
      {"[0 1]", kColorGray, 16, false, true, {}, {}},
      {"[1 0]", kColorGray, 8, false, false, {0, 255, 43}, {255, 0, 211}},
      {"[0 0.5 1 0 0 1]", kColorRGB, 8, false, false, {200, 200, 200}, {100, 55, 200}},
      {"[0 15]", kColorGray, 4, true, false, {0, 1, 7, 15, 255}, {0, 1, 7, 15, 255}},
      {"[15 0]", kColorGray, 4, true, false, {0, 255}, {255, 0}},
      {"[0 1 0 1]", kColorGray, 8, false, true, {}, {}},
      {"[0]", kColorGray, 8, false, true, {}, {}},
      {"[-5 9]", kColorGray, 8, false, false, {0, 255}, {0, 255}},
      {"[0 100 -128 127 -128 127]", kColorLab, 8, false, true, {}, {}},
      {"[0 100 -100 100 -100 100]", kColorLab, 8, false, false, {9, 128, 255}, {9, 128, 228}},
  };
  PDFDoc doc;
  // For Lab with -100 to 100, sample 255 means 100, which is 228 steps above -128. With "[-5 9]"
  // both ends are cut off to 0 and 255. Identities list no samples, so only the flag is checked
  // for them.
  for (const auto& c : kCases) {
    const ImageDecoder decoder(doc.ParseString(c.decode), c.type, c.bits, c.isIndexed);
    EXPECT_EQ(decoder.IsIdentity(), c.isIdentity) << c.decode;
    BVArray<u8> samples = c.in;
    const i32 channels = c.type == kColorGray ? 1 : 3;
    decoder.Decode8(samples.GetCount() / channels, samples.GetData(), samples.GetBuffer());
    for (i32 i = 0; i < samples.GetCount(); ++i) EXPECT_EQ(samples[i], c.out[i]) << c.decode;
  }
}

TEST(ImageDecoder, WideSamples) {
  PDFDoc doc;
  const PDFObj decode = doc.ParseString("[1 0]");
  u16 samples[] = {0, 65535, 1000};
  const ImageDecoder decoder(decode, kColorGray, 16, false);
  decoder.Decode16(3, samples, samples);
  EXPECT_EQ(samples[0], 65535);
  EXPECT_EQ(samples[1], 0);
  // Fractions are dropped when the table is built, which may cost one step.
  EXPECT_NEAR(samples[2], 64535, 1);
  EXPECT_ERROR(BVError::GeneralErr,
               ImageDecoder(decode, kColorGray, 8, false).Decode16(3, samples, samples));
  // A name is no array and raises, whereas an array of the wrong length is passed over.
  EXPECT_ERROR(BVError::PDFError, ImageDecoder("None"_pdf, kColorGray, 8, false));
}

}  // namespace
