// A report as conversions and measurements give them, for the tests of all writers: headings, text
// in several alphabets, a long table, colours, and a drawing of linearisation curves.
#pragma once

#include "base/core/String.h"

class BVDocWriter;
class BVVectorLinearization;

constexpr char kSampleText[] =
    "Pr\xC3\xBC"
    "fbericht \xE2\x80\x93 \xC5\x81\xC3\xB3"
    "d\xC5\xBA, 5 \xE2\x82\xAC & <b>";

void WriteSampleReport(BVDocWriter& writer, i32 rows);
// Every curve in the colour of its channel, on a grid, with the tone values along the axes.
void DrawCurves(BVDocWriter& writer, const BVVectorLinearization& curves, double size);
