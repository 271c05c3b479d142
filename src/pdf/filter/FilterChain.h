// Chains of stream filters, as the entries "Filter" and "DecodeParms" of a stream ask for them. A
// chain holds its stages, and each stage the stream beneath it.
#pragma once

#include "base/core/Array.h"
#include "base/io/Filter.h"

// The filters are modules of the kind "PDFFilter", so that a plug-in can bring a better one. Each
// function registers its own once in a process; whoever makes a filter here need not call them.
void RegisterPDFFilters();
void RegisterJPXFilters();
// Whether a module of that name makes a filter of that class.
bool IsFilterAvailable(const char* className);
// The same for all that documents cannot do without.
bool ArePDFFiltersAvailable();

// A new filter of the named class, such as "FlateEncode"; an unknown name is error 27.
BVPtr<BVFilter> NewPDFFilter(const char* className);

// The filters behind a name of the entry "Filter", or behind its abbreviation in inline images. The
// encoder is the one whose data that name decodes. Where there is none, the result is null, or with
// `fail` PDF error 17.
BVPtr<BVFilter> NewPDFDecodeFilter(const char* name, bool fail);
BVPtr<BVFilter> NewPDFEncodeFilter(const char* name, bool fail);

// The full name for an abbreviation; any other name as it is.
const char* ExpandPDFFilterName(const char* name);

// What "DecodeParms" may say about a filter, with the values that hold when it says nothing.
struct PDFDecodeParameters {
  bool isImage = false;
  i32 earlyChange = 1;

  bool hasPredictor = false;
  i32 predictor = 1, colors = 1, columns = 1, bitsPerComponent = 8;

  i32 faxColumns = 1728, faxRows = 0, k = 0;
  bool blackIs1 = false, endOfLine = false, encodedByteAlign = false;

  i32 colorTransform = -1;
};

struct PDFDecodeStage {
  const char* name;
  PDFDecodeParameters parameters;
};

// The stages are in the order of the entry "Filter": the first reads `inner`. With `byteWise`
// nothing behind the data is taken from it, so that the content around an inline image stays whole.
// Without any stage the result is `inner`; it is null when a filter is missing and `fail` is not
// set.
BVPtr<BVStream> NewPDFDecodeChain(BVPtr<BVStream> inner, const BVArray<PDFDecodeStage>& stages,
                                  bool byteWise, bool fail);

// What encoders of images must know.
struct PDFImageParameters {
  i32 width = 0, height = 0, components = 0;
  u32 colorType = 0;
  i32 quality = 90;
  i32 mostBytes = INT32_MAX;  // of JPEG 2000 data that lose something
};

// What is written into the result reaches `output` in the form that a decode chain of the same
// names takes. Predictors are not applied: data that go through here have no "DecodeParms". The
// result is null when an encoder is missing and `fail` is not set.
BVPtr<BVStream> NewPDFEncodeChain(BVPtr<BVStream> output, const BVArray<const char*>& names,
                                  const PDFImageParameters& image, bool fail);

// How many rows a fax must have to fill an image, for data that don't say it themselves.
i32 GetFaxRows(i32 faxColumns, i32 width, i32 height, i32 components, i32 bitsPerComponent);
