// What colour spaces, images and shadings of a document were combined into when they were painted
// over each other. Each pair is combined once; the order of the two counts. One document, one
// thread.
#pragma once

#include "convert/pdf/ColorSpaces.h"

class PDFCombinations {
 public:
  explicit PDFCombinations(PDFColorProcessor& processor) : processor_(processor) {}

  // Device spaces but gray, Separation, DeviceN and Indexed can be merged. Light and inks cannot:
  // no press has a plate for red light.
  static bool CanMerge(const PDFObj& spaceA, const PDFObj& spaceB);
  // A DeviceN space with the inks of both, those of the first one in front.
  PDFObj MergeColorSpaces(const PDFObj& spaceA, const PDFObj& spaceB);
  // The base in place of an Indexed space, and the device space in place of a profile.
  PDFObj GetPlainSpace(const PDFObj& space) const;
  // A space for some inks of CMYK, in this order.
  PDFObj GetCMYKPart(const BVInkColorSpace& inks) const;

  // What two objects were combined into, or null.
  PDFObj Find(const PDFObj& first, const PDFObj& second) const;
  void Record(const PDFObj& first, const PDFObj& second, const PDFObj& result);
  bool IsResult(const PDFObj& object) const;

 private:
  struct Combination {
    PDFObj first, second, result;
  };

  PDFColorProcessor& processor_;
  BVArray<Combination> combinations_;  // of values that cannot hold notes themselves
};
