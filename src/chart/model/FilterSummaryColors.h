// The few patches of a chart that a report shows: paper, solids, overprints, highlights, midtones,
// the neutral one and those that differ most, each with its differences to a reference or between
// repeated measurements. Fill the chart by assignment, set what to compare with, then Compute.
#pragma once

#include "chart/model/ColorChart.h"
#include "color/cie/ColorDifference.h"

class BVFilterSummaryColors : public BVColorChart {
 public:
  enum Class : i32 {
    kNoClass = 0,
    kSubstrate = 1,
    kMaximum = 2,
    kFullPrimary = 3,
    kFullSecondary = 4,
    kMaxPrimary = 5,
    kMaxSecondary = 6,
    kHighlight = 7,
    kMidtone = 8,
    kNearNeutral = 9,
    kCMYBlack = 10,
    kCMYKBlack = 11,
    kMaxDuplex = 12,
    kMaxTriplex = 13,
    kClassCount = 14
  };
  // What was not calculated is NaN.
  struct ColorInfo {
    ColorInfo();
    bool operator<(const ColorInfo& other) const {
      return colorClass != other.colorClass ? colorClass < other.colorClass
                                            : inkMask < other.inkMask;
    }

    u32 patch = 0;
    i32 colorClass = kNoClass;
    u32 inkMask = 0;  // of classes with one patch for each ink or pair
    double score = 0;
    double difference, differenceDeviation;  // deviations are those of the measurement sets
    double secondDifference, secondDeviation;
    double thirdDifference, thirdDeviation;
    double density, densityDeviation;  // above paper, in the patch's main channel
    double toneValue, toneValueDeviation;
    BVString className;
  };

  using BVColorChart::operator=;
  BVFilterSummaryColors& operator=(const BVColorChart& chart) {
    BVColorChart::operator=(chart);
    return *this;
  }

  // CIE values, patch by patch as in the chart.
  void SetReference(const BVMatrix& values) { reference_ = values; }
  void SetMeasurementSets(const BVArray<BVMatrix>& sets) { sets_ = sets; }
  void SetDifferenceMethod(i32 method) { method_ = method; }
  void Compute();

  // By class, then by ink. Questions about a record that there is not answer -1, NaN or nothing.
  const BVArray<ColorInfo>& GetRecords() const { return records_; }
  i32 GetCount() const { return records_.GetCount(); }
  i32 GetPatchIndex(i32 record) const;
  i32 GetClass(i32 record) const;
  double GetDifference(i32 record, i32 method) const;
  enum Statistic : i32 {
    kDifferenceDeviation = 0,
    kSecondDeviation = 1,
    kThirdDeviation = 2,
    kDensity = 3,
    kDensityDeviation = 4,
    kToneValue = 5,
    kToneValueDeviation = 6,
  };
  double GetStatistic(i32 record, i32 statistic) const;
  BVVector GetColor(i32 record, u32 type) const;
  static BVString GetClassName(i32 colorClass);

 private:
  class Evaluator;

  const ColorInfo* Find(i32 record) const;
  void AddCandidate(const ColorInfo& candidate);

  BVMatrix reference_;
  BVArray<BVMatrix> sets_;
  BVArray<ColorInfo> records_;
  i32 method_ = kDeltaE76;
};
