// What stands around the packed samples of JPEG 2000 images: the boxes of a file, and the head of
// the codestream. Bad data are error 42.
#pragma once

#include <vector>

#include "image/codec/JPEG2000.h"

// A part of the data. Reading beyond its end is an error.
struct JPEG2000Span {
  const u8* data = nullptr;
  u64 size = 0;

  u64 GetNumber(u64 offset, u32 bytes) const;
  u32 U8(u64 offset) const { return static_cast<u32>(GetNumber(offset, 1)); }
  u32 U16(u64 offset) const { return static_cast<u32>(GetNumber(offset, 2)); }
  u32 U32(u64 offset) const { return static_cast<u32>(GetNumber(offset, 4)); }
};

// Takes the next box off a list of boxes.
bool NextJPEG2000Box(JPEG2000Span& list, u32& type, JPEG2000Span& content);
bool FindJPEG2000Box(JPEG2000Span list, u32 wanted, JPEG2000Span& content);

// Data of other standards, which each have a name of 16 bytes.
using JPEG2000Name = u8[16];
JPEG2000Span FindJPEG2000Data(JPEG2000Span file, const JPEG2000Name& name);

// One channel of the image: a component of the codestream, or the column of the palette that the
// component points into.
struct JPEG2000Channel {
  enum Kind : u32 { kColor, kOpacity, kPremultiplied, kUnknown = 0xFFFF };

  u32 component;
  i32 column = -1;
  u32 kind = kColor;
  u32 place = 0;  // of a colour among the others
};

struct JPEG2000Layout {
  JPEG2000Info info;
  JPEG2000Span stream;
  JPEG2000Span palette;                   // its box, which some documents have without any colours
  std::vector<JPEG2000Channel> channels;  // colours first
  u32 components = 0, storedBits = 0, tiles = 0;  // of the codestream
};

JPEG2000Layout ReadJPEG2000Layout(const u8* data, u64 size);
// Columns of colours that fill 16 bits.
std::vector<std::vector<u16>> ReadJPEG2000Palette(JPEG2000Span box);
