// What becomes of the images of a document: RGB and gray turn into CMYK, other colours stay.
#include "convert/pdf/Conversion_test.h"

namespace {

class Images : public PDFConversion {
 protected:
  // One image, the object 5, that the page paints.
  void ConvertImage(const std::string& entries, const std::string& data,
                    const Options& options = {}, const std::vector<std::string>& more = {}) {
    std::vector<std::string> objects = {
        MakeStreamObject("/Type/XObject/Subtype/Image" + entries, data)};
    objects.insert(objects.end(), more.begin(), more.end());
    Convert("9 0 0 9 0 0 cm /I Do", "/Resources<</XObject<</I 5 0 R>>>>", objects, options);
  }
  std::string Show(const PDFObj& value) {
    std::string text = result_->ObjectToString(value).CStr();
    for (char& c : text) c = c == '\n' ? ' ' : c;
    return text;
  }
  std::string GetSamples(u32 number = 5) {
    std::string text;
    for (const char c : ReadData(GetObject(number))) {
      text += (text.empty() ? "" : " ") + std::to_string(static_cast<u8>(c));
    }
    return text;
  }
};

TEST_F(Images, SamplesOfAllKinds) {
  const struct {
    const char* entries;
    std::string data;
    const char *space, *bits, *samples;
  } kCases[] = {
      {"/Width 2/Height 1/BitsPerComponent 8/ColorSpace/DeviceRGB",
       std::string("\xFF\0\0\0\xFF\0", 6), "/DeviceCMYK", "8", "0 255 255 0 255 0 255 0"},
      {"/Width 1/Height 2/BitsPerComponent 8/ColorSpace/DeviceGray/Decode[1 0]",
       std::string("\0\xFF", 2), "/DeviceCMYK", "8", "0 0 0 0 255 255 255 255"},
      // Rows end with a byte.
      {"/Width 3/Height 2/BitsPerComponent 1/ColorSpace/DeviceRGB",
       std::string("\x8E\x80\xFF\x80", 4), "/DeviceCMYK", "8",
       "0 255 255 0 255 0 0 0 0 255 0 0 0 0 0 0 0 0 0 0 0 0 0 0"},
      {"/Width 1/Height 1/BitsPerComponent 16/ColorSpace/DeviceRGB",
       std::string("\xFF\xFF\0\0\xFF\xFF", 6), "/DeviceCMYK", "16", "0 0 255 255 0 0 0 0"},
      // The colours of a palette are converted, and the positions in it stay.
      {"/Width 2/Height 1/BitsPerComponent 8/ColorSpace[/Indexed/DeviceRGB 1<FF000000FF00>]",
       std::string("\1\0", 2), "[ /Indexed /DeviceCMYK 1 <00ffff00ff00ff00>]", "8", "1 0"},
      {"/Width 1/Height 1/BitsPerComponent 8/ColorSpace/DeviceCMYK", "abcd", "/DeviceCMYK", "8",
       "97 98 99 100"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.entries);
    ConvertImage(c.entries, c.data);
    const PDFObj image = GetObject(5);
    EXPECT_EQ(Show(image.DictGet("ColorSpace"_pdf)), c.space);
    EXPECT_EQ(Show(image.DictGet("BitsPerComponent"_pdf)), c.bits);
    EXPECT_EQ(GetSamples(), c.samples);
    EXPECT_TRUE(image.DictGet("Decode"_pdf).IsNull());
  }
}

}  // namespace
