// A content that was unpacked and parsed before its turn: a stream of its bytes, and the operators
// that the first of them stand for. A PDFPageFilter takes these, and reads on behind them.
#pragma once

#include "base/io/Stream.h"
#include "pdf/object/Obj.h"

class PDFParsedContent : public BVBuffer {
 public:
  BV_CLASS_NAME(PDFParsedContent, BVBuffer)

  struct Operation {
    using BVRelocatable = Operation;
    PDFAtom op;
    BVArray<PDFObj> operands;
  };

  // Parses all bytes, or those up to an inline image or anything odd. Others may use the document
  // meanwhile.
  void Parse(PDFDoc* doc);
  // Answers the operators, and goes behind their bytes.
  const BVArray<Operation>& ReadOperations();

 private:
  BVArray<Operation> operations_;
  u64 end_ = 0;  // of their bytes
};

// Whether a word is a number as real files have them: "1e-5", "--5", "12-34". Then it becomes one.
// No operator begins like that.
bool ReadOddPDFNumber(PDFObj& word);
