// Inline images: "BI", a dictionary, "ID", the data, "EI". The data are no PDF syntax, and nothing
// says where they end, so they are decoded while they are read.
#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

#include "base/settings/Report.h"
#include "color/space/Colors.h"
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

// With any other number nothing tells how long the data are.
bool IsSampleDepth(const PDFObj& bits) {
  const i32 count = bits.IsNumber() ? bits.GetInt() : 0;
  return count == 1 || count == 2 || count == 4 || count == 8 || count == 16;
}

// An image that is too large leaves the room to those behind it. The smallest takes time as well.
void TakeRoom(i64 bytes, i64& left) {
  bytes = std::max<i64>(bytes, 256);
  if (bytes > left) {
    ThrowPDFError(pdfErrBadData, "Inline images are too large", kSource, __LINE__);
  }
  left -= bytes;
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

// Up to the keyword "ID" and the blank behind it. Viewers take the long form of a key that stands
// there in both.
void PDFPageFilter::ReadInlineDictionary(const PDFObj& image) {
  for (;;) {
    const PDFObj key = doc_->ParseObject(input_);
    if (key.IsKeyword("ID"_pdf)) return RemoveDoubleImageKeys(image);
    if (key.GetOwnType() != PDFObj::kName || key.IsKeyword()) {
      ThrowPDFError(pdfErrExpectedName, "pdfErrExpectedName", kSource, __LINE__);
    }
    image.DictSet(key.GetName(), doc_->ParseObject(input_));
  }
}

// Reads on behind the next "EI" that is a word of its own, and at the end of a line code if there
// must be one. The blank after it counts to the data; without any blank they get a line feed. False
// when the content ends before.
bool PDFPageFilter::ReadInlineEnd(BVBuffer& raw, bool endsWithLineCode) {
  constexpr char kDelimiters[] = "/(<[";
  for (i32 before = 0, byte; (byte = input_.Get()) >= 0; before = byte) {
    BVStream::WriteUInt8(&raw, static_cast<u8>(byte));
    if (before != 'E' || byte != 'I') continue;
    const i32 next = input_.Peek();
    if (next >= 0 && !IsPDFBlank(next) && !std::strchr(kDelimiters, next)) continue;
    if (endsWithLineCode && !EndsWithLineCode(raw.GetData(), raw.GetSize() - 2)) continue;
    BVStream::WriteUInt8(&raw, static_cast<u8>(IsPDFBlank(next) ? input_.Get() : '\n'));
    return true;
  }
  return false;
}

// An image while it is read: its bytes in the content, and the samples that they stand for.
struct PDFPageFilter::InlineImage {
  PDFObj dictionary, space, filter, parameters;
  BVPtr<BVBuffer> raw = BVNew<BVBuffer>(), samples = BVNew<BVBuffer>();
  bool isFax = false, isDecoded = false;

  // Fills the rest of damaged data with white, as far as that is known.
  void Complete(i32 size) {
    samples = BVNew<BVBuffer>();
    try {
      const BVPtr<BVBuffer> bytes = BVNew<BVBuffer>(raw->GetData(), raw->GetSize());
      const BVPtr<BVStream> decoder =
          NewPDFDecodeChain(bytes, filter, parameters, dictionary, false, true);
      // Only byte by byte all that is good comes before the error.
      for (u8 byte; samples->GetSize() < static_cast<u64>(size) && decoder->Read(&byte, 1);) {
        BVStream::WriteUInt8(samples.Get(), byte);
      }
    } catch (const BVError&) {
    }
    const u32 type = GetPDFColorSpaceType(space);
    const u8 white = type == kColorRGB || type == kColorGray ? 255 : 0;
    const std::string rest(static_cast<u64>(size) - samples->GetSize(), static_cast<char>(white));
    BVStream::WriteBytes(samples.Get(), rest.data(), rest.size());
  }
};

// Decodes as many bytes as the image has, and no more than that is taken from the content.
void PDFPageFilter::DecodeInlineData(InlineImage& image, BVStream& decoder, i32 size) {
  try {
    if (size > 0) BVStream::Copy(&decoder, image.samples.Get(), size, 1024);
    // The checksum behind compressed data may look like an end mark.
    if (PDFFilterListContains(image.filter, "FlateDecode"_pdf)) {
      BVStream::Copy(&decoder, BVNew<BVNullStream>().Get(), 0, 1024);
    }
  } catch (const BVError& error) {
    if (!image.isDecoded) return;  // its bytes stay, whatever they are
    NoteDamage("BI"_pdf, error);
    image.Complete(size);
  }
}

void PDFPageFilter::DecodeInlineImage(InlineImage& image) {
  const PDFObj& dictionary = image.dictionary;
  const i32 width =
      NeedSize(dictionary, "Width"_pdf, "Missing or bad Width entry in inline image dictionary");
  const i32 height =
      NeedSize(dictionary, "Height"_pdf, "Missing or bad Height entry in inline image dictionary");
  image.space = GetInlineColorSpace(dictionary);
  dictionary.DictSet("_BV_INLINECOLORSPACE"_pdf, image.space);

  image.filter = GetImageDictEntry(dictionary, "Filter"_pdf, true);
  image.parameters = GetImageDictEntry(dictionary, "DecodeParms"_pdf, true);
  image.isFax = PDFFilterListContains(image.filter, "CCITTFaxDecode"_pdf);
  // Decoders of these take all that follows for data.
  const bool isBounded = !image.isFax && !PDFFilterListContains(image.filter, "JPXDecode"_pdf);
  const BVPtr<BVStream> decoder =
      isBounded ? NewPDFDecodeChain(BVNew<ContentBytes>(input_, *image.raw), image.filter,
                                    image.parameters, dictionary, true, false)
                : nullptr;
  const PDFObj bits = GetImageDictEntry(dictionary, "BitsPerComponent"_pdf, true);
  if (!decoder && !image.isFax) {
    if (report_) report_->AddToList("_Other", "Can't decode inline image data (skipping)");
  } else if (decoder && !image.space.IsNull() && IsSampleDepth(bits)) {
    const i32 components = GetPDFColorSpaceComponentCount(image.space);
    const i32 size = GetPDFImageDataSize(width, height, bits.GetInt(), components);
    // Samples of colors are converted as bytes.
    TakeRoom(components > 1 && bits.GetInt() < 8 ? i64{size} * 8 / bits.GetInt() : size,
             inlineBytesLeft_);
    image.isDecoded = true;
    DecodeInlineData(image, *decoder, size);
  } else if (decoder && GetImageDictEntry(dictionary, "ImageMask"_pdf, true).IsBoolValue(true)) {
    // A mask is kept as it stands, but this way its end is sure.
    const i32 size = GetPDFImageDataSize(width, height, 1, 1);
    TakeRoom(size, inlineBytesLeft_);
    DecodeInlineData(image, *decoder, size);
  }
}

BVPtr<PDFPaintElement> PDFPageFilter::ReadInlineImage() {
  InlineImage image;
  image.dictionary = doc_->NewDict(false);
  try {
    ReadInlineDictionary(image.dictionary);
    DecodeInlineImage(image);
  } catch (const BVError&) {
    ReadInlineEnd(*image.raw, false);  // what follows is content again
    throw;
  }
  const auto asks = [&image](PDFAtom key, bool byDefault) {
    return image.parameters.GetType() == PDFObj::kDict &&
           image.parameters.DictGetBool(key, byDefault);
  };
  const bool endsWithLineCode =
      image.isFax && (asks("EndOfLine"_pdf, false) || asks("EndOfBlock"_pdf, true));
  if (!ReadInlineEnd(*image.raw, endsWithLineCode) && !image.isDecoded) {
    ThrowPDFError(pdfErrBadData, "EI not found after inline data", kSource, __LINE__);
  }

  if (image.isDecoded) RemoveFilters(image.dictionary);
  image.dictionary.DictSet("Length"_pdf, -1);
  PDFStreamData data{image.isDecoded ? image.samples : image.raw, 0, PDFStreamData::kToEnd,
                     !image.isDecoded};
  const PDFObj stream = doc_->NewStream(false, std::move(data), image.dictionary);
  const BVPtr<PDFPaintElement> element = BVNew<PDFPaintElement>("BI"_pdf, stream, state_);
  element->AddSize((image.isDecoded ? image.samples : image.raw)->GetSize());
  if (!image.isDecoded) element->SetFlags(PDFElement::kRawInlineImage);
  return element;
}

void PDFPageFilter::WriteInlineImage(const PDFPaintElement& element) {
  if (!output_) return;
  const PDFObj& image = element.GetObject();
  WriteOperator("BI"_pdf);
  const char* separator = "";
  for (i32 i = 0; i < image.DictSize(); ++i) {
    const PDFAtom key = image.DictKeyAt(i);
    // "L" is the length of the old data.
    const bool isOutdated = key == "Length"_pdf || std::strcmp(key.CStr(), "L") == 0;
    if (isOutdated || std::strncmp(key.CStr(), "_BV_", 4) == 0) continue;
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
