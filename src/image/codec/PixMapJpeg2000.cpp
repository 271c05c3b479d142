#include "image/codec/PixMapJpeg2000.h"

#include <cstring>

#include "base/io/ReadAll.h"
#include "color/space/Colors.h"
#include "image/codec/JPEG2000.h"
#include "image/codec/Limits.h"

namespace {

bool IsKnown(u32 colorType) {
  return colorType == kColorGray || colorType == kColorRGB || colorType == kColorCMYK;
}

// Codestreams alone do not tell, and there are files with an unknown space.
u32 ChooseColorType(const JPEG2000Info& info) {
  const i32 count = static_cast<i32>(info.components);
  if (IsKnown(info.colorType) && BVColors::GetChannelCount(info.colorType) == count) {
    return info.colorType;
  }
  if (info.colorType == kColorLab) {
    BVRaise(BVError::WrongDataType, "BVPixMapJpeg2000", __LINE__, "Lab colors in a JPEG 2000 file");
  }
  return count == 1   ? kColorGray
         : count == 3 ? kColorRGB
         : count == 4 ? kColorCMYK
                      : BVColors::GetNCLRColorType(count);
}

}  // namespace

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
  SetFormat(static_cast<i32>(info.width), static_cast<i32>(info.height), ChooseColorType(info),
            decoder.GetBytesPerSample());
  if (!withPixels) return;

  decoder.GetSize(GetMaxCodecMemory());
  AllocatePixels();
  decoder.Decode(LockWrite(), progress);
  for (i32 row = 0; row < GetHeight(); ++row) {
    u8* const samples = LockWrite(GetRowOffset(row), GetRowSize());
    if (GetColorType() == kColorGray) InvertSamples(samples, GetRowSize());
    if (GetDataType() == k16Bits && GetByteOrder() == kLittleEndian) {
      SwapBytes16Array(reinterpret_cast<u16*>(samples), static_cast<i64>(GetRowSize() / 2));
    }
  }
  UnlockData();
}

void BVPixMapJpeg2000::WriteStream(BVStream* stream, BVProgress* progress) {
  if (!IsKnown(GetColorType())) {
    BVRaise(BVError::WrongDataType, "BVPixMapJpeg2000", __LINE__,
            "Color space not supported in JPEG");
  }
  JPEG2000Options options;
  options.bytesPerSample = GetDataType();
  options.resolutionX = GetResolutionX();
  options.resolutionY = GetResolutionY();
  if (const BVBuffer* profile = GetProfileData()) {
    options.profile = profile->GetData();
    options.profileSize = profile->GetSize();
  }
  const u8* samples = LockRead();
  const u64 size = GetRowOffset(GetHeight());
  const BVDataPtr<u8> inverted(GetColorType() == kColorGray ? size : 0);
  if (inverted.GetCount() > 0) {
    std::memcpy(inverted.GetData(), samples, size);
    InvertSamples(inverted.GetData(), size);
    samples = inverted.GetData();
  }
  WriteJPEG2000(stream, samples, static_cast<u32>(GetWidth()), static_cast<u32>(GetHeight()),
                static_cast<u32>(GetChannelCount()), GetColorType(), options, progress);
}
