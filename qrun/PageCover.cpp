#include "qrun/PageCover.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <numeric>
#include <tiff.h>
#include <utility>
#include <vector>

#include "base/core/Error.h"
#include "base/platform/System.h"
#include "convert/pdf/OpaqueColors.h"
#include "image/codec/PixMapTiff.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/PageTree.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Vectors.h"
#include "qrun/LabImages.h"

namespace {

constexpr i32 kTile = 16, kProcess = 4;

// As much as there is of a colour that paper is without; gray is ink here.
u8 GetWhite(i32 channels) {
  return channels == 3 ? 255 : 0;
}

// Pixels of a page; rows count from its top.
struct Area {
  i32 left = 0, top = 0, width = 0, height = 0;
};

void OpenRows(BVPixMapTiff& image, const BVFileSpec& file) {
  image.SetKeepExtraChannels(true);
  image.OpenForStreaming(file);
  if (!image.codec.isStreamed) image.ReadStreamRest();
}

// The rows of an image that shows a part of a page, as if it showed the whole page. One with more
// than four inks has the plates of the page, of which a part may need but some.
class PartRows {
 public:
  PartRows(const BVFileSpec& file, const OpaquePart& part, const Area& page,
           const BVArray<BVString>& pageInks)
      : left_(part.place.left) {
    OpenRows(image_, file);
    channels_ = image_.GetChannelCount();
    top_ = page.height - part.place.bottom - image_.GetHeight();
    width_ = std::min(image_.GetWidth(), page.width - left_);
    if (width_ < 0) BVRaise(BVError::DimMismatch, "PageCover", __LINE__);
    const BVArray<BVString> inks = image_.GetChannelNames().GetChannelNames();
    if (channels_ > kProcess) {
      for (const BVString& ink : inks) plates_.push_back(pageInks.Find(ink));
      channels_ = pageInks.GetCount();
      if (std::count(plates_.begin(), plates_.end(), -1)) {
        BVRaise(BVError::DimMismatch, "PageCover", __LINE__);
      }
    }
    row_.assign(static_cast<size_t>(page.width * channels_), GetWhite(channels_));
  }

  const BVPixMapTiff& GetImage() const { return image_; }
  i32 GetChannelCount() const { return channels_; }
  i32 GetLeft() const { return left_; }
  i32 GetRight() const { return left_ + width_; }
  bool HasRow(i32 y) const { return y >= top_ && y < top_ + image_.GetHeight(); }
  // White where the image shows nothing.
  const u8* GetRow(i32 y) {
    u8* const part = row_.data() + left_ * channels_;
    const i32 size = width_ * channels_;
    if (!HasRow(y)) {
      std::fill_n(part, size, GetWhite(channels_));
    } else if (plates_.empty()) {
      std::copy_n(image_.GetRow(y - top_), size, part);
    } else {
      const u8* from = image_.GetRow(y - top_);
      for (u8* to = part; to < part + size; to += channels_) {
        for (const i32 plate : plates_) to[plate] = *from++;
      }
    }
    return row_.data();
  }

 private:
  BVPixMapTiff image_;
  i32 channels_, left_, top_, width_;
  std::vector<i32> plates_;  // of the page, for each of the image where that has others
  std::vector<u8> row_;
};

// Writes an image of that area in the place of the file. `getRow` has the rows of the whole page.
void WriteRows(const BVFileSpec& file, const BVPixMapTiff& model, const Area& area,
               const std::function<const u8*(i32 y)>& getRow) {
  const BVFileSpec changed = BVFileSpec::MakeTemporary("COVER", BVFileSpec::kTIFF);
  BVPixMapTiff to;
  to.SetFileSpec(changed);
  to.SetKeepExtraChannels(true);
  to.CopyAttachments(model);
  to.SetFlags(COMPRESSION_PACKBITS);
  to.BeginStreamWrite(area.width, area.height, model.GetColorType(), BVPixMap::k8Bits);
  for (i32 y = area.top; y < area.top + area.height; ++y) {
    to.WriteStreamRows(1, getRow(y) + area.left * model.GetChannelCount());
  }
  to.FinishStreamWrite();
  BVSystem::DeleteFile(file);
  BVSystem::MoveFile(changed, file);
}

void ChangeRows(const BVFileSpec& file,
                const std::function<void(i32 y, std::vector<u8>&)>& change) {
  BVPixMapTiff from;
  OpenRows(from, file);
  std::vector<u8> row(from.GetRowSize());
  WriteRows(file, from, {0, 0, from.GetWidth(), from.GetHeight()}, [&](i32 y) {
    std::copy_n(from.GetRow(y), row.size(), row.data());
    change(y, row);
    return row.data();
  });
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
  Cover(const BVFileSpec& page, const OpaquePart& part, bool hidesPlates);

  void LeaveWhatLiesUnderInks();
  bool IsEmpty() const;
  Area GetPage() const { return {0, 0, width_, height_}; }
  const BVArray<BVString>& GetInks() const { return inks_; }
  Area FindSeen() const;  // whole tiles
  bool Shows(i32 x, i32 y) const { return !(GetRow(y)[x / 8] & 0x80 >> x % 8); }
  // Near the edges it shines through where a page is shown smaller.
  bool Hides(i32 column, i32 row) const;
  BVPtr<BVBuffer> CutStencil(const Area& area) const;  // at the edges of tiles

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
  BVArray<BVString> inks_;
  std::vector<Tile> tiles_;
  BVPtr<BVBuffer> stencil_;
};

Cover::Cover(const BVFileSpec& page, const OpaquePart& partOfPage, bool hidesPlates) {
  BVPixMapTiff whole;
  OpenRows(whole, page);
  width_ = whole.GetWidth();
  height_ = whole.GetHeight();
  columns_ = (width_ + kTile - 1) / kTile;
  rows_ = (height_ + kTile - 1) / kTile;
  inks_ = whole.GetChannelNames().GetChannelNames();
  PartRows part(partOfPage.likePage, partOfPage, GetPage(), inks_);
  const i32 channels = whole.GetChannelCount(), partChannels = part.GetChannelCount(),
            process = std::min(partChannels, kProcess);
  const u8 white = GetWhite(process);
  if (channels < process) BVRaise(BVError::DimMismatch, "PageCover", __LINE__);
  tiles_.resize(static_cast<size_t>(columns_) * static_cast<size_t>(rows_));
  const u64 size = static_cast<u64>(height_) * static_cast<u64>((width_ + 7) / 8);
  stencil_ = BVNew<BVBuffer>(nullptr, size);
  std::fill_n(stencil_->GetData(), size, 255);
  for (i32 y = 0; y < height_; ++y) {
    if (!part.HasRow(y)) continue;
    const u8* a = whole.GetRow(y) + part.GetLeft() * channels;
    const u8* b = part.GetRow(y) + part.GetLeft() * partChannels;
    for (i32 x = part.GetLeft(); x < part.GetRight(); ++x, a += channels, b += partChannels) {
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

Area Cover::FindSeen() const {
  i32 left = columns_, right = 0, top = rows_, bottom = 0;
  for (i32 row = 0; row < rows_; ++row) {
    for (i32 column = 0; column < columns_; ++column) {
      if (!At(column, row).shown) continue;
      left = std::min(left, column);
      right = std::max(right, column + 1);
      top = std::min(top, row);
      bottom = row + 1;
    }
  }
  const i32 x = left * kTile, y = top * kTile;
  return {x, y, std::min(right * kTile, width_) - x, std::min(bottom * kTile, height_) - y};
}

BVPtr<BVBuffer> Cover::CutStencil(const Area& area) const {
  const i32 size = (area.width + 7) / 8;
  const BVPtr<BVBuffer> part =
      BVNew<BVBuffer>(nullptr, static_cast<u64>(size) * static_cast<u64>(area.height));
  for (i32 y = 0; y < area.height; ++y) {
    std::copy_n(GetRow(area.top + y) + area.left / 8, size, part->GetData() + i64{y} * size);
  }
  return part;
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

PagePlace CropToOpaqueColors(PDFDoc& document, const PDFObj& page, double resolution) {
  constexpr i32 kInch = 72, kMostPixels = 1 << 20;
  const PDFRect colors = GetPDFOpaqueBox(document, page);
  PagePlace place;
  if (!colors.IsSet() || resolution > kMostPixels || resolution != std::floor(resolution) ||
      !page.DictGet(document.InternName("UserUnit")).IsNull()) {
    return place;
  }
  // So many points are whole pixels: the part is drawn as on the whole page.
  const i32 pixels = static_cast<i32>(resolution), points = kInch / std::gcd(kInch, pixels);
  struct Side {
    double begin, end;
    i32 pixels;  // up to the beginning
  };
  const auto cut = [&](double begin, double end, double first, double last) {
    const double steps = std::max(1.0, std::ceil((end - begin) / points));
    const double from = std::clamp(std::floor((first - begin) / points), 0.0, steps - 1),
                 to = std::clamp(std::ceil((last - begin) / points), from + 1, steps);
    return Side{begin + from * points, std::min(begin + to * points, end),
                static_cast<i32>(from * points * pixels / kInch)};
  };
  TryPDFEntry([&] {
    const PDFRect box(GetPDFPageAttribute(page, "MediaBox"_pdf));
    if (!box.IsSet()) return;
    const Side x = cut(box.GetLeft(), box.GetRight(), colors.GetLeft(), colors.GetRight()),
               y = cut(box.GetBottom(), box.GetTop(), colors.GetBottom(), colors.GetTop());
    const BVVector corners(4, 0, x.begin, y.begin, x.end, y.end);
    page.DictSet("MediaBox"_pdf, VectorToPDFArray(document, corners));
    place = {x.pixels, y.pixels};
  });
  return place;
}

PageCover CoverPage(const BVFileSpec& page, const OpaquePart& part, Below below, CoverSize size,
                    const BVFileSpec& model) {
  Cover seen(model.HasName() ? model : page, part, true);
  seen.LeaveWhatLiesUnderInks();
  if (seen.IsEmpty()) return {};
  const Area whole = seen.GetPage(), area = size == CoverSize::kPage ? whole : seen.FindSeen();
  PartRows cover(part.cover, part, whole, seen.GetInks());
  std::vector<u8> row(static_cast<size_t>(whole.width * cover.GetChannelCount()));
  WriteRows(part.cover, cover.GetImage(), area, [&](i32 y) {
    std::copy_n(cover.GetRow(y), row.size(), row.data());
    for (i32 x = area.left; x < area.left + area.width; ++x) {
      if (!seen.Shows(x, y)) PaintWhite(row, whole.width, x, 1);
    }
    return row.data();
  });
  if (below == Below::kGoes) {
    ChangeRows(page, [&](i32 y, std::vector<u8>& pixels) {
      for (i32 x = 0; x < whole.width; x += kTile) {
        if (!seen.Hides(x / kTile, y / kTile)) continue;
        PaintWhite(pixels, whole.width, x, std::min(kTile, whole.width - x));
      }
    });
  }
  const double width = whole.width, height = whole.height;
  return {seen.CutStencil(area), PDFRect(area.left / width, 1 - (area.top + area.height) / height,
                                         area.width / width, area.height / height)};
}

void PaintCoverInto(const BVFileSpec& page, const OpaquePart& part) {
  const Cover seen(page, part, false);
  if (seen.IsEmpty()) return;
  const Area whole = seen.GetPage();
  PartRows colors(part.cover, part, whole, seen.GetInks()),
      before(part.likePage, part, whole, seen.GetInks());
  const i32 channels = colors.GetChannelCount(), process = std::min(channels, kProcess);
  if (before.GetChannelCount() != channels) BVRaise(BVError::DimMismatch, "PageCover", __LINE__);
  ChangeRows(page, [&](i32 y, std::vector<u8>& row) {
    const i32 pageChannels = static_cast<i32>(row.size()) / whole.width;
    const u8 *const now = colors.GetRow(y), *const old = before.GetRow(y);
    for (i32 x = colors.GetLeft(); x < colors.GetRight(); ++x) {
      if (!seen.Shows(x, y)) continue;
      u8* const to = row.data() + x * pageChannels;
      std::copy_n(now + x * channels, process, to);
      // Other plates may be printed over the part.
      for (i32 i = process; i < channels; ++i) {
        const i32 change = now[x * channels + i] - old[x * channels + i];
        to[i] = static_cast<u8>(std::clamp(to[i] + change, 0, 255));
      }
    }
  });
}

void PrintBlackAlone(const BVFileSpec& page, const OpaquePart& part, const BVFileSpec& rgb) {
  constexpr i32 kBlack = kProcess - 1;
  const Cover seen(page, part, false);
  if (seen.IsEmpty()) return;
  const Area whole = seen.GetPage();
  PartRows black(part.cover, part, whole, seen.GetInks());
  ChangeRows(page, [&](i32 y, std::vector<u8>& row) {
    const i32 channels = static_cast<i32>(row.size()) / whole.width;
    const u8* const ink = black.GetRow(y);
    for (i32 x = black.GetLeft(); x < black.GetRight(); ++x) {
      if (!seen.Shows(x, y)) continue;
      std::fill_n(row.data() + x * channels, kBlack, 0);
      row[static_cast<size_t>(x * channels + kBlack)] = ink[x];
    }
  });
  if (!rgb.HasName()) return;
  ChangeRows(rgb, [&](i32 y, std::vector<u8>& row) {
    for (i32 x = 0; x < whole.width; ++x) {
      if (seen.Shows(x, y)) PaintWhite(row, whole.width, x, 1);
    }
  });
}

void TurnIntoLab(const BVFileSpec& cover) {
  ChangeRows(cover, [](i32, std::vector<u8>& row) {
    ConvertWideRGBToLab(row.data(), static_cast<i32>(row.size() / 3));
  });
}
