// Seeds: tests/data/filter
#include "fuzz/FuzzImage.h"
#include "image/codec/JpegMarkers.h"
#include "image/codec/PixMapJpeg.h"

void Fuzz(const std::string& data) {
  BVPixMapJpeg image;
  FuzzImage(image, data);
  // The markers are read from a buffer of their own, even if the image was refused, since
  // FuzzImage catches that error.
  BVBuffer file(data.data(), data.size()), copy;
  try {
    JpegMarkers markers = ReadJpegMarkers(&file);
    RemoveICCProfileMarkers(markers);
    WriteJpegMarkers(markers, &copy);
  } catch (const BVError&) {
  }
}
