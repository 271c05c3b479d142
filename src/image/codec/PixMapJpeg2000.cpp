/*
 * Translates between JPEG 2000 files and the samples of a pixel map. Load reads the whole file
 * into memory, takes size, colours, profile and metadata from it, and stops there unless pixels
 * are wanted. Then the decoder fills the locked pixels, and a second pass over the rows brings
 * byte order, opacity and polarity into the form used here. WriteStream hands rows to the encoder
 * unchanged and tells it by options which channels are inverted. A transparent picture is an
 * N-colour one here, whose channel names tell what its last channel is.
 */
#include "image/codec/PixMapJpeg2000.h"

#include <algorithm>

#include "base/io/ReadAll.h"
#include "color/space/Colors.h"
#include "image/ChannelResources.h"
#include "image/codec/JPEG2000Boxes.h"
#include "image/codec/Limits.h"

namespace {

constexpr u32 kMaxChannels = 100;  // as in TIFF: each ink is mixed with all others

bool IsKnown(u32 colorType) {
  return colorType == kColorGray || colorType == kColorRGB || colorType == kColorCMYK;
}

// Codestreams alone do not tell, and there are files with an unknown space.
u32 ChooseColorType(const JPEG2000Info& info) {
  // The stated space counts when its number of channels fits. A file that says RGB but has 4
  // components falls through to the choice by number and becomes CMYK.
  const i32 count = static_cast<i32>(info.components);
  if (IsKnown(info.colorType) && BVColors::GetChannelCount(info.colorType) == count) {
    return info.colorType;
  }
  // Lab has to stop here: by their number, its three components would pass for RGB below.
  if (info.colorType == kColorLab) {
    BVRaise(BVError::WrongDataType, "BVPixMapJpeg2000", __LINE__, "Lab colors in a JPEG 2000 file");
  }
  return count == 1   ? kColorGray
         : count == 3 ? kColorRGB
         : count == 4 ? kColorCMYK
                      : BVColors::GetNCLRColorType(count);
}

// The colours that go together with transparency.
u32 FindBaseType(const BVInkColorSpace& names) {
  const u32 type = names.IsCMYKBased(false)  ? kColorCMYK
                   : names.IsRGBBased(false) ? kColorRGB
                   : IsGrayBased(names)      ? kColorGray
                                             : 0;
  const i32 colors = type ? BVColors::GetChannelCount(type) : 0;
  // Exactly one channel may follow the colours. CMYK names with transparency as the fifth give
  // kColorCMYK; with a spot ink as well there are six, and the result is 0. The number is compared
  // first, so the name asked for exists.
  return colors > 0 && names.GetChannelCount() == colors + 1 &&
                 names.GetChannelName(colors) == kTransparencyName
             ? type
             : 0;
}

BVInkColorSpace GetNamesOf(u32 colorType) {
  return colorType == kColorGray ? BVInkColorSpace("Black")
                                 : BVInkColorSpace::MakeForType(colorType);
}

// From the meaning that samples have in files to the one they have here.
template <class Sample>
void FinishRow(Sample* samples, i64 pixels, i32 colors, i32 channels, bool isPremultiplied,
               i32 firstInverted) {
  // Leaving early skips no division: with opacity there is one channel more than colours, and
  // firstInverted is then 0 or colors, which both differ from channels.
  if (firstInverted == channels) return;
  constexpr u32 kHighest = static_cast<Sample>(-1);
  for (i64 i = 0; i < pixels; ++i, samples += channels) {
    // 0 also stands for samples that are not premultiplied. Pixels without any opacity keep their
    // colours, since nothing can be divided by 0.
    const u32 opacity = isPremultiplied ? samples[colors] : 0;
    for (i32 j = 0; j < colors && opacity > 0; ++j) {
      // Division with rounding: a byte of 64 at opacity 128 gives (64 * 255 + 64) / 128 = 128. A
      // colour above its opacity, such as 200 at 128, would give 398 and is cut to 255.
      const u64 value = (u64{samples[j]} * kHighest + opacity / 2) / opacity;
      samples[j] = static_cast<Sample>(std::min<u64>(value, kHighest));
    }
    // Inverting comes after the division, which needs colours and opacity as the file has them.
    for (i32 j = firstInverted; j < channels; ++j) samples[j] = static_cast<Sample>(~samples[j]);
  }
}

// Pairs an image resource with the name of the box that holds it in the file. Reading and writing
// go through the same table, so a new row works in both directions.
struct Metadata {
  u16 resource;
  JPEG2000Name name;
};
constexpr Metadata kMetadata[] = {
    {BVPhotoShopImageResource::kXMP,
     {0xBE, 0x7A, 0xCF, 0xCB, 0x97, 0xA9, 0x42, 0xE8, 0x9C, 0x71, 0x99, 0x94, 0x91, 0xE3, 0xAF,
      0xAC}},
    {BVPhotoShopImageResource::kExif,
     {'J', 'p', 'g', 'T', 'i', 'f', 'f', 'E', 'x', 'i', 'f', '-', '>', 'J', 'P', '2'}},
    {BVPhotoShopImageResource::kIPTC,
     {0x33, 0xC7, 0xA4, 0xD2, 0xB8, 0x1D, 0x47, 0x23, 0xA0, 0xBA, 0xF1, 0xA3, 0xE0, 0x97, 0xAD,
      0x38}},
};

void ReadMetadata(const BVBuffer& file, BVPixMap& image) {
  BVPhotoShopImageResource resources;
  for (const Metadata& row : kMetadata) {
    const JPEG2000Span data = FindJPEG2000Data({file.GetData(), file.GetSize()}, row.name);
    // An array counts with i32, so larger boxes are left out, like missing ones.
    if (data.size == 0 || data.size > INT32_MAX) continue;
    resources.SetData(row.resource, BVArray<u8>(data.data, static_cast<i32>(data.size)));
  }
  if (resources.GetCount() > 0) image.SetImageResources(&resources);
}

void WriteMetadata(const BVPixMap& image, BVBuffer& boxes) {
  if (!image.GetImageResources()) return;
  const BVPhotoShopImageResource resources = GetResourcesForFile(image, false);
  for (const Metadata& row : kMetadata) {
    const BVArray<u8> data = resources.GetData(row.resource);
    if (data.IsEmpty()) continue;
    // The length of a box includes its head: 8 bytes for length and type, then the name. 100 bytes
    // of data behind a name of 16 bytes give 124.
    constexpr u32 kHead = 8 + sizeof row.name;
    BVStream::WriteUInt32(&boxes, static_cast<u32>(data.GetCount()) + kHead);
    BVStream::WriteUInt32(&boxes, FourCC("uuid"));
    boxes.Write(row.name, sizeof row.name);
    boxes.Write(data.GetData(), static_cast<u64>(data.GetCount()));
  }
}

}  // namespace

// Plain types pass without a look at the names. WriteStream relies on this test: a type that
// passes and is not one of the three has transparency as its last channel.
bool BVPixMapJpeg2000::CanHold(u32 colorType, const BVInkColorSpace& channels) {
  return IsKnown(colorType) || (BVColors::IsNColorType(colorType) && FindBaseType(channels));
}

void BVPixMapJpeg2000::Load(BVStream* stream, bool withPixels, BVProgress* progress) {
  BVBuffer file;
  ReadAll(stream, file, GetMaxCodecMemory());
  JPEG2000Decoder decoder(file.GetData(), file.GetSize());
  const JPEG2000Info& info = decoder.GetInfo();
  SetProfileData(info.profile, info.profileSize);
  SetResolutionX(info.resolutionX);
  SetResolutionY(info.resolutionY);
  if (info.width > INT32_MAX || info.height > INT32_MAX) {
    BVRaise(BVError::FormatErr, "BVPixMapJpeg2000", __LINE__, "Bad size of a JPEG 2000 image");
  }
  if (info.components > kMaxChannels) {
    BVRaise(BVError::WrongDataType, "BVPixMapJpeg2000", __LINE__,
            BVString::Format("A picture of %u inks", info.components).CStr());
  }
  const u32 colorType = ChooseColorType(info);
  const i32 colors = BVColors::GetChannelCount(colorType);
  // Asked before SetFormat, because opacity adds a channel: RGB becomes an N-colour type with 4.
  // For other colour types the decoder is not asked at all.
  const bool hasOpacity = IsKnown(colorType) && decoder.UseOpacity();
  SetFormat(static_cast<i32>(info.width), static_cast<i32>(info.height),
            hasOpacity ? BVColors::GetNCLRColorType(colors + 1) : colorType,
            decoder.GetBytesPerSample());
  ReadMetadata(file, *this);
  if (hasOpacity) {
    // An N-colour type tells just the number of channels. FindBaseType needs these names to find
    // the colours again when the picture is written.
    BVInkColorSpace names = GetNamesOf(colorType);
    names.AddChannel(kTransparencyName);
    SetChannelNames(names);
    DescribeMasks(*this, colors);
  }
  if (!withPixels) return;

  decoder.GetSize(GetMaxCodecMemory());
  AllocatePixels();
  decoder.Decode(
      [this](u32 first, u32 count) {
        // Rows have equal distances, so the offset of row number count is also the size of that
        // many rows.
        return LockWrite(GetRowOffset(static_cast<i32>(first)),
                         GetRowOffset(static_cast<i32>(count)));
      },
      progress);
  // Gray is held as ink, so its channels are inverted from the first on. Otherwise inverting
  // starts behind the colours: with RGB and opacity just channel 3 is turned, without opacity
  // none.
  const i32 channels = GetChannelCount(), firstInverted = colorType == kColorGray ? 0 : colors;
  for (i32 row = 0; row < GetHeight(); ++row) {
    u8* const samples = LockWrite(GetRowOffset(row), GetRowSize());
    const bool isPremultiplied = hasOpacity && info.isPremultiplied;
    if (GetDataType() == k8Bits) {
      FinishRow(samples, GetWidth(), colors, channels, isPremultiplied, firstInverted);
      continue;
    }
    u16* const wide = reinterpret_cast<u16*>(samples);
    // The decoder leaves 16 bits with the high byte first. They must be swapped before FinishRow
    // calculates with them.
    if (GetByteOrder() == kLittleEndian) SwapBytes16Array(wide, i64{GetWidth()} * channels);
    FinishRow(wide, GetWidth(), colors, channels, isPremultiplied, firstInverted);
  }
  UnlockData();
}

void BVPixMapJpeg2000::WriteStream(BVStream* stream, BVProgress* progress) {
  const BVInkColorSpace names = GetChannelNames();
  if (!CanHold(GetColorType(), names)) {
    BVRaise(BVError::WrongDataType, "BVPixMapJpeg2000", __LINE__,
            "Color space not supported in JPEG");
  }
  JPEG2000Options options;
  options.hasOpacity = !IsKnown(GetColorType());
  const u32 colorType = options.hasOpacity ? FindBaseType(names) : GetColorType();
  // The same limit as in Load, so that what was turned round in reading is turned back in writing.
  options.firstInverted =
      colorType == kColorGray ? 0 : static_cast<u32>(BVColors::GetChannelCount(colorType));
  options.bytesPerSample = GetDataType();
  options.resolutionX = GetResolutionX();
  options.resolutionY = GetResolutionY();
  if (const BVBuffer* profile = GetProfileData()) {
    options.profile = profile->GetData();
    options.profileSize = profile->GetSize();
  }
  BVBuffer boxes;
  WriteMetadata(*this, boxes);
  // The options hold pointers to this buffer and to the profile, so both must last until
  // WriteJPEG2000 returns.
  options.boxes = &boxes;
  WriteJPEG2000(
      stream,
      [this](u32 first, u32 count) {
        return LockRead(GetRowOffset(static_cast<i32>(first)),
                        GetRowOffset(static_cast<i32>(count)));
      },
      static_cast<u32>(GetWidth()), static_cast<u32>(GetHeight()),
      static_cast<u32>(GetChannelCount()), colorType, options, progress);
}
