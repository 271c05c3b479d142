#include "convert/pdf/Elements.h"

#include "base/settings/DataBase.h"

bool IsPDFBlendModeConvertible(PDFAtom mode, const BVDataBase& options) {
  if (options.GetBool("ConvertTransparencies", true)) return true;
  for (const PDFAtom calculating : {"Multiply"_pdf, "Screen"_pdf, "Overlay"_pdf, "ColorDodge"_pdf,
                                    "ColorBurn"_pdf, "HardLight"_pdf, "SoftLight"_pdf}) {
    if (mode == calculating) return false;
  }
  return true;
}
