/*
 * Turns text into images by sampling glyphs at whatever height is set. Render visits each pixel
 * and asks GetCoverage how much of it a glyph covers, and GetCoverage adds up the dots that IsSet
 * reports. The dots come from the image that Load kept in glyphs_, or from the built-in table
 * while that is null.
 */
#include "report/BitmapFont.h"

#include <algorithm>

#include "base/platform/System.h"
#include "color/space/Colors.h"
#include "image/codec/PixMapCodecs.h"

namespace {

constexpr i32 kCells = 16;  // in a row and in a column of an image with glyphs

// A blank for what is no letter, and "?" for one that the font lacks.
const u16* GetBitmapGlyph(u16 character) {
  // Both ' ' and '?' have to be in the table, as the second lookup is used without a check for
  // null.
  const BVBitmapGlyph* const glyph = FindBitmapGlyph(character);
  return (glyph ? glyph : FindBitmapGlyph(character < 0xA0 ? ' ' : '?'))->rows;
}

}  // namespace

const BVBitmapGlyph* FindBitmapGlyph(u16 character) {
  const BVBitmapGlyph* const end = kBitmapGlyphs + kBitmapGlyphCount;
  // The binary search needs a table that ascends by character.
  const BVBitmapGlyph* const glyph = std::lower_bound(
      kBitmapGlyphs, end, character,
      [](const BVBitmapGlyph& known, u16 wanted) { return known.character < wanted; });
  return glyph != end && glyph->character == character ? glyph : nullptr;
}

bool BVPixMapFont::Load(const BVFileSpec& file) {
  BVFileSpec place = file;
  if (!BVSystem::FileExists(place)) place.SetSpecialFolder(BVFileSpec::kApplicationFolder);
  if (!BVSystem::FileExists(place)) return false;
  const BVPtr<BVPixMap> glyphs = NewPixMapForFile(place);
  if (!glyphs) return false;
  glyphs->Read(place);
  // IsSet reads one byte per pixel, so the glyphs have to be gray with 8 bits.
  glyphs->ConvertColorType(kColorGray);
  glyphs->ConvertDataType(BVPixMap::k8Bits);
  // With fewer than 16 pixels a cell would have no width or height.
  if (glyphs->GetWidth() < kCells || glyphs->GetHeight() < kCells) return false;
  glyphs_ = glyphs;
  return true;
}

i32 BVPixMapFont::GetWidth() const {
  const i32 width = glyphs_ ? glyphs_->GetWidth() : kBitmapWidth;
  const i32 height = glyphs_ ? glyphs_->GetHeight() : kBitmapHeight;
  // Built in, a height of 12 gives (12 * 16 + 16) / 32 = 6. A whole image has the proportions of
  // one cell, with 16 of them each way.
  return std::max(1, (height_ * width + height / 2) / height);
}

bool BVPixMapFont::IsSet(u16 character, i32 x, i32 y) const {
  if (!glyphs_) return GetBitmapGlyph(character)[y] >> (kBitmapWidth - 1 - x) & 1;
  if (character > 0xFF) character = '?';
  const i32 width = glyphs_->GetWidth() / kCells, height = glyphs_->GetHeight() / kCells;
  // 'A' is 65, so its cell is in row 4, column 1.
  return glyphs_->GetRow(character / kCells * height + y)[character % kCells * width + x] > 127;
}

double BVPixMapFont::GetCoverage(u16 character, double left, double top, double right,
                                 double bottom) const {
  const i32 width = glyphs_ ? glyphs_->GetWidth() / kCells : kBitmapWidth;
  const i32 height = glyphs_ ? glyphs_->GetHeight() / kCells : kBitmapHeight;
  double covered = 0;
  // At a height of 12 a pixel spans 32 / 12 = 2.67 rows of the built-in glyph: pixel 1 takes a
  // third of row 2, all of rows 3 and 4, and a third of row 5.
  for (i32 y = static_cast<i32>(top * height); y < height && y < bottom * height; ++y) {
    const double h = std::min(y + 1.0, bottom * height) - std::max<double>(y, top * height);
    for (i32 x = static_cast<i32>(left * width); x < width && x < right * width; ++x) {
      const double w = std::min(x + 1.0, right * width) - std::max<double>(x, left * width);
      if (IsSet(character, x, y)) covered += w * h;
    }
  }
  return covered / ((right - left) * width * (bottom - top) * height);
}

BVPtr<BVPixMap> BVPixMapFont::Render(const BVString& text, const BVVector& color) const {
  const BVArray<u16> characters = text.ToWide();  // which end in a 0
  const i32 width = GetWidth(), length = characters.GetCount() - 1;
  if (length == 0) return nullptr;
  const auto image = BVNew<BVPixMap>();
  image->Create(CheckedIntCast(i64{width} * length), height_, color.GetType());
  // Coverage mixes the two: 0 leaves white, 1 gives the full colour.
  const BVVector white = BVColors::GetWhite(color.GetType()), way = color - white;
  for (i32 x = 0; x < image->GetWidth(); ++x) {
    const u16 character = characters[x / width];
    const double left = static_cast<double>(x % width) / width, right = left + 1.0 / width;
    for (i32 y = 0; y < height_; ++y) {
      const double top = static_cast<double>(y) / height_;
      image->SetPixel(x, y,
                      white + GetCoverage(character, left, top, right, top + 1.0 / height_) * way);
    }
  }
  return image;
}
