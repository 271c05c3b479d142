// CCITT fax data (Groups 3 and 4) as rows of packed pixels. The coded data are held as a whole, the
// pixels only a row at a time.
#pragma once

#include <memory>

#include "base/io/Stream.h"

class TiffFile;

// Pixels of a row. The library that decodes it keeps 16 bytes for each.
inline constexpr i32 kMaxFaxColumns = 1 << 20;

class FaxDecoder {
 public:
  struct Parameters {
    i32 columns = 1728;
    i32 rows = 0;
    i32 k = 0;                 // below 0 Group 4, 0 one-dimensional Group 3, above 0 mixed Group 3
    bool endOfLine = false;    // codes between the rows; data that begin with one have them anyway
    bool byteAligned = false;  // each row begins with a byte
  };

  // Reads all of the stream; more than `maxBytes` of coded data, or as many of pixels, are error 3,
  // as are sizes that no fax has.
  FaxDecoder(BVStream* stream, const Parameters& parameters, u64 maxBytes);
  FaxDecoder(const FaxDecoder&) = delete;
  FaxDecoder& operator=(const FaxDecoder&) = delete;
  ~FaxDecoder();

  u64 GetRowSize() const { return rowSize_; }
  // The next row, a set bit being black; false behind the last. Bad data are error 19. Rows behind
  // the end of the data are white, except when there was no row at all.
  bool ReadRow(u8* row);

 private:
  i32 rows_, row_ = 0;
  u64 rowSize_;
  bool dataEnded_ = false;
  BVBuffer file_;
  std::unique_ptr<TiffFile> tiff_;
};
