// What a page paints in RGB that hides all below it. Where the page looks as if there were nothing
// else, it can have the colours that it was painted with, and not those which its inks print.
#pragma once

#include "pdf/object/Obj.h"

// Takes out all else; other things that hide what is below become white. The document is a copy for
// nothing but this: pages may share what changes.
void LeaveOpaqueRGB(PDFDoc& document, const PDFObj& page);
