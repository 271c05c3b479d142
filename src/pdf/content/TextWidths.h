// How far texts run, by the widths that their fonts tell. Good enough to know what a text may
// cover, not to draw it.
#pragma once

#include <map>

#include "pdf/content/Element.h"

class PDFTextWidths {
 public:
  // The room of a text on the page, when it begins that far behind its position. Adds its own
  // length to that. Not set for text that runs downward.
  PDFRect FindBox(const PDFPaintElement& text, double& behind);

 private:
  struct Font {
    PDFObj font;  // those without a number are known by their place in memory
    bool isVertical = false;
    i32 bytesPerGlyph = 1;
    double usual = .8;  // parts of the size of the text, as all widths
    std::map<i32, double> widths;
  };
  const Font& GetFont(const PDFObj& font);
  // As far as it can be read: a text must not seem shorter than it is.
  static void ReadFont(const PDFObj& font, Font& known);

  std::map<u64, Font> fonts_;
};
