/*
 * Decompresses and compresses zlib streams between a BVStream and fixed buffers. Decoding is
 * pulled: Refill runs inflate until 64 KB of output are full or the data end, and calls ReadInput
 * when zlib runs dry. Encoding is pushed: Write gathers small pieces, HandOn passes them to
 * DeflateBytes directly or through the pipe of the second thread, and past 1 MB BlockDeflate takes
 * over from zlib. A stream must be set before Write, and FinishData sends what still waits.
 */
#include "base/io/Flate.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <new>
#include <zlib.h>

#include "base/core/AskHost.h"
#include "base/core/Debug.h"

namespace {

constexpr i32 kInputSize = 1 << 14;
constexpr i32 kOutputSize = 1 << 16;
constexpr u64 kLongData = 1 << 20;

[[noreturn]] void Fail(i32 line, const char* message) {
  BVRaise(BVError::GeneralErr, "PDFFilter", line, message);
}

}  // namespace

FlateDecode::~FlateDecode() {
  FlateDecode::Reset();
}

void FlateDecode::Reset() {
  if (zlib_) inflateEnd(zlib_);
  delete zlib_;
  zlib_ = nullptr;
  dataEnded_ = false;
  damage_ = nullptr;
}

bool FlateDecode::ReadInput() {
  AskHost();  // packed data may hold nothing at all
  const u64 count = GetStream()->Read(input_.GetBuffer(), byteWise_ ? 1 : kInputSize);
  zlib_->next_in = input_.GetBuffer();
  zlib_->avail_in = static_cast<uInt>(count);
  return count > 0;
}

bool FlateDecode::Refill() {
  if (!GetStream()) BVRaise(BVError::ArgErr, "PDFFilter", 208);
  // The fault found in the last call is raised now, after the good output before it was handed
  // out.
  if (damage_) Fail(240, damage_);
  if (dataEnded_) return false;
  if (!zlib_) {
    zlib_ = new (std::nothrow) z_stream();
    if (!zlib_) BVRaise(BVError::MemFullErr, "PDFFilter", 276);
    if (inflateInit(zlib_) != Z_OK) Fail(286, zlib_->msg);
    input_.SetSizeUninitialized(kInputSize);
    output_.SetSizeUninitialized(kOutputSize);
  }
  zlib_->next_out = output_.GetBuffer();
  zlib_->avail_out = kOutputSize;
  // zlib may hold output from before, so that it comes first and input only when it asks for more.
  while (!dataEnded_) {
    // The first call finds no input and answers Z_BUF_ERROR, which is no failure: it leads on to
    // ReadInput.
    const int result = inflate(zlib_, Z_NO_FLUSH);
    if (result == Z_STREAM_END) {
      dataEnded_ = true;
    } else if (result == Z_DATA_ERROR) {
      // All data came before the checksum, and a fault in the last bytes costs no more than these.
      const char* message = zlib_->msg ? zlib_->msg : "";
      const bool isChecksum = std::strcmp(message, "incorrect data check") == 0;
      // A fault with input left, or with more to come from the stream, is real damage; without
      // either it counts as the end of the data.
      if (!isChecksum && (zlib_->avail_in > 0 || ReadInput())) {
        if (zlib_->avail_out == kOutputSize) Fail(240, message);
        damage_ = message;  // what came before it is good
        break;
      }
      BVDebug::Printf(BVDebug::kPDFEngine, "Bad end of Flate data: %s", message);
      dataEnded_ = true;
    } else if (result != Z_OK && result != Z_BUF_ERROR) {
      Fail(242, zlib_->msg);
    } else if (zlib_->avail_out == 0) {
      break;
    } else if (!ReadInput()) {
      // An inner stream without a single byte ends quietly, with no line in the log.
      if (zlib_->total_in > 0) {
        BVDebug::Write(BVDebug::kPDFEngine, "Flate data stop before their end");
      }
      dataEnded_ = true;
    }
  }
  SetOutput(output_.GetData(), kOutputSize - zlib_->avail_out);
  return true;
}

namespace {

// The memory of a compressor costs more time than a short stream, and documents have thousands of
// those: whoever is done leaves it here for the next one.
class IdleCompressor {
 public:
  ~IdleCompressor() { Put(nullptr); }

  // The exchange hands a compressor to one caller at most, even between threads; whoever gets null
  // makes a new one. Put ends the one that waited before, so no more than one is kept.
  z_stream* Take() { return state_.exchange(nullptr); }
  void Put(z_stream* state) {
    z_stream* const old = state_.exchange(state);
    if (old) deflateEnd(old);
    delete old;
  }

 private:
  std::atomic<z_stream*> state_{nullptr};
} idleCompressor;

}  // namespace

FlateEncode::~FlateEncode() {
  FlateEncode::Reset();
}

void FlateEncode::Reset() {
  // The pipe goes first, because its function works on `blocks_` and `zlib_`.
  pipe_ = nullptr;
  blocks_ = nullptr;
  if (zlib_) idleCompressor.Put(zlib_);
  zlib_ = nullptr;
}

void FlateEncode::SetStream(BVStream* stream, bool adopt) {
  BVEncoder::SetStream(stream, adopt);
  if (!stream) return;
  zlib_ = idleCompressor.Take();
  if (zlib_) {
    deflateReset(zlib_);
  } else {
    zlib_ = new (std::nothrow) z_stream();
    if (!zlib_) BVRaise(BVError::MemFullErr, "PDFFilter", 119);
    // deflateReset keeps these settings when a compressor is used again, so they must be the same
    // for all: a window of 32 KB with a zlib header, and the highest memory level.
    if (deflateInit2(zlib_, Z_DEFAULT_COMPRESSION, Z_DEFLATED, 15, 9, Z_DEFAULT_STRATEGY) != Z_OK) {
      // The message is read before the structure that points to it is deleted.
      const char* const message = zlib_->msg;
      delete zlib_;
      zlib_ = nullptr;  // nobody may take it for a compressor
      Fail(127, message);
    }
  }
  output_.SetSizeUninitialized(kOutputSize);
  input_.SetSizeUninitialized(kWaitingSize);
  pending_ = 0;
}

void FlateEncode::UseSecondThread() {
  pipe_ =
      std::make_unique<BVBytePipe>([this](const u8* data, u64 size) { DeflateBytes(data, size); });
}

// Page content comes in pieces of a few bytes, and each call of the compressor has its price.
u64 FlateEncode::Write(const void* buffer, u64 size) {
  if (!zlib_ || !GetStream()) BVRaise(BVError::ArgErr, "PDFFilter", 63);
  // What waits goes out before larger data, so the bytes keep their order. With 4000 waiting, 200
  // more do not fit into 4096: the 4000 are handed on and the 200 wait.
  if (size > kWaitingSize - pending_) DeflatePending();
  if (size > kWaitingSize) {
    HandOn(static_cast<const u8*>(buffer), size);
  } else if (size > 0) {
    std::memcpy(input_.GetBuffer() + pending_, buffer, size);
    pending_ += size;
  }
  return size;
}

void FlateEncode::DeflatePending() {
  HandOn(input_.GetData(), pending_);
  pending_ = 0;
}

void FlateEncode::HandOn(const u8* from, u64 size) {
  AskHost();
  pipe_ ? pipe_->Put(from, size) : DeflateBytes(from, size);
}

void FlateEncode::DeflateBytes(const u8* from, u64 size) {
  if (!blocks_ && zlib_->total_in + size > kLongData) {
    // The sync flush brings out all that zlib still holds and ends on a whole byte, so that
    // further blocks can follow. The checksum so far goes along, as the stream has one for all its
    // data.
    zlib_->avail_in = 0;
    Deflate(Z_SYNC_FLUSH);
    blocks_ = std::make_unique<BlockDeflate>(*GetStream(), static_cast<u32>(zlib_->adler));
  }
  if (blocks_) return blocks_->Write(from, size);
  for (u64 done = 0; done < size;) {
    const u64 count = std::min<u64>(size - done, 1 << 30);  // zlib counts in 32 bits
    zlib_->next_in = const_cast<u8*>(from + done);
    zlib_->avail_in = static_cast<uInt>(count);
    Deflate(Z_NO_FLUSH);
    done += count;
  }
}

void FlateEncode::FinishData() {
  if (!zlib_ || !GetStream()) BVRaise(BVError::ArgErr, "PDFFilter", 76);
  DeflatePending();
  // The second thread must be done before this one touches `blocks_` or `zlib_`.
  if (pipe_) pipe_->Finish();
  pipe_ = nullptr;
  if (blocks_) return blocks_->Finish();
  zlib_->next_in = nullptr;
  zlib_->avail_in = 0;
  Deflate(Z_FINISH);
}

void FlateEncode::Deflate(i32 flush) {
  // A full output buffer means there may be more to fetch. If it filled exactly, the next call
  // writes nothing and may answer Z_BUF_ERROR, which is therefore let pass.
  do {
    zlib_->next_out = output_.GetBuffer();
    zlib_->avail_out = kOutputSize;
    const int result = deflate(zlib_, flush);
    if (result == Z_NEED_DICT || result == Z_DATA_ERROR || result == Z_MEM_ERROR)
      Fail(102, zlib_->msg);
    const u64 count = kOutputSize - zlib_->avail_out;
    if (count) BVStream::WriteBytes(GetStream(), output_.GetData(), count);
  } while (zlib_->avail_out == 0);
  if (zlib_->avail_in > 0) Fail(109, zlib_->msg);
}
