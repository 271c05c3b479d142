// What the directories of a TIFF file say of the pictures in it, read without all the data that
// their entries lead to: thousands of directories may share one long text.
#pragma once

#include <optional>
#include <vector>

#include "base/core/Types.h"

class BVStream;
class TiffFile;

struct TiffPage {
  u64 place = 0, next = 0;  // of the directory, and of the one behind it or 0
  u64 width = 0, height = 0;
  bool isWhole = true;       // neither a smaller copy nor a mask of another
  std::vector<u64> below{};  // the places of others that belong to it
};

class TiffPages {
 public:
  // The stream is lent.
  TiffPages(BVStream* stream, const TiffFile& file);

  // Nothing for what is no picture. Together all directories have no more bytes than the file.
  std::optional<TiffPage> Read(u64 place);

 private:
  std::vector<u8> ReadBytes(u64 place, u64 size);
  u64 GetNumber(const u8* bytes, u64 size) const;

  BVStream* stream_;
  i32 order_;
  bool isLarge_;
  u64 left_;
};
