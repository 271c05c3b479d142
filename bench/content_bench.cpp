// Page content of 50 MB, such as maps and technical drawings have.
#include <benchmark/benchmark.h>
#include <string>

#include "pdf/content/PageFilter.h"
#include "pdf/object/Doc.h"

namespace {

// Small coloured shapes, each in a state of its own, with a label here and there.
const std::string& GetContent() {
  // Made on the first call and kept, so that the four kinds of work run over the same bytes.
  static const std::string content = [] {
    std::string text;
    // The size is tested before each shape, so the text ends a little above 50 million bytes.
    for (int i = 0; text.size() < 50000000; ++i) {
      char part[600];
      // Keeps shapes within 0 to 594.9 by 0 to 841.9. For i = 1000, 7000 % 5950 gives x = 105.0
      // and 13000 % 8420 gives y = 458.0.
      const double x = i * 7 % 5950 / 10.0, y = i * 13 % 8420 / 10.0;
      // The call to snprintf is finished before append reads the buffer, and its result leaves out
      // the closing zero.
      text.append(part, static_cast<size_t>(snprintf(
                            part, sizeof part,
                            "q\n1 0 0 1 %.2f %.2f cm\n%.3f 0.25 %d rg\n0.5 w\n"
                            "0 0 m\n%.3f 1.25 l\n%.3f 4.75 l\n3.125 %.3f 4.5 6.25 %.3f 8.5 c\n"
                            "-1.75 3.5 l\nh\n%s\nQ\n",
                            x, y, i % 1000 / 1000.0, i % 2, x / 9, x / 7, y / 9, y / 7,
                            i % 3 ? "f" : "S")));
      if (i % 10 == 0) {
        text.append(part, static_cast<size_t>(snprintf(part, sizeof part,
                                                       "BT\n/F1 9 Tf\n%.2f %.2f Td\n"
                                                       "[(La) -12.5 (bel %d)] TJ\nET\n",
                                                       x, y, i)));
      }
    }
    return text;
  }();
  return content;
}

class Filter : public PDFPageFilter {
 public:
  // The order matters: OnOperator compares with kCollect, and the benchmark counts from the first
  // value to the last.
  enum Work { kParse, kFollow, kCollect, kRewrite };

  Filter(PDFDoc& doc, Work work)
      : PDFPageFilter(doc.ParseString("<</Type/Page>>"), PDFGraphicState()), work_(work) {}

 protected:
  void OnOperator(PDFAtom op, const BVArray<PDFObj>& operands) override {
    // With kParse the operators are read and dropped, which gives the cost of parsing alone.
    if (work_ != kParse) HandleOperator(op, operands, work_ >= kCollect);
  }
  // Lets go of elements as it goes on, as the colour conversion does.
  void ElementAdded() override {
    if (elements_.GetCount() >= 10000) End();
  }
  void End() override {
    // The kind of work is part of the loop's condition, so that other kinds write nothing and go
    // straight to the clearing.
    for (i32 i = 0; i < elements_.GetCount() && work_ == kRewrite; ++i) {
      const PDFElement* const element = elements_.GetElement(i);
      WriteOperands(element->GetOperands());
      WriteOperator(element->GetOperator());
    }
    elements_.Clear();
  }

 private:
  const Work work_;
};

void Content_Run(benchmark::State& state) {
  const std::string& content = GetContent();
  const BVPtr<BVBuffer> input = BVNew<BVBuffer>(content.data(), content.size());
  const BVPtr<BVBuffer> output = BVNew<BVBuffer>(nullptr, 2 * content.size());
  for (auto _ : state) {
    PDFDoc doc;
    Filter filter(doc, static_cast<Filter::Work>(state.range(0)));
    // Both buffers serve all iterations. Without going back to the start, the second run would
    // begin where the first one stopped.
    input->Seek(0, BVStream::kFromStart);
    output->Seek(0, BVStream::kFromStart);
    filter.Run(input.Get(), output.Get());
  }
  state.SetBytesProcessed(static_cast<int64_t>(content.size()) * state.iterations());
}
BENCHMARK(Content_Run)
    ->ArgName("work")
    ->DenseRange(Filter::kParse, Filter::kRewrite)
    ->Unit(benchmark::kMillisecond);

}  // namespace
