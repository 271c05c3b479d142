// Fax data as packed pixels, 1 bit each.
#pragma once

#include <memory>

#include "base/core/Array.h"
#include "base/io/BufferedDecoder.h"

class FaxDecoder;

class CCITTFaxDecode : public BufferedDecoder {
 public:
  BV_CLASS_NAME(CCITTFaxDecode, BVFilter)

  CCITTFaxDecode();
  ~CCITTFaxDecode() override;

  // `k` is below 0 for Group 4, 0 for one-dimensional and above 0 for mixed Group 3 data. Set bits
  // are black, or white with `invert`. The last two say what the data declare: codes at the end of
  // the rows, and rows that begin with a byte.
  void SetParameters(i32 columns, i32 rows, i32 k, bool invert, bool endOfLine = false,
                     bool byteAligned = false);

 protected:
  bool Refill() override;
  void Reset() override;

 private:
  std::unique_ptr<FaxDecoder> decoder_;
  i32 columns_ = 0, rows_ = 0, k_ = 0;
  bool invert_ = false, endOfLine_ = false, byteAligned_ = false;
  BVArray<u8> row_;
};
