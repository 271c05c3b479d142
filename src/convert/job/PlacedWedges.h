// Strips and labels that a conversion has put beside a page. Where a picture takes the place of the
// page they lie over it: what is measured must not be drawn by another program, nor packed as JPEG.
#pragma once

#include <vector>

#include "pdf/object/Geometry.h"
#include "pdf/object/Obj.h"

struct PDFPlacedWedge {
  PDFAtom name;  // among the resources of the page
  PDFObj form;
  PDFMatrix place;
};

std::vector<PDFPlacedWedge> FindPDFPlacedWedges(const PDFObj& page);
// Leaves their room blank, and answers whether there was anything.
bool EmptyPDFPlacedWedges(const PDFObj& page);
void PaintPDFPlacedWedges(const PDFObj& page, const std::vector<PDFPlacedWedge>& wedges);
