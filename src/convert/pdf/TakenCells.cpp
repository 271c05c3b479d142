#include "convert/pdf/TakenCells.h"

#include <cmath>

#include "pdf/content/Element.h"
#include "pdf/document/Forgiving.h"

PDFRect FindCoveredBox(const PDFPaintElement& element) {
  PDFRect box;
  TryPDFEntry([&] { box = element.GetBBox(true); });
  if (!box.IsSet()) return box;
  double margin = 1;
  if (element.StrokesPath()) {
    const PDFGraphicState& state = element.GetGraphicState();
    const PDFMatrix& matrix = state.GetCTM();
    const double scale = std::max(std::hypot(matrix.a, matrix.c), std::hypot(matrix.b, matrix.d));
    margin += std::abs(state.GetLineWidth() / 2) * std::max(state.GetMiterLimit(), 2.) * scale;
  }
  return PDFRect(box.GetLeft() - margin, box.GetBottom() - margin, box.GetWidth() + 2 * margin,
                 box.GetHeight() + 2 * margin);
}
