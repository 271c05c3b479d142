// Seeds: tests/data/image
#include "fuzz/FuzzImage.h"
#include "image/codec/PixMapPPM.h"

// Has FuzzImage run the input through the PPM codec.
void Fuzz(const std::string& data) {
  BVPixMapPPM image;
  FuzzImage(image, data);
}
