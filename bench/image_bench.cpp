// Image files, beside the libraries that decode them.
#include <benchmark/benchmark.h>
#include <cmath>
#include <cstdio>  // jpeglib.h needs it
#include <cstdlib>
#include <jpeglib.h>
#include <string>
#include <tiffio.h>
#include <unistd.h>
#include <vector>

#include "color/space/ColorTypes.h"
#include "image/codec/PixMapCodecs.h"
#include "image/codec/PixMapJpeg.h"
#include "image/codec/PixMapTiff.h"

namespace {

// Times reading, writing, resampling and sharpening of pictures of 5000 by 4000 pixels, with
// libtiff and libjpeg doing the same reading and writing of TIFF and reading of JPEG for
// comparison. Fill makes the pixels, and File writes them to a temporary file through the codecs
// being measured. Both readers then get the same file, which is made before the timed loop starts
// and removed at the end of the program.
constexpr i32 kWidth = 5000, kHeight = 4000;

// 80 MB of a smooth picture with some grain.
void Fill(BVPixMap& image, u32 colorType) {
  image.Create(kWidth, kHeight, colorType);
  const i32 channels = image.GetChannelCount();
  // The pointer runs through the picture without a look at row ends, so the rows must follow each
  // other without gaps.
  u8* sample = image.LockWrite();
  u32 noise = 1;
  for (i32 y = 0; y < kHeight; ++y) {
    for (i32 x = 0; x < kWidth; ++x) {
      for (i32 i = 0; i < channels; ++i) {
        // The product wraps at 32 bits, which the generator relies on. The top two bits add 0 to
        // 3, so samples stay between 20 and 223 and fit a byte.
        noise = noise * 1664525 + 1013904223;
        *sample++ = static_cast<u8>(
            120 + 100 * std::sin(x * 0.002 * (i + 1)) * std::cos(y * 0.003) + (noise >> 30));
      }
    }
  }
}

// Removed when the program ends.
class File {
 public:
  // Process number, flags and extension keep the names apart: two files with the same flags need
  // different extensions, as the two targets for writing have.
  File(const char* extension, u32 colorType, i32 flags)
      : path_("/tmp/bench" + std::to_string(getpid()) + "-" + std::to_string(flags) + extension) {
    const BVPtr<BVPixMap> image = NewPixMapForFile(GetSpec());
    Fill(*image, colorType);
    image->SetFlags(flags);
    image->Write(GetSpec());
  }
  ~File() { std::remove(path_.c_str()); }
  BVFileSpec GetSpec() const { return BVFileSpec(path_.c_str()); }
  const char* GetPath() const { return path_.c_str(); }

 private:
  std::string path_;
};

// The first call writes all three files, whichever one is asked for, and any value other than the
// first two gets the deflated one. The result is a reference because the destructor of a copy
// would remove the file.
const File& GetTiff(i64 compression) {
  static const File plain(".tif", kColorCMYK, COMPRESSION_NONE);
  static const File lzw(".tif", kColorCMYK, COMPRESSION_LZW);
  static const File zip(".tif", kColorCMYK, COMPRESSION_ADOBE_DEFLATE);
  return compression == COMPRESSION_NONE ? plain : compression == COMPRESSION_LZW ? lzw : zip;
}

void TIFF_Read(benchmark::State& state) {
  const BVFileSpec file = GetTiff(state.range(0)).GetSpec();
  for (auto _ : state) {
    BVPixMapTiff image;
    image.Read(file);
    benchmark::DoNotOptimize(image.LockRead());
  }
}

void TIFF_ReadByLibrary(benchmark::State& state) {
  const File& file = GetTiff(state.range(0));
  for (auto _ : state) {
    TIFF* tiff = TIFFOpen(file.GetPath(), "r");
    std::vector<u8> pixels(u64{4} * kWidth * kHeight);
    const tmsize_t size = TIFFStripSize(tiff);
    for (u32 i = 0; i < TIFFNumberOfStrips(tiff); ++i) {
      // Strips are placed one after another at the size of a full one. The last may hold fewer
      // rows, and libtiff then stores just what it has, so the buffer isn't overrun.
      TIFFReadEncodedStrip(tiff, i, pixels.data() + i * size, size);
    }
    benchmark::DoNotOptimize(pixels.data());
    TIFFClose(tiff);
  }
}

void TIFF_Write(benchmark::State& state) {
  // Making the target writes a grey picture first. What counts is the path, which the loop writes
  // to again and again, and the removal at the end.
  static const File target(".tif", kColorGray, 0);
  static BVPixMapTiff image;
  // The function is called again for each compression, but the static picture is filled once.
  if (!image.HasPixels()) Fill(image, kColorCMYK);
  image.SetFlags(static_cast<i32>(state.range(0)));
  for (auto _ : state) image.Write(target.GetSpec());
}

void TIFF_WriteByLibrary(benchmark::State& state) {
  static const File target(".tiff", kColorGray, 0);
  static BVPixMapTiff image;
  if (!image.HasPixels()) Fill(image, kColorCMYK);
  std::vector<u8> row(u64{4} * kWidth);
  for (auto _ : state) {
    TIFF* tiff = TIFFOpen(target.GetPath(), "w");
    TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, kWidth);
    TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, kHeight);
    TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 8);
    TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 4);
    TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
    TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_SEPARATED);
    TIFFSetField(tiff, TIFFTAG_COMPRESSION, static_cast<int>(state.range(0)));
    // The predictor belongs to the LZW and deflate codecs, so libtiff knows the tag only after the
    // compression is set.
    if (state.range(0) != COMPRESSION_NONE) TIFFSetField(tiff, TIFFTAG_PREDICTOR, 2);
    // 13 rows of 20,000 bytes make strips of 260,000 bytes: 307 full ones and a last one of 9
    // rows.
    TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, 13);
    for (i32 y = 0; y < kHeight; ++y) {
      // With a predictor libtiff replaces the samples by differences in the buffer it is given, so
      // it gets a copy and the picture stays whole for the next iteration.
      std::copy_n(image.GetRow(y), row.size(), row.data());
      TIFFWriteScanline(tiff, row.data(), static_cast<u32>(y), 0);
    }
    TIFFClose(tiff);
  }
}

// Starts without an arrow because the lines below write it before the macro's name.
#define COMPRESSIONS                   \
  Arg(COMPRESSION_NONE)                \
      ->Arg(COMPRESSION_LZW)           \
      ->Arg(COMPRESSION_ADOBE_DEFLATE) \
      ->Unit(benchmark::kMillisecond)
BENCHMARK(TIFF_Read)->COMPRESSIONS;
BENCHMARK(TIFF_ReadByLibrary)->COMPRESSIONS;
BENCHMARK(TIFF_Write)->COMPRESSIONS;
BENCHMARK(TIFF_WriteByLibrary)->COMPRESSIONS;

const File& GetJpeg() {
  static const File file(".jpg", kColorRGB, 0);
  return file;
}

void JPEG_Read(benchmark::State& state) {
  const BVFileSpec file = GetJpeg().GetSpec();
  for (auto _ : state) {
    BVPixMapJpeg image;
    image.Read(file);
    benchmark::DoNotOptimize(image.LockRead());
  }
}
BENCHMARK(JPEG_Read)->Unit(benchmark::kMillisecond);

void JPEG_ReadByLibrary(benchmark::State& state) {
  const File& file = GetJpeg();
  for (auto _ : state) {
    jpeg_decompress_struct codec = {};
    jpeg_error_mgr errors;
    codec.err = jpeg_std_error(&errors);
    std::FILE* input = std::fopen(file.GetPath(), "rb");
    jpeg_create_decompress(&codec);
    jpeg_stdio_src(&codec, input);
    jpeg_read_header(&codec, TRUE);
    jpeg_start_decompress(&codec);
    std::vector<u8> pixels(u64{3} * kWidth * kHeight);
    // jpeg_read_scanlines moves output_scanline on, so the address of the row is worked out anew
    // each time.
    while (codec.output_scanline < codec.output_height) {
      JSAMPROW row = pixels.data() + u64{3} * kWidth * codec.output_scanline;
      jpeg_read_scanlines(&codec, &row, 1);
    }
    benchmark::DoNotOptimize(pixels.data());
    jpeg_destroy_decompress(&codec);
    std::fclose(input);
  }
}
BENCHMARK(JPEG_ReadByLibrary)->Unit(benchmark::kMillisecond);

// To a third of the size. ImageMagick needs nine times as long for `-filter Lanczos -resize`.
void Image_Resample(benchmark::State& state) {
  BVPixMap source, image;
  Fill(source, kColorRGB);
  for (auto _ : state) {
    state.PauseTiming();
    // Resample changes the picture itself, so each iteration needs the full size again. The clock
    // stands still during the copy.
    image.CopyFrom(source);
    state.ResumeTiming();
    image.Resample(kWidth / 3, kHeight / 3, static_cast<i32>(state.range(0)));
  }
}
BENCHMARK(Image_Resample)
    ->Arg(BVPixMap::kAverage)
    ->Arg(BVPixMap::kLanczos)
    ->Unit(benchmark::kMillisecond);

// ImageMagick needs seven times as long for `-unsharp 0x5+1+0`.
void Image_Sharpen(benchmark::State& state) {
  BVPixMap image;
  Fill(image, kColorRGB);
  for (auto _ : state) image.Sharpen(5, 1, 0, BVPixMap::kUnsharpMask);
}
BENCHMARK(Image_Sharpen)->Unit(benchmark::kMillisecond);

}  // namespace
