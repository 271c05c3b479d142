// Reading images of PDF files.
#include <benchmark/benchmark.h>

#include "color/space/ColorTypes.h"
#include "pdf/document/ImageXObject.h"
#include "pdf/object/Doc.h"

namespace {

// Times ReadPDFImage for images of 12 million pixels in several depths and colour spaces, once
// with packed data. MakeImage builds the image before the loop, so filling and packing it are not
// measured. The rate counts pixels and not bytes, which makes the kinds comparable.
constexpr i32 kWidth = 4000, kHeight = 3000;

// Noise in rows of that many bits for each sample, as Flate data or plain.
PDFObj MakeImage(PDFDoc& doc, i32 bits, const char* colorSpace, bool isPacked) {
  // Three samples for each pixel, whatever the colour space: 36 MB at 8 bits. Gray and palette
  // images need only a third.
  const u64 size = u64{kWidth} * kHeight * 3 * static_cast<u64>(bits) / 8;
  const BVPtr<BVBuffer> data = BVNew<BVBuffer>(nullptr, size);
  u32 random = 1;
  for (u64 i = 0; i < size; ++i) {
    // The product wraps at 32 bits, as unsigned numbers may. The top four bits are taken, because
    // the low ones repeat soon, so every byte is between 0 and 15.
    random = random * 1664525 + 1013904223;
    data->GetData()[i] = static_cast<u8>(random >> 28);
  }
  const PDFObj image = doc.NewStream(true, {data});
  image.DictSet("Width"_pdf, kWidth);
  image.DictSet("Height"_pdf, kHeight);
  image.DictSet("BitsPerComponent"_pdf, bits);
  image.DictSet("ColorSpace"_pdf, doc.ParseString(colorSpace));
  if (!isPacked) return image;
  // Packing needs a second buffer, since the plain bytes are its source until it is done.
  const BVPtr<BVBuffer> packed = BVNew<BVBuffer>();
  image.DictSet("Filter"_pdf, "FlateDecode"_pdf);
  image.WriteStreamData(packed.Get(), true);
  image.SetStreamData(packed, true);
  return image;
}

void PDF_ReadImage(benchmark::State& state, i32 bits, const char* colorSpace, bool isPacked) {
  PDFDoc doc;
  const PDFObj image = MakeImage(doc, bits, colorSpace, isPacked);
  BVArray<u16> mask;
  for (auto _ : state) benchmark::DoNotOptimize(ReadPDFImage(image, mask).Get());
  state.SetItemsProcessed(state.iterations() * kWidth * kHeight);
}
BENCHMARK_CAPTURE(PDF_ReadImage, rgb8, 8, "/DeviceRGB", false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(PDF_ReadImage, rgb8_flate, 8, "/DeviceRGB", true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(PDF_ReadImage, rgb16, 16, "/DeviceRGB", false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(PDF_ReadImage, gray1, 1, "/DeviceGray", false)->Unit(benchmark::kMillisecond);
// Indices 0 to 15 with three bytes each need the 48 characters of this string.
BENCHMARK_CAPTURE(PDF_ReadImage, palette4, 4,
                  "[/Indexed/DeviceRGB 15(012345678901234567890123456789012345678901234567)]",
                  false)
    ->Unit(benchmark::kMillisecond);

}  // namespace
