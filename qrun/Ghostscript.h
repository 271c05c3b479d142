// Draws pages of PDF documents with Ghostscript, which runs as a program of its own: nothing of it
// is linked, and it may read no files but those that it is given.
#pragma once

#include <chrono>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/io/FileSpec.h"
#include "color/space/InkColorSpace.h"

struct PageDrawing {
  BVFileSpec document;  // without encryption
  double resolution = 600;
  // Bytes that all programs may take which draw at the same time: honest maps need 420 MB.
  i64 mostMemory = i64{768} << 20;
  double mostTime = 0;       // that a page may take, in seconds of a processor; 0 for any
  u32 colorType = 0;         // RGB or GRAY; any other draws each ink of a page
  i32 spotColors = 0;        // how many the document has
  bool hasNamedInks = true;  // anywhere, be it spot colours or those of the process
  bool hasSpotInks = true;   // some of them have no plate in CMYK
  bool isLarge = false;      // some page may take more than 4 GB
  bool isLight = false;      // pages have text and lines, and not many
  bool isSmooth = false;
  bool hasSlantedImages = false;
  bool hasExactLines = false;   // else a pixel wider; but fills that are thinner than one may go
  bool showsOverprint = false;  // in RGB and GRAY; inks always do
  BVFileSpec profile;           // what the colours of the document are made for; may be unnamed
  u32 profileType = 0;
  BVFileSpec lightProfile;  // of RGB without one, if that differs
  std::map<std::string, BVString>
      longInks;  // by the names that they have in the document meanwhile
  // The inks of spaces that the document has. Where one holds all of a page, the image has its
  // channels, and can take that space.
  std::vector<BVArray<BVString>> inkSpaces;
  // Of a press that has other inks than CMYK: the image has them in this order, then what else is
  // on the page. Empty for any other.
  BVInkColorSpace pressInks;
  bool hasCMYK = true;  // else nothing but such spaces, and plates that stay blank are no inks
  // Light takes no black ink, so that what has some was painted in gray. Its colours do not count.
  bool sparesBlack = false;
};

struct PageRun {
  PageDrawing drawing;
  BVArray<i32> pages;  // count from 1 and rise
  BVArray<BVFileSpec> images;
};

struct PageFault {
  BVString text;          // for people
  bool isDrawn;           // but for what Ghostscript left out; else there is no image
  bool isCostly = false;  // it was ended for its time or its memory
};
using PageFaults = std::map<std::string, PageFault>;  // by the paths of the images

// When all pages must be drawn, so that one that takes for ever does not cost the others.
using Deadline = std::optional<std::chrono::steady_clock::time_point>;

// Draws each page into a TIFF file of its own, as many at a time as there are processors. Inks
// become one image: CMYK, then the spot colours of that page with their names. Answers what is
// wrong with some. Where no page can be drawn, as on a full disk, that is a std::runtime_error with
// a text for people. While others wait, a page may take half of the time that is left.
PageFaults DrawPages(const std::vector<PageRun>& runs, const Deadline& deadline = {});

// A line about a fault of a page that is drawn.
BVString DescribeLeftOut(i32 page, const BVString& text);
