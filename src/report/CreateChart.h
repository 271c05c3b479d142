// Draws a test chart for printing: rows of patches with gaps or lines between them, labels, a title
// and a line of text below, on one page or several. CreateChart_output.h says where to. A chart
// object makes one chart; its settings are read by name:
//
//   Title, Copyright          the text above the patches, and the one below them
//   TitleTemplate             the title when there are several pages
//   Height                    rows of patches, patches in a row for a negative number, or what the
//                             chart says for 0
//   RowsPerPage               0 puts all rows on one page
//   PageIndex, MaxPages       draws that page alone; how many pages the titles speak of
//   FirstRowNumber            where the labels begin to count
//   PatchWidth, PatchHeight, Gap, Borders "LEFT TOP RIGHT BOTTOM", PageWidth, PageHeight (at least)
//   TextHeight, LabelHeight, Labels, catchLayout (columns by number, rows by letter)
//   SeparatorH, SeparatorV    lines where two light patches meet
//   ChartID                   a number as a row of small squares, for whatever measures the chart
//   Frame, HasBlackChannel
//   BlackChannel              of the labels; by default the chart's names tell, else the fourth
//
// Sizes are whole layout units, counted from the upper left corner of the page.
#pragma once

#include "base/settings/DataBase.h"
#include "chart/model/ColorChart.h"

// What a page is drawn on. Text is placed by its upper left corner, with the size that is set.
class BVGraphicInterface {
 public:
  virtual ~BVGraphicInterface() = default;
  virtual void BeginGraphic(double width, double height) = 0;
  virtual double GetWidth() = 0;
  virtual double GetHeight() = 0;
  virtual void SetRotation(double angle) = 0;
  virtual void SetTextSize(double size) = 0;
  virtual void SetColor(const BVVector& color) = 0;
  virtual void DrawText(const BVString& text, double x, double y) = 0;
  virtual void FillRect(double x, double y, double width, double height) = 0;
  virtual double GetTextHeight() = 0;
  virtual double GetTextWidth(const BVString& text) = 0;
};

class BVCreateChart : public BVObject {
 public:
  BVCreateChart(const BVColorChart& chart, const BVDataBase& settings)
      : chart_(chart), settings_(settings) {}
  ~BVCreateChart() override;

  void Create();

  // What a page needs without the least size that the settings ask for.
  static void GetChartSize(const BVMatrix& patches, const BVDataBase& settings, double& width,
                           double& height);
  static BVVector GetLabelColor(u32 type, const BVDataBase& settings);
  static void DrawChart(BVGraphicInterface* graphic, const BVMatrix& patches,
                        const BVDataBase& settings);  // no graphic is error 3
  // With the number of the page in the name, when there are several.
  static BVString MakePageFileName(const BVFileSpec& file, i32 page, i32 pageCount);

 protected:
  // The steps of Create: pages count from 0, and the settings are those for the page.
  virtual void Begin() {}
  virtual void DrawPage(i32 page, i32 pageCount, const BVMatrix& patches,
                        const BVDataBase& settings) {}
  virtual void End() {}

  const BVColorChart& GetChart() const { return chart_; }
  // Of n colours; else there are none.
  const BVArray<BVString>& GetChannelNames() const { return channelNames_; }
  const BVArray<BVVector>& GetChannelColors() const { return channelColors_; }

 private:
  BVMatrix GetPatches() const;
  void DrawPages(const BVMatrix& patches, i32 rows, i32 rowsPerPage);

  BVColorChart chart_;
  BVDataBase settings_;
  BVArray<BVString> channelNames_;
  BVArray<BVVector> channelColors_;
};
