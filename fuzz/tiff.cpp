// Seeds: tests/data/image
#include "fuzz/FuzzImage.h"
#include "image/codec/PixMapTiff.h"

// Has FuzzImage run the input through the TIFF codec.
void Fuzz(const std::string& data) {
  BVPixMapTiff image;
  FuzzImage(image, data);
}
