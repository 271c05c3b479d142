/*
 * Passes data through stacks of streams in which one filter wraps the next. The base class refuses
 * to read, write, seek or tell with UndefProc, so a derived filter supports what it overrides.
 * SetStream attaches the inner stream and starts the filter's state afresh, and Finish travels
 * from the outer filter inwards.
 */
#include "base/io/Filter.h"

#include <algorithm>

#include "base/core/Progress.h"

u64 BVFilter::Read(void*, u64) {
  BVRaise(BVError::UndefProc, "Filter", __LINE__);
}

u64 BVFilter::Write(const void*, u64) {
  BVRaise(BVError::UndefProc, "Filter", __LINE__);
}

void BVFilter::Seek(i64, u32) {
  BVRaise(BVError::UndefProc, "Filter", __LINE__);
}

u64 BVFilter::Tell() {
  BVRaise(BVError::UndefProc, "Filter", __LINE__);
}

void BVFilter::SetStream(BVStream* stream, bool adopt) {
  stream_.Set(stream, adopt);
  finished_ = false;
}

void BVFilter::ReleaseStream() {
  stream_ = nullptr;
}

void BVFilter::Finish() {
  if (finished_) return;
  // Set before FinishData, so that no end mark is written twice if that throws and Finish is
  // called again.
  finished_ = true;
  // The remaining data go into the inner stream, which must therefore not be finished earlier.
  FinishData();
  if (BVFilter* inner = BVCast<BVFilter>(stream_.GetOrNull())) inner->Finish();
}

BVStream* BVFilter::NeedStream() {
  if (!stream_) BVRaise(BVError::PtrInvalid, "Filter", __LINE__);
  return stream_.GetOrNull();
}

void BVEncoder::SetStream(BVStream* stream, bool adopt) {
  Reset();
  BVFilter::SetStream(stream, adopt);
}

void BVEncoder::ReleaseStream() {
  Reset();
  BVFilter::ReleaseStream();
}

void BVProgressFilter::SetStream(BVStream* stream, bool adopt) {
  if (!stream) BVRaise(BVError::ArgErr, "ProgressFilter", __LINE__);
  BVNoFilter::SetStream(stream, adopt);
  bytesRead_ = 0;
  // The length is found by a trip to the end and back, so the inner stream must be able to seek.
  const u64 position = stream->Tell();
  stream->Seek(0, kFromEnd);
  length_ = stream->Tell();
  stream->Seek(static_cast<i64>(position), kFromStart);
}

u64 BVProgressFilter::Read(void* buffer, u64 size) {
  constexpr u64 kStep = 1000;
  if (!GetStream()) BVRaise(BVError::ArgErr, "ProgressFilter", __LINE__);
  const u64 done = GetStream()->Read(buffer, size);
  const u64 before = bytesRead_;
  bytesRead_ += done;
  // Reports when the count passes a multiple of 1000: from 900 to 1100 it does, from 1100 to 1900
  // not.
  if (progress_ && length_ > 0 && before / kStep != bytesRead_ / kStep) {
    // A reader may go over its data more than once.
    const double fraction = static_cast<double>(bytesRead_) / static_cast<double>(length_);
    progress_->SetProgress(std::min(fraction, 1.0));
  }
  return done;
}

void BVProgressFilter::Seek(i64 offset, u32 origin) {
  BVNoFilter::Seek(offset, origin);
  // A byte that is put back will be read again, and must not count twice.
  if (offset == -1 && origin == kFromHere && bytesRead_ > 0) --bytesRead_;
}

void BVSeekableStream::SetStream(BVStream* stream, bool adopt) {
  BVFilter::SetStream(stream, adopt);
  position_ = 0;
  hasLastByte_ = steppedBack_ = false;
}

u64 BVSeekableStream::Read(void* buffer, u64 size) {
  BVStream* inner = GetStream();
  if (!inner || size == 0) return 0;
  u8* bytes = static_cast<u8*>(buffer);
  u64 done = 0;
  // After "abc" and one step back the position is 2; reading two bytes gives the kept "c" and one
  // new byte, and the position is 4.
  if (steppedBack_) {
    bytes[done++] = lastByte_;
    steppedBack_ = false;
  }
  if (done < size) done += inner->Read(bytes + done, size - done);
  if (done > 0) {
    lastByte_ = bytes[done - 1];
    hasLastByte_ = true;
  }
  position_ += done;
  return done;
}

void BVSeekableStream::Seek(i64 offset, u32 origin) {
  if (offset != -1 || origin != kFromHere || steppedBack_ || !hasLastByte_) {
    BVRaise(BVError::ArgErr, "SeekableStream", __LINE__);
  }
  steppedBack_ = true;
  // A byte has been read since the last step back, so position_ is at least 1 and cannot wrap.
  --position_;
}

u64 BVEchoStream::Read(void* buffer, u64 size) {
  const u64 done = NeedStream()->Read(buffer, size);
  // Copies what was delivered, which may be less than `size`.
  if (echo_) WriteBytes(echo_.Get(), buffer, done);
  return done;
}

BVPrefixStream::BVPrefixStream(BVStream* inner, bool adopt, const BVString& prefix)
    : prefix_(prefix) {
  SetStream(inner, adopt);
}

u64 BVPrefixStream::Write(const void* buffer, u64 size) {
  BVStream* inner = NeedStream();
  const char* text = static_cast<const char*>(buffer);
  // Lines may be split over calls: with the prefix "> ", writing "a\nb" and then "c\n" gives ">
  // a\n> bc\n".
  for (const char *end = text + size, *next; text < end; text = next) {
    if (atLineStart_) inner->PutString(prefix_);
    const void* lineEnd = std::memchr(text, '\n', static_cast<u64>(end - text));
    atLineStart_ = lineEnd != nullptr;
    next = lineEnd ? static_cast<const char*>(lineEnd) + 1 : end;
    WriteBytes(inner, text, static_cast<u64>(next - text));
  }
  // Callers get the count of their own bytes, without the prefixes.
  return size;
}
