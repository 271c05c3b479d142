// Seeds: tests/data/swatches
#include "base/io/Stream.h"
#include "chart/format/SwatchFiles.h"
#include "chart/model/ColorChart.h"
#include "fuzz/Fuzz.h"

// Input that starts with ASEF is read as ASE, all other input as ACO; the chart is then written in
// both formats.
void Fuzz(const std::string& data) {
  BVBuffer file(data.data(), data.size());
  BVColorChart chart;
  if (data.starts_with("ASEF")) {
    ReadASESwatches(chart, file);
  } else {
    ReadACOSwatches(chart, file);
  }
  BVNullStream nothing;
  WriteASESwatches(chart, &nothing);
  WriteACOSwatches(chart, &nothing);
}
