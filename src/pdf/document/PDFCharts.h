// Charts that PDF documents carry: the spectra of their inks, which the output intents hold as CxF.
#pragma once

#include "base/core/Array.h"

class BVColorChart;
class BVFileSpec;

// One chart for each condition of measurement that a document describes, named after both. None
// when the file has no such data.
BVArray<BVColorChart> ReadPDFSpectralCharts(const BVFileSpec& file);
