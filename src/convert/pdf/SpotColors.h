// Separation and DeviceN spaces: which of their inks are converted, kept or removed, by the rules
// of the colour matcher, and what the document's report says of it.
#pragma once

#include "convert/pdf/ColorSpaces.h"

class PDFSpotColors {
 public:
  explicit PDFSpotColors(PDFColorProcessor& processor) : processor_(processor) {}

  // Before the pages: collects the spaces that the document has, brings the names of inks into
  // order, and finds their rules.
  void Prepare();
  PDFConvertedSpace Convert(const PDFObj& space, const PDFColorUse& use);
  // The same for images, whose channels only have names. `result` gets the names of the converted
  // channels.
  BVPtr<BVTrafo> ConvertInks(const BVInkColorSpace& inks, const PDFColorUse& use,
                             BVInkColorSpace& result, BVProgress* progress);

  bool IsRemoved(const BVString& ink, u32 use) const;
  void ReportRules(const BVInkColorSpace& inks, u32 use);
  void WriteReport(BVReport* report);  // what became of all inks

  // Gives a DeviceN space the attributes that its inks need; changes the array in place.
  void CompleteDeviceN(const PDFObj& space, bool makesAttributes, bool warnsOfRGB);
  // Remembers how each ink of a space looks alone.
  void RegisterInks(const PDFObj& space, const BVInkColorSpace& processInks);
  BVInkColorSpace GetDstInks() const;      // error 3 without a matcher
  BVInkColorSpace GetProcessInks() const;  // those of the output, or CMYK

 private:
  PDFColorProcessor& processor_;
};
