// The four kinds of PDF functions. Only NewPDFFunctionTrafo makes them.
#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "math/grid/LutTrafo.h"
#include "pdf/shading/FunctionTrafo.h"

// The samples of a function as a table, each from 0 to 1. All corners of a cell count, as in every
// program that shows PDF files: mixing fewer of them is quicker, and visible in coarse tables.
class BVPDFLutTrafo : public BVLutTrafo {
 public:
  BVPDFLutTrafo() : BVLutTrafo(BVHyperSquareWeights::kMultilinear) {}
  BVPDFLutTrafo(const BVPDFLutTrafo&) = delete;
  BVPDFLutTrafo& operator=(const BVPDFLutTrafo&) = delete;

  // Where the data are short, what is missing is 0.
  void ReadSamples(const PDFObj& function, i32 inputs, i32 outputs, PDFFunctionLimits& limits);
  BVVector GetGridValue(i32 point) override { return table_.GetNormalized(point); }
  bool HasPlainValues() const override { return true; }

 private:
  BVArray<double> samples_;  // what the table looks at
};

// Sampled.
class PDFFunctionType0Trafo : public PDFFunctionTrafo {
 public:
  BVVector Apply(const BVVector& in) override;
  void ReadFunction(const PDFObj& function, PDFFunctionLimits& limits) override;

 private:
  BVPDFLutTrafo samples_;
  BVVector encode_, decode_;
};

// From one colour to another, by a power.
class PDFFunctionType2Trafo : public PDFFunctionTrafo {
 public:
  BVVector Apply(const BVVector& in) override;
  void ReadFunction(const PDFObj& function, PDFFunctionLimits& limits) override;

 private:
  void ReadRange();

  BVVector c0_, c1_;
  double exponent_ = 1;
};

// Other functions, side by side along one input.
class PDFFunctionType3Trafo : public PDFFunctionTrafo {
 public:
  BVVector Apply(const BVVector& in) override;
  void ReadFunction(const PDFObj& function, PDFFunctionLimits& limits) override;

 private:
  void ReadRange();

  BVArray<BVPtr<PDFFunctionTrafo>> functions_;  // null for a type that there is not
  BVVector bounds_, encode_;                    // bounds_ holds both ends of the domain as well
};

// A number, truth value or procedure of a calculator program, or an operator.
struct PDFCalculatorValue {
  enum Kind : u8 { kInteger, kReal, kBoolean, kProcedure, kOperator };

  Kind kind;
  union {
    i32 integer;  // or the place of the operator in the list of all
    double real;
    bool boolean;
    struct {
      i32 first, end;  // places in the program
    } procedure;
  };
};

// A program for a stack, in a small part of PostScript.
class PDFFunctionType4Trafo : public PDFFunctionTrafo {
 public:
  BVVector Apply(const BVVector& in) override;
  void ReadFunction(const PDFObj& function, PDFFunctionLimits& limits) override;

  // Many programs calculate one number first, such as an angle, and all results from that alone.
  // Then this answers a function for either part, else nothing.
  struct Parts {
    BVPtr<PDFFunctionType4Trafo> number, results;
  };
  Parts Split() const;
  // Its steps without the outer braces, and the numbers among them that others are compared with.
  std::string GetText() const;
  BVArray<double> GetThresholds() const;

 private:
  BVPtr<PDFFunctionType4Trafo> NewPart(i32 first, i32 end) const;
  PDFCalculatorValue Compile(const PDFObj& procedure, i32 depth, PDFFunctionLimits& limits);

  BVArray<PDFCalculatorValue> program_;  // the procedures, each in one piece
  PDFCalculatorValue main_ = {};
  // Of a program that is longer than those of real files, which asks the host as well; else null.
  std::shared_ptr<std::atomic<i64>> stepsLeft_;
};
