// Help for Ghostscript with functions that are made to cost gigabytes: it reads each of them anew
// wherever another one names it, so that a few nested ones have no end.
#pragma once

#include "pdf/object/Obj.h"

// What the conversion of colours refuses as too big or too deep becomes an error for Ghostscript,
// too: it leaves out what is painted so, and tells. Answers whether there was any.
bool BreakHugeFunctions(const BVArray<PDFObj>& functions);
