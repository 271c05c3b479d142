// Inline images: "BI", a dictionary, "ID", the data, "EI". The data are no PDF syntax, and nothing
// says where they end, so they are decoded while they are read.
#include <algorithm>
#include <cstring>

#include "base/settings/Report.h"
#include "pdf/content/PageFilter.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/object/Doc.h"
#include "pdf/object/StreamFilters.h"
#include "pdf/object/Syntax.h"

namespace {

constexpr char kSource[] = "PDFPageFilter";

// Gives a decoder the bytes of the content, one by one as it asks for them, and keeps a copy.
class ContentBytes : public BVStreamImplemented {
 public:
  ContentBytes(BVByteReader& input, BVBuffer& copy) : input_(input), copy_(copy) {}

  u64 Read(void* buffer, u64 size) override {
    const u64 count = input_.Read(buffer, size);
    copy_.Write(buffer, count);
    return count;
  }
  bool CanSeek() override { return false; }

 private:
  BVByteReader& input_;
  BVBuffer& copy_;
};

// Whether fax data end in a line code: eleven zero bits and a one, at any bit of the last bytes.
bool EndsWithLineCode(const u8* data, u64 size) {
  if (size > 0 && (data[size - 1] == '\n' || data[size - 1] == '\r')) --size;
  u32 last = 0;
  for (u64 i = size - std::min<u64>(size, 3); i < size; ++i) last = last << 8 | data[i];
  for (i32 shift = 0; shift < 12; ++shift) {
    if ((last >> shift & 0xFFF) == 1) return true;
  }
  return size == 0;
}

i32 NeedSize(const PDFObj& image, PDFAtom key, const char* fault) {
  const PDFObj& size = GetImageDictEntry(image, key, true);
  if (size.GetType() != PDFObj::kInt) ThrowPDFError(pdfErrBadData, fault, kSource, __LINE__);
  return size.GetInt();
}

void RemoveFilters(const PDFObj& image) {
  for (const PDFAtom key : {"Filter"_pdf, "F"_pdf, "DecodeParms"_pdf, "DP"_pdf}) {
    image.DictRemove(key);
  }
}

}  // namespace

PDFObj PDFPageFilter::GetInlineColorSpace(const PDFObj& image) {
  const PDFObj space = ExpandPDFInlineColorSpace(GetImageDictEntry(image, "ColorSpace"_pdf, true));
  if (space.GetType() == PDFObj::kName) return LookupColorSpace(space.GetName(), true);
  if (GetPDFColorSpaceFamily(space) == "Indexed"_pdf) {
    space.ArraySet(1, ExpandPDFInlineColorSpace(space.ArrayAt(1)));
  }
  return space;
}

// Up to the keyword "ID" and the blank behind it.
PDFObj PDFPageFilter::ReadInlineDictionary() {
  const PDFObj image = doc_->NewDict(false);
  for (;;) {
    const PDFObj key = doc_->ParseObject(input_);
    if (key.IsKeyword("ID"_pdf)) return image;
    if (key.GetOwnType() != PDFObj::kName || key.IsKeyword()) {
      ThrowPDFError(pdfErrExpectedName, "pdfErrExpectedName", kSource, __LINE__);
    }
    image.DictSet(key.GetName(), doc_->ParseObject(input_));
  }
}

// Reads on behind the next "EI" that is a word of its own, and at the end of a line code if there
// must be one. The blank after it counts to the data; without any blank they get a line feed.
void PDFPageFilter::ReadInlineEnd(BVBuffer& raw, bool endsWithLineCode) {
  constexpr char kDelimiters[] = "/(<[";
  for (i32 before = 0, byte; (byte = input_.Get()) >= 0; before = byte) {
    BVStream::WriteUInt8(&raw, static_cast<u8>(byte));
    if (before != 'E' || byte != 'I') continue;
    const i32 next = input_.Peek();
    if (next >= 0 && !IsPDFBlank(next) && !std::strchr(kDelimiters, next)) continue;
    if (endsWithLineCode && !EndsWithLineCode(raw.GetData(), raw.GetSize() - 2)) continue;
    BVStream::WriteUInt8(&raw, static_cast<u8>(IsPDFBlank(next) ? input_.Get() : '\n'));
    return;
  }
  ThrowPDFError(pdfErrBadData, "EI not found after inline data", kSource, __LINE__);
}

// Decodes as many bytes as the image has, and no more than that is taken from the content.
void PDFPageFilter::DecodeInlineData(BVStream& decoder, BVBuffer& samples, i32 size, bool isFlate) {
  inlineBytesLeft_ -= size;
  if (inlineBytesLeft_ < 0) {
    ThrowPDFError(pdfErrBadData, "Inline images are too large", kSource, __LINE__);
  }
  if (size > 0) BVStream::Copy(&decoder, &samples, size, 1024);
  // The checksum behind compressed data may look like an end mark.
  if (isFlate) BVStream::Copy(&decoder, BVNew<BVNullStream>().Get(), 0, 1024);
}

BVPtr<PDFPaintElement> PDFPageFilter::ReadInlineImage() {
  const PDFObj image = ReadInlineDictionary();
  const i32 width =
      NeedSize(image, "Width"_pdf, "Missing or bad Width entry in inline image dictionary");
  const i32 height =
      NeedSize(image, "Height"_pdf, "Missing or bad Height entry in inline image dictionary");
  const PDFObj space = GetInlineColorSpace(image);
  image.DictSet("_BV_INLINECOLORSPACE"_pdf, space);

  const PDFObj filter = GetImageDictEntry(image, "Filter"_pdf, true);
  const PDFObj parameters = GetImageDictEntry(image, "DecodeParms"_pdf, true);
  const bool isFax = PDFFilterListContains(filter, "CCITTFaxDecode"_pdf);
  const bool isFlate = PDFFilterListContains(filter, "FlateDecode"_pdf);
  // Decoders of these take all that follows for data.
  const bool isBounded = !isFax && !PDFFilterListContains(filter, "JPXDecode"_pdf);

  const BVPtr<BVBuffer> raw = BVNew<BVBuffer>(), samples = BVNew<BVBuffer>();
  const BVPtr<BVStream> decoder = isBounded
                                      ? NewPDFDecodeChain(BVNew<ContentBytes>(input_, *raw), filter,
                                                          parameters, image, true, false)
                                      : nullptr;
  const PDFObj bits = GetImageDictEntry(image, "BitsPerComponent"_pdf, true);
  const bool hasBits = bits.GetType() == PDFObj::kInt || bits.GetType() == PDFObj::kReal;
  bool isDecoded = false;
  if (!decoder && !isFax) {
    if (report_) report_->AddToList("_Other", "Can't decode inline image data (skipping)");
  } else if (decoder && !space.IsNull() && hasBits) {
    const i32 components = GetPDFColorSpaceComponentCount(space);
    DecodeInlineData(*decoder, *samples,
                     GetPDFImageDataSize(width, height, bits.GetInt(), components), isFlate);
    isDecoded = true;
  } else if (decoder && GetImageDictEntry(image, "ImageMask"_pdf, true).IsBoolValue(true)) {
    // A mask is kept as it stands, but this way its end is sure. One that is too short is kept,
    // too.
    const BVErrorProbe probe;
    try {
      DecodeInlineData(*decoder, *samples, GetPDFImageDataSize(width, height, 1, 1), isFlate);
    } catch (const BVError&) {
    }
  }
  const auto asks = [&parameters](PDFAtom key, bool byDefault) {
    return parameters.GetType() == PDFObj::kDict && parameters.DictGetBool(key, byDefault);
  };
  ReadInlineEnd(*raw, isFax && (asks("EndOfLine"_pdf, false) || asks("EndOfBlock"_pdf, true)));

  if (isDecoded) RemoveFilters(image);
  image.DictSet("Length"_pdf, -1);
  PDFStreamData data{isDecoded ? samples : raw, 0, PDFStreamData::kToEnd, !isDecoded};
  const PDFObj stream = doc_->NewStream(false, static_cast<PDFStreamData&&>(data), image);
  const BVPtr<PDFPaintElement> element = BVNew<PDFPaintElement>("BI"_pdf, stream, state_);
  if (!isDecoded) element->SetFlags(PDFElement::kRawInlineImage);
  return element;
}

void PDFPageFilter::WriteInlineImage(const PDFPaintElement& element) {
  if (!output_) return;
  const PDFObj& image = element.GetObject();
  WriteOperator("BI"_pdf);
  const char* separator = "";
  for (i32 i = 0; i < image.DictSize(); ++i) {
    const PDFAtom key = image.DictKeyAt(i);
    if (key == "Length"_pdf || std::strncmp(key.CStr(), "_BV_", 4) == 0) continue;
    output_->PutText(separator);
    separator = " ";
    doc_->WriteObject(output_.Get(), key, true, 0, 0);
    output_->PutText(" ");
    doc_->WriteObject(output_.Get(), image.DictValueAt(i), true, 0, 0);
  }
  output_->PutText("\n");
  WriteOperator("ID"_pdf);
  const BVPtr<BVStream> data = image.OpenStream(PDFStream::kHeld);
  BVStream::Copy(data.Get(), output_.Get(), 0, 1 << 16);
  if (!element.TestFlags(PDFElement::kRawInlineImage)) {
    output_->PutText("\n");
    WriteOperator("EI"_pdf);
  }
  const PDFObj& space = GetImageDictEntry(image, "ColorSpace"_pdf, true);
  if (space.GetType() == PDFObj::kName &&
      !GetResource("ColorSpace"_pdf, space.GetName()).IsNull()) {
    SetResourceFlag("ColorSpace"_pdf, space.GetName());
  }
}
