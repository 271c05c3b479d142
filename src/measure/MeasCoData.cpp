/*
 * Keeps a list of charts with a selection and a current set, and runs a tool over it. Process
 * copies the data, sends each selected chart that the tool accepts through ProcessChart and puts
 * the answer in the same place, so indices and selection stay as they were.
 */
#include "measure/MeasCoData.h"

#include <algorithm>
#include <cmath>

#include "base/core/Error.h"
#include "base/core/Numbers.h"

void MeasCoData::Select(i32 index, bool isSelected) {
  for (i32 i = 0; i < sets_.GetCount(); ++i) {
    if (index < 0 || i == index) sets_[i].isSelected = isSelected;
  }
  // Deselecting, or selecting all, leaves the current set alone.
  if (isSelected && index >= 0 && index < sets_.GetCount()) current_ = index;
}

i32 MeasCoData::CountSelected() const {
  i32 count = 0;
  for (const Set& set : sets_) count += set.isSelected;
  return count;
}

BVColorChart MeasCoData::GetChart(i32 index) const {
  if (index < 0) index = current_;
  // Also catches the empty list, where current_ is 0 and the count too.
  return index < sets_.GetCount() ? sets_.GetAt(index).chart : BVColorChart();
}

void MeasCoData::SetData(i32 index, const BVMatrix& data) {
  sets_[index < 0 ? current_ : index].chart.SetData(data, BVColorChart::kReplaceClass);
}

void MeasCoData::SetChart(i32 index, const BVColorChart& chart) {
  sets_[index].chart = chart;
}

void MeasCoData::AddChart(const BVColorChart& chart) {
  sets_.Add({chart, true});
  current_ = sets_.GetCount() - 1;
}

double MeasCoTool::GetPart(const char* key, double standard) const {
  const BVString text = options_.GetString(key).TrimChars().ReplaceChar(',', '.');
  // The standard is in percent like the text: 50 gives 0.5.
  if (text.IsEmpty()) return standard / 100;
  const char* end = text.CStr();
  const double amount = ScanDouble(end, &end);
  // The whole text must be a number: "12,5" gives 0.125, while "50%" raises.
  if (*end || !std::isfinite(amount)) BVRaise(BVError::ArgErr, "MeasCoTool", __LINE__, key);
  return amount / 100;
}

bool MeasCoTool::Accepts(const BVColorChart& chart) const {
  const BVMatrix device = chart.GetData(kClassDevice), colors = chart.GetData(kClassCIE);
  return !device.IsEmpty() && device.GetCols() == colors.GetCols();
}

bool MeasCoTool::CanProcess(const MeasCoData& data) const {
  for (i32 i = 0; i < data.GetSetCount(); ++i) {
    if (data.IsSelected(i) && Accepts(data.GetChart(i))) return true;
  }
  return false;
}

MeasCoData MeasCoTool::Process(const MeasCoData& data, BVProgress* progress) {
  MeasCoData result = data;
  BVSubProgress parts(progress, 0, 1);
  // At least 1, so that an empty selection does not divide by zero.
  const double share = 1.0 / std::max(data.CountSelected(), 1);
  double done = 0;
  for (i32 i = 0; i < data.GetSetCount(); ++i) {
    if (!data.IsSelected(i)) continue;
    done += share;
    // Steps before the work: with two charts, the first fills the range up to 0.5.
    parts.StepTo(done);
    const BVColorChart chart = data.GetChart(i);
    if (Accepts(chart)) result.SetChart(i, ProcessChart(chart, progress ? &parts : nullptr));
  }
  return result;
}
