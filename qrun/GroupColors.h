// Ghostscript 10.0 paints in black what a transparency group fills in the colour of whoever draws
// it, when the group names a colour space. Office programs write each half-transparent shape so.
#pragma once

#include "pdf/object/Obj.h"

// Takes the colour space from the group of a form that needs such a colour. What is mixed in it is
// then mixed in that of the page. Answers whether it did.
bool KeepInheritedColor(const PDFObj& form);
