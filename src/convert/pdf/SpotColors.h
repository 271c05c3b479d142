// Separation and DeviceN spaces: which of their inks are converted, kept or removed, by the rules
// of the colour matcher, and what the document's report says of it. Rules that are missing are
// made, and those that leave the colour to the document get its value; both stay in the matcher.
//
// SpotColors.cpp converts spaces, _spaces writes new ones, _prepare looks at a document before its
// pages, and _report sums up.
#pragma once

#include <map>
#include <set>

#include "convert/pdf/ColorSpaces.h"

class PDFSpotColors {
 public:
  explicit PDFSpotColors(PDFColorProcessor& processor) : processor_(processor) {}

  // Before the pages: collects the spaces that the document has, brings the names of inks into
  // order, and finds their rules.
  void Prepare();
  PDFConvertedSpace Convert(const PDFObj& space, const PDFColorUse& use);
  // Whether an image or a gradient must do without inks that it needs not: where it overprints,
  // their zeros take away what is below. So it is with all spot colours that become those of the
  // document.
  bool MustDropInks(bool overprints) const;
  // The same for images, whose channels only have names. `result` gets the names of the converted
  // channels; it is empty when they stay as they are.
  BVPtr<BVTrafo> ConvertInks(const BVInkColorSpace& inks, const PDFColorUse& use,
                             BVInkColorSpace& result, BVProgress* progress);

  bool IsRemoved(const BVString& ink, u32 use) const;
  void ReportRules(const BVInkColorSpace& inks, u32 use);
  void WriteReport(BVReport* report);  // what became of all inks

  // Gives a DeviceN space the attributes that its inks need; changes the array in place.
  void CompleteDeviceN(const PDFObj& space, bool makesAttributes, bool warnsOfRGB);
  // Remembers how each ink of a space looks alone.
  void RegisterInks(const PDFObj& space, const BVInkColorSpace& processInks);
  // The DeviceN spaces of the document and those that were made for it: one for each array of
  // names. Null when there is none.
  PDFObj FindDeviceN(const PDFObj& names) const;
  void AddDeviceN(const PDFObj& space);

  BVInkColorSpace GetDstInks() const;      // error 3 without a matcher
  BVInkColorSpace GetProcessInks() const;  // those of the output, or CMYK

 private:
  class Conversion;
  // Inks of the output, followed by inks of the document that stay.
  struct MergedInks {
    BVInkColorSpace all, converted, kept, process;
    PDFObj output;  // what the converted ones look like is known from this space
    PDFObj source;  // and the kept ones from this
    BVInkColorSpace sourceInks;
  };
  PDFObj GetMergedSpace(const MergedInks& inks);
  BVPtr<BVTrafo> NewMergedTrafo(const MergedInks& inks, u32 type) const;

  // An ink gets one colour: that of the first space which decides about it.
  void CompareLook(const PDFObj& separation, const BVString& ink, bool decides);
  BVVector GetSolidLook(const PDFObj& separation) const;

  void CollectSpaces();
  void CheckNames();
  void ConvertSpaces(bool onlySingleInks, BVInkColorSpace (&pending)[2]);

  PDFObj NewSeparation(const PDFObj& space, i32 ink, BVPtr<BVTrafo>& tints) const;
  void SetProcess(const PDFObj& attributes, const BVInkColorSpace& processInks);

  PDFColorProcessor& processor_;
  PDFObj separations_;  // the Separation space of each ink, by its name
  PDFObj process_;      // the process inks of all NChannel spaces
  BVArray<PDFObj> deviceNSpaces_;
  std::map<BVString, BVVector> looks_;  // of the solid inks whose colour the document decides
  std::set<BVString> ambiguousInks_;    // that it shows in another one as well
};
