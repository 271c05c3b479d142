/*
 * Answers what an operator is from a table that is filled at compile time and runs parallel to the
 * name table. The address of a name gives its row, so no text is compared at run time. The other
 * functions turn operands into numbers and back, and compare them.
 */
#include "pdf/content/Operators.h"

#include "math/linear/Vector.h"
#include "pdf/object/PDFError.h"

namespace {

enum Group : u8 { kOther, kState, kPath, kPaint, kTextShow };

// What is known of each name in the name table, by its place there.
struct Rows {
  struct Row {
    PDFOperator id = PDFOperator::kUnknown;
    Group group = kOther;
    i8 operands = kAnyOperands;
  };
  Row of[kPDFNameCount];

  consteval Rows() {
#define PDF_OPERATOR(text, name, group, operands) \
  of[FindPDFName(text)] = {PDFOperator::k##name, k##group, operands};
    PDF_OPERATORS(PDF_OPERATOR)
#undef PDF_OPERATOR
  }
};
constexpr Rows kRows;

Rows::Row GetRow(PDFAtom name) {
  // The subtraction is unsigned, so a name that lies before the table wraps round to a huge
  // number. One comparison thus rejects names on either side, and they get the empty row: unknown,
  // in no special group, with any number of operands.
  const u64 place = reinterpret_cast<u64>(name.Get()) - reinterpret_cast<u64>(kPDFNames.names);
  return place < sizeof kPDFNames.names ? kRows.of[place / sizeof(PDFNameText)] : Rows::Row();
}

}  // namespace

PDFOperator GetPDFOperator(PDFAtom name) {
  return GetRow(name).id;
}

i32 GetPDFOperandCount(PDFAtom name) {
  return GetRow(name).operands;
}

bool IsPDFStateOperator(PDFAtom name) {
  return GetRow(name).group == kState;
}

bool IsPDFPathOperator(PDFAtom name) {
  return GetRow(name).group == kPath;
}

bool IsPDFPaintOperator(PDFAtom name) {
  return GetRow(name).group == kPaint;
}

bool IsPDFTextShowOperator(PDFAtom name) {
  return GetRow(name).group == kTextShow;
}

BVVector PDFOperandsToVector(const BVArray<PDFObj>& operands, i32 expectedCount) {
  const i32 count = operands.GetCount();
  // Checked before any operand is read, so a wrong count is reported as such and not as a bad
  // value.
  if (expectedCount != -1 && count != expectedCount) {
    ThrowPDFError(pdfErrBadData, "Wrong number of arguments for operator", nullptr, 0);
  }
  BVVector values(count);
  for (i32 i = 0; i < count; ++i) values[i] = operands.GetAt(i).GetReal();
  return values;
}

BVArray<PDFObj> VectorToPDFOperands(const BVVector& values) {
  BVArray<PDFObj> operands;
  operands.Reserve(values.GetDim());
  for (double value : values) operands.Add(value);
  return operands;
}

bool AreSamePDFValues(const BVArray<PDFObj>& a, const BVArray<PDFObj>& b) {
  const i32 count = a.GetCount();
  // With equal lengths the index below is valid in both arrays.
  if (count != b.GetCount()) return false;
  for (i32 i = 0; i < count; ++i) {
    if (!PDFObj::IsSame(a.GetData()[i], b.GetData()[i])) return false;
  }
  return true;
}
