// Draws the patches of a chart into a document that somebody else begins and ends: in rows, in the
// chart's order, on as many pages as they need. Lengths are in 1/150 inch, whole numbers.
//
//   ChartWidth, ChartHeight   the room on a page; without a height one page takes all rows
//   PatchWidth, PatchHeight   half an inch, unless they are set
//   Scale                     how many times as large as that all is drawn, for screens
//   WritePatchNames           a patch has its name below it
#pragma once

#include "measure/MeasCoData.h"

class BVDocWriter;

class MeasCoExportChart : public MeasCoTool {
 public:
  void SetWriter(BVDocWriter* writer) { writer_ = BVPtr<BVDocWriter>(writer, false); }
  // What so many patches take when the page is high enough.
  i32 GetHeight(i32 patchCount) const;

  bool Accepts(const BVColorChart& chart) const override { return chart.GetDataCount() > 0; }
  // Answers the chart in the layout that was drawn. No writer is error 20.
  BVColorChart ProcessChart(const BVColorChart& chart, BVProgress* progress) override;

 private:
  i32 GetLength(const char* key, i32 standard) const;
  i32 GetPatchesPerRow() const;

  BVPtr<BVDocWriter> writer_;
};
