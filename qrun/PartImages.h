// Pages are drawn in parts where a picture of the whole would be too large. Ghostscript reads each
// image of a page for each part, whether it lies there or not.
#pragma once

#include "pdf/object/Geometry.h"

// Leaves out those that lie elsewhere, if there are many. Resources stay as they are.
void DropImagesOutside(const PDFObj& page, const PDFRect& part);
