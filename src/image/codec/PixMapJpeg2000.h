// JPEG 2000 images, as JP2 files or bare codestreams: gray, RGB and CMYK. Written without loss.
// Transparency is left out.
#pragma once

#include "image/codec/PixMapCodec.h"

class BVPixMapJpeg2000 : public BVPixMapCodec {
 public:
  BV_CLASS_NAME(BVPixMapJpeg2000, BVPixMapCodec)

  // Other colours than the three are error 10.
  void WriteStream(BVStream* stream, BVProgress* progress = nullptr) override;

 protected:
  void Load(BVStream* stream, bool withPixels, BVProgress* progress) override;
};
