// The tools for measured charts. Each says which options it takes; amounts count in percent. A mode
// that there is not is error 3.
#pragma once

#include "math/trafo/Trafo.h"
#include "measure/MeasCoData.h"

class BVColorLinearization;

// Adds a chart: "AddData" is its text, "AddFile" its file. Colours without device values get those
// of the built-in chart with as many patches.
class MeasCoLoad : public MeasCoTool {
 public:
  bool CanProcess(const MeasCoData&) const override { return true; }
  MeasCoData Process(const MeasCoData& data, BVProgress* progress) override;
  MeasCoData AddChart(const MeasCoData& data, const BVColorChart& chart) const;
  BVColorChart ProcessChart(const BVColorChart& chart, BVProgress*) override { return chart; }
};

// Writes the selected sets to the file "Name"; only text files take more than one.
class MeasCoSave : public MeasCoTool {
 public:
  bool Accepts(const BVColorChart& chart) const override { return chart.GetDataCount() > 0; }
  MeasCoData Process(const MeasCoData& data, BVProgress* progress) override;
  BVColorChart ProcessChart(const BVColorChart& chart, BVProgress*) override { return chart; }
};

// Makes one set of several measurements of the same chart, whatever the order of its patches.
// "AveragingMode" is a CombineMethod. Sets with other patches than the first are error 23.
class MeasCoAverage : public MeasCoTool {
 public:
  MeasCoData Process(const MeasCoData& data, BVProgress* progress) override;
  BVColorChart ProcessChart(const BVColorChart& chart, BVProgress*) override { return chart; }
};

// Makes one chart with the patches of all, or of device values and the colours measured for them.
// Sets of which only some have colours, or device values, are error 3.
class MeasCoCombine : public MeasCoTool {
 public:
  bool Accepts(const BVColorChart& chart) const override { return chart.GetDataCount() > 0; }
  MeasCoData Process(const MeasCoData& data, BVProgress* progress) override;
  BVColorChart ProcessChart(const BVColorChart& chart, BVProgress*) override { return chart; }
};

// Gives patches that were printed more than once a common value, and keeps one of each with
// "RedundancyRemove". "RedundancyMode" is a CombineMethod.
class MeasCoRemove : public MeasCoTool {
 public:
  BVColorChart ProcessChart(const BVColorChart& chart, BVProgress* progress) override;
};

// Repairs what cannot be. "CorrectMode" is a sum of the kinds; "CorrectErrors" and
// "CorrectOverprint" switch them as well. Up to "CorrectProtectLights" colours near the paper stay
// as measured.
class MeasCoCorrect : public MeasCoTool {
 public:
  enum Kinds : u32 {
    kErrors = 1,     // of single inks: order, repeated tints
    kOverprint = 2,  // more ink that looks lighter
    kLabRange = 4,   // lighter than the paper, darker than black
  };
  BVColorChart ProcessChart(const BVColorChart& chart, BVProgress* progress) override;
};

// Takes out noise: "SmoothAmount" (50), but for colours near the paper by "SmoothProtectLights".
class MeasCoSmooth : public MeasCoTool {
 public:
  BVColorChart ProcessChart(const BVColorChart& chart, BVProgress* progress) override;
};

// Carries a chart over to another day or paper, of which only some patches were measured. These
// come as text ("RescaleData"), from a file ("RescaleFile") or from a profile ("RescaleProfile").
class MeasCoRescale : public MeasCoTool {
 public:
  BVColorChart ProcessChart(const BVColorChart& chart, BVProgress* progress) override;

 private:
  BVColorChart GetReference(const BVMatrix& device) const;
};

// Takes away what the paper's brighteners add: "BrightenerAmount" (100).
class MeasCoBrightener : public MeasCoTool {
 public:
  BVColorChart ProcessChart(const BVColorChart& chart, BVProgress* progress) override;
};

// Answers what the press would print with other tone values. "ToneValueMode" tells which.
class MeasCoToneValue : public MeasCoTool {
 public:
  enum Modes : i32 {
    kAsProfile = 0,          // those of the profile "ToneValueProfile"
    kLegacyGrayBalance = 1,  // balanced grays as in older editions of TR 015
    kGrayBalance = 2,        // and as in the present one
  };
  BVColorChart ProcessChart(const BVColorChart& chart, BVProgress* progress) override;

 private:
  void CalcCurvesOfProfile(const BVMatrix& device, const BVMatrix& colors,
                           BVColorLinearization& curves) const;
};

// Puts the chart on another paper: "WhiteColor" is its colour, XYZ where the text names no type, or
// 0 for one that reflects all light. It must be lighter than the chart's black, and a colour that
// light can have: Lab values without their type mostly are none.
class MeasCoWhite : public MeasCoTool {
 public:
  BVColorChart ProcessChart(const BVColorChart& chart, BVProgress* progress) override;
};

// Works out anew how black mixes with the other inks: "BlackOverprintMode", a BVBlackMixing, or 0
// to leave it.
class MeasCoMerge : public MeasCoTool {
 public:
  BVColorChart ProcessChart(const BVColorChart& chart, BVProgress* progress) override;
};

// Shows spectra under another light, or to another observer.
class MeasCoCIEConversion : public MeasCoTool {
 public:
  enum Modes : i32 {
    kStandard = 0,     // D50; takes no value
    kIlluminant = 1,   // "Value" is a name such as "D65" or "F11"
    kTemperature = 2,  // "Value" counts kelvin
  };
  // "Mode", "Value", and "Observer" with 2 or 10 degrees. A value counts for the mode that was set
  // before it.
  void SetOption(const BVString& key, const BVString& value) override;
  BVPtr<BVTrafo> CreateTrafo() const;
  BVColorChart ProcessChart(const BVColorChart& chart, BVProgress* progress) override;
};
