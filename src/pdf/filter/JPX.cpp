#include "pdf/filter/JPX.h"

#include <algorithm>

#include "base/core/Debug.h"
#include "base/io/ReadAll.h"
#include "base/settings/GlobalSettings.h"
#include "image/codec/JPEG2000.h"
#include "pdf/object/Limits.h"

namespace {

// A part of so little room holds the heads of the data and next to nothing of the image.
constexpr u64 kLeastLossySize = 1 << 16;

}  // namespace

JPXDecode::JPXDecode() = default;
JPXDecode::~JPXDecode() = default;

void JPXDecode::Reset() {
  decoder_ = nullptr;
  data_.FreeData();
  rows_.FreeData();
  isDone_ = false;
}

bool JPXDecode::Start() {
  if (decoder_) return true;
  if (!GetStream()) BVRaise(BVError::ArgErr, "JPXDecode", __LINE__);
  ReadAll(GetStream(), data_, static_cast<u64>(kPDFMaxDecodedBytes.Get()));
  if (data_.GetSize() == 0) return false;
  decoder_ = std::make_unique<JPEG2000Decoder>(data_.GetData(), data_.GetSize());
  return true;
}

void JPXDecode::GetImageInfo(u32* width, u32* height, u32* components, u32* bitsPerComponent,
                             u32* colorType) {
  if (!Start()) BVRaise(BVError::GeneralErr, "JPXDecode", __LINE__, "No JPEG 2000 data");
  if (width) *width = decoder_->GetWidth();
  if (height) *height = decoder_->GetHeight();
  if (components) *components = decoder_->GetComponents();
  if (bitsPerComponent) *bitsPerComponent = 8 * decoder_->GetBytesPerSample();
  if (colorType) *colorType = decoder_->GetInfo().colorType;
}

bool JPXDecode::UseSpace(i32 components, bool isIndexed) {
  if (!Start()) return false;
  return isIndexed ? decoder_->UsePositions()
                   : components > 0 && decoder_->UseComponents(static_cast<u32>(components));
}

bool JPXDecode::HasPalette() {
  return Start() && decoder_->GetInfo().hasPalette;
}

bool JPXDecode::Refill() {
  if (isDone_ || !Start()) return false;
  isDone_ = true;  // damaged data are not decoded again for each reading
  const u64 size = decoder_->GetSize(static_cast<u64>(kPDFMaxCodecMemory.Get()));
  rows_.SetCapacity(size);
  const u64 rowSize = size / decoder_->GetHeight();
  decoder_->Decode([&](u32 first, u32) { return rows_.GetData() + rowSize * first; });
  rows_.SetSizeUninitialized(size);
  SetOutput(rows_.GetData(), rows_.GetSize());
  return true;
}

void JPXEncode::SetParameters(i32 width, i32 height, i32 components, u32 colorType, i32) {
  width_ = width;
  height_ = height;
  components_ = components;
  colorType_ = colorType;
}

u64 JPXEncode::Write(const void* buffer, u64 size) {
  if (width_ < 1 || height_ < 1 || components_ < 1 || components_ > 64) {
    BVRaise(BVError::ArgErr, "JPXDecode", __LINE__, "JPEG 2000 data need the size of the image");
  }
  // What comes behind the last row is no part of the image.
  const u64 whole =
      static_cast<u64>(width_) * static_cast<u64>(height_) * static_cast<u64>(components_);
  if (samples_.GetCapacity() < whole) samples_.SetCapacity(whole);
  samples_.Write(buffer, std::min(size, whole - samples_.GetSize()));
  return size;
}

void JPXEncode::FinishData() {
  if (!GetStream()) BVRaise(BVError::ArgErr, "JPXDecode", __LINE__);
  if (samples_.GetSize() == 0 || samples_.GetSize() < samples_.GetCapacity()) {
    BVRaise(BVError::GeneralErr, "JPXDecode", __LINE__, "Rows of the image are missing");
  }
  JPEG2000Options options;
  const BVString text = BVGlobalSettings::GetString("JPXOption", "rate=0.1", true);
  for (const BVString& option : text.Split()) {
    const BVArray<BVString> parts = option.SplitAt('=');
    const BVString value = parts.GetCount() == 2 ? parts.GetAt(1) : BVString();
    if (parts.GetAt(0) == "rate" && value.ToDouble() > 0) {
      options.rate = value.ToDouble() < 1 ? value.ToDouble() : 0;
    } else if (parts.GetAt(0) == "mode" && (value == "int" || value == "real")) {
      options.isReal = value == "real";
    } else {
      BVDebug::Printf(BVDebug::kGeneral, "JPXOption: nothing known of \"%s\"", option.CStr());
    }
  }
  const double most = 1.0 * mostBytes_ / static_cast<double>(samples_.GetSize());
  if (options.rate > 0) options.rate = std::min(options.rate, most);
  if (samples_.GetSize() < kLeastLossySize) options = JPEG2000Options();
  const u64 rowSize = samples_.GetSize() / static_cast<u64>(height_);
  WriteJPEG2000(
      GetStream(), [&](u32 first, u32) { return samples_.GetData() + rowSize * first; },
      static_cast<u32>(width_), static_cast<u32>(height_), static_cast<u32>(components_),
      colorType_, options);
  samples_.FreeData();
}
