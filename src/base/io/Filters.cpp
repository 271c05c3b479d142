#include "base/io/Filters.h"

#include <algorithm>

namespace {

constexpr i32 kLineLength = 80;

// Gathers what an encoder writes, so that the inner stream gets it in large pieces. Whoever uses
// one calls Flush last; its destructor writes nothing.
class Output {
 public:
  explicit Output(BVStream* stream) : stream_(stream) {}

  // Room for so many bytes; Advance says how many were used.
  u8* Reserve(u64 count) {
    if (used_ + count > sizeof bytes_) Flush();
    return bytes_ + used_;
  }
  void Advance(u64 count) { used_ += count; }
  void Put(u8 byte) {
    *Reserve(1) = byte;
    Advance(1);
  }
  void Flush() {
    BVStream::WriteBytes(stream_, bytes_, used_);
    used_ = 0;
  }

 private:
  BVStream* stream_;
  u64 used_ = 0;
  u8 bytes_[4096];
};

bool IsWhiteSpace(i32 byte) {
  return byte == ' ' || byte == '\n' || byte == '\r' || byte == '\t' || byte == '\f' || byte == 0;
}

}  // namespace

void BVByteDecoder::SetStream(BVStream* stream, bool adopt) {
  input_.SetStream(nullptr);
  BVFilter::SetStream(stream, adopt);
  input_.SetStream(stream);
  Reset();
}

void BVByteDecoder::ReleaseStream() {
  input_.SetStream(nullptr);
  BVFilter::ReleaseStream();
}

BVStream* BVByteDecoder::GetStream() {
  input_.Sync();
  return BVFilter::GetStream();
}

void ASCII85Decode::Reset() {
  endSeen_ = inputEnded_ = invalid_ = false;
  count_ = next_ = 0;
}

void ASCII85Decode::Fail(const BVString& text) {
  invalid_ = true;
  BVRaise(BVError::DecodeErr, "ASCII85Decode", __LINE__, ("ASCII85Decode: " + text).CStr());
}

// Decodes one group of up to four bytes; none come at the end.
void ASCII85Decode::Decode() {
  count_ = next_ = 0;
  if (endSeen_ || inputEnded_) return;
  u32 value = 0;
  i32 digits = 0;
  while (digits < 5) {
    const i32 byte = input_.Get();
    if (byte >= '!' && byte <= 'u') {
      value = value * 85 + static_cast<u32>(byte - '!');
      ++digits;
    } else if (byte == 'z') {
      if (digits > 0) Fail("z in the middle of a group");
      digits = 5;
    } else if (byte == '~') {
      if (input_.Get() != '>') Fail("~ not followed by >");
      endSeen_ = true;
      input_.Sync();
      break;
    } else if (byte < 0) {
      inputEnded_ = true;
      break;
    } else if (!IsWhiteSpace(byte)) {
      Fail(BVString::Format("Invalid character %d", byte));
    }
  }
  if (digits == 0) return;
  if (digits == 1) Fail("Final partial group contains only 1 char");
  for (i32 i = digits; i < 5; ++i) value = value * 85 + 84;
  value = SwapBytes32(value);
  std::memcpy(decoded_, &value, 4);
  count_ = digits - 1;
}

u64 ASCII85Decode::Read(void* buffer, u64 size) {
  NeedStream();
  if (next_ == count_) {
    if (endSeen_) return 0;
    if (inputEnded_ || invalid_) BVRaise(BVError::EOFReached, "ASCII85Decode", __LINE__);
  }
  u8* bytes = static_cast<u8*>(buffer);
  for (u64 done = 0;;) {
    while (next_ < count_ && done < size) bytes[done++] = decoded_[next_++];
    if (done == size) return done;
    Decode();
    if (count_ == 0) return done;
  }
}

// The value of the next digit; 0 where there is none, and the reason is noted.
u8 ASCIIHexDecode::GetDigit() {
  for (;;) {
    const i32 byte = input_.Get();
    if (byte >= '0' && byte <= '9') return static_cast<u8>(byte - '0');
    const i32 letter = byte | 0x20;
    if (letter >= 'a' && letter <= 'f') return static_cast<u8>(letter - 'a' + 10);
    if (IsWhiteSpace(byte)) continue;
    if (byte == '>') {
      endSeen_ = true;
      input_.Sync();
    } else if (byte < 0) {
      inputEnded_ = true;
    } else {
      invalid_ = true;
    }
    return 0;
  }
}

u64 ASCIIHexDecode::Read(void* buffer, u64 size) {
  NeedStream();
  if (inputEnded_ || invalid_) BVRaise(BVError::EOFReached, "ASCIIHexDecode", __LINE__);
  u8* bytes = static_cast<u8*>(buffer);
  u64 done = 0;
  while (done < size && !endSeen_) {
    const u8 high = GetDigit();
    if (endSeen_ || inputEnded_) break;
    const u8 low = invalid_ ? 0 : GetDigit();
    if (inputEnded_ || invalid_) BVRaise(BVError::EOFReached, "ASCIIHexDecode", __LINE__);
    bytes[done++] = static_cast<u8>(high << 4 | low);
  }
  return done;
}

void ASCIIHexEncode::SetStream(BVStream* stream, bool adopt) {
  BVFilter::SetStream(stream, adopt);
  lineLength_ = 0;
}

u64 ASCIIHexEncode::Write(const void* buffer, u64 size) {
  constexpr char kDigits[] = "0123456789abcdef";
  Output output(NeedStream());
  for (const u8 *byte = static_cast<const u8*>(buffer), *end = byte + size; byte < end; ++byte) {
    if (lineLength_ >= kLineLength) {
      output.Put('\n');
      lineLength_ = 0;
    }
    u8* digits = output.Reserve(2);
    digits[0] = static_cast<u8>(kDigits[*byte >> 4]);
    digits[1] = static_cast<u8>(kDigits[*byte & 15]);
    output.Advance(2);
    lineLength_ += 2;
  }
  output.Flush();
  return size;
}

void ASCIIHexEncode::FinishData() {
  WriteBytes(NeedStream(), ">", 1);
}

// Reads the next record into `decoded_`; false at the end mark or the end of the data.
bool RunLengthDecode::ReadRecord() {
  count_ = next_ = 0;
  if (!BVFilter::GetStream()) BVRaise(BVError::ArgErr, "RunLengthDecode", __LINE__);
  const i32 length = input_.Get();
  if (length == 128) input_.Sync();
  if (length < 0 || length == 128) return false;
  if (length < 128) {
    const u64 count = static_cast<u64>(length) + 1;
    if (input_.Read(decoded_, count) < count) {
      BVRaise(BVError::GeneralErr, "RunLengthDecode", __LINE__);
    }
    count_ = length + 1;
  } else {
    const i32 byte = input_.Get();
    if (byte < 0) BVRaise(BVError::GeneralErr, "RunLengthDecode", __LINE__);
    count_ = 257 - length;
    std::memset(decoded_, byte, static_cast<u64>(count_));
  }
  return true;
}

u64 RunLengthDecode::Read(void* buffer, u64 size) {
  u8* bytes = static_cast<u8*>(buffer);
  u64 done = 0;
  while (done < size && (next_ < count_ || ReadRecord())) {
    const u64 count = std::min(size - done, static_cast<u64>(count_ - next_));
    std::memcpy(bytes + done, decoded_ + next_, count);
    done += count;
    next_ += static_cast<i32>(count);
  }
  return done;
}

void RunLengthEncode::SetStream(BVStream* stream, bool adopt) {
  BVFilter::SetStream(stream, adopt);
  count_ = 0;
  isRun_ = false;
}

// Writes the held bytes as one record and answers its length.
u64 RunLengthEncode::Flush(u8* record) {
  const i32 count = count_;
  const bool isRun = isRun_;
  count_ = 0;
  isRun_ = false;
  if (count == 0) return 0;
  record[0] = static_cast<u8>(isRun ? 257 - count : count - 1);
  const u64 length = isRun ? 1 : static_cast<u64>(count);
  std::memcpy(record + 1, held_, length);
  return length + 1;
}

u64 RunLengthEncode::Write(const void* buffer, u64 size) {
  Output output(NeedStream());
  const auto flush = [&] { output.Advance(Flush(output.Reserve(1 + sizeof held_))); };
  for (const u8 *next = static_cast<const u8*>(buffer), *end = next + size; next < end; ++next) {
    const u8 byte = *next;
    if (isRun_ && byte != held_[0]) flush();
    if (!isRun_ && count_ >= 2 && held_[count_ - 1] == byte && held_[count_ - 2] == byte) {
      // Three of a kind begin a run; what stood before them is a literal of its own.
      count_ -= 2;
      flush();
      held_[0] = byte;
      isRun_ = true;
      count_ = 2;
    }
    if (!isRun_) held_[count_] = byte;
    if (++count_ == sizeof held_) flush();
  }
  output.Flush();
  return size;
}

void RunLengthEncode::FinishData() {
  u8 record[1 + sizeof held_];
  WriteBytes(NeedStream(), record, Flush(record));
}

void BVBase64Encode::SetStream(BVStream* stream, bool adopt) {
  BVFilter::SetStream(stream, adopt);
  lineLength_ = count_ = 0;
}

// Writes the held bytes as one group of four characters, behind a line break where one is due, and
// answers how many characters that makes.
u64 BVBase64Encode::Encode(u8* text) {
  constexpr char kCharacters[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  u64 length = 0;
  if (lineLength_ >= kLineLength) {
    text[length++] = '\n';
    lineLength_ = 0;
  }
  for (i32 i = count_; i < 3; ++i) held_[i] = 0;
  const u32 bits = static_cast<u32>(held_[0] << 16 | held_[1] << 8 | held_[2]);
  for (i32 i = 0; i < 4; ++i) {
    text[length++] = i > count_ ? '=' : static_cast<u8>(kCharacters[bits >> (18 - 6 * i) & 63]);
  }
  lineLength_ += 4;
  count_ = 0;
  return length;
}

u64 BVBase64Encode::Write(const void* buffer, u64 size) {
  Output output(NeedStream());
  for (const u8 *byte = static_cast<const u8*>(buffer), *end = byte + size; byte < end; ++byte) {
    held_[count_++] = *byte;
    if (count_ == 3) output.Advance(Encode(output.Reserve(5)));
  }
  output.Flush();
  return size;
}

void BVBase64Encode::FinishData() {
  u8 text[5];
  if (count_ > 0) WriteBytes(NeedStream(), text, Encode(text));
}
