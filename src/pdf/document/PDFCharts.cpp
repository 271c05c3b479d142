#include "pdf/document/PDFCharts.h"

#include "base/io/File.h"
#include "base/io/ReadAll.h"
#include "base/settings/DataBase.h"
#include "chart/format/ChartFormats.h"
#include "chart/format/CxFReader.h"
#include "chart/model/ColorChart.h"
#include "pdf/object/Doc.h"

namespace {

constexpr u64 kMaxSpectralData = u64{1} << 28;

BVString ReadText(const PDFObj& stream) {
  if (stream.GetType() != PDFObj::kStream) {
    BVRaise(BVError::PtrInvalid, "PDFCharts", __LINE__, "Spectral data that are no stream");
  }
  const BVPtr<BVStream> data = stream.OpenStream(PDFStream::kDecoded);
  BVBuffer text;
  ReadAll(data.Get(), text, kMaxSpectralData);
  return text.GetString();
}

// The document's name, with what tells the chart from the others.
BVFileSpec NameChart(const BVFileSpec& file, const BVCxFReader& reader, const BVDataBase& keys,
                     i32 index) {
  BVDataBase key;
  key.Parse(keys.GetValueAt(index));
  BVArray<BVString> parts = {file.GetBaseName()};
  for (const char* part : {"Name", "Model"}) parts.Add(key.GetString(part));
  const BVChartInfo& info = reader.GetChartInfo();
  for (i32 ink = 0; ink < info.GetInfoInt(BVChartInfo::kSpotInkCount); ++ink) {
    parts.Add(info.GetInfoIndexed(BVChartInfo::kSpotID, ink));
  }
  BVString name;
  for (const BVString& part : parts) {
    if (!part.IsEmpty()) name += name.IsEmpty() ? part : "-" + part;
  }
  BVFileSpec result = file;
  result.SetBaseName(BVFileSpec::MakeFileName(name));
  result.SetName(result.GetName() + " (CxF X-4)");
  return result;
}

void AddCharts(BVArray<BVColorChart>& charts, const BVFileSpec& file, const BVString& text) {
  BVCxFReader reader;
  reader.LoadFromText(text, true);
  BVDataBase attributes;
  attributes.Parse(reader.GetAttributes());
  for (i32 i = 0; i < reader.GetColorSpecificationCount(); ++i) {
    reader.GetColorSpecification(i);
    BVColorChart chart;
    for (const BVMatrix& data : reader.GetDataSets()) {
      chart.SetData(data, BVColorChart::kReplaceClass);
    }
    chart.CopyInfo(reader.GetChartInfo());
    chart.SetFileSpec(NameChart(file, reader, *attributes.GetSubDataBaseAt(0), i));
    chart.DeriveChannelInfo();
    charts.Add(chart);
  }
}

}  // namespace

BVArray<BVColorChart> ReadPDFSpectralCharts(const BVFileSpec& file) {
  PDFDoc document;
  document.Open(BVNew<BVFile>(file, BVFile::kRead));
  document.CheckReadable();
  BVArray<BVColorChart> charts;
  const PDFObj intents = document.GetRoot().DictGet("OutputIntents"_pdf);
  if (intents.IsNull()) return charts;
  for (i32 i = 0; i < intents.ArraySize(); ++i) {
    const PDFObj& intent = intents.ArrayAt(i);
    if (intent.IsNull()) continue;
    const PDFObj spectra = intent.DictGet("SpectralData"_pdf);
    if (spectra.IsNull()) continue;
    for (i32 ink = 0; ink < spectra.DictSize(); ++ink) {
      AddCharts(charts, file, ReadText(spectra.DictValueAt(ink)));
    }
  }
  return charts;
}

void LoadChartFromPDF(BVColorChart& chart, const BVFileSpec& file) {
  const BVArray<BVColorChart> charts = ReadPDFSpectralCharts(file);
  if (charts.IsEmpty()) {
    BVRaise(BVError::UndefProc, "PDFCharts", __LINE__,
            "The colours of inks in PDF files are not available in this build");
  }
  chart = charts[0];
  for (i32 i = 1; i < charts.GetCount(); ++i) chart.AppendChart(charts[i], true);
  BVFileSpec name = file;
  name.SetExtension("cxf");
  chart.SetFileSpec(name);
}
