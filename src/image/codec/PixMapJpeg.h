// JPEG files: gray, RGB and CMYK with 8 bits. Exif data and XMP stand among the image resources.
#pragma once

#include "image/codec/PixMapCodec.h"

class JPEGDecoder;

class BVPixMapJpeg : public BVPixMapCodec {
 public:
  BV_CLASS_NAME(BVPixMapJpeg, BVPixMapCodec)

  // 0 to 100; what lies outside becomes the nearest of these.
  void SetQuality(i32 quality);
  i32 GetQuality() const { return quality_; }

  // Colours other than the three are error 10.
  void WriteStream(BVStream* stream, BVProgress* progress = nullptr) override;

 protected:
  bool HasOrientation() const override { return true; }
  void Load(BVStream* stream, bool withPixels, BVProgress* progress) override;

 private:
  void ReadMarkers(const JPEGDecoder& decoder);

  i32 quality_ = 90;
};
