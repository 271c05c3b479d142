/*
 * Buffers a stream for reading by the byte while keeping track of how far the stream itself has
 * run ahead. Fill decides at the first need of data whether the stream can step back, and the mode
 * holds until SetStream. The bytes from `next_` to `end_` are read but not taken; Tell subtracts
 * them and Sync returns them.
 */
#include "base/io/ByteReader.h"

#include <algorithm>

#include "base/io/Stream.h"

BVByteReader::~BVByteReader() {
  const BVErrorProbe probe;
  try {
    Sync();
  } catch (const BVError&) {  // a destructor has nobody to tell
  }
}

void BVByteReader::SetStream(BVStream* stream, bool ahead) {
  Sync();
  stream_ = stream;
  mode_ = ahead ? kAhead : kUnknown;
  next_ = end_ = buffer_;
}

u64 BVByteReader::Read(void* buffer, u64 size) {
  const u64 held = std::min(size, static_cast<u64>(end_ - next_));
  if (buffer && held > 0) std::memcpy(buffer, next_, held);
  next_ += held;
  if (held == size || !stream_) return held;
  // The remainder goes straight to the caller, past the buffer. A null buffer skips bytes.
  next_ = end_ = buffer_;
  return held + stream_->Read(buffer ? static_cast<u8*>(buffer) + held : nullptr, size - held);
}

void BVByteReader::Seek(i64 offset, u32 origin) {
  if (origin == BVStream::kFromHere && offset >= buffer_ - next_ && offset <= end_ - next_) {
    next_ += offset;
    return;
  }
  // The stream stands behind the held bytes, so a relative step is right only after they are given
  // back.
  if (origin == BVStream::kFromHere) Sync();
  next_ = end_ = buffer_;
  stream_->Seek(offset, origin);
}

u64 BVByteReader::Tell() {
  return stream_->Tell() - static_cast<u64>(end_ - next_);
}

void BVByteReader::Sync() {
  const i64 held = end_ - next_;
  // With 1024 bytes read and 24 taken, this goes back 1000.
  if (held > 0 && mode_ == kAhead) stream_->Seek(-held, BVStream::kFromHere);
  // Elsewhere a byte that cannot go back waits here for the next read.
  if (held > 0 && mode_ != kAhead && !StepBack()) return;
  next_ = end_ = buffer_;
}

bool BVByteReader::StepBack() {
  const BVErrorProbe probe;
  try {
    stream_->Seek(-1, BVStream::kFromHere);
    return true;
  } catch (const BVError&) {
    return false;
  }
}

bool BVByteReader::Fill() {
  if (!stream_) return false;
  next_ = end_ = buffer_;
  if (mode_ != kAhead) {
    end_ +=
        byteWise_ ? stream_->Read(buffer_, 1) : stream_->ReadWhatIsThere(buffer_, sizeof buffer_);
    if (mode_ == kByteWise || next_ == end_) return next_ < end_;
    // Some streams that claim to seek cannot go back, such as pipes.
    mode_ = stream_->CanSeek() && StepBack() ? kAhead : kByteWise;
    if (mode_ == kByteWise) return true;
    end_ = buffer_;
  }
  end_ += stream_->Read(buffer_, sizeof buffer_);
  return next_ < end_;
}
