// Charts that PDF documents carry: the spectra of their inks, which the output intents hold as CxF,
// and the colours that stand in for inks where these cannot be printed.
#pragma once

#include "base/core/String.h"

class BVColorChart;
class BVFileSpec;
class PDFDoc;

struct PDFInkSpectra {
  BVString name, text;  // the text is CxF
};
// Of all output intents, in their order.
BVArray<PDFInkSpectra> ReadPDFInkSpectra(PDFDoc& doc);

// One chart for each condition of measurement that a document describes, named after both. None
// when the file has no such data.
BVArray<BVColorChart> ReadPDFSpectralCharts(const BVFileSpec& file);
// The spot colours of a document as it shows them, a chart for each colour type; or in one chart,
// which is Lab when the types differ.
BVArray<BVColorChart> ReadPDFSpotColorCharts(const BVFileSpec& file, bool inOneChart);
