#include "pdf/shading/GradientProgram.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <string>

#include "pdf/document/Forgiving.h"
#include "pdf/object/Doc.h"
#include "pdf/object/StreamFilters.h"
#include "pdf/object/Vectors.h"

namespace {

constexpr double kVisible = 0.003;  // less than a level of 8 bits

// Numbers closer than this are the two sides of an edge.
double GetSmallestStep(double least, double most) {
  return 1e-6 * std::max({most - least, std::abs(least), std::abs(most)});
}

double GetDistance(const BVVector& a, const BVVector& b) {
  double distance = 0;
  for (i32 i = 0; i < a.GetDim(); ++i) {
    distance = std::max(distance, std::abs(a.UncheckedGet(i) - b.UncheckedGet(i)));
  }
  return distance;
}

BVVector Mix(const BVVector& a, const BVVector& b, double amount) {
  BVVector result = a;
  for (i32 i = 0; i < a.GetDim(); ++i) {
    result.UncheckedAt(i) += amount * (b.UncheckedGet(i) - a.UncheckedGet(i));
  }
  return result;
}

// With as many decimals as the error allows.
void AddNumber(std::string& text, double number, double error) {
  const i32 decimals = std::clamp(static_cast<i32>(std::ceil(-std::log10(error))), 0, 18);
  char digits[400];
  char* end =
      std::to_chars(digits, std::end(digits), number, std::chars_format::fixed, decimals).ptr;
  if (decimals > 0) {
    while (end[-1] == '0') --end;
    if (end[-1] == '.') --end;
  }
  text.append(digits, end);
  text += ' ';
}

}  // namespace

PDFGradientProgram::PDFGradientProgram(PDFFunctionTrafo* function, const BVVector& domain,
                                       BVTrafo& trafo, const TakeRuns& takeRuns) {
  const auto* const program = dynamic_cast<PDFFunctionType4Trafo*>(function);
  if (!program || program->GetSrcDim() != 2) return;
  const PDFFunctionType4Trafo::Parts parts = program->Split();
  if (!parts.number) return;
  number_ = parts.number, results_ = parts.results;
  const double steps = static_cast<double>(number_->GetText().size());
  share_ = steps / (steps + static_cast<double>(results_->GetText().size()));
  // A program that cannot be run says so where it is run as a whole.
  TryPDFEntry([&] {
    constexpr i32 kSteps = 20;
    takeRuns(static_cast<i64>(share_ * (kSteps + 1) * (kSteps + 1)));
    double least = HUGE_VAL, most = -HUGE_VAL;
    for (i32 i = 0; i <= kSteps; ++i) {
      for (i32 k = 0; k <= kSteps; ++k) {
        const double number =
            number_->Apply(BVVector::Of(domain[0] + i * (domain[1] - domain[0]) / kSteps,
                                        domain[2] + k * (domain[3] - domain[2]) / kSteps))[0];
        least = std::min(least, number), most = std::max(most, number);
      }
    }
    const double beyond = (most - least) / 8;  // between these places
    if (std::isfinite(beyond))
      AddPieces(CalcSamples(least - beyond, most + beyond, trafo, takeRuns));
  });
}

// Half the steps wherever the colors do not lie on a line, until both sides of an edge are found.
PDFGradientProgram::Samples PDFGradientProgram::CalcSamples(double least, double most,
                                                            BVTrafo& trafo,
                                                            const TakeRuns& takeRuns) const {
  constexpr i32 kSteps = 64;
  constexpr size_t kMostSamples = 2000;
  const double smallest = GetSmallestStep(least, most);
  const auto convert = [&](const std::vector<double>& numbers) {
    takeRuns(static_cast<i64>(numbers.size()));
    BVMatrix colors(results_->GetDstDim(1), static_cast<i32>(numbers.size()));
    for (size_t i = 0; i < numbers.size(); ++i) {
      colors.SetColumn(static_cast<i32>(i), results_->Apply(BVVector::Of(numbers[i])));
    }
    colors = trafo.ApplyColumns(colors);  // they are few
    std::vector<BVVector> result;
    for (i32 i = 0; i < colors.GetCols(); ++i) {
      BVVector color = colors.GetColumn(i);
      color.Clip(0, 1);
      result.push_back(color);
    }
    return result;
  };

  Samples samples;
  std::vector<double>& numbers = samples.numbers;
  for (i32 i = 0; i <= kSteps; ++i) numbers.push_back(least + i * (most - least) / kSteps);
  for (const double edge : results_->GetThresholds()) {
    if (edge <= least || edge >= most) continue;
    for (const double number : {edge - smallest, edge, edge + smallest}) numbers.push_back(number);
    if (numbers.size() > kMostSamples) return {};
  }
  std::sort(numbers.begin(), numbers.end());
  numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());
  samples.colors = convert(numbers);
  std::vector<bool> isOpen(numbers.size(), true);  // what lies before each sample
  while (true) {
    std::vector<double> between;
    for (size_t i = 1; i < numbers.size(); ++i) {
      isOpen[i] = isOpen[i] && numbers[i] - numbers[i - 1] > 1.5 * smallest;
      if (isOpen[i]) between.push_back((numbers[i - 1] + numbers[i]) / 2);
    }
    if (between.empty()) return samples;
    if (numbers.size() + between.size() > kMostSamples) return {};
    const std::vector<BVVector> colors = convert(between);
    Samples finer;
    std::vector<bool> isFinerOpen;
    const auto add = [&](double number, const BVVector& color, bool open) {
      finer.numbers.push_back(number);
      finer.colors.push_back(color);
      isFinerOpen.push_back(open);
    };
    for (size_t i = 0, k = 0; i < numbers.size(); ++i) {
      bool isBent = false;
      if (i > 0 && isOpen[i]) {
        isBent =
            GetDistance(colors[k], Mix(samples.colors[i - 1], samples.colors[i], 0.5)) > kVisible;
        if (isBent) add(between[k], colors[k], true);
        ++k;
      }
      add(numbers[i], samples.colors[i], isBent);
    }
    samples = finer;
    isOpen = isFinerOpen;
  }
}

// As few as show all samples.
void PDFGradientProgram::AddPieces(const Samples& samples) {
  const std::vector<double>& numbers = samples.numbers;
  if (numbers.empty()) return;
  const double smallest = GetSmallestStep(numbers.front(), numbers.back());
  const std::vector<BVVector>& colors = samples.colors;
  constexpr size_t kMostOfPiece = 64;  // as all are looked at for each further one
  const auto isOnLine = [&](size_t first, size_t last) {
    if (last - first > kMostOfPiece) return false;
    const double width = numbers[last] - numbers[first];
    for (size_t i = first + 1; i < last; ++i) {
      const BVVector color =
          Mix(colors[first], colors[last], (numbers[i] - numbers[first]) / width);
      if (GetDistance(color, colors[i]) > kVisible) return false;
    }
    return true;
  };
  const auto isEdge = [&](size_t i) {
    return numbers[i] - numbers[i - 1] <= 1.5 * smallest &&
           GetDistance(colors[i - 1], colors[i]) > kVisible;
  };
  const BVVector flat(colors.front().GetDim());
  pieces_.push_back({numbers.front(), numbers.front(), colors.front(), flat});
  for (size_t first = 0; first < numbers.size();) {
    size_t last = first;
    while (last + 1 < numbers.size() && !isEdge(last + 1) && isOnLine(first, last + 1)) ++last;
    const double width = numbers[last] - numbers[first];
    Piece piece = {numbers[first], numbers[last], colors[first], flat};
    if (GetDistance(colors[first], colors[last]) > kVisible / 10) {
      piece.slope = Mix(flat, colors[last], 1 / width);
      piece.slope -= Mix(flat, colors[first], 1 / width);
    }
    pieces_.push_back(piece);
    const bool isEnd = last + 1 == numbers.size() || isEdge(last + 1);
    first = isEnd ? last + 1 : last;
  }
  pieces_.push_back({numbers.back(), numbers.back(), colors.back(), flat});
  // Pieces of one color are one.
  const auto isSame = [](const Piece& a, const Piece& b) {
    return a.slope.GetMaxAbs() == 0 && b.slope.GetMaxAbs() == 0 &&
           GetDistance(a.color, b.color) <= kVisible / 10;
  };
  for (size_t i = 1; i < pieces_.size();) {
    if (!isSame(pieces_[i - 1], pieces_[i])) {
      ++i;
      continue;
    }
    pieces_[i - 1].end = pieces_[i].end;
    pieces_.erase(pieces_.begin() + static_cast<std::ptrdiff_t>(i));
  }
}

BVVector PDFGradientProgram::GetColor(double x, double y) const {
  const double number = number_->Apply(BVVector::Of(x, y))[0];
  const auto isBefore = [](const Piece& piece, double value) { return piece.end < value; };
  const auto found = std::lower_bound(pieces_.begin(), pieces_.end() - 1, number, isBefore);
  BVVector color = found->color;
  for (i32 i = 0; i < color.GetDim(); ++i) {
    color.UncheckedAt(i) += (number - found->start) * found->slope.UncheckedGet(i);
  }
  return color;
}

// Half of the pieces, and half of these, until the number has found its own.
void PDFGradientProgram::WritePieces(std::string& text, size_t first, size_t end) const {
  constexpr double kError = 4e-4;
  if (end - first > 1) {
    const size_t middle = (first + end) / 2;
    const Piece &left = pieces_[middle - 1], &right = pieces_[middle];
    const bool isEdge = left.end != right.start;
    const double smallest = GetSmallestStep(pieces_.front().start, pieces_.back().end);
    text += "dup ";
    AddNumber(text, left.end,
              isEdge ? smallest / 16 : kError * std::max(right.end - right.start, smallest));
    text += "le{";
    WritePieces(text, first, middle);
    text += "}{";
    WritePieces(text, middle, end);
    text += "}ifelse ";
    return;
  }
  const Piece& piece = pieces_[first];
  const i32 channels = piece.color.GetDim();
  if (piece.slope.GetMaxAbs() == 0) {
    text += "pop ";
    for (const double value : piece.color) AddNumber(text, value, kError);
    return;
  }
  AddNumber(text, piece.start, kError * (piece.end - piece.start));
  text += "sub ";
  for (i32 i = 0; i < channels; ++i) {
    const bool isLast = i == channels - 1;
    const double rise = piece.slope[i] * (piece.end - piece.start);
    if (std::abs(rise) < kError) {
      if (isLast) text += "pop ";
      AddNumber(text, piece.color[i], kError);
    } else {
      if (!isLast) text += "dup ";
      AddNumber(text, piece.slope[i], kError / (piece.end - piece.start));
      text += "mul ";
      AddNumber(text, piece.color[i], kError);
      text += "add ";
    }
    if (!isLast) text += "exch ";
  }
}

PDFObj PDFGradientProgram::NewFunction(PDFDoc& document) const {
  std::string text = "{" + number_->GetText() + " ";
  WritePieces(text, 0, pieces_.size());
  text += "}";
  BVVector range(2 * pieces_.front().color.GetDim());
  for (i32 i = 1; i < range.GetDim(); i += 2) range[i] = 1;
  const PDFObj function = NewPDFStreamObject(&document, text.data(), text.size(), true);
  function.DictSet("FunctionType"_pdf, 4);
  function.DictSet("Domain"_pdf, NewPDFDomain(document, number_->GetDomain()));
  function.DictSet("Range"_pdf, VectorToPDFArray(document, range));
  return function;
}
