// Charts as documents and as images. Further settings: "PDFUnit" is the size of a layout unit in
// points, "HRes" and "VRes" are the resolution of an image, whose pixels are the layout units.
#pragma once

#include "report/BitmapFont.h"
#include "report/CreateChart.h"
#include "report/DocWriter.h"

// Draws below the pen of a document writer.
class BVDocWriterGraphic : public BVGraphicInterface {
 public:
  // The ink space is that of n colours in a PDF document.
  BVDocWriterGraphic(BVDocWriter* writer, double unit, const BVString& inkSpace = BVString())
      : writer_(writer, false), unit_(unit), inkSpace_(inkSpace) {}

  void BeginGraphic(double width, double height) override;
  double GetWidth() override { return width_; }
  double GetHeight() override { return height_; }
  void SetRotation(double angle) override;
  void SetTextSize(double size) override;
  void SetColor(const BVVector& color) override;
  void DrawText(const BVString& text, double x, double y) override;
  void FillRect(double x, double y, double width, double height) override;
  double GetTextHeight() override;
  double GetTextWidth(const BVString& text) override;

 private:
  BVPtr<BVDocWriter> writer_;
  double width_ = 0, height_ = 0;
  double unit_;  // in points
  BVString inkSpace_;
};

// Makes the pixels of an image, and draws into them.
class BVPixMapGraphic : public BVGraphicInterface {
 public:
  BVPixMapGraphic(BVPixMap* image, u32 colorType) : image_(image, false), colorType_(colorType) {}

  BVPixMapFont& GetFont() { return font_; }
  void BeginGraphic(double width, double height) override;
  double GetWidth() override { return image_->GetWidth(); }
  double GetHeight() override { return image_->GetHeight(); }
  void SetRotation(double angle) override {}  // text always runs to the right
  void SetTextSize(double size) override { font_.SetSize(static_cast<i32>(size)); }
  void SetColor(const BVVector& color) override { color_ = color; }
  void DrawText(const BVString& text, double x, double y) override;
  void FillRect(double x, double y, double width, double height) override;
  double GetTextHeight() override { return font_.GetHeight(); }
  double GetTextWidth(const BVString& text) override;

 private:
  BVPtr<BVPixMap> image_;
  BVPixMapFont font_;
  BVVector color_;
  u32 colorType_;
};

class BVCreateChartDocWriter : public BVCreateChart {
 public:
  // Into a document that the caller begins, ends and saves.
  BVCreateChartDocWriter(BVDocWriter* writer, bool adopt, const BVColorChart& chart,
                         const BVDataBase& settings)
      : BVCreateChart(chart, settings), writer_(writer, adopt) {}
  // Into a file of its own.
  BVCreateChartDocWriter(const BVFileSpec& file, const BVColorChart& chart,
                         const BVDataBase& settings)
      : BVCreateChart(chart, settings), file_(file) {}

 protected:
  void Begin() override;
  void DrawPage(i32 page, i32 pageCount, const BVMatrix& patches,
                const BVDataBase& settings) override;
  // What else stands on a page of the chart.
  virtual void DrawOnPage(BVGraphicInterface& graphic, const BVMatrix& patches,
                          const BVDataBase& settings) {}
  void End() override;

 private:
  BVPtr<BVDocWriter> writer_;
  BVFileSpec file_;
  BVString inkSpace_;
};

// Several pages become several files. A kind of file without a codec is error 20.
class BVCreateChartPixMap : public BVCreateChart {
 public:
  BVCreateChartPixMap(const BVFileSpec& file, const BVColorChart& chart, const BVDataBase& settings)
      : BVCreateChart(chart, settings), file_(file) {}

 protected:
  void Begin() override;
  void DrawPage(i32 page, i32 pageCount, const BVMatrix& patches,
                const BVDataBase& settings) override;

 private:
  BVPtr<BVPixMap> image_;
  BVFileSpec file_;
};
