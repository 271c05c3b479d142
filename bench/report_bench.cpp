// Writing a table of 10,000 rows with coloured cells.
#include <benchmark/benchmark.h>

#include "base/io/FileSpec.h"
#include "color/space/Colors.h"
#include "report/DocWriter.h"

namespace {

// Times the same table in four output formats, chosen by the argument. Calls are nested: Begin,
// BeginTable, the cells, EndTable, End. Each row must fill the five columns: one name, three
// numbers, one word.
void Report_Table(benchmark::State& state) {
  i32 size = 0;
  for (auto _ : state) {
    const BVPtr<BVDocWriter> writer = CreateDocWriter(static_cast<u32>(state.range(0)));
    writer->Begin();
    writer->BeginTable(5);
    for (i32 i = 0; i < 10000; ++i) {
      // Spreads the colours: row 50 gets 50, 50, -50.
      const BVVector lab(3, kColorLab, i % 100, i * 31 % 120 - 60, i * 17 % 120 - 60);
      writer->ColorTextCell(BVString::Format("Patch %d", i), BVVector(), lab);
      for (const double value : lab) writer->TextCell(BVString::Format("%.2f", value));
      writer->TextCell("Measured");
    }
    writer->EndTable();
    writer->End();
    // Read after End, when the document is complete.
    size = writer->GetText().GetCount();
  }
  state.counters["bytes"] = size;
}
BENCHMARK(Report_Table)
    ->ArgName("kind")
    ->Arg(BVFileSpec::kPDF)
    ->Arg(BVFileSpec::kHTML)
    ->Arg(BVFileSpec::kText)
    ->Arg(BVFileSpec::kXML)
    ->Unit(benchmark::kMillisecond);

}  // namespace
