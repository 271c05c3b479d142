/*
 * Turns ASCII85, hexadecimal and run-length data back into bytes, and writes hexadecimal,
 * run-length and Base64 data. The decoders fetch their input through `input_`, which may read
 * ahead, so they call Sync at an end mark to leave the inner stream just behind it. The encoders
 * gather their output in a local Output and flush it before Write returns; bytes that make no
 * whole group or record yet stay in `held_` for the next Write or for FinishData.
 */
#include "base/io/Filters.h"

#include <algorithm>
#include <array>

namespace {

constexpr i32 kLineLength = 80;

// Gathers what an encoder writes, so that the inner stream gets it in large pieces. Whoever uses
// one calls Flush last; its destructor writes nothing.
class Output {
 public:
  explicit Output(BVStream* stream) : stream_(stream) {}

  // Room for so many bytes; Advance says how many were used.
  u8* Reserve(u64 count) {
    // A count above 4096 would not fit even after the flush; the callers here ask for 129 bytes at
    // most. The pointer holds until the next Reserve or Flush.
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

constexpr u8 kNoDigit = 255;
constexpr std::array<u8, 256> kHexDigits = [] {
  std::array<u8, 256> values{};
  values.fill(kNoDigit);
  for (u8 i = 0; i < 10; ++i) values['0' + i] = i;
  for (u8 i = 10; i < 16; ++i) values['A' + i - 10] = values['a' + i - 10] = i;
  return values;
}();

// With "Man" the bits are 0x4D616E, and the shifts 18, 12, 6 and 0 pick 19, 22, 5 and 46, which
// are T, W, F and u. Three bytes are read in any case, so a shorter last group must be filled up
// first.
void EncodeBase64(const u8* bytes, u8* text) {
  constexpr char kCharacters[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  const u32 bits = static_cast<u32>(bytes[0] << 16 | bytes[1] << 8 | bytes[2]);
  for (i32 i = 0; i < 4; ++i) text[i] = static_cast<u8>(kCharacters[bits >> (18 - 6 * i) & 63]);
}

}  // namespace

void BVByteDecoder::SetStream(BVStream* stream, bool adopt) {
  // `input_` lets go first, while the old stream is still there, because BVFilter::SetStream may
  // release it.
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
  // Bytes read ahead go back first, so that the caller finds the stream just behind what the
  // decoder has used.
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
      // The value is still 0 here, so z stands for a group of four zero bytes.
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
  // Missing digits count as 84, the highest, so that the bytes kept are not rounded down. "9j"
  // gives 24 * 85 + 73 = 2113, filled up to 1298260249, whose highest byte is 77, an M; two digits
  // yield one byte.
  for (i32 i = digits; i < 5; ++i) value = value * 85 + 84;
  value = SwapBytes32(value);
  std::memcpy(decoded_, &value, 4);
  count_ = digits - 1;
}

u64 ASCII85Decode::Read(void* buffer, u64 size) {
  NeedStream();
  // Bytes already decoded go out before a missing end mark is reported: the read that meets the
  // end of the input may come back short, and the one after it raises the error.
  if (next_ == count_) {
    if (endSeen_) return 0;
    if (inputEnded_ || invalid_) {
      BVRaise(BVError::EOFReached, "ASCII85Decode", __LINE__, "ASCII85Decode: No end mark");
    }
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
    const u8 value = byte < 0 ? kNoDigit : kHexDigits[static_cast<u32>(byte)];
    if (value < 16) return value;
    if (byte >= 0 && IsWhiteSpace(byte)) continue;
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

void ASCIIHexDecode::CheckInput() const {
  if (!inputEnded_ && !invalid_) return;
  BVRaise(BVError::EOFReached, "ASCIIHexDecode", __LINE__,
          invalid_ ? "ASCIIHexDecode: Invalid character" : "ASCIIHexDecode: No end mark");
}

u64 ASCIIHexDecode::Read(void* buffer, u64 size) {
  NeedStream();
  CheckInput();
  u8* bytes = static_cast<u8*>(buffer);
  u64 done = 0;
  while (done < size && !endSeen_) {
    const u8 high = GetDigit();
    // An end in front of a pair closes the read with what is there. Behind the first digit, >
    // makes the missing one 0, so that 6> gives 0x60, while the end of the input or a bad
    // character raises the error in CheckInput.
    if (endSeen_ || inputEnded_) break;
    const u8 low = invalid_ ? 0 : GetDigit();
    CheckInput();
    bytes[done++] = static_cast<u8>(high << 4 | low);
  }
  return done;
}

u64 ASCIIHexEncode::Write(const void* buffer, u64 size) {
  constexpr char kDigits[] = "0123456789abcdef";
  Output output(NeedStream());
  const u8* next = static_cast<const u8*>(buffer);
  for (const u8* end = next + size; next < end;) {
    if (lineLength_ >= kLineLength) {
      output.Put('\n');
      lineLength_ = 0;
    }
    // `lineLength_` grows by two digits a byte and stays even, so at least one byte fits here. The
    // newline waits for a further byte: 40 bytes fill a line, and the 41st brings the break.
    const i64 count = std::min<i64>((kLineLength - lineLength_) / 2, end - next);
    u8* digits = output.Reserve(2 * static_cast<u64>(count));
    for (const u8* stop = next + count; next < stop; ++next, digits += 2) {
      digits[0] = static_cast<u8>(kDigits[*next >> 4]);
      digits[1] = static_cast<u8>(kDigits[*next & 15]);
    }
    output.Advance(2 * static_cast<u64>(count));
    lineLength_ += static_cast<i32>(2 * count);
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
  // BVFilter's GetStream is asked, since the decoder's own would sync the input at each record and
  // undo the reading ahead.
  if (!BVFilter::GetStream()) BVRaise(BVError::ArgErr, "RunLengthDecode", __LINE__);
  const i32 length = input_.Get();
  if (length == 128) input_.Sync();
  if (length < 0 || length == 128) return false;
  // Lengths 0 to 127 announce 1 to 128 bytes to copy; 129 to 255 repeat one byte 128 down to 2
  // times, so 253 means four. Both fit into `decoded_`.
  if (length < 128) {
    const u64 count = static_cast<u64>(length) + 1;
    if (input_.Read(decoded_, count) < count) {
      BVRaise(BVError::GeneralErr, "RunLengthDecode", __LINE__, "RunLengthDecode: Data missing");
    }
    count_ = length + 1;
  } else {
    const i32 byte = input_.Get();
    if (byte < 0) {
      BVRaise(BVError::GeneralErr, "RunLengthDecode", __LINE__, "RunLengthDecode: Data missing");
    }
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

// Writes the held bytes as one record and answers its length.
u64 RunLengthEncode::Flush(u8* record) {
  const i32 count = count_;
  const bool isRun = isRun_;
  count_ = 0;
  isRun_ = false;
  if (count == 0) return 0;
  // A run of 4 gets 253, a literal of 2 gets 1. Runs hold 3 to 128 bytes and literals 1 to 128, so
  // the end mark 128 never comes out as a length.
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
      // With nothing in front of the three, `count_` is 0 here and no record is written.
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

u64 BVBase64Encode::Write(const void* buffer, u64 size) {
  Output output(NeedStream());
  const auto encode = [&](const u8* bytes, i64 groups) {
    if (lineLength_ >= kLineLength) {
      output.Put('\n');
      lineLength_ = 0;
    }
    u8* text = output.Reserve(4 * static_cast<u64>(groups));
    for (i64 i = 0; i < groups; ++i) EncodeBase64(bytes + 3 * i, text + 4 * i);
    output.Advance(4 * static_cast<u64>(groups));
    lineLength_ += static_cast<i32>(4 * groups);
  };
  const u8* next = static_cast<const u8*>(buffer);
  for (const u8* end = next + size; next < end;) {
    if (count_ > 0 || end - next < 3) {
      // Bytes that make no whole group wait for the next call.
      held_[count_++] = *next++;
      if (count_ < 3) continue;
      encode(held_, 1);
      count_ = 0;
    } else {
      // A full line has a `lineLength_` of 80, and the remainder turns that into room for 20
      // groups, since encode breaks the line before it writes them.
      const i64 groups =
          std::min<i64>((kLineLength - lineLength_ % kLineLength) / 4, (end - next) / 3);
      encode(next, groups);
      next += 3 * groups;
    }
  }
  output.Flush();
  return size;
}

void BVBase64Encode::FinishData() {
  if (count_ == 0) return;
  // The newline in front is sent when the last line is full; otherwise the text starts behind it.
  // One held byte leaves two = signs, two leave one.
  u8 text[5] = {'\n'};
  for (i32 i = count_; i < 3; ++i) held_[i] = 0;
  EncodeBase64(held_, text + 1);
  for (i32 i = count_ + 1; i < 4; ++i) text[1 + i] = '=';
  count_ = 0;
  const bool newLine = lineLength_ >= kLineLength;
  WriteBytes(NeedStream(), newLine ? text : text + 1, newLine ? 5 : 4);
}
