// Charts that PDF documents carry: the spectra of their inks, which the output intents hold as CxF,
// and the colours that stand in for inks where these cannot be printed.
#pragma once

#include "base/core/Templates.h"
#include "math/linear/Vector.h"

class BVColorChart;
class BVFileSpec;
class PDFDoc;

// Error 62 while no password opens the document.
BVPtr<PDFDoc> OpenPDFDocument(const BVFileSpec& file);

struct PDFInkSpectra {
  BVString name, text;  // the text is CxF
};
// Of all output intents, in their order.
BVArray<PDFInkSpectra> ReadPDFInkSpectra(PDFDoc& doc);

struct PDFInkColor {
  BVString name;
  BVVector color;  // of the full tone, Lab if possible
};
// Of all spot colours that the document defines, in the order of their names.
BVArray<PDFInkColor> ReadPDFInkColors(const BVPtr<PDFDoc>& doc);

// One chart for each condition of measurement that a document describes, named after both. None
// when the file has no such data.
BVArray<BVColorChart> ReadPDFSpectralCharts(const BVFileSpec& file);
// The spot colours of a document as it shows them, a chart for each colour type; or in one chart,
// which is Lab when the types differ.
BVArray<BVColorChart> ReadPDFSpotColorCharts(const BVFileSpec& file, bool inOneChart);
