// Lines of whole numbers between tabs. Tables of profiles have up to millions of them, so they are
// put together without printf and written in large pieces.
#pragma once

#include <charconv>

#include "base/io/Stream.h"

class BVNumberLines {
 public:
  explicit BVNumberLines(BVStream* stream) : stream_(stream) {}

  void Add(i64 number) {
    if (kSize - length_ < 32) Flush();
    if (!isNewLine_) buffer_[length_++] = '\t';
    isNewLine_ = false;
    length_ =
        static_cast<i32>(std::to_chars(buffer_ + length_, buffer_ + kSize, number).ptr - buffer_);
  }
  void EndLine() {
    buffer_[length_++] = '\n';
    isNewLine_ = true;
  }
  void Flush() {
    BVStream::WriteBytes(stream_, buffer_, static_cast<u32>(length_));
    length_ = 0;
  }

 private:
  static constexpr i32 kSize = 16384;
  BVStream* stream_;
  i32 length_ = 0;
  bool isNewLine_ = true;
  char buffer_[kSize];
};

// The positions of a grid point, counted on from point to point; the last one runs fastest.
class BVGridCounter {
 public:
  explicit BVGridCounter(const BVArray<i32>& sizes) : sizes_(sizes), positions_(sizes.GetCount()) {}

  const BVArray<i32>& GetPositions() const { return positions_; }
  void Next() {
    i32* position = positions_.GetBuffer();
    for (i32 i = sizes_.GetCount() - 1; i >= 0; --i) {
      if (++position[i] < sizes_.GetData()[i]) return;
      position[i] = 0;
    }
  }

 private:
  BVArray<i32> sizes_, positions_;
};
