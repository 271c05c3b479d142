#include "pdf/shading/MergeFunctions.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "math/linear/Numeric.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Vectors.h"
#include "pdf/shading/FunctionTrafo.h"

namespace {

enum FunctionType { kSampled = 0, kExponential = 2, kStitching = 3 };

i32 GetFunctionType(const PDFObj& function) {
  return function.DictGet("FunctionType"_pdf).GetInt();
}

bool HaveSame(const PDFObj& a, const PDFObj& b, PDFAtom key) {
  return PDFObj::Compare(a.DictGet(key), b.DictGet(key), 4);
}

bool HaveRange(const PDFObj& a, const PDFObj& b) {
  return a.DictHas("Range"_pdf) && b.DictHas("Range"_pdf);
}

// As many samples as the finest input of both functions has or, if that takes no more than `most`,
// enough to keep all old samples at their places. Long tables of many inputs get fewer.
i32 ChooseCommonSteps(const PDFObj& a, const PDFObj& b, i32 inputs) {
  constexpr double kMaxPoints = 1 << 20;
  const i32 most = inputs > 1 ? 65 : 257;
  i64 largest = 2, common = 1;
  for (const PDFObj* function : {&a, &b}) {
    const PDFObj& sizes = function->DictGet("Size"_pdf);
    for (i32 i = 0; i < sizes.ArraySize(); ++i) {
      const i64 size = sizes.ArrayAt(i).GetInt();
      largest = std::max(largest, size);
      if (size > 1 && common < most) common = std::lcm(common, size - 1);
    }
  }
  const i64 steps = common < most ? std::max(largest, common + 1) : largest;
  const i64 affordable = std::max(2l, std::lround(std::pow(kMaxPoints, 1.0 / inputs)));
  return static_cast<i32>(std::min(steps, affordable));
}

i32 ChooseSteps(i32 inputs) {
  if (inputs == 1) return 101;
  if (inputs == 2) return 26;
  return inputs < 10 ? 3 : 2;
}

// Null when the merged colours follow no such curve: one of the functions may be cut off at its
// range, or have another domain.
PDFObj MergeExponential(PDFDoc& document, const PDFObj& a, const PDFObj& b, BVTrafo& combined,
                        const BVVector& domain, const BVVector& range) {
  const double exponent = a.DictGet("N"_pdf).GetReal();
  if (exponent != b.DictGet("N"_pdf).GetReal()) return PDFObj();
  const BVVector c0 = combined.Apply(BVVector(1)), c1 = combined.Apply(BVVector::Of(1));
  for (const double x : {0.25, 0.7}) {
    const BVVector expected = c0 + std::pow(x, exponent) * (c1 - c0);
    if (!(MaxDistance(expected, combined.Apply(BVVector::Of(x))) < 1e-6)) return PDFObj();
  }
  const PDFObj result = document.NewDict(true);
  result.DictSet("FunctionType"_pdf, i32{kExponential});
  result.DictSet("Domain"_pdf, NewPDFDomain(document, domain));
  if (HaveRange(a, b)) result.DictSet("Range"_pdf, VectorToPDFArray(document, range));
  result.DictSet("N"_pdf, exponent);
  result.DictSet("C0"_pdf, VectorToPDFArray(document, c0));
  result.DictSet("C1"_pdf, VectorToPDFArray(document, c1));
  return result;
}

PDFObj MergeStitching(PDFDoc& document, const PDFObj& a, const PDFObj& b,
                      const PDFCombinedInks& inks, const BVVector& range) {
  for (const PDFAtom key : {"Domain"_pdf, "Bounds"_pdf, "Encode"_pdf}) {
    if (!HaveSame(a, b, key)) return PDFObj();
  }
  const PDFObj &first = a.DictGet("Functions"_pdf), &second = b.DictGet("Functions"_pdf);
  const PDFObj functions = document.NewArray(false, first.ArraySize());
  for (i32 i = 0; i < first.ArraySize(); ++i) {
    const PDFObj merged =
        MergeShadingFunctions(document, first.ArrayAt(i), second.ArrayAt(i), inks);
    if (merged.IsNull()) return merged;
    functions.ArrayAppend(merged);
  }
  const PDFObj result = document.NewDict(true);
  document.CopyDictEntries(a, result, false);
  result.DictSet("Range"_pdf,
                 HaveRange(a, b) ? VectorToPDFArray(document, range) : PDFObj::GetNull());
  result.DictSet("Functions"_pdf, functions);
  return result;
}

}  // namespace

PDFObj MergeShadingFunctions(PDFDoc& document, const PDFObj& first, const PDFObj& second,
                             const PDFCombinedInks& inks) {
  // One function for each ink is valid, too, and merged by nobody.
  if (first.GetType() == PDFObj::kArray || second.GetType() == PDFObj::kArray) return PDFObj();
  const i32 type = GetFunctionType(first);
  const bool isSameType = type == GetFunctionType(second);
  const auto a = NewPDFFunctionTrafo(first), b = NewPDFFunctionTrafo(second);
  if (!a || !b) return PDFObj();
  const BVVector domain = a->GetDomain();
  const BVVector range = inks.MergeRanges(a->GetRange(), b->GetRange());
  BVCombineNormTrafo combined(a, b, inks);

  PDFObj result;
  if (isSameType && type == kSampled) {
    const i32 steps = ChooseCommonSteps(first, second, domain.GetDim() / 2);
    return WriteSampledFunction(document, domain, range, combined, steps);
  } else if (isSameType && type == kExponential) {
    result = MergeExponential(document, first, second, combined, domain, range);
  } else if (isSameType && type == kStitching) {
    result = MergeStitching(document, first, second, inks, range);
  }
  if (!result.IsNull()) return result;
  return WriteSampledFunction(document, domain, range, combined, ChooseSteps(domain.GetDim() / 2));
}

PDFObj WriteSampledFunction(PDFDoc& document, const BVVector& domain, const BVVector& range,
                            BVTrafo& trafo, i32 steps) {
  const i32 inputs = domain.GetDim() / 2, outputs = trafo.GetDstDim(inputs);
  PDFFunctionLimits limits;
  i64 points = 1;
  for (i32 i = 0; i < inputs && points <= limits.valuesLeft; ++i) points *= steps;
  limits.TakeValues(points * outputs);

  const BVPtr<BVBuffer> samples = BVNew<BVBuffer>(nullptr, static_cast<u64>(points * outputs));
  u8* sample = samples->GetData();
  for (i64 point = 0; point < points; ++point) {
    BVVector x(inputs);
    i64 rest = point;
    for (i32 i = 0; i < inputs; ++i, rest /= steps) {
      const double place = static_cast<double>(rest % steps) / (steps - 1);
      x[i] = domain[2 * i] + (domain[2 * i + 1] - domain[2 * i]) * place;
    }
    const BVVector y = trafo.Apply(x);
    for (i32 i = 0; i < outputs; ++i) {
      const double lowest = range[2 * i], span = range[2 * i + 1] - lowest;
      *sample++ = DoubleToUInt8(span == 0 ? 0 : (y[i] - lowest) / span, 0, 1);
    }
  }

  const PDFObj dictionary = document.NewDict(false);
  const PDFObj sizes = document.NewArray(false, inputs), filters = document.NewArray(false, 1);
  for (i32 i = 0; i < inputs; ++i) sizes.ArrayAppend(steps);
  filters.ArrayAppend("ASCIIHexDecode"_pdf);
  dictionary.DictSet("FunctionType"_pdf, i32{kSampled});
  dictionary.DictSet("Domain"_pdf, NewPDFDomain(document, domain));
  dictionary.DictSet("Range"_pdf, VectorToPDFArray(document, range));
  dictionary.DictSet("Size"_pdf, sizes);
  dictionary.DictSet("BitsPerSample"_pdf, 8);
  dictionary.DictSet("Filter"_pdf, filters);
  return document.NewStream(true, {samples}, dictionary);
}
