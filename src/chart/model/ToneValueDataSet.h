// One series of tone values for a report: how much each tint of every channel grows in print, with
// the names that the series and its channels bear there.
#pragma once

#include "chart/model/ToneValueCurves.h"

struct ToneValueDataSet {
  using BVRelocatable = ToneValueDataSet;

  struct Channel {
    using BVRelocatable = Channel;
    BVString name;
    BVVector toneValues;      // in percent, from 0 to 100; the first series gives those of a table
    BVVector solidDensities;  // may be empty
  };

  BVString name;
  BVString cellName;       // of the XML elements; empty for "ToneValueIncrease"
  BVString attributeList;  // as MakeAttribute writes them
  BVArray<Channel> channels;
  BVToneValueCurves curves;
};
