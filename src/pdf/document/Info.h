// What a PDF document holds, found out once: the resources that its pages reach, its colour spaces
// and spot colours, what it says about printing them, its layers, transparency and overprint. The
// conversion of documents decides by it, and reports show its summary.
//
// The values are those of the document, which the object keeps open. One object looks at one
// document, as it was at that moment; one thread at a time.
#pragma once

#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "color/space/InkColorSpace.h"
#include "icc/profile/ICCProfile.h"
#include "pdf/document/ObjList.h"
#include "pdf/document/PaintEffects.h"
#include "pdf/object/Doc.h"

class BVReport;

class PDFInfo : public BVObject {
 public:
  // PDF error 22 while no password fits, error 3 for no document. What stamps and other notes show
  // counts only if that is asked for.
  void Analyze(const BVPtr<PDFDoc>& doc, bool withNotes = false);

  const BVArray<PDFObj>& GetPages() const { return pages_; }
  const BVArray<PDFObj>& GetColorSpaces() const { return colorSpaces_.GetValues(); }
  enum ColorSpaceUse : u32 {
    kUsedByImage = 1,
    kListed = 2,  // in resources, for the content of pages and forms
    kUsedByShading = 4,
    kBaseOfIndexed = 8,
  };
  // For each colour space; a base is also used wherever its Indexed space is.
  const BVArray<u32>& GetColorSpaceFlags() const { return colorSpaceFlags_; }

  // The names of the spot colours, sorted, and as far as the document tells it, the order in which
  // they are printed.
  const BVInkColorSpace& GetInkColorSpace() const { return spotColors_; }
  const BVInkColorSpace& GetPrintingOrder() const { return printingOrder_; }
  // The inks of the printing condition that the document was made for.
  const BVInkColorSpace& GetOutputIntentColorants() const { return outputIntentColorants_; }
  // The inks that the document brings spectra of, and these, as CxF texts.
  const BVInkColorSpace& GetSpectralDataNames() const { return spectralDataNames_; }
  const BVArray<BVString>& GetSpectralData() const { return spectralData_; }
  const BVArray<PDFObj>& GetLayers() const { return layers_; }

  // Whether any Separation or DeviceN space has other inks than cyan, magenta, yellow and black.
  bool HasSpotColorSpaces() const;
  bool HasOverprint() const { return stateEffects_ & kPDFOverprinted; }
  bool HasTransparency() const;
  bool HasBlendModes() const { return stateEffects_ & kPDFBlended; }

  // Where an ink may be defined.
  enum ColorantSource : u32 {
    kColorantsOfDeviceN = 1,
    kSeparations = 2,
    kDeviceN = 4,
    kAllSources = 7,
  };
  // What an ink looks like in this document, if possible as a colour of that type: its full tone,
  // or a tint in percent. An ink that is not defined gives an empty colour or, when it must exist,
  // error 9.
  BVVector FindColorSpacesWithColorant(const BVString& colorant, u32 type, u32 sources,
                                       bool mustExist, double tint = 100) const;

  enum SummaryFlags : u32 {
    kWithDataSizes = 1,
    kWithDetails = 2,  // kinds of shadings, inks of all colour spaces
  };
  void WriteSummary(BVReport* report, u32 flags);  // nothing without a report

 private:
  // Resources
  void WalkNotes(const BVArray<PDFObj>& notes);
  void WalkResources(const PDFObj& holder);
  void WalkNested(const PDFObj& holder);
  void WalkDeferredForms();
  void AddXObject(const PDFObj& object, const i64& uses);
  void AddForm(const PDFObj& form);
  void AddPattern(const PDFObj& pattern);
  void AddGroup(const PDFObj& group);
  void AddExtGState(const PDFObj& state);

  void AddColorSpace(const PDFObj& space, u32 use);
  void CollectColorSpaces();
  void CollectSpotColors();
  void CollectDeviceNColorants();
  void CollectSpacesOfInks();
  BVArray<PDFObj> FindSpacesOfColorant(const BVString& colorant, u32 sources) const;

  void CollectPrintingOrder();
  void CollectSpectralData();
  void CollectLayers();
  void CollectOutputIntent();
  void CollectEmbeddedProfiles();

  void WriteInks(BVReport& report);
  void WriteTransparency(BVReport& report) const;
  void WriteDetails(BVReport& report) const;
  void WriteDataSizes(BVReport& report) const;
  void WriteImageSizes(BVReport& report) const;

  BVPtr<PDFDoc> doc_;
  BVArray<PDFObj> pages_;
  PDFObjList forms_, shadings_, resources_, colorSpaces_, colorantSpaces_, extGStates_, groups_,
      groupColorSpaces_;
  u32 stateEffects_ = 0;  // of all graphics states
  // Once for each list of resources that names it, and how many resources share that.
  struct Image {
    PDFObj object;
    const i64& uses;
  };
  std::vector<Image> images_;
  std::map<std::pair<const PDFNameText*, u32>, i64> sharedLists_;  // by category and number
  BVArray<u32> colorSpaceFlags_;
  // Those of the two lists that name an ink, by the key of its name.
  struct InkSpaces {
    BVArray<PDFObj> colorSpaces, colorantSpaces;
  };
  std::unordered_map<std::string, InkSpaces> spacesOfInks_;
  PDFObjList holders_;  // forms, tiles and fonts that were looked into, or will be
  BVArray<PDFObj> deferredForms_;
  i32 depth_ = 0;  // forms within each other
  BVInkColorSpace spotColors_, printingOrder_, outputIntentColorants_, spectralDataNames_;
  BVArray<BVString> spectralData_;
  BVArray<PDFObj> layers_;
  BVArray<BVPtr<BVICCProfile>> embeddedProfiles_;
  PDFObjList unreadableProfiles_;
};
