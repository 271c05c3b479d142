#include "pdf/filter/Crypt.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <sys/random.h>

namespace {

constexpr const char* kSource = "PDFEncryption";
// Most ciphered data are short strings, so that the first part of a stream is a small one.
constexpr u64 kFirstPart = 1 << 9, kPart = 1 << 14;

void CheckKey(i32 result) {
  if (result != 0) BVRaise(BVError::ArgErr, kSource, __LINE__, "An AES key has a wrong length");
}

}  // namespace

RC4Decode::RC4Decode(const BVArray<u8>& key) : key_(key) {
  RC4SetKey(state_, key_.GetData(), static_cast<u64>(key_.GetCount()));
}

void RC4Decode::SetStream(BVStream* stream, bool adopt) {
  BVFilter::SetStream(stream, adopt);
  RC4SetKey(state_, key_.GetData(), static_cast<u64>(key_.GetCount()));
}

u64 RC4Decode::Read(void* buffer, u64 size) {
  const u64 done = NeedStream()->Read(buffer, size);
  u8* bytes = static_cast<u8*>(buffer);
  RC4Crypt(state_, bytes, done, bytes);
  return done;
}

u64 RC4Decode::Write(const void* buffer, u64 size) {
  BVStream* stream = NeedStream();
  const u8* from = static_cast<const u8*>(buffer);
  u8 part[4096];
  for (u64 done = 0; done < size;) {
    const u64 count = std::min<u64>(size - done, sizeof part);
    RC4Crypt(state_, from + done, count, part);
    const u64 written = stream->Write(part, count);
    done += written;
    if (written < count) return done;
  }
  return size;
}

AESDecode::AESDecode(const BVArray<u8>& key) {
  CheckKey(AESSetDecryptKey(schedule_, key.GetData(), key.GetCount()));
}

void AESDecode::Reset() {
  heldSize_ = 0;
  started_ = dataEnded_ = false;
  partSize_ = kFirstPart;
}

bool AESDecode::Refill() {
  BVStream* stream = GetStream();
  if (!stream) BVRaise(BVError::ArgErr, kSource, 112);
  if (dataEnded_) return false;
  if (!started_) {
    started_ = true;
    const u64 count = stream->Read(chain_, sizeof chain_);
    if (count == 0) return false;
    if (count < sizeof chain_) BVRaise(BVError::IOErr, kSource, 148);
  }
  if (static_cast<u64>(data_.GetCount()) < partSize_ + 16) {
    data_.SetSizeUninitialized(static_cast<i32>(partSize_ + 16));
  }
  u8* data = data_.GetBuffer();
  std::memcpy(data, held_, heldSize_);
  const u64 count = stream->Read(data + heldSize_, partSize_);
  AESDecryptChain(schedule_, chain_, data + heldSize_, count / 16);
  u64 size = heldSize_ + count / 16 * 16;
  dataEnded_ = count < partSize_;
  if (!dataEnded_) {
    size -= 16;
    std::memcpy(held_, data + size, 16);
    heldSize_ = 16;
  } else if (size > 0) {
    size -= std::min<u64>(data[size - 1], 16);
  }
  partSize_ = kPart;
  SetOutput(data, size);
  return true;
}

AESEncode::AESEncode(const BVArray<u8>& key, const BVArray<u8>& startVector)
    : startVector_(startVector) {
  CheckKey(AESSetEncryptKey(schedule_, key.GetData(), key.GetCount()));
}

void AESEncode::Start() {
  if (!GetStream()) BVRaise(BVError::ArgErr, kSource, 35);
  if (started_) return;
  if (startVector_.GetCount() == 16) {
    std::memcpy(chain_, startVector_.GetData(), 16);
  } else if (getrandom(chain_, 16, 0) != 16) {
    BVError::ThrowSystemError(errno, "No random numbers");
  }
  BVStream::WriteBytes(GetStream(), chain_, 16);
  if (data_.IsEmpty()) data_.SetSizeUninitialized(kPart);
  started_ = true;
}

void AESEncode::WriteBlocks(u64 size) {
  AESEncryptChain(schedule_, chain_, data_.GetBuffer(), size / 16);
  BVStream::WriteBytes(GetStream(), data_.GetData(), size);
  filled_ = 0;
}

u64 AESEncode::Write(const void* buffer, u64 size) {
  Start();
  const u8* from = static_cast<const u8*>(buffer);
  for (u64 done = 0; done < size;) {
    const u64 count = std::min(size - done, kPart - filled_);
    std::memcpy(data_.GetBuffer() + filled_, from + done, count);
    filled_ += count;
    done += count;
    if (filled_ == kPart) WriteBlocks(kPart);
  }
  return size;
}

// The padding tells its own length, and so there is always some.
void AESEncode::FinishData() {
  Start();
  const u64 padding = 16 - filled_ % 16;
  std::memset(data_.GetBuffer() + filled_, static_cast<int>(padding), padding);
  WriteBlocks(filled_ + padding);
}
