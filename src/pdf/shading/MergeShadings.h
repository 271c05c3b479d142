// One shading in place of two that are painted over each other, in a colour space with the inks of
// both. The result is a new object of the document; the old shadings stay as they are.
#pragma once

#include "pdf/object/Obj.h"

// Null when the two cannot be merged: their types, geometry or mesh data differ, or only one of
// them has a function. No document is error 3, an ink that neither shading has error 7.
PDFObj MergePDFShadings(PDFDoc* document, const PDFObj& first, const PDFObj& second,
                        const PDFObj& combinedSpace);
