// Measurements on their way through the tools that repair and combine them: a list of charts, some
// of which are selected, and what all tools have in common. Tools change nothing in the data that
// they are given; they answer new ones.
#pragma once

#include "base/core/Progress.h"
#include "base/settings/DataBase.h"
#include "chart/model/ColorChart.h"
#include "color/space/ColorTypes.h"

class MeasCoData {
 public:
  // -1 stands for all sets; selecting one also makes it the current one. A set that there is not is
  // ignored.
  void Select(i32 index, bool isSelected);
  bool IsSelected(i32 index) const { return sets_.GetAt(index).isSelected; }
  i32 GetSetCount() const { return sets_.GetCount(); }
  i32 CountSelected() const;

  // A negative index is the current set. Where there is none, the chart is empty.
  BVColorChart GetChart(i32 index = -1) const;
  BVMatrix GetCIEData(i32 index = -1) const { return GetChart(index).GetData(kClassCIE); }
  // Takes the place of the set's data of the same class.
  void SetData(i32 index, const BVMatrix& data);
  void SetChart(i32 index, const BVColorChart& chart);
  void AddChart(const BVColorChart& chart);  // selected, and the current one

 private:
  struct Set {
    BVColorChart chart;
    bool isSelected;
  };
  BVArray<Set> sets_;
  i32 current_ = 0;
};

class MeasCoTool : public BVObject {
 public:
  // Options are texts; their names stand with the tools.
  virtual void SetOption(const BVString& key, const BVString& value) {
    options_.SetString(key, value);
  }
  // Whether there is a selected set that the tool accepts.
  virtual bool CanProcess(const MeasCoData& data) const;
  virtual MeasCoData Process(const MeasCoData& data, BVProgress* progress);
  virtual bool Accepts(const BVColorChart& chart) const;  // device values and measured colours
  virtual BVColorChart ProcessChart(const BVColorChart& chart, BVProgress* progress) = 0;

 protected:
  double GetPart(const char* key, double standard) const;  // of 100; error 3 for no number

  BVDataBase options_;
};
