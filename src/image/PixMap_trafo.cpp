// Pixels through transforms.
#include <algorithm>
#include <cstring>
#include <memory>

#include "base/core/Progress.h"
#include "base/platform/SideThread.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/table/LinkGenericTrafo.h"
#include "image/PixelConverter.h"
#include "image/PixMap.h"

namespace {

// Samples of a band. What a conversion has read and written stays in the caches, and no band is so
// short that threads wait for each other.
constexpr i64 kBandSize = i64{4} << 20;

// The returned function holds copies of its arguments, so it may outlive this call. It turns a
// count of pixels within a band into a fraction of the whole, and does nothing without a progress.
auto ReportTo(BVProgress* progress, double start, double share) {
  return [=](i64 done) {
    if (progress) progress->SetProgress(start + static_cast<double>(done) * share);
  };
}

}  // namespace

void BVPixMap::ApplyTrafo(const BVPixMap& source, BVTrafo* trafo, BVProgress* progress) {
  ConvertPixels(source, trafo, false, progress);
}

void BVPixMap::ConsumeWithTrafo(BVPixMap& source, BVTrafo* trafo, BVProgress* progress) {
  // Another image may share the pixels.
  const bool isSole = &source != this && source.data_ && source.data_->GetRefCount() == 1;
  ConvertPixels(source, trafo, isSole, progress);
  // The samples have been forgotten band by band, so the source must not keep pointing to them. A
  // shared source keeps its pixels.
  if (isSole) source.data_ = nullptr;
}

void BVPixMap::ConvertPixels(const BVPixMap& source, BVTrafo* trafo, bool forgetsSource,
                             BVProgress* progress) {
  BVPixelConverter converter(trafo, source.GetColorType(), source.GetDataType());
  const u8* const from = source.LockRead();
  // Allocating below replaces data_. When source is this image, only this reference keeps the
  // memory behind the read pointer alive, and the sizes too must be taken before SetFormat changes
  // them.
  const BVPtr<BVPixMapData> held = source.data_;  // this may be the same image
  const i64 pixels = i64{source.width_} * source.height_, sample = source.dataType_;
  const i64 fromSize = converter.GetSrcChannels() * sample,
            toSize = converter.GetDstChannels() * sample;
  // The band is counted in pixels, by the side with more channels. From RGB to CMYK it is
  // 4,194,304 / 4 = 1,048,576 pixels, with 8 bits as with 16.
  const i64 band = kBandSize * sample / std::max(fromSize, toSize);
  SetFormat(source.width_, source.height_, converter.GetDstType(), source.dataType_);
  AllocatePixels();
  u8* const to = LockWrite();
  for (i64 done = 0, end; done < pixels; done = end) {
    end = std::min(done + band, pixels);
    const double all = static_cast<double>(pixels);
    converter.Convert(end - done, from + done * fromSize, to + done * toSize,
                      ReportTo(progress, static_cast<double>(done) / all, 1 / all));
    // Both sides are unlocked by the bytes of this band, so that pixels in a file need not all
    // stay in memory until the end.
    held->Unlock(static_cast<u64>((end - done) * fromSize));
    data_->Unlock(static_cast<u64>((end - done) * toSize));
    if (forgetsSource) {
      // Only now may the range go, since the conversion of this band has read it.
      held->Forget(static_cast<u64>(done * fromSize), static_cast<u64>(end * fromSize));
    }
  }
  // The preview showed the pixels from before the conversion.
  ForgetPreview();
  if (progress) progress->SetProgress(1);
}

void BVPixMap::ConvertColorType(u32 colorType, BVProgress* progress) {
  if (colorType == colorType_) return;
  const auto trafo = BVNew<BVDefaultColorTrafo>(colorType_, colorType);
  const auto link = BVNew<BVLinkGenericTrafo>();
  link->SetTrafo(trafo.Get());
  // Converts in place, which works because ConvertPixels holds on to the old pixels.
  ApplyTrafo(*this, link.Get(), progress);
}

void BVPixMap::ConvertDataType(u32 dataType) {
  // Nothing is done for the present type, and this comes before the pixels are touched.
  if (dataType == dataType_) return;
  if (dataType != k8Bits && dataType != k16Bits) {
    BVRaise(BVError::FormatErr, "BVPixMap", __LINE__, "Unknown format of samples");
  }
  const BVPtr<BVPixMapData> held = data_;
  const u8* from = LockRead();
  // Must be counted before SetFormat, which changes both the row offsets and the bytes per sample.
  const u64 samples = GetRowOffset(height_) / dataType_;
  SetFormat(width_, height_, colorType_, dataType);
  AllocatePixels();
  u8* to = LockWrite();
  if (dataType == k8Bits) {
    const u16* wide = reinterpret_cast<const u16*>(from);
    // Rounds to the nearest value, so 32896 gives back 128. The largest product, 65535 * 255 +
    // 32767, still fits into 32 bits.
    for (u64 i = 0; i < samples; ++i) to[i] = static_cast<u8>((wide[i] * 255u + 32767) / 65535);
  } else {
    u16* wide = reinterpret_cast<u16*>(to);
    for (u64 i = 0; i < samples; ++i) wide[i] = static_cast<u16>(from[i] * 257);
  }
}

// Output and source must be two images, because the output gets its new format before the first
// row of the source is read.
void ApplyTrafoStreamed(BVPixMap& output, BVPixMap& source, BVTrafo* trafo, BVProgress* progress) {
  BVPixelConverter converter(trafo, source.GetColorType(), source.GetDataType());
  const i32 width = source.GetWidth(), height = source.GetHeight();
  const u32 type = converter.GetDstType(), dataType = source.GetDataType();
  // Without a transform the colors stay the same, so what is attached to the source still applies.
  if (trafo) {
    output.ForgetPreview();
  } else {
    output.CopyAttachments(source);
  }
  const bool isStreamed = output.CanOpenForStreaming();
  if (isStreamed) {
    output.BeginStreamWrite(width, height, type, dataType);
  } else {
    output.Create(width, height, type, dataType);
  }
  // With nothing to convert, rows go straight from the source to the output and need no buffers.
  if (!trafo && output.PacksOnAllCores()) {
    for (i32 row = 0; row < height; ++row) {
      if (progress && row % 64 == 0) progress->SetProgress(double{1} * row / height);
      output.WriteStreamRows(1, source.GetRow(row));
    }
    if (progress) progress->SetProgress(1);
    return;
  }

  const u64 size = source.GetRowSize(), outputSize = output.GetRowSize();
  const i64 longest = static_cast<i64>(std::max(size, outputSize) / dataType);
  // At least one row, however wide, and at most the image. For 1000 pixels from RGB to CMYK,
  // 4,194,304 / 4000 gives 1048 rows.
  const i32 band = static_cast<i32>(std::clamp<i64>(kBandSize / longest, 1, height));
  const auto newBand = [band](u64 rowSize) {
    return std::make_unique_for_overwrite<u8[]>(rowSize * static_cast<u64>(band));
  };
  const auto from = newBand(size);
  // One buffer can be written while the next band is converted into the other. A single input
  // buffer is enough, as its conversion has ended before it is filled again.
  const std::unique_ptr<u8[]> to[] = {newBand(outputSize), newBand(outputSize)};
  // Declared after the buffers, so it is destroyed before them.
  BVSideThread writing;  // while the next band is read and converted
  for (i32 row = 0; row < height; row += band) {
    const i32 rows = std::min(band, height - row);
    for (i32 i = 0; i < rows; ++i) {
      std::memcpy(from.get() + size * static_cast<u64>(i), source.GetRow(row + i), size);
    }
    // Bands alternate between the two buffers. This relies on Start not overtaking the write
    // before it, or a buffer would be refilled while still in use.
    u8* const converted = to[row / band % 2].get();
    converter.Convert(i64{width} * rows, from.get(), converted,
                      ReportTo(progress, static_cast<double>(row) / height,
                               1.0 / (static_cast<double>(width) * height)));
    // The row numbers and the buffer are copied, since the loop moves on while the write runs.
    const auto write = [&output, isStreamed, width, row, rows, converted] {
      if (isStreamed) {
        output.WriteStreamRows(rows, converted);
      } else {
        output.WriteRows(0, row, width, rows, converted);
      }
    };
    if (row + rows < height && !output.PacksOnAllCores()) {
      writing.Start(write);
    } else {
      // The last band, or each one if the output packs on all cores, is written here after the
      // pending write. This keeps the rows in order and leaves no write running on return.
      writing.Wait();
      write();
    }
  }
  if (progress) progress->SetProgress(1);
}
