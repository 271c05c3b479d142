#include "report/BitmapFont.h"

#include <algorithm>

#include "base/platform/System.h"
#include "color/space/Colors.h"
#include "image/codec/PixMapCodecs.h"

namespace {

constexpr i32 kCells = 16;  // in a row and in a column of an image with glyphs

// Where a character stands among the glyphs that are built in; what there is not is a blank.
i32 FindGlyph(u8 character) {
  if (character >= 0x20 && character < 0x7F) return character - 0x20;
  return character >= 0xA0 ? character - 0xA0 + 0x5F : 0;
}

}  // namespace

const u16* GetBitmapGlyph(u8 character) {
  return kBitmapGlyphs[FindGlyph(character)];
}

bool BVPixMapFont::Load(const BVFileSpec& file) {
  BVFileSpec place = file;
  if (!BVSystem::FileExists(place)) place.SetSpecialFolder(BVFileSpec::kApplicationFolder);
  if (!BVSystem::FileExists(place)) return false;
  const BVPtr<BVPixMap> glyphs = NewPixMapForFile(place);
  if (!glyphs) return false;
  glyphs->Read(place);
  glyphs->ConvertColorType(kColorGray);
  glyphs->ConvertDataType(BVPixMap::k8Bits);
  if (glyphs->GetWidth() < kCells || glyphs->GetHeight() < kCells) return false;
  glyphs_ = glyphs;
  return true;
}

i32 BVPixMapFont::GetWidth() const {
  const i32 width = glyphs_ ? glyphs_->GetWidth() : kBitmapWidth;
  const i32 height = glyphs_ ? glyphs_->GetHeight() : kBitmapHeight;
  return std::max(1, (height_ * width + height / 2) / height);
}

bool BVPixMapFont::IsSet(u8 character, i32 x, i32 y) const {
  if (!glyphs_) return GetBitmapGlyph(character)[y] >> (kBitmapWidth - 1 - x) & 1;
  const i32 width = glyphs_->GetWidth() / kCells, height = glyphs_->GetHeight() / kCells;
  return glyphs_->GetRow(character / kCells * height + y)[character % kCells * width + x] > 127;
}

double BVPixMapFont::GetCoverage(u8 character, double left, double top, double right,
                                 double bottom) const {
  const i32 width = glyphs_ ? glyphs_->GetWidth() / kCells : kBitmapWidth;
  const i32 height = glyphs_ ? glyphs_->GetHeight() / kCells : kBitmapHeight;
  double covered = 0;
  for (i32 y = static_cast<i32>(top * height); y < height && y < bottom * height; ++y) {
    const double h = std::min(y + 1.0, bottom * height) - std::max<double>(y, top * height);
    for (i32 x = static_cast<i32>(left * width); x < width && x < right * width; ++x) {
      const double w = std::min(x + 1.0, right * width) - std::max<double>(x, left * width);
      if (IsSet(character, x, y)) covered += w * h;
    }
  }
  return covered / ((right - left) * width * (bottom - top) * height);
}

BVPtr<BVPixMap> BVPixMapFont::Render(const BVString& latin1, const BVVector& color) const {
  const i32 width = GetWidth(), length = latin1.GetLength();
  if (length == 0) return nullptr;
  const auto image = BVNew<BVPixMap>();
  image->Create(CheckedIntCast(i64{width} * length), height_, color.GetType());
  const BVVector white = BVColors::GetWhite(color.GetType()), way = color - white;
  for (i32 x = 0; x < image->GetWidth(); ++x) {
    const u8 character = static_cast<u8>(latin1.GetAt(x / width));
    const double left = static_cast<double>(x % width) / width, right = left + 1.0 / width;
    for (i32 y = 0; y < height_; ++y) {
      const double top = static_cast<double>(y) / height_;
      image->SetPixel(x, y,
                      white + GetCoverage(character, left, top, right, top + 1.0 / height_) * way);
    }
  }
  return image;
}
