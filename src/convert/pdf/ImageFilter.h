// Converts samples of images as a document has them: gray counts light, 16 bits begin with the
// higher byte, rows of fewer than 8 bits end with a byte. One thread at a time; the transform may
// use all cores.
#pragma once

#include <atomic>
#include <memory>

#include "base/core/Error.h"
#include "base/io/Filter.h"
#include "convert/pdf/ColorSpaces.h"
#include "image/PixelConverter.h"
#include "pdf/document/ImageDecoder.h"

// Whether an error ends the job, and is not about an image that cannot be read.
bool IsFatalForPDFImages(const BVError& error);

// Of 8 bits, interleaved, in the range of the space. The converted space tells what they become.
BVArray<u8> ConvertPDFSamples(const BVArray<u8>& samples, const PDFObj& space,
                              const PDFConvertedSpace& converted);

// What the samples of an image are, and what becomes of them.
struct PDFSampleConversion {
  i32 width = 0, height = 0;
  i32 bits = 8;                 // of each sample: 1, 2, 4, 8 or 16
  i32 resultBits = 8;           // or 16, for samples that have as many
  u32 type = 0;                 // the colour type; 0 for the one that the transform takes
  bool isIndexed = false;       // positions in a palette, of gray samples for all else
  BVPtr<BVTrafo> trafo;         // null leaves the colours as they are
  BVPtr<ImageDecoder> decoder;  // null takes samples as they stand
  // Set when samples are missing or cannot be read, whose pixels are white then. Without it they
  // are an error.
  std::shared_ptr<std::atomic<bool>> damage;
};

// Does the work in memory, for samples that were brought to the depth of the result.
class PDFSampleConverter {
 public:
  explicit PDFSampleConverter(const PDFSampleConversion& conversion);

  i32 GetSrcChannels() const { return converter_.GetSrcChannels(); }
  i32 GetDstChannels() const { return converter_.GetDstChannels(); }
  void Convert(i64 pixels, u8* src, u8* dst);  // the source is spent

 private:
  template <class Sample>
  void ConvertSamples(i64 pixels, Sample* src, Sample* dst);

  bool isWide_;
  BVPtr<ImageDecoder> decoder_;
  u32 type_;
  BVPixelConverter converter_;
};

// Delivers the converted samples of the inner stream, which has decoded ones. It never holds more
// than a band of them. Data that stop early are PDF error 18, unless the conversion takes them.
class PDFImageFilter : public BVFilter {
 public:
  explicit PDFImageFilter(const PDFSampleConversion& conversion);

  u64 Read(void* buffer, u64 size) override;
  void Seek(i64 offset, u32 origin) override;  // to the start
  bool CanSeek() override { return GetStream() && GetStream()->CanSeek(); }
  void SetStream(BVStream* stream, bool adopt = false) override;

 private:
  bool ConvertBand();
  i64 ReadBand();
  i64 ReadPackedBand(i64 pixels);
  void ReadSamples(u8* samples, i64 bytes);
  i64 ReadPortion(u8* samples, i64 bytes);

  const PDFSampleConversion conversion_;
  PDFSampleConverter converter_;
  const i64 pixels_;
  i64 bandPixels_;
  i64 done_ = 0;  // pixels
  BVArray<u8> packed_, samples_, converted_;
  u64 position_ = 0;  // in the converted samples
};
