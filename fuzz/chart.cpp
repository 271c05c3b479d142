/*
 * Data with "numPatches" anywhere go to ReadPSN. All else is parsed as a chart and, if that
 * succeeds, written as IT8 and CxF, with the results dropped.
 */
#include "base/io/TinyXMLWriter.h"
#include "chart/format/CxFWriter.h"
#include "chart/format/GamutFiles.h"
#include "chart/model/ColorChart.h"
#include "fuzz/Fuzz.h"

void Fuzz(const std::string& data) {
  const BVString text(data.data(), static_cast<i32>(data.size()));
  if (text.Find("numPatches") >= 0) {
    ReadPSN(text);
  } else {
    const BVColorChart chart(text);
    chart.WriteIT8();
    BVCxFWriter(chart.GetAllData(), chart.GetInfo()).GetDocument()->ToString();
  }
}
