// Undoes what an encoder did to rows of samples to make them pack better: differences to the
// neighbours, as in PNG (10 and above) or TIFF (2). It reads from the filter that unpacks the data.
#pragma once

#include "base/core/Array.h"
#include "base/io/BufferedDecoder.h"

class PredictorDecode : public BufferedDecoder {
 public:
  BV_CLASS_NAME(PredictorDecode, BVFilter)

  // Predictors other than those above let the data through, whatever the other numbers say. With
  // them, numbers that no image has are error 3.
  void SetParameters(i32 predictor, i32 colors, i32 columns, i32 bitsPerComponent);

 protected:
  bool Refill() override;
  void Reset() override { previous_.RemoveAll(); }

 private:
  u64 ReadRows(u64 size);
  void UndoPNG(u8* data, u64 size);
  void UndoTIFF(u8* row, u64 size) const;

  i32 predictor_ = 1;
  u32 colors_ = 1, bits_ = 8;
  u64 pixelBytes_ = 1, rowSamples_ = 1, rowBytes_ = 1;
  BVArray<u8> rows_;
  BVArray<u8> previous_;  // the last row, empty before the first
};

// Undoes one row of PNG data in place. `above` is the row before it, `pixelBytes` at least 1. A
// filter type above 4 is error 3.
void UndoPNGPredictor(u8 type, u8* row, const u8* above, u64 size, u64 pixelBytes);
