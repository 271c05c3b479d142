#include "pdf/object/EncodeAhead.h"

#include <gtest/gtest.h>
#include <vector>

#include "pdf/object/Doc_test.h"

namespace {

// Says that it is a JPEG picture of 12 megapixels in several scans, and has one byte.
struct Picture : PDFMadeData {
  explicit Picture(u64 channels) : channels(channels) {}
  u64 GetSize() const override { return channels * kPixels; }
  u64 GetSourceSize() const override { return 3 * kPixels; }
  u64 GetMemory() const override { return 6 * kPixels; }
  bool PrepareForThread() override { return true; }
  bool CanSeek() override { return true; }
  void Seek(i64, u32) override {}
  u64 Tell() override { return 1; }
  u64 Read(void* buffer, u64) override {
    *static_cast<u8*>(buffer) = 0;
    isRead = true;
    return 1;
  }

  static constexpr u64 kPixels = 12'000'000;
  const u64 channels;
  bool isRead = false;
};

}  // namespace

TEST(PDFEncodeAhead, ProgressivePhotographsAreReadTogetherWhateverTheyBecome) {
  for (const u64 channels : {1, 3, 4}) {
    PDFDoc doc;
    const PDFObj dictionary = doc.ParseString("<</Filter/FlateDecode>>");
    const BVPtr<Picture> pictures[] = {BVNew<Picture>(channels), BVNew<Picture>(channels),
                                       BVNew<Picture>(channels)};
    std::vector<PDFObj> objects;  // own the streams
    PDFEncodeAhead streams;
    for (const BVPtr<Picture>& picture : pictures) {
      objects.push_back(doc.NewStream(false, {picture}, dictionary));
      streams.Add(objects.back().AsStream());
    }
    streams.Run();
    for (const BVPtr<Picture>& picture : pictures) EXPECT_TRUE(picture->isRead) << channels;
  }
}
