// How large pages draw their images, and how often: each time costs a program that draws pages as
// long as the image has pixels, however few of them are seen. Logos with thousands of them stand on
// a sheet of labels hundreds of times.
#pragma once

#include <map>
#include <utility>
#include <vector>

#include "convert/pdf/SmallerImage.h"
#include "pdf/object/Doc.h"

class PDFDrawnImages {
 public:
  struct Load {
    double pixels = 0;       // of each image as often as it is drawn
    bool isSlanted = false;  // some image
  };

  // Of a copy of a document that is only drawn, with so many pixels for a unit of the page.
  void AddPage(const PDFObj& page, double resolution);
  // Makes images smaller that cost much for nothing. Answers whether there are any.
  bool Fit();
  // For each page in the order in which they came.
  std::vector<Load> FindLoads() const;

 private:
  class Scan;
  struct Use {
    double times = 0, width = 0, height = 0;  // the largest, in units of who draws it
    bool isSlanted = false;
  };
  struct Content {  // of a page, form, tile, font or glyph
    PDFObj object;
    std::map<size_t, Use> contents, images;  // by their places
    Load load;                               // with the pixels of inline images alone
  };
  struct Image {
    PDFObj object;
    Use use;  // of all pages
  };

  size_t AddContent(const PDFObj& content, Scan* drawnBy);
  size_t AddImage(const PDFObj& image);
  void FindUses();

  static constexpr size_t kOpen = SIZE_MAX;  // while it is looked at

  std::vector<Content> contents_;  // those that others draw come before these
  std::vector<Image> images_;
  std::map<std::pair<u64, u64>, size_t> contentPlaces_;  // with the resources that it borrows
  std::map<u64, size_t> imagePlaces_;
  std::vector<std::pair<size_t, double>> pages_;  // with their resolutions
};
