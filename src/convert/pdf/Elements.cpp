/*
 * Answers from the settings and from the dictionary of an image whether and in which colour space
 * an element is painted. The functions keep no state.
 */
#include "convert/pdf/Elements.h"

#include "convert/setup/ConversionSettings.h"
#include "pdf/content/Element.h"
#include "pdf/object/StreamFilters.h"

bool IsPDFBlendModeConvertible(PDFAtom mode, const ConversionSettings& settings) {
  if (settings.ConvertTransparencies) return true;
  // These modes compute with the colour values themselves, so converted values would give another
  // result.
  for (const PDFAtom calculating : {"Multiply"_pdf, "Screen"_pdf, "Overlay"_pdf, "ColorDodge"_pdf,
                                    "ColorBurn"_pdf, "HardLight"_pdf, "SoftLight"_pdf}) {
    if (mode == calculating) return false;
  }
  return true;
}

bool IsImageMask(const PDFPaintElement& element) {
  return element.IsImage() &&
         GetImageDictEntry(element.GetObject(), "ImageMask"_pdf, true).IsBoolValue(true);
}

PDFObj GetPDFPaintSpace(const PDFPaintElement& element, i32 side) {
  // A stencil has no colours of its own and takes the current fill space.
  const bool isStencil = side == PDFGraphicState::kFill && IsImageMask(element);
  return isStencil ? element.GetGraphicState().GetColorSpace(side)
                   : element.GetPaintColorSpace(side);
}
