// What a form was found to take from the place that draws it. It is converted once for all places
// where that is the same. Whoever lets the result depend on more notes it where it is read, and
// PDFConvertPageFilter::DescribeDrawing makes the key of whatever is noted.
#pragma once

#include <cmath>
#include <map>
#include <set>

#include "pdf/content/PageFilter.h"

// An image and the places that it is painted in. The matrix has the longest of its first sides, and
// of its second ones.
struct PDFPlacedImage {
  PDFObj image;
  PDFMatrix sides;
  double area = std::abs(sides.GetArea());  // of all places

  void Add(const PDFPlacedImage& other) {
    const PDFMatrix& m = other.sides;
    if (std::hypot(m.a, m.b) > std::hypot(sides.a, sides.b)) sides.a = m.a, sides.b = m.b;
    if (std::hypot(m.c, m.d) > std::hypot(sides.c, sides.d)) sides.c = m.c, sides.d = m.d;
    area += other.area;
  }
};

struct PDFFormNotes {
  enum Reading : i32 {
    // Of the colours that it begins with, each shifted by the side.
    kPaints = 1,           // it paints with the colour
    kDependsOnKind = 4,    // whether its zeros knock out makes a difference
    kDependsOnColor = 16,  // it names the colour itself
    kNeedsInkNames = 64,   // whoever draws it must name the inks of the colour
    // Of the graphics state, see PDFConvertPageFilter::Read.
    kFillAlpha = 256,
    kStrokeAlpha = 512,
    kBlendMode = 1024,
    kIsMasked = 2048,
    kSoftMask = 4096,
    // Each bit is one value of the style.
    kLineStyle = 0x3F << 13,
    kTextStyle = 0xFF << 19,
    kRendering = 1 << 27,  // the intent, the black point and transfer functions
  };

  i32 readings = 0;
  std::set<PDFResourceName> resources;   // that it names and has not
  std::map<u64, PDFPlacedImage> images;  // by PDFObj::GetSameHash, as the form begins
  bool isSearched = false;               // for them, where nothing else is converted
};
