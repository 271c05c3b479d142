// Writes an image to a TIFF file of one page, row by row. Strips are packed on all cores, and come
// out as the library alone would write them. A file that is too long for the numbers of TIFF
// becomes BigTIFF, which fewer programs read.
#pragma once

#include <memory>
#include <vector>

#include "base/core/Array.h"
#include "base/core/Types.h"
#include "base/io/Stream.h"

class BVPixMap;
class TiffFile;

class TiffWriter {
 public:
  // Takes size, format and what stands beside the pixels from the image, which need not have any.
  // `compression` is a code of the format; where it does not suit the samples, LZW is used. Colours
  // that TIFF has no name for are error 10. With `namesInks` the inks behind CMYK are such by the
  // file's own list, and no channels for Photoshop. The stream and the image are lent. Tests have
  // shorter files become BigTIFF.
  TiffWriter(BVStream* stream, const BVPixMap& image, i32 compression, bool namesInks,
             u64 maxClassicSize = 0xF0000000);
  TiffWriter(const TiffWriter&) = delete;
  TiffWriter& operator=(const TiffWriter&) = delete;
  ~TiffWriter();

  void WriteRow(const u8* samples);
  bool PacksInParallel() const { return isPackedInParallel_; }
  void Finish();  // fewer rows than the image has are error 42

 private:
  // A strip stands between these places.
  struct Packed {
    BVBuffer data;
    u64 begin, end;
  };

  void Begin(i32 compression, bool isBig);
  void BecomeClassic();
  void SetColor();
  void SetExtraChannels(i32 process);
  void SetCompression(i32 compression);
  void SetAttachments();
  void SetExif(const BVArray<u8>& exif);
  template <class Sample>
  void PrepareRow(Sample* samples) const;
  void WriteBand();
  void PackStrip(u8* samples, u64 size, Packed& packed) const;
  void PackStripLZW(const u8* samples, u64 size, Packed& packed) const;
  u64 GetStripSize(i32 strip) const;

  BVStream* const stream_;
  const BVPixMap& image_;
  const bool namesInks_;
  const u64 maxClassicSize_;
  std::unique_ptr<TiffFile> file_;
  std::unique_ptr<u8[]> band_;  // rows of several strips that wait to be packed
  i32 bandRows_ = 0;
  std::vector<Packed> packed_;
  u64 rowSize_;
  i32 rowsPerStrip_ = 1, nextStrip_ = 0;
  i32 compression_ = 0;
  bool isPackedInParallel_ = false;
  i32 width_, height_, channels_, next_ = 0;
  u32 dataType_;
  i32 firstInverted_;  // from this channel on samples are stored from full to none
  i32 colors_ = 0;     // channels of gray, RGB or CMYK that others may follow
  bool isLab_ = false;
  bool hasExtraChannels_ = true;  // beside gray, RGB or CMYK
};
