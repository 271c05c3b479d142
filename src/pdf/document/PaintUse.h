// The colours that the pages of a document are painted with, whatever their resources list beside
// them, and whether they are transparent. Standards such as PDF/X and PDF/A allow some of this
// only.
#pragma once

class PDFDoc;

struct PDFPaintUse {
  // Colours of a device that no default space of the resources replaces.
  bool gray = false, rgb = false, cmyk = false;
  bool calibrated = false;  // colours of a profile or a white point
  bool transparency = false;
};

// Reads all contents: pages, and the forms, patterns, glyphs and annotations that they show. What
// soft masks paint is not seen. What cannot be read counts for nothing.
PDFPaintUse FindPDFPaintUse(PDFDoc& doc);
