/*
 * Reads the rows of channels one after the other, whether plain, packed in runs or deflated, and
 * writes them plain or in runs. A reader goes through its stream once, so rows come out only in
 * the order in which they are stored. A writer leaves room for the lengths of the packed rows,
 * gathers rows, packs many at once on several threads, and fills in the lengths in Finish, which
 * has to follow the last row.
 */
#include "image/codec/PSDRows.h"

#include <algorithm>
#include <zlib.h>

#include "base/io/Filters.h"
#include "base/platform/Parallel.h"

namespace {

// Bytes of rows: all that wait, and those that one thread takes at a time.
constexpr u64 kPackedTogether = 8 << 20, kPackedByOne = 1 << 17;

[[noreturn]] void RaiseFormat(i32 line) {
  BVRaise(BVError::FormatErr, "PSDRows", line, "Bad pixels in a Photoshop file");
}

// How many bytes a packed one can stand for.
u64 GetBestPacking(u16 compression) {
  // Two packed bytes stand for a run of 128 at most, which makes 64 for each; 1032 is the limit of
  // deflate.
  return compression == kPSDPlain ? 1 : compression == kPSDPacked ? 64 : 1032;
}

// Deflated data out of a stream.
class Inflater {
 public:
  explicit Inflater(BVStream* stream) : stream_(stream) {
    if (inflateInit(&state_) != Z_OK) BVRaise(BVError::MemFullErr, "PSDRows", __LINE__);
  }
  // The state of zlib points back to its z_stream, and a copy would be ended twice.
  Inflater(const Inflater&) = delete;
  Inflater& operator=(const Inflater&) = delete;
  ~Inflater() { inflateEnd(&state_); }

  // Goes on where the last call stopped, with the input left in the buffer. The stream is read
  // ahead by up to 16384 bytes, so its position does not tell where the deflated data end.
  void Read(u8* bytes, u64 size) {
    while (size > 0) {
      if (state_.avail_in == 0) {
        state_.next_in = buffer_;
        state_.avail_in = static_cast<uInt>(stream_->Read(buffer_, sizeof buffer_));
        if (state_.avail_in == 0) RaiseFormat(__LINE__);
      }
      // The counters of zlib are narrower than u64, so larger sizes take several rounds.
      const uInt wanted = static_cast<uInt>(std::min<u64>(size, 1 << 30));
      state_.next_out = bytes;
      state_.avail_out = wanted;
      const int result = inflate(&state_, Z_NO_FLUSH);
      const uInt done = wanted - state_.avail_out;
      bytes += done;
      size -= done;
      // The deflated data may end only when the last wanted byte is there.
      if (result != Z_OK && (result != Z_STREAM_END || size > 0)) RaiseFormat(__LINE__);
    }
  }

 private:
  BVStream* stream_;
  z_stream state_ = {};
  u8 buffer_[1 << 14];
};

// Works in place from front to back, because each sample needs the finished one before it. Sums
// wrap: 10, 5, 250 become 10, 15, 9.
void AddDifferences(u8* row, u64 size, i32 depth) {
  if (depth == 8) {
    for (u64 i = 1; i < size; ++i) row[i] = static_cast<u8>(row[i] + row[i - 1]);
  } else if (depth == 16) {
    for (u64 i = 2; i + 1 < size; i += 2) {
      WriteU16(row + i, static_cast<u16>(ReadU16(row + i) + ReadU16(row + i - 2)));
    }
  } else {
    // The differences run through all bytes, first the highest of all samples, then the next.
    for (u64 i = 1; i < size; ++i) row[i] = static_cast<u8>(row[i] + row[i - 1]);
    // The copy is needed because the new order would overwrite bytes not yet moved. With two
    // samples, bytes 0, 2, 4, 6 make the first and 1, 3, 5, 7 the second.
    const std::vector<u8> bytes(row, row + size);
    const u64 samples = size / 4;
    for (u64 i = 0; i < samples * 4; ++i) row[i] = bytes[i % 4 * samples + i / 4];
  }
}

}  // namespace

// Finds how many planes fill `left` bytes exactly, the two for the compression included, and puts
// the stream back. The answer is 0 when nothing fits or the data are deflated. Plain planes of
// 5000 bytes in 15002 make 3.
i32 CountPSDPlanes(BVStream* stream, u64 left, i32 most, u64 rows, u64 rowSize, bool isLarge) {
  const u64 here = stream->Tell(), sizeOfSize = isLarge ? 4 : 2;
  const u16 compression = BVStream::ReadUInt16(stream, false);
  i32 planes = 0;
  if (compression == kPSDPlain) {
    const u64 plane = rows * rowSize;
    if (plane > 0 && left > 2 && (left - 2) % plane == 0) {
      planes = static_cast<i32>(std::min((left - 2) / plane, static_cast<u64>(most)));
    }
  } else if (compression == kPSDPacked) {
    // The lengths of all rows stand first.
    u64 size = 2;
    // Adds the lengths of one more plane until the sum meets `left`. With two rows and short
    // lengths, 10 and 12 bytes give 2 + 4 + 22 = 28; if `left` is 42, a second plane with 5 and 5
    // adds 14 and the answer is 2.
    for (i32 plane = 1; plane <= most && planes == 0 && size + rows * sizeOfSize <= left; ++plane) {
      for (u64 i = 0; i < rows; ++i) {
        size +=
            sizeOfSize + (isLarge ? BVStream::ReadUInt32(stream) : BVStream::ReadUInt16(stream));
      }
      if (size == left) planes = plane;
    }
  }
  stream->Seek(static_cast<i64>(here), BVStream::kFromStart);
  return planes;
}

// At most one of these is set, depending on the compression; plain rows need neither.
struct PSDRowReader::Unpacker {
  BVPtr<RunLengthDecode> runs;
  std::unique_ptr<Inflater> inflater;
};

PSDRowReader::PSDRowReader(BVStream* stream, u64 rows, u64 rowSize, i32 depth, bool isLarge)
    : stream_(stream),
      rowSize_(rowSize),
      depth_(depth),
      compression_(BVStream::ReadUInt16(stream)),
      unpacker_(std::make_unique<Unpacker>()) {
  const u64 here = stream->Tell();
  stream->Seek(0, BVStream::kFromEnd);
  const u64 left = stream->Tell() - here;
  stream->Seek(static_cast<i64>(here), BVStream::kFromStart);
  // Refuses sizes that even the best packing could not reach, before any row is read. In runs,
  // 1000 rows of 3000 bytes need at least 46875 bytes.
  if (left < rows * rowSize / GetBestPacking(compression_)) RaiseFormat(__LINE__);
  switch (compression_) {
    case kPSDPlain:
      break;
    case kPSDPacked:  // the lengths of the packed rows stand first
      stream->Seek(static_cast<i64>(rows * (isLarge ? 4 : 2)), BVStream::kFromHere);
      unpacker_->runs = BVNew<RunLengthDecode>();
      unpacker_->runs->SetStream(stream);
      break;
    case kPSDZip:
    case kPSDZipDifferences:
      unpacker_->inflater = std::make_unique<Inflater>(stream);
      break;
    default:
      RaiseFormat(__LINE__);
  }
}

PSDRowReader::~PSDRowReader() = default;

void PSDRowReader::ReadRow(u8* row) {
  if (compression_ == kPSDPlain) {
    BVStream::ReadBytes(stream_, rowSize_, row, true);
  } else if (compression_ == kPSDPacked) {
    // Runs carry their own ends, so the lengths skipped by the constructor are not needed here.
    u64 done = unpacker_->runs->Read(row, rowSize_);
    // A byte that means nothing in these files ends a read.
    while (done < rowSize_) {
      const u64 count = unpacker_->runs->Read(row + done, rowSize_ - done);
      // A read without any progress would otherwise repeat forever.
      if (count == 0) RaiseFormat(__LINE__);
      done += count;
    }
  } else {
    unpacker_->inflater->Read(row, rowSize_);
    if (compression_ == kPSDZipDifferences) AddDifferences(row, rowSize_, depth_);
  }
}

// `rows` counts the rows of all planes that follow. More than that would make Finish write lengths
// over the packed data behind the table.
PSDRowWriter::PSDRowWriter(BVStream* stream, u64 rows, u64 rowSize, bool isPacked, bool isLarge)
    : stream_(stream), rowSize_(rowSize), isPacked_(isPacked), isLarge_(isLarge) {
  BVStream::WriteUInt16(stream, isPacked ? kPSDPacked : kPSDPlain);
  if (!isPacked) return;
  table_ = stream->Tell();
  const std::vector<u8> empty(rows * (isLarge ? 4 : 2));
  BVStream::WriteBytes(stream, empty.data(), empty.size());
  sizes_.reserve(rows);
}

void PSDRowWriter::WriteRow(const u8* row) {
  if (!isPacked_) return BVStream::WriteBytes(stream_, row, rowSize_);
  waiting_.insert(waiting_.end(), row, row + rowSize_);
  if (waiting_.size() >= kPackedTogether) PackRows();
}

void PSDRowWriter::PackRows() {
  if (waiting_.empty()) return;
  const i64 rows = static_cast<i64>(waiting_.size() / rowSize_), before = std::ssize(sizes_);
  // Rows of 3000 bytes go 44 at a time; the added one keeps the piece from being 0 when a row is
  // longer than kPackedByOne.
  const i64 piece = static_cast<i64>(kPackedByOne / rowSize_ + 1);
  std::vector<BVBuffer> packed(static_cast<size_t>((rows + piece - 1) / piece));
  // Has to grow before the threads start, as each then writes only to its own places in sizes_ and
  // to its own buffer, without a lock.
  sizes_.resize(static_cast<size_t>(before + rows));
  ParallelFor(rows, piece, [&](i64 first, i64 end, i32) {
    BVBuffer& data = packed[static_cast<size_t>(first / piece)];
    for (i64 i = first; i < end; ++i) {
      const u64 start = data.GetSize();
      // An encoder for each row keeps runs from crossing into the next, and it is finished before
      // the length is taken.
      const auto runs = BVNew<RunLengthEncode>();
      runs->SetStream(&data);
      runs->Write(waiting_.data() + static_cast<u64>(i) * rowSize_, rowSize_);
      runs->Finish();
      sizes_[static_cast<size_t>(before + i)] = static_cast<u32>(data.GetSize() - start);
    }
  });
  // The buffers go out by index, so the rows keep their order whichever thread was done first.
  for (const BVBuffer& data : packed) {
    BVStream::WriteBytes(stream_, data.GetData(), data.GetSize());
  }
  waiting_.clear();
}

void PSDRowWriter::Finish() {
  if (!isPacked_) return;
  PackRows();
  // Taken after the last rows are packed, so that the stream ends up behind all data and the
  // caller can go on writing there.
  const u64 end = stream_->Tell();
  stream_->Seek(static_cast<i64>(table_), BVStream::kFromStart);
  for (const u32 size : sizes_) {
    if (isLarge_) {
      BVStream::WriteUInt32(stream_, size);
    } else {
      BVStream::WriteUInt16(stream_, static_cast<u16>(size));
    }
  }
  stream_->Seek(static_cast<i64>(end), BVStream::kFromStart);
}
