/*
 * Turns a PDF image into a pix map, row by row, and its colour key into ranges in the same terms.
 * ReadPDFImage builds one reader and calls Read, which settles the parameters, colour space,
 * decoder and row size before it touches a sample. A row then goes through ReadRow, through Decode
 * if there is a decoder, and through LookUp if the image is indexed. GetMask must come after Read,
 * since it works with the bit depth, channels, palette and decoder that Read leaves in the
 * members.
 */
#include <algorithm>

#include "color/space/Colors.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/ColorTrafos.h"
#include "pdf/document/ImageDecoder.h"
#include "pdf/document/ImageXObject.h"
#include "pdf/filter/JPX.h"
#include "pdf/object/ComplexObject.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Limits.h"
#include "pdf/object/PDFError.h"

namespace {

constexpr const char* kSource = "PDFTools";

// Good for one Read: data_ is a stream that the rows use up from its start.
class ImageReader {
 public:
  ImageReader(const PDFObj& image, i32* missingRows) : image_(image), missingRows_(missingRows) {}

  // Null for a stencil mask, and for a colour space whose type is 0.
  BVPtr<BVPixMap> Read();
  // Two values for each channel of the result, lower one first, or empty if there is no usable
  // colour key.
  BVArray<u16> GetMask() const;

 private:
  BVArray<u16> ConvertMask(const PDFObj& mask) const;
  void ReadParameters();
  void ReadColorSpace();
  void CheckData() const;
  BVPtr<BVStream> OpenData() const;

  bool ReadRow(u8* row);  // false for a row that is missing
  void Decode(u8* row) const;
  void LookUp(u8* indices, u8* pixels) const;
  // The palette holds whole colours one after the other: channel 1 of colour 2 in RGB is byte 2 *
  // 3 + 1 = 7. The product is made in 64 bits, so that CheckedIntCast sees its true value.
  i32 GetLookupAt(i32 index, i32 channel) const {
    return lookup_.GetAt(CheckedIntCast(i64{index} * channels_ + channel));
  }

  const PDFObj image_;
  i32* const missingRows_;  // null where they are errors
  BVPtr<BVStream> data_;
  i32 width_ = 0, height_ = 0, bits_ = 0;
  // The entry of the document, unless MatchJPXData puts another one in its place.
  PDFObj colorSpace_;
  u32 type_ = 0;  // of the result
  i32 channels_ = 0;
  bool isIndexed_ = false;
  BVArray<u8> lookup_;
  BVPtr<ImageDecoder> decoder_;
  // Ten gray pixels of 1 bit are 10 samples in 2 bytes; for an indexed image a pixel is one
  // sample.
  i64 rowSamples_ = 0, rowBytes_ = 0;  // as the document has them
  BVArray<u8> packed_;
};

void ImageReader::ReadParameters() {
  width_ = image_.DictGet("Width"_pdf).GetInt();
  height_ = image_.DictGet("Height"_pdf).GetInt();
  colorSpace_ = image_.DictGet("ColorSpace"_pdf);
  data_ = OpenData();
  JPXDecode* const jpx = BVCast<JPXDecode>(data_.Get());
  if (!jpx) {
    // JPEG 2000 data bring their own bit depth, so this entry is asked for only with other data.
    bits_ = image_.DictGet("BitsPerComponent"_pdf).GetInt();
  } else if (!MatchJPXData(*jpx, image_, colorSpace_, bits_)) {
    BVRaise(BVError::FormatErr, kSource, __LINE__, "JPEG 2000 data of another image");
  }
}

void ImageReader::ReadColorSpace() {
  isIndexed_ = GetPDFColorSpaceFamily(colorSpace_, true) == "Indexed"_pdf;
  // An indexed image is delivered in the colours of its base space, so type_ and channels_ are
  // those of the base.
  type_ = GetPDFColorSpaceType(isIndexed_ ? colorSpace_.ArrayAt(1) : colorSpace_);
  if (isIndexed_ && bits_ > 8) {
    BVRaise(BVError::UndefProc, kSource, 2766, "Indexed and bpc > 8 not supported.");
  }
  // Later code divides by bits_ and shifts by it, and therefore counts on one of these five
  // values.
  if (bits_ != 1 && bits_ != 2 && bits_ != 4 && bits_ != 8 && bits_ != 16) {
    ThrowPDFError(pdfErrBadData, "An image with samples of unknown size", kSource, __LINE__);
  }
  channels_ = BVColors::GetChannelCount(type_);
}

BVPtr<BVStream> ImageReader::OpenData() const {
  BVPtr<BVStream> data = image_.OpenStream(PDFStream::kDecoded);
  if (!data) BVRaise(BVError::GeneralErr, kSource, 2792);
  return data;
}

// A document may claim any size. Where the picture would take very much memory, its data must first
// prove to be there.
void ImageReader::CheckData() const {
  // Samples of fewer than 8 bits count as a byte, because they are unpacked to one each.
  const i64 bytesPerSample = bits_ == 16 ? 2 : 1;
  // In floating point, as the product of four large integers could overflow.
  const double size = 1.0 * width_ * height_ * channels_ * static_cast<double>(bytesPerSample);
  if (size <= static_cast<double>(kPDFMaxDecodedBytes.Get())) return;
  // A second stream, so that data_ still stands at the first row when Read goes on.
  const BVPtr<BVStream> data = OpenData();
  BVArray<u8> row;
  row.SetSizeUninitialized(CheckedIntCast(rowBytes_));
  for (i32 y = 0; y < height_; ++y) {
    // The rows are thrown away; only their length matters. One short row is an error here even if
    // the caller accepts missing rows.
    if (data->Read(row.GetBuffer(), static_cast<u64>(rowBytes_)) < static_cast<u64>(rowBytes_)) {
      BVRaise(BVError::FormatErr, kSource, __LINE__, "An image without its data");
    }
  }
}

BVPtr<BVPixMap> ImageReader::Read() {
  if (image_.DictGet("ImageMask"_pdf).IsBoolValue(true)) return nullptr;
  ReadParameters();
  ReadColorSpace();
  if (!type_) return nullptr;
  decoder_ = NewPDFImageDecoder(image_.DictGet("Decode"_pdf), colorSpace_, bits_);
  if (isIndexed_) lookup_ = GetPDFIndexedLookup(colorSpace_);
  rowSamples_ = i64{width_} * (isIndexed_ ? 1 : channels_);
  // Rows start at a full byte, so the bits are rounded up: one RGB pixel of 2 bits has 6 bits, and
  // (6 + 7) / 8 = 1 byte.
  rowBytes_ = (rowSamples_ * bits_ + 7) / 8;
  if (width_ < 1 || height_ < 1 || rowSamples_ > BVPixMap::kMaxRowSize) {
    BVRaise(BVError::FormatErr, kSource, __LINE__, "An image of impossible size");
  }
  // Has to stand before Create, which is where the memory for the picture is asked for.
  CheckData();

  const BVPtr<BVPixMap> pixMap = BVNew<BVPixMap>();
  pixMap->Create(width_, height_, type_, bits_ == 16 ? BVPixMap::k16Bits : BVPixMap::k8Bits);
  BVArray<u8> indices;
  // Indices need a row of their own, because a pixel in the pix map may take several bytes where
  // its index takes one.
  if (isIndexed_) indices.SetSizeUninitialized(width_);
  for (i32 y = 0; y < height_; ++y) {
    u8* const row = pixMap->LockWrite(pixMap->GetRowOffset(y), pixMap->GetRowSize());
    u8* const samples = isIndexed_ ? indices.GetBuffer() : row;
    if (ReadRow(samples)) {
      if (decoder_) Decode(samples);
      if (isIndexed_) LookUp(samples, row);
    } else {
      // The filling is already in terms of the result, so Decode and LookUp are left out. It makes
      // RGB and Gray white and leaves CMYK without ink.
      const bool isLight = type_ == kColorRGB || type_ == kColorGray || type_ == kColorLab;
      std::memset(row, isLight ? 0xFF : 0, static_cast<size_t>(pixMap->GetRowSize()));
      // Never null here: ReadRow returns false only when missingRows_ is set.
      ++*missingRows_;
    }
    pixMap->UnlockData();
  }
  return pixMap;
}

bool ImageReader::ReadRow(u8* row) {
  if (bits_ >= 8) {
    if (data_->Read(row, static_cast<u64>(rowBytes_)) < static_cast<u64>(rowBytes_)) {
      if (missingRows_) return false;
      BVRaise(BVError::FormatErr, kSource, __LINE__, "The data of an image stop early");
    }
    // PDF stores the higher byte first, while the pix map holds native numbers.
    if (bits_ == 16) SwapBytes16Array(reinterpret_cast<u16*>(row), rowSamples_);
    return true;
  }
  packed_.SetSizeUninitialized(static_cast<i32>(rowBytes_));
  u8* const packed = packed_.GetBuffer();
  const i64 count = static_cast<i64>(data_->Read(packed, static_cast<u64>(rowBytes_)));
  // A caller that counts missing rows gets a row that is only partly there as missing too.
  if (count < rowBytes_ && missingRows_) return false;
  // Only whole samples that arrived are unpacked. With 3 samples of 4 bits and a single byte of
  // data, 1 * 8 / 4 = 2 are there and the third becomes 0. The minimum leaves out the padding at
  // the end of a full row.
  const i64 samples = std::min(rowSamples_, count * 8 / bits_);
  // Indices keep their value, other samples are spread over a byte: 1 of 2 bits becomes 85.
  UnpackPDFSamples(packed, samples, bits_, isIndexed_, row);
  std::memset(row + samples, 0, static_cast<size_t>(rowSamples_ - samples));
  return true;
}

void ImageReader::Decode(u8* row) const {
  if (bits_ == 16) {
    u16* const samples = reinterpret_cast<u16*>(row);
    return decoder_->Decode16(width_, samples, samples);
  }
  if (!isIndexed_ || bits_ == 8) return decoder_->Decode8(width_, row, row);
  // The tables are for samples that fill a byte.
  const i32 highest = (1 << bits_) - 1;
  u8 values[16];
  for (i32 i = 0; i <= highest; ++i) {
    u8 value = static_cast<u8>(i * 255 / highest);
    decoder_->Decode8(1, &value, &value);
    values[i] = static_cast<u8>((value * highest + 127) / 255);
  }
  for (i32 i = 0; i < width_; ++i) row[i] = values[row[i]];
}

// Behind the last colour of the palette viewers show that one.
void ImageReader::LookUp(u8* indices, u8* pixels) const {
  // The smaller of what the palette holds and what the document declares. Four gray bytes with a
  // declared 1 give min(3, 1) = 1, so indices 0 1 2 3 show colours 0 1 1 1.
  const i32 last = std::min(lookup_.GetCount() / channels_ - 1, colorSpace_.ArrayAt(2).GetInt());
  if (last < 0) BVRaise(BVError::IndexError, kSource, __LINE__);
  // Rows that stay within the palette are not rewritten. Read has made sure that width_ is at
  // least 1, without which there would be no largest element to look at.
  if (*std::max_element(indices, indices + width_) > last) {
    for (i32 i = 0; i < width_; ++i) indices[i] = static_cast<u8>(std::min<i32>(indices[i], last));
  }
  // The compiler copies a pixel in one or two steps when it knows the size.
  const auto copy = [&](auto channels) {
    const u8* const colors = lookup_.GetData();
    for (i32 i = 0; i < width_; ++i, pixels += channels) {
      std::memcpy(pixels, colors + indices[i] * channels, static_cast<size_t>(channels));
    }
  };
  switch (channels_) {
    case 1:
      return copy(std::integral_constant<i32, 1>());
    case 3:
      return copy(std::integral_constant<i32, 3>());
    case 4:
      return copy(std::integral_constant<i32, 4>());
    default:
      return copy(channels_);
  }
}

// The limits are samples as the document has them, and go the way of these.
BVArray<u16> ImageReader::ConvertMask(const PDFObj& mask) const {
  const i32 highest = (1 << bits_) - 1;
  BVArray<u16> ranges(2 * channels_), wide(channels_);
  BVArray<u8> narrow(channels_);
  // First the lower limits of all channels, then the upper ones, since the decoder takes a whole
  // pixel at a time.
  for (i32 end = 0; end < 2; ++end) {
    for (i32 c = 0; c < channels_; ++c) {
      const i32 limit = std::clamp(mask.ArrayAt(2 * c + end).GetInt(), 0, highest);
      wide[c] = static_cast<u16>(limit);
      narrow[c] = static_cast<u8>(limit * 255 / highest);
    }
    if (decoder_ && bits_ == 16) decoder_->Decode16(1, wide.GetData(), wide.GetBuffer());
    if (decoder_ && bits_ < 16) decoder_->Decode8(1, narrow.GetData(), narrow.GetBuffer());
    for (i32 c = 0; c < channels_; ++c) ranges[2 * c + end] = bits_ == 16 ? wide[c] : narrow[c];
  }
  for (i32 c = 0; c < channels_; ++c) {
    // An inverting Decode turns limits round: 1 and 2 of 8 bits become 254 and 253, and must be
    // stored as 253 and 254.
    if (ranges[2 * c] > ranges[2 * c + 1]) std::swap(ranges[2 * c], ranges[2 * c + 1]);
  }
  return ranges;
}

BVArray<u16> ImageReader::GetMask() const {
  const PDFObj& mask = image_.DictGet("Mask"_pdf);
  BVArray<u16> ranges;
  if (mask.GetType() != PDFObj::kArray) return ranges;
  const i32 count = mask.ArraySize();
  if (!isIndexed_) {
    // Any other number of limits does not fit the channels, and the mask stays empty.
    if (count == 2 * channels_) return ConvertMask(mask);
  } else if (count == 2) {
    const i32 last = lookup_.GetCount() / channels_ - 1;
    const i32 first = std::clamp(mask.ArrayAt(0).GetInt(), 0, last);
    const i32 second = std::clamp(mask.ArrayAt(1).GetInt(), 0, last);
    for (i32 channel = 0; channel < channels_; ++channel) {
      // Limits of an indexed image are indices, so the colours they stand for are compared channel
      // by channel. With the RGB palette "abcdefghi" and limits 1 and 2, "def" and "ghi" give the
      // ranges d-g, e-h and f-i.
      const auto [low, high] =
          std::minmax({GetLookupAt(first, channel), GetLookupAt(second, channel)});
      ranges.Add(static_cast<u16>(low));
      ranges.Add(static_cast<u16>(high));
    }
  }
  return ranges;
}

}  // namespace

// Fits colorSpace and bits to what the data hold. On false the caller must not go on with them, as
// colorSpace may have been replaced already.
bool MatchJPXData(JPXDecode& jpx, const PDFObj& image, PDFObj& colorSpace, i32& bits) {
  u32 width, height, depth, type;
  jpx.GetImageInfo(&width, &height, nullptr, nullptr, &type);
  if (colorSpace.IsNull()) colorSpace = MakePDFDeviceColorSpace(type);
  bool isIndexed = GetPDFColorSpaceFamily(colorSpace, true) == "Indexed"_pdf;
  // If the data cannot be taken as indices, they are tried as colours of the base space instead.
  if (isIndexed && !jpx.UseSpace(1, true)) {
    colorSpace = colorSpace.ArrayAt(1);
    isIndexed = false;
  }
  if (colorSpace.IsNull() ||
      (!isIndexed && !jpx.UseSpace(GetPDFColorSpaceComponentCount(colorSpace), false))) {
    return false;
  }
  jpx.GetImageInfo(nullptr, nullptr, nullptr, &depth, nullptr);
  bits = static_cast<i32>(depth);
  // Compared in 64 bits, so that a negative Width or Height cannot pass for a large unsigned one.
  return static_cast<i64>(width) == image.DictGet("Width"_pdf).GetInt() &&
         static_cast<i64>(height) == image.DictGet("Height"_pdf).GetInt();
}

BVPtr<BVPixMap> ReadPDFImage(const PDFObj& image, BVArray<u16>& mask, i32* missingRows) {
  // Emptied first, so that no old ranges remain when there is no picture or reading fails. The
  // count behind missingRows is only ever added to, so the caller sets its start.
  mask.RemoveAll();
  ImageReader reader(image, missingRows);
  BVPtr<BVPixMap> pixMap = reader.Read();
  if (pixMap) mask = reader.GetMask();
  return pixMap;
}
