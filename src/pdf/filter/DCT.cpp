#include "pdf/filter/DCT.h"

#include <algorithm>
#include <cstring>

#include "base/settings/GlobalSettings.h"
#include "image/codec/JPEG.h"
#include "pdf/object/Limits.h"

DCTDecode::DCTDecode() = default;
DCTDecode::~DCTDecode() = default;

void DCTDecode::Reset() {
  decoder_ = nullptr;
  started_ = false;
  nextRow_ = 0;
}

void DCTDecode::ReadHeader() {
  if (decoder_) return;
  if (!GetStream()) BVRaise(BVError::ArgErr, "PDFFilter", 527);
  decoder_.reset(new JPEGDecoder(
      GetStream(), byteWise_,
      {.memory = kPDFMaxCodecMemory.Get(), .scans = static_cast<i32>(kPDFMaxJPEGScans.Get())}));
  if (!decoder_->ReadHeader(saveMarkers_)) decoder_->Raise("PDFFilter", 703);
  if (colorTransform_ >= 0) decoder_->SetColorTransform(colorTransform_);
}

void DCTDecode::EnumMarkers(MarkerProcessor* processor) {
  if (!decoder_) saveMarkers_ = true;
  ReadHeader();
  JPEGDecoder::Marker marker = {};
  while (decoder_->NextMarker(marker)) {
    processor->ProcessMarker(marker.code, marker.size, marker.data);
  }
}

u64 DCTDecode::GetMemory() {
  ReadHeader();
  return decoder_->GetMemory();
}

bool DCTDecode::Refill() {
  ReadHeader();
  if (!started_) {
    if (!decoder_->Start()) decoder_->Raise("PDFFilter", 703);
    row_.SetSizeUninitialized(static_cast<i32>(decoder_->GetRowSize()));
    started_ = true;
  }
  if (nextRow_ == decoder_->GetHeight()) return false;
  if (!decoder_->ReadRow(row_.GetBuffer())) decoder_->Raise("PDFFilter", 652);
  ++nextRow_;
  SetOutput(row_.GetData(), decoder_->GetRowSize());
  return true;
}

DCTEncode::DCTEncode() = default;
DCTEncode::~DCTEncode() = default;

void DCTEncode::Reset() {
  encoder_ = nullptr;
  filled_ = 0;
}

void DCTEncode::SetParameters(i32 width, i32 height, i32 components, u32 colorType, i32 quality) {
  width_ = width;
  height_ = height;
  components_ = components;
  colorType_ = colorType;
  quality_ = quality;
}

void DCTEncode::Start() {
  if (!GetStream()) BVRaise(BVError::ArgErr, "PDFFilter", 550);
  const i64 rowSize = i64{width_} * components_;
  if (width_ < 1 || height_ < 1 || components_ < 1 || rowSize > INT32_MAX) {
    BVRaise(BVError::ArgErr, "PDFFilter", __LINE__, "JPEG data need the size of the image");
  }
  encoder_ = std::make_unique<JPEGEncoder>(GetStream());
  const JPEGColor color = colorType_ == FourCC("CMYK")   ? JPEGColor::kCMYK
                          : colorType_ == FourCC("GRAY") ? JPEGColor::kGray
                          : colorType_ == FourCC("RGB ") ? JPEGColor::kRGB
                                                         : JPEGColor::kUnknown;
  const JPEGEncoder::Parameters parameters = {
      .width = static_cast<u32>(width_),
      .height = static_cast<u32>(height_),
      .components = static_cast<u32>(components_),
      .color = color,
      .quality = quality_,
      .subsampling = BVGlobalSettings::GetBool("DefaultJPEGSubSampling"),
  };
  if (!encoder_->Start(parameters)) encoder_->Raise("PDFFilter", 908);
  row_.SetSizeUninitialized(static_cast<i32>(rowSize));
}

u64 DCTEncode::Write(const void* buffer, u64 size) {
  if (!encoder_) Start();
  const u8* from = static_cast<const u8*>(buffer);
  u8* row = row_.GetBuffer();
  const u64 rowSize = static_cast<u64>(row_.GetCount());
  for (u64 left = size; left > 0;) {
    const u8* whole = from;
    const u64 count = std::min(left, rowSize - filled_);
    if (count < rowSize) {
      std::memcpy(row + filled_, from, count);
      whole = row;
    }
    from += count;
    left -= count;
    filled_ += count;
    if (filled_ < rowSize) break;
    filled_ = 0;
    if (!encoder_->WriteRow(whole)) encoder_->Raise("PDFFilter", 868);
  }
  return size;
}

void DCTEncode::FinishData() {
  if (!encoder_) Start();
  if (!encoder_->Finish()) encoder_->Raise("PDFFilter", __LINE__);
}
