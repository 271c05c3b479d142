// What decoding a JPEG 2000 codestream takes beside its samples, told by its heads. A few bytes
// may claim to be packed in any number of tiles and places: honest data have a byte for each.
#pragma once

#include <vector>

#include "image/codec/JPEG2000Boxes.h"

inline constexpr u32 kJPEG2000Sample = 4;  // bytes in the library, whatever the depth

// A part of the picture, where the codestream has it.
struct JPEG2000Area {
  u32 left, top, right, bottom;

  u64 GetSize() const { return u64{right - left} * (bottom - top); }
};

struct JPEG2000Packing {
  // What is decoded at a time, from the top down. Tiles are whole: their data may come in turns, so
  // that none can be had alone, and each area goes through the codestream from its start.
  std::vector<JPEG2000Area> areas;
  double memory = 0;  // bytes that the library takes, for the samples of an area, tiles and places
  double steps = 0;   // from place to place, and from layer to layer
  bool hasAllTiles = false;

  // Whether so many bytes may cost that much. Real pictures take a tenth of it at most.
  bool Fits(u64 size) const;
};

JPEG2000Packing ReadJPEG2000Packing(const JPEG2000Layout& layout);
