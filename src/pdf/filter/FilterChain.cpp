#include "pdf/filter/FilterChain.h"

#include <algorithm>
#include <cmath>

#include "base/io/Filters.h"
#include "pdf/filter/CCITTFaxDecode.h"
#include "pdf/filter/DCT.h"
#include "pdf/filter/Flate.h"
#include "pdf/filter/JPX.h"
#include "pdf/filter/LZWDecode.h"
#include "pdf/filter/PredictorDecode.h"
#include "pdf/object/Limits.h"
#include "pdf/object/PDFError.h"

namespace {

template <class T>
BVFilter* New() {
  return new T;
}

struct FilterClass {
  const char* name;
  BVFilter* (*create)();
};

constexpr FilterClass kClasses[] = {
    {"FlateDecode", New<FlateDecode>},       {"FlateEncode", New<FlateEncode>},
    {"LZWDecode", New<LZWDecode>},           {"DCTDecode", New<DCTDecode>},
    {"DCTEncode", New<DCTEncode>},           {"PredictorDecode", New<PredictorDecode>},
    {"CCITTFaxDecode", New<CCITTFaxDecode>}, {"JPXDecode", New<JPXDecode>},
    {"JPXEncode", New<JPXEncode>},
};

struct FilterName {
  const char *name, *abbreviation;
  BVFilter* (*createDecoder)();
  BVFilter* (*createEncoder)();
};

constexpr FilterName kNames[] = {
    {"ASCIIHexDecode", "AHx", New<ASCIIHexDecode>, New<ASCIIHexEncode>},
    {"ASCII85Decode", "A85", New<ASCII85Decode>, nullptr},
    {"FlateDecode", "Fl", New<FlateDecode>, New<FlateEncode>},
    {"LZWDecode", "LZW", New<LZWDecode>, nullptr},
    {"DCTDecode", "DCT", New<DCTDecode>, New<DCTEncode>},
    {"RunLengthDecode", "RL", New<RunLengthDecode>, nullptr},
    {"JPXDecode", nullptr, New<JPXDecode>, New<JPXEncode>},
    {"CCITTFaxDecode", "CCF", New<CCITTFaxDecode>, nullptr},
    // Names the cipher of the stream, which was undone before the chain begins.
    {"Crypt", nullptr, New<BVNoFilter>, New<BVNoFilter>},
};

const FilterName* FindName(const char* name) {
  for (const FilterName& row : kNames) {
    if (IsClassName(name, row.name) || (row.abbreviation && IsClassName(name, row.abbreviation))) {
      return &row;
    }
  }
  return nullptr;
}

BVPtr<BVFilter> Create(BVFilter* (*create)(), const char* name, bool fail) {
  if (create) return BVPtr<BVFilter>(create(), true);
  if (fail) {
    ThrowPDFError(pdfErrFilterNotAvailable, BVString("Filter not available: ") + name, "PDFTools",
                  __LINE__);
  }
  return nullptr;
}

void CheckLength(i32 count) {
  if (count <= kPDFMaxFilters.Get()) return;
  ThrowPDFError(pdfErrBadData, "Too many filters", "PDFTools", __LINE__);
}

// Tells a new decoder what the stream says about it.
void SetUp(BVFilter* filter, const PDFDecodeParameters& parameters, bool byteWise) {
  if (FlateDecode* flate = BVCast<FlateDecode>(filter)) {
    flate->SetByteWiseInput(byteWise);
  } else if (LZWDecode* lzw = BVCast<LZWDecode>(filter)) {
    lzw->SetByteWiseInput(byteWise);
    lzw->SetEarlyChange(parameters.earlyChange);
  } else if (DCTDecode* dct = BVCast<DCTDecode>(filter)) {
    dct->SetByteWiseInput(byteWise);
    dct->SetColorTransform(parameters.colorTransform);
  } else if (CCITTFaxDecode* fax = BVCast<CCITTFaxDecode>(filter)) {
    fax->SetParameters(parameters.faxColumns, parameters.faxRows, parameters.k,
                       !parameters.blackIs1, parameters.endOfLine, parameters.encodedByteAlign);
  }
}

}  // namespace

BVPtr<BVFilter> NewPDFFilter(const char* className) {
  for (const FilterClass& row : kClasses) {
    if (IsClassName(className, row.name)) return BVPtr<BVFilter>(row.create(), true);
  }
  BVRaise(BVError::CreateObjectErr, "PDFFilter", __LINE__, className);
}

BVPtr<BVFilter> NewPDFDecodeFilter(const char* name, bool fail) {
  const FilterName* row = FindName(name);
  return Create(row ? row->createDecoder : nullptr, name, fail);
}

BVPtr<BVFilter> NewPDFEncodeFilter(const char* name, bool fail) {
  const FilterName* row = FindName(name);
  return Create(row ? row->createEncoder : nullptr, name, fail);
}

const char* ExpandPDFFilterName(const char* name) {
  const FilterName* row = FindName(name);
  return row ? row->name : name;
}

BVPtr<BVStream> NewPDFDecodeChain(BVPtr<BVStream> inner, const BVArray<PDFDecodeStage>& stages,
                                  bool byteWise, bool fail) {
  CheckLength(stages.GetCount());
  for (const PDFDecodeStage& stage : stages) {
    const BVPtr<BVFilter> filter = NewPDFDecodeFilter(stage.name, fail);
    if (!filter) return nullptr;
    SetUp(filter.Get(), stage.parameters, byteWise);
    filter->SetStream(inner.GetOrNull());
    inner = filter;
    const bool hasRows = BVCast<FlateDecode>(filter.Get()) || BVCast<LZWDecode>(filter.Get());
    if (!hasRows || !stage.parameters.hasPredictor) continue;
    const BVPtr<PredictorDecode> predictor = BVNew<PredictorDecode>();
    predictor->SetParameters(stage.parameters.predictor, stage.parameters.colors,
                             stage.parameters.columns, stage.parameters.bitsPerComponent);
    predictor->SetStream(inner.GetOrNull());
    inner = predictor;
  }
  return inner;
}

BVPtr<BVStream> NewPDFEncodeChain(BVPtr<BVStream> output, const BVArray<const char*>& names,
                                  const PDFImageParameters& image, bool fail) {
  CheckLength(names.GetCount());
  for (const char* name : names) {
    const BVPtr<BVFilter> filter = NewPDFEncodeFilter(name, fail);
    if (!filter) return nullptr;
    if (DCTEncode* dct = BVCast<DCTEncode>(filter.Get())) {
      dct->SetParameters(image.width, image.height, image.components, image.colorType,
                         image.quality);
    } else if (JPXEncode* jpx = BVCast<JPXEncode>(filter.Get())) {
      jpx->SetParameters(image.width, image.height, image.components, image.colorType,
                         image.quality);
    }
    filter->SetStream(output.GetOrNull());
    output = filter;
  }
  return output;
}

i32 GetFaxRows(i32 faxColumns, i32 width, i32 height, i32 components, i32 bitsPerComponent) {
  if (faxColumns < 1 || width < 1 || height < 1 || components < 1 || bitsPerComponent < 1) return 0;
  const double rowBytes = std::ceil(1.0 * components * bitsPerComponent * width / 8);
  const double rows = std::floor(rowBytes * height / ((i64{faxColumns} + 7) / 8));
  return static_cast<i32>(std::min<double>(rows, INT32_MAX));
}
