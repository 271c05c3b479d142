#include "chart/model/ColorChart.h"
#include "color/curve/VectorLinearization.h"
#include "color/space/Colors.h"
#include "color/space/ColorTrafo.h"

void BVColorLinearization::SaveChart(const BVFileSpec& file) const {
  constexpr i32 kSteps = 50;
  BVMatrix ramp(1, kSteps + 1, kColorGray), curves(GetChannelCount(), kSteps + 1, GetColorType());
  for (i32 k = 0; k <= kSteps; ++k) {
    const double x = double(k) / kSteps;
    BVVector all(GetChannelCount(), BVColors::GetNormColorType(GetChannelCount()));
    all.Fill(x);
    ramp.SetColumn(k, DenormalizeColor(BVVector(1, BVColors::GetNormColorType(1), x), kColorGray));
    curves.SetColumn(k, DenormalizeColor(ApplyCurves(all), GetColorType()));
  }
  BVColorChart chart;
  chart.SetData(ramp, 0);
  chart.SetData(curves, 0);
  chart.SaveFile(file);
}

void BVColorLinearization::LoadChart(const BVFileSpec& file) {
  const BVColorChart chart(file);
  if (chart.GetDataCount() < 2 || chart.GetDataAt(0).GetRows() != 1) {
    BVRaise(BVError::FormatErr, "ColorLinearization", __LINE__, "The chart is no ramp with curves");
  }
  const auto normalize = [](BVMatrix colors) {
    for (i32 i = 0; i < colors.GetCols(); ++i) {
      colors.SetColumn(i, NormalizeColor([&] {
                         BVVector color = colors.GetColumn(i);
                         color.SetType(colors.GetType());
                         return color;
                       }()));
    }
    return colors;
  };
  const BVMatrix ramp = normalize(chart.GetDataAt(0)), curves = normalize(chart.GetDataAt(1));
  SetColorType(chart.GetDataAt(1).GetType());
  for (i32 i = 0; i < GetChannelCount(); ++i) {
    GetCurve(i).SetFromPoints(ramp.GetRow(0), curves.GetRow(i), BVCurveLinearization::kSmooth, 256);
  }
}
