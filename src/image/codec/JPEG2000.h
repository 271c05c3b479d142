// JPEG 2000 images in memory: JP2 files and bare codestreams. What an image is can be told from its
// head; decoding gives interleaved samples. Bad data are error 42.
#pragma once

#include "base/core/Array.h"
#include "base/core/Types.h"

class BVStream;
struct opj_image;

struct JPEG2000Info {
  u32 width = 0, height = 0;
  u32 components = 0;        // colours only, a palette counted by what it stands for
  u32 bitsPerComponent = 0;  // as stored
  u32 colorType = 0;  // 'RGB ', 'GRAY', 'CMYK', 'Lab ', 'XYZ ', or 0 for what is none of them
  double resolutionX = 0, resolutionY = 0;  // dots per inch; 0 when the file gives none
  // Within the data; null without one.
  const u8* profile = nullptr;
  u64 profileSize = 0;
};

JPEG2000Info ReadJPEG2000Info(const u8* data, u64 size);

class JPEG2000Decoder {
 public:
  // Decodes the whole image. `maxMemory` bounds what that takes, `size` the data, which are not
  // needed afterwards.
  JPEG2000Decoder(const u8* data, u64 size, u64 maxMemory);
  JPEG2000Decoder(const JPEG2000Decoder&) = delete;
  JPEG2000Decoder& operator=(const JPEG2000Decoder&) = delete;
  ~JPEG2000Decoder();

  u32 GetWidth() const { return width_; }
  u32 GetHeight() const { return height_; }
  u32 GetComponents() const { return static_cast<u32>(planes_.GetCount()); }
  u32 GetBytesPerSample() const { return bytes_; }
  u64 GetRowSize() const { return u64{width_} * GetComponents() * bytes_; }

  // Samples take one byte, or two with the higher first where the image has more than 8 bits. With
  // `scale` they fill the range of these, else they stand as stored, as positions in a palette do.
  void ReadRow(u32 row, u8* samples, bool scale) const;

 private:
  opj_image* image_ = nullptr;
  u32 width_ = 0, height_ = 0;
  u32 bytes_ = 1;
  BVArray<i32> planes_;  // the image's components that are colours, in their order
};

struct JPEG2000Options {
  double rate = 0;      // part of the plain size that the packed data may take; 0 loses nothing
  bool isReal = false;  // the transform that packs better, and never gives back exactly what it got
  u32 bytesPerSample = 1;                   // two are in the byte order of this machine
  double resolutionX = 0, resolutionY = 0;  // dots per inch
  const u8* profile = nullptr;
  u64 profileSize = 0;
};

// Writes a JP2 file of interleaved samples. Colour types are 'RGB ', 'GRAY', 'CMYK', 'Lab '.
void WriteJPEG2000(BVStream* stream, const u8* samples, u32 width, u32 height, u32 components,
                   u32 colorType, const JPEG2000Options& options);
