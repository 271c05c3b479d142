/*
 * Packs data as raw deflate blocks that are compressed in parallel and written in order, so that
 * together they read as one stream. Write gathers input and has DeflateWaiting pack it when 16
 * blocks are full; Finish packs the rest and adds the checksum. Each block is primed with up to 32
 * KiB of the data before it, which lets it refer back without waiting for its neighbour. The input
 * buffer therefore keeps that history in front of the waiting bytes.
 */
#include "base/io/BlockDeflate.h"

#include <algorithm>
#include <cstring>
#include <zlib.h>

#include "base/platform/Parallel.h"

namespace {

constexpr u64 kBlockSize = 1 << 18;
constexpr u64 kMostWaiting = 16 * kBlockSize;
constexpr u64 kHistorySize = 1 << 15;  // as far as zlib looks back

}  // namespace

struct BlockDeflate::Block {
  u32 checksum = 0;
  BVArray<u8> packed;

  void Deflate(const u8* history, u64 historySize, const u8* data, u64 size, bool isLast) {
    // Each block starts a checksum of its own; they are joined later, in order.
    checksum = static_cast<u32>(adler32(adler32(0, nullptr, 0), data, static_cast<uInt>(size)));
    z_stream state = {};
    // Negative window bits mean raw deflate, without a header or trailer that would break the
    // joined stream.
    if (deflateInit2(&state, Z_DEFAULT_COMPRESSION, Z_DEFLATED, -15, 9, Z_DEFAULT_STRATEGY) !=
        Z_OK) {
      BVRaise(BVError::MemFullErr, "PDFFilter", __LINE__);
    }
    if (historySize) deflateSetDictionary(&state, history, static_cast<uInt>(historySize));
    // Room for the marker of a sync flush. Output space must also be left over, as a full buffer
    // could mean an unfinished flush.
    constexpr uLong kEndMark = 16;
    packed.SetSizeUninitialized(
        static_cast<i32>(deflateBound(&state, static_cast<uLong>(size)) + kEndMark));
    state.next_in = const_cast<u8*>(data);
    state.avail_in = static_cast<uInt>(size);
    state.next_out = packed.GetBuffer();
    state.avail_out = static_cast<uInt>(packed.GetCount());
    const int result = deflate(&state, isLast ? Z_FINISH : Z_SYNC_FLUSH);
    const bool isDone = result == (isLast ? Z_STREAM_END : Z_OK) && state.avail_out > 0;
    packed.SetSize(packed.GetCount() - static_cast<i32>(state.avail_out));
    deflateEnd(&state);
    if (!isDone) BVRaise(BVError::GeneralErr, "PDFFilter", __LINE__);
  }
};

BlockDeflate::BlockDeflate(BVStream& output, u32 checksum) : output_(output), checksum_(checksum) {
  input_.SetSizeUninitialized(static_cast<i32>(kHistorySize + kMostWaiting));
}

BlockDeflate::~BlockDeflate() = default;

// A third of a page of text is bare paper. Such blocks are packed once; null for others.
const BlockDeflate::Block* BlockDeflate::FindEvenBlock(const u8* data) {
  const u8* const history = data - kHistorySize;
  // Comparing the bytes with themselves shifted by one proves them all equal. The history counts
  // too, since the packed block may refer to it; 32 KiB must stand before `data`.
  if (std::memcmp(history, history + 1, kHistorySize + kBlockSize - 1) != 0) return nullptr;
  if (!even_ || evenByte_ != *data) {
    even_ = std::make_unique<Block>();
    even_->Deflate(history, kHistorySize, data, kBlockSize, false);
    evenByte_ = *data;
  }
  return even_.get();
}

void BlockDeflate::Write(const u8* data, u64 size) {
  while (size > 0) {
    // A full buffer is packed only once more data come, so the end of the stream stays open for
    // Finish.
    if (waitingSize_ == kMostWaiting) DeflateWaiting(false);
    const u64 count = std::min(size, kMostWaiting - waitingSize_);
    std::memcpy(input_.GetBuffer() + historySize_ + waitingSize_, data, count);
    waitingSize_ += count;
    data += count;
    size -= count;
  }
}

void BlockDeflate::DeflateWaiting(bool isLast) {
  // 600000 bytes make three blocks, the last of 75712. Without any data one empty block still ends
  // the stream.
  const i32 count = std::max(static_cast<i32>((waitingSize_ + kBlockSize - 1) / kBlockSize), 1);
  const u8* const start = input_.GetData() + historySize_;
  BVArray<Block> blocks(count);
  Block* const items = blocks.GetBuffer();
  // The last block must finish the stream, which a stored even block does not do.
  const i32 whole = static_cast<i32>(waitingSize_ / kBlockSize) - (isLast ? 1 : 0);
  // The first block may lack a full history; later ones have a whole block before them.
  for (i32 i = historySize_ == kHistorySize ? 0 : 1; i < whole; ++i) {
    const Block* const even = FindEvenBlock(start + static_cast<u64>(i) * kBlockSize);
    if (even) items[i] = *even;
  }
  ParallelFor(count, 1, [&](i64 first, i64, i32) {
    if (!items[first].packed.IsEmpty()) return;
    const u64 offset = static_cast<u64>(first) * kBlockSize;
    const u64 history = std::min(historySize_ + offset, kHistorySize);
    items[first].Deflate(start + offset - history, history, start + offset,
                         std::min(kBlockSize, waitingSize_ - offset), isLast && first == count - 1);
  });
  for (i32 i = 0; i < count; ++i) {
    const u64 size = std::min(kBlockSize, waitingSize_ - static_cast<u64>(i) * kBlockSize);
    checksum_ =
        static_cast<u32>(adler32_combine(checksum_, items[i].checksum, static_cast<z_off_t>(size)));
    BVStream::WriteBytes(&output_, items[i].packed.GetData(),
                         static_cast<u64>(items[i].packed.GetCount()));
  }
  // The ranges can overlap when little was waiting.
  const u64 history = std::min(historySize_ + waitingSize_, kHistorySize);
  std::memmove(input_.GetBuffer(), start + waitingSize_ - history, history);
  historySize_ = history;
  waitingSize_ = 0;
}

void BlockDeflate::Finish() {
  DeflateWaiting(true);
  BVStream::WriteUInt32(&output_, checksum_);
}
