// Seeds: tests/data/image
#include "color/space/ColorTrafo.h"
#include "fuzz/FuzzImage.h"
#include "image/codec/PixMapPSD.h"

// Reads the image together with its layers, then converts these to CMYK. Writing them is skipped
// when the conversion made none.
void Fuzz(const std::string& data) {
  BVPixMapPSD image, converted;
  image.codec.readsLayers = true;
  FuzzImage(image, data);
  try {
    const auto trafo = BVNew<BVDefaultColorTrafo>(0, kColorCMYK);
    ConvertPSLayers(converted, image, trafo.Get(), nullptr);
    BVBuffer layers;
    if (converted.GetLayers()) converted.GetLayers()->Write(&layers);
  } catch (const BVError&) {
  }
}
