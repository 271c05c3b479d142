#include "image/PixMap.h"

#include <algorithm>
#include <cstring>

#include "color/space/Colors.h"
#include "icc/profile/ICCProfile.h"
#include "image/codec/Exif.h"
#include "image/PixMapColors.h"

namespace {

constexpr i32 kMaxStoredPixels = 1 << 22;
constexpr u64 kManyLocked = 32 << 20;  // bytes

}  // namespace

i32 GetBytesPerSample(u32 dataType) {
  if (dataType != BVPixMap::k8Bits && dataType != BVPixMap::k16Bits) {
    BVRaise(BVError::UndefProc, "BVPixMap", __LINE__, "Unknown format of samples");
  }
  return static_cast<i32>(dataType);
}

BVPixMap::BVPixMap() = default;
BVPixMap::~BVPixMap() = default;

void BVPixMap::SetFormat(i32 width, i32 height, u32 colorType, u32 dataType) {
  const i32 channels = BVColors::GetChannelCount(colorType);
  if (!dataType) dataType = k8Bits;
  const i64 rowSize = i64{width} * channels * GetBytesPerSample(dataType);
  if (width < 1 || height < 1 || channels < 1 || rowSize > kMaxRowSize) {
    BVRaise(BVError::FormatErr, "BVPixMap", __LINE__, "An image of impossible size or colour");
  }
  data_ = nullptr;
  width_ = width;
  height_ = height;
  channels_ = channels;
  colorType_ = colorType;
  dataType_ = dataType;
}

void BVPixMap::AllocatePixels() {
  data_ = BVPixMapData::New(GetRowOffset(height_), allocationLimit_);
}

void BVPixMap::Create(i32 width, i32 height, u32 colorType, u32 dataType, u8* pixels,
                      i32 memoryLimit) {
  SetFormat(width, height, colorType, dataType);
  const u64 size = GetRowOffset(height);
  data_ = pixels ? BVPixMapData::NewForBlock(pixels, size)
                 : BVPixMapData::New(size, memoryLimit >= 0 ? memoryLimit : allocationLimit_);
}

void BVPixMap::CopyFrom(const BVPixMap& other) {
  if (&other == this) return;
  if (other.width_ > 0) SetFormat(other.width_, other.height_, other.colorType_, other.dataType_);
  data_ = nullptr;
  if (other.data_) {
    AllocatePixels();
    std::memcpy(LockWrite(), other.data_->GetBytes(), data_->GetSize());
  }
  resources_ = nullptr;
  CopyAttachments(other);
  codec = other.codec;
  profileData_ = other.profileData_;
  profile_ = other.profile_;
  isProfileRead_ = other.isProfileRead_;
}

void BVPixMap::CopyAttachments(const BVPixMap& other) {
  resolutionX_ = other.resolutionX_;
  resolutionY_ = other.resolutionY_;
  orientation_ = other.orientation_;
  channelNames_ = other.channelNames_;
  if (!resources_) SetImageResources(other.GetImageResources());
}

u64 BVPixMap::GetRowSize() const {
  return static_cast<u64>(width_) * static_cast<u64>(channels_) * dataType_;
}

const u8* BVPixMap::LockRead(u64 offset, u64 size) const {
  if (!data_) BVRaise(BVError::GeneralErr, "BVPixMap", __LINE__, "An image without pixels");
  if (offset > data_->GetSize() || size > data_->GetSize() - offset) {
    BVRaise(BVError::IndexError, "BVPixMap", __LINE__);
  }
  // Who goes from row to row need not say that he is done with them: pages that leave the memory
  // too early come back.
  if (locked_ > kManyLocked) UnlockData();
  locked_ += size;
  return data_->GetBytes() + offset;
}

const u8* BVPixMap::LockRead() const {
  return LockRead(0, GetRowOffset(height_));
}

u8* BVPixMap::LockWrite(u64 offset, u64 size) {
  u8* const samples = const_cast<u8*>(LockRead(offset, size));
  data_->Reserve(offset + size);
  return samples;
}

u8* BVPixMap::LockWrite() {
  return LockWrite(0, GetRowOffset(height_));
}

void BVPixMap::UnlockData() const {
  if (data_) data_->Unlock(locked_.exchange(0));  // rows of a stream are no data of the image
}

const u8* BVPixMap::GetRow(i32 row) const {
  if (row < 0 || row >= height_) BVRaise(BVError::IndexError, "BVPixMap", __LINE__);
  return data_ ? LockRead(GetRowOffset(row), GetRowSize()) : ReadStreamRow(row);
}

const u8* BVPixMap::ReadStreamRow(i32) const {
  BVRaise(BVError::GeneralErr, "BVPixMap", __LINE__, "An image without pixels");
}

void BVPixMap::CheckPart(i32 x, i32 y, i32 width, i32 rows) const {
  if (x < 0 || y < 0 || width < 0 || rows < 0 || width > width_ - x || rows > height_ - y) {
    BVRaise(BVError::IndexError, "BVPixMap", __LINE__);
  }
}

void BVPixMap::ReadRows(i32 x, i32 y, i32 width, i32 rows, u8* samples) const {
  CheckPart(x, y, width, rows);
  const u64 pixel = static_cast<u64>(channels_) * dataType_, size = pixel * width;
  for (i32 row = 0; row < rows; ++row, samples += size) {
    std::memcpy(samples, GetRow(y + row) + pixel * x, size);
  }
}

void BVPixMap::WriteRows(i32 x, i32 y, i32 width, i32 rows, const u8* samples) {
  CheckPart(x, y, width, rows);
  const u64 pixel = static_cast<u64>(channels_) * dataType_, size = pixel * width;
  for (i32 row = 0; row < rows; ++row, samples += size) {
    std::memcpy(LockWrite(GetRowOffset(y + row) + pixel * x, size), samples, size);
  }
}

BVVector BVPixMap::GetPixel(i32 x, i32 y) const {
  CheckPart(x, y, 1, 1);
  const u64 size = static_cast<u64>(channels_) * dataType_;
  return PixelsToColors(LockRead(GetRowOffset(y) + size * x, size), 1, colorType_, dataType_)
      .GetColumn(0);
}

void BVPixMap::SetPixel(i32 x, i32 y, const BVVector& color) {
  CheckPart(x, y, 1, 1);
  const u64 size = static_cast<u64>(channels_) * dataType_;
  ColorsToPixels(BVMatrix(color), colorType_, dataType_,
                 LockWrite(GetRowOffset(y) + size * x, size));
}

// Profiles

BVICCProfile* BVPixMap::GetProfile(bool matching) const {
  if (!isProfileRead_) {
    isProfileRead_ = true;
    const BVErrorProbe probe;
    try {
      BVPtr<BVICCProfile> profile = BVNew<BVICCProfile>();
      profileData_->Seek(0, BVStream::kFromStart);
      profile->Read(profileData_.Get());
      profile_ = profile;
    } catch (const BVError&) {
      // Pictures are worth more than a broken profile.
    }
  }
  if (matching && profile_ && profile_->GetColorSpace() != colorType_) return nullptr;
  return profile_.GetOrNull();
}

void BVPixMap::SetProfile(BVICCProfile* profile, bool adopt) {
  const BVPtr<BVICCProfile> held(profile, adopt);
  BVPtr<BVBuffer> data;
  if (profile) {
    data = BVNew<BVBuffer>();
    profile->Write(data.Get());
  }
  profileData_ = data;
  profile_ = held;
  isProfileRead_ = true;
}

bool BVPixMap::CanEmbedProfile(const BVICCProfile& profile) {
  const u32 deviceClass = profile.GetDeviceClass();
  return deviceClass == FourCC("mntr") || deviceClass == FourCC("prtr") ||
         deviceClass == FourCC("scnr");
}

const BVBuffer* BVPixMap::GetProfileData() const {
  return profileData_.GetOrNull();
}

void BVPixMap::SetProfileData(const void* data, u64 size) {
  profile_ = nullptr;
  isProfileRead_ = size == 0;
  profileData_ = size ? BVNew<BVBuffer>(data, size) : nullptr;
}

// What else stands beside the pixels

void BVPixMap::SetImageResources(const BVPhotoShopImageResource* resources) {
  resources_ = resources ? BVNew<BVPhotoShopImageResource>(*resources) : nullptr;
}

void BVPixMap::ForgetPreview() {
  if (!resources_) return;
  resources_->Remove(BVPhotoShopImageResource::kOldThumbnail);
  resources_->Remove(BVPhotoShopImageResource::kThumbnail);
  BVArray<u8> exif = resources_->GetData(BVPhotoShopImageResource::kExif);
  if (exif.IsEmpty()) return;
  RemoveExifPreview(exif);
  resources_->SetData(BVPhotoShopImageResource::kExif, exif);
}

BVInkColorSpace BVPixMap::GetChannelNames(u32 colorType) const {
  if (colorType == kColorCMYK) return BVInkColorSpace::MakeCMYK();
  if (colorType == kColorRGB) return BVInkColorSpace::MakeRGB();
  const i32 count = BVColors::GetChannelCount(colorType);
  BVInkColorSpace names;
  if (!BVColors::IsNColorType(colorType)) {
    for (i32 i = 0; i < count; ++i) {
      names.AddChannel(BVColors::GetChannelName(colorType, i, BVColors::kLongName));
    }
    return names;
  }
  if (channelNames_.GetChannelCount() == count) return channelNames_;
  if (codec.isRGBX && count > 3) {
    names = BVInkColorSpace::MakeRGB();
  } else if (count > 4) {
    names = BVInkColorSpace::MakeCMYK();
  }
  BVArray<BVString> given;
  if (resources_) given = resources_->GetChannelNames();
  if (given.GetCount() == count) names.RemoveAllChannels();
  for (i32 i = names.GetChannelCount(), first = i; i < count; ++i) {
    names.AddChannel(i - first < given.GetCount() ? given.GetAt(i - first)
                                                  : BVString::Format("Channel %d", i + 1));
  }
  return names;
}

// Files

namespace {

[[noreturn]] void RaiseWithoutFormat(i32 line) {
  BVRaise(BVError::UndefProc, "BVPixMap", line, "This image has no file format, or cannot do that");
}

}  // namespace

void BVPixMap::Open(const BVFileSpec&, BVProgress*) {
  RaiseWithoutFormat(__LINE__);
}

void BVPixMap::Read(const BVFileSpec&, BVProgress*) {
  RaiseWithoutFormat(__LINE__);
}

void BVPixMap::Write(const BVFileSpec&, BVProgress*) {
  RaiseWithoutFormat(__LINE__);
}

void BVPixMap::OpenForStreaming(const BVFileSpec&) {
  RaiseWithoutFormat(__LINE__);
}

void BVPixMap::ReadStreamRest(BVProgress*) {
  RaiseWithoutFormat(__LINE__);
}

void BVPixMap::CloseStreamRead() {}

void BVPixMap::BeginStreamWrite(i32, i32, u32, u32) {
  RaiseWithoutFormat(__LINE__);
}

void BVPixMap::WriteStreamRows(i32, const u8*) {
  RaiseWithoutFormat(__LINE__);
}

void BVPixMap::FinishStreamWrite() {
  RaiseWithoutFormat(__LINE__);
}

void BVPixMap::WriteToDataBase(BVDataBase& store) const {
  store.SetString("Type", "PixMap");
  store.SetInt("ColorType", static_cast<i32>(colorType_));
  store.SetInt("Width", width_);
  store.SetInt("Height", height_);
  store.SetInt("Format", static_cast<i32>(dataType_));
  const u64 size = GetRowOffset(height_);
  if (size > kMaxStoredPixels) BVRaise(BVError::OutOfRange, "BVPixMap", __LINE__);
  BVString text;
  text.SetHexBytes(LockRead(), static_cast<i32>(size));
  store.SetString("Data", text);
}

void BVPixMap::ReadFromDataBase(const BVDataBase& store) {
  const BVString text = store.GetString("Data");
  SetFormat(store.GetInt("Width"), store.GetInt("Height"),
            static_cast<u32>(store.GetInt("ColorType")), static_cast<u32>(store.GetInt("Format")));
  if (static_cast<u64>(text.GetHexByteCount()) != GetRowOffset(height_)) {
    BVRaise(BVError::FormatErr, "BVPixMap", __LINE__, "The pixels do not fit the size");
  }
  AllocatePixels();
  text.HexToBytes(LockWrite());
}
