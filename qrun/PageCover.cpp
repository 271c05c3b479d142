#include "qrun/PageCover.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <tiff.h>
#include <utility>
#include <vector>

#include "base/core/Error.h"
#include "base/platform/System.h"
#include "image/codec/PixMapTiff.h"
#include "qrun/LabImages.h"

namespace {

constexpr i32 kTile = 16;

// As much as there is of a colour that paper is without; gray is ink here.
u8 GetWhite(i32 channels) {
  return channels == 3 ? 255 : 0;
}

void OpenRows(BVPixMapTiff& image, const BVFileSpec& file) {
  image.SetKeepExtraChannels(true);
  image.OpenForStreaming(file);
  if (!image.codec.isStreamed) image.ReadStreamRest();
}

void ChangeRows(const BVFileSpec& file,
                const std::function<void(i32 y, std::vector<u8>&)>& change) {
  const BVFileSpec changed = BVFileSpec::MakeTemporary("COVER", BVFileSpec::kTIFF);
  BVPixMapTiff from, to;
  OpenRows(from, file);
  to.SetFileSpec(changed);
  to.SetKeepExtraChannels(true);
  to.CopyAttachments(from);
  to.SetFlags(COMPRESSION_PACKBITS);
  to.BeginStreamWrite(from.GetWidth(), from.GetHeight(), from.GetColorType(), BVPixMap::k8Bits);
  std::vector<u8> row(from.GetRowSize());
  for (i32 y = 0; y < from.GetHeight(); ++y) {
    std::copy_n(from.GetRow(y), row.size(), row.data());
    change(y, row);
    to.WriteStreamRows(1, row.data());
  }
  to.FinishStreamWrite();
  from.CloseStreamRead();
  BVSystem::DeleteFile(file);
  BVSystem::MoveFile(changed, file);
}

void PaintWhite(std::vector<u8>& row, i32 width, i32 x, i32 count) {
  const i32 channels = static_cast<i32>(row.size()) / width;
  std::fill_n(row.data() + x * channels, count * channels, GetWhite(channels));
}

// Colours that drift apart, as in a shadow, count as the same in fewer and fewer pixels: no edge is
// seen where others begin.
bool LookAlike(const u8* a, const u8* b, i32 channels, i32 x, i32 y) {
  constexpr i32 kRounding = 2, kMostOff = 12;
  i32 off = -kRounding;
  for (i32 i = 0; i < channels; ++i) off = std::max(off, std::abs(a[i] - b[i]) - kRounding);
  if (off <= 0 || off >= kMostOff) return off <= 0;
  u32 noise = static_cast<u32>(x) * 0x9E3779B1 ^ static_cast<u32>(y) * 0x85EBCA77;
  noise = (noise ^ noise >> 15) * 0x2C1B3C6D >> 16;
  return static_cast<i32>(noise % kMostOff) >= off;
}

bool HasInk(const u8* first, const u8* last, u8 white) {
  return std::any_of(first, last, [white](u8 value) { return std::abs(value - white) > 1; });
}

class Cover {
 public:
  Cover(const BVFileSpec& page, const BVFileSpec& part, bool hidesPlates);

  void LeaveWhatLiesUnderInks();
  bool IsEmpty() const;
  i32 GetWidth() const { return width_; }
  bool Shows(i32 x, i32 y) const { return !(GetRow(y)[x / 8] & 0x80 >> x % 8); }
  // Near the edges it shines through where a page is shown smaller.
  bool Hides(i32 column, i32 row) const;
  const BVPtr<BVBuffer>& GetStencil() const { return stencil_; }

 private:
  struct Tile {
    i32 shown = 0, underInk = 0;  // pixels
  };

  u8* GetRow(i32 y) const { return stencil_->GetData() + i64{y} * ((width_ + 7) / 8); }
  const Tile& At(i32 column, i32 row) const {
    return tiles_[static_cast<size_t>(row) * static_cast<size_t>(columns_) +
                  static_cast<size_t>(column)];
  }
  Tile& At(i32 column, i32 row) { return const_cast<Tile&>(std::as_const(*this).At(column, row)); }
  void Clear(i32 column, i32 row);

  i32 width_, height_, columns_, rows_;
  std::vector<Tile> tiles_;
  BVPtr<BVBuffer> stencil_;
};

Cover::Cover(const BVFileSpec& page, const BVFileSpec& partOfPage, bool hidesPlates) {
  BVPixMapTiff whole, part;
  OpenRows(whole, page);
  OpenRows(part, partOfPage);
  width_ = whole.GetWidth();
  height_ = whole.GetHeight();
  columns_ = (width_ + kTile - 1) / kTile;
  rows_ = (height_ + kTile - 1) / kTile;
  const i32 channels = whole.GetChannelCount(), process = part.GetChannelCount();
  const u8 white = GetWhite(process);
  if (part.GetWidth() != width_ || part.GetHeight() != height_ || channels < process) {
    BVRaise(BVError::DimMismatch, "PageCover", __LINE__);
  }
  tiles_.resize(static_cast<size_t>(columns_) * static_cast<size_t>(rows_));
  const u64 size = static_cast<u64>(height_) * static_cast<u64>((width_ + 7) / 8);
  stencil_ = BVNew<BVBuffer>(nullptr, size);
  std::fill_n(stencil_->GetData(), size, 255);
  for (i32 y = 0; y < height_; ++y) {
    const u8 *a = whole.GetRow(y), *b = part.GetRow(y);
    for (i32 x = 0; x < width_; ++x, a += channels, b += process) {
      if (!HasInk(b, b + process, white) || !LookAlike(a, b, process, x, y)) continue;
      Tile& tile = At(x / kTile, y / kTile);
      if (hidesPlates && HasInk(a + process, a + channels, 0)) {
        ++tile.underInk;
      } else {
        ++tile.shown;
        GetRow(y)[x / 8] &= static_cast<u8>(~(0x80 >> x % 8));
      }
    }
  }
}

bool Cover::IsEmpty() const {
  return std::all_of(tiles_.begin(), tiles_.end(), [](const Tile& tile) { return !tile.shown; });
}

void Cover::Clear(i32 column, i32 row) {
  At(column, row) = Tile();
  const i32 first = column * kTile / 8, last = std::min(first + kTile / 8, (width_ + 7) / 8);
  for (i32 y = row * kTile; y < std::min((row + 1) * kTile, height_); ++y) {
    std::fill(GetRow(y) + first, GetRow(y) + last, 255);
  }
}

// A varnish over a part of a photograph has a plate of its own, which the cover would hide. All
// that hangs together with such a part is left as the inks print it, or its edge would be seen.
void Cover::LeaveWhatLiesUnderInks() {
  std::vector<std::pair<i32, i32>> open;
  for (i32 row = 0; row < rows_; ++row) {
    for (i32 column = 0; column < columns_; ++column) {
      if (At(column, row).underInk >= kTile * kTile / 2) open.emplace_back(column, row);
    }
  }
  while (!open.empty()) {
    const auto [column, row] = open.back();
    open.pop_back();
    if (!At(column, row).shown && !At(column, row).underInk) continue;
    Clear(column, row);
    if (column > 0) open.emplace_back(column - 1, row);
    if (column + 1 < columns_) open.emplace_back(column + 1, row);
    if (row > 0) open.emplace_back(column, row - 1);
    if (row + 1 < rows_) open.emplace_back(column, row + 1);
  }
}

bool Cover::Hides(i32 column, i32 row) const {
  for (i32 r = std::max(row - 1, 0); r <= std::min(row + 1, rows_ - 1); ++r) {
    for (i32 c = std::max(column - 1, 0); c <= std::min(column + 1, columns_ - 1); ++c) {
      const i32 width = std::min(kTile, width_ - c * kTile);
      if (At(c, r).shown < width * std::min(kTile, height_ - r * kTile)) return false;
    }
  }
  return true;
}

}  // namespace

BVPtr<BVBuffer> CoverPage(const BVFileSpec& page, const BVFileSpec& part, const BVFileSpec& cover,
                          Below below, const BVFileSpec& model) {
  Cover seen(model.HasName() ? model : page, part, true);
  seen.LeaveWhatLiesUnderInks();
  if (seen.IsEmpty()) return nullptr;
  const i32 width = seen.GetWidth();
  ChangeRows(cover, [&](i32 y, std::vector<u8>& row) {
    for (i32 x = 0; x < width; ++x) {
      if (!seen.Shows(x, y)) PaintWhite(row, width, x, 1);
    }
  });
  if (below == Below::kStays) return seen.GetStencil();
  ChangeRows(page, [&](i32 y, std::vector<u8>& row) {
    for (i32 x = 0; x < width; x += kTile) {
      if (seen.Hides(x / kTile, y / kTile)) PaintWhite(row, width, x, std::min(kTile, width - x));
    }
  });
  return seen.GetStencil();
}

void PaintCoverInto(const BVFileSpec& page, const BVFileSpec& part, const BVFileSpec& cover) {
  const Cover seen(page, part, false);
  if (seen.IsEmpty()) return;
  const i32 width = seen.GetWidth();
  BVPixMapTiff colors;
  OpenRows(colors, cover);
  ChangeRows(page, [&](i32 y, std::vector<u8>& row) {
    const i32 channels = static_cast<i32>(row.size()) / width;
    const u8* const from = colors.GetRow(y);
    for (i32 x = 0; x < width; ++x) {
      if (seen.Shows(x, y)) std::copy_n(from + x * channels, channels, row.data() + x * channels);
    }
  });
}

void PrintBlackAlone(const BVFileSpec& page, const BVFileSpec& part, const BVFileSpec& gray,
                     const BVFileSpec& rgb) {
  constexpr i32 kBlack = 3;
  const Cover seen(page, part, false);
  if (seen.IsEmpty()) return;
  const i32 width = seen.GetWidth();
  BVPixMapTiff black;
  OpenRows(black, gray);
  ChangeRows(page, [&](i32 y, std::vector<u8>& row) {
    const i32 channels = static_cast<i32>(row.size()) / width;
    const u8* const ink = black.GetRow(y);
    for (i32 x = 0; x < width; ++x) {
      if (!seen.Shows(x, y)) continue;
      std::fill_n(row.data() + x * channels, kBlack, 0);
      row[static_cast<size_t>(x * channels + kBlack)] = ink[x];
    }
  });
  if (!rgb.HasName()) return;
  ChangeRows(rgb, [&](i32 y, std::vector<u8>& row) {
    for (i32 x = 0; x < width; ++x) {
      if (seen.Shows(x, y)) PaintWhite(row, width, x, 1);
    }
  });
}

void TurnIntoLab(const BVFileSpec& cover) {
  ChangeRows(cover, [](i32, std::vector<u8>& row) {
    ConvertWideRGBToLab(row.data(), static_cast<i32>(row.size() / 3));
  });
}
