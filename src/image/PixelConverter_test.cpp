#include "image/PixelConverter.h"

#include <gtest/gtest.h>

#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "image/PixMap.h"

namespace {

// As the palette of a damaged document: the sanitizers tell when a null pointer is used.
TEST(PixelConverter, NoPixelsNeedNoBuffers) {
  BVPixelConverter(nullptr, kColorRGB, BVPixMap::k8Bits).Convert(0, nullptr, nullptr);
  BVDefaultColorTrafo trafo(kColorRGB, kColorCMYK);
  BVPixelConverter(&trafo, kColorRGB, BVPixMap::k8Bits).Convert(0, nullptr, nullptr);
}

}  // namespace
