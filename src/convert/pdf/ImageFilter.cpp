#include "convert/pdf/ImageFilter.h"

#include <algorithm>
#include <cstring>

#include "base/core/AskHost.h"
#include "base/platform/Parallel.h"
#include "color/space/Colors.h"
#include "image/PixMap.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/object/PDFError.h"

namespace {

constexpr char kSource[] = "PDFColorProcessor";
constexpr i64 kBandSize = 4 << 20;  // bytes

template <class Sample>
void InvertSamples(Sample* samples, i64 count) {
  for (i64 i = 0; i < count; ++i) samples[i] = static_cast<Sample>(~samples[i]);
}

u32 GetSrcType(const PDFSampleConversion& conversion) {
  return conversion.type || !conversion.trafo ? conversion.type : conversion.trafo->GetSrcType();
}

i64 GetPixelCount(const PDFSampleConversion& conversion) {
  return i64{std::max(conversion.width, 0)} * std::max(conversion.height, 0);
}

}  // namespace

bool IsFatalForPDFImages(const BVError& error) {
  return error.GetCode() == BVError::Cancel || error.GetCode() == BVError::MemFullErr;
}

BVArray<u8> ConvertPDFSamples(const BVArray<u8>& samples, const PDFObj& space,
                              const PDFConvertedSpace& converted) {
  PDFSampleConversion conversion;
  conversion.type = GetPDFColorSpaceType(space);
  conversion.trafo = converted.trafo;
  conversion.decoder = NewPDFImageDecoder(PDFObj(), space, 8);
  PDFSampleConverter converter(conversion);
  const i32 channels = converter.GetSrcChannels();
  if (channels < 1) BVRaise(BVError::DivZero, kSource, 687);
  const i32 pixels = samples.GetCount() / channels;
  BVArray<u8> source = samples, result;
  result.SetSizeUninitialized(CheckedIntCast(i64{pixels} * converter.GetDstChannels()));
  converter.Convert(pixels, source.GetBuffer(), result.GetBuffer());
  return result;
}

PDFSampleConverter::PDFSampleConverter(const PDFSampleConversion& conversion)
    : isWide_(conversion.resultBits == 16),
      decoder_(conversion.decoder),
      type_(GetSrcType(conversion)),
      converter_(conversion.trafo.GetOrNull(), type_,
                 isWide_ ? BVPixMap::k16Bits : BVPixMap::k8Bits) {}

void PDFSampleConverter::Convert(i64 pixels, u8* src, u8* dst) {
  if (!isWide_) {
    if (decoder_) decoder_->Decode8(CheckedIntCast(pixels), src, src);
    return ConvertSamples(pixels, src, dst);
  }
  u16* const wideSrc = reinterpret_cast<u16*>(src);
  u16* const wideDst = reinterpret_cast<u16*>(dst);
  SwapBytes16Array(wideSrc, pixels * GetSrcChannels());
  if (decoder_) decoder_->Decode16(CheckedIntCast(pixels), wideSrc, wideSrc);
  ConvertSamples(pixels, wideSrc, wideDst);
  SwapBytes16Array(wideDst, pixels * GetDstChannels());
}

// The library counts the ink of gray.
template <class Sample>
void PDFSampleConverter::ConvertSamples(i64 pixels, Sample* src, Sample* dst) {
  const bool inverts = type_ == kColorGray, invertsBack = converter_.GetDstType() == kColorGray;
  if (inverts) InvertSamples(src, pixels);
  converter_.Convert(pixels, reinterpret_cast<const u8*>(src), reinterpret_cast<u8*>(dst));
  if (invertsBack) InvertSamples(dst, pixels);
}

PDFImageFilter::PDFImageFilter(const PDFSampleConversion& conversion)
    : conversion_(conversion), converter_(conversion), pixels_(GetPixelCount(conversion)) {
  const i32 bits = conversion.bits, resultBits = conversion.resultBits;
  const bool isKnown = bits == 1 || bits == 2 || bits == 4 || bits == 8 || bits == 16;
  if (!isKnown || (resultBits != 8 && (resultBits != 16 || bits != 16))) {
    BVRaise(BVError::ArgErr, kSource, 424, "Samples of impossible size");
  }
  const i64 channels = std::max({converter_.GetSrcChannels(), converter_.GetDstChannels(), 1});
  // Every eighth pixel ends with a byte, whatever the samples.
  bandPixels_ = std::max<i64>(kBandSize / (channels * ((bits + 7) / 8)) & ~i64{7}, 8);
}

void PDFImageFilter::SetStream(BVStream* stream, bool adopt) {
  BVFilter::SetStream(stream, adopt);
  done_ = 0;
  position_ = 0;
  converted_.RemoveAll();
}

void PDFImageFilter::Seek(i64 offset, u32 origin) {
  if (offset != 0 || origin != kFromStart) BVRaise(BVError::UndefProc, kSource, 519);
  NeedStream()->Seek(0, kFromStart);
  done_ = 0;
  position_ = 0;
  converted_.RemoveAll();
}

u64 PDFImageFilter::Read(void* buffer, u64 size) {
  u8* const target = static_cast<u8*>(buffer);
  u64 copied = 0;
  while (copied < size) {
    const u64 left = static_cast<u64>(converted_.GetCount()) - position_;
    if (left == 0) {
      if (!ConvertBand()) break;
      continue;
    }
    const u64 count = std::min(left, size - copied);
    std::memcpy(target + copied, converted_.GetData() + position_, count);
    copied += count;
    position_ += count;
  }
  return copied;
}

// False at the end of the image; then nothing is held any more.
bool PDFImageFilter::ConvertBand() {
  AskHost();
  position_ = 0;
  const i64 pixels = ReadBand();
  if (pixels == 0) {
    for (BVArray<u8>* buffer : {&packed_, &samples_, &converted_}) buffer->RemoveAll();
    return false;
  }
  const i64 size = pixels * converter_.GetDstChannels() * (conversion_.resultBits / 8);
  converted_.SetSizeUninitialized(CheckedIntCast(size));
  converter_.Convert(pixels, samples_.GetBuffer(), converted_.GetBuffer());
  done_ += pixels;
  return true;
}

i64 PDFImageFilter::ReadBand() {
  // A single thread is faster with what its cache holds.
  const i64 most =
      GetWorkerCount() > 1 ? bandPixels_ : std::max(bandPixels_ / 16 & ~i64{7}, i64{8});
  i64 pixels = std::min(most, pixels_ - done_);
  if (pixels <= 0 || converter_.GetSrcChannels() < 1) return 0;
  const i64 count = pixels * converter_.GetSrcChannels();
  samples_.SetSizeUninitialized(CheckedIntCast(count * std::max(conversion_.bits, 8) / 8));
  u8* const samples = samples_.GetBuffer();
  if (conversion_.bits < 8) return ReadPackedBand(pixels);
  ReadSamples(samples, count * conversion_.bits / 8);
  if (conversion_.bits > conversion_.resultBits) {
    for (i64 i = 0; i < count; ++i) samples[i] = samples[2 * i];
  }
  return pixels;
}

// Answers how many pixels fit: a band ends with a byte of the data.
i64 PDFImageFilter::ReadPackedBand(i64 pixels) {
  const i64 channels = converter_.GetSrcChannels();
  i64 read = 0;
  while (read < pixels) {
    const i64 rest = conversion_.width - (done_ + read) % conversion_.width;
    i64 count = std::min(rest, pixels - read);
    if (count < rest) count &= ~i64{7};
    if (count == 0) break;
    const i64 bytes = (count * channels * conversion_.bits + 7) / 8;
    packed_.SetSizeUninitialized(CheckedIntCast(bytes));
    ReadSamples(packed_.GetBuffer(), bytes);
    UnpackPDFSamples(packed_.GetData(), count * channels, conversion_.bits, false,
                     samples_.GetBuffer() + read * channels);
    read += count;
  }
  return read;
}

// In portions, so that a fault in the data costs no more than what lies behind it.
void PDFImageFilter::ReadSamples(u8* samples, i64 bytes) {
  constexpr i64 kPortion = 1 << 12;
  i64 done = 0;
  while (done < bytes) {
    const i64 wanted = std::min(bytes - done, kPortion),
              count = ReadPortion(samples + done, wanted);
    done += count;
    if (count < wanted) break;
  }
  if (done == bytes) return;
  if (!conversion_.damage) {
    ThrowPDFError(pdfErrBadData, "Image stream deliveres incomplete data", kSource, __LINE__);
  }
  *conversion_.damage = true;
  const u32 type = GetSrcType(conversion_);
  const bool countsInk = type == kColorCMYK || BVColors::IsNColorType(type);
  std::memset(samples + done, countsInk ? 0 : 0xFF, static_cast<size_t>(bytes - done));
}

i64 PDFImageFilter::ReadPortion(u8* samples, i64 bytes) {
  try {
    return static_cast<i64>(NeedStream()->Read(samples, static_cast<u64>(bytes)));
  } catch (const BVError& error) {
    if (!conversion_.damage || IsFatalForPDFImages(error)) throw;
    return 0;
  }
}
