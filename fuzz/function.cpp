#include <algorithm>
#include <cstdlib>

#include "base/core/Error.h"
#include "base/settings/GlobalSettings.h"
#include "fuzz/Fuzz.h"
#include "pdf/object/Doc.h"
#include "pdf/object/Limits.h"
#include "pdf/shading/FunctionTrafo.h"

namespace {

// What a function answers lies within its range, whatever it was fed.
void CheckRange(const PDFFunctionTrafo& function, const BVVector& values) {
  const BVVector& range = function.GetRange();
  for (i32 i = 0; i < values.GetDim() && range.GetDim() > 0; ++i) {
    const double a = range[2 * i], b = range[2 * i + 1];
    if (!(values[i] >= std::min(a, b) && values[i] <= std::max(a, b))) std::abort();
  }
}

}  // namespace

// The dictionary or stream of a PDF function, as it stands in a file. Functions within it may refer
// to it as object 1.
void Fuzz(const std::string& data) {
  BVGlobalSettings::SetDouble(kPDFMaxFunctionValues.option, 1 << 20);
  BVBuffer input(data.data(), data.size());
  BVByteReader reader(&input);
  try {
    PDFDoc doc;
    const PDFObj value = doc.AddObject(doc.ParseObjectAndStream(reader, true));
    const BVPtr<PDFFunctionTrafo> function = NewPDFFunctionTrafo(value);
    if (!function) return;
    for (const double x : {0.0, 0.3, 1.0, -1e300}) {
      BVVector in(function->GetSrcDim());
      for (i32 i = 0; i < in.GetDim(); ++i) in[i] = x / (i + 1);
      CheckRange(*function, function->Apply(in));
    }
  } catch (const BVError&) {
  }
}
