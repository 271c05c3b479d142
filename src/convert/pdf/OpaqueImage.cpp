#include "convert/pdf/OpaqueImage.h"

#include "base/io/Stream.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/ImageXObject.h"
#include "pdf/object/Doc.h"

namespace {

i32 GetStencilRowSize(const BVPixMap& mask) {
  return (mask.GetWidth() + 7) / 8;
}

// A bit for each pixel that is not shown fully. Answers how many are.
i64 FindOpaquePixels(const BVPixMap& mask, BVBuffer& stencil) {
  constexpr i32 kOpaque = 254;  // rounding aside
  const i32 width = mask.GetWidth(), height = mask.GetHeight(), size = GetStencilRowSize(mask);
  const bool isWide = mask.GetDataType() == BVPixMap::k16Bits;
  i64 count = 0;
  for (i32 y = 0; y < height; ++y) {
    const u8* const row = mask.GetRow(y);
    u8* const bits = stencil.GetData() + i64{y} * size;
    for (i32 x = 0; x < width; ++x) {
      const i32 alpha = isWide ? reinterpret_cast<const u16*>(row)[x] >> 8 : row[x];
      if (alpha >= kOpaque) {
        ++count;
      } else {
        bits[x / 8] |= static_cast<u8>(0x80 >> x % 8);
      }
    }
  }
  return count;
}

}  // namespace

void PDFOpaqueImages::LookAt(PDFDoc& document, Mask& known) {
  constexpr i64 kWorthIt = 20;  // one pixel of so many
  BVArray<u16> colors;
  const BVPtr<BVPixMap> alpha = ReadPDFImage(known.mask, colors);
  if (!alpha || alpha->GetChannelCount() != 1) return;
  BVBuffer stencil(nullptr, static_cast<u64>(i64{GetStencilRowSize(*alpha)} * alpha->GetHeight()));
  const i64 all = i64{alpha->GetWidth()} * alpha->GetHeight(),
            opaque = FindOpaquePixels(*alpha, stencil);
  if (opaque * kWorthIt < all) return;
  known.isWhole = opaque == all;
  if (!known.isWhole) known.stencil = NewPDFStencil(known.mask, stencil, &document);
}

PDFOpaqueImage PDFOpaqueImages::Make(PDFDoc& document, const PDFObj& image) {
  PDFOpaqueImage result;
  TryPDFEntry([&] {
    const PDFObj mask = image.DictGet("SMask"_pdf);
    const auto [place, isNew] = masks_.try_emplace(mask.GetSameHash(), Mask{mask, {}});
    const Mask& known = place->second;
    if (isNew) LookAt(document, place->second);
    if (!known.isWhole && known.stencil.IsNull()) return;
    result.image = document.Duplicate(image);
    result.image.DictRemove("SMask"_pdf);
    result.image.DictSet("Mask"_pdf, known.stencil);
    result.isWhole = known.isWhole;
  });
  return result;
}
