/*
 * Turns a PDF function dictionary into an object of the class that its FunctionType selects, and
 * holds the domain, range and clipping that those classes share. One PDFFunctionLimits goes by
 * reference through the reading of a function and of those it contains, so that together they draw
 * on one allowance. PDFShadingFunctions builds on this: each of its functions is read with an
 * allowance of its own, and Apply puts the colour together from them.
 */
#include "pdf/shading/FunctionTrafo.h"

#include <algorithm>

#include "pdf/object/Doc.h"
#include "pdf/object/Limits.h"
#include "pdf/object/PDFError.h"
#include "pdf/object/Vectors.h"
#include "pdf/shading/FunctionTypes.h"

namespace {

// Files give the ends of a pair in either order.
BVVector Clip(const BVVector& in, const BVVector& pairs) {
  const i32 count = in.GetDim();
  if (count > pairs.GetDim() / 2) BVRaise(BVError::IndexError, "PDFFunctionTrafo", __LINE__);
  BVVector result = in;
  double* values = result.GetBuffer();
  const double* ends = pairs.GetData();
  for (i32 i = 0; i < count; ++i, ends += 2) {
    const double lowest = std::min(ends[0], ends[1]), highest = std::max(ends[0], ends[1]);
    // The comparison is false for a NaN, which therefore takes the lower end. std::max(values[i],
    // lowest) would hand the NaN on.
    values[i] = values[i] >= lowest ? std::min(values[i], highest) : lowest;
  }
  return result;
}

BVPtr<PDFFunctionTrafo> NewOfType(i32 type) {
  switch (type) {
    case 0:
      return BVNew<PDFFunctionType0Trafo>();
    case 2:
      return BVNew<PDFFunctionType2Trafo>();
    case 3:
      return BVNew<PDFFunctionType3Trafo>();
    case 4:
      return BVNew<PDFFunctionType4Trafo>();
    default:
      return nullptr;
  }
}

}  // namespace

// No count that TakeValues accepts exceeds INT32_MAX, and so ReadSamples can cast its number of
// values to i32.
PDFFunctionLimits::PDFFunctionLimits()
    : valuesLeft(std::min(kPDFMaxFunctionValues.Get(), i64{INT32_MAX})) {}

void PDFFunctionLimits::TakeValues(i64 count) {
  if (count > valuesLeft) {
    ThrowPDFError(pdfErrBadData, "Function too big", "PDFFunctionTrafo", __LINE__);
  }
  valuesLeft -= count;
}

PDFFunctionTrafo::PDFFunctionTrafo() = default;
PDFFunctionTrafo::~PDFFunctionTrafo() = default;

BVPtr<BVTrafo> PDFFunctionTrafo::CloneForThread() {
  return trace_ ? nullptr : BVPtr<BVTrafo>(this, false);
}

void PDFFunctionTrafo::SetDocument(BVPtr<PDFDoc> document) {
  document_ = static_cast<BVPtr<PDFDoc>&&>(document);
}

BVVector PDFFunctionTrafo::GetRangeMin() const {
  BVVector result(outputs_);
  for (i32 i = 0; i < outputs_; ++i) result[i] = range_[2 * i];
  return result;
}

BVVector PDFFunctionTrafo::GetRangeMax() const {
  BVVector result(outputs_);
  for (i32 i = 0; i < outputs_; ++i) result[i] = range_[2 * i + 1];
  return result;
}

BVVector PDFFunctionTrafo::ClipToDomain(const BVVector& in) const {
  return Clip(in, domain_);
}

BVVector PDFFunctionTrafo::ClipToRange(const BVVector& in) const {
  return range_.GetDim() > 0 ? Clip(in, range_) : in;
}

// Derived classes call this first, as they size their own entries by inputs_ and outputs_.
// /Domain[0 2 0 1] gives two inputs. Without a Range, range_ stays empty, which types 2 and 3 take
// as the sign to work out their own.
void PDFFunctionTrafo::ReadFunction(const PDFObj& function, PDFFunctionLimits&) {
  const PDFObj &domain = function.DictGet("Domain"_pdf), &range = function.DictGet("Range"_pdf);
  domain_ = PDFArrayToVector(domain);
  inputs_ = domain_.GetDim() / 2;
  if (range.IsNull()) return;
  range_ = PDFArrayToVector(range);
  outputs_ = range_.GetDim() / 2;
}

BVPtr<PDFFunctionTrafo> NewPDFFunctionTrafo(const PDFObj& function, BVPtr<BVStream> trace) {
  PDFFunctionLimits limits;
  return NewPDFFunctionTrafo(function, limits, static_cast<BVPtr<BVStream>&&>(trace));
}

BVPtr<PDFFunctionTrafo> NewPDFFunctionTrafo(const PDFObj& function, PDFFunctionLimits& limits,
                                            BVPtr<BVStream> trace) {
  BVPtr<PDFFunctionTrafo> result = NewOfType(function.DictGet("FunctionType"_pdf).GetInt());
  if (!result) return result;
  if (limits.nestingLeft < 1) {
    ThrowPDFError(pdfErrBadData, "Functions nested too deeply", "PDFFunctionTrafo", __LINE__);
  }
  // A flat price for each function, whatever its type, so that a long list of tiny functions uses
  // up the allowance too.
  limits.TakeValues(sizeof(PDFFunctionType0Trafo) / sizeof(double));
  // Given back after reading, so that functions side by side get the same depth. Only valuesLeft
  // adds up over all of them.
  --limits.nestingLeft;
  result->SetTrace(static_cast<BVPtr<BVStream>&&>(trace));
  result->ReadFunction(function, limits);
  ++limits.nestingLeft;
  return result;
}

PDFShadingFunctions::PDFShadingFunctions(const PDFObj& functions, i32 components)
    : components_(functions.GetType() == PDFObj::kArray ? components : 0) {
  if (components_ == 0) Add(functions);
  for (i32 i = 0; i < components_; ++i) {
    if (i >= functions.ArraySize()) BVRaise(BVError::IndexError, "PDFShading", __LINE__);
    Add(functions.ArrayAt(i));
  }
}

void PDFShadingFunctions::Add(const PDFObj& function) {
  PDFFunctionLimits limits;
  // What reading took from the fresh allowance is the size of the function, with those inside it.
  const i64 before = limits.valuesLeft;
  functions_.Add(NewPDFFunctionTrafo(function, limits));
  size_ += before - limits.valuesLeft;
}

BVVector PDFShadingFunctions::Apply(const BVVector& in) const {
  if (components_ == 0) return functions_.GetAt(0)->Apply(in);
  BVVector color(components_);
  // Only the first output of each function counts here; a single function gives all components at
  // once.
  for (i32 i = 0; i < components_; ++i) color[i] = functions_.GetAt(i)->Apply(in).Get(0);
  return color;
}
