// Seeds: tests/data/filter
#include "fuzz/FuzzImage.h"
#include "image/codec/PixMapJpeg2000.h"

// A refusal by the codec ends within FuzzImage; other exceptions pass through.
void Fuzz(const std::string& data) {
  BVPixMapJpeg2000 image;
  FuzzImage(image, data);
}
