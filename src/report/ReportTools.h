// Parts that reports of measurements have in common. Each is written to any kind of document: where
// people see a table with coloured cells, XML gets elements with names and attributes.
#pragma once

#include "chart/model/FilterSummaryColors.h"
#include "chart/model/ToneValueDataSet.h"
#include "report/DocWriter.h"

enum BVColorComparisonFlags : u32 {
  kInOneBlock = 4,        // one page holds all tables, if it can
  kWithFootnote = 256,    // colour differences, with a note on their method
  kWithStatistics = 512,  // dot areas or densities, and colour differences with their deviations
};

// The patches that the summary chooses from the chart, in groups. The differences are those to the
// reference or between the sets of measurements that the summary has. `footnote` is the path of
// what the colours are compared with.
void WriteColorComparisonTable(BVDocWriter& writer, const BVColorChart& chart, i32 method,
                               BVFilterSummaryColors& summary, const BVString& footnote, u32 flags);
// With statistics, and without a change to the summary.
void WriteColorComparisonStatistics(BVDocWriter& writer, const BVColorChart& chart, i32 method,
                                    const BVFilterSummaryColors& summary, u32 flags);
// A cell with the values of a colour; the names are for more than four inks in XML.
void WriteColorValueCell(BVDocWriter& writer, const BVArray<BVString>& names, const BVVector& color,
                         const BVVector& cellColor);

// How much the tints of a channel grow, a row for each series. Nothing is written, and the answer
// is false, when there is no tint between paper and solid. No series, or no such channel, is
// error 7.
bool WriteChannelTVITable(BVDocWriter& writer, const BVArray<ToneValueDataSet>& data,
                          const BVVector& channelColor, i32 channel, bool localize);
