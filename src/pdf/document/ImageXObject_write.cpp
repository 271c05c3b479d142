/*
 * Puts a pix map into a document as an image, either a new one or in place of another, and makes
 * packed 1-bit stencils. WritePDFImage stores the samples first, in memory or in a temporary file,
 * or takes data that are packed already. It then brings the mask, colour space and other entries
 * into line with the picture, so that nothing of the old image changes how the new samples are
 * read. NewPDFStencil stands apart and encodes its bits at once.
 */
#include "base/io/File.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/ImageXObject.h"
#include "pdf/filter/FilterChain.h"
#include "pdf/object/Doc.h"
#include "pdf/object/StreamFilters.h"

namespace {

PDFObj NewImage(PDFDoc& doc) {
  const PDFObj dictionary = doc.NewDict(false);
  dictionary.DictSet("Type"_pdf, "XObject"_pdf);
  dictionary.DictSet("Subtype"_pdf, "Image"_pdf);
  dictionary.DictSet("Length"_pdf, -1);
  // The empty buffer only makes the object a stream; WritePDFImage puts the real data in its
  // place.
  return doc.NewStream(true, {BVNew<BVBuffer>()}, dictionary);
}

// The samples as PDF wants them: of 16 bits, the higher byte comes first.
void WriteSamples(const BVPixMap& pixMap, BVStream& stream) {
  const u64 rowSize = pixMap.GetRowSize();
  BVArray<u8> swapped;
  for (i32 y = 0; y < pixMap.GetHeight(); ++y) {
    const u8* row = pixMap.GetRow(y);
    if (pixMap.GetDataType() == BVPixMap::k16Bits) {
      swapped.SetSizeUninitialized(static_cast<i32>(rowSize));
      // Swapped in a copy, because the pix map belongs to the caller and must not change.
      std::memcpy(swapped.GetBuffer(), row, rowSize);
      SwapBytes16Array(reinterpret_cast<u16*>(swapped.GetBuffer()), static_cast<i64>(rowSize / 2));
      row = swapped.GetData();
    }
    stream.Write(row, rowSize);
    // Only after the row has been written, as row may point into the locked data.
    pixMap.UnlockData();
  }
}

BVPtr<BVStream> KeepSamples(const BVPixMap& pixMap, const PDFObj& image, i32 memoryLimit) {
  const u64 size = pixMap.GetRowOffset(pixMap.GetHeight());
  // A limit of -1 means none. With 10000, a picture of 400 bytes stays in memory; with 100 it goes
  // to a file.
  if (memoryLimit == -1 || size <= static_cast<u64>(memoryLimit)) {
    const BVPtr<BVBuffer> buffer = BVNew<BVBuffer>();
    buffer->SetCapacity(size);
    WriteSamples(pixMap, *buffer);
    return buffer;
  }
  const BVFileSpec spec = BVFileSpec::MakeTemporary(BVString::Format("image%u", image.GetObjNum()),
                                                    BVFileSpec::kUnknown);
  // Deletes the file in the end, also when writing it fails.
  const BVPtr<BVTempFile> source = BVNew<BVTempFile>(spec, BVFile::kRead, size);
  BVFile file(spec, BVFile::kWrite);
  WriteSamples(pixMap, file);
  // Closed before the source is handed on, so that whoever reads it finds the complete samples.
  file.Close();
  return source;
}

void SetMask(const PDFObj& image, const BVArray<u16>& mask, i32 channels, PDFDoc& doc) {
  if (mask.GetCount() != 2 * channels) {
    // Ranges for the old samples would hide other ones now.
    if (image.DictGet("Mask"_pdf).GetType() == PDFObj::kArray) image.DictRemove("Mask"_pdf);
    return;
  }
  const PDFObj ranges = doc.NewArray(false, mask.GetCount());
  for (const u16 value : mask) ranges.ArrayAppend(i32{value});
  image.DictSet("Mask"_pdf, ranges);
}

void SetColorSpace(const PDFObj& image, const PDFObj& colorSpace, u32 type) {
  // A space from the options is taken without comparing it with the type of the pix map. Without
  // one, the space of the image stays if its type fits, and a device space is made only if it does
  // not.
  if (!colorSpace.IsNull()) {
    image.DictSet("ColorSpace"_pdf, colorSpace);
  } else if (GetPDFColorSpaceType(image.DictGet("ColorSpace"_pdf)) != type) {
    const PDFObj space = MakePDFDeviceColorSpace(type);
    if (space.IsNull()) BVRaise(BVError::ArgErr, "PDFTools", __LINE__, "No colour space");
    image.DictSet("ColorSpace"_pdf, space);
  }
}

}  // namespace

PDFObj WritePDFImage(const BVPixMap& pixMap, const BVArray<u16>& mask, PDFDoc* doc,
                     const PDFObj& image, const PDFImageOptions& options) {
  if (!doc) BVRaise(BVError::PtrInvalid, "PDFTools", 2908);
  const PDFObj result = image.IsNull() ? NewImage(*doc) : image;
  // Packed data are stored as they are; the pix map then only supplies size, type and depth for
  // the entries.
  const bool isPacked = static_cast<bool>(options.packed);
  result.SetStreamData(isPacked ? options.packed : KeepSamples(pixMap, result, options.memoryLimit),
                       isPacked);
  SetMask(result, mask, pixMap.GetChannelCount(), *doc);
  SetColorSpace(result, options.colorSpace, pixMap.GetColorType());
  result.DictSet("Width"_pdf, pixMap.GetWidth());
  result.DictSet("Height"_pdf, pixMap.GetHeight());
  result.DictSet("BitsPerComponent"_pdf, 8 * GetBytesPerSample(pixMap.GetDataType()));
  result.DictSet("Filter"_pdf, options.filter);
  // The samples are final values, and the old Decode would alter them once more. DecodeParms
  // belonged to the old filter.
  result.DictRemove("Decode"_pdf);
  result.DictRemove("DecodeParms"_pdf);
  result.DictSet("Length"_pdf, -1);
  if (PDFFilterListContains(options.filter, "DCTDecode"_pdf)) {
    result.DictSet("_BV_DCTQUALITY"_pdf, options.quality);
  }
  result.SetChanged(true);
  return result;
}

PDFObj NewPDFStencil(const PDFObj& image, const BVBuffer& bits, PDFDoc* doc) {
  // Packed at once: many of them may take far more room than the data that they were made of.
  const BVPtr<BVBuffer> packed = BVNew<BVBuffer>();
  const BVPtr<BVFilter> encoder = NewPDFEncodeFilter("FlateDecode", true);
  encoder->SetStream(packed.Get());
  BVStream::WriteBytes(encoder.Get(), bits.GetData(), bits.GetSize());
  // The encoder may hold data back until it is finished, so packed is complete only after this
  // call.
  encoder->Finish();
  const PDFObj mask = NewPDFStreamObject(doc, nullptr, 0, true);
  mask.SetStreamData(packed, true);
  mask.DictSet("Type"_pdf, "XObject"_pdf);
  mask.DictSet("Subtype"_pdf, "Image"_pdf);
  mask.DictSet("ImageMask"_pdf, true);
  // The size is that of the image, so bits must hold as many rows and pixels, one bit for a pixel.
  mask.DictSet("Width"_pdf, image.DictGet("Width"_pdf).GetInt());
  mask.DictSet("Height"_pdf, image.DictGet("Height"_pdf).GetInt());
  mask.DictSet("BitsPerComponent"_pdf, 1);
  return mask;
}
