// Pixels through transforms.
#include <algorithm>
#include <cstring>

#include "base/core/Progress.h"
#include "base/platform/Parallel.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "color/table/LinkGenericTrafo.h"
#include "image/PixMap.h"
#include "image/PixMapColors.h"

namespace {

constexpr i32 kRunLength = 1 << 14;       // pixels that one thread takes at a time
constexpr u64 kBandSize = u64{16} << 20;  // bytes of a streamed image in memory

// Applies one transform to runs of pixels of one format, on all cores where it allows that.
class PixelConverter {
 public:
  PixelConverter(BVTrafo* trafo, const BVPixMap& source)
      : trafo_(trafo), srcType_(source.GetColorType()), dataType_(source.GetDataType()) {
    srcChannels_ = dstChannels_ = source.GetChannelCount();
    dstType_ = srcType_;
    if (!trafo) return;
    dstChannels_ = trafo->GetDstDim(srcChannels_);
    if (const u32 type = trafo->GetDstType(srcType_)) dstType_ = type;
    if (BVColors::GetChannelCount(dstType_) != dstChannels_ ||
        (trafo->GetSrcDim() && trafo->GetSrcDim() != srcChannels_)) {
      BVRaise(BVError::DimMismatch, "BVPixMap", __LINE__,
              "The transform does not fit the channels of the image");
    }
    isFast_ = dataType_ == BVPixMap::k8Bits ? trafo->HasFast8() : trafo->HasFast16();
    if (isFast_) MakeClones();
  }

  u32 GetDstType() const { return dstType_; }

  template <class Report>
  void Convert(i64 pixels, const u8* src, u8* dst, Report report) {
    const i64 srcSize = i64{srcChannels_} * dataType_, dstSize = i64{dstChannels_} * dataType_;
    if (!trafo_) {
      std::memcpy(dst, src, static_cast<u64>(pixels * srcSize));
    } else if (isFast_) {
      ParallelFor(
          pixels, kRunLength, clones_.GetCount(),
          [&](i64 first, i64 end, i32 worker) {
            ConvertRun(*clones_.GetAt(worker), static_cast<i32>(end - first), src + first * srcSize,
                       dst + first * dstSize);
          },
          report);
    } else {
      for (i64 done = 0; done < pixels; done += 4 * kRunLength) {
        report(done);
        const i32 count = static_cast<i32>(std::min<i64>(4 * kRunLength, pixels - done));
        const BVMatrix colors = PixelsToColors(src + done * srcSize, count, srcType_, dataType_);
        ColorsToPixels(trafo_->ApplyMatrix(colors), dstType_, dataType_, dst + done * dstSize);
      }
    }
  }

 private:
  void MakeClones() {
    clones_.Add(BVPtr<BVTrafo>(trafo_, false));
    for (i32 i = 1, count = GetWorkerCount(); i < count; ++i) {
      const BVPtr<BVTrafo> clone = trafo_->CloneForThread();
      if (!clone) return;
      clones_.Add(clone);
    }
  }

  void ConvertRun(BVTrafo& trafo, i32 count, const u8* src, u8* dst) const {
    if (dataType_ == BVPixMap::k8Bits) {
      trafo.Convert8(count, 1, src, dst, 0, 0);
    } else {
      trafo.Convert16(count, 1, reinterpret_cast<const u16*>(src), reinterpret_cast<u16*>(dst), 0,
                      0);
    }
  }

  BVTrafo* trafo_;
  u32 srcType_, dstType_, dataType_;
  i32 srcChannels_, dstChannels_;
  bool isFast_ = false;
  BVArray<BVPtr<BVTrafo>> clones_;
};

auto ReportTo(BVProgress* progress, double start, double share) {
  return [=](i64 done) {
    if (progress) progress->SetProgress(start + static_cast<double>(done) * share);
  };
}

}  // namespace

void BVPixMap::ApplyTrafo(const BVPixMap& source, BVTrafo* trafo, BVProgress* progress) {
  PixelConverter converter(trafo, source);
  const u8* from = source.LockRead();
  const BVPtr<BVPixMapData> held = source.data_;  // this may be the same image
  const i64 pixels = i64{source.width_} * source.height_;
  SetFormat(source.width_, source.height_, converter.GetDstType(), source.dataType_);
  AllocatePixels();
  converter.Convert(pixels, from, LockWrite(),
                    ReportTo(progress, 0, 1 / static_cast<double>(pixels)));
  ForgetPreview();
  if (progress) progress->SetProgress(1);
}

void BVPixMap::ConvertColorType(u32 colorType, BVProgress* progress) {
  if (colorType == colorType_) return;
  const auto trafo = BVNew<BVDefaultColorTrafo>(colorType_, colorType);
  const auto link = BVNew<BVLinkGenericTrafo>();
  link->SetTrafo(trafo.Get());
  ApplyTrafo(*this, link.Get(), progress);
}

void BVPixMap::ConvertDataType(u32 dataType) {
  if (dataType == dataType_) return;
  if (dataType != k8Bits && dataType != k16Bits) {
    BVRaise(BVError::FormatErr, "BVPixMap", __LINE__, "Unknown format of samples");
  }
  const BVPtr<BVPixMapData> held = data_;
  const u8* from = LockRead();
  const u64 samples = GetRowOffset(height_) / dataType_;
  SetFormat(width_, height_, colorType_, dataType);
  AllocatePixels();
  u8* to = LockWrite();
  if (dataType == k8Bits) {
    const u16* wide = reinterpret_cast<const u16*>(from);
    for (u64 i = 0; i < samples; ++i) to[i] = static_cast<u8>((wide[i] * 255u + 32767) / 65535);
  } else {
    u16* wide = reinterpret_cast<u16*>(to);
    for (u64 i = 0; i < samples; ++i) wide[i] = static_cast<u16>(from[i] * 257);
  }
}

void ApplyTrafoStreamed(BVPixMap& output, BVPixMap& source, BVTrafo* trafo, BVProgress* progress) {
  PixelConverter converter(trafo, source);
  const i32 width = source.GetWidth(), height = source.GetHeight();
  const u32 type = converter.GetDstType(), dataType = source.GetDataType();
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

  const u64 size = source.GetRowSize(), outputSize = output.GetRowSize();
  const i32 band = static_cast<i32>(
      std::clamp<u64>(kBandSize / std::max(size, outputSize), 1, static_cast<u64>(height)));
  const BVDataPtr<u8> from(size * static_cast<u64>(band)), to(outputSize * static_cast<u64>(band));
  for (i32 row = 0; row < height; row += band) {
    const i32 rows = std::min(band, height - row);
    for (i32 i = 0; i < rows; ++i) {
      std::memcpy(from.GetData() + size * static_cast<u64>(i), source.GetRow(row + i), size);
    }
    converter.Convert(i64{width} * rows, from.GetData(), to.GetData(),
                      ReportTo(progress, static_cast<double>(row) / height,
                               1.0 / (static_cast<double>(width) * height)));
    if (isStreamed) {
      output.WriteStreamRows(rows, to.GetData());
    } else {
      output.WriteRows(0, row, width, rows, to.GetData());
    }
  }
  if (progress) progress->SetProgress(1);
}
