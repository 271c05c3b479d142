// Collects the small pieces that PDF files are written in, and hands them on in large ones, the
// last ones with Flush. Nothing is written when the output is destroyed.
#pragma once

#include <cstring>

#include "base/core/String.h"
#include "base/io/Stream.h"

class PDFOutput : public BVStreamImplemented {
 public:
  // The stream and the room for the pieces are lent. With `keepPlace` others may move the stream
  // meanwhile, as a document does that is read from the same one.
  PDFOutput(BVStream* stream, char* room, u64 size, bool keepPlace);

  void Put(char byte) { *Reserve(1) = byte, ++next_; }
  void Put(BVTextRef text) { Write(text.GetData(), static_cast<u64>(text.GetLength())); }
  void PutNumber(i64 number);
  void PutNumber(u64 number, i32 digits);  // with leading zeros

  // Room for a piece that is much smaller than the room for all of them; Advance says where the
  // piece ended.
  char* Reserve(u64 size) {
    if (static_cast<u64>(end_ - next_) < size) Flush();
    return next_;
  }
  void Advance(char* end) { next_ = end; }

  u64 Write(const void* buffer, u64 size) override;
  u64 Tell() override { return written_ + static_cast<u64>(next_ - room_); }
  // Replaces what was put at an earlier place.
  void Patch(u64 place, BVTextRef text);
  void Flush();

 private:
  BVStream* stream_;
  char *room_, *end_, *next_;
  // Where the stream stands when the place is kept, else counted from the first piece on.
  u64 written_ = 0;
  bool keepPlace_;
};
