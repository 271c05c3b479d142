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
  // As a document lists them: one for each glyph of a run, or one for all.
  class Widths {
   public:
    void Read(const PDFObj& runs);  // "W" of a font whose glyphs have numbers
    void Set(i32 first, i32 end, const PDFObj& widths);
    double Find(i32 glyph, double unit, double usual) const;

   private:
    struct Run {
      i32 listed, end;  // the glyph that the list begins with, and the one behind the run
      PDFObj widths;
    };
    void Split(i32 glyph);

    std::map<i32, Run> runs_;  // by their first glyphs; none lies in two of them
  };
  struct Font {
    PDFObj font;  // those without a number are known by their place in memory
    bool isVertical = false;
    i32 bytesPerGlyph = 1;
    double unit = .001, usual = .8;  // parts of the size of the text
    const Widths* widths = nullptr;
  };
  const Font& GetFont(const PDFObj& font);
  // As far as it can be read: a text must not seem shorter than it is.
  void ReadFont(const PDFObj& font, Font& known);
  void ReadStandardFont(const PDFObj& font, Font& known);

  std::map<u64, Font> fonts_;
  // By the list, which any number of fonts may share, and the code that it begins with. Standard
  // fonts have none, but a number in its place.
  struct List {
    PDFObj list;
    Widths widths;
  };
  std::map<std::pair<const PDFArray*, i32>, List> lists_;
};
