#include "image/codec/PackLZW.h"

#include <gtest/gtest.h>
#include <tiffio.h>
#include <vector>

#include "base/core/Random.h"
#include "base/io/Stream.h"
#include "image/codec/TiffFile.h"

namespace {

using Bytes = std::vector<u8>;

// A file with these bytes as its only strip, which the library packs or takes as it is.
void WriteStrip(BVBuffer& file, const Bytes& bytes, const Bytes* packed) {
  const TiffFile tiff(&file, "w");
  TIFFSetField(tiff.Get(), TIFFTAG_IMAGEWIDTH, static_cast<u32>(bytes.size()));
  TIFFSetField(tiff.Get(), TIFFTAG_IMAGELENGTH, 1);
  TIFFSetField(tiff.Get(), TIFFTAG_BITSPERSAMPLE, 8);
  TIFFSetField(tiff.Get(), TIFFTAG_COMPRESSION, COMPRESSION_LZW);
  Bytes copy = packed ? *packed : bytes;
  const auto write = packed ? TIFFWriteRawStrip : TIFFWriteEncodedStrip;
  write(tiff.Get(), 0, copy.data(), static_cast<tmsize_t>(copy.size()));
}

TEST(PackLZW, TheLibraryReadsItAndPacksNoBetter) {
  BVRandom random;
  // So many different bytes in runs of about this length.
  constexpr i32 kKinds[][2] = {{256, 1}, {1, 1}, {2, 1}, {2, 300}, {9, 5}, {256, 40}};
  for (const size_t size : {1, 2, 300, 5000, 262144}) {
    for (const auto& [values, run] : kKinds) {
      Bytes bytes(size);
      u8 value = 0;
      for (u8& byte : bytes) {
        if (random.Next() % run == 0) value = static_cast<u8>(random.Next() % values);
        byte = value;
      }
      Bytes packed(GetLongestLZW(size));
      packed.resize(PackLZW(bytes.data(), size, packed.data()));
      BVBuffer ours, theirs;
      WriteStrip(ours, bytes, &packed);
      WriteStrip(theirs, bytes, nullptr);
      EXPECT_LE(ours.GetSize(), theirs.GetSize() + size / 1000) << size << " " << values;
      Bytes again(size);
      const TiffFile tiff(&ours, "r");
      TIFFReadEncodedStrip(tiff.Get(), 0, again.data(), static_cast<tmsize_t>(size));
      EXPECT_TRUE(again == bytes) << size << " " << values << " " << run;
    }
  }
}

}  // namespace
