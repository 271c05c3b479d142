// How contents are written anew, and packed.
#include "base/io/Filter.h"
#include "base/io/Flate.h"
#include "base/io/LongBuffer.h"
#include "pdf/document/BasicProcessor.h"
#include "pdf/document/ColorSpace.h"
#include "pdf/document/PageContents.h"
#include "pdf/object/StreamFilters.h"

namespace {

constexpr char kSource[] = "PDFProcessor";

// Lossy compression is for samples that are colours as people see them.
bool IsSpecialColorSpace(const PDFObj& space) {
  return !space.IsNull() && !GetPDFDeviceColorSpaceName(space) &&
         !(GetPDFColorSpaceFamily(space, true) == "ICCBased"_pdf);
}

// Runs content through a page filter into a buffer, packed with the stream filter.
BVPtr<BVStream> Rewrite(BVStream* input, PDFPageFilter* pageFilter, const PDFObj& streamFilter) {
  const BVPtr<BVStream> data = BVNew<BVLongBuffer>();
  const BVPtr<BVStream> chain = NewPDFEncodeChain(data, streamFilter, PDFObj::NewDict(), true);
  if (FlateEncode* const flate = BVCast<FlateEncode>(chain.Get())) flate->UseSecondThread();
  pageFilter->Run(input, chain.Get());
  if (BVFilter* const encoder = BVCast<BVFilter>(chain.Get())) encoder->Finish();
  return data;
}

// The entries that say how the data are packed, and where they are.
void SetPacking(const PDFObj& dictionary, const PDFObj& filter, u64 size) {
  for (const PDFAtom key : {"DecodeParms"_pdf, "F"_pdf, "FFilter"_pdf, "FDecodeParms"_pdf}) {
    dictionary.DictRemove(key);
  }
  dictionary.DictSet("Filter"_pdf, filter);
  dictionary.DictSet("Length"_pdf, static_cast<i64>(size));
}

}  // namespace

bool PDFBasicProcessor::IsProcessed(const PDFObj& object) {
  return object.DictHas("_BV_PROCESSED"_pdf);
}

void PDFBasicProcessor::MarkProcessed(const PDFObj& object) {
  object.DictSet("_BV_PROCESSED"_pdf, 1);
}

PDFObj PDFBasicProcessor::GetCompressionFilter(const PDFObj& oldFilter, bool isContent,
                                               const PDFObj& colorSpace, bool forceFlate,
                                               i32 bitsPerComponent) {
  const bool canBeLossy = !IsSpecialColorSpace(colorSpace) && bitsPerComponent == 8;
  const BVString method =
      GetOptions().GetString(isContent ? "PageCompressionMethod" : "ImageCompressionMethod");
  if (method == "None") return PDFObj();
  if (method == "ZIP" || isContent) return "FlateDecode"_pdf;
  if (method == "JPEG" && canBeLossy) return "DCTDecode"_pdf;

  const bool wasJPEG = PDFFilterListContains(oldFilter, "DCTDecode"_pdf);
  const bool wasJPX = PDFFilterListContains(oldFilter, "JPXDecode"_pdf);
  if (forceFlate || PDFFilterListContains(oldFilter, "FlateDecode"_pdf) ||
      PDFFilterListContains(oldFilter, "LZWDecode"_pdf) || ((wasJPEG || wasJPX) && !canBeLossy)) {
    return "FlateDecode"_pdf;
  }
  return wasJPEG ? PDFObj("DCTDecode"_pdf) : wasJPX ? PDFObj("JPXDecode"_pdf) : PDFObj();
}

void PDFBasicProcessor::RewritePageContent(const PDFObj& page, const PDFObj& contents,
                                           BVStream* input, PDFPageFilter* filter) {
  if (IsProcessed(contents)) return;
  const BVPtr<PDFPageFilter> own = filter ? nullptr : NewPageFilter(page);
  if (!filter) filter = own.Get();
  if (report_) filter->SetReport(report_);
  const PDFObj packing =
      GetCompressionFilter(contents.DictGet("Filter"_pdf), true, PDFObj(), false, 0);
  const BVPtr<BVStream> data = Rewrite(input, filter, packing);
  SetPacking(contents, packing, data->Tell());
  contents.SetStreamData(data, true);
  MarkProcessed(contents);
  page.DictSet("Contents"_pdf, contents);
}

PDFObj PDFBasicProcessor::RewriteFormContent(const PDFObj& form, PDFPageFilter* filter) {
  const BVPtr<BVStream> input = OpenPDFContentStream(
      form, [this](const BVString& what, const PDFObj& object) { ReportDamage(what, object); });
  if (!filter) BVRaise(BVError::ArgErr, kSource, 790);
  if (report_) filter->SetReport(report_);
  const PDFObj packing = GetCompressionFilter(form.DictGet("Filter"_pdf), true, PDFObj(), false, 0);
  const BVPtr<BVStream> data = Rewrite(input.Get(), filter, packing);
  SetPacking(form, packing, data->Tell());
  form.SetStreamData(data, true);
  return form;
}
