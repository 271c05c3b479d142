// Fonts whose glyphs are drawn, those of BitmapFont.h: for documents that must bring all of theirs,
// PDF/X and PDF/A, and for letters that the fonts of viewers lack.
#pragma once

#include <vector>

#include "pdf/object/Obj.h"

class BVString;

// A font with these characters, whose codes count from the first one. Each is as wide as that.
inline constexpr i32 kFirstDrawnCode = 0x20, kMostDrawnCodes = 0x100 - kFirstDrawnCode;
PDFObj NewDrawnFont(PDFDoc* doc, const std::vector<u16>& characters, i32 width);

// Puts such a font, as wide as Helvetica, in the place of all that the resources only name, with
// the glyphs of that text.
void DrawNamedFonts(PDFDoc* doc, const PDFObj& resources, const BVString& text);
