// What the tests of the stream filters share.
#pragma once

#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <string>

#include "base/io/Filter.h"

// A packed image of tests/data/filter, where `make` tells how it came about.
inline std::string ReadFixture(const std::string& name) {
  std::ifstream file(TINTORA_SOURCE_DIR "/tests/data/filter/" + name, std::ios::binary);
  EXPECT_TRUE(file) << name;
  return std::string(std::istreambuf_iterator<char>(file), {});
}

inline BVPtr<BVBuffer> MakeStream(const std::string& data) {
  return BVNew<BVBuffer>(data.data(), data.size());
}

// All that a stream delivers, asked for in portions.
inline std::string ReadToEnd(BVStream& stream, u64 portion = 1000) {
  std::string all, part(portion, 0);
  for (;;) {
    const u64 count = stream.Read(part.data(), portion);
    all.append(part, 0, count);
    if (count < portion) return all;
  }
}

inline std::string Decode(BVFilter& filter, const std::string& data, u64 portion = 1000) {
  filter.SetStream(MakeStream(data).Detach(), true);
  return ReadToEnd(filter, portion);
}

// The samples of the images in tests/data/filter.
inline u32 GetSample(u32 x, u32 y, u32 color, u32 bits) {
  return (x * x + 7 * y + 50 * color + x * y) * 37 % (1u << bits);
}

// The same as rows of bytes; 16 bits have the higher byte first.
inline std::string MakeImage(u32 width, u32 height, u32 colors, u32 bits) {
  std::string image;
  for (u32 y = 0; y < height; ++y) {
    for (u32 x = 0; x < width; ++x) {
      for (u32 color = 0; color < colors; ++color) {
        const u32 sample = GetSample(x, y, color, bits);
        if (bits > 8) image += static_cast<char>(sample >> 8);
        image += static_cast<char>(sample);
      }
    }
  }
  return image;
}
