/*
 * Writes tables that compare the colours of a chart, cells with device values and tables of tone
 * value increase, in one shape for readers and another for XML. WriteColorComparisonTable has the
 * summary compute its records; a short-lived ComparisonWriter then goes through them, opens and
 * ends tables as the group changes, and writes a row for each record. Names and attributes for XML
 * travel as options of the writer and are set before the cell or table that they belong to.
 */
#include "report/ReportTools.h"

#include <cmath>

#include "base/settings/Language.h"
#include "color/cie/Spectra.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"
#include "device/model/ColorInterpolation.h"
#include "math/linear/NumberText.h"
#include "report/PDFWriter.h"
#include "report/XMLWriter.h"

namespace {

// What was not measured has no number.
BVString FormatValue(double value) {
  return std::isnan(value) ? BVString("-") : FormatNumber(value, "%.2f");
}

// Serves one call of Write. The writer, the chart and the summary are held by reference and must
// outlive it, and the summary has to be computed beforehand, for nothing here does that.
class ComparisonWriter {
 public:
  ComparisonWriter(BVDocWriter& writer, const BVColorChart& chart, i32 method,
                   const BVFilterSummaryColors& summary, const BVString& footnote, u32 flags)
      : writer_(writer),
        chart_(chart),
        summary_(summary),
        footnote_(footnote),
        method_(BVColorDifference::GetMethodName(method)),
        isXML_(BVCast<BVXMLWriter>(&writer)),
        isOneBlock_(flags & kInOneBlock),
        hasFootnote_(flags & kWithFootnote),
        hasStatistics_(flags & kWithStatistics) {}

  // A group begins where the class differs from that of the record before, so the records of a
  // class have to follow one another. The start value 0 means no group yet: a first record of
  // class 0 would get neither heading nor table.
  void Write() {
    if (isOneBlock_) writer_.BeginForm();
    writer_.SetOption("CellWidths",
                      hasStatistics_ ? "115 50 45 45 45 60 60 60" : "125 50 45 45 45 45 45 45 50");
    writer_.SetOption("CellAlign", "Left");
    writer_.SetOption("PDF.CellLeftMargin", "3");
    i32 group = 0;
    for (i32 i = 0; i < summary_.GetCount(); ++i) {
      if (summary_.GetClass(i) != group) BeginGroup(group = summary_.GetClass(i));
      WriteRow(i);
    }
    EndTable();
    if (isOneBlock_) writer_.EndForm();
  }

 private:
  // Five columns for colour, name, L, a and b, then one for the dot area or two for C and h, then
  // two for the differences: 8 with statistics, 9 with just the footnote, 7 with neither. The
  // headings and WriteRow must produce as many cells, or the columns would shift.
  i32 CountColumns() const {
    return 5 + (hasStatistics_ ? 1 : 2) + (hasStatistics_ || hasFootnote_ ? 2 : 0);
  }

  // For readers, highlights and near neutrals start a new table, while other groups go on in the
  // open one under their own heading. XML gets a single table for the whole summary, and the group
  // becomes the name of its rows.
  void BeginGroup(i32 group) {
    BVString name = BVFilterSummaryColors::GetClassName(group);
    const bool beginsTable =
        group == BVFilterSummaryColors::kHighlight || group == BVFilterSummaryColors::kNearNeutral;
    if (isXML_) {
      if (!isTableOpen_) {
        writer_.SetOption("XML.AttList",
                          writer_.GetOption("AttList") + MakeAttribute("deltamethod", method_));
        writer_.SetOption("XML.TableName", "ColorComparison");
        writer_.BeginTable(CountColumns());
        isTableOpen_ = true;
      }
      writer_.SetOption("XML.EntryName", name.FilterChars(". ()", true));
      return;
    }
    if (beginsTable && isTableOpen_) {
      EndTable();
      writer_.NewLine();
    }
    if (!isTableOpen_) BeginTable();
    writer_.SetOption("TableCellBorderV", "0");
    writer_.TextCell(Localize(name, name));
    for (i32 i = 1; i < CountColumns(); ++i) writer_.TextCell(BVString());
    writer_.SetOption("TableCellBorderV", "1");
  }

  // For readers only; XML opens its table in BeginGroup. Outside a common block each table gets
  // its own form, which EndTable ends, so the two methods must test isOneBlock_ alike.
  void BeginTable() {
    if (!isOneBlock_) writer_.BeginForm();
    writer_.BeginTable(CountColumns());
    isTableOpen_ = true;
    const BVString type = BVColors::GetTypeName(chart_.FindColorType(kClassDevice));
    const BVString mark = hasFootnote_ ? "\xC2\xB9" : "";
    const char* const sigma = hasStatistics_ ? "\n(\xC2\xB1Sigma)" : "";
    writer_.SetOption("Bold", "1");
    writer_.TextCell(Localize(type, type));
    writer_.TextCell(Localize("ProfileReportPatchID", "PatchID"));
    for (const char* name : {"L", "a", "b"}) writer_.TextCell(name);
    if (hasStatistics_) {
      writer_.TextCell(BVString("Dot%") + sigma);
    } else {
      for (const char* name : {"C", "h"}) writer_.TextCell(name);
    }
    if (hasStatistics_ || hasFootnote_) {
      for (const char* name : {"dE", "dH/dL"}) writer_.TextCell(name + BVString(sigma) + mark);
    }
    writer_.SetOption("Bold", "0");
  }

  void EndTable() {
    if (!isTableOpen_) return;
    isTableOpen_ = false;
    writer_.EndTable();
    if (isXML_) return;
    auto* pdf = BVCast<BVPDFWriter>(&writer_);
    // The note needs the pen's position and the right edge, so it is written for PDF alone. GetX
    // is asked after the mark is on the line, which leaves the path just the room that remains.
    if (hasFootnote_ && pdf) {
      writer_.Text("(1) ");
      writer_.ShortenPath(footnote_, pdf->GetRightEdge() - pdf->GetX());
      writer_.NewLine();
      const char kNote[] = "The dE values shown are according to your choice: %1";
      writer_.Text(BVString::Substitute(Localize("DeltaEMethodChoice", kNote), method_));
      writer_.NewLine();
    }
    if (!isOneBlock_) writer_.EndForm();
  }

  void WriteRow(i32 record) {
    const BVVector device = summary_.GetColor(record, kClassDevice);
    const BVVector cie = summary_.GetColor(record, kClassCIE);
    // Must come before the cells, because WriteCell takes this colour for the rest of the row.
    cellColor_ = GetCellColor(record, device, cie);
    WriteColorValueCell(writer_, chart_.GetChannelNames(BVColorChart::kDefaultNames), device,
                        cellColor_);
    WriteCell("Patch", GetPatchName(summary_.GetPatchIndex(record)));
    const BVVector lab = ConvertColor(kColorLab, cie);
    for (i32 i = 0; i < lab.GetDim(); ++i) {
      WriteCell(BVColors::GetChannelName(kColorLab, i, BVColors::kShortName), FormatValue(lab[i]));
    }
    const auto get = [&](i32 statistic) { return summary_.GetStatistic(record, statistic); };
    const i32 group = summary_.GetClass(record);
    if (!hasStatistics_) {
      // L is the same in Lab and LCh and has been written already, so just C and h follow.
      const BVVector lch = ConvertColor(kColorLCh, cie);
      for (const i32 i : {1, 2}) {
        WriteCell(BVColors::GetChannelName(kColorLCh, i, BVColors::kShortName),
                  FormatValue(lch[i]));
      }
    } else if (group == BVFilterSummaryColors::kFullPrimary ||
               group == BVFilterSummaryColors::kMaxPrimary) {
      // In the column of dot areas, so that it needs its unit.
      WriteMean("Density", get(BVFilterSummaryColors::kDensity),
                get(BVFilterSummaryColors::kDensityDeviation), " D");
    } else {
      // Tone values are fractions: 0.52 becomes 52.00 under the heading Dot%, and the deviation
      // takes the same factor.
      WriteMean("DotPct", 100 * get(BVFilterSummaryColors::kToneValue),
                100 * get(BVFilterSummaryColors::kToneValueDeviation));
    }
    if (!hasStatistics_ && !hasFootnote_) return;
    WriteMean("dE", summary_.GetDifference(record, kDeltaAuto),
              get(BVFilterSummaryColors::kDifferenceDeviation));
    // Solid black has no hue worth comparing.
    const bool isBlack = group == BVFilterSummaryColors::kFullPrimary &&
                         device.GetType() == kColorCMYK && device.GetMaxIndex() == 3;
    // Index 3 is K in CMYK, so a full primary with its largest value there shows the difference in
    // lightness. The column is headed dH/dL for both; the XML name, or without a footnote the unit
    // behind the figure, tells which it is.
    const char* const name = isBlack ? "dL" : "dH";
    WriteMean(name, summary_.GetDifference(record, isBlack ? kDeltaL : kDeltaH),
              get(isBlack ? BVFilterSummaryColors::kThirdDeviation
                          : BVFilterSummaryColors::kSecondDeviation),
              hasFootnote_ ? "" : BVString(" ") + name);
  }

  void WriteCell(const BVString& name, const BVString& text) {
    writer_.SetOption("XML.CellName", name);
    writer_.ColorTextCell(text, BVVector(), cellColor_);
  }

  // XML carries the deviation as an attribute, with or without the flag for statistics. For
  // readers it stands on a second line, and only with that flag: 2.5 and 0.31 with the unit D give
  // 2.50 D above (±0.31).
  void WriteMean(const BVString& name, double mean, double deviation,
                 const BVString& unit = BVString()) {
    BVString text = FormatValue(mean);
    if (isXML_) {
      writer_.SetOption("XML.AttList", MakeAttribute("sigma", deviation, "%lf"));
    } else if (hasStatistics_) {
      text += unit + "\n(\xC2\xB1" + FormatValue(deviation) + ")";
    }
    WriteCell(name, text);
  }

  // The ID goes before the name; a patch with neither gets its number counted from one, so index 0
  // is shown as 1.
  BVString GetPatchName(i32 patch) const {
    for (const i32 kind : {BVChartInfo::kSampleID, BVChartInfo::kSampleName}) {
      const BVString name = chart_.GetSampleInfo(kind, patch);
      if (!name.IsEmpty()) return name;
    }
    return BVString().FromInt(patch + 1);
  }

  // A highlight is so pale that its cell shows the tint of 10 % instead.
  BVVector GetCellColor(i32 record, const BVVector& device, const BVVector& cie) {
    constexpr double kVisibleTint = 10;
    if (summary_.GetClass(record) != BVFilterSummaryColors::kHighlight ||
        device.GetMax() >= kVisibleTint) {
      return ConvertColor(kColorRGB, cie);
    }
    // The model interpolates in the chart's own data and is built for the first pale highlight,
    // then kept for later ones. Just the strongest channel is raised: 5/0/0/0 gets the colour of
    // 10/0/0/0, while the figures in the row stay those of the patch.
    if (!model_) {
      model_ = NewColorInterpolationTrafo(chart_.GetData(kClassDevice), chart_.GetData(kClassCIE));
    }
    BVVector tint = device;
    tint[tint.GetMaxIndex()] = kVisibleTint;
    return ConvertColor(kColorRGB, model_->Apply(tint));
  }

  BVDocWriter& writer_;
  const BVColorChart& chart_;
  const BVFilterSummaryColors& summary_;
  const BVString footnote_, method_;
  const bool isXML_, isOneBlock_, hasFootnote_, hasStatistics_;
  bool isTableOpen_ = false;
  BVVector cellColor_;
  BVPtr<BVTrafo> model_;
};

}  // namespace

void WriteColorComparisonTable(BVDocWriter& writer, const BVColorChart& chart, i32 method,
                               BVFilterSummaryColors& summary, const BVString& footnote,
                               u32 flags) {
  // The order counts: the method is set before the summary takes the chart and computes, and the
  // table is written last, because it reads the records that Compute makes.
  summary.SetDifferenceMethod(method);
  summary = chart;
  summary.Compute();
  ComparisonWriter(writer, chart, method, summary, footnote, flags).Write();
}

void WriteColorComparisonStatistics(BVDocWriter& writer, const BVColorChart& chart, i32 method,
                                    const BVFilterSummaryColors& summary, u32 flags) {
  BVFilterSummaryColors copy = summary;
  WriteColorComparisonTable(writer, chart, method, copy, BVString(), flags | kWithStatistics);
}

// Readers get one cell such as 100 / 0 / 0 / 0, in whole numbers. XML gets an element with two
// decimals for each channel; types of many inks share the cell name MCColorSpace and carry their
// exact type as an attribute.
void WriteColorValueCell(BVDocWriter& writer, const BVArray<BVString>& names, const BVVector& color,
                         const BVVector& cellColor) {
  const u32 type = color.GetType();
  const bool isMulti = BVColors::IsNColorType(type);
  if (!BVCast<BVXMLWriter>(&writer)) {
    const BVString text = color.ToText("%.0f", " / ");
    return cellColor.GetType() ? writer.ColorTextCell(text, BVVector(), cellColor)
                               : writer.TextCell(text);
  }
  const BVString typeName = BVColors::GetTypeName(type);
  writer.SetOption("XML.CellName", (isMulti ? BVString("MC") : typeName) + "ColorSpace");
  if (isMulti) writer.SetOption("XML.AttList", MakeAttribute("type", typeName));
  writer.BeginTableCell();
  for (i32 i = 0; i < color.GetDim(); ++i) {
    // There may be fewer names than channels; those beyond the list get their element without a
    // channel attribute.
    if (isMulti && i < names.GetCount()) {
      writer.SetOption("XML.Item.AttList", MakeAttribute("channel", names[i]));
    }
    writer.SetOption("XML.TagName", BVColors::GetChannelName(type, i, isMulti ? 2 : 1));
    writer.Text(FormatNumber(color[i], "%.2f"));
  }
  writer.EndTableCell();
}

// Tone value increases.

namespace {

constexpr i32 kValuesPerBlock = 13;

// The rows for `count` tone values, from that one on.
void WriteTVITableBlock(BVDocWriter& writer, const BVArray<ToneValueDataSet>& data, i32 channel,
                        i32 first, i32 count, const BVString& label) {
  // The first series decides the columns for the others too. Their increases are read from their
  // curves at these tone values, so a series needs no values of its own at the same places.
  const ToneValueDataSet::Channel& shown = data.GetAt(0).channels.GetAt(channel);
  BVString attributes = MakeAttribute("channel", shown.name);
  if (shown.solidDensities.GetDim() > 0) {
    attributes += MakeAttribute("solid_density", shown.solidDensities.ToText("%.2f ")) +
                  MakeAttribute("density_mode", GetDensityModeName(GetDensityMode()));
  }
  writer.SetOption("XML.TableName", "TVITable");
  writer.SetOption("XML.EntryName", "TVIEntry");
  writer.SetOption("XML.Flags", "10");
  writer.SetOption("XML.AttList", attributes);
  writer.BeginTable(count + 1);
  writer.TextCell(label);
  for (i32 i = first; i < first + count; ++i) {
    writer.NamedTextCell(BVString::Format("%.2f%%", shown.toneValues[i]), "ToneValue");
  }
  for (const ToneValueDataSet& series : data) {
    writer.TextCell(series.name);
    for (i32 i = first; i < first + count; ++i) {
      writer.SetOption("XML.AttList", series.attributeList);
      const double increase = series.curves.GetToneValueIncrease(channel, shown.toneValues[i]);
      writer.NamedTextCell(FormatNumber(increase, "%.2f"),
                           series.cellName.IsEmpty() ? "ToneValueIncrease" : series.cellName);
    }
  }
  writer.EndTable();
}

}  // namespace

bool WriteChannelTVITable(BVDocWriter& writer, const BVArray<ToneValueDataSet>& data,
                          const BVVector& channelColor, i32 channel, bool localize) {
  const auto translate = [localize](const char* key, const char* text) {
    return localize ? Localize(key, text) : BVString(text);
  };
  const ToneValueDataSet::Channel& shown = data.GetAt(0).channels.GetAt(channel);
  // 28 values leave 26 tints, 2 leave none. This is decided before an option is set, so false
  // means that the writer is untouched.
  const i32 count = shown.toneValues.GetDim() - 2;  // paper and solid do not grow
  if (count < 1) return false;
  const BVString label = translate("ProfileReportToneValue", "Tone Value");
  const bool isDark = ConvertColor(kColorLab, channelColor)[0] <= 50;

  const BVDocWriterStateGuard state(&writer);
  writer.SetOption("TextSize", "8");
  writer.SetOption("TableCellColor", ConvertColor(kColorRGB, channelColor).ToText());
  writer.SetOption("CellWidths", "90 30 30 30 30 30 30 30 30 30 30 30 30 30 30 30 30 30");
  if (BVCast<BVXMLWriter>(&writer)) {
    WriteTVITableBlock(writer, data, channel, 1, count, label);
    return true;
  }
  writer.StyledText(shown.name, "Bold", "1", "TextSize", "10");
  if (shown.solidDensities.GetDim() > 0) {
    const BVString title = translate("TVISolidDensity", "Solid Density");
    writer.StyledText(" (" + title + "/" + GetDensityModeName(GetDensityMode()) + " = " +
                          shown.solidDensities.ToText("%.2f ") + ")",
                      "Bold", "1", "TextSize", "8");
  }
  writer.StyledText("\n", "TextSize", "10");
  // `first` counts tints, so 1 + first steps over the paper. 26 tints make two blocks of 13, while
  // 14 make one of 13 and one of 1. The inner guard ends the white colour and the small size with
  // each block, before the gap or the next text is written.
  for (i32 first = 0; first < count; first += kValuesPerBlock) {
    if (first > 0) writer.StyledText("\n", "TextSize", "4");
    const BVDocWriterStateGuard cells(&writer);
    writer.SetOption("PDF.TextSize", "7");  // keeps the percentages apart
    if (isDark) writer.SetColorOption("Color", BVColors::GetRGBWhite());
    WriteTVITableBlock(writer, data, channel, 1 + first, std::min(count - first, kValuesPerBlock),
                       label);
  }
  writer.NewLine();
  return true;
}
