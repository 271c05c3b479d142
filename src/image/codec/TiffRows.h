// Where the packed rows of a TIFF image come from: strips, tiles, or the library's own conversion
// of colours that are stored in a form of their own. Each plane is asked for its rows from the top
// down.
#pragma once

#include <memory>
#include <vector>

#include "base/core/Types.h"

class BVStream;
class TiffFile;

class TiffRows {
 public:
  virtual ~TiffRows() = default;
  // Valid until the next call for the same plane.
  virtual const u8* ReadRow(i32 row, i32 plane) = 0;
};

// `planes` is 1 where the samples of a pixel stand together. `isConverted` asks for RGB and alpha.
// Sizes that no memory holds are error 51.
std::unique_ptr<TiffRows> NewTiffRows(TiffFile& file, BVStream* stream, i32 planes,
                                      bool isConverted);
