// Objects that were printed over each other, combined into one that paints both: elements of pages
// (images, shadings, text and paths), and the colour spaces and objects that come of it.
#pragma once

#include "convert/pdf/ColorSpaces.h"

class PDFCombinations {
 public:
  explicit PDFCombinations(PDFColorProcessor& processor) : processor_(processor) {}

  // Device spaces, Separation, DeviceN and Indexed can be merged.
  static bool CanMerge(const PDFObj& spaceA, const PDFObj& spaceB);
  PDFObj MergeColorSpaces(const PDFObj& spaceA, const PDFObj& spaceB);

  // What two objects were combined into, or null.
  PDFObj Find(const PDFObj& first, const PDFObj& second) const;
  void Record(const PDFObj& first, const PDFObj& second, const PDFObj& result);
  bool IsResult(const PDFObj& object) const;

 private:
  struct Combination {
    PDFObj first, second, result;
  };

  PDFColorProcessor& processor_;
  BVArray<Combination> combinations_;
};

// Looks whether the element at that place paints over an earlier one in a way that only overprint
// can show, and puts one element in the place of both. True when the element is gone or changed.
bool HandleCompositePaint(PDFConvertPageFilter& filter, i32 index);
