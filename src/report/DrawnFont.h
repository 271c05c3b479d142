// A font for documents that must bring all of theirs: PDF/X and PDF/A. Its glyphs are drawn, those
// of BitmapFont.h, and as wide as Helvetica's, which other documents only name.
#pragma once

#include "pdf/object/Obj.h"

class BVString;

// Puts the font in the place of all that the resources only name, with the glyphs of that text.
void DrawNamedFonts(PDFDoc* doc, const PDFObj& resources, const BVString& text);
