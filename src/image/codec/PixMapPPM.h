// The portable bitmaps, graymaps and pixmaps: six kinds of files without anything beside the
// pixels. Written are graymaps and pixmaps with binary samples.
#pragma once

#include "image/codec/PixMapCodec.h"

class BVPixMapPPM : public BVPixMapCodec {
 public:
  BV_CLASS_NAME(BVPixMapPPM, BVPixMapCodec)

  // Colours other than gray and RGB are error 10.
  void WriteStream(BVStream* stream, BVProgress* progress = nullptr) override;

 protected:
  void Load(BVStream* stream, bool withPixels, BVProgress* progress) override;
};
