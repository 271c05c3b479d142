#include "qrun/PictureRows.h"

#include <algorithm>
#include <tiff.h>
#include <vector>

#include "base/platform/System.h"
#include "color/space/InkLimitTrafo.h"

namespace {

constexpr i32 kProcess = 4;

bool HasMoreInk(const u8* pixel, u32 limit) {
  return u32{pixel[0]} + pixel[1] + pixel[2] + pixel[3] > limit;
}

bool HasMoreInk(const BVFileSpec& file, u32 limit) {
  BVPixMapTiff image;
  OpenRows(image, file);
  const i32 width = image.GetWidth(), channels = image.GetChannelCount();
  if (channels < kProcess) return false;
  for (i32 y = 0; y < image.GetHeight(); ++y) {
    const u8* const row = image.GetRow(y);
    for (i32 x = 0; x < width; ++x) {
      if (HasMoreInk(row + i64{x} * channels, limit)) return true;
    }
  }
  return false;
}

}  // namespace

void OpenRows(BVPixMapTiff& image, const BVFileSpec& file) {
  image.SetKeepExtraChannels(true);
  image.OpenForStreaming(file);
  if (!image.codec.isStreamed) image.ReadStreamRest();
}

void ChangeRows(const BVFileSpec& file,
                const std::function<void(u8* row, const BVPixMapTiff& image, i32 y)>& change) {
  const BVFileSpec changed = BVFileSpec::MakeTemporary("CHANGED", BVFileSpec::kTIFF);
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
    change(row.data(), from, y);
    to.WriteStreamRows(1, row.data());
  }
  to.FinishStreamWrite();
  BVSystem::DeleteFile(file);
  BVSystem::MoveFile(changed, file);
}

void LimitInks(const BVFileSpec& file, i32 percent) {
  const u32 limit = static_cast<u32>(percent * 255 / 100);
  if (!HasMoreInk(file, limit)) return;
  ChangeRows(file, [limit](u8* row, const BVPixMapTiff& image, i32) {
    const i32 channels = image.GetChannelCount();
    for (i32 x = 0; x < image.GetWidth(); ++x) {
      u8* const pixel = row + i64{x} * channels;
      if (HasMoreInk(pixel, limit)) ClampInkTotal8(pixel, kProcess, limit);
    }
  });
}
