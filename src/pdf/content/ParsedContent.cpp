/*
 * Parses the operators at the front of a content ahead of time, and remembers where the last whole
 * one ends. Parse gathers operands until a keyword makes an operation of them. ReadOperations
 * hands these out and moves the stream behind their bytes, so that a reader goes on with the first
 * one that was not taken.
 */
#include "pdf/content/ParsedContent.h"

#include <utility>

#include "base/core/Numbers.h"
#include "pdf/object/Doc.h"

void PDFParsedContent::Parse(PDFDoc* doc) {
  constexpr i32 kMostOperands = 64;
  const BVErrorProbe probe;
  BVByteReader reader(this);
  reader.Seek(0, kFromStart);
  try {
    BVArray<PDFObj> operands;
    operands.Reserve(kMostOperands);
    for (bool found;;) {
      PDFObj value = doc->ParseObject(reader, &found);
      // With 64 operands gathered, whatever follows ends the loop, even their operator.
      if (!found || operands.GetCount() == kMostOperands) break;
      if (!value.IsKeyword() || ReadOddPDFNumber(value)) {
        operands.Add(std::move(value));
        continue;
      }
      // Data follow the first, and the others may stand between an operator and its operands.
      const PDFAtom op = value.GetName();
      if (op == "BI"_pdf || op == "BX"_pdf || op == "EX"_pdf) break;
      operations_.Add({op, BVArray<PDFObj>(operands.GetData(), operands.GetCount())});
      operands.SetSize(0, operands.GetCapacity());
      // Moves on behind whole operators only. Operands left over by a break or an error lie behind
      // this place and are read again.
      end_ = reader.Tell();
    }
  } catch (const BVError&) {  // who reads on finds it again
  }
  reader.Seek(0, kFromStart);
}

const BVArray<PDFParsedContent::Operation>& PDFParsedContent::ReadOperations() {
  Seek(static_cast<i64>(end_), kFromStart);
  return operations_;
}

bool ReadOddPDFNumber(PDFObj& word) {
  const char* text = word.GetName().CStr();
  // From '+' to '9' ASCII also has the comma and the slash, which begin no number. An empty word
  // ends in the first test.
  if (*text < '+' || *text > '9' || *text == ',' || *text == '/') return false;
  const bool isNegative = *text == '-';
  while (*text == '+' || *text == '-') ++text;
  // The first sign alone decides, and the others are skipped: "--5" becomes -5.
  const double number = ScanDouble(text);
  word = PDFObj(isNegative ? -number : number);
  return true;
}
