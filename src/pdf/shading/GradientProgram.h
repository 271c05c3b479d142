// A gradient whose program calculates one number for each place, such as an angle or a distance,
// and then a color from that number alone. So do those of browsers. It stays a program: only the
// colors along the number are converted, which takes a thousandth of the time of a table that shows
// edges well, and every edge stays as sharp as it was.
#pragma once

#include <functional>
#include <vector>

#include "math/linear/Matrix.h"
#include "pdf/shading/FunctionTypes.h"

class PDFGradientProgram {
 public:
  // Is told how often the program is about to run, and raises an error where that is too much.
  using TakeRuns = std::function<void(i64 runs)>;

  // Empty for any other function. The transform makes the colors of the result of those of the
  // function; the domain has four numbers.
  PDFGradientProgram(PDFFunctionTrafo* function, const BVVector& domain, BVTrafo& trafo,
                     const TakeRuns& takeRuns);

  bool IsEmpty() const { return pieces_.empty(); }
  BVVector GetColor(double x, double y) const;
  // How much of the time of the whole program that takes.
  double GetShare() const { return share_; }
  PDFObj NewFunction(PDFDoc& document) const;

 private:
  // The colors of numbers up to `end` lie on a line.
  struct Piece {
    double start, end;
    BVVector color, slope;
  };
  struct Samples {
    std::vector<double> numbers;
    std::vector<BVVector> colors;
  };

  Samples CalcSamples(double least, double most, BVTrafo& trafo, const TakeRuns& takeRuns) const;
  void AddPieces(const Samples& samples);
  void WritePieces(std::string& text, size_t first, size_t end) const;

  BVPtr<PDFFunctionType4Trafo> number_, results_;
  std::vector<Piece> pieces_;
  double share_ = 1;
};
