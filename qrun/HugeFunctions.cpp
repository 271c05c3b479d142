#include "qrun/HugeFunctions.h"

#include <map>

#include "pdf/document/Forgiving.h"
#include "pdf/object/Limits.h"
#include "pdf/object/Vectors.h"

namespace {

class FunctionSizes {
 public:
  bool IsHuge(const PDFObj& function) { return Calc(function, kMostNesting) > most_; }

 private:
  static constexpr i32 kMostNesting = 32;
  // Each takes Ghostscript 5 KB, and as long as so many samples.
  static constexpr double kEach = 2048;

  // In samples, with all within it. One that contains itself has no end.
  double Calc(const PDFObj& function, i32 nestingLeft) {
    const auto [known, isNew] = sizes_.try_emplace(function.Resolve().GetSameHash(), 2 * most_);
    if (!isNew || !nestingLeft) return known->second;
    double size = kEach;
    if (const PDFObj& counts = function.DictGet("Size"_pdf); !counts.IsNull()) {
      double samples = function.DictGet("Range"_pdf).ArraySize() / 2.;
      for (const double count : PDFArrayToVector(counts)) samples *= count;
      size += samples;
    }
    if (const PDFObj& parts = function.DictGet("Functions"_pdf); !parts.IsNull()) {
      for (i32 i = 0; i < parts.ArraySize(); ++i) size += Calc(parts.ArrayAt(i), nestingLeft - 1);
    }
    return known->second = size;
  }

  const double most_ = static_cast<double>(kPDFMaxFunctionValues.Get());
  std::map<u64, double> sizes_;
};

}  // namespace

bool BreakHugeFunctions(const BVArray<PDFObj>& functions) {
  FunctionSizes sizes;
  bool isChanged = false;
  ForEachGoodEntry(functions, [&](const PDFObj& function) {
    if (!sizes.IsHuge(function)) return;
    function.DictRemove("FunctionType"_pdf);
    isChanged = true;
  });
  return isChanged;
}
