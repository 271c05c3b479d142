// Charts as CxF documents.
#include <algorithm>

#include "base/io/TinyXMLWriter.h"
#include "chart/format/ChartFormats.h"
#include "chart/format/CxFReader.h"
#include "chart/format/CxFWriter.h"
#include "chart/model/ColorChart.h"

namespace {

void TakeData(BVColorChart& chart, const BVPtr<BVCxFReader>& reader) {
  // The chart gets its source even when the document lists no specification and nothing else is
  // filled in.
  chart.SetSource(reader);
  const i32 count = reader->GetColorSpecificationCount();
  if (count == 0) return;
  // Some documents begin with the conditions of the device values, or with colours under D65.
  i32 chosen = -1;
  for (i32 i = 0; i < count; ++i) {
    if (!reader->HasMeasurements(i)) continue;
    // The first specification with measurements is taken, and given up once for the first one that
    // suits D50. Later ones change nothing.
    if (chosen < 0 || (reader->IsForD50(i) && !reader->IsForD50(chosen))) chosen = i;
  }
  // Without any measurements the first specification still gives its device values.
  reader->GetColorSpecification(std::max(chosen, 0));
  for (const BVMatrix& data : reader->GetDataSets()) {
    chart.SetData(data, BVColorChart::kReplaceType);
  }
  for (const BVMatrix& data : reader->ReadFurtherData()) {
    chart.SetData(data, BVColorChart::kReplaceType);
  }
  // Copied only after the selection, which puts the conditions of the chosen specification into
  // this info.
  chart.CopyInfo(reader->GetChartInfo());
  chart.DeriveChannelInfo();
}

}  // namespace

void LoadChartFromCxF(BVColorChart& chart, const BVFileSpec& file) {
  TakeData(chart, BVNew<BVCxFReader>(file));
}

void ReadChartFromCxF(BVColorChart& chart, const BVPtr<BVTinyXMLWriter>& document) {
  TakeData(chart, BVNew<BVCxFReader>(*document));
}

void SaveChartAsCxF(const BVColorChart& chart, const BVFileSpec& file) {
  BVCxFWriter(chart.GetAllData(), chart.GetInfo()).Save(file);
}
