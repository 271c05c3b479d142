// The "Decode" array of an image as tables, one for each channel, that rows of samples go through.
// It is built once for an image and only read afterwards: threads may share it.
#pragma once

#include "base/core/Array.h"
#include "base/core/Templates.h"

class PDFObj;

class ImageDecoder : public BVObject {
 public:
  BV_CLASS_NAME(ImageDecoder, BVObject)

  // The samples are of that colour type. With `isIndexed` they are positions in a palette, and the
  // array counts these. An array that does not fit the colour type changes nothing.
  ImageDecoder(const PDFObj& decode, u32 colorType, i32 bitsPerComponent, bool isIndexed);

  // Whether all samples stay as they are: then nobody need decode.
  bool IsIdentity() const { return isIdentity_; }
  // Interleaved samples, also in place; those of fewer than 8 bits have been spread over 0 to 255.
  // Only images of 16 bits have tables for such samples, which are in the byte order of this
  // machine; for others that is error 42.
  void Decode8(i32 count, const u8* src, u8* dst) const;
  void Decode16(i32 count, const u16* src, u16* dst) const;

 private:
  struct Channel {
    double first, last;      // what the array makes of the lowest and the highest sample
    double lowest, highest;  // the range of the colour type
    double rounding = 0;
  };
  template <class Sample>
  void AddTable(BVArray<Sample>& tables, const Channel& channel);

  i32 channels_ = 0;
  BVArray<u8> tables8_;    // 256 entries for each channel
  BVArray<u16> tables16_;  // 65536 for each
  bool isIdentity_ = true;
};

// What the samples of an image go through, by its "Decode" entry, which may be null, or by the
// range of a Lab space. Null when they stay as they are.
BVPtr<ImageDecoder> NewPDFImageDecoder(const PDFObj& decode, const PDFObj& space,
                                       i32 bitsPerComponent);

// Samples of 1, 2 or 4 bits, from the first bit of a byte on. They are spread over 0 to 255, but
// for positions in a palette.
void UnpackPDFSamples(const u8* packed, i64 count, i32 bitsPerComponent, bool isIndexed,
                      u8* samples);
