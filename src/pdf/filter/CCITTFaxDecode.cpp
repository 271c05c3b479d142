#include "pdf/filter/CCITTFaxDecode.h"

#include "image/codec/Fax.h"
#include "pdf/object/Limits.h"

CCITTFaxDecode::CCITTFaxDecode() = default;
CCITTFaxDecode::~CCITTFaxDecode() = default;

void CCITTFaxDecode::Reset() {
  decoder_ = nullptr;
}

void CCITTFaxDecode::SetParameters(i32 columns, i32 rows, i32 k, bool invert, bool endOfLine,
                                   bool byteAligned) {
  columns_ = columns;
  rows_ = rows;
  k_ = k;
  invert_ = invert;
  endOfLine_ = endOfLine;
  byteAligned_ = byteAligned;
}

bool CCITTFaxDecode::Refill() {
  if (!GetStream()) return false;
  if (!decoder_) {
    const FaxDecoder::Parameters parameters = {.columns = columns_,
                                               .rows = rows_,
                                               .k = k_,
                                               .endOfLine = endOfLine_,
                                               .byteAligned = byteAligned_};
    decoder_ = std::make_unique<FaxDecoder>(GetStream(), parameters,
                                            static_cast<u64>(kPDFMaxDecodedBytes.Get()));
    row_.SetSizeUninitialized(static_cast<i32>(decoder_->GetRowSize()));
  }
  u8* row = row_.GetBuffer();
  if (!decoder_->ReadRow(row)) return false;
  const u64 size = decoder_->GetRowSize();
  for (u64 i = 0; i < size && invert_; ++i) row[i] = static_cast<u8>(~row[i]);
  SetOutput(row, size);
  return true;
}
