// Notes and links on pages, as PDF viewers show them.
#pragma once

#include "math/linear/Vector.h"
#include "pdf/object/Obj.h"

// A note with its closed window. In place of -1 the icon stands at the left or upper edge of the
// media box. A page without a document is error 20.
void AddTextAnnotation(const PDFObj& page, double x, double y, const BVString& title,
                       const BVString& text, const BVVector& color);

// A rectangle that leads to a point of another page.
void AddPDFLink(const PDFObj& page, i32 x1, i32 y1, i32 x2, i32 y2, const PDFObj& targetPage, i32 x,
                i32 y);
// [page /XYZ x y null]: the point is at the upper left, and the zoom stays.
PDFObj MakePDFDestination(PDFDoc* doc, const PDFObj& page, i32 x, i32 y);
