/*
 * Collects small pieces in a lent room and passes them to a stream once the next one does not fit.
 * The room begins at place written_ of the output, so Tell and Patch can tell bytes still in the
 * room from those handed on.
 */
#include "pdf/object/Output.h"

#include <charconv>

PDFOutput::PDFOutput(BVStream* stream, char* room, u64 size, bool keepPlace)
    : stream_(stream),
      room_(room),
      end_(room + size),
      next_(room),
      written_(keepPlace ? stream->Tell() : 0),
      keepPlace_(keepPlace) {}

void PDFOutput::PutNumber(i64 number) {
  // The longest value, -9223372036854775808, has exactly 20 characters.
  constexpr u64 kLongest = 20;
  char* const text = Reserve(kLongest);
  Advance(std::to_chars(text, text + kLongest, number).ptr);
}

void PDFOutput::PutNumber(u64 number, i32 digits) {
  char* const text = Reserve(static_cast<u64>(digits));
  // Fills from the right: 42 with 5 digits becomes 00042.
  for (i32 i = digits; i-- > 0; number /= 10) text[i] = static_cast<char>('0' + number % 10);
  Advance(text + digits);
}

u64 PDFOutput::Write(const void* buffer, u64 size) {
  if (size > static_cast<u64>(end_ - next_)) {
    Flush();
    // A piece as large as the empty room gains nothing from a copy.
    if (size >= static_cast<u64>(end_ - next_)) {
      BVStream::WriteBytes(stream_, buffer, size);
      written_ += size;
      return size;
    }
  }
  if (size > 0) std::memcpy(next_, buffer, size);
  next_ += size;
  return size;
}

void PDFOutput::Patch(u64 place, BVTextRef text) {
  const u64 size = static_cast<u64>(text.GetLength());
  if (place < written_) {
    // Leaves the stream at written_, where both seeks start: with written_ 500, place 480 and 10
    // bytes, it goes back 20 and then on 10.
    Flush();
    const i64 back = static_cast<i64>(written_ - place);
    stream_->Seek(-back, BVStream::kFromHere);
    BVStream::WriteBytes(stream_, text.GetData(), size);
    stream_->Seek(back - static_cast<i64>(size), BVStream::kFromHere);
  } else {
    std::memcpy(room_ + (place - written_), text.GetData(), size);
  }
}

void PDFOutput::Flush() {
  if (keepPlace_ && stream_->Tell() != written_) {
    stream_->Seek(static_cast<i64>(written_), BVStream::kFromStart);
  }
  const u64 size = static_cast<u64>(next_ - room_);
  if (size > 0) BVStream::WriteBytes(stream_, room_, size);
  written_ += size;
  next_ = room_;
}
