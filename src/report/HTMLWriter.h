// Reports as an HTML page in UTF-8. Text carries its font, size and colour with it, or, when the
// option "StyleSheet" brings CSS, only the classes that the sheet describes. With "UseSVG" graphics
// become SVG; with "InlineImages" image files become part of the page. Tables do not nest.
#pragma once

#include "report/DocWriter.h"

class BVHTMLWriter : public BVDocWriter {
 public:
  BV_CLASS_NAME(BVHTMLWriter, BVDocWriter)

  void Cmd(const BVString& kind, const BVString& data) override;
  void Begin() override;
  void End() override;
  void Text(const BVString& text) override;
  void NewPage(i32 space = -1) override;
  void BeginTable(i32 columns) override;
  void BeginTableCell() override;
  void EndTableCell() override;
  void EndTable() override;
  void BeginGraphic(double width, double height, double x = kCenter, double y = kBelowPen) override;
  void EndGraphic(i32 mode = kNextLine) override;
  void DrawRect(double x, double y, double width, double height) override;
  void FillRect(double x, double y, double width, double height) override;
  void DrawCircle(double x, double y, double radius) override;
  void FillCircle(double x, double y, double radius) override;
  void Move(double x, double y) override;
  void Line(double x, double y) override;
  void DrawText(const BVString& text, double x, double y) override;
  void Image(const BVFileSpec& file, double width = -1, double height = -1, double x = -1,
             double y = -1, const BVString& colorSpace = BVString()) override;
  void Label(const BVString& name, const BVString& title) override;
  void Link(const BVString& label, const BVString& text) override;

  // Line breaks become elements here.
  virtual BVString EscapeText(const BVString& text);
  BVString GetColorText(BVTextRef name);  // "#rrggbb"; black when the option is not set

 private:
  void AppendClass(BVTextRef option);
  void AppendRect(double x, double y, double width, double height, const BVString& paint);
  void AppendCircle(double x, double y, double radius, const BVString& paint);
  BVString GetLineWidth();  // as an attribute
  bool UsesSVG() { return IsOptionTrue("UseSVG"); }

  i32 columns_ = 1;
  i32 cell_ = 0;  // of the open table, counted through all rows
  bool usesClasses_ = false;
  double graphicHeight_ = 0;
  double penX_ = 0, penY_ = 0;  // y as SVG counts it, downward
};
