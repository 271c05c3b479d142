// The first image of a TIFF file, row by row, in the form that BVPixMap has for pixels. Any layout
// and compression that libtiff decodes; the memory it takes is that of a row, or of a row of tiles.
#pragma once

#include <memory>

#include "base/core/Array.h"
#include "color/space/InkColorSpace.h"

class BVStream;
class TiffFile;

struct TiffImageInfo {
  i32 width = 0, height = 0;
  u32 colorType = 0, dataType = 0;
  BVInkColorSpace names;         // of all channels; empty for a well-known colour type
  i32 processChannels = 0;       // those behind them are spot colours, masks or transparency
  bool hasTransparency = false;  // in the first of these
  u16 compression = 1;
  i32 orientation = 1;
  bool isLineArt = false;                   // one bit a sample
  double resolutionX = 0, resolutionY = 0;  // 0 when the file gives none
};

class TiffReader {
 public:
  // The stream is lent. Error 19 for what is no TIFF file, 10 for colours that nobody knows.
  // Photoshop stores the channels behind the process colours from full to none. With
  // `keepExtraChannels` they are taken as they are. Behind Lab they only count when asked for.
  TiffReader(BVStream* stream, bool keepExtraChannels, bool hasLabChannels);
  TiffReader(const TiffReader&) = delete;
  TiffReader& operator=(const TiffReader&) = delete;
  ~TiffReader();

  const TiffImageInfo& GetInfo() const { return info_; }
  BVArray<u8> GetTag(u32 tag) const;  // of bytes; empty when there is none
  // What the file tells about the picture and the camera, as other formats have it; empty when that
  // is nothing.
  BVArray<u8> GetExif() const;
  // Smaller copies of a picture and masks for it are none of their own.
  i32 CountPictures() const;
  bool HasLayers() const;  // those of Photoshop, which are not read
  // Rows that are packed together. Reading may begin at the first row of any such group.
  i32 GetGroupSize() const;
  // Bytes that reading takes for what is only unpacked as a whole: a tile, however few of its
  // pixels belong to the picture, or strips in LERC and WebP, one of each plane. 0 for other
  // strips.
  u64 GetWholeSize() const;
  // Whether real numbers for Lab are L, a and b themselves, and no parts of their range. Only the
  // pixels tell, and it may take all of them: it is found out once, or taken from another reader of
  // the file.
  bool HasRealLab();
  void SetRealLab(bool isReal);
  // Rows follow one another, but at the beginning of a group. Data that cannot be decoded are
  // error 19.
  void ReadRow(i32 row, u8* samples);
  // Hands on all samples in the runs that they are packed in (PackBits), and marks their end, as
  // RunLengthDecode of PDF wants it. False for a file that is packed otherwise, is damaged, or
  // whose samples PDF would take for other colours: what was written is of no use then.
  bool CopyRuns(BVStream& output) const;

 private:
  class Rows;
  struct Format;

  bool HasRunsForPDF() const;
  void ReadFormat();
  void ReadInfo();
  void ReadColors();
  bool IsFax() const;
  void CheckFaxSize() const;
  void CheckDataSize() const;
  void ReadInks();
  void AddExtraChannels(i32 extras);
  void ReadPalette();
  bool FindRealLab() const;
  template <class Sample>
  void FinishRow(Sample* samples) const;

  BVStream* stream_;
  std::unique_ptr<TiffFile> file_;
  std::unique_ptr<Format> format_;
  std::unique_ptr<Rows> rows_;
  TiffImageInfo info_;
};
