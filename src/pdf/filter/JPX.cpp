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
  nextRow_ = 0;
}

void JPXDecode::ReadData() {
  if (data_.GetSize() > 0) return;
  if (!GetStream()) BVRaise(BVError::ArgErr, "JPXDecode", __LINE__);
  ReadAll(GetStream(), data_, static_cast<u64>(kPDFMaxDecodedBytes.Get()));
}

void JPXDecode::GetImageInfo(u32* width, u32* height, u32* components, u32* bitsPerComponent,
                             u32* colorType) {
  ReadData();
  const JPEG2000Info info = ReadJPEG2000Info(data_.GetData(), data_.GetSize());
  if (width) *width = info.width;
  if (height) *height = info.height;
  if (components) *components = info.components;
  if (bitsPerComponent) *bitsPerComponent = info.bitsPerComponent > 8 ? 16 : 8;
  if (colorType) *colorType = info.colorType;
}

bool JPXDecode::Refill() {
  if (!decoder_) {
    ReadData();
    if (data_.GetSize() == 0) return false;
    decoder_ = std::make_unique<JPEG2000Decoder>(data_.GetData(), data_.GetSize(),
                                                 static_cast<u64>(kPDFMaxCodecMemory.Get()));
    row_.SetSizeUninitialized(static_cast<i32>(decoder_->GetRowSize()));
  }
  if (nextRow_ == decoder_->GetHeight()) return false;
  decoder_->ReadRow(nextRow_++, row_.GetBuffer(), scale_);
  SetOutput(row_.GetData(), decoder_->GetRowSize());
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
  if (samples_.GetSize() < kLeastLossySize) options = JPEG2000Options();
  WriteJPEG2000(GetStream(), samples_.GetData(), static_cast<u32>(width_),
                static_cast<u32>(height_), static_cast<u32>(components_), colorType_, options);
  samples_.FreeData();
}
