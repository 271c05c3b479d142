#include "image/codec/Fax.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <tiffio.h>

#include "base/core/Debug.h"
#include "base/io/ReadAll.h"
#include "image/codec/TiffFile.h"

// The decoder belongs to a TIFF library, so that the data are dressed up as a file of one strip.

namespace {

struct Tag {
  u16 id, type;
  u32 count, value;
};

constexpr u16 kShort = 3, kLong = 4, kTags = 10;

struct Header {
  char order[2] = {'I', 'I'};
  u16 version = 42;
  u32 directory = 10;  // where tagCount stands
  u16 unused = 0;
  u16 tagCount = kTags;
  Tag tags[kTags];
  u32 nextDirectory = 0;
};
static_assert(sizeof(Header) == 12 + kTags * 12 + 4, "the file has no gaps");
static_assert(std::endian::native == std::endian::little, "the header says so");

// Eleven zeros and a 1: no run of pixels has such a code. More zeros may fill up the byte before.
bool BeginsWithEndOfLine(const u8* data, u64 size) {
  u64 zeros = 0;
  while (zeros < size * 8 && !(data[zeros / 8] << zeros % 8 & 0x80)) ++zeros;
  return zeros >= 11 && zeros < size * 8;
}

}  // namespace

FaxDecoder::FaxDecoder(BVStream* stream, const Parameters& parameters, u64 maxBytes)
    : rows_(parameters.rows), rowSize_((static_cast<u32>(parameters.columns) + u64{7}) / 8) {
  if (parameters.columns < 1 || parameters.columns > kMaxFaxColumns || parameters.rows < 1 ||
      rowSize_ * static_cast<u64>(parameters.rows) > maxBytes) {
    BVRaise(BVError::ArgErr, "Fax", __LINE__, "Invalid size of fax data");
  }
  if (parameters.k < 0 && parameters.byteAligned) {
    BVRaise(BVError::UndefProc, "Fax", __LINE__, "Byte-aligned Group 4 fax data");
  }
  file_.Write(nullptr, sizeof(Header));
  ReadAll(stream, file_, std::min<u64>(maxBytes, UINT32_MAX - sizeof(Header)));
  const u8* data = file_.GetData() + sizeof(Header);
  const u64 size = file_.GetSize() - sizeof(Header);
  dataEnded_ = size == 0;
  if (dataEnded_) return;

  const i32 k = parameters.k;
  const bool hasEnds = k > 0 || parameters.endOfLine || BeginsWithEndOfLine(data, size);
  const u32 columns = static_cast<u32>(parameters.columns), rows = static_cast<u32>(rows_);
  const u32 compression = k < 0     ? COMPRESSION_CCITTFAX4
                          : hasEnds ? COMPRESSION_CCITTFAX3
                                    : COMPRESSION_CCITTRLE;
  const Header header = {
      .tags = {{TIFFTAG_IMAGEWIDTH, kLong, 1, columns},
               {TIFFTAG_IMAGELENGTH, kLong, 1, rows},
               {TIFFTAG_BITSPERSAMPLE, kShort, 1, 1},
               {TIFFTAG_COMPRESSION, kShort, 1, compression},
               {TIFFTAG_PHOTOMETRIC, kShort, 1, PHOTOMETRIC_MINISWHITE},
               {TIFFTAG_STRIPOFFSETS, kLong, 1, sizeof(Header)},
               {TIFFTAG_SAMPLESPERPIXEL, kShort, 1, 1},
               {TIFFTAG_ROWSPERSTRIP, kLong, 1, rows},
               {TIFFTAG_STRIPBYTECOUNTS, kLong, 1, static_cast<u32>(size)},
               {TIFFTAG_GROUP3OPTIONS, kLong, 1, k > 0 ? GROUP3OPT_2DENCODING : 0u}}};
  std::memcpy(file_.GetData(), &header, sizeof header);
  file_.Seek(0, BVStream::kFromStart);

  tiff_ = std::make_unique<TiffFile>(&file_, "r");
  if (compression == COMPRESSION_CCITTRLE && !parameters.byteAligned) {
    TIFFSetField(tiff_->Get(), TIFFTAG_FAXMODE, FAXMODE_NORTC | FAXMODE_NOEOL);
  }
}

FaxDecoder::~FaxDecoder() = default;

bool FaxDecoder::ReadRow(u8* row) {
  if (row_ == rows_) return false;
  std::memset(row, 0, rowSize_);  // the library leaves the bits behind the last column alone
  if (!dataEnded_) {
    dataEnded_ = TIFFReadScanline(tiff_->Get(), row, static_cast<u32>(row_)) != 1;
    if (!tiff_->GetError().IsEmpty() || (dataEnded_ && row_ == 0)) tiff_->Raise("Fax", __LINE__);
    if (dataEnded_) BVDebug::Printf(BVDebug::kPixMap, "Fax data stop after %d rows", row_);
  }
  ++row_;
  return true;
}
