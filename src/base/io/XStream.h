// Text over any byte stream: words, quoted strings and lines to read, and output that wraps at a
// given width. Reading runs ahead of the inner stream (see ByteReader.h): whoever wants to use that
// one in between asks for it with GetStream, or lets this object go first.
#pragma once

#include "base/io/ByteReader.h"
#include "base/io/Filter.h"

class BVXStream : public BVFilter {
 public:
  // Without an inner stream all output is dropped, and reading is error 8.
  explicit BVXStream(BVStream* inner = nullptr, bool adopt = false);

  void SetStream(BVStream* stream, bool adopt = false) override;
  void ReleaseStream() override;
  BVStream* GetStream() override;
  u64 Read(void* buffer, u64 size) override;
  u64 Write(const void* buffer, u64 size) override;
  void Seek(i64 offset, u32 origin) override;
  u64 Tell() override;

  i32 GetChar();  // -1 when there is none

  // Up to ten positions, for looking ahead; one too many or too few is error 5.
  u64 PushPosition();
  void PopPosition();  // goes there

  // Reads on until just behind the word; error 9 when it does not come.
  void FindKeyword(const char* keyword);
  // Reads the next word, which ends at a blank, tab, line end or 0. With `quotes` a word that
  // begins with '"' ends with the next one; both are kept, and a backslash makes the byte behind it
  // plain. `delimiter` gets the byte behind a plain word, or 0 at the end of the data, and may be
  // null. Answers the length; a word that does not fit, with its final 0, is error 6.
  u64 ReadToken(char* buffer, u64 size, char* delimiter, bool quotes);
  // Reads a line, whose end may be LF, CR, or both in either order. A null buffer skips it.
  // Answers the length; a line that does not fit, with its final 0, is error 6.
  u64 ReadLine(char* buffer, u64 size);

  // Begins a new line first when the text would reach beyond the line width.
  void WriteWrapped(const char* text);
  void WriteString(const BVString& text) { BVStream::WriteString(this, text); }
  void Printf(const char* format, ...) BV_PRINTF(2, 3);  // wrapped, 4093 bytes at most
  void VPrintf(const char* format, std::va_list arguments);
  void SetLineWidth(u64 width) { lineWidth_ = width; }  // 0: no wrapping
  u64 GetColumn() const { return column_; }             // only counted where lines are wrapped

 private:
  BVByteReader& NeedInput();

  BVByteReader input_;
  u64 positions_[10];
  i32 positionCount_ = 0;
  u64 column_ = 0;
  u64 lineWidth_ = 0;
};
