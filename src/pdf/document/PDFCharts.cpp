/*
 * Makes colour charts from the inks of a PDF document in two ways: from the spectral data in its
 * output intents, or from the colours that its spot inks have in the document. The loader at the
 * end prefers the spectra and takes the spot colours only when there are none. Damaged inks are
 * skipped on the way, and the first such error is raised only when nothing usable remains. The
 * static object on the last line makes the loader known for PDF files.
 */
#include "pdf/document/PDFCharts.h"

#include <algorithm>

#include "base/io/File.h"
#include "base/io/ReadAll.h"
#include "base/settings/DataBase.h"
#include "chart/format/CxFReader.h"
#include "chart/format/FormatRegistry.h"
#include "chart/model/ColorChart.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "pdf/document/Forgiving.h"
#include "pdf/document/Info.h"
#include "pdf/object/Doc.h"

namespace {

// Real inks have some ten kilobytes of spectra, and some hundred elements. Each of these takes
// hundreds of bytes once it is read.
constexpr u64 kFreeSpectra = u64{16} << 20;
constexpr i64 kMostElements = 100'000;

// A damaged ink is left out. It is an error only where no ink is left.
class DamagedInks {
 public:
  template <class Step>
  void Try(const Step& step) {
    try {
      step();
    } catch (const BVError& error) {
      // Only damage in the document is held back; other errors leave at once.
      if (!IsPDFDamage(error)) throw;
      // Code 0 means that nothing was caught yet, so later errors do not replace the first.
      if (first_.GetCode() == 0) first_ = error;
    }
  }
  void Raise() const {
    if (first_.GetCode() != 0) throw first_;
  }

 private:
  BVError first_;
};

// The text of an ink, and what it leaves of the bytes that all of them may have: many inks may name
// one stream.
BVString ReadText(const PDFObj& stream, u64& left) {
  if (stream.GetType() != PDFObj::kStream) {
    BVRaise(BVError::PtrInvalid, "PDFCharts", __LINE__, "Spectral data that are no stream");
  }
  BVBuffer data;
  // A stream that exceeds what is left raises an error before the subtraction, so the remainder
  // cannot wrap, and smaller inks after it may still be read.
  ReadAll(stream.OpenStream(PDFStream::kDecoded).Get(), data, left);
  left -= data.GetSize();
  const BVString text = data.GetString();
  const char* const letters = text.CStr();
  // Counts closing tags too, so <a></a> makes two. This is cheap, and comes before the parser
  // builds anything from the text.
  if (std::count(letters, letters + text.GetLength(), '<') > kMostElements) {
    BVRaise(BVError::FormatErr, "PDFCharts", __LINE__, "Too many elements in spectral data");
  }
  return text;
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
    // Empty parts leave no double hyphen: "Job", "M1", no model and the ink "Orange" give
    // "Job-M1-Orange".
    if (!part.IsEmpty()) name += name.IsEmpty() ? part : "-" + part;
  }
  BVFileSpec result = file;
  // Ink names are free text from the document, so the joined name is made fit for a file first.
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
    // Called for its effect: it selects the specification that the data sets and the chart
    // information below belong to.
    reader.GetColorSpecification(i);
    BVColorChart chart;
    for (const BVMatrix& data : reader.GetDataSets()) {
      chart.SetData(data, BVColorChart::kReplaceClass);
    }
    chart.CopyInfo(reader.GetChartInfo());
    chart.SetFileSpec(NameChart(file, reader, *attributes.GetSubDataBaseAt(0), i));
    chart.DeriveChannelInfo();
    // Added one by one, so charts made before a damaged specification of the same ink are kept.
    charts.Add(chart);
  }
}

// Colours of another type are converted, and the names tell from what.
BVColorChart MakeInkChart(const BVArray<PDFInkColor>& inks, u32 type, const BVFileSpec& file) {
  // One column for each ink, one row for each channel of the type.
  BVMatrix colors(BVColors::GetChannelCount(type), inks.GetCount(), type);
  BVColorChart chart;
  for (i32 i = 0; i < inks.GetCount(); ++i) {
    colors.SetColumn(i, ConvertColor(type, inks[i].color));
  }
  chart.SetData(colors, BVColorChart::kReplaceType | BVColorChart::kNameChannels);
  // The names follow the data, as the samples have to exist before they can be named.
  for (i32 i = 0; i < inks.GetCount(); ++i) {
    const u32 own = inks[i].color.GetType();
    const BVString source = own == type ? BVString() : " [" + BVColors::GetTypeName(own) + "]";
    chart.SetSampleInfo(BVChartInfo::kSampleName, i, inks[i].name + source);
  }
  chart.SetFileSpec(file);
  return chart;
}

}  // namespace

BVPtr<PDFDoc> OpenPDFDocument(const BVFileSpec& file) {
  const BVPtr<PDFDoc> document = BVNew<PDFDoc>();
  document->OpenForgiving(BVNew<BVFile>(file, BVFile::kRead));
  document->CheckReadable();
  return document;
}

BVArray<PDFInkSpectra> ReadPDFInkSpectra(PDFDoc& doc) {
  BVArray<PDFInkSpectra> inks;
  DamagedInks damaged;
  // One allowance for the whole document, passed on by reference from ink to ink and across the
  // intents.
  u64 left = kFreeSpectra + doc.GetInputSize();
  const PDFObj catalog = doc.GetRoot();
  if (catalog.IsNull()) return inks;
  const PDFObj& intents = catalog.DictGet("OutputIntents"_pdf);
  if (intents.IsNull()) return inks;
  for (i32 i = 0; i < intents.ArraySize(); ++i) {
    const PDFObj& intent = intents.ArrayAt(i);
    if (intent.IsNull()) continue;
    const PDFObj& spectra = intent.DictGet("SpectralData"_pdf);
    if (spectra.IsNull()) continue;
    for (i32 ink = 0; ink < spectra.DictSize(); ++ink) {
      damaged.Try([&] {
        inks.Add(
            {PDFNameToString(spectra.DictKeyAt(ink)), ReadText(spectra.DictValueAt(ink), left)});
      });
    }
  }
  if (inks.IsEmpty()) damaged.Raise();
  return inks;
}

BVArray<PDFInkColor> ReadPDFInkColors(const BVPtr<PDFDoc>& doc) {
  PDFInfo info;
  info.Analyze(doc);
  BVArray<PDFInkColor> inks;
  for (const BVString& name : info.GetInkColorSpace().GetChannelNames()) {
    // Lab is asked for, but another type may come back. Type 0 means that no colour was found, and
    // the ink is left out.
    const BVVector color =
        info.FindColorSpacesWithColorant(name, kColorLab, PDFInfo::kAllSources, false);
    if (color.GetType()) inks.Add({name, color});
  }
  return inks;
}

BVArray<BVColorChart> ReadPDFSpectralCharts(const BVFileSpec& file) {
  const BVPtr<PDFDoc> document = OpenPDFDocument(file);
  BVArray<BVColorChart> charts;
  DamagedInks damaged;
  for (const PDFInkSpectra& ink : ReadPDFInkSpectra(*document)) {
    damaged.Try([&] { AddCharts(charts, file, ink.text); });
  }
  if (charts.IsEmpty()) damaged.Raise();
  return charts;
}

BVArray<BVColorChart> ReadPDFSpotColorCharts(const BVFileSpec& file, bool inOneChart) {
  const BVArray<PDFInkColor> inks = ReadPDFInkColors(OpenPDFDocument(file));
  BVArray<u32> types;
  for (const PDFInkColor& ink : inks) {
    // Types are kept in the order in which they first appear, which is also the order of the
    // charts.
    if (types.Find(ink.color.GetType()) < 0) types.Add(ink.color.GetType());
  }
  BVArray<BVColorChart> charts;
  // Inks of a single type keep it even in one chart. CMYK and Lab inks together become one Lab
  // chart, while CMYK inks alone stay CMYK.
  if (inOneChart && types.GetCount() > 1) {
    charts.Add(MakeInkChart(inks, kColorLab, file));
    return charts;
  }
  for (const u32 type : types) {
    BVArray<PDFInkColor> ofType;
    for (const PDFInkColor& ink : inks) {
      if (ink.color.GetType() == type) ofType.Add(ink);
    }
    charts.Add(MakeInkChart(ofType, type, file));
  }
  return charts;
}

namespace {

void LoadChartFromPDF(BVColorChart& chart, const BVFileSpec& file) {
  // If there are spectra but all are damaged, this raises the error, and the spot colours are not
  // tried.
  BVArray<BVColorChart> charts = ReadPDFSpectralCharts(file);
  if (charts.IsEmpty()) charts = ReadPDFSpotColorCharts(file, true);
  // A document without inks leaves the given chart as it was.
  if (charts.IsEmpty()) return;
  chart = charts[0];
  for (i32 i = 1; i < charts.GetCount(); ++i) chart.AppendChart(charts[i], true);
  BVFileSpec name = file;
  // The chart is named after a CxF file beside the document, not after the PDF itself.
  name.SetExtension("cxf");
  chart.SetFileSpec(name);
}

const ChartFormat kDocuments({BVFileSpec::kPDF}, LoadChartFromPDF, nullptr);

}  // namespace
