/*
 * Reads words and lines and writes wrapped text through an inner stream. Input comes through
 * input_, which reads ahead, while output goes straight to the inner stream; GetStream therefore
 * syncs the reader first, so that a write begins where reading has got to. Without an inner stream
 * NeedInput raises, but Write reports success.
 */
#include "base/io/XStream.h"

#include <iterator>

#include "base/core/Numbers.h"

namespace {

// The end of the data, -1, is no word end: loops that skip blanks stop there, and callers test for
// it themselves.
bool EndsWord(i32 byte) {
  return byte == ' ' || byte == '\t' || byte == '\n' || byte == '\r' || byte == 0;
}

// Puts bytes into a caller's buffer and keeps the last place for the final 0. Without a buffer it
// only counts.
class TextBuffer {
 public:
  TextBuffer(char* buffer, u64 size) : buffer_(buffer), size_(size) {
    if (buffer && size == 0) RaiseTooSmall();
  }
  void Put(i32 byte) {
    if (buffer_) {
      // One place stays free for End: with size 11 the tenth byte still fits and the eleventh
      // raises.
      if (length_ + 1 >= size_) RaiseTooSmall();
      buffer_[length_] = static_cast<char>(byte);
    }
    ++length_;
  }
  u64 GetLength() const { return length_; }
  u64 End() {
    if (buffer_) buffer_[length_] = 0;
    return length_;
  }

 private:
  [[noreturn]] static void RaiseTooSmall() {
    BVRaise(BVError::BufferTooSmall, "XStream", __LINE__);
  }

  char* buffer_;
  u64 size_;
  u64 length_ = 0;
};

}  // namespace

BVXStream::BVXStream(BVStream* inner, bool adopt) {
  SetStream(inner, adopt);
}

void BVXStream::SetStream(BVStream* stream, bool adopt) {
  // The reader lets go of the old stream before the base class exchanges it. Pushed positions
  // belong to the old data and are forgotten.
  input_.SetStream(nullptr);
  BVFilter::SetStream(stream, adopt);
  input_.SetStream(stream);
  positionCount_ = 0;
}

void BVXStream::ReleaseStream() {
  input_.SetStream(nullptr);
  BVFilter::ReleaseStream();
}

BVStream* BVXStream::GetStream() {
  input_.Sync();
  return BVFilter::GetStream();
}

BVByteReader& BVXStream::NeedInput() {
  // Asks the base class, as this class's own GetStream would sync the reader at each read.
  if (!BVFilter::GetStream()) BVRaise(BVError::EOFReached, "XStream", __LINE__);
  return input_;
}

u64 BVXStream::Read(void* buffer, u64 size) {
  return NeedInput().Read(buffer, size);
}

u64 BVXStream::Write(const void* buffer, u64 size) {
  BVStream* inner = GetStream();
  if (!inner) return size;
  if (lineWidth_ > 0 && buffer) {
    const char* text = static_cast<const char*>(buffer);
    u64 length = 0;
    // Counts back to the last line end: "ab\ncd" leaves column 2, while "cd" alone adds 2 to the
    // column.
    while (length < size && text[size - 1 - length] != '\n' && text[size - 1 - length] != '\r') {
      ++length;
    }
    column_ = length == size ? column_ + size : length;
  }
  return inner->Write(buffer, size);
}

void BVXStream::Seek(i64 offset, u32 origin) {
  NeedInput().Seek(offset, origin);
}

u64 BVXStream::Tell() {
  return NeedInput().Tell();
}

i32 BVXStream::GetChar() {
  try {
    return input_.Get();
  } catch (const BVError&) {
    return -1;
  }
}

u64 BVXStream::PushPosition() {
  if (positionCount_ == std::ssize(positions_)) BVRaise(BVError::BufferError, "XStream", __LINE__);
  // The right side is evaluated first, so the count is unchanged when Tell raises.
  return positions_[positionCount_++] = Tell();
}

void BVXStream::PopPosition() {
  if (positionCount_ == 0) BVRaise(BVError::BufferError, "XStream", __LINE__);
  Seek(static_cast<i64>(positions_[positionCount_ - 1]), kFromStart);
  // Counted down after Seek, so a position that could not be reached stays on the stack.
  --positionCount_;
}

void BVXStream::FindKeyword(const char* keyword) {
  if (!keyword) BVRaise(BVError::ArgErr, "XStream", __LINE__);
  const u64 wanted = std::strlen(keyword);
  for (;;) {
    i32 byte = GetChar();
    while (EndsWord(byte)) byte = GetChar();
    if (byte < 0) BVRaise(BVError::NotFound, "XStream", __LINE__, keyword);
    u64 length = 0;
    bool same = true;
    for (; byte >= 0 && !EndsWord(byte); byte = GetChar(), ++length) {
      // Compares while reading, so a word of any length needs no room. Against "key", key2 fails
      // at length 3, before keyword is read past its end; ke fails by its length afterwards.
      same = same && length < wanted && static_cast<char>(byte) == keyword[length];
    }
    if (same && length == wanted) return;
  }
}

u64 BVXStream::ReadToken(char* buffer, u64 size, char* delimiter, bool quotes) {
  BVByteReader& input = NeedInput();
  TextBuffer text(buffer, size);
  const auto endAt = [&](i32 byte) {
    if (delimiter) *delimiter = static_cast<char>(byte < 0 ? 0 : byte);
    return text.End();
  };
  i32 byte = input.Get();
  while (EndsWord(byte)) byte = input.Get();
  if (byte < 0) return endAt(byte);
  text.Put(byte);
  const bool isQuoted = quotes && byte == '"';
  for (;;) {
    byte = input.Get();
    if (byte < 0) return endAt(byte);
    if (!isQuoted) {
      if (EndsWord(byte)) return endAt(byte);
      text.Put(byte);
      continue;
    }
    // A quoted word that ends here or at its closing quote leaves delimiter untouched.
    if (byte == 0) return text.End();
    const bool isPlain = byte == '\\';
    if (isPlain && (byte = input.Get()) < 0) return endAt(byte);
    text.Put(byte);
    if (byte == '"' && !isPlain) return text.End();
  }
}

u64 BVXStream::ReadLine(char* buffer, u64 size) {
  BVByteReader& input = NeedInput();
  TextBuffer text(buffer, size);
  for (;;) {
    i32 byte;
    try {
      byte = input.Get();
    } catch (const BVError&) {
      // A failure after the first byte still delivers the text read so far; with nothing read it
      // goes on to the caller.
      if (text.GetLength() == 0) throw;
      return text.End();
    }
    if (byte == '\n' || byte == '\r') {
      const i32 partner = byte == '\n' ? '\r' : '\n';
      try {
        if (input.Peek() == partner) input.Get();
      } catch (const BVError&) {  // the line is whole; whoever reads on meets the failure
      }
      return text.End();
    }
    if (byte <= 0) return text.End();
    text.Put(byte);
  }
}

void BVXStream::WriteWrapped(const char* text) {
  // The text moves as one piece: at width 20 and column 10, ten bytes stay on the line and eleven
  // go to the next. Text wider than a line is not split.
  if (lineWidth_ > 0 && column_ + std::strlen(text) > lineWidth_) PutText("\n");
  PutText(text);
}

void BVXStream::Printf(const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  VPrintf(format, arguments);
  va_end(arguments);
}

void BVXStream::VPrintf(const char* format, std::va_list arguments) {
  char text[4094];
  FormatTextV(text, sizeof text, format, arguments);
  WriteWrapped(text);
}
