#include "image/codec/TiffPages.h"

#include <tiffio.h>

#include "base/core/AskHost.h"
#include "base/io/Stream.h"
#include "image/codec/TiffFile.h"

TiffPages::TiffPages(BVStream* stream, const TiffFile& file)
    : stream_(stream),
      order_(TIFFIsBigEndian(file.Get()) ? kBigEndian : kLittleEndian),
      isLarge_(TIFFIsBigTIFF(file.Get()) != 0) {
  stream->Seek(0, BVStream::kFromEnd);
  left_ = stream->Tell();
}

u64 TiffPages::GetNumber(const u8* bytes, u64 size) const {
  u64 number = 0;
  for (u64 i = 0; i < size; ++i) {
    number = number << 8 | bytes[order_ == kBigEndian ? i : size - 1 - i];
  }
  return number;
}

// Empty when the file ends before, or has been read as often as it is long.
std::vector<u8> TiffPages::ReadBytes(u64 place, u64 size) {
  if (size > left_ || place > INT64_MAX) return {};
  left_ -= size;
  std::vector<u8> bytes(size);
  stream_->Seek(static_cast<i64>(place), BVStream::kFromStart);
  return stream_->Read(bytes.data(), size) == size ? bytes : std::vector<u8>();
}

std::optional<TiffPage> TiffPages::Read(u64 place) {
  constexpr u64 kOldSmallCopy = 2;  // of the tag for kinds that others had before
  AskHost();
  const u64 room = isLarge_ ? 8 : 4, sizeOfCount = isLarge_ ? 8 : 2, entrySize = 2 * room + 4;
  const std::vector<u8> head = ReadBytes(place, sizeOfCount);
  const u64 count = head.empty() ? 0 : GetNumber(head.data(), sizeOfCount);
  if (count == 0 || count > UINT16_MAX) return std::nullopt;
  const std::vector<u8> entries = ReadBytes(place + sizeOfCount, count * entrySize + room);
  if (entries.empty()) return std::nullopt;
  TiffPage page{place, GetNumber(entries.data() + count * entrySize, room)};
  for (const u8* entry = entries.data(); entry < entries.data() + count * entrySize;
       entry += entrySize) {
    const u64 tag = GetNumber(entry, 2), type = GetNumber(entry + 2, 2),
              values = GetNumber(entry + 4, room);
    const u64 size = type == TIFF_SHORT ? 2 : type == TIFF_LONG || type == TIFF_IFD ? 4 : 8;
    const u8* const data = entry + 4 + room;
    const u64 number = size <= room ? GetNumber(data, size) : 0;
    if (tag == TIFFTAG_IMAGEWIDTH) page.width = number;
    if (tag == TIFFTAG_IMAGELENGTH) page.height = number;
    if (tag == TIFFTAG_SUBFILETYPE && (number & (FILETYPE_REDUCEDIMAGE | FILETYPE_MASK))) {
      page.isWhole = false;
    }
    if (tag == TIFFTAG_OSUBFILETYPE && number == kOldSmallCopy) page.isWhole = false;
    if (tag != TIFFTAG_SUBIFD || values == 0 || values > UINT16_MAX) continue;
    const bool isInside = values * size <= room;
    const std::vector<u8> list = isInside ? std::vector<u8>(data, data + values * size)
                                          : ReadBytes(GetNumber(data, room), values * size);
    for (u64 i = 0; i < list.size(); i += size) {
      page.below.push_back(GetNumber(list.data() + i, size));
    }
  }
  if (page.width == 0 || page.height == 0) return std::nullopt;
  return page;
}
