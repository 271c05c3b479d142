// Charts as CxF documents.
#include "base/io/TinyXMLWriter.h"
#include "chart/format/ChartFormats.h"
#include "chart/format/CxFReader.h"
#include "chart/format/CxFWriter.h"
#include "chart/model/ColorChart.h"

namespace {

void TakeData(BVColorChart& chart, const BVPtr<BVCxFReader>& reader) {
  chart.SetSource(reader);
  const i32 count = reader->GetColorSpecificationCount();
  if (count == 0) return;
  // Some documents begin with the conditions of the device values.
  i32 index = 0;
  while (index < count && !reader->HasMeasurements(index)) ++index;
  reader->GetColorSpecification(index < count ? index : 0);
  for (const BVMatrix& data : reader->GetDataSets()) {
    chart.SetData(data, BVColorChart::kReplaceType);
  }
  for (const BVMatrix& data : reader->ReadFurtherData()) {
    chart.SetData(data, BVColorChart::kReplaceType);
  }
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
