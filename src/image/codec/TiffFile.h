// A TIFF file of libtiff over a byte stream. What the library and the stream complain of is kept
// with the file, and raised by the caller once no function of the library runs any more.
#pragma once

#include <memory>
#include <optional>

#include "base/core/Error.h"
#include "base/core/String.h"

class BVStream;
struct tiff;

// The tags with texts for people.
inline constexpr u16 kTiffTexts[] = {269, 270, 271, 272, 285, 305, 306, 315, 316, 33432};

// Finds the directories among what the library reads: so many entries, and then these.
struct TiffDirectories {
  i32 order = 0;  // of the bytes in numbers; 0 before the header has been read
  bool isLarge = false;
  u64 entries = 0, place = 0;
};

class TiffFile {
 public:
  // The mode is that of TIFFOpen. Several files may read one stream, which is lent; its data begin
  // at its start. A file that cannot be opened is error 19, or the stream's own.
  TiffFile(BVStream* stream, const char* mode);
  TiffFile(const TiffFile&) = delete;
  TiffFile& operator=(const TiffFile&) = delete;
  ~TiffFile();

  tiff* Get() const { return tiff_; }
  const BVString& GetError() const { return state_->error; }
  [[noreturn]] void Raise(const char* source, i32 line) const;

  // Makes this file, which is new, one of the strips that `other` has written to the same stream.
  // That one writes nothing any more.
  void TakeStrips(const TiffFile& other);

  struct State {
    BVStream* stream;
    u64 position = 0;
    std::optional<u64> taken{};  // the place of a strip that is there: nothing is written
    BVString error{};
    BVError streamError{};
    TiffDirectories directories{};
  };

 private:
  std::unique_ptr<State> state_;  // the library keeps its address
  tiff* tiff_;
};
