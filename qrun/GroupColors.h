// Ghostscript 10.0 paints in black what a transparency group fills in the colour of whoever draws
// it, when the group names a colour space. Office programs write each half-transparent shape so.
#pragma once

#include "pdf/object/Obj.h"

class PDFDoc;

// Takes the colour space from the groups of those forms that need such a colour. What is mixed in
// it is then mixed in that of the page. Answers whether there were any.
bool KeepInheritedColors(const BVArray<PDFObj>& forms);

// And it paints in white what pages and their notes fill in black without naming it, when a profile
// of CMYK mixes the page. Most documents begin with such text. Answers whether there are such
// pages.
bool NameInitialColors(PDFDoc& document, const BVArray<PDFObj>& pages);
