// A font for text in images: characters of one width, in any size. It is built in; an image with 16
// by 16 cells, one for each code of Latin-1, can take its place. A font serves one thread at a
// time.
#pragma once

#include "image/PixMap.h"

// The glyphs of the font that is built in, by their characters: rows from the top, the highest bit
// at the left.
inline constexpr i32 kBitmapWidth = 16, kBitmapHeight = 32;
struct BVBitmapGlyph {
  u16 character;
  u16 rows[kBitmapHeight];
};
extern const BVBitmapGlyph kBitmapGlyphs[];
extern const i32 kBitmapGlyphCount;
const BVBitmapGlyph* FindBitmapGlyph(u16 character);  // null for what the font lacks

class BVPixMapFont {
 public:
  // An image of glyphs, also by its name among the resources. False leaves the font as it was.
  bool Load(const BVFileSpec& file);
  void SetSize(i32 height) { height_ = height > 0 ? height : 1; }
  i32 GetHeight() const { return height_; }
  i32 GetWidth() const;  // of every glyph

  // The text in that colour on white, which has its type. An empty text gives null.
  BVPtr<BVPixMap> Render(const BVString& text, const BVVector& color) const;

 private:
  // How much of the pixel is covered, 0 to 1, for a place in the glyph counted from 0 to 1.
  double GetCoverage(u16 character, double left, double top, double right, double bottom) const;
  bool IsSet(u16 character, i32 x, i32 y) const;

  BVPtr<BVPixMap> glyphs_;  // null for the font that is built in
  i32 height_ = 12;
};
