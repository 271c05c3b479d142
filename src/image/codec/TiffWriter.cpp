#include "image/codec/TiffWriter.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <tiffio.h>

#include "base/platform/Parallel.h"
#include "color/space/Colors.h"
#include "color/space/ColorTypes.h"
#include "image/ChannelResources.h"
#include "image/codec/Exif.h"
#include "image/codec/PackLZW.h"
#include "image/codec/PixMapCodec.h"
#include "image/codec/TiffFile.h"

namespace {

constexpr u64 kStripSize = 1 << 18;
constexpr i32 kStripsInBand = 64;
constexpr u64 kClassicHeader = 8;

template <class... Values>
void SetField(const TiffFile& file, u32 tag, Values... values) {
  if (TIFFSetField(file.Get(), tag, values...) != 1) file.Raise("TiffWriter", __LINE__);
}

// Channels that nobody named are likely masks.
bool HasNamedInk(const BVPixMap& image, i32 colors) {
  const BVInkColorSpace names = image.GetChannelNames();
  for (i32 i = colors; i < names.GetChannelCount(); ++i) {
    if (!(names.GetChannelName(i) == BVString::Format("Channel %d", i + 1))) return true;
  }
  return false;
}

// From one pixel to the next.
template <class Sample>
void PutDifferences(const Sample* row, i32 width, i32 channels, Sample* to) {
  const i64 count = i64{width} * channels;
  std::copy_n(row, channels, to);
  for (i64 i = channels; i < count; ++i) to[i] = static_cast<Sample>(row[i] - row[i - channels]);
}

}  // namespace

TiffWriter::TiffWriter(BVStream* stream, const BVPixMap& image, i32 compression, bool namesInks,
                       u64 maxClassicSize)
    : stream_(stream),
      image_(image),
      namesInks_(namesInks),
      maxClassicSize_(maxClassicSize),
      rowSize_(image.GetRowSize()),
      width_(image.GetWidth()),
      height_(image.GetHeight()),
      channels_(image.GetChannelCount()),
      dataType_(image.GetDataType()),
      firstInverted_(channels_) {
  const u64 size = image.GetRowOffset(height_);
  // Noise grows when it is packed: LZW takes up to 12 bits for a byte.
  Begin(compression, (compression == COMPRESSION_NONE ? size : size + size / 2) > maxClassicSize);
  band_ = std::make_unique_for_overwrite<u8[]>(rowSize_ * static_cast<u64>(bandRows_));
  if (isPackedInParallel_) packed_ = std::vector<Packed>(kStripsInBand);
}

TiffWriter::~TiffWriter() = default;

void TiffWriter::Begin(i32 compression, bool isBig) {
  file_ = std::make_unique<TiffFile>(stream_, isBig ? "w8" : "w");
  SetField(*file_, TIFFTAG_IMAGEWIDTH, width_);
  SetField(*file_, TIFFTAG_IMAGELENGTH, height_);
  SetField(*file_, TIFFTAG_BITSPERSAMPLE, 8 * static_cast<i32>(dataType_));
  SetField(*file_, TIFFTAG_SAMPLESPERPIXEL, channels_);
  SetField(*file_, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
  SetColor();
  SetCompression(compression);
  SetAttachments();
}

// The strips have turned out short enough, and stay where they are.
void TiffWriter::BecomeClassic() {
  const std::unique_ptr<TiffFile> big = std::move(file_);
  Begin(compression_, false);
  u32 size = 0;
  void* tables = nullptr;  // that all strips of JPEG data share
  if (compression_ == COMPRESSION_JPEG &&
      TIFFGetField(big->Get(), TIFFTAG_JPEGTABLES, &size, &tables)) {
    SetField(*file_, TIFFTAG_JPEGTABLES, size, tables);
  }
  file_->TakeStrips(*big);
}

void TiffWriter::SetColor() {
  const BVInkColorSpace names = image_.GetChannelNames();
  const u32 type = image_.GetColorType();
  const bool isNColor = BVColors::IsNColorType(type);
  if (type == kColorRGB || (isNColor && names.IsRGBBased(true))) {
    SetField(*file_, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB);
    SetExtraChannels(3);
  } else if (type == kColorCMYK || (isNColor && !namesInks_ && names.IsCMYKBased(true))) {
    SetField(*file_, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_SEPARATED);
    SetField(*file_, TIFFTAG_INKSET, INKSET_CMYK);
    SetExtraChannels(4);
  } else if (type == kColorGray || CountColors(image_) == 1) {
    SetField(*file_, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISBLACK);
    SetExtraChannels(1);
    firstInverted_ = 0;
  } else if (type == kColorLab || IsLabBased(names)) {
    SetField(*file_, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_CIELAB);
    SetExtraChannels(3);
    isLab_ = true;
  } else if (isNColor || type == kColorCMY) {
    std::string list;
    for (i32 i = 0; i < channels_; ++i) list += std::string(names.GetChannelName(i).CStr()) + '\0';
    SetField(*file_, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_SEPARATED);
    SetField(*file_, TIFFTAG_INKSET, INKSET_MULTIINK);
    SetField(*file_, TIFFTAG_INKNAMES, static_cast<i32>(list.size()), list.data());
    // libtiff counts four inks whatever their names say, and warns of others.
    constexpr i32 kKnownInks = 4;
    const std::vector<u16> types(static_cast<size_t>(std::max(channels_ - kKnownInks, 0)),
                                 EXTRASAMPLE_UNSPECIFIED);
    if (!types.empty()) {
      SetField(*file_, TIFFTAG_EXTRASAMPLES, static_cast<i32>(types.size()), types.data());
    }
  } else {
    BVRaise(BVError::WrongDataType, "TiffWriter", __LINE__, "Color space not supported in TIFF");
  }
}

void TiffWriter::SetExtraChannels(i32 process) {
  firstInverted_ = colors_ = process;
  const i32 count = channels_ - process;
  hasExtraChannels_ = count > 0;
  if (!hasExtraChannels_) return;
  std::vector<u16> types(static_cast<size_t>(count), EXTRASAMPLE_UNSPECIFIED);
  if (image_.GetChannelNames().GetChannelName(process) == kTransparencyName) {
    types[0] = EXTRASAMPLE_UNASSALPHA;
  }
  SetField(*file_, TIFFTAG_EXTRASAMPLES, count, types.data());
}

void TiffWriter::SetCompression(i32 compression) {
  const bool hasPredictor = compression == COMPRESSION_LZW || compression == COMPRESSION_DEFLATE ||
                            compression == COMPRESSION_ADOBE_DEFLATE ||
                            compression == COMPRESSION_ZSTD || compression == COMPRESSION_LZMA;
  const bool isJPEG =
      compression == COMPRESSION_JPEG && dataType_ == BVPixMap::k8Bits && !hasExtraChannels_;
  const bool isPlain = compression == COMPRESSION_NONE || compression == COMPRESSION_PACKBITS;
  if (!(hasPredictor || isJPEG || isPlain) ||
      !TIFFIsCODECConfigured(static_cast<u16>(compression))) {
    return SetCompression(COMPRESSION_LZW);
  }
  SetField(*file_, TIFFTAG_COMPRESSION, compression);
  if (hasPredictor) SetField(*file_, TIFFTAG_PREDICTOR, PREDICTOR_HORIZONTAL);
  rowsPerStrip_ = static_cast<i32>(std::max<u64>(kStripSize / rowSize_, 1));
  if (isJPEG) {
    SetField(*file_, TIFFTAG_JPEGQUALITY, 90);
    rowsPerStrip_ = (rowsPerStrip_ + 15) / 16 * 16;
  }
  rowsPerStrip_ = std::min(rowsPerStrip_, height_);
  SetField(*file_, TIFFTAG_ROWSPERSTRIP, rowsPerStrip_);
  compression_ = compression;
  isPackedInParallel_ = hasPredictor;
  const i64 rows = i64{rowsPerStrip_} * (isPackedInParallel_ ? kStripsInBand : 1);
  bandRows_ = static_cast<i32>(std::min<i64>(rows, height_));
}

// Texts stand beside the size of the image, the rest has directories of its own.
void TiffWriter::SetExif(const BVArray<u8>& exif) {
  const ExifData data = ParseExif(exif);
  for (const ExifEntry& entry : data.main) {
    const bool isKnown =
        std::find(std::begin(kTiffTexts), std::end(kTiffTexts), entry.tag) != std::end(kTiffTexts);
    const std::string text(reinterpret_cast<const char*>(entry.data.GetData()),
                           static_cast<size_t>(entry.data.GetCount()));
    if (isKnown && entry.tag != TIFFTAG_SOFTWARE) SetField(*file_, entry.tag, text.c_str());
  }
  for (const auto& [tag, directory] :
       {std::pair{TIFFTAG_EXIFIFD, &data.camera}, {TIFFTAG_GPSIFD, &data.place}}) {
    if (directory->IsEmpty()) continue;
    stream_->Seek(0, BVStream::kFromEnd);
    SetField(*file_, static_cast<u32>(tag),
             WriteExifDirectory(stream_, *directory, TIFFIsBigTIFF(file_->Get()) != 0));
  }
}

void TiffWriter::SetAttachments() {
  SetField(*file_, TIFFTAG_SOFTWARE, kWriterName);
  SetField(*file_, TIFFTAG_ORIENTATION, image_.GetOrientation());
  if (image_.GetResolutionX() > 0 && image_.GetResolutionY() > 0) {
    SetField(*file_, TIFFTAG_RESOLUTIONUNIT, RESUNIT_INCH);
    SetField(*file_, TIFFTAG_XRESOLUTION, image_.GetResolutionX());
    SetField(*file_, TIFFTAG_YRESOLUTION, image_.GetResolutionY());
  } else {  // the format wants these all the same
    SetField(*file_, TIFFTAG_RESOLUTIONUNIT, RESUNIT_NONE);
    SetField(*file_, TIFFTAG_XRESOLUTION, 1.0);
    SetField(*file_, TIFFTAG_YRESOLUTION, 1.0);
  }
  if (const BVBuffer* profile = image_.GetProfileData()) {
    SetField(*file_, TIFFTAG_ICCPROFILE, static_cast<u32>(profile->GetSize()), profile->GetData());
  }
  const bool hasNamedInk = colors_ > 0 && HasNamedInk(image_, colors_);
  if (!image_.GetImageResources() && !hasNamedInk) return;
  BVPhotoShopImageResource resources = GetResourcesForFile(image_, hasExtraChannels_);
  if (hasNamedInk) DescribeChannels(image_, colors_, resources);
  const BVArray<u8> xmp = resources.GetData(BVPhotoShopImageResource::kXMP);
  if (!xmp.IsEmpty()) {
    SetField(*file_, TIFFTAG_XMLPACKET, static_cast<u32>(xmp.GetCount()), xmp.GetData());
  }
  resources.Remove(BVPhotoShopImageResource::kXMP);
  SetExif(resources.GetData(BVPhotoShopImageResource::kExif));
  resources.Remove(BVPhotoShopImageResource::kExif);
  BVBuffer data;
  resources.Write(&data);
  if (data.GetSize() > 0) {
    SetField(*file_, TIFFTAG_PHOTOSHOP, static_cast<u32>(data.GetSize()), data.GetData());
  }
}

template <class Sample>
void TiffWriter::PrepareRow(Sample* samples) const {
  const i64 count = i64{width_} * channels_;
  if (isLab_) {
    constexpr u32 kMiddle = static_cast<Sample>(-1) / 2 + 1;
    for (i64 i = 0; i < count; i += channels_) {
      samples[i + 1] ^= kMiddle;
      samples[i + 2] ^= kMiddle;
    }
  }
  for (i64 i = 0; i < count && firstInverted_ < channels_; i += channels_) {
    for (i32 j = firstInverted_; j < channels_; ++j) {
      samples[i + j] = static_cast<Sample>(~samples[i + j]);
    }
  }
}

void TiffWriter::WriteRow(const u8* samples) {
  if (next_ == height_) BVRaise(BVError::IndexError, "TiffWriter", __LINE__);
  u8* row = band_.get() + rowSize_ * static_cast<u64>(next_ % bandRows_);
  std::memcpy(row, samples, rowSize_);
  if (dataType_ == BVPixMap::k8Bits) {
    PrepareRow(row);
  } else {
    PrepareRow(reinterpret_cast<u16*>(row));
  }
  ++next_;
  if (next_ % bandRows_ == 0 || next_ == height_) WriteBand();
}

u64 TiffWriter::GetStripSize(i32 strip) const {
  const i32 rows = std::min(rowsPerStrip_, height_ - strip * rowsPerStrip_);
  return rowSize_ * static_cast<u64>(rows);
}

void TiffWriter::WriteBand() {
  const i32 first = nextStrip_, end = (next_ + rowsPerStrip_ - 1) / rowsPerStrip_;
  nextStrip_ = end;
  const u64 stripSize = rowSize_ * static_cast<u64>(rowsPerStrip_);
  if (!isPackedInParallel_) {
    for (i32 i = first; i < end; ++i) {
      if (TIFFWriteEncodedStrip(file_->Get(), static_cast<u32>(i),
                                band_.get() + stripSize * static_cast<u64>(i - first),
                                static_cast<tmsize_t>(GetStripSize(i))) < 0) {
        file_->Raise("TiffWriter", __LINE__);
      }
    }
    return;
  }
  ParallelFor(end - first, 1, [&](i64 begin, i64 stop, i32) {
    for (i64 i = begin; i < stop; ++i) {
      u8* const samples = band_.get() + stripSize * static_cast<u64>(i);
      const u64 size = GetStripSize(first + static_cast<i32>(i));
      Packed& packed = packed_[static_cast<size_t>(i)];
      compression_ == COMPRESSION_LZW ? PackStripLZW(samples, size, packed)
                                      : PackStrip(samples, size, packed);
    }
  });
  for (i32 i = first; i < end; ++i) {
    const Packed& packed = packed_[static_cast<size_t>(i - first)];
    if (TIFFWriteRawStrip(file_->Get(), static_cast<u32>(i), packed.data.GetData() + packed.begin,
                          static_cast<tmsize_t>(packed.end - packed.begin)) < 0) {
      file_->Raise("TiffWriter", __LINE__);
    }
  }
}

// What the library does to it takes several times as long.
void TiffWriter::PackStripLZW(const u8* samples, u64 size, Packed& packed) const {
  const auto differences = std::make_unique_for_overwrite<u8[]>(size);
  for (u64 row = 0; row < size; row += rowSize_) {
    if (dataType_ == BVPixMap::k8Bits) {
      PutDifferences(samples + row, width_, channels_, differences.get() + row);
    } else {
      PutDifferences(reinterpret_cast<const u16*>(samples + row), width_, channels_,
                     reinterpret_cast<u16*>(differences.get() + row));
    }
  }
  packed.data.SetCapacity(GetLongestLZW(size));
  packed.begin = 0;
  packed.end = PackLZW(differences.get(), size, packed.data.GetData());
}

// As that of a file in memory, where it stands behind the header.
void TiffWriter::PackStrip(u8* samples, u64 size, Packed& packed) const {
  packed.data.SetSize(0);
  packed.data.Seek(0, BVStream::kFromStart);
  const TiffFile file(&packed.data, "w");
  SetField(file, TIFFTAG_IMAGEWIDTH, width_);
  SetField(file, TIFFTAG_IMAGELENGTH, rowsPerStrip_);
  SetField(file, TIFFTAG_ROWSPERSTRIP, rowsPerStrip_);
  SetField(file, TIFFTAG_BITSPERSAMPLE, 8 * static_cast<i32>(dataType_));
  SetField(file, TIFFTAG_SAMPLESPERPIXEL, channels_);
  SetField(file, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
  SetField(file, TIFFTAG_COMPRESSION, compression_);
  SetField(file, TIFFTAG_PREDICTOR, PREDICTOR_HORIZONTAL);
  if (TIFFWriteEncodedStrip(file.Get(), 0, samples, static_cast<tmsize_t>(size)) < 0) {
    file.Raise("TiffWriter", __LINE__);
  }
  packed.begin = kClassicHeader;
  packed.end = packed.data.GetSize();
}

void TiffWriter::Finish() {
  if (next_ != height_) {
    BVRaise(BVError::GeneralErr, "TiffWriter", __LINE__, "Rows of the TIFF image are missing");
  }
  stream_->Seek(0, BVStream::kFromEnd);
  if (TIFFIsBigTIFF(file_->Get()) && stream_->Tell() <= maxClassicSize_) BecomeClassic();
  if (TIFFWriteDirectory(file_->Get()) != 1) file_->Raise("TiffWriter", __LINE__);
  file_ = nullptr;  // nothing is written to the stream from here on
}
