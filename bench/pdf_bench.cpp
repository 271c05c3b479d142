// Reading PDF files with many objects, and applying functions.
#include <benchmark/benchmark.h>
#include <string>

#include "pdf/object/Doc.h"
#include "pdf/shading/FunctionTrafo.h"

namespace {

// Times opening, reading and saving a generated PDF of 100,000 objects, and applying three kinds
// of PDF function. GetFile builds the text once and keeps it, and the benchmarks wrap it in a
// buffer before their loops, so neither making the file nor a disk is in the time. A new PDFDoc in
// each round makes sure that nothing read earlier is reused.
constexpr int kObjects = 100000;

// 100 MB: links with a stream of 5 kB after every fourth.
const std::string& GetFile() {
  static const std::string file = [] {
    std::string text = "%PDF-1.4\n", xref = "0000000000 65535 f \n";
    const std::string data(4900, 'x');
    for (int i = 1; i <= kObjects; ++i) {
      // An entry of the table has exactly 20 bytes, and snprintf adds a zero.
      char line[21];
      // The offset must be taken before the object is appended: object 1 starts at 9, right after
      // the header line.
      snprintf(line, sizeof line, "%010zu 00000 n \n", text.size());
      xref += line;
      const std::string number = std::to_string(i);
      text += number + " 0 obj\n";
      if (i % 5 == 0) {
        text += "<< /Length 4900 >>\nstream\n" + data + "\nendstream";
      } else {
        text += "<< /Type /Annot /Subtype /Link /Rect [ 12.25 " + number +
                " 99.5 700 ] /Border [ 0 0 0 ] /A << /S /URI /URI (http://localhost/" + number +
                ") >> /P 1 0 R >>";
      }
      text += "\nendobj\n";
    }
    // The count includes the free entry 0. The start is read while the text still ends where the
    // table will begin.
    const std::string size = std::to_string(kObjects + 1), start = std::to_string(text.size());
    // Object 1 is named as the root but is a link dictionary, so this file does not suit code that
    // looks for pages.
    return text + "xref\n0 " + size + "\n" + xref + "trailer\n<< /Size " + size +
           " /Root 1 0 R >>\nstartxref\n" + start + "\n%%EOF\n";
  }();
  return file;
}

// qpdf needs 280 ms to open such a file.
void PDF_Open(benchmark::State& state) {
  const BVPtr<BVStream> file = BVNew<BVBuffer>(GetFile().data(), GetFile().size());
  for (auto _ : state) {
    PDFDoc doc;
    doc.Open(file);
    benchmark::DoNotOptimize(doc.GetRoot().DictSize());
  }
}
BENCHMARK(PDF_Open)->Unit(benchmark::kMillisecond);

void PDF_ReadAllObjects(benchmark::State& state) {
  const BVPtr<BVStream> file = BVNew<BVBuffer>(GetFile().data(), GetFile().size());
  for (auto _ : state) {
    PDFDoc doc;
    doc.OpenAndRepair(file, static_cast<PDFDoc::OpenMode>(state.range(0)));
  }
}
BENCHMARK(PDF_ReadAllObjects)
    ->Arg(PDFDoc::kByXref)
    ->Arg(PDFDoc::kByScan)
    ->Unit(benchmark::kMillisecond);

// From disk to disk, qpdf needs 3200 ms for such a file, and this library 430 ms.
void PDF_OpenAndSave(benchmark::State& state) {
  const BVPtr<BVStream> file = BVNew<BVBuffer>(GetFile().data(), GetFile().size());
  // Made before the loop, so that getting memory stays out of the time as long as the saved file
  // fits.
  const BVPtr<BVBuffer> target = BVNew<BVBuffer>(nullptr, 2 * GetFile().size());
  for (auto _ : state) {
    PDFDoc doc;
    doc.Open(file);
    // Each round writes over the last one. Without this the output would grow from round to round.
    target->Seek(0, BVStream::kFromStart);
    doc.Save(target.Get());
  }
}
BENCHMARK(PDF_OpenAndSave)->Unit(benchmark::kMillisecond);

// What a spot colour looks like, by each kind of function.
void PDF_ApplyTint(benchmark::State& state) {
  // The benchmark's argument is the index here. For a tint of 0.5 the first gives .5 .25 0 .05,
  // and the last leaves .05 .45 .25 0 on its stack. Each Length must match its stream: 57 includes
  // the two spaces after the brace.
  constexpr const char* kFunctions[] = {
      "<</FunctionType 2/Domain[0 1]/N 1/C0[0 0 0 0]/C1[1 .5 0 .1]>>",
      "<</FunctionType 0/Domain[0 1]/Range[0 1 0 1 0 1 0 1]/Size[2]/BitsPerSample 8/Length 8>>\n"
      "stream\n0123abcd\nendstream",
      "<</FunctionType 4/Domain[0 1]/Range[0 1 0 1 0 1 0 1]/Length 57>>\nstream\n"
      "{dup .1 mul exch dup .9 mul exch dup .5 mul exch 0 mul}  \nendstream",
  };
  PDFDoc doc;
  const auto tint = NewPDFFunctionTrafo(doc.ParseString(kFunctions[state.range(0)]));
  BVVector amount(1);
  for (auto _ : state) {
    // Walks up in hundredths and returns to 0 once 1 is reached, so the input differs from round
    // to round.
    amount[0] = amount[0] < 1 ? amount[0] + 0.01 : 0;
    benchmark::DoNotOptimize(tint->Apply(amount));
  }
}
BENCHMARK(PDF_ApplyTint)->DenseRange(0, 2);

}  // namespace
