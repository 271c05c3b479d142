// Parts of the conversion of documents that are not built yet. Whoever builds one takes it out of
// here.
#include "base/core/Error.h"
#include "convert/pdf/Combinations.h"
#include "convert/pdf/ConvertPageFilter.h"

namespace {

[[noreturn]] void RaiseMissing(const char* what) {
  BVRaise(BVError::UndefProc, "PDFColorProcessor", __LINE__,
          (BVString(what) + " are not available in this build").CStr());
}

}  // namespace

// Composite paint

bool PDFCombinations::CanMerge(const PDFObj&, const PDFObj&) {
  return false;
}
PDFObj PDFCombinations::MergeColorSpaces(const PDFObj&, const PDFObj&) {
  RaiseMissing("Merged colour spaces");
}
PDFObj PDFCombinations::Find(const PDFObj&, const PDFObj&) const {
  return PDFObj();
}
void PDFCombinations::Record(const PDFObj&, const PDFObj&, const PDFObj&) {}
bool PDFCombinations::IsResult(const PDFObj&) const {
  return false;
}
bool HandleCompositePaint(PDFConvertPageFilter&, i32) {
  RaiseMissing("Combinations of overprinting objects");
}
