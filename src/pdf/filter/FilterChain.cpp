#include "pdf/filter/FilterChain.h"

#include <algorithm>
#include <cmath>

#include "base/io/Filters.h"
#include "base/io/Flate.h"
#include "base/platform/ModuleMgr.h"
#include "pdf/filter/CCITTFaxDecode.h"
#include "pdf/filter/DCT.h"
#include "pdf/filter/JPX.h"
#include "pdf/filter/LZWDecode.h"
#include "pdf/filter/PredictorDecode.h"
#include "pdf/object/Limits.h"
#include "pdf/object/PDFError.h"

namespace {

template <class T>
void* New(void*) {
  return static_cast<BVFilter*>(new T);
}

struct FilterClass {
  const char* name;
  BVModuleMgr::CreateFunction create;
};

constexpr FilterClass kModules[] = {
    {"FlateDecode", New<FlateDecode>},       {"FlateEncode", New<FlateEncode>},
    {"LZWDecode", New<LZWDecode>},           {"DCTDecode", New<DCTDecode>},
    {"DCTEncode", New<DCTEncode>},           {"PredictorDecode", New<PredictorDecode>},
    {"CCITTFaxDecode", New<CCITTFaxDecode>},
};
constexpr FilterClass kJPXModules[] = {
    {"JPXDecode", New<JPXDecode>},
    {"JPXEncode", New<JPXEncode>},
};

template <size_t kCount>
bool Register(const FilterClass (&classes)[kCount]) {
  for (const FilterClass& row : classes) {
    BVModuleMgr::RegisterInternalModule(row.create, nullptr, row.name, "PDFFilter");
  }
  return true;
}

// Without a function of its own a filter is a module of that class.
struct FilterCoder {
  const char* className = nullptr;
  BVModuleMgr::CreateFunction create = nullptr;
};

struct FilterName {
  const char *name, *abbreviation;
  FilterCoder decoder, encoder;
};

constexpr FilterName kNames[] = {
    {"ASCIIHexDecode",
     "AHx",
     {"ASCIIHexDecode", New<ASCIIHexDecode>},
     {"ASCIIHexEncode", New<ASCIIHexEncode>}},
    {"ASCII85Decode", "A85", {"ASCII85Decode", New<ASCII85Decode>}, {}},
    {"FlateDecode", "Fl", {"FlateDecode"}, {"FlateEncode"}},
    {"LZWDecode", "LZW", {"LZWDecode"}, {}},
    {"DCTDecode", "DCT", {"DCTDecode"}, {"DCTEncode"}},
    {"RunLengthDecode", "RL", {"RunLengthDecode", New<RunLengthDecode>}, {}},
    {"JPXDecode", nullptr, {"JPXDecode"}, {"JPXEncode"}},
    {"CCITTFaxDecode", "CCF", {"CCITTFaxDecode"}, {}},
    // Names the cipher of the stream, which was undone before the chain begins.
    {"Crypt", nullptr, {"BVNoFilter", New<BVNoFilter>}, {"BVNoFilter", New<BVNoFilter>}},
};

const FilterName* FindName(const char* name) {
  for (const FilterName& row : kNames) {
    if (IsClassName(name, row.name) || (row.abbreviation && IsClassName(name, row.abbreviation))) {
      return &row;
    }
  }
  return nullptr;
}

BVPtr<BVFilter> Create(const FilterCoder& coder, const char* name, bool fail) {
  if (coder.create) return BVPtr<BVFilter>(static_cast<BVFilter*>(coder.create(nullptr)), true);
  if (coder.className) return NewPDFFilter(coder.className);
  if (fail) {
    ThrowPDFError(pdfErrFilterNotAvailable, BVString("Filter not available: ") + name, "PDFTools",
                  __LINE__);
  }
  return nullptr;
}

// Counts the packed bytes of a stream.
class PackedBytes : public BVNoFilter {
 public:
  u64 Read(void* buffer, u64 size) override {
    const u64 done = BVNoFilter::Read(buffer, size);
    count_ += done;
    return done;
  }
  u64 GetCount() const { return count_; }

 private:
  u64 count_ = 0;
};

// Ends data that were packed again and again: a kilobyte of them holds more than any disk.
class RepackedBytes : public BVNoFilter {
 public:
  RepackedBytes(const BVPtr<PackedBytes>& packed, bool isImage)
      : packed_(packed),
        ratio_(static_cast<u64>(kPDFMaxRepacking.Get())),
        free_(static_cast<u64>(isImage ? kPDFFreeImageRepacking : kPDFFreeRepacking)) {}

  u64 Read(void* buffer, u64 size) override { return Count(BVNoFilter::Read(buffer, size)); }
  u64 ReadWhatIsThere(void* buffer, u64 size) override {
    return Count(NeedStream()->ReadWhatIsThere(buffer, size));
  }

 private:
  u64 Count(u64 done) {
    count_ += done;
    if (count_ > free_ + ratio_ * packed_->GetCount()) {
      ThrowPDFError(pdfErrBadData, "A few bytes unpack to far too many", "PDFTools", __LINE__);
    }
    return done;
  }

  const BVPtr<PackedBytes> packed_;
  const u64 ratio_, free_;
  u64 count_ = 0;
};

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
  } else if (RunLengthDecode* runs = BVCast<RunLengthDecode>(filter)) {
    runs->SetByteWiseInput(byteWise);
  } else if (CCITTFaxDecode* fax = BVCast<CCITTFaxDecode>(filter)) {
    fax->SetParameters(parameters.faxColumns, parameters.faxRows, parameters.k,
                       !parameters.blackIs1, parameters.endOfLine, parameters.encodedByteAlign);
  }
}

}  // namespace

void RegisterPDFFilters() {
  [[maybe_unused]] static const bool done = Register(kModules);
}

void RegisterJPXFilters() {
  [[maybe_unused]] static const bool done = Register(kJPXModules);
}

BVPtr<BVFilter> NewPDFFilter(const char* className) {
  RegisterPDFFilters();
  RegisterJPXFilters();
  return BVPtr<BVFilter>(static_cast<BVFilter*>(BVModuleMgr::Get().CreateObject(className)), true);
}

bool IsFilterAvailable(const char* className) {
  return BVModuleMgr::Get().FindModule(className) >= 0 &&
         NewPDFFilter(className)->Cast(className) != nullptr;
}

bool ArePDFFiltersAvailable() {
  RegisterPDFFilters();
  RegisterJPXFilters();
  for (const char* name : {"FlateDecode", "FlateEncode", "LZWDecode", "DCTDecode", "DCTEncode",
                           "PredictorDecode", "JPXDecode", "JPXEncode"}) {
    if (!IsFilterAvailable(name)) return false;
  }
  return true;
}

BVPtr<BVFilter> NewPDFDecodeFilter(const char* name, bool fail) {
  const FilterName* row = FindName(name);
  return Create(row ? row->decoder : FilterCoder(), name, fail);
}

BVPtr<BVFilter> NewPDFEncodeFilter(const char* name, bool fail) {
  const FilterName* row = FindName(name);
  return Create(row ? row->encoder : FilterCoder(), name, fail);
}

const char* ExpandPDFFilterName(const char* name) {
  const FilterName* row = FindName(name);
  return row ? row->name : name;
}

BVPtr<BVStream> NewPDFDecodeChain(BVPtr<BVStream> inner, const BVArray<PDFDecodeStage>& stages,
                                  bool byteWise, bool fail) {
  CheckLength(stages.GetCount());
  BVPtr<PackedBytes> packed;  // where there are filters upon filters
  if (stages.GetCount() > 1) {
    packed = BVNew<PackedBytes>();
    packed->SetStream(inner.GetOrNull());
    inner = packed;
  }
  for (const PDFDecodeStage& stage : stages) {
    const BVPtr<BVFilter> filter = NewPDFDecodeFilter(stage.name, fail);
    if (!filter) return nullptr;
    SetUp(filter.Get(), stage.parameters, byteWise);
    filter->SetStream(inner.GetOrNull());
    inner = filter;
    const bool hasRows = BVCast<FlateDecode>(filter.Get()) || BVCast<LZWDecode>(filter.Get());
    if (packed && (hasRows || BVCast<RunLengthDecode>(filter.Get()))) {
      const BVPtr<RepackedBytes> limit = BVNew<RepackedBytes>(packed, stage.parameters.isImage);
      limit->SetStream(inner.GetOrNull());
      inner = limit;
    }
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
      jpx->SetMostBytes(image.mostBytes);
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
