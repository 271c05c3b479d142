/*
 * Lays out a colour chart as rows of patches, draws it through a document writer and returns the
 * chart with its row length noted. Sizes come from options, with standard values for those not
 * set. ProcessChart passes the layout on as settings, which NamedChart reads back to put a name
 * under each patch.
 */
#include "report/MeasCoExportChart.h"

#include <algorithm>

#include "color/space/Colors.h"
#include "math/linear/Units.h"
#include "report/CreateChart_output.h"

namespace {

// At 150 units to the inch, 1754 is the 297 mm of the long side.
constexpr i32 kHalfInch = 75, kPageWidth = 1754;  // of A4 lying
constexpr i32 kGap = 20, kTextHeight = 11;        // a name fits between two rows
constexpr double kSmallestText = 8;

// A name too long to be read when it is made to fit loses its middle: the ends tell colours apart.
BVString ShortenName(BVGraphicInterface& graphic, const BVString& name, double longest) {
  // Works on code points, so that no character of several bytes is cut apart.
  const BVArray<u32> all = name.ToCodePoints();
  const auto part = [&all](i32 start, i32 count) {
    BVString text;
    text.FromUnicode(all.GetData() + start, i64{4} * count, 4);
    return text;
  };
  BVString text = name;
  const i32 length = all.GetCount() - 1;  // behind them stands a 0
  // Measures at the text size that the caller has set. Ten letters "abcdefghij" first become
  // "abcde...ghij", then "abcd...ghij", and so on, down to one letter at each end even if that is
  // still too wide.
  for (i32 kept = length - 1; kept > 1 && graphic.GetTextWidth(text) > longest; --kept) {
    text = part(0, (kept + 1) / 2) + "..." + part(length - kept / 2, kept / 2);
  }
  return text;
}

class NamedChart : public BVCreateChartDocWriter {
 public:
  using BVCreateChartDocWriter::BVCreateChartDocWriter;

 protected:
  void DrawOnPage(BVGraphicInterface& graphic, const BVMatrix& patches,
                  const BVDataBase& settings) override {
    if (!settings.GetBool("WritePatchNames")) return;
    const i32 width = settings.GetInt("PatchWidth"), height = settings.GetInt("PatchHeight");
    const i32 rows = settings.GetInt("Height"), columns = patches.GetCols() / std::max(rows, 1);
    // Rows count from 1: with 10 columns, row 3 begins at sample 20.
    const i32 first = (settings.GetInt("FirstRowNumber") - 1) * columns;
    graphic.SetColor(GetLabelColor(patches.GetType(), settings));
    for (i32 i = 0; i < rows * columns; ++i) {
      const double room = width + kGap - 10;
      // Set anew for each name, since the size may have been reduced for the one before and the
      // widths must be measured at full size.
      graphic.SetTextSize(kTextHeight);
      const BVString name =
          ShortenName(graphic, GetChart().GetSampleInfo(BVChartInfo::kSampleName, first + i),
                      room * kTextHeight / kSmallestText);
      if (name.IsEmpty()) continue;
      const double needed = graphic.GetTextWidth(name);
      // Only shrinks. For a patch 75 wide the room is 85, and ShortenName aims for at most 85 * 11
      // / 8 = 116.875, which is where the size reaches 8.
      graphic.SetTextSize(kTextHeight * std::min(1.0, room / needed));
      const i32 x = kGap + i % columns * (width + kGap), y = kGap + i / columns * (height + kGap);
      // A name wider than its patch starts left of it and reaches equally into both gaps.
      graphic.DrawText(name, x + (width - std::min(needed, room)) / 2, y + height + 2);
    }
  }
};

}  // namespace

// Zero and negative lengths count as not set.
i32 MeasCoExportChart::GetLength(const char* key, i32 standard) const {
  const i32 length = options_.GetInt(key);
  return length > 0 ? length : standard;
}

i32 MeasCoExportChart::GetPatchesPerRow() const {
  const i32 pitch = GetLength("PatchWidth", kHalfInch) + kGap;
  // One gap is taken off for the edge, since each patch brings just one: (1754 - 20) / 95 gives
  // 18. A chart too narrow still gets 1, as GetHeight divides by this.
  return std::max((GetLength("ChartWidth", kPageWidth) - kGap) / pitch, 1);
}

i32 MeasCoExportChart::GetHeight(i32 patchCount) const {
  // Rounds up: 19 patches at 18 per row need 2 rows.
  const i32 perRow = GetPatchesPerRow(), rows = (patchCount + perRow - 1) / perRow;
  return rows * (GetLength("PatchHeight", kHalfInch) + kGap) + kGap;
}

BVColorChart MeasCoExportChart::ProcessChart(const BVColorChart& chart, BVProgress*) {
  const i32 patches = chart.GetDataCount() ? chart.GetDataAt(0).GetCols() : 0;
  // A chart with few patches gets a shorter row, and an empty one counts as 1.
  const i32 perRow = std::clamp(patches, 1, GetPatchesPerRow());
  const i32 height = GetLength("PatchHeight", kHalfInch);
  BVDataBase settings;
  settings.SetInt("Height", -perRow);
  settings.SetInt("PatchWidth", GetLength("PatchWidth", kHalfInch));
  settings.SetInt("PatchHeight", height);
  settings.SetInt("Gap", kGap);
  settings.SetDouble("PDFUnit", ConvertUnit(GetLength("Scale", 1), kUnitPoint150, kUnitPoint));
  settings.SetBool("WritePatchNames", options_.GetBool("WritePatchNames"));
  if (const i32 room = options_.GetInt("ChartHeight"); room > 0) {
    // Without a positive "ChartHeight" the setting is left out. A room of 1000 with patches 75
    // high gives 980 / 95 = 10 rows.
    settings.SetInt("RowsPerPage", std::max((room - kGap) / (height + kGap), 1));
  }
  // Stands before the option is set, so that SVG is switched on for this chart only; without it
  // the HTML writer leaves out graphics.
  const BVDocWriterStateGuard state(writer_.Get());
  writer_->SetOption("HTML.UseSVG", "1");
  NamedChart(writer_.Get(), false, chart, settings).Create();
  BVColorChart result = chart;
  result.SetInfoValue("LGOROWLENGTH", BVString().FromInt(-perRow));
  return result;
}
