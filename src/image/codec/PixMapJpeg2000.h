// JPEG 2000 images, as JP2 files or bare codestreams: gray, RGB and CMYK, also with transparency.
// Written without loss.
#pragma once

#include "image/codec/PixMapCodec.h"

class BVPixMapJpeg2000 : public BVPixMapCodec {
 public:
  BV_CLASS_NAME(BVPixMapJpeg2000, BVPixMapCodec)

  // Whether the format has these colours. Of the channels behind them it knows transparency alone.
  static bool CanHold(u32 colorType, const BVInkColorSpace& channels);
  // Others are error 10.
  void WriteStream(BVStream* stream, BVProgress* progress = nullptr) override;

 protected:
  void Load(BVStream* stream, bool withPixels, BVProgress* progress) override;
};
